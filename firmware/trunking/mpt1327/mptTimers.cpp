#include "trunking/mpt1327/mptTimers.h"

#include "platform/osTimer.h"
#include "trunking/mptLink/mptTune.h"

namespace {

struct Timer {
    SoftTimer* soft;
    uint32_t start;
    bool isPeriodic;
};

constinit struct { Timer timers[MPT_TIMERS]; } self{};

// While the modem is lent the task takes no messages, and ticks would fill its mailbox.
void mpt_PostTimerEvent(const uintptr_t* code) {
    const Timer& timer = self.timers[*code];
    if (timer.isPeriodic && mpt_IsModemSuspended()) return;
    osMsg_Send(TASK_ID_MPT,
               MptTimerEvent{.timer = static_cast<MptTimer>(*code), .start = timer.start});
}

SoftTimer* renewed(MptTimer code, bool isPeriodic) {
    mpt_StopTimer(code);
    Timer& timer = self.timers[code];
    if (!timer.soft) timer.soft = osTimer_CreateCallbackArg(mpt_PostTimerEvent, code);
    timer.isPeriodic = isPeriodic;
    return timer.soft;
}

}  // namespace

void mpt_StartTimer(MptTimer timer, uint32_t ms) { osTimer_Start(renewed(timer, false), ms); }
void mpt_StartPeriodicTimer(MptTimer timer, uint32_t ms) {
    osTimer_StartPeriodic(renewed(timer, true), ms);
}

void mpt_StopTimer(MptTimer timer) {
    if (self.timers[timer].soft) osTimer_Stop(self.timers[timer].soft);
    self.timers[timer].start++;
}
void mpt_StopAllTimers() {
    for (uint32_t timer = 0; timer < MPT_TIMERS; timer++) {
        mpt_StopTimer(static_cast<MptTimer>(timer));
    }
}

bool mpt_IsTimerRunning(MptTimer timer) {
    return self.timers[timer].soft && osTimer_IsRunning(self.timers[timer].soft);
}
uint32_t mpt_TimerRemainingMs(MptTimer timer) {
    return mpt_IsTimerRunning(timer) ? osTimer_Remaining(self.timers[timer].soft) : 0;
}
bool mpt_IsCurrent(const MptTimerEvent& event) {
    return event.start == self.timers[event.timer].start;
}
