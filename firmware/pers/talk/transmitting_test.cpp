#include "pers/talk/transmitting.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "pers/channel/activityList.h"
#include "pers/channel/cpSend.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/networkMessages.h"
#include "sim/sim.h"

namespace {

std::string told;

bool handlePers(const TaskMessageBody& body) {
    if (body.id == TransmitNotice::ID) {
        told += "transmit." + std::to_string(static_cast<const TransmitNotice&>(body).on) + " ";
    }
    if (body.id == NetworkState::ID) {
        told += "lock." + std::to_string(static_cast<const NetworkState&>(body).state) + " ";
    }
    return true;
}

void loseLock() { diag_OnConditionEvent(false); }
void regainLock() { diag_OnConditionEvent(true); }

}  // namespace

TEST(Transmitting, IsToldAndSoIsALockThatFailsForLong) {
    const struct {
        void (*act)();
        uint32_t ms;
        std::string told;
        bool isOn;
    } steps[] = {
        {[] { persAct_PostRequestPending(1); }, 40, "transmit.1 ", true},
        {[] { persAct_OnActivityStarted({}); }, 1000, "transmit.1 ", true},
        {persAct_OnActivityStopped, 0, "transmit.0 ", false},
        {[] { persAct_PostRequestPending(1); }, 40, "transmit.1 ", true},
        {nullptr, 20, "transmit.0 ", false},  // it was refused
        {loseLock, 40, "", false},
        {regainLock, 1000, "", false},
        {loseLock, 60, "lock.2 ", false},
        {loseLock, 60, "", false},
        {regainLock, 60, "lock.1 ", false},
    };
    sim_StartErrorLog();
    sim_StartTask(TASK_ID_CP, [](const TaskMessageBody&) { return true; });
    sim_StartTask(TASK_ID_PERS, handlePers);
    actList_Init();
    chanUserHooks_Install();
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        if (step.act) step.act();
        sim_RunFor(step.ms);
        EXPECT_EQ(std::exchange(told, {}), step.told);
        EXPECT_EQ(pers_IsChannelActivityOn(), step.isOn);
    }
}
