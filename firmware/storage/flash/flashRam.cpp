// Programs and erases the parallel NOR flash. Meanwhile the chip answers with its status instead of
// its content. Commands go out with interrupts masked; while the chip works they are let in, and
// whoever runs then may come back here: it suspends what the chip is at, or waits for its end.
#include "storage/flash/flashRam.h"

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/cpu.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osBoot.h"
#include "storage/flash/flash.h"

// The one program or erase that a thread has the chip do, on that thread's stack.
struct FlashOpContext {
    bool erases;
    uint16_t status;  // the last one read, 0: none yet
    uint32_t address;
};

namespace {

constexpr uint32_t MEMORY_CONFIGURATION = 0x80000000;
enum : uint32_t { PROM_WRITABLE = 0x800, PROM_PROTECTED = 0x400 };

enum FlashCommand : uint16_t {
    LOCK = 0x01,
    PROGRAM_WORD = 0x10,
    ERASE = 0x20,
    CLEAR_STATUS = 0x50,
    CHANGE_LOCK = 0x60,
    READ_STATUS = 0x70,
    READ_IDENTIFIER = 0x90,
    SUSPEND = 0xB0,
    PROGRAM_PROTECTION = 0xC0,
    CONFIRM = 0xD0,  // an erase or an unlock; resumes what is suspended
    READ_ARRAY = 0xFFFF,
};

enum FlashStatus : uint16_t {
    BLOCK_LOCKED = 0x02,
    PROGRAM_SUSPENDED = 0x04,
    VOLTAGE_LOW = 0x08,
    PROGRAM_ERROR = 0x10,
    ERASE_ERROR = 0x20,
    ERASE_SUSPENDED = 0x40,
    READY = 0x80,
};

// Byte addresses of the identifier space.
constexpr uint32_t PROTECTION_LOCK = 0x100;
constexpr uint16_t USER_AREA_OPEN = 0x0002;
constexpr uint32_t UNIQUE_ID = 0x102;
constexpr uint32_t USER_AREA = 0x10A;
constexpr uint32_t USER_AREA_SIZE = 16;

// A cell near its end may take a second pulse.
constexpr int TRIES = 3;

constinit struct {
    FlashOpContext* program;  // in progress
    FlashOpContext* erase;
    uint32_t accesses;
} self{};

void setConfiguration(uint32_t bit, bool on) {
    const uint32_t others = hw_Read32(MEMORY_CONFIGURATION) & ~bit;
    hw_Write32(MEMORY_CONFIGURATION, on ? others | bit : others);
}

void flash_ProtectDisable() {
    if (self.accesses++ == 0) setConfiguration(PROM_PROTECTED, false);
}

void flash_ProtectEnable() {
    if (--self.accesses == 0) setConfiguration(PROM_PROTECTED, true);
}

// Commands may be written as long as one exists.
struct CommandScope : InterruptLock {
    CommandScope() {
        flash_ProtectDisable();
        setConfiguration(PROM_WRITABLE, true);
    }
    ~CommandScope() {
        setConfiguration(PROM_WRITABLE, false);
        flash_ProtectEnable();
    }
};

void letInterruptsIn() {
    setConfiguration(PROM_WRITABLE, false);
    cyg_interrupt_enable();
    cyg_interrupt_disable();
    setConfiguration(PROM_WRITABLE, true);
}

bool isSuspended(const FlashOpContext& operation) {
    return operation.status & (operation.erases ? ERASE_SUSPENDED : PROGRAM_SUSPENDED);
}

bool isDone(const FlashOpContext& operation) {
    return (operation.status & READY) && !isSuspended(operation);
}

bool statusOk(const FlashOpContext& operation) {
    const uint16_t error = operation.erases ? ERASE_ERROR : PROGRAM_ERROR;
    return !(operation.status & (VOLTAGE_LOW | BLOCK_LOCKED | error));
}

// True: it rests, and has to be resumed.
bool flashRam_Suspend(FlashOpContext* operation) {
    if (operation == nullptr || operation->status & READY) return false;
    hw_Write16(operation->address, SUSPEND);
    hw_Write16(operation->address, READ_STATUS);
    do {
        operation->status = hw_Read16(operation->address);
    } while (!(operation->status & READY));
    hw_Write16(operation->address, READ_ARRAY);
    return isSuspended(*operation);
}

void flashRam_Resume(FlashOpContext* operation) {
    if (!isSuspended(*operation)) return;  // a more urgent thread has seen to its end
    hw_Write16(operation->address, CLEAR_STATUS);
    hw_Write16(operation->address, READ_STATUS);
    hw_Write16(operation->address, CONFIRM);
    operation->status = 0;
}

void flashRam_Wait(FlashOpContext* operation, bool interruptsMayRun) {
    if (operation == nullptr || isDone(*operation)) return;
    flashRam_Resume(operation);
    while (!isDone(*operation)) {
        if (interruptsMayRun && cpu_InterruptPending()) letInterruptsIn();
        if (!isDone(*operation)) operation->status = hw_Read16(operation->address);
    }
    hw_Write16(operation->address, READ_ARRAY);
}

void waitForAll() {
    flashRam_Wait(self.program, true);
    flashRam_Wait(self.erase, true);
    self.program = nullptr;
    self.erase = nullptr;
}

bool flashRam_RunAndWait(bool erases, uint32_t address, bool interruptsMayRun) {
    FlashOpContext operation{.erases = erases, .address = address};
    FlashOpContext*& published = erases ? self.erase : self.program;
    published = &operation;
    flashRam_Wait(&operation, interruptsMayRun);
    published = nullptr;
    return statusOk(operation);
}

void unlock(uint32_t address) {
    hw_Write16(address, CHANGE_LOCK);
    hw_Write16(address, CONFIRM);
}

void lock(uint32_t address) {
    hw_Write16(address, CHANGE_LOCK);
    hw_Write16(address, LOCK);
    hw_Write16(address, READ_ARRAY);
}

bool programWord(uint32_t address, uint16_t value) {
    for (int i = 0; i < TRIES; i++) {
        unlock(address);  // each time: a more urgent thread may have written here and locked it
        hw_Write16(address, CLEAR_STATUS);
        hw_Write16(address, PROGRAM_WORD);
        hw_Write16(address, value);
        hw_Write16(address, READ_STATUS);
        if (flashRam_RunAndWait(false, address, true)) return true;
    }
    return false;
}

bool eraseAt(uint32_t address) {
    for (int i = 0; i < TRIES; i++) {
        waitForAll();
        unlock(address);
        hw_Write16(address, CLEAR_STATUS);
        hw_Write16(address, ERASE);
        hw_Write16(address, CONFIRM);
        if (flashRam_RunAndWait(true, address, true)) return true;
    }
    return false;
}

// The bytes of a program as words of the flash, whose own bytes complete the first and last one.
struct Words {
    uint32_t first;  // address of a byte
    uint32_t end;
    const uint8_t* bytes;
    uint8_t before;
    uint8_t after;

