#include "storage/files/lbmFlash.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/kernel.h"
#include "platform/osBoot.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

struct SlotImage {
    Be32LowFirst header;
    uint8_t data[LBM_BLOCK_SIZE];
};
static_assert(sizeof(SlotImage) == 516);

// A state begins with its lowest bit cleared before all else is written and ends with the next one
// cleared after all else: a block or slot that was cut short has no valid state.
constexpr uint32_t FIRST_MARKER = 8;
constexpr uint32_t LAST_MARKER = 9;

constexpr uint32_t BLOCK_HEADER = 0x4F00;  // format 4
constexpr uint32_t BLOCK_HEADER_MASK = 0xFF00;
constexpr uint32_t SLOT_HEADER = 0xC0000FE0;  // the bits that every slot has, free ones as well

// What the next start has to know of a block. It lies in a partition of its own, a word for each,
// where each step clears one bit.
enum BlockTrust : uint16_t {
    TRUSTED = 0xFFFF,
    FAILING = 0xFFFE,   // takes no more writes
    GIVEN_UP = 0xFFFD,  // and nothing in it counts
};

constinit struct {
    bool busy;
    LbmSlot written = LBM_NO_SLOT;  // is read from the image until it is on flash
    SlotImage image;
    LbmSlot changed = LBM_NO_SLOT;  // its state
    Be32LowFirst header;
    uint8_t failed = LBM_ERASE_BLOCKS;
    struct {
        LbmSlot slot = LBM_NO_SLOT;
        SlotImage image;
    } lost;  // what a failing block hasn't taken
    BlockTrust trust[LBM_ERASE_BLOCKS];
    FlashProgramRequest program;
    FlashEraseRequest erase;
    uint16_t eraseCount;
} self{};

constexpr uint32_t offsetOf(LbmSlot slot) {
    return sizeof(Be32LowFirst) + (slot & 0xFF) * sizeof(SlotImage);
}

uint32_t readHeader(uint8_t block, uint32_t offset) {
    Be32LowFirst header;
    flash_ReadOrDie(FLASH_FILES, block, offset, sizeof header, &header);
    return header;
}

uint32_t readHeader(LbmSlot slot) {
    if (slot == self.lost.slot) return self.lost.image.header;
    return readHeader(slot >> 8, offsetOf(slot));
}

uint32_t makeHeader(uint8_t file, uint32_t block) {
    return SLOT_HEADER | LBM_SLOT_NEW | block << 16 | uint32_t{file} << 12;
}

LbmSlotHeader decode(uint32_t header) {
    const LbmSlotHeader slot{static_cast<LbmSlotState>(header & 0x1F),
                             static_cast<uint8_t>(header >> 12 & 0xF),
                             static_cast<uint16_t>(header >> 16 & 0x3FFF)};
    switch (slot.state) {
        case LBM_SLOT_FREE:
            return slot;
        case LBM_SLOT_NEW:
        case LBM_SLOT_COMMITTING:
        case LBM_SLOT_COMMITTED:
            if (slot.file < LBM_FILE_COUNT && slot.block < lbm_BlockCount(slot.file)) return slot;
            break;
        case LBM_SLOT_DISCARDED:
            break;
    }
    return {LBM_SLOT_DISCARDED, slot.file, slot.block};
}

// One bit at a time, for a program that is cut short may clear any of its bits.
uint32_t withState(uint32_t header, LbmSlotState state) {
    const uint32_t changed = header & (~0x1Fu | state);
    if (state != LBM_SLOT_DISCARDED && (changed & 0x1F) != state) sysErr_FatalStop(header, state);
    return changed;
}

LbmBlockState decodeBlock(uint32_t header) {
    if ((header & BLOCK_HEADER_MASK) != BLOCK_HEADER) return LBM_BLOCK_DISCARDED;
    const auto state = static_cast<LbmBlockState>(header);
    switch (state) {
        case LBM_BLOCK_READY:
        case LBM_BLOCK_MOVED:
        case LBM_BLOCK_IN_USE:
            return state;
        case LBM_BLOCK_MOVING:
        case LBM_BLOCK_DISCARDED:
            break;
    }
    return LBM_BLOCK_DISCARDED;
}

// --- At once, for the mount and before an erase

