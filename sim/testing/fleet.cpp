#include "sim/testing/fleet.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "sim/board/gnssChip.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "sim/testing/largePages.h"

namespace {

int makeChip(unsigned unit, const FleetRadio& radio) {
    Personality pages = pages_Default(unit);
    if (radio.change) radio.change(pages);
    stateFiles_Clear(STATE_NOR);
    sim_MakeRadio(pages);
    return stateFiles_TakeOut(STATE_NOR);
}

void insertChip(int chip) {
    const size_t size = stateFiles_Size(STATE_NOR);
    uint8_t* const cells = largePages_New(size);
    if (pread(chip, cells, size, 0) != static_cast<ssize_t>(size)) {
        perror("the flash of a radio in a fleet");
        abort();
    }
    stateFiles_Insert(STATE_NOR, cells);
}

}  // namespace

AirRun fleet_Run(const std::vector<FleetRadio>& radios, bool (*passed)(), uint64_t seed) {
    std::vector<std::function<bool()>> bodies;
    std::vector<int> chips;
    for (const FleetRadio& radio : radios) {
        const auto unit = static_cast<unsigned>(bodies.size() + 1);
        chips.push_back(makeChip(unit, radio));
        bodies.push_back([&radio, passed, unit, seed, chip = chips.back()] {
            largePages_CopyVariables();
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
