// Runs the radio, each start in a process of its own, until it is switched off.
#pragma once

struct SupervisorOptions {
    const char* state;          // directory of what the radio keeps
    bool blank = false;         // a new radio starts without its databases
    const char* air = nullptr;  // shared with all radios that name it; null: the radio is alone
};

// The exit code.
int supervisor_Run(const SupervisorOptions& options);
