#include "storage/config/persStore.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "platform/osVersion.h"
#include "storage/files/lbm.h"

namespace {

constexpr uint16_t FORMAT = 43;
constexpr uint32_t END_KEY = 0xFFFFFFFF;
constexpr size_t VERSION_SIZE = 31;
constexpr size_t VERSION_FAMILY = 9;  // its first bytes don't count as another version

// A save that found no room is tried again, each time after twice as long: it costs flash.
constexpr uint32_t FIRST_RETRY_MS = 1000, LAST_RETRY_MS = 64'000;

struct StoreHead {  // on flash, followed by the items
    Be16 checksum;
    Be16 format;
    char version[VERSION_SIZE];
};
static_assert(sizeof(StoreHead) == 35);

struct RecordHead {  // starts only where it fits in its block
    Be32 key;
    Be16 size;
};
static_assert(sizeof(RecordHead) == 6);

struct Values {  // of all items, one after the other
    uint8_t bytes[PERS_ITEM_BYTES];
    bool present[PERS_ITEM_COUNT];
};

constinit struct {
    bool loaded;
    bool dirty;
    bool saving;
    uint16_t writers;
    uint32_t offsets[PERS_ITEM_COUNT];  // in Values
    Values working;
    Values saved;                           // what the running save writes
    const void* defaults[PERS_ITEM_COUNT];  // variables of the items' owners
    char version[VERSION_SIZE];
    PersCompletion* waiting;
    PersCompletion* underway;
    SoftTimer* retry;  // null: no save has failed yet
    uint32_t retryMs;
    struct {
        LbmVersion* copy;
        uint32_t block;
        uint8_t item;      // PERS_ITEM_COUNT: the end record is next
        uint32_t written;  // of that item, with its head
        bool ended;
    } save;
    bool managerReady;
} self{};

uint16_t sumOf(const void* data, size_t size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint16_t sum = 0;
    for (size_t i = 0; i < size; i++) sum += bytes[i];
    return sum;
}

void copyDefault(const PersItemDescriptor& row, void* destination) {
    if (const void* value = self.defaults[row.item]; value != nullptr) {
        memcpy(destination, value, row.size);
        return;
    }
    memset(destination, 0, row.size);
    if (!row.initial.empty()) memcpy(destination, row.initial.data(), row.initial.size());
}

const PersItemDescriptor& checkedRow(PersItem item, uint16_t size) {
    if (item >= PERS_ITEM_COUNT) sysErr_FatalStop(item, PERS_ITEM_COUNT);
    const PersItemDescriptor& row = persItems_table[item];
    if (size != row.size) sysErr_FatalStop(size, row.size);
    return row;
}

// --- Saving: one copy at a time, whose content is fixed when it starts.

void startSave();

void append(PersCompletion** list, PersCompletion* added) {
    while (*list != nullptr) {
        if (*list == added) sysErr_FatalStop();
        list = &(*list)->next;
    }
    *list = added;
}

// With the scheduler locked.
void takeSnapshot() {
    if (self.underway != nullptr) sysErr_FatalStop();
    self.dirty = false;
    self.saving = true;
    self.underway = self.waiting;
    self.waiting = nullptr;
    self.saved = self.working;
}

// Unless nothing has changed, or there is somebody whose end starts the next save.
void saveChanges() {
    {
        const SchedulerLock lock;
        if (self.writers != 0 || self.saving || !self.dirty) return;
        takeSnapshot();
    }
    startSave();
}

void onSaveFailed() {
    {
        const SchedulerLock lock;
        append(&self.underway, self.waiting);
        self.waiting = self.underway;
        self.underway = nullptr;
        self.saving = false;
        self.dirty = true;
    }
    self.retryMs = std::clamp(2 * self.retryMs, FIRST_RETRY_MS, LAST_RETRY_MS);
    if (!self.retry) self.retry = osTimer_CreateFunction(saveChanges);
    osTimer_Start(self.retry, self.retryMs);
}

void onSaved(uintptr_t) {
    while (PersCompletion* completion = self.underway) {
        self.underway = completion->next;
        completion->saved(completion, completion->argument);
    }
    self.retryMs = 0;
    self.saving = false;
    saveChanges();
}

StoreHead headOfSaved() {
    StoreHead head{.format = FORMAT};
    memcpy(head.version, self.version, sizeof head.version);
    const RecordHead end{END_KEY, 0};
    uint16_t sum = FORMAT;
    sum += sumOf(head.version, sizeof head.version) + sumOf(&end, sizeof end);
    for (const PersItemDescriptor& row : persItems_table) {
        if (!self.saved.present[row.item]) continue;
        const RecordHead record{row.key, row.size};
        sum += sumOf(&record, sizeof record);
        sum += sumOf(self.saved.bytes + self.offsets[row.item], row.size);
    }
    head.checksum = sum;
    return head;
}

// Writes as much of the present record as fits; false: the block is full.
bool fillWithRecord(uint8_t* block, uint32_t* position) {
    auto& save = self.save;
    while (save.item < PERS_ITEM_COUNT && !self.saved.present[save.item]) save.item++;
    const bool isEnd = save.item == PERS_ITEM_COUNT;
    const PersItemDescriptor* row = isEnd ? nullptr : &persItems_table[save.item];
    if (save.written == 0) {
        if (*position + sizeof(RecordHead) > LBM_BLOCK_SIZE) return false;
        const RecordHead record{isEnd ? END_KEY : row->key, isEnd ? uint16_t{0} : row->size};
        memcpy(block + *position, &record, sizeof record);
        *position += sizeof record;
        save.written = sizeof record;
    }
    if (isEnd) {
        save.ended = true;
        return false;
    }
    const uint32_t done = save.written - sizeof(RecordHead);
    const uint32_t now = std::min<uint32_t>(row->size - done, LBM_BLOCK_SIZE - *position);
    memcpy(block + *position, self.saved.bytes + self.offsets[row->item] + done, now);
    *position += now;
    save.written += now;
    if (done + now < row->size) return false;
    save.item++;
    save.written = 0;
    return true;
}

void onBlock(LbmStatus status, LbmBlockBuffer* buffer, uintptr_t) {
    auto& save = self.save;
    if (status != LBM_DONE) {  // no room now
        lbm_AbandonWrite(&save.copy);
        onSaveFailed();
        return;
    }
    uint8_t block[LBM_BLOCK_SIZE];
    memset(block, 0xFF, sizeof block);
    uint32_t position = 0;
    if (save.block == 0) {
        const StoreHead head = headOfSaved();
        memcpy(block, &head, sizeof head);
        position = sizeof head;
    }
    while (fillWithRecord(block, &position)) {
    }
    lbm_WriteBytes(buffer, 0, sizeof block, block);
    lbm_ReleaseWriter(&buffer);
    save.block++;
    if (!save.ended) {
        lbm_WriteBlocks(save.copy, save.block, onBlock, 0);
        return;
    }
    for (uint32_t rest = save.block; rest < lbm_BlockCount(LBM_FILE_PERS_STORE); rest++) {
        if (lbm_BlockHasData(save.copy, rest)) lbm_ClearBlock(save.copy, rest);
    }
    LbmVersion* copy = save.copy;
    save.copy = nullptr;
    lbm_Commit(copy, onSaved, 0);
    blockCache_Release(&copy);
}

void onCopy(LbmRequest*, LbmStatus status, LbmVersion* copy) {
    if (status != LBM_DONE) {
        onSaveFailed();
        return;
    }
    self.save = {.copy = copy};
    lbm_WriteBlocks(copy, 0, onBlock, 0);
}

void startSave() {
    static constinit LbmRequest request{};
    request = {.file = LBM_FILE_PERS_STORE, .callback = onCopy};
    lbm_QueueRequest(&request);
}

// --- Loading

struct KeyPlace {
    uint32_t key;
    uint8_t item;
};

constexpr auto byKey = [](const KeyPlace& a, const KeyPlace& b) { return a.key < b.key; };

struct Reader {  // of the stored file, from its head on
    const LbmVersion* file;
    uint32_t position;
    uint32_t end;
    uint16_t sum;

