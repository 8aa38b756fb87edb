#include "sim/testing/fleet.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "sim/board/gnssChip.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"

namespace {

[[noreturn]] void refuse() {
    perror("the flash of a radio in a fleet");
    abort();
}

// A file in memory, which the radio maps in the place of its flash: what it never touches is never
// copied.
int makeChip(unsigned unit, const FleetRadio& radio) {
    Personality pages = pages_Default(unit);
    if (radio.change) radio.change(pages);
    stateFiles_Clear(STATE_NOR);
    sim_MakeRadio(pages);
    const uint32_t size = stateFiles_Size(STATE_NOR);
    const int chip = memfd_create("chip", MFD_CLOEXEC);
    if (chip < 0 || write(chip, stateFiles_Map(STATE_NOR), size) != static_cast<ssize_t>(size))
        refuse();
    return chip;
}

void insertChip(int chip) {
    if (mmap(stateFiles_Map(STATE_NOR), stateFiles_Size(STATE_NOR), PROT_READ | PROT_WRITE,
             MAP_PRIVATE | MAP_FIXED, chip, 0) == MAP_FAILED) {
        refuse();
    }
}

}  // namespace

AirRun fleet_Run(const std::vector<FleetRadio>& radios, bool (*passed)(), uint64_t seed) {
    std::vector<std::function<bool()>> bodies;
    std::vector<int> chips;
    for (const FleetRadio& radio : radios) {
        const auto unit = static_cast<unsigned>(bodies.size() + 1);
        chips.push_back(makeChip(unit, radio));
        bodies.push_back([&radio, passed, unit, seed, chip = chips.back()] {
            insertChip(chip);
            // Radios draw their random numbers from it. With the same ones, requests that have
            // collided would do so at every try.
            norFlash_SetUniqueId(static_cast<uint32_t>(unit * 0x9E3779B9u + seed * 0x85EBCA6Bu));
            gnssChip_SetPlaceOfUnit(unit);
            radio.run();
            return passed();
        });
    }
    AirRun run = inStep_Run(bodies, seed);
    for (const int chip : chips) close(chip);
    return run;
}
