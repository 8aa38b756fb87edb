// Runs the numbered test commands: those of the radio's core in PERS, those that work with the
// channel and its hardware in the CP task. Their answers are messages to PERS.
#pragma once
#include <iterator>

#include "platform/BaseLibrary/sidata.h"

// In the command's task.
void cctm_ExecuteCommand(const TestCommandBlock& command);
void cctm_ForwardToCpTask(const TestCommandBlock& command);

// The next reply of a long answer, in the task that gave the one before.
void cctm_RunContinuation(TestReplyContinuation continuation, uint32_t commandId);

// A constant list of lines as the answer, one a reply; the first call has line 0.
template <const auto& Lines>
void cctm_ShowLines(TestCommandResult& result, uintptr_t line) {
    sidata_PrintfText(result.values, "%s\r", Lines[line]);
    if (line + 1 < std::size(Lines)) {
        sidata_SetContinuation(result, cctm_ShowLines<Lines>, line + 1);
    }
}

bool testCommands_HandleMessage(const TaskMessageBody& body);  // of the CP task

// For commands that this radio doesn't support.
void cctm_Reject(const TestCommandBlock& command, TestCommandResult& result);
