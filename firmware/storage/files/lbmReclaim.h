// Garbage collection and wear levelling: says where the next block of a file is written, empties
// erase blocks that hold little, and wears all of them evenly. Owns what is known of the erase
// blocks. Belongs to the DATABASE task, but for lbm_FreeSlot and the readers.
#pragma once
#include "storage/files/lbmFlash.h"

void lbmReclaim_Mount(LbmSlot* const (&maps)[LBM_FILE_COUNT]);

// False: not yet. A flash operation has begun that leads there, or there is no room before somebody
// releases an old version.
bool lbm_SelectWriteBlock();
LbmSlot lbm_AllocateSlot();       // after lbm_SelectWriteBlock
void lbm_FreeSlot(LbmSlot slot);  // neither the next start nor any version needs it
int32_t lbm_Room();               // for how many more slots there is room

// Stops the radio if others are used than these.
void lbmReclaim_CheckUse(const bool (&used)[LBM_ERASE_BLOCKS << 8]);

void lbm_ContinueMove();
bool lbm_MovesBeforeAll();  // content has to leave a failing block: nothing else may be written
void lbm_EraseDeadBlock();
void lbm_OverwriteOldSlot();  // between two commits; the next one, if any is left

// With the scheduler locked. No slot of the erase block changes meanwhile.
void lbm_BeginRead(LbmSlot slot);
void lbm_EndRead(LbmSlot slot);
