// The timers of the MPT task. Each ends in an MptTimerEvent; one that was stopped or started anew
// while its event waited is no longer current.
#pragma once
#include "trunking/mpt1327/mptMessages.h"

void mpt_StartTimer(MptTimer timer, uint32_t ms);
inline void mpt_StartTimerSeconds(MptTimer timer, uint32_t seconds) {
    mpt_StartTimer(timer, 1000 * seconds);
}
void mpt_StartPeriodicTimer(MptTimer timer, uint32_t ms);
void mpt_StopTimer(MptTimer timer);
void mpt_StopAllTimers();

bool mpt_IsTimerRunning(MptTimer timer);
uint32_t mpt_TimerRemainingMs(MptTimer timer);
bool mpt_IsCurrent(const MptTimerEvent& event);
