// Test commands for the DSP's signal points, its taps (tap_): they are led to an output, fed from
// outside, or measured. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdTaps_SelectorC(const TestCommandBlock& command, TestCommandResult& result);  // 322
void cmdTaps_Channel(const TestCommandBlock& command, TestCommandResult& result);    // 323, 324
void cmdTaps_Instrumentation(const TestCommandBlock& command, TestCommandResult& result);  // 903

void tap_ResetBoth();
