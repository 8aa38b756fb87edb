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

// --- For handlers. Those that answer also say that all went well.

size_t cctm_Count(const TestCommandBlock& command);  // of its numbers and keywords
int32_t cctm_Value(const TestCommandBlock& command, size_t index = 0);
void cctm_AnswerValues(TestCommandResult& result, std::initializer_list<int32_t> values);
void cctm_AnswerText(TestCommandResult& result, const char* text);

// The end of an answer that is given later, from any task.
void cctm_AnswerLater(TestCommandResult& result);
void cctm_FinishWithValues(uint32_t commandId, std::initializer_list<int32_t> values);
void cctm_Finish(uint32_t commandId, TestStatus status);

template <const auto& Lines>
void cctm_AnswerLines(TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    cctm_ShowLines<Lines>(result, 0);
}

// Handlers of commands that are one operation: it is called, or its result is shown as a Number.
template <auto Operation, auto... Arguments>
void cctm_Call(const TestCommandBlock&, TestCommandResult& result) {
    Operation(Arguments...);
    result.status = TEST_STATUS_OK;
}
template <class Number, auto Operation, auto... Arguments>
void cctm_Show(const TestCommandBlock&, TestCommandResult& result) {
    cctm_AnswerValues(result, {static_cast<Number>(Operation(Arguments...))});
}
