#include "storage/files/lbmReclaim.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/kernel.h"
#include "platform/sysErr.h"

// The rules that the functions below rely on and keep:
// - A slot is used as long as the next start or any version in RAM needs its content, whatever its
//   state on flash says. Every used slot can be moved, so none holds its erase block back.
// - One erase block stays empty and erased: a move needs a place to go. What a move frees is erased
//   before anything else is written, and so many free slots are kept that another block fits into
//   them if that fails. lbm_Room leaves out the empty block and one that may wear out.
// - Without room nothing is moved, for nothing would be won. The store waits until an old version
//   is released.
// - The write block is in use on flash. Once it is erased, there is none.
// - A block that doesn't take a write is left out, and its content moves before anything else is
//   written: what is on flash there can't follow any change.

namespace {

constexpr uint8_t NO_BLOCK = LBM_ERASE_BLOCKS;
constexpr int LEFT_OUT = 260;  // of the error log: a worn block
constexpr int AMPLE_ROOM = 8 * LBM_SLOTS;
constexpr int TORN_COPIES = 16;  // each power cut in a move costs one of the free slots it needs

enum MoveStep : uint8_t {
    MOVE_NONE,
    MOVE_COPY,    // the next slot
    MOVE_COPIED,  // the copy is good: it takes the slot's place
    MOVE_FILLED,  // the whole block is copied
    MOVE_SOURCE_GONE,
};

constinit struct {
    LbmBlockInfo blocks[LBM_ERASE_BLOCKS];
    uint8_t writeBlock = NO_BLOCK;
    uint8_t erased = NO_BLOCK;  // the last one, until it is known how that ended
    bool waitsForReader;
    bool isNewRun;           // no commit has begun, since failing blocks of the last run come first
    struct {                 // of each erase block, for old content that has to go
        uint8_t unsearched;  // slots at its end
        bool isShown;        // by an old version: searched again when that frees it
    } old[LBM_ERASE_BLOCKS];
    struct {
        MoveStep step;
        bool whole;  // the source's slots are not discarded one by one, but with their block
        uint8_t from;
        uint8_t to;
        uint8_t place;
        LbmSlot copy;
        uint8_t origins[LBM_SLOTS];  // places of the slots that a whole move has copied
    } move;
} self{};

bool isEmpty(const LbmBlockInfo& info) { return !info.used; }

bool someAreWorn() {
    return std::any_of(std::begin(self.blocks), std::end(self.blocks),
                       [](const LbmBlockInfo& info) { return info.worn; });
}

uint16_t leastEraseCount() {
    const LbmBlockInfo* least = nullptr;
    for (const LbmBlockInfo& info : self.blocks) {
        if (info.worn) continue;
        if (!least || static_cast<int16_t>(info.eraseCount - least->eraseCount) < 0) least = &info;
    }
    if (!least) sysErr_FatalStop();
    return least->eraseCount;
}

LbmSlot takeSlot(uint8_t block) {
    const SchedulerLock lock;
    LbmBlockInfo& info = self.blocks[block];
    const LbmSlot slot = (block << 8) + LBM_SLOTS - info.free;
    info.free--;
    info.used++;
    return slot;
}

void eraseBlock(uint8_t block) {
    LbmBlockInfo& info = self.blocks[block];
    if (info.used) sysErr_FatalStop(block, info.used);
    {
        const SchedulerLock lock;
        if (info.readers) self.waitsForReader = true;
        if (info.readers) return;
    }
    const uint16_t wear = info.eraseCount - leastEraseCount();
    if (wear > LBM_MOST_WEAR) sysErr_FatalStop(block, wear);
    if (wear < LBM_MOST_WEAR) info.eraseCount++;
    info.free = 0;
    if (block == self.writeBlock) self.writeBlock = NO_BLOCK;
    self.erased = block;
    lbmFlash_EraseBlock(block, info.eraseCount);
}

// What the flash says decides. A worn block is tried again at the next start.
void endErase() {
    if (self.erased == NO_BLOCK) return;
    const uint8_t block = std::exchange(self.erased, NO_BLOCK);
    LbmBlockInfo& info = self.blocks[block];
    if (lbmFlash_ReadBlockState(block) == LBM_BLOCK_READY) {
        info.free = LBM_SLOTS;
    } else {
        info.worn = true;
        sysErr_Record(LEFT_OUT, block, info.eraseCount);
    }
}

struct Survey {
    uint8_t cheapest = NO_BLOCK;
    uint8_t leastUsed = NO_BLOCK;  // of those without free slots
    uint8_t coldest = NO_BLOCK;    // the least erased one with content
    uint8_t hottest = NO_BLOCK;    // of those with free slots, else of the empty ones
    uint16_t hottestWear = 0;
    uint8_t coolest = NO_BLOCK;  // the least erased one that is in use and has free slots
    uint8_t empty = NO_BLOCK;
    uint8_t emptyBlocks = 0;
    uint16_t freeSlots = 0;  // of blocks in use
    uint8_t fewestUsed = LBM_SLOTS;
    uint8_t nextFewestUsed = LBM_SLOTS;
};

Survey surveyBlocks() {
    Survey survey;
    uint32_t lowestCost = ~0u;
    uint16_t coolestWear = ~0;
    bool hottestIsFree = false;
    const uint16_t least = leastEraseCount();
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        const LbmBlockInfo& info = self.blocks[block];
        if (info.worn) continue;
        const uint16_t wear = info.eraseCount - least;
        const uint32_t cost = 7 * wear + (info.free ? 0 : info.used + 7);
        if (cost < lowestCost) {
            survey.cheapest = block;
            lowestCost = cost;
        }
        if (info.used && info.free) {
            survey.freeSlots += info.free;
            if (wear < coolestWear) {
                survey.coolest = block;
                coolestWear = wear;
            }
        }
        if (isEmpty(info)) {
            survey.emptyBlocks++;
            survey.empty = block;
        }
        if (!wear && info.used) survey.coldest = block;
        if (!info.free && info.used && info.used < survey.nextFewestUsed) {
            survey.nextFewestUsed = info.used;
            if (info.used < survey.fewestUsed || survey.leastUsed == NO_BLOCK) {
                std::swap(survey.fewestUsed, survey.nextFewestUsed);
                survey.leastUsed = block;
            }
        }
        if (!info.free && (info.used || hottestIsFree)) continue;
        if (survey.hottest == NO_BLOCK || (info.free && !hottestIsFree) ||
            wear > survey.hottestWear) {
            survey.hottest = block;
            survey.hottestWear = wear;
            hottestIsFree = info.free;
        }
    }
    return survey;
}

