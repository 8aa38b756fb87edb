#include "api/resources/apiNet.h"

#include <gtest/gtest.h>

#include "api/core/apiStart.h"
#include "cp/channel/presentChannel.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/networkMessages.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"

namespace {

std::string textOf(const api_RadioNetworkStatus& status) {
    if (!status.has_status) return "";
    return std::to_string(status.status) + " " + std::to_string(status.detail) + " " +
           std::to_string(status.sub_detail) + " type " + std::to_string(status.type) + " " +
           status.name + "/" + status.configured_name;
}

void tellBearer(BearerEvent event, uint32_t bearer, uint32_t networkKind, const char* name) {
    BearerNotice notice{.event = event, .bearer = bearer, .networkKind = networkKind};
    baseLib_StrlcpyUtf8(notice.name, name, sizeof notice.name);
    pers_Post(notice);
}

void tellDetails(uint32_t bearer, ChannelEntry channel, bool restricted, const char* name) {
    radioSvc_SetDefaultValue16(channel);
    NetworkDetails notice{.bearer = bearer, .networkKind = 2, .modeWord = restricted};
    notice.name.set(name);
    pers_Post(notice);
}

struct ApiNet : testing::Test {
    ApiNet() {
        paramDb_Init(true);
        sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody& body) {
            api_OnPersMessage(body);
            return true;
        });
        api_AddFamily(api_Network);
    }
    SimClient client;
};

}  // namespace

TEST_F(ApiNet, TellsWhatTheMessagesAddUpTo) {
    const struct {
        void (*tell)();
        std::string status;  // and whether observers hear of it
        bool changes;
    } steps[] = {
        {[] { pers_Post(SelectionNotice{.channel = 5}); }, "2 6 0 type 0 /", true},
        {[] { pers_Post(SelectionNotice{.channel = 6}); }, "2 6 0 type 0 /", false},
        {[] {
             tellBearer(BEARER_SWITCH_BEGINS, 2, 4, "LTE");
             tellBearer(BEARER_SWITCH_FAILED, 2, 4, "LTE");
         },
         "2 6 0 type 0 /", false},
        {[] { pers_Post(SelectionNotice{.channel = 5, .inScanList = 1}); }, "1 6 0 type 0 /", true},
        {[] { tellBearer(BEARER_AVAILABLE, 0, 1, "Radio"); }, "1 6 0 type 2 Radio/", true},
        {[] { tellDetails(0, CHANNEL_OF_SYSTEM, false, "Fleet"); }, "5 5 0 type 1 Radio/Fleet",
         true},
        {[] { pers_Post(NetworkState{.state = NETWORK_IN_SERVICE}); }, "5 1 1 type 1 Radio/Fleet",
         true},
        {[] { pers_Post(NetworkState{.state = NETWORK_GROUPS_ATTACHED}); },
         "5 1 1 type 1 Radio/Fleet", false},
        {[] { pers_Post(NetworkState{.state = NETWORK_UNREGISTERED_CUT_OFF}); },
         "5 7 2 type 1 Radio/Fleet", true},
        {[] { tellDetails(0, CHANNEL_OF_SYSTEM, true, ""); }, "5 6 3 type 1 Radio/", true},
        // Another bearer is nobody's business until it is the one in use.
        {[] { tellBearer(BEARER_AVAILABLE, 2, 4, "LTE"); }, "5 6 3 type 1 Radio/", false},
        {[] { tellBearer(BEARER_SWITCH_BEGINS, 2, 4, "LTE"); }, "5 6 3 type 1 Radio/", false},
        {[] { tellDetails(0, 5, false, "Gone"); }, "5 6 3 type 1 Radio/", false},
        {[] { tellBearer(BEARER_IN_USE, 2, 4, "LTE"); }, "1 6 0 type 3 LTE/", true},
        {[] { tellBearer(BEARER_IN_USE, 9, 4, "Nobody"); }, "1 6 0 type 3 LTE/", false},
    };
    EXPECT_EQ(client.observe("network/v0"), "2.05");
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        step.tell();
        sim_RunFor(100);
        EXPECT_EQ(client.heard() != "", step.changes);
        EXPECT_EQ(textOf(sim_Decoded<api_RadioNetworkStatus>(client.get("network/v0"))),
                  step.status);
    }
}

TEST_F(ApiNet, NobodyWhoAsksOftenKeepsOthersOut) {
    SimClient other(40'001);
    client.get("network/v0");
    for (uint16_t id = 100; id < 104; id++) {  // one asks each second, the other once
        if (id == 100) other.send(SimRequest{.path = "network/v0", .id = id});
        sim_RunFor(900);
        client.send(SimRequest{.path = "network/v0", .id = id});
    }
    EXPECT_EQ(other.heard(), "ACK 0.00, CON 2.05");
}
