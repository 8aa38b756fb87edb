// Test commands that measure and align the receiver: front end, AGC, RSSI and squelch. In the CP
// task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdReceiver_Sweep(const TestCommandBlock& command, TestCommandResult& result);          // 117
void cmdReceiver_Tuning(const TestCommandBlock& command, TestCommandResult& result);         // 376
void cmdReceiver_Level(const TestCommandBlock& command, TestCommandResult& result);          // 378
void cmdReceiver_GainMean(const TestCommandBlock& command, TestCommandResult& result);       // 313
void cmdReceiver_TestValueMean(const TestCommandBlock& command, TestCommandResult& result);  // 387
void cmdReceiver_GainLevel(const TestCommandBlock& command, TestCommandResult& result);      // 379
void cmdReceiver_GainControl(const TestCommandBlock& command, TestCommandResult& result);    // 402
void cmdReceiver_GainPoints(const TestCommandBlock& command, TestCommandResult& result);     // 388
void cmdReceiver_Switch(const TestCommandBlock& command,
                        TestCommandResult& result);  // 70, 375, 386, 390
void cmdReceiver_SquelchMode(const TestCommandBlock& command, TestCommandResult& result);    // 87
void cmdReceiver_SquelchPreset(const TestCommandBlock& command, TestCommandResult& result);  // 88
void cmdReceiver_SquelchNoise(const TestCommandBlock& command, TestCommandResult& result);   // 118
void cmdReceiver_SquelchLevel(const TestCommandBlock& command, TestCommandResult& result);   // 119
