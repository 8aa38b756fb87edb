#include "sim/board/spiFlashChip.h"

#include <algorithm>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/sysErr.h"
#include "sim/board/flashCells.h"
#include "sim/board/registers.h"
#include "sim/board/stateFiles.h"

namespace {

constexpr uint32_t CONTROLLER = 0x80000200;
enum : uint32_t { HAS_BYTE = 0x100, GOES_ON = 0x200 };
constexpr uint32_t MOST_ANSWERS = 8;

constexpr uint32_t PAGE = 256;
constexpr uint32_t SECTOR = 0x10000;
enum : uint8_t { BUSY = 0x01, WRITE_ENABLED = 0x02, PROTECTION = 0x9C };

enum ChipCommand : uint8_t {
    WRITE_STATUS = 0x01,
    PROGRAM_PAGE = 0x02,
    READ = 0x03,
    READ_STATUS = 0x05,
    ENABLE_WRITE = 0x06,
    DESCRIBE = 0x5A,
    ERASE_SECTOR = 0xD8,
};

constinit struct {
    SpiFlashChipKind kind;
    bool writeEnabled;
    uint8_t looksUntilReady;  // at the status

    // The selection that runs.
    uint32_t bytes;
    uint8_t command;
    uint32_t address;
    uint32_t pageBytes;
    uint8_t page[PAGE];  // programmed when the selection ends
    uint8_t newStatus;

    // The controller.
    bool goesOn;
    uint8_t answers[MOST_ANSWERS];
    uint32_t answerCount;
} self{};

struct Description {
    char signature[4] = {'S', 'F', 'D', 'P'};
    uint8_t minor = 6;
    uint8_t major = 1;
    uint8_t furtherHeaders = 0;
    uint8_t unused = 0xFF;
    uint8_t tableIdLow = 0;
    uint8_t tableMinor = 6;
    uint8_t tableMajor = 1;
    uint8_t tableWords = 2;
    uint8_t tableAddress[3] = {0x30, 0, 0};
    uint8_t tableIdHigh = 0xFF;
    uint8_t erased[0x20];
    Le32 features = 0xFFF120E5;
    Le32 density;  // bits - 1
};
static_assert(sizeof(Description) == 0x38);

uint8_t describe(uint32_t address) {
    Description description{.density = static_cast<uint32_t>(self.kind.size * 8 - 1)};
    std::fill_n(description.erased, sizeof description.erased, 0xFF);
    if (!self.kind.describesItself || address >= sizeof description) return 0xFF;
    return reinterpret_cast<const uint8_t*>(&description)[address];
}

uint8_t status() {
    if (self.looksUntilReady > 0) {
        self.looksUntilReady--;
        return self.kind.status | BUSY;
    }
    return self.kind.status | (self.writeEnabled ? WRITE_ENABLED : 0);
}

uint8_t* cellAt(uint32_t address) {
    return stateFiles_Map(STATE_SPI) + address % stateFiles_Size(STATE_SPI);
}

uint8_t exchange(uint8_t byte) {
    const uint32_t place = self.bytes++;
    if (place == 0) {
        self.command = byte;
        self.address = 0;
        self.pageBytes = 0;
        std::fill_n(self.page, PAGE, 0xFF);
        return 0xFF;
    }
    if (self.command == READ_STATUS) return status();
    if (self.command == WRITE_STATUS) self.newStatus = byte;
    if (place <= 3) {
        self.address = self.address << 8 | byte;
        return 0xFF;
    }
    switch (self.command) {
        case READ:
            return *cellAt(self.address++);
        case DESCRIBE:
            return place > 4 ? describe(self.address++) : 0xFF;  // the chip needs a byte's pause
        case PROGRAM_PAGE:
            self.page[(self.address + self.pageBytes++) % PAGE] = byte;
            return 0xFF;
        default:
            return 0xFF;
    }
}

// The chip acts when it is deselected.
void endSelection() {
    const uint32_t bytes = self.bytes;
    self.bytes = 0;
    if (bytes == 0) return;
    if (self.command == ENABLE_WRITE) {
        self.writeEnabled = true;
        return;
    }
    if (!self.writeEnabled) return;
    if (self.command == WRITE_STATUS && bytes == 2) {
        self.kind.status = self.newStatus;
    } else if (self.command == PROGRAM_PAGE && self.pageBytes > 0) {
        if (self.kind.status & PROTECTION) return;
        flashCells_Change(
            {cellAt(self.address & ~(PAGE - 1)), self.page, PAGE, FLASH_STEP_PROGRAM});
    } else if (self.command == ERASE_SECTOR && bytes == 4) {
        if (self.kind.status & PROTECTION) return;
        flashCells_Change(
            {cellAt(self.address & ~(SECTOR - 1)), nullptr, SECTOR, FLASH_STEP_ERASE});
    } else {
        return;
    }
    self.writeEnabled = false;
    self.looksUntilReady = 2;
}

void clock(uint8_t byte) {
    if (self.answerCount == MOST_ANSWERS) sysErr_FatalStop(CONTROLLER, self.answerCount);
    self.answers[self.answerCount++] = exchange(byte);
}

uint32_t readController(uint32_t) {
    if (self.answerCount == 0) return 0;
    const uint8_t answer = self.answers[0];
    std::copy(self.answers + 1, self.answers + self.answerCount, self.answers);
    self.answerCount--;
    if (self.goesOn) clock(0);
    return HAS_BYTE | answer;
}

void writeController(uint32_t, uint32_t value) {
    if (value & HAS_BYTE) {
        clock(static_cast<uint8_t>(value));
    } else if (value & GOES_ON) {
        self.goesOn = true;
    } else {
        self.goesOn = false;
        endSelection();
    }
}

constinit RegisterRange controller{CONTROLLER, CONTROLLER + 3, readController, writeController};

}  // namespace

void spiFlashChip_PowerOn() { registers_Attach(&controller); }
void spiFlashChip_Replace(const SpiFlashChipKind& kind) { self.kind = kind; }
