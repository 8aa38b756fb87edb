// The whole radio finds its channel at switch-on, and keeps the one that the user chooses.
#include <gtest/gtest.h>

#include "pers/core/persEvents.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"

namespace {

void expectListening(uint32_t hz) {
    sim_RunFor(1000);
    EXPECT_TRUE(rfBlock_OnAir().receives);
    EXPECT_NEAR(rfBlock_OnAir().receiveHz, hz, 10);
    EXPECT_EQ(sysErr_FatalCounter(), 0);
}

void choose(ChannelEntry entry) { pers_PostFor({3, 2}, ChannelRequest{.entry = entry}); }

}  // namespace

TEST(Channel, IsThereAfterSwitchOnAndAfterARestart) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd first = sim_Boot(~0u, [] {
        sim_StartRadio();
        expectListening(440'100'000);
        choose(4);
        expectListening(448'000'000);
        choose(999);
        expectListening(448'000'000);
        sim_RunFor(5000);
    });
    EXPECT_EQ(first, SIM_FINISHED);
    const SimEnd second = sim_Boot(~0u, [] {
        sim_StartRadio();
        expectListening(448'000'000);
    });
    EXPECT_EQ(second, SIM_FINISHED);
}
