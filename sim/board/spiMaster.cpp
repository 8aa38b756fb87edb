#include "sim/board/spiMaster.h"

#include "sim/board/registers.h"

namespace {

enum : uint32_t {
    SPI_STATUS = 0x80000110,
    SPI_MODE = 0x80000124,
    SPI_SELECT = 0x80000128,
    SPI_FIFO = 0x80000144,
};
constexpr uint32_t STATUS_DONE_AND_READY = 3;
constexpr uint32_t MODE_WIRES = 3;
constexpr uint32_t MODE_TRANSMIT_ONLY = 1u << 4;
constexpr unsigned FIFO_SIZE = 16;

constinit struct {
    uint32_t mode;
    uint32_t select;
    uint8_t received[FIFO_SIZE];
    unsigned count;
    unsigned next;
    SpiChip* chips;
} self{};

void select(uint32_t lines) {
    self.select = lines;
    for (SpiChip* chip = self.chips; chip != nullptr; chip = chip->next) {
        const bool selected = ((lines & chip->select) != 0) == chip->activeHigh;
        if (selected == chip->selected) continue;
        chip->selected = selected;
        if (selected) {
            chip->begin();
        } else if (chip->end != nullptr) {
            chip->end();
        }
    }
}

void exchange(uint8_t byte) {
    uint8_t answer = 0;
    for (SpiChip* chip = self.chips; chip != nullptr; chip = chip->next) {
        const bool hears = chip->selected && chip->wires == (self.mode & MODE_WIRES);
        if (hears) answer = chip->exchange(byte);
    }
    if (self.mode & MODE_TRANSMIT_ONLY || self.count == FIFO_SIZE) return;
    self.received[(self.next + self.count++) % FIFO_SIZE] = answer;
}

uint32_t read(uint32_t address) {
    switch (address) {
        case SPI_STATUS:
            return STATUS_DONE_AND_READY;
        case SPI_MODE:
            return self.mode;
        case SPI_SELECT:
            return self.select;
    }
    if (self.count == 0) return 0;
    const uint8_t byte = self.received[self.next];
    self.next = (self.next + 1) % FIFO_SIZE;
    self.count--;
    return byte;
}

void write(uint32_t address, uint32_t value) {
    switch (address) {
        case SPI_MODE:
            self.mode = value;
            break;
        case SPI_SELECT:
            select(value);
            break;
        case SPI_FIFO:
            exchange(static_cast<uint8_t>(value));
            break;
    }
}

constinit RegisterRange ranges[] = {
    {SPI_STATUS, SPI_STATUS, read, write},
    {SPI_MODE, SPI_SELECT, read, write},
    {SPI_FIFO, SPI_FIFO, read, write},
};

}  // namespace

void spiMaster_PowerOn() {
    for (RegisterRange& range : ranges) registers_Attach(&range);
}

void spiMaster_Attach(SpiChip* chip) {
    chip->next = self.chips;
    self.chips = chip;
    if (!chip->activeHigh) self.select |= chip->select;  // at rest until the firmware selects it
}
