#include "sim/board/board.h"

#include "sim/air/antenna.h"
#include "sim/bluetooth/btChip.h"
#include "sim/board/accelChip.h"
#include "sim/board/adcChip.h"
#include "sim/board/buttons.h"
#include "sim/board/fpgaChip.h"
#include "sim/board/gnssChip.h"
#include "sim/board/headChip.h"
#include "sim/board/interruptSources.h"
#include "sim/board/norFlash.h"
#include "sim/board/pins.h"
#include "sim/board/registers.h"
#include "sim/board/rfBlock.h"
#include "sim/board/rtcChip.h"
#include "sim/board/spiFlashChip.h"
#include "sim/board/spiMaster.h"
#include "sim/board/uartChannels.h"
#include "sim/board/watchdogTimer.h"
#include "sim/dsp/dspChip.h"

namespace {

// Registers that only hold what is written: the kernel's own work needs none of them here.
struct PlainRegister {
    uint32_t address;
    uint32_t value;
    bool readOnly;
};
constinit PlainRegister plain[] = {
    {0x80000014, 0, true},       // cache control: no flush is ever under way
    {0x80000090, 0, false},      // interrupt mask and priority
    {0x80000094, 0, true},       // interrupts pending
    {0x8000009C, 0, true},       // interrupts cleared
    {0x80000118, 0, true},       // read once at start
    {0x800001D8, 0x1B91, true},  // board identification
};

PlainRegister& plainAt(uint32_t address) {
    for (PlainRegister& entry : plain) {
        if (entry.address == address) return entry;
    }
    __builtin_unreachable();
}

uint32_t read(uint32_t address) { return plainAt(address).value; }
void write(uint32_t address, uint32_t value) {
    PlainRegister& entry = plainAt(address);
    if (!entry.readOnly) entry.value = value;
}

constinit RegisterRange ranges[sizeof plain / sizeof plain[0]];

}  // namespace

void board_PowerOn() {
    for (const PlainRegister& entry : plain) {
        RegisterRange& range = ranges[&entry - plain];
        range = {entry.address, entry.address, read, write};
        registers_Attach(&range);
    }
    norFlash_PowerOn();
    spiFlashChip_PowerOn();
    fpgaChip_PowerOn();
    interruptSources_PowerOn();
    pins_PowerOn();
    buttons_PowerOn();
    watchdogTimer_PowerOn();
    uartChannels_PowerOn();
    gnssChip_PowerOn();
    spiMaster_PowerOn();
    adcChip_PowerOn();
    headChip_PowerOn();
    btChip_PowerOn();
    rtcChip_PowerOn();
    accelChip_PowerOn();
    rfBlock_PowerOn();
    dspChip_PowerOn();
    antenna_PowerOn();
}
