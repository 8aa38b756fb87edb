// Several radios on one air, each in a process of its own, in simulated time: none runs ahead of
// the others, so the same radios with the same seed send the same.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/cpu.h"

struct AirRun {
    bool passed;      // all said so
    std::string air;  // a line for all that radios sent and for the carriers of sites, in order
};

// Called in a thread of the radio's kernel, which each radio begins with as a copy of its own. A
// seed other than 0 lets interrupts come at random moments.
AirRun inStep_Run(const std::vector<std::function<bool()>>& radios, uint64_t seed = 0);

// For a radio that has a process for each of its starts, forked from its own one in turn: this one
// takes the place of the last, from the moment of its end on.
void inStep_TakeOver();
// The time of the air. It is that of this radio's clock, unless it has taken over.
RawTime inStep_Now();

// A member has left something for others in memory that they share: they look after AIR_DELAY.
void inStep_Nudge();
void inStep_OnNudge(void (*look)());

// A site takes part in every run from now on, for as long as there is a radio.
void inStep_AddSite(const std::function<bool()>& site);
void inStep_RemoveLastSite();
