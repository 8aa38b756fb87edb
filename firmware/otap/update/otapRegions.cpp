#include "otap/update/otapRegions.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "otap/transfer/otapSteps.h"
#include "otap/update/otapProgress.h"
#include "platform/osVersion.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t SECTOR = 0x10000;
constexpr uint32_t STATUS_ROOM = 4;  // at the end of a copy
constexpr uint32_t FIRMWARE_ORIGIN = 0x580000, FIRMWARE_SIZE = 0x540000;
constexpr uint32_t DSP_SIZE = 0x40000;

constexpr uint32_t ATTEMPTS_CLOSED = 63, ATTEMPTS_ARMED = 31, ATTEMPTS_EXHAUSTED = 1;
constexpr uint32_t UNCONFIRMED = 1;    // a bit of all three
constexpr uint32_t ATTEMPTS_LAST = 3;  // the start that finds this is for the rollback

// --- An image begins with a text, then says where the table of its segments is

constexpr char IMAGE_MAGIC[8] = {'*', '/', 'i', 'B', 'b', 'b', 'E', 'l'};
constexpr uint32_t HEADER_WORDS = 63, MOST_TEXT_WORDS = 8, MOST_SEGMENTS = 5;

struct Segment {
    Be32 words;  // 0: the table ends
    Be32 start;
    Be32 seed;  // with all of its words it makes 0xFFFFFFFF
};
constexpr uint32_t SEGMENT_WORDS = sizeof(Segment) / sizeof(Be32);
constexpr uint32_t LAST_TABLE_WORD = HEADER_WORDS - MOST_SEGMENTS * SEGMENT_WORDS - 1;

enum EraseKind : uint32_t { ERASE_PARALLEL, ERASE_SERIAL };
struct EraseProgress {
    Be32 eraseKind;
    Be32 position;  // a block, or an address
    Be32 end;       // of the addresses
};

constinit struct {
    bool knowsBank;
    uint32_t runningBank;

    OtapJobDone done;  // null: no job runs
    OtapRegion region;
    OtapStatusPair pair;
    Be32 copied;
    EraseProgress erased;
    FlashEraseRequest blockErase;
    struct {
        Segment segments[MOST_SEGMENTS];
        uint32_t count;
        uint32_t segment;
        uint32_t words;  // of it, so far
        uint32_t sum;
    } verify;
} self{};

// --- Where things are

FlashPartition partitionOf(OtapCopy copy) {
    return copy == OTAP_UPDATE_COPY ? FLASH_DSP_IMAGE_UPDATE : FLASH_DSP_IMAGE;
}
uint32_t dspBlockSize() { return 1u << flash_PartitionBlockShift(FLASH_DSP_IMAGE); }
uint32_t lastDspBlock() { return flash_PartitionBlockCount(FLASH_DSP_IMAGE) - 1; }
uint32_t logicBankStart(uint32_t bank) { return osImage_BankStart(1 + bank); }
uint32_t logicStatusAt(uint32_t start) { return start + osImage_BankSize() - STATUS_ROOM; }
uint32_t bootAttemptsAt() { return logicBankStart(1) + osImage_BankSize(); }

OtapLevel levelOf(uint16_t word) {
    return static_cast<OtapLevel>(std::bit_width(~word & ((1u << OTAP_LEVEL_ERASE_ASKED) - 1)));
}

OtapLevel levelOfLogicAt(uint32_t start) {
    Be16 word;
    flash_SerialFlashLockedRead(logicStatusAt(start), &word, sizeof word);
    return levelOf(word);
}

// The boot loader's choice, made again from the same words.
uint32_t chooseBank() {
    const OtapLevel levels[] = {levelOfLogicAt(logicBankStart(0)),
                                levelOfLogicAt(logicBankStart(1))};
    const auto bankAt = [&levels](OtapLevel level) -> uint32_t {
        return levels[0] == level ? 0 : levels[1] == level ? 1 : 2;
    };
    if (bankAt(OTAP_LEVEL_UNUSED) < 2) return bankAt(OTAP_LEVEL_UNUSED);
    const uint32_t toStart = bankAt(OTAP_LEVEL_TO_START);
    const bool programsWait =
        otap_RegionStatusLevel(OTAP_PAIR_PROGRAMS, OTAP_UPDATE_COPY) == OTAP_LEVEL_READY ||
        otap_RegionStatusLevel(OTAP_PAIR_PROGRAMS, OTAP_RUNNING_COPY) == OTAP_LEVEL_READY;
    if (toStart < 2 && !programsWait) return toStart;
    for (const OtapLevel level :
         {OTAP_LEVEL_FIRST_START, OTAP_LEVEL_SECOND_START, OTAP_LEVEL_LAST_START,
          OTAP_LEVEL_CONFIRMED, OTAP_LEVEL_PREVIOUS}) {
        if (bankAt(level) < 2) return bankAt(level);
    }
    return 0;
}