    uint8_t byteAt(uint32_t address) const {
        return address < first ? before : address < end ? bytes[address - first] : after;
    }
    uint16_t at(uint32_t address) const {
        return static_cast<uint16_t>(byteAt(address) << 8 | byteAt(address + 1));
    }
};

struct Marker {
    uint32_t address;  // of its word
    uint16_t bit;

    Marker(uint32_t start, uint32_t number) {
        const uint32_t byte = start + number / 8;
        address = byte & ~1u;
        bit = static_cast<uint16_t>(1u << number % 8 << (byte & 1 ? 0 : 8));
    }
};

bool isClearBit(const uint8_t* bytes, uint32_t length, uint32_t number) {
    return number / 8 < length && !(bytes[number / 8] >> number % 8 & 1);
}

uint16_t arrayWord(uint32_t address) {
    return *reinterpret_cast<const Be16*>(hw_FlashArray(address));
}

bool programAll(const Words& words) {
    for (uint32_t address = words.first & ~1u; address < words.end; address += 2) {
        if (!programWord(address, words.at(address))) return false;
    }
    return true;
}

bool programMarked(const Words& words, const Marker& first, const Marker& last) {
    if (!programWord(first.address, arrayWord(first.address) & ~first.bit)) return false;
    for (uint32_t address = words.first & ~1u; address < words.end; address += 2) {
        const uint16_t held = address == last.address ? last.bit : 0;
        if (!programWord(address, words.at(address) | held)) return false;
    }
    return programWord(last.address, words.at(last.address));
}

void flashRam_IdentifierRead(uint32_t address, uint32_t count, void* destination) {
    FlashOpContext* suspended = flashRam_BeginRead();
    {
        const CommandScope scope;
        hw_Write16(0, READ_IDENTIFIER);
        for (uint32_t i = 0; i < count; i++) {
            const Be16 word = hw_Read16((address + i) & ~1u);
            static_cast<uint8_t*>(destination)[i] = word.bytes[(address + i) & 1];
        }
        hw_Write16(0, READ_ARRAY);
    }
    flashRam_EndRead(suspended);
}

// Whole words only.
bool flashRam_ProtectionProgram(uint32_t address, uint32_t count, const void* source) {
    const auto* words = static_cast<const Be16*>(source);
    const CommandScope scope;
    waitForAll();
    bool ok = true;
    for (uint32_t i = 0; ok && i < count / sizeof(Be16); i++, address += sizeof(Be16)) {
        hw_Write16(address, CLEAR_STATUS);
        hw_Write16(address, PROGRAM_PROTECTION);
        hw_Write16(address, words[i]);
        ok = flashRam_RunAndWait(false, address, false);
    }
    hw_Write16(0, READ_ARRAY);
    return ok;
}

bool isInUserArea(uint32_t offset, uint32_t length) {
    return offset <= USER_AREA_SIZE && length <= USER_AREA_SIZE - offset;
}

// A restart may have come while something was suspended.
void finishSuspended(uint32_t address) {
    uint16_t status;
    do {
        hw_Write16(address, CLEAR_STATUS);
        hw_Write16(address, READ_STATUS);
        status = hw_Read16(address);
        if (status & (ERASE_SUSPENDED | PROGRAM_SUSPENDED)) hw_Write16(address, CONFIRM);
    } while ((status & (READY | ERASE_SUSPENDED | PROGRAM_SUSPENDED)) != READY);
    hw_Write16(address, READ_ARRAY);
}

}  // namespace

