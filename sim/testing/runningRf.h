// For tests of what receives and transmits: board, DSP and databases stand, the RF section runs.
// The tasks IO_HI and, with the RF section, CP run deferred calls only.
#pragma once
#include "personality/pages.h"
#include "sim/testing/runningDsp.h"

struct RunningBoard {
    explicit RunningBoard(const Personality& radio);
    explicit RunningBoard(const char* boardName);  // without databases
};

struct RunningRf : RunningBoard, RunningDsp {
    explicit RunningRf(const Personality& radio = pages_Default());
    explicit RunningRf(const char* boardName);
};
