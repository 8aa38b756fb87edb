// Test commands for the transmitter on the bench: a carrier, its power and the supply. In the CP
// task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdTransmitter_InhibitOn(const TestCommandBlock& command, TestCommandResult& result);    // 30
void cmdTransmitter_InhibitOff(const TestCommandBlock& command, TestCommandResult& result);   // 31
void cmdTransmitter_Transmit(const TestCommandBlock& command, TestCommandResult& result);     // 33
void cmdTransmitter_Temperature(const TestCommandBlock& command, TestCommandResult& result);  // 47
void cmdTransmitter_PowerValue(const TestCommandBlock& command,
                               TestCommandResult& result);  // 114, 115, 304, 331, 332, 337
void cmdTransmitter_LevelPulse(const TestCommandBlock& command, TestCommandResult& result);  // 296
void cmdTransmitter_PowerRow(const TestCommandBlock& command, TestCommandResult& result);    // 326
void cmdTransmitter_CurrentSense(const TestCommandBlock& command,
                                 TestCommandResult& result);                            // 328
void cmdTransmitter_Sense(const TestCommandBlock& command, TestCommandResult& result);  // 329
