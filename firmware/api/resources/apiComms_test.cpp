#include "api/resources/apiComms.h"

#include <gtest/gtest.h>

#include "pers/interface/channelMessages.h"
#include "sim/board/panel.h"
#include "sim/testing/simClient.h"
#include "sim/testing/simLists.h"
#include "storage/config/persStore.h"

namespace {

std::string selectorOf(SimClient& client) { return client.get("comms/v0").substr(5); }

std::string infoOf(const std::string& answer) {
    const auto info = sim_Decoded<api_CommsSelectorInfo>(answer);
    return std::string(info.name) + ": " +
           (info.has_current ? std::to_string(info.current) : "none") + " of " +
           std::to_string(info.items);
}

std::string namesIn(const std::string& answer) {
    if (!answer.starts_with("2.05")) return answer;
    std::string names;
    const auto block = sim_Decoded<api_CommsInfoBlock>(answer);
    for (size_t i = 0; i < block.item_count; i++)
        names += block.item[i].address.text + std::string(";");
    return names;
}

}  // namespace

TEST(ApiComms, ReadsTheZoneInBlocksFromBothEnds) {
    SimLists radio(sim_RadioWithChannels(200));
    SimClient client;
    const std::string selector = selectorOf(client);
    EXPECT_EQ(infoOf(client.get(selector)), "Local: 0 of 200");
    const struct {
        const char* query;
        std::string answer;
    } cases[] = {
        {"?index=198&blocks=4", "Channel 199;Channel 200;"},
        {"?index=0&blocks=3", "Channel 1;Channel 2;Channel 3;"},
        {"?index=120&blocks=1", "Channel 121;"},
        {"?blocks=2&index=120", "Channel 121;Channel 122;"},
        {"?index=200&blocks=1", "4.00 Selector index out of bound"},
        {"?index=x", "4.00 Selector index out of bound"},
        {"?blocks=2", "4.00 Selector index out of bound"},
        {"?index=0&blocks=6", "4.00 Request block size invalid"},
        {"?index=0&blocks=0", "4.00 Request block size invalid"},
        {"?index=0&size=2", "4.00 Request block size invalid"},
    };
    for (const auto& row : cases) EXPECT_EQ(namesIn(client.get(selector + row.query)), row.answer);
    EXPECT_STREQ(sim_Decoded<api_CommsInfo>(client.get(selector + "?index=7")).address.text,
                 "Channel 8");
}

TEST(ApiComms, TwoClientsGetTheirBlocksInTurn) {
    SimLists radio(pages_Default());
    SimClient first(40'000), second(40'001);
    const std::string selector = selectorOf(first);
    first.send({.path = selector + "?index=0"});
    sim_RunFor(500);
    second.send({.path = selector + "?index=3"});
    sim_RunFor(4000);
    EXPECT_NE(first.heard().find("2.05"), std::string::npos);
    EXPECT_NE(second.heard().find("2.05"), std::string::npos);
}

TEST(ApiComms, SelectsAChannelOnceASecond) {
    SimLists radio(pages_Default());
    SimClient client;
    const std::string selector = selectorOf(client);
    EXPECT_EQ(client.put(selector), "4.00 Selector index out of bound");
    EXPECT_EQ(client.put(selector + "?index=2"), "2.04");
    EXPECT_EQ(client.put(selector + "?index=3"), "5.03 Req. too soon since last action");
    sim_RunFor(500);
    EXPECT_NE(panel_Do("rf").text.find("449.4000"), std::string::npos);
    EXPECT_EQ(infoOf(client.get(selector)), "Local: 2 of 6");
}

TEST(ApiComms, AChoiceAmidTheUsersSpeechIsMadeBehindIt) {
    SimLists radio(pages_Default());
    SimClient client;
    const std::string selector = selectorOf(client);
    panel_Do("talk on");
    sim_RunFor(1000);
    client.send({.method = COAP_PUT, .path = selector + "?index=2"});
    sim_RunFor(2000);
    EXPECT_EQ(client.heard().find("2.04"), std::string::npos);
    panel_Do("talk off");
    sim_RunFor(2500);
    EXPECT_NE(client.heard().find("2.04"), std::string::npos);
    EXPECT_NE(panel_Do("rf").text.find("449.4000"), std::string::npos);
}

TEST(ApiComms, EachZoneHasASelectorOfItsOwn) {
    SimLists radio(pages_Default());
    const uint8_t key[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    SimClient client;
    const std::string local = selectorOf(client);
    const auto dial = [&](uint32_t zone) {
        radio.ask(ChannelDial{.zone = zone, .channel = 2});
        sim_RunFor(500);
    };
    client.observe(local);
    client.send({.path = local + "?index=1&blocks=5"});  // it waits while the zone goes
    dial(3);
    sim_RunFor(1000);
    EXPECT_EQ(client.heard().find("2.05"), std::string::npos);
    EXPECT_EQ(client.get(local).substr(0, 4), "4.04");
    EXPECT_EQ(namesIn(client.get(selectorOf(client) + "?index=0&blocks=5")),
              "Region A;Region B;Region C;Voting;");
    dial(1);
    EXPECT_EQ(selectorOf(client), local);
    EXPECT_EQ(infoOf(client.get(local)), "Local: 1 of 6");

    ASSERT_TRUE(persStore_BeginWrite());
    persStore_WriteItem(PERS_ITEM_API_KEY, key, sizeof key);
    persStore_EndWrite();
    radio.ask(ZoneName{.zone = {.number = 1}});
    EXPECT_EQ(selectorOf(client), "comms/v0/541ee0dbe7dfcfea");
}

TEST(ApiComms, AnEmptyZoneHasNoCurrentItem) {
    SimLists radio(sim_RadioWithChannels(0));
    SimClient client;
    EXPECT_EQ(infoOf(client.get(selectorOf(client))), "Local: none of 0");
}
