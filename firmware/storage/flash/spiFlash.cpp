// SPI NOR flash (JEDEC SFDP) on the processor's own controller for it, and the values that the
// factory wrote.
#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t CONTROLLER = 0x80000200;
enum : uint32_t { HAS_BYTE = 0x100, SENDING_ENDS = 0x200, TRANSFER_ENDS = 0 };
constexpr uint32_t BYTES_IN_FLIGHT = 7;  // that the controller takes before one has to be fetched

enum SpiFlashCommand : uint8_t {
    WRITE_STATUS = 0x01,
    PROGRAM_PAGE = 0x02,
    READ = 0x03,
    READ_STATUS = 0x05,
    ENABLE_WRITE = 0x06,
    READ_DESCRIPTION = 0x5A,
    ERASE_SECTOR = 0xD8,
};
constexpr uint8_t WRITE_IN_PROGRESS = 0x01;
constexpr uint8_t PROTECTION_BITS = 0x9C;

constexpr uint32_t PAGE_SIZE = 256;
constexpr uint32_t SIZE_UNTOLD = 0x200000;
constexpr uint32_t LEAST_SIZE = 0x80000;
constexpr uint32_t LARGEST_SIZE = 0x1000000;

constexpr uint32_t FACTORY_WORD = 8;  // place in the user's 16 bytes

constinit struct {
    uint32_t size = SIZE_UNTOLD;
    KernelMutex mutex;

    char boardName[33] = "VRDB4";
    uint32_t factoryValue;
    char id8[9];
    uint8_t id16[16];
    uint8_t id6[6];
    bool hasId16;
    bool hasId6;
} self{};

uint8_t fetchByte() {
    for (;;) {
        const uint32_t value = hw_Read32(CONTROLLER);
        if (value & HAS_BYTE) return static_cast<uint8_t>(value);
    }
}

constexpr uint32_t withAddress(SpiFlashCommand command, uint32_t address) {
    return static_cast<uint32_t>(command) << 24 | address;
}

// One selection of the chip. Bytes come back as many reads late as were sent without waiting, so
// the transfer is ended that much earlier.
void spiFlash_Transfer(uint32_t command, const uint8_t* sent, uint32_t sentCount, uint8_t* received,
                       uint32_t receivedCount) {
    uint32_t inFlight = 0;
    if (command != 0) {
        for (const uint8_t byte : Be32(command).bytes) hw_Write32(CONTROLLER, HAS_BYTE | byte);
        inFlight = sizeof command;
    }
    for (uint32_t i = 0; i < sentCount; i++) {
        if (inFlight < BYTES_IN_FLIGHT) {
            inFlight++;
        } else {
            fetchByte();
        }
        hw_Write32(CONTROLLER, HAS_BYTE | sent[i]);
    }
    hw_Write32(CONTROLLER, SENDING_ENDS);
    for (uint32_t i = 0; i < inFlight; i++) {
        if (i == receivedCount) hw_Write32(CONTROLLER, TRANSFER_ENDS);
        fetchByte();
    }
    for (uint32_t i = 0; i < receivedCount; i++) {
        if (receivedCount - i == inFlight) hw_Write32(CONTROLLER, TRANSFER_ENDS);
        received[i] = fetchByte();
    }
}

void sendCommand(SpiFlashCommand command) {
    const uint8_t byte = command;
    spiFlash_Transfer(0, &byte, 1, nullptr, 0);
}

uint8_t readStatus() {
    const uint8_t byte = READ_STATUS;
    uint8_t status;
    spiFlash_Transfer(0, &byte, 1, &status, 1);
    return status;
}

void spiFlash_WaitReady() {
    while (readStatus() & WRITE_IN_PROGRESS) {
    }
}

// The chip's description of itself, behind the byte of pause that it needs.
struct DescriptionHeader {
    uint8_t pause;
    char signature[4];
    uint8_t minor;
    uint8_t major;
    uint8_t furtherTables;
    uint8_t unused;
    uint8_t tableIdLow;
    uint8_t tableMinor;
    uint8_t tableMajor;
    uint8_t tableWords;
    uint8_t tableAddress[3];  // low byte first
    uint8_t tableIdHigh;
};
static_assert(sizeof(DescriptionHeader) == 17);

struct DescriptionTable {
    uint8_t pause;
    Le32 features;
    Le32 density;  // bits - 1
    Le32 more[2];
};
static_assert(sizeof(DescriptionTable) == 17);

template <class Record>
Record readDescription(uint32_t address) {
    Record record;
    spiFlash_Transfer(withAddress(READ_DESCRIPTION, address), nullptr, 0,
                      reinterpret_cast<uint8_t*>(&record), sizeof record);
    return record;
}

void requireEqual(uint32_t found, uint32_t required) {
    if (found != required) sysErr_FatalStop(found, required);
}
void requireAtLeast(uint32_t found, uint32_t required) {
    if (found < required) sysErr_FatalStop(found, required);
}

uint32_t probedSize() {
    const auto header = readDescription<DescriptionHeader>(0);
    if (memcmp(header.signature, "SFDP", sizeof header.signature) != 0) return SIZE_UNTOLD;
    requireEqual(header.major, 1);
    requireEqual(header.unused, 0xFF);
    requireEqual(header.tableIdLow, 0x00);
    requireEqual(header.tableIdHigh, 0xFF);
    requireAtLeast(header.tableMinor, 5);
    requireEqual(header.tableMajor, 1);
    requireAtLeast(header.tableWords, 2);
    const auto [low, middle, high] = header.tableAddress;
    const auto table =
        readDescription<DescriptionTable>(static_cast<uint32_t>(high << 16 | middle << 8 | low));
    const uint32_t size = static_cast<uint32_t>((uint64_t{table.density} + 1) / 8);
    requireAtLeast(size, LEAST_SIZE);
    if (size > LARGEST_SIZE) sysErr_FatalStop(size, LARGEST_SIZE);
    return size;
}

