// Random histories of the store beside a model of it: several files, three writers and four readers
// at any moment, on new and worn flash, with power cuts and operations that fail.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <random>
#include <vector>

#include "platform/BaseLibrary/bigEndian.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/soak.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t MOST_BLOCKS = 3177;
constexpr uint32_t STEPS = 4000;
constexpr uint32_t MOST_FLASH_STEPS =
    3'000'000;  // of one start: whoever needs more goes in a circle

using Tag = uint16_t;  // fills a block
constexpr Tag NOTHING = 0xFFFF;
using Content = std::vector<Tag>;

// What the next start has to find. It lies in the serial flash, which the store doesn't use.
struct Model {
    Tag stored[LBM_FILE_COUNT][MOST_BLOCKS];
    Tag next[LBM_FILE_COUNT][MOST_BLOCKS];  // of the commit under way, else the same
    uint32_t flashSteps;                    // of the last start
};
Model& model() { return *reinterpret_cast<Model*>(stateFiles_Map(STATE_SPI)); }

struct Writer {
    LbmRequest request;
    LbmVersion* version;
    Content content;
    enum { IDLE, ASKED, EDITS, WANTS_BLOCK } state;
    uint32_t block;
    LbmBlockBuffer* lent;
    bool refused;
    uint32_t changesLeft;
};
struct Reader {
    LbmVersion* version;
    Content content;
};
// An erase block that takes no programs, no erases, or neither, from some moment on.
struct DeadBlock {
    uint32_t number;
    bool takesPrograms;
    bool takesErases;
    uint32_t start;
    uint32_t flashStep;
};

constinit struct {
    std::mt19937* random;
    std::deque<Content>* commits;  // of each file, the one under way first
    Content* newest;
    Writer* writers;
    Reader* readers;
    uint32_t steps;
    uint32_t flashSteps;
    uint32_t failsOneIn;  // flash operations; 0: none
    DeadBlock deadBlocks[4];
    uint32_t deadCount;
    uint32_t startNumber;
    uint32_t usedBlocks;  // of each file, in percent
    bool failed;          // the last flash operation
    bool ends;
} self{};

constexpr size_t WRITERS = 3, READERS = 4;

uint32_t chance(uint32_t limit) { return (*self.random)() % limit; }
bool oneIn(uint32_t n) { return chance(n) == 0; }
Tag newTag() { return static_cast<Tag>(chance(NOTHING)); }

Tag tagOf(const LbmVersion* version, uint32_t block) {
    Be16 words[LBM_BLOCK_SIZE / 2];
    lbm_Read(version, block, 0, sizeof words, words);
    const bool whole = memcmp(words, words + 1, sizeof words - sizeof *words) == 0;
    EXPECT_TRUE(whole) << "mixed content in block " << block;
    return words[0];
}

void expectContent(const LbmVersion* version, const Content& content) {
    const uint32_t file = lbm_LogicalFileNumber(version);
    for (uint32_t i = 0; i < 20; i++) {
        const uint32_t block = chance(static_cast<uint32_t>(content.size()));
        ASSERT_EQ(tagOf(version, block), content[block]) << "file " << file << " block " << block;
    }
}

void noteNext(uint8_t file) {
    const Content& next = self.commits[file].front();
    std::copy(next.begin(), next.end(), model().next[file]);
}

void onCommitted(uintptr_t file) {
    const Content& stored = self.commits[file].front();
    std::copy(stored.begin(), stored.end(), model().stored[file]);
    self.commits[file].pop_front();
    if (!self.commits[file].empty()) noteNext(static_cast<uint8_t>(file));
}

void endEdit(Writer& writer, bool commits) {
    const uint8_t file = writer.request.file;
    writer.state = Writer::IDLE;
    if (!commits) return lbm_AbandonWrite(&writer.version);
    self.newest[file] = writer.content;
    self.commits[file].push_back(writer.content);
    if (self.commits[file].size() == 1) noteNext(file);
    lbm_Commit(writer.version, onCommitted, file);
    blockCache_Release(&writer.version);
}

