// PTT (linkMachine_): from a transmit key that may transmit to the CP task, with what is to be sent
// before and behind the speech. Of several keys the most important one has the microphone. In the
// task PERS.
#pragma once
#include <cstdint>

struct LinkRequest {
    uint32_t key;   // TransmitKeyIndex
    uint32_t mode;  // 1, 2: it transmits; else it only waits for its turn
    uint32_t priority;
    uint32_t txKind;
    bool emergency;
    bool skipsSteps;   // a call has just been set up
    bool stepsApart;   // in transmissions of their own: before the carrier and after it
    bool stepsWithin;  // then as well with the speech
};

void linkMachine_Init();
void linkMachine_Submit(const LinkRequest& request);
void linkMachine_Withdraw(uint32_t key, bool immediate);  // immediate: without the steps behind it
void linkMachine_SetHold();                               // no steps behind this transmission
