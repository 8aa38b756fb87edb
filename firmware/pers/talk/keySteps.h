// What goes out before and after a transmission: tone bursts, automatic alerts, positions. One
// script at a time. In the task PERS.
#pragma once
#include <cstdint>

struct LinkRequest;

enum StepResult : uint8_t { STEPS_DONE, STEPS_ABORTED, STEPS_SUSPENDED, STEPS_FINISHED };

void stepRunner_Init(void (*done)(StepResult result));
void stepRunner_LoadSettings(uint8_t element);
void stepRunner_StartA(const LinkRequest* request);
void stepRunner_StartB(const LinkRequest* request);
void stepRunner_StartC(const LinkRequest* request);
void stepRunner_Finish3();
void stepRunner_Suspend();
void stepRunner_Abort();
bool stepRunner_OnStepDone(uint8_t user);  // false: it waits for another one
uint16_t stepRunner_Status();
