// Test commands for what the radio records of itself: errors, crashes, stacks, events. In PERS.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdLogs_ErrorLog(const TestCommandBlock& command, TestCommandResult& result);       // 203
void cmdLogs_ErrorTests(const TestCommandBlock& command, TestCommandResult& result);     // 204
void cmdLogs_ResetStore(const TestCommandBlock& command, TestCommandResult& result);     // 205
void cmdLogs_StackUse(const TestCommandBlock& command, TestCommandResult& result);       // 206
void cmdLogs_ResetStackUse(const TestCommandBlock& command, TestCommandResult& result);  // 207
void cmdLogs_EventRecords(const TestCommandBlock& command, TestCommandResult& result);   // 595
