#include "api/resources/apiIdentity.h"

#include <gtest/gtest.h>

#include "api/core/apiStart.h"
#include "cp/channel/presentChannel.h"
#include "pers/interface/textMessages.h"
#include "personality/pages.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"
#include "storage/config/dbGet.h"

TEST(ApiIdentity, SaysHowATrunkedSystemKnowsTheRadio) {
    sim_StartDatabases(pages_Default());
    sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody& body) {
        api_OnPersMessage(body);
        return true;
    });
    api_AddFamily(api_OwnAddress);
    SimClient client;
    EXPECT_EQ(client.get("identity/v0"), "2.05");  // on a channel
    radioSvc_SetDefaultValue16(CHANNEL_OF_SYSTEM);

    const std::string uri = "dmr-unit:" + std::to_string(dbGet_OwnSystemAddress());
    const struct {
        uint8_t flag;
        const char* alias;
        uint32_t aliasKind;
        std::string shown;
        bool hasKind;
    } steps[] = {
        {1, "Anna", 2, "Anna", true},
        {0, "Bert", 3, "Anna", true},
        {1, "Zoë", 7, "Zoë", false},
        {1, "a name of thirty letters and 2ë", 0, "a name of thirty letters and 2", true},
        {1, "", 1, "", false},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.alias);
        AliasNotice notice{.flag = step.flag, .aliasKind = step.aliasKind};
        notice.alias.set(step.alias);
        pers_Post(notice);
        const auto identity = sim_Decoded<api_Identity>(client.get("identity/v0"));
        EXPECT_EQ(identity.uri, uri);
        EXPECT_EQ(identity.alias, step.shown);
        EXPECT_EQ(identity.has_alias, !step.shown.empty());
        EXPECT_EQ(identity.has_alias_kind, step.hasKind);
    }
}
