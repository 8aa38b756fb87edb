// Test commands that read and write registers of the board. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdRegisters_FpgaWrite(const TestCommandBlock& command, TestCommandResult& result);    // 393
void cmdRegisters_FpgaSelect(const TestCommandBlock& command, TestCommandResult& result);   // 394
void cmdRegisters_FpgaRead(const TestCommandBlock& command, TestCommandResult& result);     // 395
void cmdRegisters_WindowRead(const TestCommandBlock& command, TestCommandResult& result);   // 500
void cmdRegisters_WindowWrite(const TestCommandBlock& command, TestCommandResult& result);  // 501
void cmdRegisters_Nothing(const TestCommandBlock& command, TestCommandResult& result);      // 306
