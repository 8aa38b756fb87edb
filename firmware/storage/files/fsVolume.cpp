#include "storage/files/fsVolume.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/bits.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

struct VolumeName {  // in the place of a name in block 0
    char title[16];
    Be32 blockCount;
};
constexpr char TITLE[] = "DSFS_V4_VOL";
constexpr size_t NAME = offsetof(FsEntryBlock, name);
constexpr size_t NEXT = offsetof(FsEntryBlock, next);
constexpr size_t SIZE = offsetof(FsEntryBlock, size);
constexpr size_t STORAGE = offsetof(FsEntryBlock, storage);

constexpr uint32_t INLINE_BYTES = sizeof FsEntryBlock::storage;
constexpr uint32_t NUMBERS_IN_ENTRY = INLINE_BYTES / sizeof(Be16);
constexpr uint32_t NUMBERS_IN_INDEX = LBM_BLOCK_SIZE / sizeof(Be16);
constexpr uint32_t LARGEST_LISTED = NUMBERS_IN_ENTRY * LBM_BLOCK_SIZE;
constexpr uint32_t LARGEST_INDEXED = NUMBERS_IN_ENTRY * NUMBERS_IN_INDEX * LBM_BLOCK_SIZE;

// The blocks of a file while it grows or shrinks, and the free ones, which are kept like a file's.
struct BlockList {
    uint16_t entry;
    uint32_t size;  // of all data blocks; + INDEX_AHEAD: the last index block has none yet
};
constexpr uint32_t INDEX_AHEAD = 1;

enum BlockKind : uint8_t { KIND_ENTRY, KIND_LIST, KIND_DATA };

struct Damage {
    uint16_t code;  // 0: none
    BlockKind kind;
    bool outOfRange;  // else the block is used twice
    uint16_t entry;
    uint16_t list;
    uint16_t data;
};

constexpr size_t QUOTA_ROWS = 3;

constinit struct {
    bool mounted;
    bool formatted;
    uint32_t blockCount;
    FsQuotaRow quotas[QUOTA_ROWS] = {{"ru/", 2500}, {"err/", 8}, {""}};
    FsFileRecord* records;
    Damage damage;
    struct {
        LbmVersion* version;
        LbmVersion* before;  // what is on flash
        LbmBlockBuffer* buffer;
        KernelSemaphore answered;
        bool refused;
        BlockList free;
        uint32_t freeSizeBefore;
        uint32_t usedBefore[QUOTA_ROWS];
    } change;
} self{};

// --- Reading, in any task

struct NumberPlace {
    uint16_t block;
    uint32_t offset;
};

uint16_t readNumber(const LbmVersion* version, NumberPlace place) {
    Be16 number;
    lbm_Read(version, place.block, place.offset, sizeof number, &number);
    return number;
}

NumberPlace placeInEntry(uint16_t entry, uint32_t index) {
    return {entry, static_cast<uint32_t>(STORAGE + index * sizeof(Be16))};
}

// Where the number of a data block stands.
NumberPlace placeOfNumber(const LbmVersion* version, BlockList file, uint32_t index) {
    if (flashFs_StorageMode(file.size) != FS_INDEXED) return placeInEntry(file.entry, index);
    const NumberPlace list = placeInEntry(file.entry, index / NUMBERS_IN_INDEX);
    return {readNumber(version, list),
            static_cast<uint32_t>(index % NUMBERS_IN_INDEX * sizeof(Be16))};
}

// 0: the number of the list block makes no sense.
uint16_t flashFs_BlockOfOffset(const LbmVersion* version, BlockList file, uint32_t index,
                               uint16_t* list) {
    if (index >= (file.size + LBM_BLOCK_SIZE - 1) / LBM_BLOCK_SIZE) {
        sysErr_FatalStop(index, file.size);
    }
    const NumberPlace place = placeOfNumber(version, file, index);
    *list = place.block;
    return place.block < self.blockCount ? readNumber(version, place) : 0;
}

