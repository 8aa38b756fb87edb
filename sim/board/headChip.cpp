#include "sim/board/headChip.h"

#include "sim/board/buttons.h"
#include "sim/board/gnssChip.h"
#include "sim/board/spiMaster.h"
#include "sim/cpu/clock.h"

namespace {

enum Address : uint8_t {
    HEAD_IDENTIFICATION = 0x00,
    HEAD_EXPANDER = 0x01,
    HEAD_DISPLAY_COMMAND = 0x02,
    HEAD_DISPLAY_DATA = 0x06,
    HEAD_BUTTONS = 0x80,
};
constexpr uint8_t IDENTIFICATION = 0xC0;  // with a display
constexpr uint8_t SET_CONTRAST = 0x81;

constinit struct {
    bool addressed;
    uint8_t address;
    uint8_t ports[4];
    uint8_t memory[8][SCREEN_COLUMNS + 4];
    unsigned page;
    unsigned column;
    bool on;
    bool contrastFollows;  // also in a later selection
    uint8_t contrast;
    RawTime drawnAt;
} self{};

void command(uint8_t byte) {
    if (self.contrastFollows) {
        self.contrast = byte & 0x3F;
        self.contrastFollows = false;
    } else if (byte == SET_CONTRAST) {
        self.contrastFollows = true;
    } else if ((byte & 0xFE) == 0xAE) {
        self.on = byte & 1;
        self.drawnAt = simClock_Now();
    } else if ((byte & 0xF0) == 0xB0) {
        self.page = byte & 7;
    } else if ((byte & 0xF0) == 0x10) {
        self.column = (self.column & 0x0F) | (byte & 0x0Fu) << 4;
    } else if ((byte & 0xF0) == 0x00) {
        self.column = (self.column & 0xF0) | (byte & 0x0Fu);
    }
}

void data(uint8_t byte) {
    if (self.column >= sizeof self.memory[0]) return;
    uint8_t& dots = self.memory[self.page][self.column++];
    if (dots != byte) self.drawnAt = simClock_Now();
    dots = byte;
}

void expand(uint8_t byte) {
    for (unsigned port = 0; port < 4; port++) {
        if (byte >> 4 & 1u << port) self.ports[port] = byte & 0x0F;
    }
    gnssChip_SetEnabled(self.ports[2] & 4);
}

void begin() { self.addressed = false; }

uint8_t exchange(uint8_t byte) {
    if (!self.addressed) {
        self.addressed = true;
        self.address = byte;
        if (byte == HEAD_BUTTONS) buttons_StartReports();
        return byte == HEAD_IDENTIFICATION ? IDENTIFICATION : 0;
    }
    switch (self.address) {
        case HEAD_EXPANDER:
            expand(byte);
            break;
        case HEAD_DISPLAY_COMMAND:
            command(byte);
            break;
        case HEAD_DISPLAY_DATA:
            data(byte);
            break;
    }
    return 0;
}

constinit SpiChip chip{
    .wires = SPI_WIRES_HEAD, .select = 0x0004, .begin = begin, .exchange = exchange};

}  // namespace

void headChip_PowerOn() { spiMaster_Attach(&chip); }

uint8_t headChip_Port(unsigned port) { return self.ports[port]; }
bool headChip_ScreenOn() { return self.on; }
uint8_t headChip_Contrast() { return self.contrast; }
uint64_t headChip_DrawnAt() { return self.drawnAt; }

bool headChip_Pixel(unsigned column, unsigned row) {
    return self.memory[row / 8][column] >> row % 8 & 1;
}

uint64_t headChip_Column(unsigned column) {
    uint64_t dots = 0;
    for (unsigned page = 0; page < 8; page++) {
        dots |= uint64_t{self.memory[page][column]} << page * 8;
    }
    return dots & ((uint64_t{1} << SCREEN_ROWS) - 1);
}
