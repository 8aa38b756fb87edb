// The phases of an emergency call in which the microphone is open. In the task PERS.
#pragma once
#include <cstdint>

void emergencyCycle_SetStartCallback(void (*start)());  // null: none
void emergencyCycle_AfterCount();
void emergencyCycle_RequestPause(bool forgetsUser);  // somebody talks with a key
void emergencyCycle_Resume();
void emergencyCycle_OnStepDoneA(uint8_t user);
void emergencyCycle_OnStepDoneB(uint8_t user);