uint32_t otap_ActiveBank() {
    if (!self.knowsBank) self.runningBank = chooseBank();
    self.knowsBank = true;
    return self.runningBank;
}

// Of a region in the serial flash.
uint32_t otap_RegionBase(OtapRegion region, OtapCopy copy) {
    if (region == OTAP_REGION_FIRMWARE) return osImage_FirmwareStart(copy == OTAP_UPDATE_COPY);
    return logicBankStart(otap_ActiveBank() ^ copy);
}

// From where the addresses in its images count.
uint32_t otap_RegionStart(OtapRegion region) {
    if (region == OTAP_REGION_DSP) return flash_BlockToAddress(FLASH_DSP_IMAGE, 0, 0);
    return region == OTAP_REGION_FIRMWARE ? FIRMWARE_ORIGIN : 0;
}

bool isInside(OtapRegion region, uint32_t offset, uint32_t length) {
    const uint32_t size = otap_RegionSize(region);
    return offset <= size && length <= size - offset;
}

// The parallel flash takes no access over the end of a block.
template <class Access>
bool byBlocks(uint32_t offset, uint32_t length, Access access) {
    for (uint32_t done = 0, piece; done < length; done += piece) {
        const uint32_t inBlock = (offset + done) % dspBlockSize();
        piece = std::min(length - done, dspBlockSize() - inBlock);
        if (!access((offset + done) / dspBlockSize(), inBlock, piece, done)) return false;
    }
    return true;
}

// --- Status words

// False, here and below: the flash doesn't take it.
bool reach(OtapStatusPair pair, OtapCopy copy, OtapLevel level) {
    const auto bit = static_cast<uint16_t>(1u << (level - 1));
    Be16 word;
    if (pair == OTAP_PAIR_LOGIC) {
        const uint32_t address = logicStatusAt(otap_RegionBase(OTAP_REGION_LOGIC, copy));
        flash_SerialFlashLockedRead(address, &word, sizeof word);
        if (!(word & bit)) return true;
        word = static_cast<uint16_t>(word & ~bit);
        flash_SerialFlashLockedProgram(address, &word, sizeof word);
        return true;
    }
    const uint32_t offset = dspBlockSize() - STATUS_ROOM;
    flash_ReadOrDie(partitionOf(copy), lastDspBlock(), offset, sizeof word, &word);
    if (!(word & bit)) return true;
    word = static_cast<uint16_t>(word & ~bit);
    return flash_Program(partitionOf(copy), lastDspBlock(), offset, sizeof word, &word);
}

bool eraseUpdateStatus(OtapStatusPair pair) {
    if (pair == OTAP_PAIR_PROGRAMS) {
        return flashRam_EraseBlock(FLASH_DSP_IMAGE_UPDATE, lastDspBlock());
    }
    flash_SerialFlashLockedErase(
        logicStatusAt(otap_RegionBase(OTAP_REGION_LOGIC, OTAP_UPDATE_COPY)));
    return true;
}

uint32_t bootAttempts() {
    Be32 word;
    flash_SerialFlashLockedRead(bootAttemptsAt(), &word, sizeof word);
    return word;
}
void setBootAttempts(Be32 word) {
    flash_SerialFlashLockedProgram(bootAttemptsAt(), &word, sizeof word);
}
bool isCounting(uint32_t attempts) {
    return attempts & UNCONFIRMED && attempts > ATTEMPTS_EXHAUSTED && attempts <= ATTEMPTS_ARMED;
}

// --- Jobs

void begin(OtapJobDone done) {
    if (self.done) sysErr_FatalStop();
    self.done = done;
}