// False: the block is being erased first.
bool isReady(uint8_t block) {
    if (self.blocks[block].free < LBM_SLOTS || lbmFlash_IsErased(block)) return true;
    eraseBlock(block);
    return false;
}

void startMove(uint8_t from, uint8_t to, bool whole) {
    self.move = {.step = MOVE_COPY, .whole = whole, .from = from, .to = to};
    self.writeBlock = NO_BLOCK;
    if (self.blocks[to].free == LBM_SLOTS) {
        lbmFlash_SetBlockState(to, whole ? LBM_BLOCK_MOVING : LBM_BLOCK_IN_USE);
    } else {
        lbm_ContinueMove();
    }
}

// The source of a whole move still has all that was copied.
void takeMoveBack() {
    const SchedulerLock lock;
    const auto& move = self.move;
    const LbmSlot end = (move.to << 8) + LBM_SLOTS - self.blocks[move.to].free;
    for (LbmSlot copy = move.to << 8; copy < end; copy++) {
        const LbmSlot origin = move.from << 8 | move.origins[copy & 0xFF];
        if (!lbm_SlotMoved(lbmFlash_ReadSlotHeader(origin), copy, origin)) continue;
        self.blocks[move.from].used++;
        lbm_FreeSlot(copy);
    }
}

void endProgram() {
    const uint8_t block = lbmFlash_TakeFailedBlock();
    if (block == NO_BLOCK) return;
    LbmBlockInfo& info = self.blocks[block];
    auto& move = self.move;
    sysErr_Record(LEFT_OUT, block, info.eraseCount);
    info.worn = true;
    if (block == self.writeBlock) self.writeBlock = NO_BLOCK;
    if (move.step == MOVE_COPIED) lbm_FreeSlot(move.copy);
    if (move.step != MOVE_NONE && move.whole && block == move.to) takeMoveBack();
    if (move.step != MOVE_SOURCE_GONE) move.step = MOVE_NONE;
    info.failing = info.used;
    if (info.failing) {
        lbmFlash_NoteFailing(block);
    } else {
        lbmFlash_Discard(block);
    }
}

void endSaving() {
    const auto& move = self.move;
    if (move.place == LBM_SLOTS) {
        lbmFlash_Discard(move.from);
        self.blocks[move.from].failing = false;
        self.isNewRun = self.isNewRun && lbm_MovesBeforeAll();
    }
    lbm_Wake();
}

void emptyFailingBlock() {
    const auto* info = std::find_if(std::begin(self.blocks), std::end(self.blocks),
                                    [](const LbmBlockInfo& it) { return it.failing; });
    if (info == std::end(self.blocks)) return;
    const auto block = static_cast<uint8_t>(info - self.blocks);
    const Survey survey = surveyBlocks();
    const uint8_t to = survey.coolest == NO_BLOCK ? survey.empty : survey.coolest;
    // The next start has no old versions, and more room.
    if (to == NO_BLOCK) sysErr_FatalStop(block, info->used);
    if (!self.blocks[to].free) return eraseBlock(to);
    if (isReady(to)) startMove(block, to, false);
}