void readEntry(const LbmVersion* version, uint16_t block, FsEntry* entry) {
    Be32 size;
    lbm_Read(version, block, SIZE, sizeof size, &size);
    lbm_Read(version, block, NAME, FS_LONGEST_NAME, entry->name);
    entry->name[FS_LONGEST_NAME] = 0;
    entry->block = block;
    entry->size = size;
}

// --- Quotas

void flashFs_QuotaRecompute() {
    auto& rows = self.quotas;
    for (FsQuotaRow& row : rows) row.used = 0;
    rows[2].limit = self.blockCount - rows[0].limit - rows[1].limit - 1;
}

FsQuotaRow& flashFs_QuotaLookup(const char* name) {
    return *std::find_if(std::begin(self.quotas), std::end(self.quotas) - 1,
                         [name](const FsQuotaRow& row) {
                             return row.limit && !strncmp(name, row.prefix, strlen(row.prefix));
                         });
}

bool reserve(FsQuotaRow& row, uint32_t blocks) {
    if (row.used > row.limit || blocks > row.limit - row.used) return false;
    row.used += blocks;
    return true;
}

// --- Steps of a change

void returnBuffer() {
    if (self.change.buffer) lbm_ReleaseWriter(&self.change.buffer);
}

// The buffer of a block, which is kept until another block is written.
bool borrowBuffer(uint16_t block) {
    auto& change = self.change;
    if (change.refused) return false;
    if (change.buffer && lbm_WriterBlock(change.buffer) == block) return true;
    returnBuffer();
    lbm_WriteBlocks(
        change.version, block,
        [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t) {
            self.change.buffer = buffer;
            cyg_semaphore_post(&self.change.answered);
        },
        0);
    cyg_semaphore_wait(&change.answered);
    change.refused = !change.buffer;
    return !change.refused;
}

void clearBlock(uint16_t block) {
    auto& change = self.change;
    if (change.buffer && lbm_WriterBlock(change.buffer) == block) returnBuffer();
    lbm_ClearBlock(change.version, block);
}

void writeNumber(NumberPlace place, uint16_t number) {
    const Be16 bytes = number;
    flashFs_WriteBytes(place.block, place.offset, sizeof bytes, &bytes);
}

void flashFs_WriteSize(uint16_t entry, uint32_t size) {
    const Be32 bytes = size;
    flashFs_WriteBytes(entry, SIZE, sizeof bytes, &bytes);
}

void writeName(uint16_t entry, const char* name) {
    const size_t length = strnlen(name, FS_LONGEST_NAME);
    flashFs_WriteBytes(entry, NAME, std::min<uint32_t>(length + 1, FS_LONGEST_NAME), name);
}

// Between an entry's storage and the first bytes of another block.
void moveStorage(NumberPlace from, NumberPlace to) {
    uint8_t bytes[INLINE_BYTES];
    lbm_Read(self.change.version, from.block, from.offset, sizeof bytes, bytes);
    flashFs_WriteBytes(to.block, to.offset, sizeof bytes, bytes);
}

// --- Block lists. The last block that came is the first to go.

bool needsIndexBlock(uint32_t dataBlocks) {
    return dataBlocks == NUMBERS_IN_ENTRY ||
           (dataBlocks > NUMBERS_IN_ENTRY && dataBlocks % NUMBERS_IN_INDEX == 0);
}

void flashFs_AppendBlock(BlockList* file, uint16_t block) {
    const uint32_t count = file->size / LBM_BLOCK_SIZE;
    const bool indexAhead = file->size & INDEX_AHEAD;
    const NumberPlace storage = placeInEntry(file->entry, 0);
    if (needsIndexBlock(count) && !indexAhead) {
        if (count == NUMBERS_IN_ENTRY) moveStorage(storage, {block, 0});
        writeNumber(placeInEntry(file->entry, count / NUMBERS_IN_INDEX), block);
        file->size += INDEX_AHEAD;
        return;
    }
    if (count == 0) moveStorage(storage, {block, 0});
    writeNumber(placeOfNumber(self.change.version, *file, count), block);
    file->size = (count + 1) * LBM_BLOCK_SIZE;
}

