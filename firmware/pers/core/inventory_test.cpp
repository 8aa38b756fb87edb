#include "pers/core/inventory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "pers/core/persEvents.h"
#include "personality/pages.h"
#include "settings/profiles.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"

namespace {

std::string heard;

void onAnswer(const InventoryAnswer& answer) {
    heard = std::to_string(answer.first.given) + " " + answer.first.text.text;
}

void onSend(const TextSendRequest& send) {
    heard += "kind " + std::to_string(send.addressKind) + " to " + std::to_string(send.number) +
             send.address.text + ": " + std::string(send.text.text, send.text.length) + ". ";
}

void onResult(const TextResult& result) {
    heard += std::to_string(result.outcome) + "," + std::to_string(result.reason) + " " +
             result.receiver.name.text;
}

constexpr MsgRow messages[] = {
    on<TextResult::ID, onResult>,      on<InventoryQuery::ID, avail_OnInventoryQuery>,
    on<InventoryAnswer::ID, onAnswer>, on<TextRequest::ID, avail_OnSendRequest>,
    on<TextSendRequest::ID, onSend>,
};

template <class M>
std::string ask(uint8_t unit, M message) {
    heard.clear();
    pers_PostFor({unit, 0}, message);
    sim_RunFor(10);
    return heard;
}

}  // namespace

TEST(Inventory, OtherUnitsAskMoreThanTheOwnOne) {
    sim_StartDatabases(pages_Default());
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    const uint8_t own = baseLib_OwnUnitAddress();
    const struct {
        uint32_t item;
        std::string forOthers, forOwn;
    } cases[] = {
        {1, "1 BC not available", ""},
        {5, "1 Default", "1 Default"},
        {9, "", ""},  // nothing is selected
        {10, "0 ", "0 "},
        {14, "0 ", ""},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.item);
        EXPECT_EQ(ask(own - 1, InventoryQuery{.item = expected.item}), expected.forOthers);
        EXPECT_EQ(ask(own, InventoryQuery{.item = expected.item}), expected.forOwn);
    }
}

TEST(Inventory, TextsGoToWhomTheRequestNames) {
    constexpr uint16_t SELECTIVE = 5;
    constexpr uint16_t DMR = 6;
    Personality radio = pages_Default();
    radio.set(profile_ownText, 2, "12345");
    sim_StartDatabases(radio);
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    const struct {
        ChannelEntry channel;
        TextTarget target;
        uint32_t number;
        std::string address;
        std::string text;
        std::string heard;
    } cases[] = {
        {DMR, TEXT_TARGET_UNIT, 2002, "", "Hi", "kind 1 to 2002: Hi. 1,0 Base"},
        {DMR, TEXT_TARGET_GROUP, 101, "", "Hi", "kind 2 to 101: Hi. 1,0 101"},
        {DMR, TEXT_TARGET_GROUP, 101, "", std::string(161, 'x'), "5,10 "},
        {DMR, TEXT_TARGET_GROUP, 101, "", "Hi \xE2\x82", "5,10 "},  // half a character
        {SELECTIVE, TEXT_TARGET_OF_PROFILE, 0, "", "Hi", "kind 4 to 012345: Hi. 1,0 12345"},
        {SELECTIVE, TEXT_TARGET_UNIT, 7, "A23456789", "Hi",
         "kind 4 to 0A2345678: Hi. 1,0 A2345678"},
        {DMR, TextTarget{}, 2002, "", "Hi", "5,10 "},
        {0xFFFE, TEXT_TARGET_UNIT, 2002, "", "Hi", "5,7 "},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(&expected - cases);
        TextRequest request{.channel = expected.channel,
                            .target = expected.target,
                            .number = expected.number,
                            .textLength = static_cast<uint16_t>(expected.text.size()),
                            .addressLength = static_cast<uint16_t>(expected.address.size())};
        expected.text.copy(request.text, sizeof request.text);
        memcpy(request.address, expected.address.data(), expected.address.size());
        EXPECT_EQ(ask(4, request), expected.heard);
    }
}