// Makes room in the hottest block, where content stays that changes seldom.
void moveAway(uint8_t block, const Survey& survey) {
    const uint8_t to = survey.hottest;
    if (!self.blocks[to].free) return eraseBlock(to);
    if (isReady(to)) startMove(block, to, false);
}

// The last empty block takes a whole one, which is the next empty one.
void moveWhole(const Survey& survey) {
    const uint8_t to = survey.empty;
    if (lbmFlash_ReadBlockState(to) != LBM_BLOCK_READY) return eraseBlock(to);
    if (!isReady(to)) return;
    const uint16_t wear = self.blocks[to].eraseCount - leastEraseCount();
    const bool coldest = wear == LBM_MOST_WEAR && survey.coldest != NO_BLOCK;
    startMove(coldest ? survey.coldest : survey.leastUsed, to, true);
}

// False: its old content is being overwritten, or somebody reads in the erase block.
bool searchNextSlot(uint8_t block) {
    const LbmBlockInfo& info = self.blocks[block];
    const SchedulerLock lock;
    auto& old = self.old[block];
    if (info.worn || old.unsearched <= info.free) {
        old.unsearched = 0;
        return true;
    }
    const LbmSlot slot = (block << 8) + LBM_SLOTS - old.unsearched;
    const LbmSlotHeader header = lbmFlash_ReadSlotHeader(slot);
    // In a block that was moved as a whole, the slots look as if they were needed.
    const bool isOld =
        header.state == LBM_SLOT_DISCARDED || (!info.used && header.state != LBM_SLOT_FREE);
    const bool isShown = isOld && lbm_IsShown(header, slot);
    const bool stays = !isOld || isShown || lbmFlash_IsOverwritten(slot);
    if (!stays && info.readers) {
        self.waitsForReader = true;
        return false;
    }
    old.isShown |= isShown;
    old.unsearched--;
    if (!stays) lbmFlash_OverwriteSlot(slot);
    return stays;
}

}  // namespace

void lbmReclaim_Mount(LbmSlot* const (&maps)[LBM_FILE_COUNT]) {
    lbmFlash_Mount(maps, self.blocks);
    self.isNewRun = lbm_MovesBeforeAll();
}

bool lbm_SelectWriteBlock() {
    const bool chosen = self.writeBlock != NO_BLOCK && self.blocks[self.writeBlock].free;
    if (lbm_Room() <= 0) return chosen;
    const Survey survey = surveyBlocks();
    uint8_t block = survey.cheapest;
    if (survey.emptyBlocks == 1) {
        // If the next one that is emptied turns out to be worn, the one after it has to fit in.
        const int needed = survey.fewestUsed + survey.nextFewestUsed - LBM_SLOTS + TORN_COPIES;
        if (!self.blocks[survey.empty].free) {
            eraseBlock(survey.empty);
            return false;
        }
        // And all that a block holds when it stops taking writes, where a few moves free as much.
        const bool isAmple = lbm_Room() > AMPLE_ROOM && survey.fewestUsed < LBM_SLOTS - TORN_COPIES;
        const int spare = std::max(needed, 0) + (isAmple ? LBM_SLOTS : 0);
        if (survey.freeSlots <= spare && survey.leastUsed != NO_BLOCK) {
            moveWhole(survey);
            return false;
        }
        block = survey.coolest;
    } else if (!survey.emptyBlocks) {
        // A worn block was the last empty one. Another one is emptied, slot by slot.
        if (survey.leastUsed != NO_BLOCK && survey.fewestUsed <= survey.freeSlots) {
            startMove(survey.leastUsed, survey.coolest, false);
            return false;
        }
        block = survey.coolest;
    }
    if (chosen) return true;
    if (block == NO_BLOCK) return false;
    const LbmBlockInfo& info = self.blocks[block];
    if (!info.free) {
        if (info.used) {
            moveAway(block, survey);
        } else {
            eraseBlock(block);
        }
        return false;
    }
    if (!isReady(block)) return false;
    self.writeBlock = block;
    if (info.free < LBM_SLOTS) return true;
    lbmFlash_SetBlockState(block, LBM_BLOCK_IN_USE);
    return false;
}

LbmSlot lbm_AllocateSlot() {
    if (self.writeBlock == NO_BLOCK || !self.blocks[self.writeBlock].free) {
        sysErr_FatalStop(self.writeBlock);
    }
    return takeSlot(self.writeBlock);
}

void lbm_FreeSlot(LbmSlot slot) {
    const SchedulerLock lock;
    if (!self.blocks[slot >> 8].used--) sysErr_FatalStop(slot);
    auto& old = self.old[slot >> 8];
    if (old.isShown) old = {.unsearched = LBM_SLOTS};
}

