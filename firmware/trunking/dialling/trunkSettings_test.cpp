#include "trunking/dialling/trunkSettings.h"

#include <gtest/gtest.h>

#include "sim/sim.h"
#include "sim/testing/simSignalling.h"
#include "sim/testing/wholeRadio.h"

namespace {

std::string sentName() {
    char text[32];
    const TrunkTextInfo info = tcfg_GetTrunkText(text);
    return std::string(text, info.length) + (info.isConfigured ? "" : ", the user's");
}

void setName(const char* name) {  // null: the configured one again
    osMsg_Call<tcfg_SetTrunkText>(TASK_ID_PERS, name == nullptr, name);
    sim_RunFor(2000);
}

TEST(TrunkSettings, TheUsersNameAndItsRemovalOutliveARestart) {
    simSignalling_Run(SIM_DMR, [] {
        setName("Ärztin");
        setName("A name that has more than 31 bytes");
        EXPECT_EQ(sim_NewErrors(), "2842(0x22,0x0) ");
    });
    EXPECT_TRUE(sim_WithSameRadio([] {
        EXPECT_EQ(sentName(), "Ärztin, the user's");
        setName(nullptr);
    }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_EQ(sentName(), "Unit 2001"); }));
}

}  // namespace
