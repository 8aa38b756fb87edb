#include "storage/files/flashFs.h"
#include "storage/files/fsVolume.h"

void flashFs_Mount(bool) {}
bool flashFs_IsMounted() { return false; }
void flashFs_FormatIfNeeded() {}
int flashFs_Open(FsFileRecord**, const char*) { return 1; }
bool flashFs_Exists(const char*) { return false; }
uint32_t flashFs_Size(FsFileRecord*) { return 0; }
void flashFs_Read(FsFileRecord*, uint32_t, uint32_t, void*) {}
void flashFs_FreeHandleBuffer(FsFileRecord**) {}
void flashFs_RequestAllocate(FsRequest* request) { request->done(FS_NO_ROOM, nullptr, request); }
void flashFs_RequestCode1(FsRequest* request) { request->done(FS_NO_ROOM, nullptr, request); }
void flashFs_RequestDelete(FsRequest* request) { request->done(FS_NOT_FOUND, nullptr, request); }
