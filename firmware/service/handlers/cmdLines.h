// Test commands for the lines to the outside. A technician claims one, drives or reads it, and is
// told of its changes. In the CP task.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdLines_Assign(const TestCommandBlock& command, TestCommandResult& result);    // 396
void cmdLines_Unassign(const TestCommandBlock& command, TestCommandResult& result);  // 397
void cmdLines_Inform(const TestCommandBlock& command, TestCommandResult& result);    // 398
void cmdLines_Access(const TestCommandBlock& command, TestCommandResult& result);    // 399
