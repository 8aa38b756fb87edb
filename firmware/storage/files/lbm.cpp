#include "storage/files/lbm.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "storage/files/lbmFlash.h"
#include "storage/files/lbmReclaim.h"

// The versions of a file stand in a row: the one on flash, those that wait for their commit, the
// writable one. Each begins with the map of the one before, so two entries are equal as long as the
// block is the same, and a commit touches what differs. Readers may keep versions from before the
// row.
//
// A slot's life, with its state on flash. It is used as long as somebody shows it.
//   FREE        nobody shows it      until lbm_AllocateSlot gives it to a block of a version
//   NEW         that version         until its commit; written again or given up, it is DOOMED
//   COMMITTING  the same version     until all of its slots are
//   COMMITTED   the one on flash     until a commit replaces the block
//   DISCARDED   versions of readers  until the last one is released
//   DISCARDED   nobody               until its erase block is erased

namespace {

constexpr uint16_t blockCounts[LBM_FILE_COUNT] = {8, 1000, 220, 8, 128, 4, 3177, 1};
constexpr uint16_t MOST_BLOCKS = *std::max_element(std::begin(blockCounts), std::end(blockCounts));

// Where a version has a block: in a slot (LbmSlot), in a buffer, or nowhere, then it reads as 0xFF.
using MapEntry = uint16_t;
constexpr MapEntry KIND = 0xC000;
constexpr MapEntry IN_BUFFER = 0x4000;  // | its number
constexpr MapEntry NOWHERE = LBM_NO_SLOT;
// Nowhere, but a slot of 0xFF bytes has to say so on flash: a start after a power cut in the middle
// of the commit knows nothing of blocks without one.
constexpr MapEntry ERASED = 0x8001;
// Nowhere, but this version has written the slot (| LbmSlot), which must go before the file's next
// commit.
constexpr MapEntry DOOMED = 0xC000;

bool isSlot(MapEntry entry) { return (entry & KIND) == 0; }
bool isNowhere(MapEntry entry) { return entry & 0x8000; }

enum CommitPass : uint8_t {
    PASS_WRITE,    // what is in buffers
    PASS_COMMIT,   // its end decides between old and new
    PASS_DISCARD,  // the old slots
    PASS_FINISH,
};

constexpr uint8_t MOST_LENT = 100;

}  // namespace

struct LbmVersion {
    uint32_t references;  // 0: free
    uint8_t file;
    bool writable;
    bool aborted;
    uint32_t generation;
    uint32_t closed;    // order of the commits
    LbmVersion* older;  // the one before in the row; null: this is on flash, or given up
    uint16_t erased;    // entries of this kind
    uint16_t doomed;
    LbmCommitCallback callback;
    uintptr_t context;
    struct {
        LbmBufferCallback callback;  // null: none is wanted
        uintptr_t context;
        uint16_t block;
        uint32_t since;
    } wanted;
    MapEntry map[MOST_BLOCKS];
};

struct LbmBlockBuffer {
    LbmVersion* version;  // null: free
    uint16_t block;
    MapEntry former;  // the version's entry while the buffer is clean
    uint8_t lent;
    bool dirty;
    uint32_t returned;
    uint8_t data[LBM_BLOCK_SIZE];
};

