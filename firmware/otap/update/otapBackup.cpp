#include "otap/update/otapBackup.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "otap/transfer/otapSteps.h"
#include "otap/update/otapInstall.h"
#include "otap/update/otapManifest.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/fsVolume.h"
#include "storage/files/lbm.h"

namespace {

constexpr uint8_t order[] = {3, 0, 1, 2};
constexpr uint8_t SETTINGS = 1;  // with the user's contacts

struct BackupRecord {  // of each block that is in use
    Be32 block;
    uint8_t content[LBM_BLOCK_SIZE];
};
constexpr uint32_t RECORDS_A_STEP = 4;
constexpr int CONTACTS_LOST = 1;  // of the error log

constinit struct {
    OtapJobDone done;  // null: nothing runs
    size_t row;
    LbmVersion* version;

    uint32_t nextBlock;  // of a backup
    uint32_t written;

    FsFileRecord* file;  // that is restored
    LbmRequest request;
    const OtapContactsOps* contacts;
    OtapUserMarks marks;
    bool hasMarks;               // else the update has come to no end, and its user to no contact
    LbmVersion* present;         // settings whose contacts go along; null: none do
    ParamDbEditSession* former;  // that take them
    bool losesContacts;          // that was refused

    PersCompletion itemsSaved;
    void (*afterItems)();
} self{};

uint8_t database() { return order[self.row]; }
OtapPath marksPath() { return otap_BackupPath(PARAM_DATABASES); }  // they go with the backups

void begin(OtapJobDone done) {
    if (self.done) sysErr_FatalStop();
    self.done = done;
    self.row = 0;
}

void end(bool ok) { std::exchange(self.done, nullptr)(ok); }

// --- The keys that settings have brought. They lie in the store, and not in a backup's file, which
// others can read.

struct KeptKeys {
    PersItem present, former;
};
constexpr KeptKeys keptKeys[] = {
    {PERS_ITEM_DMR_KEYS, PERS_ITEM_FORMER_DMR_KEYS},
    {PERS_ITEM_DMR_KEYS_IN_USE, PERS_ITEM_FORMER_DMR_KEYS_IN_USE},
};

// What an update has no business with: a stun, the watch over whoever works alone, and what others
// have sent to the user. For another system than the stored one a trunked radio empties its log.
constexpr PersItem keptItems[] = {
    PERS_ITEM_STUN_KILL,      PERS_ITEM_ALARM_ON,         PERS_ITEM_RECEIVED_ITEMS,
    PERS_ITEM_RECEIVED_TEXTS, PERS_ITEM_RECEIVED_ITEMS_2, PERS_ITEM_RECEIVED_TEXTS_2,
    PERS_ITEM_TEXT_MESSAGES,  PERS_ITEM_STATUS_MESSAGE,   PERS_ITEM_STATUS_MESSAGES,
    PERS_ITEM_STATUS_SYSTEM,
};

void whenSaved(void (*next)()) {
    self.afterItems = next;
    self.itemsSaved.saved = [](PersCompletion*, uintptr_t) {
        osMsg_PostCall(TASK_ID_FS_CLIENT, self.afterItems);
    };
    persStore_EndWrite(&self.itemsSaved);
}

// What he has chosen may not be there in other settings. False: the store isn't there.
bool resetUserItems(void (*saved)()) {
    if (!persStore_BeginWrite()) return false;
    for (const PersItemDescriptor& row : persItems_table) {
        const bool isKept = std::ranges::count(keptItems, row.item) != 0;
        if ((row.flags & PERS_ITEM_RESET) && !isKept) persStore_InvalidateItem(row.item);
    }
    otap_MarkStoreInitialised();
    whenSaved(saved);
    return true;
}

// --- Backup

void backUpDatabase();

void abandonBackup() {
    if (self.version) blockCache_Release(&self.version);
    otap_DeleteBackups();
    end(false);
}

void backUpBlocks(bool failed, uint32_t) {
    if (failed) return abandonBackup();
    auto* records = static_cast<BackupRecord*>(osHeap_Alloc(RECORDS_A_STEP * sizeof(BackupRecord)));
    uint32_t count = 0;
    for (; count < RECORDS_A_STEP && self.nextBlock < lbm_BlockCount(database());
         self.nextBlock++) {
        if (!lbm_BlockHasData(self.version, self.nextBlock)) continue;
        records[count].block = self.nextBlock;
        lbm_Read(self.version, self.nextBlock, 0, LBM_BLOCK_SIZE, records[count++].content);
    }
    const uint32_t length = count * sizeof(BackupRecord);
    if (count != 0) {
        otap_WriteFileAsync(otap_BackupPath(database()), self.written, records, length,
                            backUpBlocks);
        self.written += length;
    } else {
        blockCache_Release(&self.version);
        self.row++;
        otap_Post<backUpDatabase>();
    }
    osHeap_Free(records);
}

void backUpDatabase() {
    if (self.row == std::size(order)) return end(true);
    FsFileRecord* file;
    if (otap_CreateFile(&file, otap_BackupPath(database())) != FS_DONE) return abandonBackup();
    flashFs_FreeHandleBuffer(&file);
    self.version = lbm_OpenLogicalFile(database());
    self.nextBlock = self.written = 0;
    backUpBlocks(self.version == nullptr, 0);
}

// --- Restore. The store's callbacks come in the DATABASE task.

void restoreDatabase();
void restoreBlock();

void abandonRestore() {
    if (self.version) lbm_AbandonWrite(&self.version);
    if (self.file) flashFs_FreeHandleBuffer(&self.file);
    if (!self.present) return end(false);
    // A radio without its latest contacts is better than one that stays half updated.
    sysErr_Record(CONTACTS_LOST);
    paramDb_Release(&self.present);
    self.losesContacts = true;
    if (!resetUserItems(restoreDatabase)) end(false);
}

void onCommitted() {
    blockCache_Release(&self.version);
    self.row++;
    restoreDatabase();
}

void onCommittedWithContacts(uint32_t status) {
    if (status != 0) return abandonRestore();
    paramDb_Release(&self.present);
    self.row++;
    restoreDatabase();
}

void commitFormer() {
    paramDb_StartCommit(
        &self.former,
        [](ParamDbEditSession*, uint32_t status, uintptr_t) {
            otap_Post<onCommittedWithContacts>(status);
        },
        0);
}

void commitWithContacts() {
    if (!paramDb_VerifyHeader(self.version) || !persStore_BeginWrite()) return abandonRestore();
    self.former = paramDb_OpenEditSession(&self.version, nullptr, 0, false);
    if (self.contacts->takeBack(self.hasMarks ? &self.marks : nullptr, self.present, self.former))
        return whenSaved(commitFormer);
    paramDb_CloseEdit(&self.former);
    persStore_EndWrite();
    abandonRestore();
}

void commit() {
    flashFs_FreeHandleBuffer(&self.file);
    if (self.present) return commitWithContacts();
    lbm_Commit(
        self.version, [](uintptr_t) { otap_Post<onCommitted>(); }, 0);
}

void fillBlock(LbmBlockBuffer* buffer) {
    if (!buffer) return abandonRestore();
    flashFs_Read(self.file, FS_AT_POSITION, LBM_BLOCK_SIZE, lbm_BufferData(buffer));
    lbm_ReleaseWriter(&buffer);
    restoreBlock();
}

void restoreBlock() {
    const uint32_t left = flashFs_Size(self.file) - flashFs_HandleValue(self.file);
    if (left == 0) return commit();
    Be32 block;
    if (left < sizeof(BackupRecord) || !otap_ReadFile(self.file, &block, sizeof block) ||
        block >= lbm_BlockCount(database())) {
        return abandonRestore();
    }
    const auto lent = [](LbmStatus status, LbmBlockBuffer* buffer, uintptr_t) {
        otap_Post<fillBlock>(status == LBM_DONE ? buffer : nullptr);
    };
    lbm_WriteBlocks(self.version, block, lent, 0);
}

void onGranted(LbmVersion* version) {
    self.version = version;
    if (!version) return abandonRestore();
    lbm_ClearAllBlocks(version);
    restoreBlock();
}

void restoreDatabase() {
    if (self.row == std::size(order)) return end(true);
    if (flashFs_Open(&self.file, otap_BackupPath(database())) != 0) return abandonRestore();
    if (database() == SETTINGS && !self.losesContacts) {
        self.hasMarks = otap_ReadRecordFile(marksPath(), &self.marks, sizeof self.marks);
        self.present = paramDb_OpenDatabase(SETTINGS, false);
    }
    self.request = {.file = database(),
                    .callback = [](LbmRequest*, LbmStatus status, LbmVersion* version) {
                        otap_Post<onGranted>(status == LBM_DONE ? version : nullptr);
                    }};
    lbm_QueueRequest(&self.request);
}

// --- Images

// A start that a power cut has made finds a pair further on than the last one had left it.
OtapOverlay advance(OtapStatusPair pair) {
    if (otap_SetRegionStatus(pair, OTAP_SWITCH_TO_UPDATE) ||
        otap_RegionStatusLevel(pair, OTAP_UPDATE_COPY) == OTAP_LEVEL_TO_START) {
        return OTAP_OVERLAY_SWITCHED;
    }
    const bool isConfirmed =
        otap_SetRegionStatus(pair, OTAP_CONFIRM_RUNNING) ||
        (otap_RegionStatusLevel(pair, OTAP_RUNNING_COPY) == OTAP_LEVEL_CONFIRMED &&
         otap_HasPreviousImage(pair));
    return isConfirmed ? OTAP_OVERLAY_STAYS : OTAP_OVERLAY_FAILED;
}

bool findPairs(uint32_t manifest, bool (&changes)[std::size(OTAP_STATUS_PAIRS)]) {
    OtapManifest list;
    if (!otap_BuildPatchList(manifest, OTAP_FILE_INSTALLABLE, &list)) return false;
    const bool areGood =
        std::ranges::all_of(list.files(), [&changes](const OtapManifestItem& item) {
            OtapOpenFile file(otap_PathOfListedFile(item.sufi));
            OtapPayloadDescriptor descriptor;
            if (!otap_ReadDescriptor(file, &descriptor)) return false;
            changes[otap_PairOf(static_cast<OtapRegion>(descriptor.region))] = true;
            // One that is still there as it was received has not been installed.
            return !flashFs_Exists(otap_TempDatPath(item.sufi));
        });
    otap_FreeManifest(&list);
    return areGood;
}

}  // namespace

