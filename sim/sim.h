// What tests of the radio use: its time, its tasks, its board.
#pragma once
#include <cstdint>
#include <functional>

#include "platform/osMsg.h"
#include "sim/simLine.h"

struct Personality;

// Runs the body inside the radio's kernel, as a thread of priority 30: whatever it sends runs at
// once. Board, memory, time and timers stand; it starts everything else itself.
[[noreturn]] void sim_Begin(void (*body)());

// Lets the radio run for so long; one tick longer than asked, as its timers do.
void sim_RunFor(uint32_t ms);
void sim_RunUntil(uint32_t ms);  // counted from power-on

// Starts a task of the radio: as its table row says, with its init hook, or with a handler in the
// place of both. Without one the task runs deferred calls only. The handler answers false for a
// message that isn't its own, which stops the test.
void sim_StartTask(TaskId task);
void sim_StartTask(TaskId task, bool (*handler)(const TaskMessageBody& body));

// Gives the radio that starts next the settings of a new one.
void sim_MakeRadio();
void sim_MakeRadio(const Personality& radio);

// Starts the whole radio, as at power-on; comes back when all tasks have been let go.
// The command is the boot loader's: '%' console, '#' programming. Software of the failing version
// doesn't start.
void sim_StartRadio(char command = 0, const char* failingImage = nullptr);
void sim_RestartRadio();  // the same, after a start that has ended with the wish for it

// Opens the error log, as the start chain does; with the DATABASE task.
void sim_StartErrorLog();

// Starts the DATABASE task's storage with the settings of a new radio. Those of the default one,
// with a change:
//     Personality radio = pages_Default();
//     radio.set(channel_power, 1, 0, 5);
//     sim_StartDatabases(radio);
void sim_StartDatabases(const Personality& radio);

// Runs what must stop the radio in a process of its own, and gives what the crash record says.
struct SimStop {
    bool stopped;
    uint32_t place;  // the code address that is held responsible
    uint32_t a;
    uint32_t b;
};
SimStop sim_StopOf(const std::function<void()>& misuse);
