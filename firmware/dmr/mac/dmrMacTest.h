// The DMR MAC at the test console: its test (macTest_), the trace of its bursts (dmrTrace_), and
// two commands that do little (dmrTest_). In the CP task.
#pragma once
#include "dmr/mac/dmrBurst.h"
#include "platform/BaseLibrary/sidata.h"

void macTest_Command(const TestCommandBlock& command, TestCommandResult& result);
void dmrTrace_LevelCommand(const TestCommandBlock& command, TestCommandResult& result);
void dmrTest_ValueCommand(const TestCommandBlock& command, TestCommandResult& result);
void dmrTest_PlaceholderCommand(const TestCommandBlock& command, TestCommandResult& result);

enum DmrTraceLevel : int32_t { DMR_TRACE_OFF, DMR_TRACE_ON, DMR_TRACE_FAST };  // the console too
void dmrTrace_SetLevel(DmrTraceLevel level);
DmrTraceLevel dmrTrace_Level();
void dmrTrace_Text(const char* text);
void dmrTrace_Burst(bool transmitted, const DmrBurst& burst);  // also into the modem's log

void dmrTest_SetValue(int32_t value);
int32_t dmrTest_Value();
