// Test commands for the modems: the FFSK modem as a test set (modemTest_), and binary logs of what
// the DSP receives (modemLog_). In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdModem_TestSet(const TestCommandBlock& command, TestCommandResult& result);     // 10
void cmdModem_ReceiveLog(const TestCommandBlock& command, TestCommandResult& result);  // 704
void cmdModem_DataLog(const TestCommandBlock& command, TestCommandResult& result);     // 706
void cmdModem_Log(const TestCommandBlock& command, TestCommandResult& result);         // 710, 716
void cmdModem_Timing(const TestCommandBlock& command, TestCommandResult& result);      // 711
void cmdModem_LogFlags(const TestCommandBlock& command, TestCommandResult& result);    // 712

void cmdModem_EnterTestMode();
