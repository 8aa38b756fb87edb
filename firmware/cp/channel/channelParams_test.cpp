#include "cp/channel/channelParams.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "rf/transmitter/txObject.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

void choose(uint32_t level, bool chosen) {
    osMsg_Send(TASK_ID_CP, TxPowerChoice{.level = level, .chosen = chosen});
}

}  // namespace

TEST(TxPower, IsTheLeastThatChannelUserAndRadioWant) {
    constexpr uint32_t CHANNEL_ROW = 5, LOW_POWER_ROW = 1;  // the second one in the personality
    const struct {
        void (*change)();
        uint32_t row;
        const char* told;
    } steps[] = {
        {txPower_LimitOn, LOW_POWER_ROW, ""},
        {[] { osMsg_Call<txPower_OnKeyUp>(TASK_ID_CP, 4u); }, CHANNEL_ROW, "power-free "},
        {txPower_LimitOn, LOW_POWER_ROW, ""},
        {txPower_LimitOff, CHANNEL_ROW, ""},
        {[] { choose(3, true); }, 3, "power-limited "},
        {[] { choose(0, false); }, CHANNEL_ROW, ""},
        {[] { choose(7, false); }, CHANNEL_ROW, "power-limited "},
        {[] { choose(0, true); }, 0, "power-limited "},
        {txPower_LimitOn, 0, ""},
        {[] { osMsg_Call<txPower_OnKeyUp>(TASK_ID_CP, 4u); }, CHANNEL_ROW, "power-free "},
        {[] { osMsg_Call<txPower_OnKeyUp>(TASK_ID_CP, 0u); }, 0, ""},  // no emergency any more
        {txPower_LimitOn, 0, ""},
        {txPower_LimitOff, 0, ""},
        {[] { choose(0, false); }, CHANNEL_ROW, ""},
    };
    RunningCp radio;
    radio.Start();
    radio.Enter(runningCp_Channel());
    radio.Told();
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        osMsg_PostCall(TASK_ID_CP, step.change);
        sim_RunFor(20);
        EXPECT_EQ(txProfile_GetKeyPowerRow(ctxParam_TxObject()), step.row);
        EXPECT_EQ(radio.Told(), step.told);
    }
}