    bool read(void* destination, uint32_t size) {
        if (size > end - position) return false;
        auto* bytes = static_cast<uint8_t*>(destination);
        for (uint32_t left = size; left > 0;) {
            const uint32_t inBlock = position % LBM_BLOCK_SIZE;
            const uint32_t now = std::min(left, LBM_BLOCK_SIZE - inBlock);
            lbm_Read(file, position / LBM_BLOCK_SIZE, inBlock, now, bytes);
            sum += sumOf(bytes, now);
            bytes += now;
            position += now;
            left -= now;
        }
        return true;
    }

    bool skip(uint32_t size) {
        uint8_t bytes[64];
        for (uint32_t now; size > 0; size -= now) {
            now = std::min<uint32_t>(size, sizeof bytes);
            if (!read(bytes, now)) return false;
        }
        return true;
    }
};

bool readItems(Reader& reader, uint16_t checksum, bool otherVersion, bool keepOnly) {
    std::array<KeyPlace, PERS_ITEM_COUNT> places;
    for (const PersItemDescriptor& row : persItems_table) places[row.item] = {row.key, row.item};
    std::sort(places.begin(), places.end(), byKey);
    for (;;) {
        const uint32_t left = LBM_BLOCK_SIZE - reader.position % LBM_BLOCK_SIZE;
        if (left < sizeof(RecordHead)) reader.position += left;
        RecordHead record;
        if (reader.position > reader.end || !reader.read(&record, sizeof record)) return false;
        if (record.key == END_KEY) return record.size == 0 && reader.sum == checksum;
        const auto place =
            std::lower_bound(places.begin(), places.end(), KeyPlace{record.key, 0}, byKey);
        const bool known = place != places.end() && place->key == record.key;
        const PersItemDescriptor* row = known ? &persItems_table[place->item] : nullptr;
        const bool wanted = known && record.size == row->size &&
                            !(otherVersion && (row->flags & PERS_ITEM_OF_VERSION)) &&
                            !(keepOnly && !(row->flags & PERS_ITEM_KEPT));
        if (!wanted) {
            if (!reader.skip(record.size)) return false;
            continue;
        }
        if (!reader.read(self.working.bytes + self.offsets[row->item], row->size)) return false;
        self.working.present[row->item] = true;
    }
}

bool readStore(bool keepOnly) {
    LbmVersion* file = lbm_OpenLogicalFile(LBM_FILE_PERS_STORE);
    if (file == nullptr) return false;
    StoreHead head;
    lbm_Read(file, 0, 0, sizeof head, &head);
    bool good = head.format == FORMAT;
    if (good) {
        memcpy(self.version, head.version, VERSION_FAMILY);
        const bool otherVersion = memcmp(self.version, head.version, VERSION_SIZE) != 0;
        uint16_t sum = FORMAT;
        sum += sumOf(head.version, sizeof head.version);
        Reader reader{file, sizeof head, lbm_BlockCount(LBM_FILE_PERS_STORE) * LBM_BLOCK_SIZE, sum};
        good = readItems(reader, head.checksum, otherVersion, keepOnly);
    }
    blockCache_Release(&file);
    return good;
}

void invalidateAll(uint8_t mask, uint8_t value) {
    if (!persStore_BeginWrite()) return;
    for (const PersItemDescriptor& row : persItems_table) {
        if ((row.flags & mask) == value) persStore_InvalidateItem(row.item);
    }
    persStore_EndWrite();
}

}  // namespace

