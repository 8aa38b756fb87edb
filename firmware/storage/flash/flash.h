// The radio's two flash chips: the parallel one with its ten partitions, the serial one, and what
// the factory wrote. A program only clears bits, an erase sets a whole block to 0xFF. Any task may
// call; the queued requests are served by the DATABASE task, one at a time, programs first.
#pragma once
#include <cstddef>
#include <cstdint>

// --- Parallel flash

enum FlashPartition : uint32_t {
    FLASH_FACTORY,  // the identity block
    FLASH_KILLED_STATE,
    FLASH_BAD_BLOCKS,  // what is known of the blocks of FLASH_FILES
    FLASH_UNUSED_3,
    FLASH_ERROR_LOG,
    FLASH_BOOT_LOADER,
    FLASH_UNUSED_6,
    FLASH_FILES,  // of the log-block manager
    FLASH_DSP_IMAGE,
    FLASH_DSP_IMAGE_UPDATE,
};
constexpr uint32_t FLASH_PARTITION_COUNT = FLASH_DSP_IMAGE_UPDATE + 1;

// Markers frame a program: bit n is bit n % 8 of byte n / 8 of the source, where it must be 0. The
// first one is cleared before all else is written, the last one after all else. Equal: none.
struct FlashProgramRequest {
    FlashProgramRequest* next;
    uintptr_t context;  // the requester's own
    FlashPartition partition;
    uint32_t block;
    uint32_t offset;
    uint32_t length;
    uint32_t firstMarker;
    uint32_t lastMarker;
    const void* source;
    void (*done)(FlashProgramRequest* request);  // in the DATABASE task, with the scheduler locked
    void (*failed)(FlashProgramRequest* request);  // the block is worn; null: that stops the radio
};

struct FlashEraseRequest {
    FlashEraseRequest* next;
    uintptr_t context;
    FlashPartition partition;
    uint32_t block;
    void (*done)(FlashEraseRequest* request);
    void (*failed)(FlashEraseRequest* request);  // likewise
};

void flash_Init();
uint32_t flash_PartitionBlockCount(FlashPartition partition);  // 0: no such partition
uint32_t flash_PartitionBlockShift(FlashPartition partition);  // log2 of the block size
bool flash_IsInside(FlashPartition partition, uint32_t block, uint32_t offset, uint32_t length);

// False: outside the block, or the chip reports a failure.
[[nodiscard]] bool flash_Read(FlashPartition partition, uint32_t block, uint32_t offset,
                              uint32_t length, void* destination);
void flash_ReadOrDie(FlashPartition partition, uint32_t block, uint32_t offset, uint32_t length,
                     void* destination);
[[nodiscard]] bool flash_Program(FlashPartition partition, uint32_t block, uint32_t offset,
                                 uint32_t length, const void* source);
[[nodiscard]] bool flashRam_ProgramBlock(FlashPartition partition, uint32_t block, uint32_t offset,
                                         uint32_t length, uint32_t firstMarker, uint32_t lastMarker,
                                         const void* source);
[[nodiscard]] bool flashRam_EraseBlock(FlashPartition partition, uint32_t block);

// A request that cannot be met stops the radio. It belongs to the queue until done is called.
void flash_QueueProgram(FlashProgramRequest* request);
void flash_QueueErase(FlashEraseRequest* request);

[[nodiscard]] bool flash_AddressToBlock(FlashPartition partition, uint32_t address, uint32_t* block,
                                        uint32_t* offset);
uint32_t flash_BlockToAddress(FlashPartition partition, uint32_t block, uint32_t offset);

uint64_t flash_UniqueId();

// The 16 bytes of the user, which can be written once and locked for good.
[[nodiscard]] bool flashRam_UserOtpRead(uint32_t offset, uint32_t length, void* destination);
[[nodiscard]] bool flashRam_UserOtpProgram(uint32_t offset, uint32_t length, const void* source);
[[nodiscard]] bool flashRam_UserOtpLock();
bool flashRam_UserOtpIsLocked(uint32_t offset, uint32_t length);

void flashRam_WaitIdle();  // before control passes to the boot loader
[[noreturn]] void flashRam_RestartToBootLoader(char mode, uint32_t argument);

// --- Serial flash

// An address outside the chip stops the radio. Each call has the chip to itself.
void spiFlash_Init();
bool flash_SpiFlashParamBlock();  // false: the chip doesn't say what it is
void flash_SerialFlashLockedRead(uint32_t address, void* destination, uint32_t length);
void flash_SerialFlashLockedProgram(uint32_t address, const void* source, uint32_t length);
void flash_SerialFlashLockedErase(uint32_t address);  // the 64 KiB around it

// --- What the factory wrote. Set once at start.

const char* flash_BoardName();  // "VRDB4" until set
void flash_SetBoardName(const char* name);
uint32_t flash_FactoryValue();
void flash_SetFactoryValue(uint32_t value);
// False: the factory wrote none.
bool flash_CopyFactoryId8(char (&text)[9]);
void flash_SetFactoryIdText(const char* text);
bool flash_CopyFactoryId16(uint8_t (&id)[16]);
void flash_SetFactoryId16(const uint8_t (&id)[16]);
bool flash_CopyFactoryId6(uint8_t (&id)[6]);  // the Bluetooth address
void flash_SetFactoryId6(const uint8_t (&id)[6]);

// A word that can be written once, in the parallel flash.
uint64_t flash_FactoryWordRead();
[[nodiscard]] bool flash_FactoryWordWrite(uint32_t high, uint32_t low);
[[nodiscard]] bool flash_FactoryWordLock();
bool flash_FactoryWordIsLocked();