void onBlock(LbmStatus status, LbmBlockBuffer* buffer, uintptr_t number) {
    Writer& writer = self.writers[number];
    writer.state = Writer::EDITS;
    writer.refused = status == LBM_NO_ROOM;
    writer.lent = buffer;
    if (writer.refused) return;
    Be16 words[LBM_BLOCK_SIZE / 2];
    std::fill(std::begin(words), std::end(words), writer.content[writer.block]);
    lbm_WriteBytes(buffer, 0, sizeof words, words);
    if (!oneIn(4)) lbm_ReleaseWriter(&writer.lent);
}

void onVersion(LbmRequest* request, LbmStatus status, LbmVersion* version) {
    ASSERT_EQ(status, LBM_DONE);
    Writer& writer = self.writers[request->owner];
    writer.version = version;
    writer.content = self.newest[request->file];
    writer.refused = false;
    writer.changesLeft = chance(2u << chance(10));
    writer.state = Writer::EDITS;
}

void edit(Writer& writer) {
    const auto blocks = static_cast<uint32_t>(writer.content.size());
    if (writer.lent) lbm_ReleaseWriter(&writer.lent);
    if (writer.refused) return endEdit(writer, false);
    if (self.ends || !writer.changesLeft--) return endEdit(writer, !oneIn(4));
    if (oneIn(300) && writer.request.file != LBM_FILE_VOLUME) {
        lbm_ClearAllBlocks(writer.version);
        std::fill(writer.content.begin(), writer.content.end(), NOTHING);
        return;
    }
    const uint32_t used = std::max(1u, blocks * self.usedBlocks / 100);
    writer.block = oneIn(2) ? chance(used) : chance(std::min(used, 20u));
    if (oneIn(10)) {
        lbm_ClearBlock(writer.version, writer.block);
        writer.content[writer.block] = NOTHING;
        return;
    }
    writer.content[writer.block] = newTag();
    writer.state = Writer::WANTS_BLOCK;
    lbm_WriteBlocks(writer.version, writer.block, onBlock,
                    static_cast<uintptr_t>(&writer - self.writers));
}

void write(Writer& writer) {
    switch (writer.state) {
        case Writer::IDLE:
            if (self.ends) return;
            writer.request = {.owner = static_cast<uintptr_t>(&writer - self.writers),
                              .file = static_cast<uint8_t>(chance(LBM_FILE_COUNT)),
                              .callback = onVersion};
            writer.state = Writer::ASKED;
            return lbm_QueueRequest(&writer.request);
        case Writer::EDITS:
            return edit(writer);
        case Writer::ASKED:
        case Writer::WANTS_BLOCK:
            return;
    }
}

void read(Reader& reader) {
    if (!reader.version) {
        if (self.ends) return;
        const auto file = static_cast<uint8_t>(chance(LBM_FILE_COUNT));
        reader = {lbm_OpenLogicalFile(file), self.newest[file]};
    }
    expectContent(reader.version, reader.content);
    if (self.ends || oneIn(30)) blockCache_Release(&reader.version);
}

bool isIdle() {
    return std::all_of(self.writers, self.writers + WRITERS,
                       [](const Writer& writer) { return writer.state == Writer::IDLE; });
}

// Runs in the store's own task, between its steps.
void act() {
    self.ends = self.steps >= STEPS;
    if (self.ends && isIdle()) {
        for (size_t i = 0; i < READERS; i++) read(self.readers[i]);
        return;
    }
    self.steps++;
    if (!testing::Test::HasFailure()) osMsg_PostCall(TASK_ID_DATABASE, act);
    if (oneIn(2)) write(self.writers[chance(WRITERS)]);
    if (oneIn(1000)) lbm_OverwriteOld();
    if (oneIn(20)) read(self.readers[chance(READERS)]);
}

