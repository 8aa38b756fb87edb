#include "cp/speaker/accessoryAudio.h"

#include <gtest/gtest.h>

#include <utility>

#include "cp/speaker/audioArb.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

std::string told;

template <char Name>
void client(AccessoryNotice notice) {
    constexpr const char* names[] = {"granted ", "stopped ",   "active ",
                                     "refused ", "not yours ", "closed "};
    ((told += Name) += ' ') += names[notice];
}

std::string after(void (*action)()) {
    osMsg_PostCall(TASK_ID_CP, action);
    sim_RunFor(100);
    return std::exchange(told, {});
}

}  // namespace

TEST(AccessoryAudio, ServesOneClientAtATimeBelowAlerts) {
    RunningCp radio;
    radio.Start();
    const struct {
        void (*action)();
        const char* told;
    } steps[] = {
        {[] { accClientB_Register(AUDIO_OF_RADIO, false, client<'a'>); }, "a granted a active "},
        {[] { accClientB_Register(AUDIO_OF_RADIO, false, client<'b'>); }, "b refused "},
        {[] { accClientB_Unregister(client<'b'>); }, "b not yours "},
        {[] { audioArb_SetRequest(AUDIO_ALERTS, true); }, "a stopped "},
        {[] { audioArb_SetRequest(AUDIO_ALERTS, false); }, "a granted a active "},
        {[] { accClientB_Unregister(client<'a'>); }, "a closed "},
        {[] { accClientB_Register(AUDIO_OF_ACCESSORY, true, client<'b'>); }, "b granted b active "},
        {[] { accClientB_Unregister(client<'b'>); }, "b closed "},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        EXPECT_EQ(after(step.action), step.told);
    }
    EXPECT_TRUE(audioArb_IsIdle());
}

TEST(AccessoryAudio, MayLeaveWhileAnAlertTakesItsPlace) {
    RunningCp radio;
    radio.Start();
    after([] { accClientA_Register(4, client<'a'>); });
    after([] {
        audioArb_SetRequest(AUDIO_ALERTS, true);  // which asks the client to stop,
        osMsg_PostCall(TASK_ID_CP, [] { accClientA_Unregister(client<'a'>); });
    });
    after([] { audioArb_SetRequest(AUDIO_ALERTS, false); });
    EXPECT_EQ(after([] { accClientA_Register(5, client<'b'>); }), "b granted b active ");
    EXPECT_EQ(accClientA_Value(), 5u);
}
