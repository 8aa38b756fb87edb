// The serial bus and the chips on it. A byte that the firmware writes is exchanged at once with the
// chip that is selected.
#pragma once
#include <cstdint>

struct SpiChip {
    uint32_t select;  // its line
    bool activeHigh;
    void (*begin)();
    uint8_t (*exchange)(uint8_t byte);
    void (*end)();  // may be null
    SpiChip* next;
    bool selected;
};

void spiMaster_PowerOn();
void spiMaster_Attach(SpiChip* chip);
