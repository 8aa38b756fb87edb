// Timers that the user sees, and may start, stop and pause himself: six at a time, each with a
// number. They work once the radio has entered its mode. In PERS.
#pragma once
#include <cstdint>

#include "pers/interface/functionMessages.h"

using PausableTimerCallback = void (*)(uint32_t timer);

void ptmr_Reset();  // forgets all timers; from now on there may be some

// A number that is in use is taken over. Both callbacks may be null.
void ptmr_Register(uint32_t timer, uint32_t durationMs, PausableTimerCallback expired,
                   PausableTimerCallback stopped);
void ptmr_Unregister(uint32_t timer);

void ptmr_Start(uint32_t timer);  // also goes on after a pause
void ptmr_Stop(uint32_t timer);
void ptmr_Pause(uint32_t timer);
void ptmr_Restart(uint32_t timer);  // from its full duration

bool ptmr_HasTimer(uint32_t timer);
bool ptmr_IsRunning(uint32_t timer);

void ptmr_OnRequest(const PausableTimerRequest& request);
