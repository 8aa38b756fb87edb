#include "storage/files/lbmReclaim.h"

#include "platform/kernel.h"
#include "platform/sysErr.h"

namespace {

constexpr uint8_t NO_BLOCK = LBM_ERASE_BLOCKS;

enum MoveStep : uint8_t {
    MOVE_NONE,
    MOVE_COPY,    // the next slot
    MOVE_COPIED,  // the copy is good: it takes the slot's place
    MOVE_FILLED,  // the whole block is copied
    MOVE_SOURCE_GONE,
};

constinit struct {
    LbmBlockInfo blocks[LBM_ERASE_BLOCKS];
    uint8_t leastErased;
    uint8_t writeBlock = NO_BLOCK;
    bool waitsForReader;
    struct {
        MoveStep step;
        bool whole;  // the source's slots are not discarded one by one, but with their block
        uint8_t from;
        uint8_t to;
        uint8_t place;
        LbmSlot copy;
    } move;
} self{};

uint16_t wearOf(uint8_t block) {
    const uint16_t wear = self.blocks[block].eraseCount - self.blocks[self.leastErased].eraseCount;
    if (wear > LBM_MOST_WEAR) sysErr_FatalStop(block, wear);
    return wear;
}

// A full block with pins can neither take slots nor be erased.
bool isStuck(const LbmBlockInfo& info) { return info.pinned && !info.free; }
bool isEmpty(const LbmBlockInfo& info) { return !info.used && !info.pinned; }

LbmSlot takeSlot(uint8_t block) {
    LbmBlockInfo& info = self.blocks[block];
    const LbmSlot slot = (block << 8) + LBM_SLOTS - info.free;
    info.free--;
    info.used++;
    return slot;
}

// Where nextLeast is none, the least erased block stays the least erased one.
void eraseBlock(uint8_t block, uint8_t nextLeast) {
    LbmBlockInfo& info = self.blocks[block];
    if (info.used) sysErr_FatalStop(block, info.used);
    {
        const SchedulerLock lock;
        self.waitsForReader = info.readers;
        if (info.pinned || info.readers) return;
    }
    if (block == self.writeBlock) self.writeBlock = NO_BLOCK;  // it isn't in use once it is ready
    if (block == self.leastErased && nextLeast != NO_BLOCK) self.leastErased = nextLeast;
    if (wearOf(block) < LBM_MOST_WEAR) info.eraseCount++;
    info.free = LBM_SLOTS;
    lbmFlash_EraseBlock(block, info.eraseCount);
}

struct Survey {
    uint8_t cheapest = NO_BLOCK;
    uint8_t secondCheapest = NO_BLOCK;
    uint8_t leastUsed = NO_BLOCK;  // of those without free slots
    uint8_t hottest = NO_BLOCK;    // of those with free slots, else of the empty ones
    uint8_t nextLeast = NO_BLOCK;
    uint8_t emptyBlocks = 0;
    bool stuck = false;
};

Survey surveyBlocks() {
    Survey survey;
    uint32_t lowestCost = ~0u;
    uint32_t secondCost = ~0u;
    uint8_t hottestEmpty = NO_BLOCK;
    auto hotter = [](uint8_t block, uint8_t than) {
        return than == NO_BLOCK || wearOf(block) > wearOf(than);
    };
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        const LbmBlockInfo& info = self.blocks[block];
        const uint16_t wear = wearOf(block);
        if (!wear && block != self.leastErased) survey.nextLeast = block;
        if (isStuck(info)) {
            survey.stuck = true;
            continue;
        }
        const uint32_t cost = 7 * wear + (info.free ? 0 : info.used + 7);
        if (cost < lowestCost) {
            survey.secondCheapest = survey.cheapest;
            secondCost = lowestCost;
            survey.cheapest = block;
            lowestCost = cost;
        } else if (cost < secondCost) {
            survey.secondCheapest = block;
            secondCost = cost;
        }
        if (isEmpty(info)) survey.emptyBlocks++;
        if (info.free) {
            if (hotter(block, survey.hottest)) survey.hottest = block;
            continue;
        }
        if (!info.used && hotter(block, hottestEmpty)) hottestEmpty = block;
        if (survey.leastUsed == NO_BLOCK || info.used < self.blocks[survey.leastUsed].used) {
            survey.leastUsed = block;
        }
    }
    if (survey.hottest == NO_BLOCK) survey.hottest = hottestEmpty;
    return survey;
}

// False: the block is being erased first.
bool isReady(uint8_t block, uint8_t nextLeast) {
    if (self.blocks[block].free < LBM_SLOTS || lbmFlash_IsErased(block)) return true;
    eraseBlock(block, nextLeast);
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

// Makes room in the hottest block, where content stays that changes seldom.
void moveAway(uint8_t block, const Survey& survey) {
    const uint8_t to = survey.hottest;
    const LbmBlockInfo& info = self.blocks[to];
    if (!info.free) return eraseBlock(to, survey.nextLeast);
    if (!isEmpty(info) || survey.emptyBlocks != 1) {
        if (isReady(to, survey.nextLeast)) startMove(block, to, false);
        return;
    }
    // The last empty block takes a whole one, which is the next empty one.
    if (lbmFlash_ReadBlockState(to) != LBM_BLOCK_READY) return eraseBlock(to, survey.nextLeast);
    if (!isReady(to, survey.nextLeast)) return;
    const bool coldest = wearOf(to) == LBM_MOST_WEAR && !self.blocks[self.leastErased].pinned;
    const uint8_t from = coldest ? self.leastErased : survey.leastUsed;
    if (from == to || from == NO_BLOCK) sysErr_FatalStop(from, to);
    startMove(from, to, true);
}

}  // namespace

