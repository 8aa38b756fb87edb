// Eight logical files of 512-byte blocks that survive every power cut: afterwards each file has the
// content of its last commit, whole, or that of the commit before.
// A reader opens a file's newest version, which stays as it is until he releases it. A writer asks
// for a new version, borrows the blocks he changes, and commits: the change is seen at once and is
// on flash when the callback comes. Any task may call; every callback runs in the DATABASE task.
#pragma once
#include <cstdint>

constexpr uint32_t LBM_BLOCK_SIZE = 512;

enum LbmFile : uint8_t {
    LBM_FILE_DATABASE_0,
    LBM_FILE_DATABASE_1,
    LBM_FILE_DATABASE_2,
    LBM_FILE_DATABASE_3,
    LBM_FILE_PERS_STORE,
    LBM_FILE_5,
    LBM_FILE_VOLUME,  // of the file system; blocks cleared in it may come back after a power cut
    LBM_FILE_7,
    LBM_FILE_COUNT,
};

enum LbmStatus : uint32_t {
    LBM_DONE = 0,
    LBM_NO_ROOM = 3,
    LBM_NOT_READY = 4,
};

struct LbmVersion;      // of a logical file
struct LbmBlockBuffer;  // one of its blocks, lent to the writer

struct LbmRequest {
    LbmRequest* next;
    uintptr_t owner;  // for the one who asks
    uint8_t file;
    void (*callback)(LbmRequest* request, LbmStatus status, LbmVersion* version);
};
using LbmBufferCallback = void (*)(LbmStatus status, LbmBlockBuffer* buffer, uintptr_t context);
using LbmCommitCallback = void (*)(uintptr_t context);

void lbm_Start(void (*ready)());  // in the DATABASE task
void lbm_EnableErase();           // once the radio has started: blocks are erased in advance
void lbm_Sync(void (*done)());    // when all that is committed now is on flash
uint32_t lbm_BlockCount(uint8_t file);

// For erased secrets: whatever no version shows any more is overwritten on flash, in the
// background.
void lbm_OverwriteOld();

// Reading. The newest version, to be released; null before the store is ready.
LbmVersion* lbm_OpenLogicalFile(uint8_t file);
void lbm_AddRef(LbmVersion* version);  // with the scheduler locked
void blockCache_Release(LbmVersion** version);
uint8_t lbm_LogicalFileNumber(const LbmVersion* version);
uint32_t lbm_HandleVersion(const LbmVersion* version);  // another number for each other content
void lbm_Read(const LbmVersion* version, uint32_t block, uint32_t offset, uint32_t length,
              void* destination);
bool lbm_BlockHasData(const LbmVersion* version, uint32_t block);  // false: nothing but 0xFF bytes

// Writing. A file has one writable version at a time; the others who ask wait for their turn.
void lbm_QueueRequest(LbmRequest* request);
bool lbm_IsWriting(uint8_t file);  // somebody has a writable version, or has asked for one
void lbm_ClearBlock(LbmVersion* version, uint32_t block);  // it reads as 0xFF bytes
void lbm_ClearAllBlocks(LbmVersion* version);

// Lends a block with its present content: one request at a time, 16 buffers for everybody. While
// the store is full, the answer waits for the commits under way. LBM_NO_ROOM says that they didn't
// help: only an old version that is released, or an edit that is given up, can free more.
void lbm_WriteBlocks(LbmVersion* version, uint32_t block, LbmBufferCallback callback,
                     uintptr_t context);
uint8_t* lbm_BufferData(LbmBlockBuffer* buffer);  // to be changed
void lbm_WriteBytes(LbmBlockBuffer* buffer, uint32_t offset, uint32_t length, const void* data);
uint32_t lbm_WriterBlock(const LbmBlockBuffer* buffer);
void lbm_ReleaseWriter(LbmBlockBuffer** buffer);

// Both need every buffer back. After a commit the writer still has to release the version.
void lbm_Commit(LbmVersion* version, LbmCommitCallback callback, uintptr_t context);
void lbm_CommitAndRequest(LbmVersion* version, LbmCommitCallback callback, uintptr_t context,
                          LbmRequest* request);
void lbm_AbandonWrite(LbmVersion** version);  // releases it as well

// --- Between the modules of the store

void lbm_Wake();  // something has changed: looks for what can go on
struct LbmSlotHeader;
bool lbm_IsShown(const LbmSlotHeader& header, uint16_t slot);  // by any version
bool lbm_IsUsed(const LbmSlotHeader& header, uint16_t slot);   // likewise, or it has to go first
bool lbm_SlotMoved(const LbmSlotHeader& header, uint16_t from, uint16_t to);  // false: not needed
