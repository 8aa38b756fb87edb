// Runs the radio, each start in a process of its own, until it is switched off.
#pragma once
#include <cstdint>
#include <optional>

#include "sim/boot/firstPort.h"
#include "sim/boot/systemChoice.h"

struct SupervisorOptions {
    const char* state = nullptr;   // directory of what the radio keeps
    bool blank = false;            // a new radio starts without its databases
    std::optional<unsigned> unit;  // its number in the fleet; none: the one it has, or the first
    char start = 0;                // at power-on: '%' the console, '#' programming, 0 the radio
    const char* air = nullptr;     // shared with all radios that name it; null: the radio is alone
    uint16_t apiPort = 0;          // of 127.0.0.1; 0: the usual one, or the next that is free
    uint16_t panelPort = 0;        // the same for the page
    const char* failingImage = nullptr;  // the version of a software that doesn't start
    FirstPortUse firstPort = FIRST_PORT_AS_IT_IS;
    std::optional<SystemWish> system;  // none: where it is
};

// The exit code.
int supervisor_Run(const SupervisorOptions& options);
