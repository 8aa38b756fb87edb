// The device API of the whole radio: what there is, and what it answers.
#include <gtest/gtest.h>

#include <cstring>

#include "personality/pages.h"
#include "platform/osVersion.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simClient.h"
#include "storage/flash/flash.h"

namespace {

// In a radio as it leaves the factory.
void ask(const std::function<void(SimClient& client)>& questions) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [&] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimClient client;
        questions(client);
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

}  // namespace

TEST(DeviceApi, AnswersEachMethodOfEachResource) {
    const struct {
        const char* path;
        const char* codes;  // of GET, PUT, POST and DELETE without a payload
    } rows[] = {
        {"audio/v0/volume", "2.05 4.00 4.05 2.02"},
        {"audio/v0/output", "2.05 2.01 4.05 2.02"},
        {"io/v0", "2.05 4.00 4.05 4.00"},
        {"io/v0?type=OUT", "2.05 4.00 4.05 4.00"},
        {"io/v0?pin=AUX_GPI1", "2.05 5.03 4.05 5.03"},
        {"io/v0?pin=AUX_GPI", "4.04 4.04 4.05 4.04"},
        {"system/v0/versions", "2.05 4.05 4.05 4.05"},
        {"time/v0", "2.05 4.00 4.05 4.05"},
        {"location/v0", "2.05 4.05 5.03 4.05"},
        {"serial/v0", "2.05 4.04 4.05 4.05"},
        {"serial/v0?port=AUX", "2.05 4.00 4.05 4.05"},
        {"serial/v0?port=USB", "4.04 4.00 4.05 4.05"},
        {"radio/v0", "2.05 4.05 4.05 4.05"},
        {"network/v0", "2.05 4.05 4.05 4.05"},
        {"comms/v0", "2.05 4.05 4.05 4.05"},
        {"comms/v0/0123456789abcdef", "4.04 4.04 4.04 4.04"},
        {"identity/v0", "2.05 4.05 4.05 4.05"},
        {"error-reporting/v0", "2.05 4.05 4.05 2.02"},
        {"error-reporting/v0/report", "4.05 4.05 4.00 4.05"},
        {"emergency/v0", "2.05 4.05 4.05 4.05"},
        {"launchers/v0", "4.05 4.05 4.00 4.05"},
        {"launchers/v0/map", "4.04 4.04 4.04 4.04"},
        {"launchers/v0/selection", "2.05 4.05 4.05 4.00"},
        {"notifications/v0", "4.05 4.05 4.00 4.05"},
        {"notifications/v0/0", "4.04 4.04 4.04 4.04"},
        {"text-msg/v0", "2.05 4.05 4.05 4.05"},
        {"text-msg/v0/messages/send", "4.00 4.05 4.00 4.05"},
        {"text-msg/v0/messages/send?id=1", "4.04 4.05 4.00 4.05"},
        {"text-msg/v0/messages/received", "2.05 4.05 4.05 4.05"},
        {"text-msg/v0/messages/received?id=1", "4.04 4.05 4.05 4.05"},
        {"text-msg/v0/messages/received/latest", "2.05 4.05 4.05 4.05"},
        {"status-msg/v0", "2.05 4.05 4.05 4.05"},
        {"status-msg/v0/messages/send", "4.00 4.05 4.00 4.05"},
        {"status-msg/v0/messages/received", "2.05 4.05 4.05 4.05"},
        {"status-msg/v0/messages/received?x=1", "4.00 4.00 4.05 4.05"},
        {"status-msg/v0/messages/received?id=1", "4.04 4.04 4.05 4.05"},
        {"status-msg/v0/messages/received/latest", "2.05 4.05 4.05 4.05"},
        {"voice/v0/dialler", "2.05 4.05 4.00 4.05"},
        {"voice/v0/sessions/active", "2.05 4.05 4.05 4.05"},
        {"voice/v0/sessions/00", "4.04 4.04 4.04 4.04"},
        {"voice/v0/talk", "2.05 4.05 4.05 4.05"},
        {"voice/v0/talk/intent", "4.05 2.01 4.05 2.02"},
        {"bearer/v0", "2.05 4.05 4.00 4.05"},
        {"bearer/v0/gateway", "4.04 4.05 4.05 2.02"},
        {"bearer/v0/preference", "2.05 4.00 4.05 4.05"},
        {"subscriptions/v0", "2.05 4.05 4.05 4.05"},
        {"emergency/v0/intent", "4.05 2.01 4.05 2.02"},
        {"error-reporting", "4.04 4.04 4.04 4.04"},
    };
    ask([&](SimClient& client) {
        sim_RunFor(3000);  // for the first fix
        for (const auto& row : rows) {
            std::string codes;
            for (const CoapCode method : {COAP_GET, COAP_PUT, COAP_POST, COAP_DELETE}) {
                codes += (codes.empty() ? "" : " ") +
                         client.ask({.method = method, .path = row.path}).substr(0, 4);
            }
            EXPECT_EQ(codes, row.codes) << row.path;
        }
    });
}

TEST(DeviceApi, SaysWhatTheRadioIsMadeOf) {
    ask([](SimClient& client) {
        const auto all = sim_Decoded<api_SystemVersions>(client.get("system/v0/versions"));
        ASSERT_EQ(all.item_count, 1);
        const api_SystemVersion& radio = all.item[0];
        EXPECT_STREQ(radio.board, flash_BoardName());
        EXPECT_STREQ(radio.firmware, baseLib_VersionString());
        EXPECT_FALSE(radio.has_image);  // nobody has programmed the logic
        EXPECT_EQ(strlen(radio.settings_version), 4u);
        EXPECT_FALSE(radio.has_f1 || radio.has_f4);
    });
}

TEST(DeviceApi, ListsTheLinesOfADirection) {
    const struct {
        const char* path;
        std::string names;
    } rows[] = {
        {"io/v0?type=IN", "AUX_GPI1 AUX_GPI2 AUX_GPI3 AUX_GPIO4 AUX_GPIO5 "},
        {"io/v0?type=OUTPUT", "IOP_GPIO5 IOP_GPIO6 IOP_GPIO7 "},
        {"io/v0?type=", "IOP_GPIO5 IOP_GPIO6 IOP_GPIO7 "},
        {"io/v0?type=X", "4.00 Undef direction in query"},
        {"io/v0?foo=1", "4.00 Req should not contain URI queries"},
    };
    ask([&](SimClient& client) {
        EXPECT_EQ(sim_Decoded<api_IOList>(client.get("io/v0")).name_count, 14);
        EXPECT_EQ(client.observe("io/v0"), "4.00 Observing GPIO lines are not supported");
        EXPECT_EQ(client.observe("io/v0?pin=AUX_GPI1").substr(0, 4), "2.05");
        for (const auto& row : rows) {
            const std::string answer = client.get(row.path);
            const auto list = sim_Decoded<api_IOList>(answer);
            std::string names = answer.starts_with("2.05") ? "" : answer;
            for (size_t i = 0; i < list.name_count; i++) names += list.name[i] + std::string(" ");
            EXPECT_EQ(names, row.names) << row.path;
        }
    });
}