bool persStore_ReadItem(PersItem item, void* destination, uint16_t size) {
    const PersItemDescriptor& row = checkedRow(item, size);
    const SchedulerLock lock;  // a more urgent task may write the item
    if (!self.loaded || !self.working.present[item]) {
        copyDefault(row, destination);
        return false;
    }
    memcpy(destination, self.working.bytes + self.offsets[item], size);
    return true;
}

bool persStore_BeginWrite() {
    const SchedulerLock lock;
    if (!self.loaded) return false;
    self.writers++;
    return true;
}

void persStore_EndWrite(PersCompletion* completion) {
    {
        const SchedulerLock lock;
        if (self.writers == 0) sysErr_FatalStop();
        if (completion != nullptr) {
            completion->next = nullptr;
            append(&self.waiting, completion);
            self.dirty = true;
        }
        self.writers--;
    }
    saveChanges();
}

void persStore_EndSecretWrite() {
    auto* completion = osHeap_New<PersCompletion>();
    completion->saved = [](PersCompletion* saved, uintptr_t) {
        osHeap_Free(saved);
        lbm_OverwriteOld();
    };
    persStore_EndWrite(completion);
}

void persStore_WriteItem(PersItem item, const void* source, uint16_t size) {
    checkedRow(item, size);
    if (self.writers == 0) sysErr_FatalStop(item, 0);
    const SchedulerLock lock;
    memcpy(self.working.bytes + self.offsets[item], source, size);
    self.working.present[item] = true;
    self.dirty = true;
}

