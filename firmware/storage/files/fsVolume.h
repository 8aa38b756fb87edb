// The file system's volume: the directory, the free blocks and the quotas. It is a file of the
// log-block manager, so a change is on flash whole or not at all.
#pragma once
#include <cstdint>

#include "storage/files/flashFs.h"
#include "storage/files/lbm.h"

void flashFs_Mount(bool forceFormat);  // in the FILESYSTEM task's start
bool flashFs_IsFormatted();

struct FsStatistics {
    uint32_t files;
    uint32_t totalBlocks;
    uint32_t freeBlocks;
};
void flashFs_Statistics(FsStatistics* statistics);

// Each file counts for the first row whose prefix begins its name.
struct FsQuotaRow {
    const char* prefix;
    uint32_t limit;  // blocks
    uint32_t used;
};
uint32_t flashFs_QuotaRowCount();
const FsQuotaRow* flashFs_QuotaRow(uint32_t index);

enum FsStorageMode : uint8_t {
    FS_INLINE,   // the bytes stand in the entry
    FS_LISTED,   // the entry lists the blocks
    FS_INDEXED,  // the entry lists blocks that list the blocks
};
FsStorageMode flashFs_StorageMode(uint32_t size);
uint32_t flashFs_BlocksForSize(uint32_t size);  // with the entry
uint32_t flashFs_RoomForSize(uint32_t size);

// --- For the file operations

struct FsEntry {
    uint16_t block;
    uint16_t previous;  // in the directory; 0: it is the first
    uint32_t size;
    char name[FS_LONGEST_NAME + 1];
};
bool flashFs_NextEntry(const LbmVersion* version, FsEntry* entry);  // from {} on; false: no more
bool flashFs_FindEntry(const LbmVersion* version, const char* name, FsEntry* entry);

// Where a file's byte stands, and how many follow it in the same block.
struct FsPlace {
    uint16_t block;
    uint32_t offset;
    uint32_t length;
};
FsPlace flashFs_PlaceOf(const LbmVersion* version, const FsEntry& file, uint32_t offset);

// Files in somebody's hands.
FsFileRecord* flashFs_NewRecord(const FsEntry& entry);
bool flashFs_Refresh(const LbmVersion* version, FsFileRecord* file, FsEntry* entry);  // false: gone

// A change, in the FILESYSTEM task. Where the store has no room for it, its other steps do nothing
// and its end undoes it.
void flashFs_BeginChange(LbmVersion* version);
// Commits if all went well, else undoes everything and gives the reason.
FsStatus flashFs_EndChange(FsStatus status, LbmCommitCallback onFlash);
void flashFs_WriteBytes(uint32_t block, uint32_t offset, uint32_t length, const void* data);

void flashFs_Format();
void flashFs_Check();          // ends a damaged volume
void flashFs_StopIfDamaged();  // once that is on flash: the next start formats
void flashFs_Invalidate();
bool flashFs_AddEntry(const char* name, FsEntry* entry);  // false: no room
void flashFs_DeleteEntry(const FsEntry& entry);
void flashFs_EmptyFile(FsEntry* file);
bool flashFs_GrowFile(FsEntry* file, uint32_t size);
bool flashFs_RenameEntry(FsEntry* entry, const char* name);
