#include "storage/flash/flash.h"

#include <cstring>

#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "storage/flash/flashRam.h"

namespace {

struct PartitionRow {
    FlashPartition partition;
    uint32_t base;
    uint8_t blockShift;
    uint8_t blocks;
};
constexpr PartitionRow partitions[] = {
    {FLASH_FACTORY, 0x000000, 13, 1},    {FLASH_KILLED_STATE, 0x002000, 13, 1},
    {FLASH_BAD_BLOCKS, 0x004000, 13, 1}, {FLASH_UNUSED_3, 0x006000, 13, 1},
    {FLASH_ERROR_LOG, 0x008000, 13, 4},  {FLASH_BOOT_LOADER, 0x010000, 16, 2},
    {FLASH_UNUSED_6, 0x030000, 16, 3},   {FLASH_FILES, 0x060000, 16, 48},
    {FLASH_DSP_IMAGE, 0x360000, 16, 5},  {FLASH_DSP_IMAGE_UPDATE, 0x3B0000, 16, 5},
};
static_assert(table_IsIndexedBy(&PartitionRow::partition, partitions));
static_assert(sizeof partitions / sizeof *partitions == FLASH_PARTITION_COUNT);

constinit struct {
    uint64_t uniqueId;
    FlashProgramRequest* programs;
    FlashEraseRequest* erases;
    bool workerBusy;
} self{};

void serveNext();

template <class Request>
void append(Request** queue, Request* request) {
    request->next = nullptr;
    const SchedulerLock lock;
    while (*queue != nullptr) queue = &(*queue)->next;
    *queue = request;
    if (!self.workerBusy) osMsg_PostCall(TASK_ID_DATABASE, serveNext);
    self.workerBusy = true;
}

template <class Request>
void finishFirst(Request** queue, void (*answer)(Request*)) {
    Request* request = *queue;
    if (answer == nullptr) sysErr_FatalStop(request->partition, request->block);
    const SchedulerLock lock;
    *queue = request->next;
    request->next = nullptr;
    answer(request);
    osMsg_PostCall(TASK_ID_DATABASE, serveNext);
}

// One operation a message: other messages of the task run in between.
void serveNext() {
    const FlashProgramRequest* program;
    const FlashEraseRequest* erase;
    {
        const SchedulerLock lock;
        program = self.programs;
        erase = self.erases;
        self.workerBusy = program != nullptr || erase != nullptr;
    }
    if (program != nullptr) {
        const bool ok = flashRam_ProgramBlock(program->partition, program->block, program->offset,
                                              program->length, program->firstMarker,
                                              program->lastMarker, program->source);
        finishFirst(&self.programs, ok ? program->done : program->failed);
    } else if (erase != nullptr) {
        const bool ok = flashRam_EraseBlock(erase->partition, erase->block);
        finishFirst(&self.erases, ok ? erase->done : erase->failed);
    }
}

}  // namespace

void flash_Init() {
    if (self.workerBusy || self.programs != nullptr || self.erases != nullptr) sysErr_FatalStop();
    self.uniqueId = flashRam_Init();
}

uint32_t flash_PartitionBlockCount(FlashPartition partition) {
    return partition < FLASH_PARTITION_COUNT ? partitions[partition].blocks : 0;
}

uint32_t flash_PartitionBlockShift(FlashPartition partition) {
    return partition < FLASH_PARTITION_COUNT ? partitions[partition].blockShift : 0;
}

bool flash_IsInside(FlashPartition partition, uint32_t block, uint32_t offset, uint32_t length) {
    const uint32_t size = 1u << flash_PartitionBlockShift(partition);
    return block < flash_PartitionBlockCount(partition) && offset <= size &&
           length <= size - offset;
}

bool flash_Read(FlashPartition partition, uint32_t block, uint32_t offset, uint32_t length,
                void* destination) {
    if (!flash_IsInside(partition, block, offset, length)) return false;
    if (length == 0) return true;
    FlashOpContext* suspended = flashRam_BeginRead();
    memcpy(destination, hw_FlashArray(flash_BlockToAddress(partition, block, offset)), length);
    flashRam_EndRead(suspended);
    return true;
}

[[gnu::noinline]] void flash_ReadOrDie(FlashPartition partition, uint32_t block, uint32_t offset,
                                       uint32_t length, void* destination) {
    if (flash_Read(partition, block, offset, length, destination)) return;
    sysErr_FatalStopAt(__builtin_return_address(0), partition, block);
}

bool flash_Program(FlashPartition partition, uint32_t block, uint32_t offset, uint32_t length,
                   const void* source) {
    return flashRam_ProgramBlock(partition, block, offset, length, 0, 0, source);
}

[[gnu::noinline]] void flash_QueueProgram(FlashProgramRequest* request) {
    if (!flash_IsInside(request->partition, request->block, request->offset, request->length)) {
        sysErr_FatalStopAt(__builtin_return_address(0), request->partition, request->block);
    }
    append(&self.programs, request);
}

[[gnu::noinline]] void flash_QueueErase(FlashEraseRequest* request) {
    if (!flash_IsInside(request->partition, request->block, 0, 0)) {
        sysErr_FatalStopAt(__builtin_return_address(0), request->partition, request->block);
    }
    append(&self.erases, request);
}

bool flash_AddressToBlock(FlashPartition partition, uint32_t address, uint32_t* block,
                          uint32_t* offset) {
    *block = 0;
    *offset = 0;
    if (partition >= FLASH_PARTITION_COUNT) return false;
    const PartitionRow& row = partitions[partition];
    const uint32_t place = address - row.base;
    if (place > static_cast<uint32_t>(row.blocks) << row.blockShift) return false;
    *block = place >> row.blockShift;
    *offset = place & ((1u << row.blockShift) - 1);
    return true;
}

uint32_t flash_BlockToAddress(FlashPartition partition, uint32_t block, uint32_t offset) {
    if (!flash_IsInside(partition, block, offset, 1)) return 0;
    return partitions[partition].base + (block << partitions[partition].blockShift) + offset;
}

uint64_t flash_UniqueId() { return self.uniqueId; }
