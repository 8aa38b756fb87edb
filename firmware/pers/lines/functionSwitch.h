// The radio's functions (fnReq_): switches them on and off for keys, ports and the API, and says
// how they stand. In the task PERS.
#pragma once
#include "pers/interface/functionMessages.h"

// What a RadioFunction does now, a FunctionSetting. With the flag the user is shown it. Any task.
void pers_PostIndicationEvent(uint32_t function, uint32_t state, uint8_t value, uint8_t flag);

void fnReq_OnRequest(const FunctionRequest& request);
void fnReq_Query(const FunctionQuery& query);
void fnReq_Refresh();  // the user interface has started

// The call flag, as the CP task answers.
void fnReq_OnFunction4Set();
void fnReq_OnFunction4Cleared();
void fnReq_OnFunction4Event();  // refused
bool fnReq_GetFunction4State();