void noteTrust(uint8_t block, BlockTrust trust) {
    if (self.trust[block] <= trust) return;
    self.trust[block] = trust;
    const Be16 word = trust;
    if (!flash_Program(FLASH_BAD_BLOCKS, 0, block * sizeof word, sizeof word, &word)) {
        sysErr_FatalStop(block, trust);
    }
}

void readTrust() {
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        Be16 word;
        flash_ReadOrDie(FLASH_BAD_BLOCKS, 0, block * sizeof word, sizeof word, &word);
        self.trust[block] = TRUSTED;
        if (word == FAILING) self.trust[block] = FAILING;
        if (word == GIVEN_UP || word == (GIVEN_UP & FAILING)) self.trust[block] = GIVEN_UP;
    }
}

// What a failing block doesn't take is known to the mount, and true again at the next one.
void programHeaderNow(uint8_t block, uint32_t offset, Be32LowFirst header) {
    if (self.trust[block] != TRUSTED) return;
    if (!flash_Program(FLASH_FILES, block, offset, sizeof header, &header)) {
        noteTrust(block, FAILING);
    }
}

void setStateNow(LbmSlot slot, LbmSlotState state) {
    programHeaderNow(slot >> 8, offsetOf(slot), withState(readHeader(slot), state));
}

// An erase that was cut short can leave a header that looks valid, but hardly two.
LbmBlockState readValidState(uint8_t block) {
    const bool valid = (readHeader(LbmSlot(block << 8)) & SLOT_HEADER) == SLOT_HEADER;
    return valid ? decodeBlock(readHeader(block, 0)) : LBM_BLOCK_DISCARDED;
}

// The highest state bit first: a torn LBM_BLOCK_MOVING would read as LBM_BLOCK_MOVED.
void discardBlock(uint8_t block) {
    if (self.trust[block] != TRUSTED) return noteTrust(block, GIVEN_UP);
    constexpr Be32LowFirst zeros[2] = {0, 0};  // of the block and of its first slot
    const uint32_t header = readHeader(block, 0);
    if (header == 0 && readHeader(block, sizeof header) == 0) return;
    const Be32LowFirst torn = header & ~0x80u;
    if (flash_Program(FLASH_FILES, block, 0, sizeof torn, &torn) &&
        flash_Program(FLASH_FILES, block, 0, sizeof zeros, zeros)) {
        return;
    }
    // A worn block may keep its bits, as long as nobody takes them for content.
    if (readValidState(block) != LBM_BLOCK_DISCARDED) noteTrust(block, GIVEN_UP);
}

// --- One after the other, for a store at work

void endProgram() {
    self.busy = false;
    self.written = self.changed = LBM_NO_SLOT;
    lbm_Wake();
}

void keepLost(LbmSlot slot) {
    SlotImage& image = self.lost.image;
    if (slot == self.written) {
        image = self.image;
    } else {
        lbmFlash_ReadSlotData(slot, 0, sizeof image.data, image.data);
        image.header = self.header;
    }
    self.lost.slot = slot;
}

void queueProgram(uint8_t block, uint32_t offset, const void* source, uint32_t length,
                  uint32_t lastMarker) {
    if (self.trust[block] != TRUSTED) return endProgram();
    self.busy = true;
    self.program = {
        .partition = FLASH_FILES,
        .block = block,
        .offset = offset,
        .length = length,
        .firstMarker = lastMarker ? FIRST_MARKER : 0,
        .lastMarker = lastMarker,
        .source = source,
        .done = [](FlashProgramRequest*) { endProgram(); },
        .failed =
            [](FlashProgramRequest* request) {
                self.failed = static_cast<uint8_t>(request->block);
                if (self.written != LBM_NO_SLOT) keepLost(self.written);
                if (self.changed != LBM_NO_SLOT) keepLost(self.changed);
                endProgram();
            },
    };
    flash_QueueProgram(&self.program);
}

void queueHeader(uint8_t block, uint32_t offset, uint32_t header, uint32_t lastMarker) {
    self.header = header;
    queueProgram(block, offset, &self.header, sizeof self.header, lastMarker);
}

void queueImage(LbmSlot slot) {
    queueProgram(slot >> 8, offsetOf(slot), &self.image, sizeof self.image, LAST_MARKER);
}

// --- Mount

constexpr uint8_t NO_BLOCK = LBM_ERASE_BLOCKS;