void persStore_SaveItem(PersItem item, const void* source, uint16_t size) {
    if (!persStore_BeginWrite()) return;
    persStore_WriteItem(item, source, size);
    persStore_EndWrite();
}

void persStore_InvalidateItem(PersItem item) {
    if (item >= PERS_ITEM_COUNT) sysErr_FatalStop(item, PERS_ITEM_COUNT);
    if (self.writers == 0) sysErr_FatalStop(item, 0);
    const SchedulerLock lock;
    memset(self.working.bytes + self.offsets[item], 0, persItems_table[item].size);  // may be a key
    self.working.present[item] = false;
    self.dirty = true;
}

void persStore_MoveItem(PersItem from, PersItem to) {
    const SchedulerLock lock;
    if (!self.working.present[from]) return;
    persStore_CopyItem(from, to);
    persStore_InvalidateItem(from);
}

void persStore_CopyItem(PersItem from, PersItem to) {
    const SchedulerLock lock;
    const PersItemDescriptor& row = persItems_table[from];
    uint8_t* value = self.working.bytes + self.offsets[from];
    if (!self.working.present[from]) copyDefault(row, value);
    persStore_WriteItem(to, value, row.size);
}

bool persStore_HasItem(PersItem item) { return self.working.present[item]; }

void persStore_SetDefault(PersItem item, const void* value) { self.defaults[item] = value; }

void persStore_ResetFlaggedItems() { invalidateAll(PERS_ITEM_RESET, PERS_ITEM_RESET); }
void persStore_ResetItemsKeepBit2() { invalidateAll(PERS_ITEM_KEPT, 0); }

void persStore_Load(bool keepOnly) {
    if (self.loaded || self.saving || self.dirty || self.writers != 0) sysErr_FatalStop();
    uint32_t offset = 0;
    for (const PersItemDescriptor& row : persItems_table) {
        self.offsets[row.item] = offset;
        offset += row.size;
    }
    strncpy(self.version, baseLib_VersionString(), sizeof self.version - 1);
    if (!readStore(keepOnly)) memset(self.working.present, 0, sizeof self.working.present);
    self.writers = 1;
    self.dirty = keepOnly;
    self.loaded = true;
    persStore_EndWrite();
}

uint32_t persStore_StartBlockManager() {
    self.managerReady = false;
    lbm_Start([] { self.managerReady = true; });
    while (!self.managerReady) {
        TaskMessageBody* body = osTask_ReceiveOwn();
        if (body->id != OS_MSG_CALL) sysErr_FatalStop(body->id, 0);
        osMsg_RunCall(*body);
        osTask_ReleaseOwn(body);
    }
    return 0;
}
