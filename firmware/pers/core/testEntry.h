// The way in for numbered test commands, whoever sends them, and the restricted mode, in which the
// test console has the radio: what it shows without being asked, and commands that wait for what
// the radio does. In the task PERS, unless said.
#pragma once
#include "cp/channel/signallingMode.h"
#include "pers/interface/headMessages.h"
#include "pers/interface/serviceMessages.h"
#include "platform/BaseLibrary/sidata.h"

void sysman_ExecuteTestCommand(const TestCommandBlock& command);

// Says of each command whether it may run; null: all may. There is one filter.
void sysman_SetTestCommandFilter(bool (*filter)(uint32_t commandId));

// The next event that completes this command answers it.
void sysman_SetPendingTestCommand(uint32_t commandId);

void sysman_OnRestrictedModeMessage(const TaskMessageBody& body);

// The answer of commands that aren't implemented. Any task.
void sysman_ListParameters(const TestCommandBlock& command, TestCommandResult& result);

void pers_PostConsoleText(const CollectedDigits& digits);  // any task
void cctm_RelayConsoleText(const ConsoleTextPart& part);
void cctm_ReportControlHeadError(const HeadErrorDump& dump);
void cctm_ReportRestrictedEvent(const HeadTestValue& message);

// The last call that was received is kept until a technician asks for it.
struct SignallingReceived;
void cctm_StoreRestrictedIdentity(const SignallingReceived& received);
void cctm_ShowLastCall(const TestCommandBlock& command, TestCommandResult& result);  // 503