void end(bool ok) {
    otap_StateFileClose();
    std::exchange(self.done, nullptr)(ok);
}

void copyStep(bool stored) {
    uint8_t bytes[1024];
    const uint32_t offset = self.copied;
    const uint32_t length = std::min<uint32_t>(sizeof bytes, otap_RegionSize(self.region) - offset);
    if (!stored || !otap_RegionRead(OTAP_RUNNING_COPY, self.region, offset, bytes, length) ||
        !otap_RegionWrite(self.region, offset, bytes, length)) {
        return end(false);
    }
    self.copied = offset + length;
    if (self.copied == otap_RegionSize(self.region)) return end(true);
    otap_StateFileStore(&self.copied, sizeof self.copied, copyStep);
}

EraseProgress sectorsToErase(OtapStatusPair pair) {
    const OtapRegion region = pair == OTAP_PAIR_LOGIC ? OTAP_REGION_LOGIC : OTAP_REGION_FIRMWARE;
    const uint32_t base = otap_RegionBase(region, OTAP_UPDATE_COPY);
    return {ERASE_SERIAL, base, base + otap_RegionSize(region)};
}

bool belongsTo(OtapStatusPair pair, const EraseProgress& progress) {
    const EraseProgress all = sectorsToErase(pair);
    if (progress.end != all.end) return false;
    if (progress.eraseKind == ERASE_PARALLEL) {
        return pair == OTAP_PAIR_PROGRAMS && progress.position <= lastDspBlock();
    }
    return progress.position >= all.position && progress.position < all.end;
}

void eraseStep(bool stored);

void onErased() {
    EraseProgress& progress = self.erased;
    if (progress.eraseKind == ERASE_PARALLEL) {
        progress.position = progress.position + 1;
        if (progress.position > lastDspBlock()) progress = sectorsToErase(self.pair);
    } else {
        progress.position = progress.position + SECTOR;
    }
    if (progress.position < progress.end)
        return otap_StateFileStore(&progress, sizeof progress, eraseStep);
    end(reach(self.pair, OTAP_UPDATE_COPY, OTAP_LEVEL_READY));
}

void onWorn() { end(false); }

void eraseSector(uint32_t address) {  // in DATABASE
    flash_SerialFlashLockedErase(address);
    otap_Post<onErased>();
}

void eraseStep(bool stored) {
    if (!stored) return end(false);
    const uint32_t position = self.erased.position;
    if (self.erased.eraseKind == ERASE_SERIAL)
        return osMsg_Call<eraseSector>(TASK_ID_DATABASE, position);
    self.blockErase = {.partition = FLASH_DSP_IMAGE_UPDATE,
                       .block = position,
                       .done = [](FlashEraseRequest*) { otap_Post<onErased>(); },
                       .failed = [](FlashEraseRequest*) { otap_Post<onWorn>(); }};
    flash_QueueErase(&self.blockErase);
}

bool hasZeroByte(const Be32& word) { return memchr(&word, 0, sizeof word) != nullptr; }

bool readSegments(OtapRegion region) {
    const uint32_t headerAt = region == OTAP_REGION_LOGIC ? osImage_BankSize() - 256 : 0;
    Be32 header[HEADER_WORDS];
    if (!otap_RegionRead(OTAP_UPDATE_COPY, region, headerAt, header, sizeof header) ||
        memcmp(header, IMAGE_MAGIC, sizeof IMAGE_MAGIC) != 0) {
        return false;
    }
    const Be32* text = header + sizeof IMAGE_MAGIC / sizeof(Be32);
    const Be32* textEnd = std::find_if(text, text + MOST_TEXT_WORDS + 1, hasZeroByte);
    if (textEnd > text + MOST_TEXT_WORDS) return false;
    const uint32_t tableAt = textEnd[1] - otap_RegionStart(region) - headerAt;
    if (tableAt % sizeof(Be32) != 0 || tableAt / sizeof(Be32) > LAST_TABLE_WORD) return false;

    auto& verify = self.verify;
    verify = {};
    memcpy(verify.segments, &header[tableAt / sizeof(Be32)], sizeof verify.segments);
    for (const Segment& segment : verify.segments) {
        if (segment.words == 0) break;
        if (segment.words > otap_RegionSize(region) / sizeof(Be32) ||
            !isInside(region, segment.start - otap_RegionStart(region),
                      segment.words * sizeof(Be32))) {
            return false;
        }
        verify.count++;
    }
    return true;
}

