#include "sim/board/norFlash.h"

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/hw.h"
#include "platform/sysErr.h"
#include "sim/board/flashCells.h"
#include "sim/board/registers.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/clock.h"

namespace {

constexpr uint32_t MEMORY_CONFIGURATION = 0x80000000;
enum : uint32_t { WRITES_ALLOWED = 0x800, ACCESS_FORBIDDEN = 0x400 };

constexpr uint32_t SMALL_BLOCKS_END = 0x10000;  // 8 of 8 KiB, then 63 of 64 KiB
constexpr uint32_t SIZE = 0x400000;
constexpr uint32_t BLOCKS = 71;

enum : uint16_t {
    READY = 0x80,
    ERASE_SUSPENDED = 0x40,
    ERASE_ERROR = 0x20,
    PROGRAM_ERROR = 0x10,
    PROGRAM_SUSPENDED = 0x04,
    LOCKED = 0x02,
};

// Identifier space, by byte address.
constexpr uint32_t OTP_LOCKS = 0x100;  // bit 0 the maker's words, bit 1 the user's; 0: locked
constexpr uint32_t OTP_MAKER = 0x102;
constexpr uint32_t OTP_USER = 0x10A;
constexpr uint32_t OTP_END = 0x11A;

enum Answer : uint8_t { ANSWERS_ARRAY, ANSWERS_STATUS, ANSWERS_IDENTIFIER };
enum Awaited : uint8_t {
    AWAITS_COMMAND,
    AWAITS_WORD,
    AWAITS_OTP_WORD,
    AWAITS_ERASE_CONFIRMATION,
    AWAITS_LOCK_KIND,
};

constexpr RawTime PROGRAM_TIME = 15;
constexpr RawTime SMALL_ERASE_TIME = 100'000;
constexpr RawTime LARGE_ERASE_TIME = 512'000;
constexpr RawTime SUSPEND_TIME = 20;

// The cells have their new content at once; what a running operation still takes is time.
struct Operation {
    bool active;
    bool suspended;
    RawTime end;
    RawTime left;  // while suspended
};

constinit struct {
    uint32_t configuration = ACCESS_FORBIDDEN;
    Answer answer;
    Awaited awaited;
    uint16_t errors;
    bool unlocked[BLOCKS];
    bool takesTime;
    Operation program;
    Operation erase;
    uint32_t erasedBlock;
    RawTime suspendedAt;  // the chip is ready from then on
    bool (*fails)(const FlashStep& step);
    uint32_t failures;
} self{};

struct Block {
    uint32_t number;
    uint32_t first;
    uint32_t size;
};

Block blockAt(uint32_t address) {
    if (address < SMALL_BLOCKS_END) return {address >> 13, address & ~0x1FFFu, 0x2000};
    return {7 + (address >> 16), address & ~0xFFFFu, 0x10000};
}

void start(Operation* operation, RawTime time) {
    if (self.takesTime) *operation = {.active = true, .end = simClock_Now() + time};
}

bool isRunning(Operation* operation) {
    if (operation->active && !operation->suspended && simClock_Now() >= operation->end) {
        operation->active = false;
    }
    return operation->active && !operation->suspended;
}

bool isBusy() {
    return isRunning(&self.program) || isRunning(&self.erase) || simClock_Now() < self.suspendedAt;
}

void suspend(Operation* operation) {
    if (!isRunning(operation)) return;
    operation->suspended = true;
    operation->left = operation->end - simClock_Now();
    self.suspendedAt = simClock_Now() + SUSPEND_TIME;
}

void resume() {
    Operation& operation = self.program.suspended ? self.program : self.erase;
    if (!operation.suspended) return;
    operation.suspended = false;
    operation.end = simClock_Now() + operation.left;
}

uint16_t status() {
    if (isBusy()) return 0;
    return READY | self.errors | (self.erase.suspended ? ERASE_SUSPENDED : 0) |
           (self.program.suspended ? PROGRAM_SUSPENDED : 0);
}

// What a failing operation leaves of its cells is chance, and often nothing has happened to them.
bool change(const FlashStep& step) {
    const bool fails = self.fails && self.fails(step);
    if (fails) {
        const FlashTear tear = ++self.failures / 3 % 2 ? FLASH_TEAR_MIXED : FLASH_TEAR_UNTOUCHED;
        flashCells_Tear(step, tear, self.failures);
    } else {
        flashCells_Change(step);
    }
    return !fails;
}

void programWord(uint32_t address, uint16_t value) {
    const Block block = blockAt(address);
    if (!self.unlocked[block.number]) {
        self.errors |= PROGRAM_ERROR | LOCKED;
    } else if (self.erase.suspended && block.number == self.erasedBlock) {
        self.errors |= PROGRAM_ERROR;
    } else {
        const Be16 bits = value;
        if (!change({stateFiles_Map(STATE_NOR) + address, bits.bytes, 2, FLASH_STEP_PROGRAM})) {
            self.errors |= PROGRAM_ERROR;
        }
        start(&self.program, PROGRAM_TIME);
    }
}

uint8_t* otpAt(uint32_t address) { return stateFiles_Map(STATE_NOR_OTP) + (address - OTP_LOCKS); }
uint16_t otpWord(uint32_t address) { return *reinterpret_cast<const Be16*>(otpAt(address)); }

void programOtpWord(uint32_t address, uint16_t value) {
    const uint16_t lock = address >= OTP_USER ? 2 : 1;
    if (address < OTP_LOCKS || address >= OTP_END) {
        self.errors |= PROGRAM_ERROR;
    } else if (address >= OTP_MAKER && !(otpWord(OTP_LOCKS) & lock)) {
        self.errors |= PROGRAM_ERROR | LOCKED;
    } else {
        const Be16 bits = value;
        flashCells_Change({otpAt(address), bits.bytes, 2, FLASH_STEP_PROGRAM});
        start(&self.program, PROGRAM_TIME);
    }
}

void eraseBlock(uint32_t address) {
    const Block block = blockAt(address);
    if (!self.unlocked[block.number]) {
        self.errors |= ERASE_ERROR | LOCKED;
    } else if (self.erase.active) {
        self.errors |= ERASE_ERROR;
    } else {
        if (!change(
                {stateFiles_Map(STATE_NOR) + block.first, nullptr, block.size, FLASH_STEP_ERASE})) {
            self.errors |= ERASE_ERROR;
        }
        self.erasedBlock = block.number;
        start(&self.erase, block.size > 0x2000 ? LARGE_ERASE_TIME : SMALL_ERASE_TIME);
    }
}

void takeCommand(uint8_t command) {
    switch (command) {
        case 0xFF:
            self.answer = ANSWERS_ARRAY;
            return;
        case 0x90:
            self.answer = ANSWERS_IDENTIFIER;
            return;
        case 0x50:
            self.errors = 0;
            return;
        case 0x10:
            self.awaited = AWAITS_WORD;
            break;
        case 0xC0:
            self.awaited = AWAITS_OTP_WORD;
            break;
        case 0x20:
            self.awaited = AWAITS_ERASE_CONFIRMATION;
            break;
        case 0x60:
            self.awaited = AWAITS_LOCK_KIND;
            break;
        case 0xB0:
            suspend(isRunning(&self.program) ? &self.program : &self.erase);
            break;
        case 0xD0:
            resume();
            break;
        case 0x70:
            break;
        default:
            sysErr_FatalStop(MEMORY_CONFIGURATION, command);
    }
    self.answer = ANSWERS_STATUS;
}

void takeSecondWord(Awaited awaited, uint32_t address, uint16_t value) {
    switch (awaited) {
        case AWAITS_COMMAND:
            break;
        case AWAITS_WORD:
            programWord(address, value);
            break;
        case AWAITS_OTP_WORD:
            programOtpWord(address, value);
            break;
        case AWAITS_ERASE_CONFIRMATION:
            if ((value & 0xFF) == 0xD0) {
                eraseBlock(address);
            } else {
                self.errors |= ERASE_ERROR | PROGRAM_ERROR;
            }
            break;
        case AWAITS_LOCK_KIND:
            self.unlocked[blockAt(address).number] = (value & 0xFF) == 0xD0;
            break;
    }
}

uint32_t readConfiguration(uint32_t) { return self.configuration; }
void writeConfiguration(uint32_t, uint32_t value) { self.configuration = value; }

constinit RegisterRange configuration{MEMORY_CONFIGURATION, MEMORY_CONFIGURATION + 3,
                                      readConfiguration, writeConfiguration};

// What the memory controller doesn't let through is a bus error.
void check(uint32_t address, bool allowed) {
    if (address >= SIZE || self.configuration & ACCESS_FORBIDDEN || !allowed) {
        sysErr_FatalStop(address, self.configuration);
    }
}

}  // namespace

