// Test commands that look at the DSP: its load, its stacks, its link, its values. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdDsp_Load(const TestCommandBlock& command, TestCommandResult& result);            // 49
void cmdDsp_LinkStatistics(const TestCommandBlock& command, TestCommandResult& result);  // 150
void cmdDsp_Query(const TestCommandBlock& command, TestCommandResult& result);           // 137
void cmdDsp_Deviation(const TestCommandBlock& command, TestCommandResult& result);       // 380, 392
void cmdDsp_Version(const TestCommandBlock& command, TestCommandResult& result);         // 410
void cmdDsp_Debug(const TestCommandBlock& command, TestCommandResult& result);           // 701
void cmdDsp_ReadOnce(const TestCommandBlock& command, TestCommandResult& result);        // 705

void cmdDsp_EnterTestMode();
