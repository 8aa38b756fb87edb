// Horn and lights of a trunked radio: each waits, sounds in its cadence for a time, and stops. In
// the task PERS.
#pragma once
#include <cstdint>

void alertOut_Init();

// Level 1: the first output; 2: the second; else both. Urgent: in the short cadence.
void alertOut_Trigger(bool urgent, uint32_t level);
void alertOut_StopAll();
// For a call for help they go on: through its end, and while it lasts also if its user reads
// something else.
void alertOut_OnCallOver(bool isNoted);
void alertOut_OnRead();
void alertOut_OnActivity();  // of its user, who has come back if the call is over
bool alertOut_AnyRunning();
void alertOut_SetHold(bool driverPresent);

void alertOut_Enable();
void alertOut_Disable();
void alertOut_Toggle();
void alertOut_SetUnavailable();
bool alertOut_IsEnabled();

// Their timers; an output is 0 or 1.
void alertOut_OnDuration(uint8_t output);
void alertOut_OnCadence(uint8_t output);