// 0: there is none.
uint16_t removeLastBlock(BlockList* file) {
    const LbmVersion* version = self.change.version;
    uint32_t count = file->size / LBM_BLOCK_SIZE;
    const NumberPlace storage = placeInEntry(file->entry, 0);
    if (file->size & INDEX_AHEAD) {
        const uint16_t index =
            readNumber(version, placeInEntry(file->entry, count / NUMBERS_IN_INDEX));
        if (count == NUMBERS_IN_ENTRY) moveStorage({index, 0}, storage);
        file->size -= INDEX_AHEAD;
        return index;
    }
    if (count == 0) return 0;
    const uint16_t block = readNumber(version, placeOfNumber(version, *file, --count));
    if (count == 0) moveStorage({block, 0}, storage);
    file->size = count * LBM_BLOCK_SIZE + (needsIndexBlock(count) ? INDEX_AHEAD : 0);
    return block;
}

BlockList blocksOf(const FsEntry& file) {
    const bool isInline = flashFs_StorageMode(file.size) == FS_INLINE;
    return {file.block, isInline ? 0 : flashFs_RoomForSize(file.size)};
}

// 0: none is free.
uint16_t flashFs_TakeFreeBlock() {
    auto& change = self.change;
    const uint16_t block = change.refused ? 0 : removeLastBlock(&change.free);
    if (block == 0) return 0;
    clearBlock(block);
    // A start after a power cut may find the old content of a cleared block, but not of a written
    // one.
    if (lbm_BlockHasData(change.before, block) && borrowBuffer(block)) {
        memset(lbm_BufferData(change.buffer), 0xFF, LBM_BLOCK_SIZE);
    }
    return block;
}

void returnBlock(uint16_t block) {
    clearBlock(block);
    flashFs_AppendBlock(&self.change.free, block);
}

void flashFs_FreeBlocks(const FsEntry& file) {
    BlockList blocks = blocksOf(file);
    while (const uint16_t block = removeLastBlock(&blocks)) {
        if (self.change.refused) return;
        returnBlock(block);
    }
}

// --- The check

constexpr struct {
    uint16_t outOfRange;
    uint16_t usedTwice;
} damageCodes[] = {{1619, 1619}, {1667, 1672}, {1651, 1656}};  // by BlockKind
constexpr uint16_t NO_LIST_BLOCK = 1638;

// False: the block is damaged, as self.damage tells.
bool markUsed(uint16_t* used, BlockKind kind, uint16_t block) {
    const bool outOfRange = block >= self.blockCount;
    if (!outOfRange && !baseLib_BitTest(used, block)) {
        baseLib_BitSet(used, block);
        return true;
    }
    const auto& codes = damageCodes[kind];
    self.damage.code = outOfRange ? codes.outOfRange : codes.usedTwice;
    self.damage.kind = kind;
    self.damage.outOfRange = outOfRange;
    return false;
}

bool markBlocks(uint16_t* used, BlockList file) {
    Damage& damage = self.damage;
    damage = {.entry = file.entry};
    if (!markUsed(used, KIND_ENTRY, file.entry)) return false;
    if (flashFs_StorageMode(file.size) == FS_INLINE) return true;
    for (uint32_t index = 0; index * LBM_BLOCK_SIZE < file.size; index++) {
        if (file.size <= LARGEST_INDEXED) {
            damage.data = flashFs_BlockOfOffset(self.change.version, file, index, &damage.list);
        }
        if (file.size > LARGEST_INDEXED || damage.list >= self.blockCount) {
            damage = {NO_LIST_BLOCK, KIND_DATA, true, file.entry, static_cast<uint16_t>(index),
                      damage.list};
            return false;
        }
        const bool ahead = file.entry == 0 && file.size == index * LBM_BLOCK_SIZE + INDEX_AHEAD;
        if (!ahead && !markUsed(used, KIND_DATA, damage.data)) return false;
        const bool newList = damage.list != file.entry && index % NUMBERS_IN_INDEX == 0;
        if (newList && !markUsed(used, KIND_LIST, damage.list)) return false;
    }
    return true;
}

