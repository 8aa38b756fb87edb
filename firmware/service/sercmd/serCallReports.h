// Frames of type r: who calls, and with which status. In the task PERS.
#pragma once
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/textMessages.h"

void serCmd_ReportCaller(const CallPresentation& call);
void serCmd_ReportStatus(const StatusReceived& status);
void serCmd_ReportCall(const CallReport& report);
