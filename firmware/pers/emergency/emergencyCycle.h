// The cycles of an emergency: the radio transmits with its microphone open, then it listens. Tones,
// its identity and its position may go with each. In the task PERS.
#pragma once
#include <cstdint>

void emergencyCycle_Reset();
void emergencyCycle_SetStartCallback(void (*start)());  // before each transmission; null: none

void emergencyCycle_Start();
void emergencyCycle_Continue();  // a reset has been confirmed
void emergencyCycle_Close();

void emergencyCycle_RequestPause(bool forgetsUser);  // somebody talks with a key
void emergencyCycle_Resume();
void emergencyCycle_OnChannelBusy();  // others have begun, or are heard again

void emergencyCycle_OnStepDoneA(uint8_t user);  // a tone has been sent
void emergencyCycle_OnStepDoneB(uint8_t user);  // the identity
void emergencyCycle_OnPauseTimer();
void emergencyCycle_OnTransmitTimer();