uint64_t flashRam_Init() {
    self = {};
    hw_ReloadWatchdog();
    {
        const CommandScope scope;
        for (uint32_t i = 0; i < FLASH_PARTITION_COUNT; i++) {
            const auto partition = static_cast<FlashPartition>(i);
            for (uint32_t block = 0; block < flash_PartitionBlockCount(partition); block++) {
                finishSuspended(flash_BlockToAddress(partition, block, 0));
            }
        }
    }
    Be64 id;
    flashRam_IdentifierRead(UNIQUE_ID, sizeof id, &id);
    return id;
}

FlashOpContext* flashRam_BeginRead() {
    const InterruptLock lock;
    flash_ProtectDisable();
    if (self.program == nullptr && self.erase == nullptr) return nullptr;
    const CommandScope scope;
    if (flashRam_Suspend(self.program)) return self.program;
    if (flashRam_Suspend(self.erase)) return self.erase;
    return nullptr;
}

void flashRam_EndRead(FlashOpContext* suspended) {
    const InterruptLock lock;
    if (suspended != nullptr) {
        const CommandScope scope;
        flashRam_Resume(suspended);
    }
    flash_ProtectEnable();
}

bool flashRam_ProgramBlock(FlashPartition partition, uint32_t block, uint32_t offset,
                           uint32_t length, uint32_t firstMarker, uint32_t lastMarker,
                           const void* source) {
    if (!flash_IsInside(partition, block, offset, length)) return false;
    const auto* bytes = static_cast<const uint8_t*>(source);
    const bool marked = firstMarker != lastMarker;
    if (marked &&
        !(isClearBit(bytes, length, firstMarker) && isClearBit(bytes, length, lastMarker)))
        return false;
    if (length == 0) return true;

    const uint32_t start = flash_BlockToAddress(partition, block, offset);
    const uint32_t end = start + length;
    const CommandScope scope;
    flashRam_Wait(self.program, true);
    FlashOpContext* erase = flashRam_Suspend(self.erase) ? self.erase : nullptr;
    const Words words{start, end, bytes, *hw_FlashArray(start & ~1u),
                      *hw_FlashArray((end - 1) | 1)};
    const bool ok = marked ? programMarked(words, {start, firstMarker}, {start, lastMarker})
                           : programAll(words);
    lock(start);
    if (erase != nullptr) flashRam_Resume(erase);
    return ok;
}

bool flashRam_EraseBlock(FlashPartition partition, uint32_t block) {
    if (!flash_IsInside(partition, block, 0, 0)) return false;
    const uint32_t address = flash_BlockToAddress(partition, block, 0);
    const CommandScope scope;
    const bool ok = eraseAt(address);
    lock(address);
    return ok;
}

void flashRam_WaitIdle() {
    const CommandScope scope;
    flash_ProtectDisable();  // for good: the boot loader reads next
    waitForAll();
}

bool flashRam_UserOtpRead(uint32_t offset, uint32_t length, void* destination) {
    if (!isInUserArea(offset, length)) return false;
    flashRam_IdentifierRead(USER_AREA + offset, length, destination);
    return true;
}

bool flashRam_UserOtpProgram(uint32_t offset, uint32_t length, const void* source) {
    if (!isInUserArea(offset, length) || offset % sizeof(Be16) != 0 || length % sizeof(Be16) != 0)
        return false;
    return flashRam_ProtectionProgram(USER_AREA + offset, length, source);
}

bool flashRam_UserOtpLock() {
    const Be16 locked = static_cast<uint16_t>(~USER_AREA_OPEN);
    return flashRam_ProtectionProgram(PROTECTION_LOCK, sizeof locked, &locked);
}

bool flashRam_UserOtpIsLocked(uint32_t offset, uint32_t length) {
    if (!isInUserArea(offset, length)) return false;
    Be16 locks;
    flashRam_IdentifierRead(PROTECTION_LOCK, sizeof locks, &locks);
    return !(locks & USER_AREA_OPEN);
}

void flashRam_RestartToBootLoader(char mode, uint32_t argument) {
    cyg_interrupt_disable();
    osTask_WriteBootArgs(mode, argument);
    osTask_JumpTo(CPU_ENTRY_BOOT_LOADER);
}