struct Mount {
    LbmSlot* const* maps;
    LbmBlockInfo* blocks;
    LbmBlockState states[LBM_ERASE_BLOCKS] = {};
    bool overheated = false;
    uint8_t moved = NO_BLOCK;  // has the content of the source, which may still be there
    uint8_t source = NO_BLOCK;
    LbmSlot duplicate = LBM_NO_SLOT;  // of a slot that was moved
    bool unfinished = false;          // a commit was under way
    LbmSlot lastNew[LBM_FILE_COUNT];  // a file that has one goes back to its old content
};

void readEraseCounts(Mount& mount) {
    constexpr uint16_t firstCount = 0xFFF8;
    uint16_t least = firstCount;
    uint16_t most = firstCount;
    bool found = false;
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        if (mount.states[block] == LBM_BLOCK_DISCARDED) continue;
        const uint16_t count = readHeader(block, 0) >> 16;
        mount.blocks[block].eraseCount = count;
        if (!found) {
            found = true;
            least = most = count;
            continue;
        }
        const uint16_t lowest = most - LBM_MOST_WEAR;
        const uint16_t highest = least + LBM_MOST_WEAR;
        const uint16_t aboveLowest = count - lowest;
        if (aboveLowest > static_cast<uint16_t>(highest - lowest)) {
            sysErr_LogText("Recovering LBM block over heating");
            mount.overheated = true;
            for (uint8_t i = 0; i < LBM_ERASE_BLOCKS; i++) mount.blocks[i].eraseCount = 0;
            return;
        }
        if (aboveLowest > LBM_MOST_WEAR) most = count;
        if (aboveLowest < static_cast<uint16_t>(least - lowest)) least = count;
    }
    const uint16_t middle = least + static_cast<uint16_t>(most - least) / 2;
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        if (mount.states[block] == LBM_BLOCK_DISCARDED) mount.blocks[block].eraseCount = middle;
    }
}

// False, here and below: the store contradicts itself.
bool takeCommitted(Mount& mount, LbmSlot slot, LbmSlot& entry) {
    const bool isFailing = self.trust[slot >> 8] == FAILING;
    if (entry != LBM_NO_SLOT && (isFailing || self.trust[entry >> 8] == FAILING)) {
        mount.blocks[(isFailing ? slot : entry) >> 8].used--;
        if (!isFailing) entry = slot;
        return true;
    }
    if (entry != LBM_NO_SLOT && slot >> 8 == mount.moved) {
        const uint8_t source = entry >> 8;
        if (source == mount.moved) return false;
        if (mount.source != NO_BLOCK && mount.source != source) return false;
        mount.source = source;
    } else if (entry != LBM_NO_SLOT) {
        if (mount.duplicate != LBM_NO_SLOT || mount.moved != NO_BLOCK) return false;
        mount.duplicate = slot;
        return true;
    }
    entry = slot;
    return true;
}

bool scanSlots(Mount& mount, uint8_t block) {
    LbmBlockInfo& info = mount.blocks[block];
    for (LbmSlot slot = block << 8; slot < (block << 8 | LBM_SLOTS); slot++) {
        const LbmSlotHeader header = lbmFlash_ReadSlotHeader(slot);
        if (header.state == LBM_SLOT_FREE) {
            info.free++;
            continue;
        }
        if (info.free && block == mount.moved) return false;
        info.free = 0;
        if (header.state == LBM_SLOT_DISCARDED) continue;
        info.used++;
        if (header.state == LBM_SLOT_NEW) mount.lastNew[header.file] = slot;
        if (header.state != LBM_SLOT_COMMITTED) {
            mount.unfinished = true;
        } else if (!takeCommitted(mount, slot, mount.maps[header.file][header.block])) {
            return false;
        }
    }
    return true;
}

void discardNow(Mount& mount, LbmSlot slot) {
    setStateNow(slot, LBM_SLOT_DISCARDED);
    mount.blocks[slot >> 8].used--;
}

