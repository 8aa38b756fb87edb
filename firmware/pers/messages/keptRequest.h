// A selective call, status or text that isn't through as its user starts his engine (keptReq_): the
// radio restarts, and sends it then. In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"
#include "pers/messages/statusSend.h"
#include "pers/messages/textSend.h"

void keptReq_Begin();  // before the radio gives up what is under way
// By its owner. The last one counts.
void keptReq_KeepCall(const CallRequestRecord& request);
void keptReq_KeepStatus(const OutgoingStatus& status);
void keptReq_KeepText(const OutgoingText& text);

void keptReq_AfterStart();
