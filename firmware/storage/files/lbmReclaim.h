// Garbage collection and wear levelling: says where the next block of a file is written, empties
// erase blocks that hold little, and wears all of them evenly. Belongs to the DATABASE task, but
// for the pins and the readers.
#pragma once
#include "storage/files/lbmFlash.h"

void lbmReclaim_Mount(LbmSlot* const (&maps)[LBM_FILE_COUNT]);

// False: not yet. A flash operation has begun that leads there, or an old version must be released.
bool lbm_SelectWriteBlock();
LbmSlot lbm_AllocateSlot();  // after lbm_SelectWriteBlock
void lbm_DiscardSlot(LbmSlot slot);
int32_t lbm_Room();  // for how many more slots there is room, whoever reads old versions

void lbm_ContinueMove();
void lbm_EraseDeadBlock();

// With the scheduler locked. A pin keeps the content of a discarded slot; a reader, that of any.
void lbm_PinSlot(LbmSlot slot);
void lbm_UnpinSlot(LbmSlot slot);
void lbm_BeginRead(LbmSlot slot);
void lbm_EndRead(LbmSlot slot);