void otap_SetContactsOps(const OtapContactsOps* ops) { self.contacts = ops; }

void otap_MarkContacts() {
    LbmVersion* settings = paramDb_OpenDatabase(SETTINGS, false);
    if (!settings) return;
    self.marks = {};
    self.contacts->mark(settings, &self.marks);
    paramDb_Release(&settings);
    if (!otap_WriteRecordFile(marksPath(), &self.marks, sizeof self.marks))
        sysErr_Record(CONTACTS_LOST);
}

bool otap_StartDbBackup(OtapJobDone done) {
    otap_DeleteBackups();
    if (otap_AllBackupsExist() || !persStore_BeginWrite()) return false;
    begin(done);
    for (const auto& [present, former] : keptKeys) persStore_CopyItem(present, former);
    persStore_CopyItem(PERS_ITEM_USER_CHANNEL, PERS_ITEM_FORMER_USER_CHANNEL);
    whenSaved(backUpDatabase);
    return true;
}

bool otap_StartDbRollback(OtapJobDone done) {
    if (!otap_AllBackupsExist() || !persStore_BeginWrite()) return false;
    for (const auto& [present, former] : keptKeys) {
        if (persStore_HasItem(former)) persStore_CopyItem(former, present);
    }
    begin(done);
    self.losesContacts = false;
    whenSaved(restoreDatabase);
    return true;
}

