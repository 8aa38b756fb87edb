// IO_HI, the most urgent task after the watchdog's: it starts the DSP and the board's peripherals;
// then the drivers of the RF section run in it.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"

struct IoHiHooks {  // steps of the RF section
    void (*startPathState)();
    void (*selectInitialRoute)();
    void (*armSupplyCheck)();
};
void ioHi_SetHooks(const IoHiHooks& hooks);  // before ioHi_Init

void ioHi_Init();
void ioHi_HandleMessage(const TaskMessageBody& body);

// A byte link to an accessory that this board doesn't have; in PERS.
void accLink_Resend();
void accLink_SetValue(uint32_t value);
void accLink_Configure(uint32_t task, uint16_t eventId, uint16_t value);
