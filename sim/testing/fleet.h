// Radios of the fleet on one air, each with the default pages of its own number, from 1 on.
#pragma once
#include "personality/pages.h"
#include "sim/air/inStep.h"

struct FleetRadio {
    std::function<void()> run;                       // starts the radio, and works it
    std::function<void(Personality& pages)> change;  // null: the pages stay as they are
};

// Each runs in a process of its own, and has passed if `passed` says so there afterwards.
AirRun fleet_Run(const std::vector<FleetRadio>& radios, bool (*passed)(), uint64_t seed = 0);