bool markAll(uint16_t* used) {
    FsEntry entry{};
    while (flashFs_NextEntry(self.change.version, &entry)) {
        if (!markBlocks(used, {entry.block, entry.size})) return false;
    }
    return markBlocks(used, self.change.free);
}

// After a power cut they may have their old content, and with it slots that others need.
void clearFreeBlocks() {
    const BlockList& free = self.change.free;
    const uint32_t count = free.size / LBM_BLOCK_SIZE;
    for (uint32_t index = 0; index < count; index++) {
        uint16_t list;
        clearBlock(flashFs_BlockOfOffset(self.change.version, free, index, &list));
    }
    // The first index block is ahead with all the numbers that the entry had.
    if (free.size & INDEX_AHEAD && count != NUMBERS_IN_ENTRY) {
        clearBlock(readNumber(self.change.version, placeInEntry(0, count / NUMBERS_IN_INDEX)));
    }
}

void countQuotas() {
    flashFs_QuotaRecompute();
    FsEntry entry{};
    while (!self.change.refused && flashFs_NextEntry(self.change.version, &entry)) {
        FsQuotaRow& row = flashFs_QuotaLookup(entry.name);
        row.used += flashFs_BlocksForSize(entry.size);
        if (row.used <= row.limit) continue;
        flashFs_DeleteEntry(entry);
        entry.block = entry.previous;
    }
}

}  // namespace

void flashFs_Mount(bool forceFormat) {
    LbmVersion* version = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
    if (self.mounted || !version) sysErr_FatalStop(self.mounted);
    VolumeName name;
    lbm_Read(version, 0, NAME, sizeof name, &name);
    blockCache_Release(&version);
    cyg_semaphore_init(&self.change.answered, 0);
    self.blockCount = lbm_BlockCount(LBM_FILE_VOLUME);
    self.formatted = !forceFormat && memcmp(name.title, TITLE, sizeof TITLE) == 0 &&
                     name.blockCount == self.blockCount;
    flashFs_QuotaRecompute();
    self.mounted = true;
}

bool flashFs_IsMounted() { return self.mounted; }
bool flashFs_IsFormatted() { return self.formatted; }

void flashFs_Statistics(FsStatistics* statistics) {
    *statistics = {.totalBlocks = self.blockCount, .freeBlocks = self.blockCount - 1};
    if (!self.formatted) return;
    LbmVersion* version = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
    FsEntry entry{};
    while (flashFs_NextEntry(version, &entry)) statistics->files++;
    readEntry(version, 0, &entry);
    blockCache_Release(&version);
    const uint32_t dataBlocks = entry.size / LBM_BLOCK_SIZE;
    statistics->freeBlocks = dataBlocks + (entry.size & INDEX_AHEAD);
    if (dataBlocks > NUMBERS_IN_ENTRY) {
        statistics->freeBlocks += (dataBlocks - 1) / NUMBERS_IN_INDEX + 1;
    }
}

uint32_t flashFs_QuotaRowCount() { return QUOTA_ROWS; }

const FsQuotaRow* flashFs_QuotaRow(uint32_t index) {
    if (index >= QUOTA_ROWS) sysErr_FatalStop(index, QUOTA_ROWS);
    return &self.quotas[index];
}

FsStorageMode flashFs_StorageMode(uint32_t size) {
    if (size <= INLINE_BYTES) return FS_INLINE;
    return size <= LARGEST_LISTED ? FS_LISTED : FS_INDEXED;
}

uint32_t flashFs_BlocksForSize(uint32_t size) {
    const uint32_t last = (size - 1) / LBM_BLOCK_SIZE;
    switch (flashFs_StorageMode(size)) {
        case FS_INLINE:
            return 1;
        case FS_LISTED:
            return last + 2;
        case FS_INDEXED:
            return last + last / NUMBERS_IN_INDEX + 3;
    }
    __builtin_unreachable();
}

