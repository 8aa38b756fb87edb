// The serial buses and the chips on them. A byte that the firmware writes is exchanged at once with
// the chip that is selected on the controller's present bus; others may be selected meanwhile.
#pragma once
#include <cstdint>

enum SpiWires : uint32_t { SPI_WIRES_ADC = 1, SPI_WIRES_BOARD, SPI_WIRES_HEAD };  // as in the mode
struct SpiChip {
    SpiWires wires;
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
