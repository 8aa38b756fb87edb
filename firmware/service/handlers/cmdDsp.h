// Test commands that look at the DSP: its load, its stacks, its link. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdDsp_Load(const TestCommandBlock& command, TestCommandResult& result);            // 49
void cmdDsp_LinkStatistics(const TestCommandBlock& command, TestCommandResult& result);  // 150