uint32_t flashFs_RoomForSize(uint32_t size) {
    if (flashFs_StorageMode(size) == FS_INLINE) return INLINE_BYTES;
    return (size + LBM_BLOCK_SIZE - 1) / LBM_BLOCK_SIZE * LBM_BLOCK_SIZE;
}

bool flashFs_NextEntry(const LbmVersion* version, FsEntry* entry) {
    const uint16_t next = readNumber(version, {entry->block, NEXT});
    if (next == 0) return false;
    entry->previous = entry->block;
    readEntry(version, next, entry);
    return true;
}

bool flashFs_FindEntry(const LbmVersion* version, const char* name, FsEntry* entry) {
    *entry = {};
    while (flashFs_NextEntry(version, entry)) {
        if (strcmp(entry->name, name) == 0) return true;
    }
    return false;
}

FsPlace flashFs_PlaceOf(const LbmVersion* version, const FsEntry& file, uint32_t offset) {
    if (flashFs_StorageMode(file.size) == FS_INLINE) {
        return {file.block, static_cast<uint32_t>(STORAGE + offset), INLINE_BYTES - offset};
    }
    uint16_t list;
    const uint32_t inBlock = offset % LBM_BLOCK_SIZE;
    return {flashFs_BlockOfOffset(version, {file.block, file.size}, offset / LBM_BLOCK_SIZE, &list),
            inBlock, LBM_BLOCK_SIZE - inBlock};
}

FsFileRecord* flashFs_NewRecord(uint16_t entry) {
    auto* file = osHeap_New<FsFileRecord>();
    const SchedulerLock lock;
    *file = {.next = self.records, .entry = entry};
    self.records = file;
    return file;
}

void flashFs_FreeHandleBuffer(FsFileRecord** file) {
    FsFileRecord* freed = std::exchange(*file, nullptr);
    if (!freed) return;
    {
        const SchedulerLock lock;
        FsFileRecord** link = &self.records;
        while (*link != freed) link = &(*link)->next;
        *link = freed->next;
    }
    osHeap_Free(freed);
}

bool flashFs_Refresh(const LbmVersion* version, const FsFileRecord& file, FsEntry* entry) {
    *entry = {};
    if (file.entry == 0) return false;
    readEntry(version, file.entry, entry);
    return true;
}

void flashFs_BeginChange(LbmVersion* version) {
    auto& change = self.change;
    change.version = version;
    change.before = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
    change.refused = false;
    FsEntry free;
    readEntry(version, 0, &free);
    change.free = {0, free.size};
    change.freeSizeBefore = free.size;
    for (size_t i = 0; i < QUOTA_ROWS; i++) {
        change.usedBefore[i] = self.quotas[i].used;
    }
}

FsStatus flashFs_EndChange(FsStatus status, LbmCommitCallback onFlash) {
    auto& change = self.change;
    if (change.free.size != change.freeSizeBefore) flashFs_WriteSize(0, change.free.size);
    returnBuffer();
    if (change.refused) status = FS_NO_ROOM;
    const SchedulerLock lock;  // whoever sees the new directory finds his deleted file gone
    blockCache_Release(&change.before);
    if (status == FS_DONE) {
        lbm_Commit(change.version, onFlash, 0);
        blockCache_Release(&change.version);
        self.formatted = true;  // the first change sees to it
    } else {
        lbm_AbandonWrite(&change.version);
        for (size_t i = 0; i < QUOTA_ROWS; i++) {
            self.quotas[i].used = change.usedBefore[i];
        }
    }
    for (FsFileRecord* file = self.records; file; file = file->next) {
        if (std::exchange(file->deleted, false) && status == FS_DONE) file->entry = 0;
    }
    return status;
}

void flashFs_WriteBytes(uint16_t block, uint32_t offset, uint32_t length, const void* data) {
    if (borrowBuffer(block)) lbm_WriteBytes(self.change.buffer, offset, length, data);
}