namespace {

struct Sync {
    Sync* next;
    uint32_t generation;
    void (*done)();
};

constinit struct {
    bool ready;
    bool posted;
    bool eraseAhead;
    uint32_t generation;  // of the newest content of any file
    uint32_t clock;       // counts what has an order
    LbmVersion versions[16];
    LbmBlockBuffer buffers[16];
    struct {
        LbmVersion* onFlash;
        LbmVersion* newest;
        LbmVersion* writing;
    } files[LBM_FILE_COUNT];
    LbmRequest* requests;
    Sync* syncs;
    struct {
        LbmVersion* version;
        CommitPass pass;
        uint16_t block;
    } commit;
} self{};

// --- Maps. All changes with the scheduler locked.

void setEntry(LbmVersion& version, uint32_t block, MapEntry entry) {
    MapEntry& place = version.map[block];
    version.erased += (entry == ERASED) - (place == ERASED);
    version.doomed += ((entry & KIND) == DOOMED) - ((place & KIND) == DOOMED);
    place = entry;
}

LbmBlockBuffer* bufferOf(const LbmVersion& version, uint32_t block) {
    const MapEntry entry = version.map[block];
    if ((entry & KIND) != IN_BUFFER) return nullptr;
    LbmBlockBuffer& buffer = self.buffers[entry & ~KIND];
    return buffer.version == &version ? &buffer : nullptr;
}

bool isOwnSlot(const LbmVersion& version, uint32_t block, MapEntry entry) {
    return isSlot(entry) && entry != version.older->map[block];
}

// The entry of a block without content.
MapEntry emptyEntry(const LbmVersion& version, uint32_t block) {
    if (version.aborted || version.file == LBM_FILE_VOLUME) return NOWHERE;
    return isNowhere(version.older->map[block]) ? NOWHERE : ERASED;
}

MapEntry clearedEntry(const LbmVersion& version, uint32_t block, MapEntry entry) {
    if ((entry & KIND) == DOOMED) return entry;
    return isOwnSlot(version, block, entry) ? DOOMED | entry : emptyEntry(version, block);
}

// The content of a block has a new place, in all versions that show it.
bool repoint(uint8_t file, uint32_t block, MapEntry from, MapEntry to) {
    bool found = false;
    auto change = [&](MapEntry& entry) {
        if (entry != from) return;
        entry = to;
        found = true;
    };
    for (LbmVersion& version : self.versions) {
        if (version.references && version.file == file) change(version.map[block]);
    }
    for (LbmBlockBuffer& buffer : self.buffers) {
        if (buffer.version && buffer.version->file == file && buffer.block == block) {
            change(buffer.former);
        }
    }
    return found;
}

void freeBuffer(LbmBlockBuffer& buffer) {
    buffer.version = nullptr;
    buffer.dirty = false;
    lbm_Wake();
}

// What only the released version showed is no longer needed.
void freeSlots(const LbmVersion& version) {
    const LbmVersion* others[std::size(self.versions)];
    size_t count = 0;
    for (const LbmVersion& other : self.versions) {
        if (other.references && other.file == version.file) others[count++] = &other;
    }
    for (uint32_t block = 0; block < blockCounts[version.file]; block++) {
        const MapEntry entry = version.map[block];
        if (!isSlot(entry)) continue;
        const bool shown = std::any_of(others, others + count, [&](const LbmVersion* other) {
            return other->map[block] == entry;
        });
        if (!shown) lbm_FreeSlot(entry);
    }
}

void release(LbmVersion* version) {
    if (!version || !version->references) sysErr_FatalStop();
    if (--version->references) return;
    const auto& file = self.files[version->file];
    if (version == file.onFlash || version == file.newest || version == file.writing) {
        sysErr_FatalStop(version->file);
    }
    freeSlots(*version);
    lbm_Wake();
}

void noteChange(LbmVersion& version) {
    if (version.generation == version.older->generation) version.generation = ++self.generation;
}

LbmVersion& writableVersion(LbmVersion* version, uint32_t block) {
    if (!version->writable) sysErr_FatalStop(version->file, block);
    if (block >= blockCounts[version->file]) sysErr_FatalStop(version->file, block);
    return *version;
}

// --- Answers to those who write

LbmVersion* newVersion(uint8_t file) {
    auto* version = std::find_if(std::begin(self.versions), std::end(self.versions),
                                 [](const LbmVersion& v) { return !v.references; });
    if (version == std::end(self.versions)) return nullptr;
    LbmVersion* newest = self.files[file].newest;
    version->references = 1;
    version->file = file;
    version->writable = true;
    version->aborted = false;
    version->generation = newest->generation;
    version->older = newest;
    version->erased = 0;
    version->doomed = 0;
    version->callback = nullptr;
    version->wanted.callback = nullptr;
    std::transform(newest->map, newest->map + blockCounts[file], version->map,
                   [](MapEntry entry) { return isNowhere(entry) ? NOWHERE : entry; });
    self.files[file].writing = version;
    return version;
}

// One request that can be answered; null: none.
LbmRequest* takeRequest(LbmStatus* status, LbmVersion** version) {
    const SchedulerLock lock;
    *status = self.ready ? LBM_DONE : LBM_NOT_READY;
    *version = nullptr;
    for (LbmRequest** link = &self.requests; *link; link = &(*link)->next) {
        LbmRequest* request = *link;
        if (self.ready) {
            if (self.files[request->file].writing) continue;
            *version = newVersion(request->file);
            if (!*version) return nullptr;
        }
        *link = request->next;
        request->next = nullptr;
        return request;
    }
    return nullptr;
}

void grantVersions() {
    LbmStatus status;
    LbmVersion* version;
    while (LbmRequest* request = takeRequest(&status, &version)) {
        request->callback(request, status, version);
    }
}

LbmBlockBuffer* findFreeBuffer() {
    auto* buffer = std::find_if(std::begin(self.buffers), std::end(self.buffers),
                                [](const LbmBlockBuffer& b) { return !b.version; });
    return buffer == std::end(self.buffers) ? nullptr : buffer;
}

// Every block in a buffer may need a slot, and so does every one that must read as erased.
bool hasRoom() {
    int32_t needed = 0;
    for (const LbmBlockBuffer& buffer : self.buffers) needed += buffer.version != nullptr;
    for (const LbmVersion& version : self.versions) {
        if (version.references) needed += version.erased;
    }
    return needed < lbm_Room();
}

// Null: the version has to wait until one is written.
LbmBlockBuffer* lendBuffer(LbmVersion& version) {
    const uint16_t block = version.wanted.block;
    LbmBlockBuffer* buffer = bufferOf(version, block);
    if (!buffer && (buffer = findFreeBuffer())) {
        lbm_Read(&version, block, 0, sizeof buffer->data, buffer->data);
        buffer->version = &version;
        buffer->block = block;
        buffer->former = version.map[block];
        setEntry(version, block, IN_BUFFER | static_cast<MapEntry>(buffer - self.buffers));
    }
    if (buffer && buffer->lent++ >= MOST_LENT) sysErr_FatalStop(version.file, block);
    return buffer;
}

void answer(LbmVersion& version, LbmStatus status, LbmBlockBuffer* buffer) {
    const auto callback = std::exchange(version.wanted.callback, nullptr);
    callback(status, buffer, version.wanted.context);
}

void grantBuffer(LbmVersion& version) {
    LbmBlockBuffer* buffer = nullptr;
    {
        const SchedulerLock lock;
        if (bufferOf(version, version.wanted.block) || hasRoom()) buffer = lendBuffer(version);
    }
    if (buffer) answer(version, LBM_DONE, buffer);
}

void grantBuffers() {
    LbmVersion* waiting[std::size(self.versions)];
    size_t count = 0;
    for (LbmVersion& version : self.versions) {
        if (version.references && version.wanted.callback) waiting[count++] = &version;
    }
    std::sort(waiting, waiting + count, [](const LbmVersion* a, const LbmVersion* b) {
        return static_cast<int32_t>(a->wanted.since - b->wanted.since) < 0;
    });
    for (size_t i = 0; i < count; i++) grantBuffer(*waiting[i]);
}

// --- Steps to the flash, in the DATABASE task. Each begins one operation at most.

void discardSlot(LbmSlot slot) {
    lbm_FreeSlot(slot);
    lbmFlash_SetSlotState(slot, LBM_SLOT_DISCARDED);
}

void dropDoomedSlot() {
    const SchedulerLock lock;
    for (LbmVersion& version : self.versions) {
        if (!version.references || !version.doomed) continue;
        uint32_t block = 0;
        while ((version.map[block] & KIND) != DOOMED) block++;
        const LbmSlot slot = version.map[block] & ~KIND;
        setEntry(version, block, emptyEntry(version, block));
        discardSlot(slot);
        if (version.aborted && !version.doomed) release(&version);
        return;
    }
}

void endCommit() {
    LbmVersion& version = *self.commit.version;
    {
        const SchedulerLock lock;
        self.commit = {};
        self.files[version.file].onFlash = &version;
        release(std::exchange(version.older, nullptr));
    }
    if (version.callback) version.callback(version.context);
    lbm_Wake();
}

// Three passes over the blocks that differ from the version on flash.
void continueCommit() {
    auto& commit = self.commit;
    if (commit.pass == PASS_WRITE) return;
    const LbmVersion& version = *commit.version;
    for (; commit.pass <= PASS_FINISH; commit.pass = CommitPass(commit.pass + 1)) {
        while (commit.block < blockCounts[version.file]) {
            const MapEntry old = version.older->map[commit.block];
            const MapEntry entry = version.map[commit.block++];
            if (entry == old) continue;
            if (commit.pass == PASS_DISCARD && isSlot(old)) {
                // Used until the last version that shows it is released.
                return lbmFlash_SetSlotState(old, LBM_SLOT_DISCARDED);
            }
            if (commit.pass == PASS_DISCARD || !isSlot(entry)) continue;
            return lbmFlash_SetSlotState(
                entry, commit.pass == PASS_COMMIT ? LBM_SLOT_COMMITTING : LBM_SLOT_COMMITTED);
        }
        commit.block = 0;
    }
    endCommit();
}

void chooseCommit() {
    if (self.commit.version) return;
    for (LbmVersion& version : self.versions) {
        if (!version.references || version.writable || !version.older) continue;
        if (version.older != self.files[version.file].onFlash) continue;
        LbmVersion*& chosen = self.commit.version;
        if (!chosen || static_cast<int32_t>(version.closed - chosen->closed) < 0) chosen = &version;
    }
}

// The one that was returned first: of the version that is being committed; without one, and when
// somebody waits for a buffer, of any version that grew from what is on flash.
LbmBlockBuffer* nextDirtyBuffer() {
    const bool wanted =
        !findFreeBuffer() && std::any_of(std::begin(self.versions), std::end(self.versions),
                                         [](const LbmVersion& version) {
                                             return version.references && version.wanted.callback;
                                         });
    LbmBlockBuffer* next = nullptr;
    for (LbmBlockBuffer& buffer : self.buffers) {
        const LbmVersion* version = buffer.version;
        if (!version || !buffer.dirty || buffer.lent) continue;
        if (self.commit.version ? version != self.commit.version
                                : !wanted || version->older != self.files[version->file].onFlash) {
            continue;
        }
        if (!next || static_cast<int32_t>(buffer.returned - next->returned) < 0) next = &buffer;
    }
    return next;
}

void writeBuffer(LbmBlockBuffer& buffer) {
    LbmVersion& version = *buffer.version;
    const uint16_t block = buffer.block;
    if ((buffer.former & KIND) == DOOMED || isOwnSlot(version, block, buffer.former)) {
        // The same block, written earlier by the same version.
        const LbmSlot slot = buffer.former & ~KIND;
        buffer.former = emptyEntry(version, block);
        return discardSlot(slot);
    }
    const LbmSlot slot = lbm_AllocateSlot();
    lbmFlash_WriteSlot(slot, version.file, block, buffer.data);
    repoint(version.file, block, IN_BUFFER | static_cast<MapEntry>(&buffer - self.buffers), slot);
    freeBuffer(buffer);
}

void writeErased(LbmVersion& version) {
    static constexpr auto erased = [] {
        std::array<uint8_t, LBM_BLOCK_SIZE> bytes;
        bytes.fill(0xFF);
        return bytes;
    }();
    uint32_t block = 0;
    while (version.map[block] != ERASED) block++;
    const LbmSlot slot = lbm_AllocateSlot();
    lbmFlash_WriteSlot(slot, version.file, block, erased.data());
    setEntry(version, block, slot);
}

void writeNext() {
    chooseCommit();
    LbmVersion* version = self.commit.version;
    if (nextDirtyBuffer() || (version && version->erased)) {
        if (!lbm_SelectWriteBlock()) return;
        const SchedulerLock lock;
        if (LbmBlockBuffer* buffer = nextDirtyBuffer()) {
            writeBuffer(*buffer);
        } else if (version && version->erased) {
            writeErased(*version);
        }
    } else if (version) {
        self.commit.pass = PASS_COMMIT;
        continueCommit();
    }
}

// The store is at rest: what it could free by itself is free.
void refuseBuffers() {
    for (LbmVersion& version : self.versions) {
        if (self.posted || hasRoom()) return;
        if (version.references && version.wanted.callback) answer(version, LBM_NO_ROOM, nullptr);
    }
}

// Whatever it meets between two commits is either needed or old.
void overwriteOld() {
    if (!self.commit.version) lbm_OverwriteOldSlot();
}

void eraseAhead() {
    if (self.eraseAhead) lbm_EraseDeadBlock();
}

bool isOnFlash(uint32_t generation) {
    return std::none_of(std::begin(self.versions), std::end(self.versions),
                        [&](const LbmVersion& version) {
                            return version.references && version.older && !version.writable &&
                                   static_cast<int32_t>(version.generation - generation) <= 0;
                        });
}

Sync* takeSync() {
    const SchedulerLock lock;
    for (Sync** link = &self.syncs; *link; link = &(*link)->next) {
        if (isOnFlash((*link)->generation)) return std::exchange(*link, (*link)->next);
    }
    return nullptr;
}

void endSyncs() {
    while (Sync* sync = takeSync()) {
        sync->done();
        osHeap_Free(sync);
    }
}

#if defined(__SANITIZE_ADDRESS__)
// Counts anew what is used whenever the store rests, in a program with checks. That is often, so it
// goes without those.
#define QUICKLY [[gnu::no_sanitize("address", "undefined"), gnu::optimize("O2")]]

struct UsedSlots {
    bool slots[LBM_ERASE_BLOCKS << 8];
    QUICKLY void note(MapEntry entry) {
        const MapEntry kind = entry & KIND, slot = entry & ~KIND;
        if (kind != 0 && kind != DOOMED) return;
        if (slot >= sizeof slots) sysErr_FatalStop(entry);
        slots[slot] = true;
    }
};

QUICKLY void checkUse() {
    const SchedulerLock lock;
    static UsedSlots used;
    memset(&used, 0, sizeof used);
    for (const LbmVersion& version : self.versions) {
        if (version.references == 0) continue;
        const MapEntry* const end = version.map + blockCounts[version.file];
        for (const MapEntry* entry = version.map; entry < end; entry++) used.note(*entry);
    }
    for (const LbmBlockBuffer& buffer : self.buffers) {
        if (buffer.version) used.note(buffer.former);
    }
    lbmReclaim_CheckUse(used.slots);
}
#else
void checkUse() {}
#endif

void run() {
    self.posted = false;
    grantVersions();
    if (!self.ready) return;  // nothing is known of the flash
    grantBuffers();
    endSyncs();
    if (lbmFlash_Busy()) return;
    lbm_ContinueMove();
    if (lbm_MovesBeforeAll()) return;
    constexpr void (*steps[])() = {dropDoomedSlot, continueCommit, writeNext,
                                   refuseBuffers,  overwriteOld,   eraseAhead};
    for (auto* step : steps) {
        if (lbmFlash_Busy()) return;
        step();
    }
    checkUse();
}

void close(LbmVersion& version) {
    for (const LbmBlockBuffer& buffer : self.buffers) {
        if (buffer.version == &version && buffer.lent) sysErr_FatalStop(version.file, buffer.block);
    }
    if (!version.writable || version.wanted.callback) sysErr_FatalStop(version.file);
    version.writable = false;
    version.closed = self.clock++;
    self.files[version.file].writing = nullptr;
    lbm_Wake();
}

}  // namespace

