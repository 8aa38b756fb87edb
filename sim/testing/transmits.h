// Whether the radio of a test transmits, with or without another one to hear it.
#pragma once
#include "sim/board/rfBlock.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/sim.h"

// DMR bursts are shorter than the time between two looks at the carrier.
inline bool sim_TransmitsWithin(uint32_t ms) {
    static bool hasSentBurst;
    static const Mouth air = [] {
        const Mouth connected = mouth_Connected();
        Mouth mouth = connected;
        mouth.burst = [](const AirBurst& burst) {
            hasSentBurst = true;
            air.burst(burst);
        };
        mouth_Connect(mouth);
        return connected;
    }();
    hasSentBurst = false;
    bool isKeyed = false;
    for (uint32_t passed = 0; passed < ms; passed += 10) {
        sim_RunFor(0);
        isKeyed |= rfBlock_OnAir().keyed;
    }
    return isKeyed || hasSentBurst;
}
