// Test commands that put the radio on a frequency, a channel or a list of them. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdChannel_Frequency(const TestCommandBlock& command, TestCommandResult& result);  // 101
void cmdChannel_Bandwidth(const TestCommandBlock& command,
                          TestCommandResult& result);  // 84 to 86, 303
void cmdChannel_Select(const TestCommandBlock& command, TestCommandResult& result);  // 400
void cmdChannel_Zone(const TestCommandBlock& command, TestCommandResult& result);    // 404
void cmdChannel_List(const TestCommandBlock& command, TestCommandResult& result);    // 405
void cmdChannel_EndTransmissions(const TestCommandBlock& command, TestCommandResult& result);  // 32
void cmdChannel_Mode(const TestCommandBlock& command, TestCommandResult& result);  // 700

bool scanList_IsRunning();

// Goes on with changed frequencies or corrections.
void cmdChannel_Retune(uint32_t txFrequency, uint32_t rxFrequency);