// A commit whose last slot had left the state "new" is finished, any other one is undone. The last
// new slot goes at the very end, so that another power cut decides the same way.
void endCommits(Mount& mount) {
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        if (mount.states[block] != LBM_BLOCK_IN_USE) continue;
        const LbmSlot end = (block << 8) + LBM_SLOTS - mount.blocks[block].free;
        for (LbmSlot slot = block << 8; slot < end; slot++) {
            const LbmSlotHeader header = lbmFlash_ReadSlotHeader(slot);
            if (header.state != LBM_SLOT_NEW && header.state != LBM_SLOT_COMMITTING) continue;
            if (mount.lastNew[header.file] == LBM_NO_SLOT) {
                LbmSlot& entry = mount.maps[header.file][header.block];
                if (entry != LBM_NO_SLOT) discardNow(mount, entry);
                setStateNow(slot, LBM_SLOT_COMMITTED);
                entry = slot;
            } else if (slot != mount.lastNew[header.file]) {
                discardNow(mount, slot);
            }
        }
    }
    for (const LbmSlot slot : mount.lastNew) {
        if (slot != LBM_NO_SLOT) discardNow(mount, slot);
    }
}

void endMove(Mount& mount) {
    if (mount.source != NO_BLOCK) {
        discardBlock(mount.source);
        mount.states[mount.source] = LBM_BLOCK_DISCARDED;
        mount.blocks[mount.source].used = 0;
        mount.blocks[mount.source].free = 0;
    }
    programHeaderNow(mount.moved, 0, readHeader(mount.moved, 0) & (~0xFFu | LBM_BLOCK_IN_USE));
    mount.states[mount.moved] = LBM_BLOCK_IN_USE;
}

bool mountOnce(Mount& mount) {
    std::fill(std::begin(mount.lastNew), std::end(mount.lastNew), LBM_NO_SLOT);
    for (uint8_t file = 0; file < LBM_FILE_COUNT; file++) {
        std::fill_n(mount.maps[file], lbm_BlockCount(file), LBM_NO_SLOT);
    }
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        mount.blocks[block] = {};
        const bool isGivenUp = self.trust[block] == GIVEN_UP;
        mount.states[block] = isGivenUp ? LBM_BLOCK_DISCARDED : readValidState(block);
        if (mount.states[block] == LBM_BLOCK_DISCARDED) discardBlock(block);
    }
    readEraseCounts(mount);

    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        if (mount.states[block] == LBM_BLOCK_READY) mount.blocks[block].free = LBM_SLOTS;
        if (mount.states[block] == LBM_BLOCK_IN_USE && !scanSlots(mount, block)) return false;
        if (mount.states[block] != LBM_BLOCK_MOVED) continue;
        if (mount.moved != NO_BLOCK || mount.duplicate != LBM_NO_SLOT) return false;
        mount.moved = block;
    }
    if (mount.moved != NO_BLOCK) {
        if (!scanSlots(mount, mount.moved)) return false;
        endMove(mount);
    }
    if (mount.duplicate != LBM_NO_SLOT) discardNow(mount, mount.duplicate);
    if (mount.unfinished) endCommits(mount);

    for (uint8_t block = 0; mount.overheated && block < LBM_ERASE_BLOCKS; block++) {
        programHeaderNow(block, 0, readHeader(block, 0) & 0xFFFF);
    }
    return true;
}

}  // namespace

bool lbmFlash_Busy() { return self.busy; }

uint8_t lbmFlash_TakeFailedBlock() { return std::exchange(self.failed, LBM_ERASE_BLOCKS); }

void lbmFlash_NoteFailing(uint8_t block) { noteTrust(block, FAILING); }

void lbmFlash_Discard(uint8_t block) {
    discardBlock(block);
    const SchedulerLock lock;
    if (self.lost.slot >> 8 == block) self.lost.slot = LBM_NO_SLOT;
}

LbmBlockState lbmFlash_ReadBlockState(uint8_t block) {
    return self.trust[block] == TRUSTED ? decodeBlock(readHeader(block, 0)) : LBM_BLOCK_DISCARDED;
}

void lbmFlash_SetBlockState(uint8_t block, LbmBlockState state) {
    const uint32_t header = readHeader(block, 0);
    if (state & ~header) sysErr_FatalStop(header, state);
    queueHeader(block, 0, header & (~0xFFu | state), 0);
}

bool lbmFlash_IsErased(uint8_t block) {
    SlotImage image;
    for (LbmSlot slot = block << 8; slot < (block << 8 | LBM_SLOTS); slot++) {
        flash_ReadOrDie(FLASH_FILES, block, offsetOf(slot), sizeof image, &image);
        if (!lbmFlash_IsErased(&image, sizeof image)) return false;
    }
    return true;
}