void lbm_Start(void (*ready)()) {
    if (self.ready) sysErr_FatalStop();
    LbmSlot* maps[LBM_FILE_COUNT];
    for (uint8_t file = 0; file < LBM_FILE_COUNT; file++) {
        LbmVersion& version = self.versions[file];
        version.references = 1;
        version.file = file;
        version.generation = ++self.generation;
        self.files[file] = {.onFlash = &version, .newest = &version};
        maps[file] = version.map;
    }
    lbmReclaim_Mount(maps);
    self.ready = true;
    osMsg_PostCall(TASK_ID_DATABASE, ready);
}

void lbm_EnableErase() {
    self.eraseAhead = true;
    lbm_Wake();
}

void lbm_Sync(void (*done)()) {
    if (!self.ready) sysErr_FatalStop();
    auto* sync = osHeap_New<Sync>();
    const SchedulerLock lock;
    *sync = {.next = nullptr, .generation = self.generation, .done = done};
    Sync** end = &self.syncs;
    while (*end) end = &(*end)->next;
    *end = sync;
    lbm_Wake();
}

uint32_t lbm_BlockCount(uint8_t file) {
    if (file >= LBM_FILE_COUNT) sysErr_FatalStop(file);
    return blockCounts[file];
}

LbmVersion* lbm_OpenLogicalFile(uint8_t file) {
    if (file >= LBM_FILE_COUNT) sysErr_FatalStop(file);
    if (!self.ready) return nullptr;
    const SchedulerLock lock;
    LbmVersion* version = self.files[file].newest;
    version->references++;
    return version;
}

