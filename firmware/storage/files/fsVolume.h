// The file system's volume: the directory, the free blocks and the quotas. It is a file of the
// log-block manager, so a change is on flash whole or not at all.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"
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
uint32_t flashFs_RoomForSize(uint32_t size);    // up to where a file grows without another block

// --- For the modules of the file system

// The first block of each file. Block 0 of the volume is that of the free blocks, and begins the
// directory.
struct FsEntryBlock {
    char name[FS_LONGEST_NAME];  // ends with a NUL if it is shorter
    Be16 next;                   // entry of the directory; 0: the last one
    Be32 size;
    uint8_t storage[474];  // the file's bytes, or the numbers of its blocks
};
static_assert(sizeof(FsEntryBlock) == LBM_BLOCK_SIZE);

struct FsEntry {
    uint16_t block;
    uint16_t previous;  // in the directory; 0: it is the first
    uint32_t size;
    char name[FS_LONGEST_NAME + 1];
};
bool flashFs_NextEntry(const LbmVersion* version, FsEntry* entry);  // from {} on; false: no more
bool flashFs_FindEntry(const LbmVersion* version, const char* name, FsEntry* entry);

// Where a byte of a file stands, and how many can follow it there.
struct FsPlace {
    uint16_t block;
    uint32_t offset;
    uint32_t room;
};
FsPlace flashFs_PlaceOf(const LbmVersion* version, const FsEntry& file, uint32_t offset);

struct FsFileRecord {
    FsFileRecord* next;
    uint32_t position;
    uint16_t entry;  // its block; 0: the file is gone
    bool deleted;    // by the change that is being made
};
FsFileRecord* flashFs_NewRecord(uint16_t entry);
// False: the file is gone, and empty.
bool flashFs_Refresh(const LbmVersion* version, const FsFileRecord& file, FsEntry* entry);

// A change, in the FILESYSTEM task. When the store has no room for a step, the steps after it do
// nothing, and the end undoes all.
void flashFs_BeginChange(LbmVersion* version);
// Commits what went well. Else undoes it, and gives the reason.
FsStatus flashFs_EndChange(FsStatus status, LbmCommitCallback onFlash);

void flashFs_WriteBytes(uint16_t block, uint32_t offset, uint32_t length, const void* data);
bool flashFs_AddEntry(const char* name, FsEntry* entry);  // false, as below: no room
void flashFs_DeleteEntry(const FsEntry& entry);
bool flashFs_RenameEntry(const FsEntry& entry, const char* name);
bool flashFs_GrowFile(FsEntry* file, uint32_t size);
void flashFs_EmptyFile(FsEntry* file);

void flashFs_Format();
void flashFs_Invalidate();     // for the next start, which formats
void flashFs_Check();          // of what a power cut can leave; invalidates a damaged volume
void flashFs_StopIfDamaged();  // once that is on flash