bool flashFs_AddEntry(const char* name, FsEntry* entry) {
    if (!reserve(flashFs_QuotaLookup(name), 1)) return false;
    const uint16_t block = flashFs_TakeFreeBlock();
    if (block == 0) return false;
    writeName(block, name);
    writeNumber({block, NEXT}, 0);
    flashFs_WriteSize(block, 0);
    FsEntry last{};
    while (flashFs_NextEntry(self.change.version, &last)) continue;
    writeNumber({last.block, NEXT}, block);
    readEntry(self.change.version, block, entry);
    entry->previous = last.block;
    return true;
}

void flashFs_DeleteEntry(const FsEntry& entry) {
    writeNumber({entry.previous, NEXT}, readNumber(self.change.version, {entry.block, NEXT}));
    flashFs_FreeBlocks(entry);
    returnBlock(entry.block);
    flashFs_QuotaLookup(entry.name).used -= flashFs_BlocksForSize(entry.size);
    const SchedulerLock lock;
    for (FsFileRecord* file = self.records; file; file = file->next) {
        if (file->entry == entry.block) file->deleted = true;
    }
}

bool flashFs_RenameEntry(const FsEntry& entry, const char* name) {
    const uint32_t blocks = flashFs_BlocksForSize(entry.size);
    flashFs_QuotaLookup(entry.name).used -= blocks;
    if (!reserve(flashFs_QuotaLookup(name), blocks)) return false;
    writeName(entry.block, name);
    return true;
}

bool flashFs_GrowFile(FsEntry* file, uint32_t size) {
    const uint32_t more = flashFs_BlocksForSize(size) - flashFs_BlocksForSize(file->size);
    if (!reserve(flashFs_QuotaLookup(file->name), more)) return false;
    BlockList blocks = blocksOf(*file);
    while (flashFs_RoomForSize(blocks.size & ~INDEX_AHEAD) < size) {
        const uint16_t block = flashFs_TakeFreeBlock();
        if (block == 0) return false;
        flashFs_AppendBlock(&blocks, block);
    }
    flashFs_WriteSize(file->block, size);
    file->size = size;
    return true;
}

void flashFs_EmptyFile(FsEntry* file) {
    flashFs_FreeBlocks(*file);
    flashFs_QuotaLookup(file->name).used -= flashFs_BlocksForSize(file->size) - 1;
    uint8_t erased[INLINE_BYTES];  // what the file grows into reads as 0xFF
    memset(erased, 0xFF, sizeof erased);
    flashFs_WriteBytes(file->block, STORAGE, sizeof erased, erased);
    flashFs_WriteSize(file->block, 0);
    file->size = 0;
}

void flashFs_Format() {
    lbm_ClearAllBlocks(self.change.version);
    flashFs_QuotaRecompute();
    BlockList& free = self.change.free;
    free.size = 0;
    for (uint32_t block = 1; block < self.blockCount; block++) {
        flashFs_AppendBlock(&free, static_cast<uint16_t>(block));
    }
    const Be32 count = self.blockCount;
    writeName(0, TITLE);
    flashFs_WriteBytes(0, offsetof(VolumeName, blockCount), sizeof count, &count);
    writeNumber({0, NEXT}, 0);
    flashFs_WriteSize(0, free.size);
}

void flashFs_Invalidate() {
    const Be32 none = 0;
    flashFs_WriteBytes(0, offsetof(VolumeName, blockCount), sizeof none, &none);
}

void flashFs_Check() {
    uint16_t* used = baseLib_BitArrayNew(self.blockCount);
    if (markAll(used)) {
        for (uint32_t block = 0; block < self.blockCount; block++) {
            if (!baseLib_BitTest(used, block)) returnBlock(static_cast<uint16_t>(block));
        }
        clearFreeBlocks();
        countQuotas();
    } else {
        flashFs_Invalidate();
    }
    osHeap_Free(used);
}

void flashFs_StopIfDamaged() {
    const Damage& damage = self.damage;
    if (damage.code == 0) return;
    sysErr_FatalStop(uint32_t{damage.outOfRange} << 31 | uint32_t{damage.kind} << 29 |
                         (uint32_t{damage.code} << 16 & 0x1FFF0000) | damage.entry,
                     uint32_t{damage.list} << 16 | damage.data);
}