void lbm_AddRef(LbmVersion* version) {
    if (!cyg_scheduler_read_lock()) sysErr_FatalStop(version->file);
    version->references++;
}

void blockCache_Release(LbmVersion** version) {
    const SchedulerLock lock;
    release(std::exchange(*version, nullptr));
}

uint8_t lbm_LogicalFileNumber(const LbmVersion* version) { return version->file; }

uint32_t lbm_HandleVersion(const LbmVersion* version) {
    if (version->aborted) sysErr_FatalStop(version->file);
    return version->generation;
}

void lbm_Read(const LbmVersion* version, uint32_t block, uint32_t offset, uint32_t length,
              void* destination) {
    if (version->aborted || block >= blockCounts[version->file]) {
        sysErr_FatalStop(version->file, block);
    }
    if (offset > LBM_BLOCK_SIZE || length > LBM_BLOCK_SIZE - offset) {
        sysErr_FatalStop(offset, length);
    }
    if (!length) return;
    MapEntry entry;
    {
        const SchedulerLock lock;
        entry = version->map[block];
        if (isSlot(entry)) {
            lbm_BeginRead(entry);
        } else if (isNowhere(entry)) {
            memset(destination, 0xFF, length);
        } else {
            memcpy(destination, self.buffers[entry & ~KIND].data + offset, length);
        }
    }
    if (!isSlot(entry)) return;
    lbmFlash_ReadSlotData(entry, offset, length, destination);
    const SchedulerLock lock;
    lbm_EndRead(entry);
}

