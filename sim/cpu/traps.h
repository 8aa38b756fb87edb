// Signals of the host as traps of the processor.
#pragma once
#include <cstddef>
#include <cstdint>

const char* traps_Name(uint32_t vector);  // what a person calls it

struct ThreadPlaces {
    char name[24];
    uint32_t count;
    uint32_t places[16];  // return addresses from inside out
};
struct HangReport {
    uint32_t count;  // 0: nothing hung
    ThreadPlaces threads[40];
};

// From now on so many seconds of processor time without a call of the kernel are a trap as well; it
// leaves in the report where every thread stood.
void traps_WatchForHangs(HangReport* report, unsigned seconds);
