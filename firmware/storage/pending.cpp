#include <cstring>

#include "storage/config/paramDb.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"
#include "storage/files/fsVolume.h"

void paramDb_Init(bool) {}
bool paramDb_IsLoaded(uint8_t) { return false; }
uint16_t paramDb_RecordCount(const LbmVersion*, ParamField) { return 0; }
bool paramDb_FindValue(const LbmVersion*, ParamField, uint32_t, uint16_t*, uint16_t*) {
    return false;
}
uint32_t paramDb_ReadField(const LbmVersion*, ParamField, uint16_t, uint8_t, uint8_t) { return 0; }
uint16_t paramDb_ReadRecordField(const LbmVersion*, ParamField, uint16_t, uint16_t, char*,
                                 uint8_t) {
    return 0;
}

uint32_t persStore_StartBlockManager() { return 0; }
void persStore_Load(bool) {}
bool persStore_BeginWrite() { return false; }
bool persStore_ReadItem(PersItem, void* destination, uint16_t size) {
    memset(destination, 0, size);
    return false;
}
void persStore_WriteItem(PersItem, const void*, uint16_t) {}
void persStore_EndWrite(PersCompletion*) {}
void persStore_InvalidateItem(PersItem) {}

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