bool fails(const FlashStep& step) {
    if (++self.flashSteps > MOST_FLASH_STEPS) {
        ADD_FAILURE() << "the store goes in a circle";
        exit(1);
    }
    const auto place = static_cast<uint32_t>(step.place - stateFiles_Map(STATE_NOR));
    for (uint32_t i = 0; i < self.deadCount; i++) {
        const DeadBlock& dead = self.deadBlocks[i];
        if (place / 0x10000 != 6 + dead.number || self.startNumber < dead.start) continue;
        if (self.startNumber == dead.start && self.flashSteps < dead.flashStep) continue;
        if (!(step.kind == FLASH_STEP_ERASE ? dead.takesErases : dead.takesPrograms)) return true;
    }
    const uint32_t rarity = self.failsOneIn * (step.kind == FLASH_STEP_ERASE ? 1 : 100);
    self.failed = rarity && !self.failed && oneIn(rarity);  // the next try succeeds
    return self.failed;
}

void start(uint32_t seed) {
    self.random = new std::mt19937(seed);
    norFlash_FailWhen(fails);
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
}

// Blocks that were cleared in the volume may have their old content again.
bool isFound(const Content& found, const Tag* old, const Tag* expected, uint8_t file) {
    for (uint32_t block = 0; block < found.size(); block++) {
        if (found[block] == expected[block]) continue;
        if (file != LBM_FILE_VOLUME || expected[block] != NOTHING || found[block] != old[block]) {
            return false;
        }
    }
    return true;
}

void expectOldOrNew() {
    for (uint8_t file = 0; file < LBM_FILE_COUNT; file++) {
        LbmVersion* version = lbm_OpenLogicalFile(file);
        Content found(lbm_BlockCount(file));
        for (uint32_t block = 0; block < found.size(); block++) {
            found[block] = tagOf(version, block);
        }
        blockCache_Release(&version);
        Model& expected = model();
        EXPECT_TRUE(isFound(found, expected.stored[file], expected.stored[file], file) ||
                    isFound(found, expected.stored[file], expected.next[file], file))
            << "file " << int{file};
        std::copy(found.begin(), found.end(), expected.stored[file]);
        std::copy(found.begin(), found.end(), expected.next[file]);
        self.newest[file] = found;
    }
}

// Whatever has been, the next change can be saved.
void expectRoom() {
    static LbmVersion* version;
    static bool saved;
    const Tag tag = newTag();
    LbmRequest request{.file = LBM_FILE_7,
                       .callback = [](LbmRequest*, LbmStatus, LbmVersion* it) { version = it; }};
    lbm_QueueRequest(&request);
    const auto change = [](LbmStatus status, LbmBlockBuffer* buffer, uintptr_t content) {
        ASSERT_EQ(status, LBM_DONE) << "the store is full for ever";
        std::fill_n(reinterpret_cast<Be16*>(lbm_BufferData(buffer)), LBM_BLOCK_SIZE / 2,
                    static_cast<Tag>(content));
        lbm_ReleaseWriter(&buffer);
    };
    lbm_WriteBlocks(version, 0, change, tag);
    model().next[LBM_FILE_7][0] = tag;
    const auto store = [](uintptr_t content) {
        model().stored[LBM_FILE_7][0] = static_cast<Tag>(content);
        saved = true;
    };
    lbm_Commit(version, store, tag);
    blockCache_Release(&version);
    EXPECT_TRUE(saved);
}

void live(uint32_t seed) {
    std::deque<Content> commits[LBM_FILE_COUNT];
    Content newest[LBM_FILE_COUNT];
    Writer writers[WRITERS] = {};
    Reader readers[READERS] = {};
    self.commits = commits;
    self.newest = newest;
    self.writers = writers;
    self.readers = readers;
    start(seed);
    expectOldOrNew();
    if (testing::Test::HasFailure()) return;
    lbm_EnableErase();
    osMsg_PostCall(TASK_ID_DATABASE, act);  // and all that follows
    EXPECT_TRUE(isIdle()) << "somebody waits for ever";
    for (const auto& waiting : commits) EXPECT_TRUE(waiting.empty()) << "a commit never ends";
    if (!testing::Test::HasFailure()) expectRoom();
    model().flashSteps = self.flashSteps;
}