void norFlash_PowerOn() { registers_Attach(&configuration); }
void norFlash_TakeRealTime() { self.takesTime = true; }
void norFlash_FailWhen(bool (*fails)(const FlashStep& step)) { self.fails = fails; }

void norFlash_SetUniqueId(uint64_t id) {
    *reinterpret_cast<Be64*>(otpAt(OTP_MAKER)) = id;
    *reinterpret_cast<Be16*>(otpAt(OTP_LOCKS)) = otpWord(OTP_LOCKS) & ~1;
}

uint16_t hw_Read16(uint32_t address) {
    if (self.takesTime) simClock_Spend(1);
    check(address, true);
    switch (self.answer) {
        case ANSWERS_ARRAY:
            return *reinterpret_cast<const Be16*>(stateFiles_Map(STATE_NOR) + (address & ~1u));
        case ANSWERS_STATUS:
            return status();
        case ANSWERS_IDENTIFIER:
            return address >= OTP_LOCKS && address < OTP_END ? otpWord(address & ~1u) : 0;
    }
    __builtin_unreachable();
}

void hw_Write16(uint32_t address, uint16_t value) {
    check(address, self.configuration & WRITES_ALLOWED);
    const Awaited awaited = self.awaited;
    self.awaited = AWAITS_COMMAND;
    if (awaited != AWAITS_COMMAND) {
        takeSecondWord(awaited, address, value);
    } else if (const uint8_t command = value & 0xFF;
               !isBusy() || command == 0xB0 || command == 0x70) {  // else busy with what it does
        takeCommand(command);
    }
}

const uint8_t* hw_FlashArray(uint32_t address) {
    check(address, self.answer == ANSWERS_ARRAY);
    return stateFiles_Map(STATE_NOR) + address;
}
