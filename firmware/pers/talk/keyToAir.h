// From a transmit key that may transmit to the CP task, with what is to be sent before and after
// the speech. The most important key has the transmitter. In the task PERS.
#pragma once
#include <cstdint>

struct LinkRequest {
    uint32_t key;   // TransmitKeyIndex
    uint32_t mode;  // 1, 2: it transmits
    uint32_t priority;
    uint32_t txKind;
    bool setUp;
    bool skipsSteps;
    bool withSteps;
    bool withoutStartSteps;
};

void linkMachine_Init();
void linkMachine_Submit(const LinkRequest& request);
void linkMachine_Withdraw(uint32_t key, bool immediate);
void linkMachine_SetHold();
