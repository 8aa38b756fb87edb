// What the radio sends by itself before and behind each over (stepRunner_): a tone burst, its
// identity (ANI), its position. The steps are grouped in three scripts; one script runs at a time.
// In the task PERS.
#pragma once
#include <cstdint>

struct LinkRequest;

enum StepResult : uint8_t { STEPS_DONE, STEPS_ABORTED, STEPS_SUSPENDED, STEPS_FINISHED };

void stepRunner_Init(void (*done)(StepResult result));
void stepRunner_LoadSettings(bool isDmr);  // of the channel

// The request stays where it is until the script has ended.
void stepRunner_StartA(const LinkRequest* request);  // before the carrier
void stepRunner_StartB(const LinkRequest* request);  // behind the speech
void stepRunner_StartC(const LinkRequest* request);  // before the speech, on its carrier
void stepRunner_Finish3();                           // runs on to its end: STEPS_FINISHED
void stepRunner_Suspend();                           // ends with the present step
void stepRunner_Abort();                             // ends now
bool stepRunner_OnStepDone(uint8_t user);            // false: it waits for another one
void stepRunner_OnDataSent();                        // a message or position, or it has failed
uint16_t stepRunner_Status();                        // for the record of a fatal stop