bool lbmFlash_IsErased(const void* data, uint32_t length) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    return std::all_of(bytes, bytes + length, [](uint8_t byte) { return byte == 0xFF; });
}

// The header goes first: an erase that is cut short must not bring discarded slots back.
void lbmFlash_EraseBlock(uint8_t block, uint16_t eraseCount) {
    discardBlock(block);
    if (self.trust[block] != TRUSTED) return endProgram();
    self.busy = true;
    self.eraseCount = eraseCount;
    self.erase = {
        .partition = FLASH_FILES,
        .block = block,
        .done =
            [](FlashEraseRequest* request) {
                const uint32_t count = self.eraseCount;
                queueHeader(request->block, 0, count << 16 | BLOCK_HEADER | LBM_BLOCK_READY,
                            LAST_MARKER);
            },
        .failed =
            [](FlashEraseRequest* request) {
                discardBlock(request->block);  // whatever the chip has left there
                self.busy = false;
                lbm_Wake();
            },
    };
    flash_QueueErase(&self.erase);
}

LbmSlotHeader lbmFlash_ReadSlotHeader(LbmSlot slot) { return decode(readHeader(slot)); }

// The state lies in the first word of the header; the second one doesn't change.
void lbmFlash_SetSlotState(LbmSlot slot, LbmSlotState state) {
    self.header = withState(readHeader(slot), state);
    self.changed = slot;
    queueProgram(slot >> 8, offsetOf(slot), &self.header, sizeof(Be16), 0);
}

void lbmFlash_WriteSlot(LbmSlot slot, uint8_t file, uint32_t block, const uint8_t* data) {
    self.written = slot;
    self.image.header = makeHeader(file, block);
    memcpy(self.image.data, data, sizeof self.image.data);
    queueImage(slot);
}

void lbmFlash_CopySlot(LbmSlot from, LbmSlot to, LbmSlotState state) {
    self.image.header = withState(readHeader(from), state);
    lbmFlash_ReadSlotData(from, 0, sizeof self.image.data, self.image.data);
    queueImage(to);
}

bool lbmFlash_IsOverwritten(LbmSlot slot) {
    uint8_t data[LBM_BLOCK_SIZE];
    lbmFlash_ReadSlotData(slot, 0, sizeof data, data);
    return std::all_of(std::begin(data), std::end(data), [](uint8_t byte) { return byte == 0; });
}

void lbmFlash_OverwriteSlot(LbmSlot slot) {
    memset(self.image.data, 0, sizeof self.image.data);
    queueProgram(slot >> 8, offsetOf(slot) + sizeof self.image.header, self.image.data,
                 sizeof self.image.data, 0);
}

void lbmFlash_ReadSlotData(LbmSlot slot, uint32_t offset, uint32_t length, void* destination) {
    {
        const SchedulerLock lock;
        for (const auto& [kept, image] :
             {std::pair(self.written, &self.image), std::pair(self.lost.slot, &self.lost.image)}) {
            if (slot != kept) continue;
            memcpy(destination, image->data + offset, length);
            return;
        }
    }
    flash_ReadOrDie(FLASH_FILES, slot >> 8, offsetOf(slot) + sizeof self.image.header + offset,
                    length, destination);
}

void lbmFlash_Mount(LbmSlot* const (&maps)[LBM_FILE_COUNT],
                    LbmBlockInfo (&blocks)[LBM_ERASE_BLOCKS]) {
    readTrust();
    Mount mount{.maps = maps, .blocks = blocks};
    if (!mountOnce(mount)) {
        // Every start would stop here. After some of them the radio does without its files, so that
        // it can be programmed again.
        if (!osTask_RestartFlagA()) sysErr_FatalStop(mount.duplicate, mount.moved);
        for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) discardBlock(block);
        mount = {.maps = maps, .blocks = blocks};
        if (!mountOnce(mount)) sysErr_FatalStop(mount.duplicate, mount.moved);
    }
    for (uint8_t block = 0; block < LBM_ERASE_BLOCKS; block++) {
        blocks[block].worn = self.trust[block] != TRUSTED;
        blocks[block].failing = self.trust[block] == FAILING;
    }
}