void save(uint8_t file, uint32_t first, uint32_t blocks) {
    static LbmVersion* version;
    LbmRequest request{.file = file,
                       .callback = [](LbmRequest*, LbmStatus, LbmVersion* it) { version = it; }};
    lbm_QueueRequest(&request);
    const auto fill = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t content) {
        auto* words = reinterpret_cast<Be16*>(lbm_BufferData(buffer));
        std::fill_n(words, LBM_BLOCK_SIZE / 2, static_cast<Tag>(content));
        lbm_ReleaseWriter(&buffer);
    };
    for (uint32_t block = first; block < first + blocks; block++) {
        const Tag tag = newTag();
        model().stored[file][block] = model().next[file][block] = tag;
        lbm_WriteBlocks(version, block, fill, tag);
    }
    lbm_Commit(version, nullptr, 0);
    blockCache_Release(&version);
}

// A flash that has been used for long: its erase blocks hold a little of everything.
void age(uint32_t seed) {
    struct Part {
        uint8_t file;
        uint32_t first;
        uint32_t blocks;
    };
    start(seed);
    std::vector<Part> parts;
    for (uint8_t file = 0; file < LBM_FILE_COUNT; file++) {
        const uint32_t used = lbm_BlockCount(file) * self.usedBlocks / 100;
        for (uint32_t first = 0; first < used; first += 20) {
            parts.push_back({file, first, std::min(used - first, 20u)});
        }
    }
    std::shuffle(parts.begin(), parts.end(), *self.random);
    for (const Part& part : parts) save(part.file, part.first, part.blocks);
    for (uint32_t i = chance(1000); i > 0 && !parts.empty(); i--) {
        const Part& part = parts[chance(static_cast<uint32_t>(parts.size()))];
        save(part.file, part.first + chance(part.blocks), 1);
    }
}

}  // namespace

TEST(LbmHistory, WhatWasConfirmedIsThereWhateverHappens) {
    sim_PlaySeeds(6, [](uint32_t seed) {
        std::mt19937 generator(seed);
        const auto random = [&] { return static_cast<uint32_t>(generator()); };
        memset(stateFiles_Map(STATE_NOR), 0xFF, stateFiles_Size(STATE_NOR));
        memset(&model(), 0xFF, sizeof(Model));
        constexpr uint32_t fills[] = {1, 30, 60, 90, 100};
        self.usedBlocks = fills[random() % std::size(fills)];
        self.failsOneIn = self.deadCount = 0;
        ASSERT_EQ(sim_Boot(~0u, [&] { age(seed); }), SIM_FINISHED);
        constexpr uint32_t failures[] = {0, 0, 3, 20};
        self.failsOneIn = failures[random() % std::size(failures)];
        constexpr uint32_t deadCounts[] = {0, 0, 1, std::size(self.deadBlocks)};
        self.deadCount = deadCounts[random() % std::size(deadCounts)];
        // A store that is full can lose one, not several at once.
        if (self.usedBlocks == 100) self.deadCount = std::min(self.deadCount, 1u);
        for (DeadBlock& dead : self.deadBlocks) {
            const uint32_t takes = random() % 3;
            dead = {random() % 48, takes == 1, takes == 2, random() % 8, random() % 300'000};
        }
        model().flashSteps = 300'000;
        for (uint32_t i = 0; i < 8; i++) {
            uint32_t cut = ~0u;
            if (random() % 4) cut = 1 + random() % (random() % 3 ? model().flashSteps : 50);
            const uint32_t history = random();
            self.startNumber = i;
            const SimEnd end = sim_Boot(cut, [&] { live(history); });
            ASSERT_TRUE(end == SIM_FINISHED || end == SIM_POWER_CUT) << "start " << i;
        }
    });
}
