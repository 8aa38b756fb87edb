// Files that survive a power cut. Reads see the last state that is whole, in any task. Changes are
// requests, done one after the other by the FILESYSTEM task and answered when flash holds them.
#pragma once
#include <cstdint>

struct FsFileRecord;  // a file in somebody's hands, and his position in it
struct LbmVersion;

constexpr uint32_t FS_LONGEST_NAME = 32;  // a longer one is cut, and not found again
constexpr uint32_t FS_AT_POSITION = ~0u;  // an offset: the handle's position, which then moves on

enum FsStatus : uint32_t { FS_DONE, FS_NOT_FOUND, FS_NO_ROOM };

enum FsRequestCode : uint32_t {
    FS_CREATE,
    FS_WRITE,
    FS_DELETE,
    FS_RENAME,
    FS_CHECK,
    FS_SYNC,
    FS_INVALIDATE,
    FS_FORMAT,
};

// Belongs to the file system until done is called, in the FILESYSTEM task.
struct FsRequest {
    uintptr_t context;  // the requester's own
    void (*done)(FsStatus status, FsFileRecord* created, FsRequest* request);
    const char* name;     // create, delete, rename
    const char* newName;  // rename
    FsFileRecord* file;   // write
    uint32_t offset;      // write
    uint32_t length;      // write; create: the first size
    const void* data;     // write; null: 0xFF bytes

    FsRequestCode code;  // these two are the file system's own
    FsRequest* next;
};

bool flashFs_IsMounted();
void flashFs_FormatIfNeeded();  // once the radio has started: now the requests are served

// A file that is deleted while somebody holds it has no bytes left for him.
[[nodiscard]] int flashFs_Open(FsFileRecord** file, const char* name);  // 1: no such file
void flashFs_FreeHandleBuffer(FsFileRecord** file);
bool flashFs_Exists(const char* name);
uint32_t flashFs_Size(FsFileRecord* file);
uint32_t flashFs_HandleValue(const FsFileRecord* file);  // the position
void flashFs_SetHandleValue(FsFileRecord* file, uint32_t position);
// Reading beyond the end stops the radio.
void flashFs_Read(FsFileRecord* file, uint32_t offset, uint32_t length, void* destination);
// For a file that somebody may delete at any moment. False: there is not so much of it, or nothing.
[[nodiscard]] bool flashFs_TryRead(FsFileRecord* file, uint32_t offset, uint32_t length,
                                   void* destination);

// The files whose names begin with the prefix (null: all), as they were when the listing began.
struct FsListing {
    LbmVersion* version;
    uint16_t entry;
    char prefix[FS_LONGEST_NAME + 1];
};
struct FsListedFile {
    uint32_t size;
    char name[FS_LONGEST_NAME + 1];
};
void flashFs_ListBegin(FsListing* listing, const char* prefix);
bool flashFs_ListNext(FsListing* listing, FsListedFile* file);  // false: no more
void flashFs_ReleaseHandle(FsListing* listing);

void flashFs_RequestAllocate(FsRequest* request);  // creates a file, or empties it
void flashFs_RequestCode1(FsRequest* request);     // writes
void flashFs_RequestDelete(FsRequest* request);
void flashFs_RequestCode3(FsRequest* request);  // renames, and replaces a file of the new name
void flashFs_RequestSync(FsRequest* request);   // done when all that was asked before is on flash
void flashFs_RequestCode6(FsRequest* request);  // the next start formats the volume
