// Files that survive a power cut. Reads see the last state that is whole on flash; changes are
// requests, done one after the other by the FILESYSTEM task and answered when flash holds them.
#pragma once
#include <cstdint>

struct FsFileRecord;  // a file in somebody's hands: its position, size and place

enum FsStatus : uint32_t { FS_DONE, FS_NOT_FOUND, FS_NO_ROOM };

// Belongs to the file system until done is called, in the FILESYSTEM task.
struct FsRequest {
    uintptr_t context;  // the requester's own
    void (*done)(FsStatus status, FsFileRecord* created, FsRequest* request);
    const char* name;    // create, delete
    FsFileRecord* file;  // write
    uint32_t offset;     // write
    uint32_t length;     // write; create: the first size
    const void* data;    // write; null: 0xFF bytes
};

bool flashFs_IsMounted();
void flashFs_FormatIfNeeded();

[[nodiscard]] int flashFs_Open(FsFileRecord** file, const char* name);  // 1: no such file
bool flashFs_Exists(const char* name);
uint32_t flashFs_Size(FsFileRecord* file);
void flashFs_Read(FsFileRecord* file, uint32_t offset, uint32_t length, void* destination);
void flashFs_FreeHandleBuffer(FsFileRecord** file);

void flashFs_RequestAllocate(FsRequest* request);  // creates a file, or empties it
void flashFs_RequestCode1(FsRequest* request);     // writes
void flashFs_RequestDelete(FsRequest* request);
