// How a run of the radio ends. Each run is a process of its own; whoever started it reads the
// reason from its exit code.
#pragma once

enum RunEnd : int {
    RUN_END_OFF = 10,         // the supply is released, or the processor halted
    RUN_END_RESTART = 11,     // jump to the boot loader
    RUN_END_FATAL_STOP = 12,  // jump to the reset entry: a crash record waits in the kept RAM
    RUN_END_WATCHDOG = 13,
    RUN_END_POWER_CUT = 14,
};

// fork() for a run, with nothing left to write. Its caller has one thread, so it takes no locks:
// those of the address checks are megabytes, which both processes would touch.
int runEnd_Fork();

[[noreturn]] void runEnd_Leave(RunEnd end);

// Runs first at the end of this process and of those forked from it from now on; null: nothing.
void runEnd_Watch(void (*atEnd)(RunEnd end));