void spiFlash_Probe() {
    self.size = probedSize();
    if (!(readStatus() & PROTECTION_BITS)) return;
    sendCommand(ENABLE_WRITE);
    const uint8_t unprotected[] = {WRITE_STATUS, 0};
    spiFlash_Transfer(0, unprotected, sizeof unprotected, nullptr, 0);
    spiFlash_WaitReady();
}

void requireInside(const void* caller, uint32_t address, uint32_t length) {
    if (address > self.size || length > self.size - address) {
        sysErr_FatalStopAt(caller, address, length);
    }
}

void flash_SerialFlashRead(uint32_t address, void* destination, uint32_t length) {
    spiFlash_Transfer(withAddress(READ, address), nullptr, 0, static_cast<uint8_t*>(destination),
                      length);
}

void flash_SerialFlashProgram(uint32_t address, const uint8_t* source, uint32_t length) {
    while (length > 0) {
        const uint32_t piece = std::min(length, PAGE_SIZE - address % PAGE_SIZE);
        sendCommand(ENABLE_WRITE);
        spiFlash_Transfer(withAddress(PROGRAM_PAGE, address), source, piece, nullptr, 0);
        spiFlash_WaitReady();
        address += piece;
        source += piece;
        length -= piece;
    }
}

void flash_SerialFlashEraseSector(uint32_t address) {
    sendCommand(ENABLE_WRITE);
    spiFlash_Transfer(withAddress(ERASE_SECTOR, address), nullptr, 0, nullptr, 0);
    spiFlash_WaitReady();
}

void copyText(const char* from, char* to, size_t size) {
    const size_t length = strnlen(from, size - 1);
    memcpy(to, from, length);
    to[length] = 0;
}

struct FactoryWord {   // in the parallel flash
    Be16 quarters[4];  // the least significant first
};

}  // namespace

void spiFlash_Init() {
    cyg_mutex_init(&self.mutex);
    spiFlash_Probe();
}

bool flash_SpiFlashParamBlock() { return self.size != SIZE_UNTOLD; }

[[gnu::noinline]] void flash_SerialFlashLockedRead(uint32_t address, void* destination,
                                                   uint32_t length) {
    requireInside(__builtin_return_address(0), address, length);
    cyg_mutex_lock(&self.mutex);
    flash_SerialFlashRead(address, destination, length);
    cyg_mutex_unlock(&self.mutex);
}

[[gnu::noinline]] void flash_SerialFlashLockedProgram(uint32_t address, const void* source,
                                                      uint32_t length) {
    requireInside(__builtin_return_address(0), address, length);
    cyg_mutex_lock(&self.mutex);
    flash_SerialFlashProgram(address, static_cast<const uint8_t*>(source), length);
    cyg_mutex_unlock(&self.mutex);
}

[[gnu::noinline]] void flash_SerialFlashLockedErase(uint32_t address) {
    requireInside(__builtin_return_address(0), address, 1);
    cyg_mutex_lock(&self.mutex);
    flash_SerialFlashEraseSector(address);
    cyg_mutex_unlock(&self.mutex);
}

const char* flash_BoardName() { return self.boardName; }
void flash_SetBoardName(const char* name) { copyText(name, self.boardName, sizeof self.boardName); }

uint32_t flash_FactoryValue() { return self.factoryValue; }
void flash_SetFactoryValue(uint32_t value) { self.factoryValue = value; }

bool flash_CopyFactoryId8(char (&text)[9]) {
    memcpy(text, self.id8, sizeof text);
    return text[0] != 0;
}
void flash_SetFactoryIdText(const char* text) { copyText(text, self.id8, sizeof self.id8); }

bool flash_CopyFactoryId16(uint8_t (&id)[16]) {
    memcpy(id, self.id16, sizeof id);
    return self.hasId16;
}
void flash_SetFactoryId16(const uint8_t (&id)[16]) {
    memcpy(self.id16, id, sizeof id);
    self.hasId16 = true;
}

bool flash_CopyFactoryId6(uint8_t (&id)[6]) {
    memcpy(id, self.id6, sizeof id);
    return self.hasId6;
}
void flash_SetFactoryId6(const uint8_t (&id)[6]) {
    memcpy(self.id6, id, sizeof id);
    self.hasId6 = true;
}

uint64_t flash_FactoryWordRead() {
    FactoryWord word;
    if (!flashRam_UserOtpRead(FACTORY_WORD, sizeof word, &word)) return 0;
    uint64_t value = 0;
    for (unsigned i = 0; i < 4; i++) value |= uint64_t{word.quarters[i]} << 16 * i;
    return value;
}

bool flash_FactoryWordWrite(uint32_t high, uint32_t low) {
    const FactoryWord word{{static_cast<uint16_t>(low), static_cast<uint16_t>(low >> 16),
                            static_cast<uint16_t>(high), static_cast<uint16_t>(high >> 16)}};
    return flashRam_UserOtpProgram(FACTORY_WORD, sizeof word, &word);
}

bool flash_FactoryWordLock() { return flashRam_UserOtpLock(); }
bool flash_FactoryWordIsLocked() {
    return flashRam_UserOtpIsLocked(FACTORY_WORD, sizeof(FactoryWord));
}
