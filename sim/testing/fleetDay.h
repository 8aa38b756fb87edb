// A day in a fleet: five radios, the repeater and both trunking sites on one air, and all that can
// happen to them (fleetUser.h) at moments that a seed chooses.
//
// The day has shifts of a quarter of an hour, each with a channel or a system where most radios
// meet. Its last five minutes are calm: then every radio is examined (fleetHealth.h), calls the
// next one, writes to it and sends it a status, one of them loses its power, they talk in their
// group, and all hear one call for help.
#pragma once
#include <cstdint>

struct FleetDay {
    uint32_t seed;  // with an odd one, interrupts come at random moments
    uint32_t minutes;
    bool keepsDiary;  // prints all that the users do, and at the end what the sites have heard
};

// False: it has printed what was wrong, with the seed.
[[nodiscard]] bool fleetDay_Run(const FleetDay& day);
