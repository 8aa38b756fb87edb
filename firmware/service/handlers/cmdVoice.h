// Test commands for recorded speech: voice slots and the last over. In PERS.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdVoice_Unsupported(const TestCommandBlock& command, TestCommandResult& result);  // 515
void cmdVoice_Play(const TestCommandBlock& command, TestCommandResult& result);         // 516
void cmdVoice_SlotTest(const TestCommandBlock& command, TestCommandResult& result);     // 517
void cmdVoice_LastOver(const TestCommandBlock& command, TestCommandResult& result);     // 518