bool lbm_BlockHasData(const LbmVersion* version, uint32_t block) {
    uint8_t bytes[LBM_BLOCK_SIZE];
    lbm_Read(version, block, 0, sizeof bytes, bytes);
    return !lbmFlash_IsErased(bytes, sizeof bytes);
}

void lbm_QueueRequest(LbmRequest* request) {
    if (request->file >= LBM_FILE_COUNT) sysErr_FatalStop(request->file);
    const SchedulerLock lock;
    LbmRequest** end = &self.requests;
    while (*end) end = &(*end)->next;
    *end = request;
    request->next = nullptr;
    lbm_Wake();
}

bool lbm_IsWriting(uint8_t file) {
    const SchedulerLock lock;
    const LbmRequest* request = self.requests;
    while (request && request->file != file) request = request->next;
    return request || self.files[file].writing;
}

void lbm_ClearBlock(LbmVersion* version, uint32_t block) {
    LbmVersion& changed = writableVersion(version, block);
    // What reads as erased keeps its slot; in the volume, slots are short.
    if (changed.file != LBM_FILE_VOLUME && !lbm_BlockHasData(version, block)) return;
    const SchedulerLock lock;
    if (isNowhere(changed.map[block])) return;
    noteChange(changed);
    LbmBlockBuffer* buffer = bufferOf(changed, block);
    if (!buffer) return setEntry(changed, block, clearedEntry(changed, block, changed.map[block]));
    buffer->former = clearedEntry(changed, block, buffer->former);
    buffer->dirty = false;
    if (buffer->lent) {
        memset(buffer->data, 0xFF, sizeof buffer->data);
    } else {
        setEntry(changed, block, buffer->former);
        freeBuffer(*buffer);
    }
}

