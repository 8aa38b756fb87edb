// Test commands for the lines to the outside. A technician claims one, drives or reads it, and is
// told of its changes; and for the board's power lines and its ADC. In the CP task; 374 and 513 in
// PERS.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdLines_Assign(const TestCommandBlock& command, TestCommandResult& result);       // 396
void cmdLines_Unassign(const TestCommandBlock& command, TestCommandResult& result);     // 397
void cmdLines_Inform(const TestCommandBlock& command, TestCommandResult& result);       // 398
void cmdLines_Access(const TestCommandBlock& command, TestCommandResult& result);       // 399
void cmdLines_Control(const TestCommandBlock& command, TestCommandResult& result);      // 374
void cmdLines_Alert(const TestCommandBlock& command, TestCommandResult& result);        // 513
void cmdLines_NetworkCall(const TestCommandBlock& command, TestCommandResult& result);  // 39
void cmdLines_LowSupply(const TestCommandBlock& command, TestCommandResult& result);    // 40
void cmdLines_AdcOffset(const TestCommandBlock& command, TestCommandResult& result);    // 44
void cmdLines_Unsupported(const TestCommandBlock& command, TestCommandResult& result);  // 45
void cmdLines_Supply(const TestCommandBlock& command, TestCommandResult& result);       // 46
void cmdLines_Knob(const TestCommandBlock& command, TestCommandResult& result);         // 111
