// The NOR flash under the logical files, a log that is never overwritten: 48 erase blocks of 127
// slots. A slot holds one block of a file behind a header with the file, the block's number and a
// state; states change by clearing bits, so that a power cut leaves either the old or the new one.
// One operation is in flight for the whole store. When it ends, lbm_Wake is called.
#pragma once
#include <cstdint>

#include "storage/files/lbm.h"

constexpr uint8_t LBM_ERASE_BLOCKS = 48;
constexpr uint8_t LBM_SLOTS = 127;
constexpr uint16_t LBM_MOST_WEAR = 20;  // how far an erase count may lie above the least one

using LbmSlot = uint16_t;  // erase block << 8 | place in it
constexpr LbmSlot LBM_NO_SLOT = 0x8000;

enum LbmBlockState : uint8_t {
    LBM_BLOCK_READY = 0xFC,   // erased
    LBM_BLOCK_MOVING = 0xF8,  // takes the content of another one, which still counts
    LBM_BLOCK_MOVED = 0xF0,   // has taken it: now the other one doesn't count
    LBM_BLOCK_IN_USE = 0xE0,
    LBM_BLOCK_DISCARDED = 0x00,
};

enum LbmSlotState : uint8_t {
    LBM_SLOT_FREE = 0x1F,
    LBM_SLOT_NEW = 0x1C,
    LBM_SLOT_COMMITTING = 0x18,
    LBM_SLOT_COMMITTED = 0x10,
    LBM_SLOT_DISCARDED = 0x0F,  // the first bit alone tells, whatever the others say
};

struct LbmSlotHeader {
    LbmSlotState state;
    uint8_t file;
    uint16_t block;
};

struct LbmBlockInfo {  // of an erase block
    uint16_t eraseCount;
    uint8_t free;     // at its end: slots are used in order
    uint8_t used;     // slots that the next start or a version in RAM needs
    uint8_t readers;  // who read at this moment
    bool worn;        // can't be written or erased: left out
    bool failing;     // likewise, but has content that others need
};

bool lbmFlash_Busy();

// A block that takes no more writes. What it should have taken last is read as if it had.
uint8_t lbmFlash_TakeFailedBlock();  // since the last call; LBM_ERASE_BLOCKS: none
// Where another block has the same content, that one counts.
void lbmFlash_NoteFailing(uint8_t block);
void lbmFlash_Discard(uint8_t block);  // nothing in it counts any more, now or later

LbmBlockState lbmFlash_ReadBlockState(uint8_t block);
void lbmFlash_SetBlockState(uint8_t block, LbmBlockState state);
bool lbmFlash_IsErased(uint8_t block);  // all behind its header
bool lbmFlash_IsErased(const void* bytes, uint32_t length);
void lbmFlash_EraseBlock(uint8_t block,
                         uint16_t eraseCount);  // then it is LBM_BLOCK_READY, or worn

LbmSlotHeader lbmFlash_ReadSlotHeader(LbmSlot slot);
void lbmFlash_SetSlotState(LbmSlot slot, LbmSlotState state);
void lbmFlash_WriteSlot(LbmSlot slot, uint8_t file, uint32_t block, const uint8_t* data);
void lbmFlash_CopySlot(LbmSlot from, LbmSlot to, LbmSlotState state);
bool lbmFlash_IsOverwritten(LbmSlot slot);
void lbmFlash_OverwriteSlot(LbmSlot slot);  // its data with zeros
void lbmFlash_ReadSlotData(LbmSlot slot, uint32_t offset, uint32_t length, void* destination);

// Finds the slot of each block of each file, and finishes or undoes what a power cut interrupted.
void lbmFlash_Mount(LbmSlot* const (&maps)[LBM_FILE_COUNT],
                    LbmBlockInfo (&blocks)[LBM_ERASE_BLOCKS]);
