// Turns notices of the radio's modules into notifications for user interface and API, starts what
// waits for the mode, and reports activity and signal strength. In PERS, unless said.
#pragma once
#include "platform/osMsg.h"

void avail_InitCommon();
void avail_OnStatusNotice(const TaskMessageBody& body);
void avail_CommonActions(const TaskMessageBody& body);  // whatever the mode

void avail_PostStartDecision();  // any task: PERS decides how the radio starts

// Somebody uses the radio. Told at most every 750 ms; a later value takes the place of one that
// waits. Any task.
void actRep_Report(uint32_t value);
void actRep_ReportActivity();

void rssiRep_Start();  // the signal's strength, twice a second
