// The RF section behind its registers: a sequencer switches transmitter and receiver, synthesizers
// tune them to what its banks say. The air asks here what the radio sends and hears.
#pragma once
#include <cstdint>

struct RfOnAir {
    bool dspSwitches;  // the DSP sends and receives as it likes, on the two frequencies
    bool isHeld;       // nothing leaves the transmitter
    bool keyed;
    uint32_t transmitHz;  // 0: no lock
    uint32_t deviationHz;
    uint32_t powerMw;
    bool receives;
    uint32_t receiveHz;    // 0: no lock
    bool oscillatorAbove;  // of the receiver: above that
    uint8_t mistuning;     // steps between the front end's tuning and the best one
};
RfOnAir rfBlock_OnAir();
void rfBlock_SetListener(void (*changed)());

void rfBlock_PowerOn();
void rfBlock_BreakLock(bool broken);  // of both synthesizers

struct RfStates {  // as the radio's registers tell them
    uint32_t transmitter;
    uint32_t receiver;
    uint32_t rampBank;
    uint32_t powerTarget;
};
RfStates rfBlock_States();