int32_t lbm_Room() {
    int32_t room = -LBM_SLOTS * (someAreWorn() ? 1 : 2);
    for (const LbmBlockInfo& info : self.blocks) {
        if (!info.worn) room += LBM_SLOTS - info.used;
    }
    return room;
}

[[gnu::no_sanitize("address", "undefined"), gnu::optimize("O3")]] void lbmReclaim_CheckUse(
    const bool (&used)[LBM_ERASE_BLOCKS << 8]) {
    for (uint32_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        const bool* slots = used + (block << 8);
        uint8_t count = self.move.step == MOVE_COPIED && self.move.to == block;
        for (uint8_t i = 0; i < LBM_SLOTS; i++) count += slots[i];
        if (count != self.blocks[block].used) {
            sysErr_FatalStop(block, self.blocks[block].used);
        }
    }
}

bool lbm_MovesBeforeAll() {
    return std::any_of(std::begin(self.blocks), std::end(self.blocks),
                       [](const LbmBlockInfo& info) { return info.failing; });
}

void lbm_ContinueMove() {
    endErase();
    endProgram();
    auto& move = self.move;
    switch (move.step) {
        case MOVE_NONE:
            return emptyFailingBlock();
        case MOVE_COPIED: {
            const LbmSlot from = move.from << 8 | move.place;
            const LbmSlotHeader header = lbmFlash_ReadSlotHeader(from);
            const bool discarded = header.state == LBM_SLOT_DISCARDED;
            {
                const SchedulerLock lock;
                const bool needed = lbm_SlotMoved(header, from, move.copy);
                if (!needed && !discarded) sysErr_FatalStop(from, move.copy);
                // Else the last reader has released it while it was copied.
                lbm_FreeSlot(needed ? from : move.copy);
                if (self.old[move.from].unsearched) self.old[move.to].unsearched = LBM_SLOTS;
            }
            move.step = MOVE_COPY;
            move.place++;
            if (!move.whole && !discarded) return lbmFlash_SetSlotState(from, LBM_SLOT_DISCARDED);
            [[fallthrough]];
        }
        case MOVE_COPY: {
            const LbmBlockInfo& source = self.blocks[move.from];
            for (; move.place < LBM_SLOTS && self.blocks[move.to].free; move.place++) {
                const LbmSlot slot = move.from << 8 | move.place;
                const LbmSlotHeader header = lbmFlash_ReadSlotHeader(slot);
                if (header.state == LBM_SLOT_FREE) continue;
                if (header.state == LBM_SLOT_DISCARDED && !lbm_IsShown(header, slot)) continue;
                if (source.failing && !lbm_IsUsed(header, slot)) continue;
                move.copy = takeSlot(move.to);
                move.origins[move.copy & 0xFF] = move.place;
                move.step = MOVE_COPIED;
                return lbmFlash_CopySlot(slot, move.copy,
                                         self.isNewRun ? LBM_SLOT_COMMITTED : header.state);
            }
            if (!move.whole) {
                move.step = MOVE_NONE;
                if (source.failing) endSaving();
                return;
            }
            if (self.blocks[move.from].used) sysErr_FatalStop(move.from);
            move.step = MOVE_FILLED;
            return lbmFlash_SetBlockState(move.to, LBM_BLOCK_MOVED);
        }
        case MOVE_FILLED:
            self.blocks[move.from].free = 0;
            move.step = MOVE_SOURCE_GONE;
            return lbmFlash_SetBlockState(move.from, LBM_BLOCK_DISCARDED);
        case MOVE_SOURCE_GONE:
            move.step = MOVE_NONE;
            return lbmFlash_SetBlockState(move.to, LBM_BLOCK_IN_USE);
    }
}

void lbm_EraseDeadBlock() {
    const uint16_t least = leastEraseCount();
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        const LbmBlockInfo& info = self.blocks[block];
        if (info.worn || info.free || info.used || info.readers) continue;
        if (static_cast<uint16_t>(info.eraseCount - least) == LBM_MOST_WEAR) continue;
        return eraseBlock(block);
    }
}

void lbm_OverwriteOld() {
    const SchedulerLock lock;
    for (auto& old : self.old) old = {.unsearched = LBM_SLOTS};
    lbm_Wake();
}

void lbm_OverwriteOldSlot() {
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        while (self.old[block].unsearched) {
            if (!searchNextSlot(block)) return;
        }
    }
}

void lbm_BeginRead(LbmSlot slot) { self.blocks[slot >> 8].readers++; }

void lbm_EndRead(LbmSlot slot) {
    if (--self.blocks[slot >> 8].readers || !self.waitsForReader) return;
    self.waitsForReader = false;
    lbm_Wake();
}
