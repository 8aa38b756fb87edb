#include "sim/testing/fleet.h"

#include <algorithm>

#include "sim/board/gnssChip.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"

namespace {

using Chip = std::vector<uint8_t>;

Chip makeChip(unsigned unit, const FleetRadio& radio) {
    Personality pages = pages_Default(unit);
    if (radio.change) radio.change(pages);
    stateFiles_Clear(STATE_NOR);
    sim_MakeRadio(pages);
    const uint8_t* const cells = stateFiles_Map(STATE_NOR);
    return {cells, cells + stateFiles_Size(STATE_NOR)};
}

}  // namespace

AirRun fleet_Run(const std::vector<FleetRadio>& radios, bool (*passed)(), uint64_t seed) {
    std::vector<std::function<bool()>> bodies;
    for (const FleetRadio& radio : radios) {
        const auto unit = static_cast<unsigned>(bodies.size() + 1);
        bodies.push_back([&radio, passed, unit, seed, chip = makeChip(unit, radio)] {
            std::ranges::copy(chip, stateFiles_Map(STATE_NOR));
            // Radios draw their random numbers from it. With the same ones, requests that have
            // collided would do so at every try.
            norFlash_SetUniqueId(static_cast<uint32_t>(unit * 0x9E3779B9u + seed * 0x85EBCA6Bu));
            gnssChip_SetPlaceOfUnit(unit);
            radio.run();
            return passed();
        });
    }
    return inStep_Run(bodies, seed);
}