void verifyStep() {
    auto& verify = self.verify;
    if (verify.segment == verify.count) return end(true);
    const Segment& segment = verify.segments[verify.segment];
    Be32 words[32];
    const uint32_t count = std::min<uint32_t>(std::size(words), segment.words - verify.words);
    const uint32_t offset =
        segment.start - otap_RegionStart(self.region) + verify.words * sizeof(Be32);
    if (!otap_RegionRead(OTAP_UPDATE_COPY, self.region, offset, words, count * sizeof(Be32))) {
        return end(false);
    }
    for (const uint32_t word : std::span(words, count)) verify.sum += word;
    verify.words += count;
    if (verify.words == segment.words) {
        if (verify.sum + segment.seed != UINT32_MAX) return end(false);
        verify.segment++;
        verify.words = verify.sum = 0;
    }
    otap_Post<verifyStep>();
}

}  // namespace

uint32_t otap_RegionSize(OtapRegion region) {
    switch (region) {
        case OTAP_REGION_LOGIC:
            return osImage_BankSize() - STATUS_ROOM;
        case OTAP_REGION_FIRMWARE:
            return FIRMWARE_SIZE;
        case OTAP_REGION_DSP:
            return DSP_SIZE;
        case OTAP_REGIONS:
            break;
    }
    sysErr_FatalStop(region);
}

bool otap_RegionRead(OtapCopy copy, OtapRegion region, uint32_t offset, void* out,
                     uint32_t length) {
    if (!isInside(region, offset, length)) return false;
    if (region != OTAP_REGION_DSP) {
        flash_SerialFlashLockedRead(otap_RegionBase(region, copy) + offset, out, length);
        return true;
    }
    return byBlocks(offset, length,
                    [=](uint32_t block, uint32_t at, uint32_t piece, uint32_t done) {
                        return flash_Read(partitionOf(copy), block, at, piece,
                                          static_cast<uint8_t*>(out) + done);
                    });
}

bool otap_RegionWrite(OtapRegion region, uint32_t offset, const void* data, uint32_t length) {
    if (!isInside(region, offset, length)) return false;
    const auto* bytes = static_cast<const uint8_t*>(data);
    // The copy is erased, and most of an image's room stays so.
    if (std::all_of(bytes, bytes + length, [](uint8_t byte) { return byte == 0xFF; })) return true;
    if (region != OTAP_REGION_DSP) {
        flash_SerialFlashLockedProgram(otap_RegionBase(region, OTAP_UPDATE_COPY) + offset, data,
                                       length);
        return true;
    }
    return byBlocks(
        offset, length, [=](uint32_t block, uint32_t at, uint32_t piece, uint32_t done) {
            return flash_Program(FLASH_DSP_IMAGE_UPDATE, block, at, piece, bytes + done);
        });
}

OtapLevel otap_RegionStatusLevel(OtapStatusPair pair, OtapCopy copy) {
    if (pair == OTAP_PAIR_LOGIC) return levelOfLogicAt(otap_RegionBase(OTAP_REGION_LOGIC, copy));
    Be16 word;
    flash_ReadOrDie(partitionOf(copy), lastDspBlock(), dspBlockSize() - STATUS_ROOM, sizeof word,
                    &word);
    return levelOf(word);
}

bool otap_IsUpdateReady(OtapStatusPair pair) {
    return otap_RegionStatusLevel(pair, OTAP_UPDATE_COPY) == OTAP_LEVEL_READY;
}

bool otap_IsOnTrial(OtapStatusPair pair) {
    const OtapLevel level = otap_RegionStatusLevel(pair, OTAP_RUNNING_COPY);
    return level >= OTAP_LEVEL_FIRST_START && level <= OTAP_LEVEL_LAST_START;
}

bool otap_HasPreviousImage(OtapStatusPair pair) {
    const OtapLevel level = otap_RegionStatusLevel(pair, OTAP_UPDATE_COPY);
    return level == OTAP_LEVEL_CONFIRMED || level == OTAP_LEVEL_PREVIOUS;
}

