// What tests of the radio use: its time, its tasks, its board.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"

// Lets the radio run for so long; one tick longer than asked, as its timers do.
void sim_RunFor(uint32_t ms);

// Starts a task of the radio: as its table row says, with its init hook, or with a handler in the
// place of both. Without one the task runs deferred calls only. The handler answers false for a
// message that isn't its own, which stops the test.
void sim_StartTask(TaskId task);
void sim_StartTask(TaskId task, bool (*handler)(const TaskMessageBody& body));