void lbmReclaim_Mount(LbmSlot* const (&maps)[LBM_FILE_COUNT]) {
    self.leastErased = lbmFlash_Mount(maps, self.blocks);
}

bool lbm_SelectWriteBlock() {
    if (self.writeBlock != NO_BLOCK && self.blocks[self.writeBlock].free) return true;
    const Survey survey = surveyBlocks();
    uint8_t block = survey.cheapest;
    if (block != NO_BLOCK && survey.emptyBlocks == 1 && isEmpty(self.blocks[block])) {
        block = survey.secondCheapest;  // a move always needs a place to go
    }
    if (block == NO_BLOCK || survey.hottest == NO_BLOCK) {
        if (!survey.stuck) sysErr_FatalStop(survey.emptyBlocks, survey.cheapest);
        return false;
    }
    const LbmBlockInfo& info = self.blocks[block];
    if (!info.free) {
        if (info.used) {
            moveAway(block, survey);
        } else {
            eraseBlock(block, survey.nextLeast);
        }
        return false;
    }
    if (!isReady(block, survey.nextLeast)) return false;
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

void lbm_DiscardSlot(LbmSlot slot) {
    self.blocks[slot >> 8].used--;
    lbmFlash_SetSlotState(slot, LBM_SLOT_DISCARDED);
}

int32_t lbm_Room() {
    int32_t room = -LBM_SLOTS;
    for (const LbmBlockInfo& info : self.blocks) {
        room += info.pinned ? info.free : LBM_SLOTS - info.used;
    }
    return room;
}

void lbm_ContinueMove() {
    auto& move = self.move;
    LbmBlockInfo& source = self.blocks[move.from];
    const LbmSlot from = move.from << 8 | move.place;
    switch (move.step) {
        case MOVE_NONE:
            return;
        case MOVE_COPIED: {
            const LbmSlotHeader header = lbmFlash_ReadSlotHeader(from);
            lbm_SlotMoved(header.file, header.block, from, move.copy);
            move.step = MOVE_COPY;
            move.place++;
            if (!move.whole) return lbm_DiscardSlot(from);
            source.used--;
            [[fallthrough]];
        }
        case MOVE_COPY:
            for (; move.place < LBM_SLOTS && self.blocks[move.to].free; move.place++) {
                const LbmSlot slot = move.from << 8 | move.place;
                const LbmSlotHeader header = lbmFlash_ReadSlotHeader(slot);
                if (header.state == LBM_SLOT_COMMITTING) sysErr_FatalStop(slot);
                if (header.state == LBM_SLOT_DISCARDED) continue;
                if (header.state == LBM_SLOT_FREE) continue;
                move.copy = takeSlot(move.to);
                move.step = MOVE_COPIED;
                return lbmFlash_CopySlot(slot, move.copy);
            }
            if (!move.whole) {
                move.step = MOVE_NONE;
                return;
            }
            if (source.used) sysErr_FatalStop(move.from, source.used);
            move.step = MOVE_FILLED;
            return lbmFlash_SetBlockState(move.to, LBM_BLOCK_MOVED);
        case MOVE_FILLED:
            source.free = 0;
            move.step = MOVE_SOURCE_GONE;
            return lbmFlash_SetBlockState(move.from, LBM_BLOCK_DISCARDED);
        case MOVE_SOURCE_GONE:
            move.step = MOVE_NONE;
            return lbmFlash_SetBlockState(move.to, LBM_BLOCK_IN_USE);
    }
}

void lbm_EraseDeadBlock() {
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        const LbmBlockInfo& info = self.blocks[block];
        if (info.free || info.used || info.pinned || info.readers) continue;
        if (block == self.leastErased || wearOf(block) == LBM_MOST_WEAR) continue;
        return eraseBlock(block, NO_BLOCK);
    }
}

void lbm_PinSlot(LbmSlot slot) {
    if (self.blocks[slot >> 8].pinned++ >= LBM_SLOTS) sysErr_FatalStop(slot);
}

void lbm_UnpinSlot(LbmSlot slot) {
    LbmBlockInfo& info = self.blocks[slot >> 8];
    if (!info.pinned) sysErr_FatalStop(slot);
    if (!--info.pinned) lbm_Wake();
}

void lbm_BeginRead(LbmSlot slot) { self.blocks[slot >> 8].readers++; }

void lbm_EndRead(LbmSlot slot) {
    if (--self.blocks[slot >> 8].readers || !self.waitsForReader) return;
    self.waitsForReader = false;
    lbm_Wake();
}