bool otap_SetRegionStatus(OtapStatusPair pair, OtapStatusOperation operation) {
    switch (operation) {
        case OTAP_SWITCH_TO_UPDATE:
            if (!otap_IsUpdateReady(pair)) return false;
            return reach(pair, OTAP_RUNNING_COPY, OTAP_LEVEL_PREVIOUS) &&
                   reach(pair, OTAP_UPDATE_COPY, OTAP_LEVEL_TO_START);
        case OTAP_CONFIRM_RUNNING:
            if (!otap_IsOnTrial(pair)) return false;
            return reach(pair, OTAP_RUNNING_COPY, OTAP_LEVEL_CONFIRMED) &&
                   reach(pair, OTAP_UPDATE_COPY, OTAP_LEVEL_PREVIOUS);
        case OTAP_SWITCH_BACK:
            if (!otap_HasPreviousImage(pair)) return false;
            return reach(pair, OTAP_RUNNING_COPY, OTAP_LEVEL_WORTHLESS);
        case OTAP_CARRY_OUT_ERASE:
            if (otap_RegionStatusLevel(pair, OTAP_UPDATE_COPY) != OTAP_LEVEL_ERASE_ASKED)
                return false;
            if (!eraseUpdateStatus(pair)) return false;
            [[fallthrough]];
        case OTAP_DISCARD_UPDATE:
            return reach(pair, OTAP_UPDATE_COPY, OTAP_LEVEL_WORTHLESS);
    }
    sysErr_FatalStop(pair, operation);
}

bool otap_StartRegionErase(OtapStatusPair pair, OtapJobDone done) {
    EraseProgress first = sectorsToErase(pair);
    if (pair == OTAP_PAIR_PROGRAMS) first = {ERASE_PARALLEL, 0, first.end};
    self.pair = pair;
    self.erased = first;
    if (!otap_StateFileOpen("ru/t/erase_state", &self.erased, sizeof self.erased)) return false;
    if (!belongsTo(pair, self.erased)) self.erased = first;
    begin(done);
    otap_Post<eraseStep>(true);
    return true;
}

bool otap_StartRegionCopy(OtapRegion region, OtapJobDone done) {
    self.region = region;
    self.copied = 0;
    if (!otap_StateFileOpen("ru/t/copy_state", &self.copied, sizeof self.copied)) return false;
    if (self.copied >= otap_RegionSize(region)) self.copied = 0;
    begin(done);
    otap_Post<copyStep>(true);
    return true;
}

bool otap_StartRegionVerify(OtapRegion region, OtapJobDone done) {
    if (!readSegments(region)) return false;
    self.region = region;
    begin(done);
    otap_Post<verifyStep>();
    return true;
}

bool otap_DatabaseStartHook() {
    const uint32_t attempts = bootAttempts();
    if (!isCounting(attempts)) return attempts != ATTEMPTS_EXHAUSTED && attempts != ATTEMPTS_CLOSED;
    // Bits only fall, also where a power cut has left another value than those that are written.
    setBootAttempts(attempts & attempts >> 1);
    return attempts > ATTEMPTS_LAST;
}

bool otap_TrialRunning() { return isCounting(bootAttempts()); }
bool otap_BootAttemptsExhausted() { return bootAttempts() == ATTEMPTS_EXHAUSTED; }
bool otap_AreDatabasesClosed() { return bootAttempts() == ATTEMPTS_CLOSED; }

void otap_ResetBootAttempts() {
    if (otap_AreDatabasesClosed()) return;
    otap_EraseBootAttempts();
    setBootAttempts(ATTEMPTS_CLOSED);
}

void otap_ArmBootAttempts() {
    if (!otap_AreDatabasesClosed()) sysErr_FatalStop(bootAttempts());
    setBootAttempts(ATTEMPTS_ARMED);
}

void otap_ConfirmBootAttempts() {
    if (bootAttempts() == 0) return;
    // That bit alone first: a write of all that is cut short could leave the word exhausted.
    setBootAttempts(bootAttempts() & ~UNCONFIRMED);
    setBootAttempts(0);
}

void otap_EraseBootAttempts() {
    if (bootAttempts() != UINT32_MAX) flash_SerialFlashLockedErase(bootAttemptsAt());
}