void lbm_ClearAllBlocks(LbmVersion* version) {
    for (uint32_t block = 0; block < blockCounts[version->file]; block++) {
        lbm_ClearBlock(version, block);
    }
}

void lbm_WriteBlocks(LbmVersion* version, uint32_t block, LbmBufferCallback callback,
                     uintptr_t context) {
    LbmVersion& changed = writableVersion(version, block);
    const SchedulerLock lock;
    if (changed.wanted.callback) sysErr_FatalStop(changed.file, block);
    changed.wanted = {callback, context, static_cast<uint16_t>(block), self.clock++};
    lbm_Wake();
}

uint8_t* lbm_BufferData(LbmBlockBuffer* buffer) {
    if (!buffer->lent) sysErr_FatalStop(buffer->block);
    const SchedulerLock lock;
    buffer->dirty = true;
    noteChange(*buffer->version);
    return buffer->data;
}

void lbm_WriteBytes(LbmBlockBuffer* buffer, uint32_t offset, uint32_t length, const void* data) {
    if (offset > LBM_BLOCK_SIZE || length > LBM_BLOCK_SIZE - offset) {
        sysErr_FatalStop(offset, length);
    }
    if (memcmp(buffer->data + offset, data, length) == 0) return;
    memcpy(lbm_BufferData(buffer) + offset, data, length);
}

