// Test commands that disable the radio and revive it. In PERS.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdKill_Status(const TestCommandBlock& command, TestCommandResult& result);
void cmdKill_Change(const TestCommandBlock& command, TestCommandResult& result);