bool otap_AllBackupsExist() {
    return std::ranges::all_of(
        order, [](uint8_t database) { return flashFs_Exists(otap_BackupPath(database)); });
}

bool otap_HasRoomForBackups() {
    uint32_t blocks = 0;
    for (const uint8_t database : order) {
        LbmVersion* version = lbm_OpenLogicalFile(database);
        if (!version) return false;
        uint32_t size = 0;
        for (uint32_t block = 0; block < lbm_BlockCount(database); block++) {
            if (lbm_BlockHasData(version, block)) size += sizeof(BackupRecord);
        }
        blockCache_Release(&version);
        blocks += flashFs_BlocksForSize(size);
    }
    return otap_HasRoomFor(blocks);
}

void otap_MarkStoreInitialised() {
    constexpr uint8_t MARK = 1;
    persStore_WriteItem(PERS_ITEM_OTAP_INITIALISED, &MARK, sizeof MARK);
}

OtapOverlay otap_PrepareOverlay(uint32_t manifest) {
    bool changes[std::size(OTAP_STATUS_PAIRS)] = {};
    if (!findPairs(manifest, changes)) return OTAP_OVERLAY_FAILED;
    OtapOverlay result = OTAP_OVERLAY_STAYS;
    for (const OtapStatusPair pair : OTAP_STATUS_PAIRS) {
        if (changes[pair]) result = std::max(result, advance(pair));
    }
    return result;
}

OtapOverlay otap_RevertOverlay() {
    OtapOverlay result = OTAP_OVERLAY_STAYS;
    for (const OtapStatusPair pair : OTAP_STATUS_PAIRS) {
        if (otap_SetRegionStatus(pair, OTAP_SWITCH_BACK)) result = OTAP_OVERLAY_SWITCHED;
    }
    return result;
}