uint32_t lbm_WriterBlock(const LbmBlockBuffer* buffer) { return buffer->block; }

void lbm_ReleaseWriter(LbmBlockBuffer** lent) {
    LbmBlockBuffer& buffer = *std::exchange(*lent, nullptr);
    const SchedulerLock lock;
    if (!buffer.lent) sysErr_FatalStop(buffer.block);
    if (--buffer.lent) return;
    if (buffer.dirty) {
        buffer.returned = self.clock++;
        return lbm_Wake();
    }
    setEntry(*buffer.version, buffer.block, buffer.former);
    freeBuffer(buffer);
}

void lbm_Commit(LbmVersion* version, LbmCommitCallback callback, uintptr_t context) {
    const SchedulerLock lock;
    close(*version);
    version->references++;  // the file's own
    version->callback = callback;
    version->context = context;
    self.files[version->file].newest = version;
}

void lbm_CommitAndRequest(LbmVersion* version, LbmCommitCallback callback, uintptr_t context,
                          LbmRequest* request) {
    const SchedulerLock lock;
    lbm_QueueRequest(request);
    lbm_Commit(version, callback, context);
}

void lbm_AbandonWrite(LbmVersion** abandoned) {
    const SchedulerLock lock;
    LbmVersion& version = *std::exchange(*abandoned, nullptr);
    close(version);
    version.aborted = true;
    for (uint32_t block = 0; block < blockCounts[version.file]; block++) {
        MapEntry entry = version.map[block];
        if (LbmBlockBuffer* buffer = bufferOf(version, block)) {
            entry = buffer->former;
            freeBuffer(*buffer);
        }
        setEntry(version, block, clearedEntry(version, block, entry));
    }
    version.older = nullptr;
    if (!version.doomed) release(&version);  // else with its last slot
}

void lbm_Wake() {
    const SchedulerLock lock;
    if (std::exchange(self.posted, true)) return;
    osMsg_PostCall(TASK_ID_DATABASE, run);
}

bool lbm_IsShown(const LbmSlotHeader& header, uint16_t slot) {
    const SchedulerLock lock;
    return header.file < LBM_FILE_COUNT && header.block < blockCounts[header.file] &&
           std::any_of(std::begin(self.versions), std::end(self.versions),
                       [&](const LbmVersion& version) {
                           return version.references && version.file == header.file &&
                                  version.map[header.block] == slot;
                       });
}

bool lbm_IsUsed(const LbmSlotHeader& header, uint16_t slot) {
    return header.file < LBM_FILE_COUNT && header.block < blockCounts[header.file] &&
           lbm_SlotMoved(header, slot, slot);
}

bool lbm_SlotMoved(const LbmSlotHeader& header, uint16_t from, uint16_t to) {
    const SchedulerLock lock;
    const bool shown = repoint(header.file, header.block, from, to);
    return repoint(header.file, header.block, DOOMED | from, DOOMED | to) || shown;
}
