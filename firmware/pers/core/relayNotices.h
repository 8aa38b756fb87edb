// Turns notices of the radio's modules into notifications for user interface and API, and starts
// what waits for the mode. In PERS, unless said.
#pragma once
#include "platform/osMsg.h"

void avail_InitCommon();
void avail_OnStatusNotice(const TaskMessageBody& body);
void avail_CommonActions(const TaskMessageBody& body);  // whatever the mode

void avail_PostStartDecision();  // any task: PERS decides how the radio starts
