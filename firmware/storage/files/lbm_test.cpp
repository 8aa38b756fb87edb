#include "storage/files/lbm.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "platform/kernel.h"
#include "platform/osBoot.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t ERASE_BLOCK_SIZE = 0x10000;
constexpr uint32_t ERASE_BLOCKS = 48;
constexpr uint32_t SLOT_SIZE = 516;

void start() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
}

// In these tests a character fills a block, and '-' is a block without content.
std::string contentOf(const LbmVersion* version) {
    std::string content(lbm_BlockCount(lbm_LogicalFileNumber(version)), '-');
    for (uint32_t block = 0; block < content.size(); block++) {
        char bytes[LBM_BLOCK_SIZE];
        lbm_Read(version, block, 0, sizeof bytes, bytes);
        if (bytes[0] != '\xFF') content[block] = bytes[0];
        EXPECT_EQ(std::count(bytes, std::end(bytes), bytes[0]), sizeof bytes) << "block " << block;
    }
    return content;
}

std::string contentOf(uint8_t file) {
    LbmVersion* version = lbm_OpenLogicalFile(file);
    const std::string content = contentOf(version);
    blockCache_Release(&version);
    return content;
}

LbmVersion* newVersion(uint8_t file) {
    static LbmVersion* granted;
    static LbmRequest request;
    granted = nullptr;
    request = {.file = file,
               .callback = [](LbmRequest*, LbmStatus, LbmVersion* version) { granted = version; }};
    lbm_QueueRequest(&request);
    return granted;
}

bool write(LbmVersion* version, uint32_t block, char content) {
    static LbmStatus answer;
    const auto fill = [](LbmStatus status, LbmBlockBuffer* buffer, uintptr_t character) {
        answer = status;
        if (status != LBM_DONE) return;
        memset(lbm_BufferData(buffer), static_cast<int>(character), LBM_BLOCK_SIZE);
        lbm_ReleaseWriter(&buffer);
    };
    answer = LBM_NOT_READY;
    lbm_WriteBlocks(version, block, fill, static_cast<uintptr_t>(content));
    return answer == LBM_DONE;
}

void change(LbmVersion* version, const std::string& content) {
    for (uint32_t block = 0; block < content.size(); block++) {
        if (content[block] == '-') {
            lbm_ClearBlock(version, block);
        } else {
            ASSERT_TRUE(write(version, block, content[block]));
        }
    }
}

void commit(LbmVersion* version) {
    static bool done;
    done = false;
    lbm_Commit(
        version, [](uintptr_t) { done = true; }, 0);
    blockCache_Release(&version);
    EXPECT_TRUE(done);
}

void save(uint8_t file, const std::string& content) {
    LbmVersion* version = newVersion(file);
    change(version, content);
    commit(version);
}

void expectOldOrNew(uint8_t file, const std::string& old, const std::string& changed) {
    const std::string found = contentOf(file);
    EXPECT_TRUE(found == old || found == changed) << "file " << int{file} << ": " << found;
}

// Where a step changes the flash: the heads of erase blocks and slots decide what counts.
uint32_t offsetOf(const FlashStep& step) {
    return (step.place - stateFiles_Map(STATE_NOR)) % ERASE_BLOCK_SIZE;
}
bool isInHead(const FlashStep& step) {
    return offsetOf(step) < 4 || (offsetOf(step) - 4) % SLOT_SIZE < 4;
}
bool isInHeadOrEvery97th(const FlashStep& step) {
    static unsigned count;
    return isInHead(step) || ++count % 97 == 0;
}

}  // namespace

TEST(Lbm, APowerCutLeavesEachFileOldOrNew) {
    sim_CutPowerEverywhere(
        [] {
            start();
            save(LBM_FILE_DATABASE_3, "abcdefgh");
            save(LBM_FILE_5, "1234");
        },
        [] {
            start();
            LbmVersion* database = newVersion(LBM_FILE_DATABASE_3);
            LbmVersion* other = newVersion(LBM_FILE_5);
            ASSERT_TRUE(write(database, 7, 'H'));  // is on flash first and committed last
            ASSERT_TRUE(write(database, 0, 'A'));
            ASSERT_TRUE(write(other, 2, '+'));
            lbm_ClearBlock(database, 4);
            commit(database);
            sim_Note(1);
            commit(other);
        },
        [] {
            start();
            const bool saved = sim_Noted() == 1;
            expectOldOrNew(LBM_FILE_DATABASE_3, saved ? "Abcd-fgH" : "abcdefgh", "Abcd-fgH");
            expectOldOrNew(LBM_FILE_5, "1234", "12+4");
        },
        {.chosen = isInHeadOrEvery97th, .again = true});
}

// More blocks than there are buffers: some are on flash before anybody knows how the edit ends.
TEST(Lbm, APowerCutLeavesALongEditWholeOrOut) {
    static const std::string old = std::string(40, 'o') + std::string(88, '-');
    static const std::string rebuilt = "-r" + std::string(18, 'n') + std::string(108, '-');
    sim_CutPowerEverywhere(
        [] {
            start();
            save(LBM_FILE_PERS_STORE, old);
        },
        [] {
            start();
            LbmVersion* version = newVersion(LBM_FILE_PERS_STORE);
            change(version, std::string(20, 'x'));
            lbm_AbandonWrite(&version);
            EXPECT_EQ(contentOf(LBM_FILE_PERS_STORE), old);

            version = newVersion(LBM_FILE_PERS_STORE);
            lbm_ClearAllBlocks(version);
            change(version, std::string(20, 'n'));
            change(version, "-r");  // both are on flash already
            commit(version);
        },
        [] {
            start();
            expectOldOrNew(LBM_FILE_PERS_STORE, old, rebuilt);
            save(LBM_FILE_PERS_STORE, "next");
            EXPECT_EQ(contentOf(LBM_FILE_PERS_STORE).substr(0, 4), "next");
        },
        {.chosen = isInHead});
}

// An edit that is given up leaves nothing in the block that would be written next.
TEST(Lbm, WhatFollowsAnAbandonedEditIsThereAfterARestart) {
    for (uint32_t blocks = 2 * 127; blocks <= 2 * 127 + 20; blocks++) {
        memset(stateFiles_Map(STATE_NOR), 0xFF, stateFiles_Size(STATE_NOR));
        const auto edit = [blocks] {
            start();
            lbm_EnableErase();
            LbmVersion* version = newVersion(LBM_FILE_DATABASE_1);
            change(version, std::string(blocks, 'x'));
            lbm_AbandonWrite(&version);
            save(LBM_FILE_5, "kept");
        };
        ASSERT_EQ(sim_Boot(~0u, edit), SIM_FINISHED);
        const auto look = [] {
            start();
            EXPECT_EQ(contentOf(LBM_FILE_5), "kept");
        };
        ASSERT_EQ(sim_Boot(~0u, look), SIM_FINISHED) << "after " << blocks << " blocks";
    }
}

namespace {

// A store in which every block is in use, and a number of random commits, the same each time.
struct FullStore {
    std::mt19937 random{1};
    std::string files[LBM_FILE_COUNT];
    uint8_t file;  // of the last change
    uint32_t block;

    FullStore() {
        for (uint8_t i = 0; i < LBM_FILE_COUNT; i++) files[i].assign(lbm_BlockCount(i), 'a');
    }
    void fill() const {
        for (uint8_t i = 0; i < LBM_FILE_COUNT; i++) save(i, files[i]);
    }
    void expectContent() const {
        for (uint8_t i = 0; i < LBM_FILE_COUNT; i++) EXPECT_EQ(contentOf(i), files[i]);
    }
    void choose() {
        block = random() % 4546;
        for (file = 0; block >= files[file].size(); file++) block -= files[file].size();
        files[file][block] = static_cast<char>('A' + random() % 26);
    }
    bool commitOne() {
        choose();
        LbmVersion* version = newVersion(file);
        if (!write(version, block, files[file][block])) {
            lbm_AbandonWrite(&version);
            return false;
        }
        commit(version);
        return true;
    }
};

}  // namespace

TEST(Lbm, APowerCutInAMoveLosesNothing) {
    constexpr uint32_t commitsBefore = 1500, commits = 200;
    sim_CutPowerEverywhere(
        [] {
            start();
            FullStore store;
            store.fill();
            for (uint32_t i = 0; i < commitsBefore; i++) ASSERT_TRUE(store.commitOne());
        },
        [] {
            start();
            FullStore store;
            for (uint32_t i = 0; i < commitsBefore; i++) store.choose();
            for (uint32_t i = 0; i < commits; i++) {
                ASSERT_TRUE(store.commitOne());
                sim_Note(i + 1);
            }
        },
        [] {
            start();
            FullStore store;
            for (uint32_t i = 0; i < commitsBefore + sim_Noted(); i++) store.choose();
            FullStore next = store;
            next.choose();
            for (uint8_t i = 0; i < LBM_FILE_COUNT; i++) {
                expectOldOrNew(i, store.files[i], next.files[i]);
            }
        },
        {.chosen = [](const FlashStep& step) {
            static unsigned count;
            return offsetOf(step) < 4 || (isInHead(step) && ++count % 97 == 0);
        }});
}

TEST(Lbm, AFullStoreWearsEvenly) {
    static uint32_t erases[ERASE_BLOCKS];
    start();
    lbm_EnableErase();
    FullStore store;
    store.fill();
    flashCells_Watch([](const FlashStep& step) {
        if (step.kind != FLASH_STEP_ERASE) return;
        erases[(step.place - stateFiles_Map(STATE_NOR)) / ERASE_BLOCK_SIZE - 6]++;
    });
    for (uint32_t i = 0; i < 20'000; i++) ASSERT_TRUE(store.commitOne());
    const auto [least, most] = std::minmax_element(erases, std::end(erases));
    EXPECT_LE(*most - *least, 20u);
    store.expectContent();
}

TEST(Lbm, AnOldReaderCanFillTheStoreButNotBlockIt) {
    start();
    FullStore store;
    store.fill();
    LbmVersion* reader = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
    const std::string old = store.files[LBM_FILE_VOLUME];
    uint32_t commits = 0;
    FullStore before = store;
    for (; store.commitOne(); commits++) before = store;
    EXPECT_GT(commits, 100u);
    EXPECT_EQ(contentOf(reader), old);
    blockCache_Release(&reader);

    store = before;  // the refused change
    for (uint32_t i = 0; i < 2000; i++) ASSERT_TRUE(store.commitOne());
    store.expectContent();
}

TEST(Lbm, AReaderKeepsHisVersionWhileOthersWrite) {
    start();
    save(LBM_FILE_5, "abcd");
    LbmVersion* reader = lbm_OpenLogicalFile(LBM_FILE_5);
    LbmVersion* version = newVersion(LBM_FILE_5);
    change(version, "Ab-D");
    EXPECT_EQ(contentOf(version), "Ab-D");
    EXPECT_EQ(contentOf(LBM_FILE_5), "abcd");
    commit(version);
    EXPECT_EQ(contentOf(LBM_FILE_5), "Ab-D");
    save(LBM_FILE_5, "----");
    save(LBM_FILE_5, "xxxx");
    EXPECT_EQ(contentOf(reader), "abcd");
    blockCache_Release(&reader);
    EXPECT_EQ(reader, nullptr);
    EXPECT_EQ(contentOf(LBM_FILE_5), "xxxx");
}

namespace {

constinit struct {
    KernelThread thread;
    FullStore* store;
    KernelSemaphore granted;
    LbmVersion* version;
    unsigned commits;
    bool committed;
} writer{};

// What an urgent task does that goes on writing, and looks at what it wrote before it is on flash.
void writeOn(uintptr_t) {
    for (;; writer.commits++) {
        FullStore& store = *writer.store;
        store.choose();
        LbmRequest request{.file = store.file,
                           .callback = [](LbmRequest*, LbmStatus, LbmVersion* version) {
                               writer.version = version;
                               cyg_semaphore_post(&writer.granted);
                           }};
        lbm_QueueRequest(&request);
        cyg_semaphore_wait(&writer.granted);
        const auto fill = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t character) {
            memset(lbm_BufferData(buffer), static_cast<int>(character), LBM_BLOCK_SIZE);
            lbm_ReleaseWriter(&buffer);
            cyg_semaphore_post(&writer.granted);
        };
        const char character = store.files[store.file][store.block];
        lbm_WriteBlocks(writer.version, store.block, fill, static_cast<uintptr_t>(character));
        cyg_semaphore_wait(&writer.granted);
        writer.committed = false;
        lbm_Commit(
            writer.version, [](uintptr_t) { writer.committed = true; }, 0);
        while (!writer.committed) {
            cyg_thread_delay(1);
            char found;
            lbm_Read(writer.version, store.block, LBM_BLOCK_SIZE - 1, 1, &found);
            EXPECT_EQ(found, character);
        }
        blockCache_Release(&writer.version);
    }
}

}  // namespace

// The flash takes its time: slots move and blocks are erased while somebody reads.
TEST(Lbm, ReadersOfAnyUrgencySeeNoSlotChange) {
    FullStore store;
    start();
    lbm_EnableErase();
    store.fill();
    for (uint32_t i = 0; i < 3000; i++) ASSERT_TRUE(store.commitOne());
    norFlash_TakeRealTime();
    simClock_Seed(1);
    writer.store = &store;
    cyg_thread_create(10, writeOn, 0, "writer", nullptr, 0, &writer.thread);
    cyg_thread_resume(&writer.thread);
    while (writer.commits < 1000) {
        LbmVersion* version = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
        const std::string first = contentOf(version);
        ASSERT_TRUE(contentOf(version) == first);
        blockCache_Release(&version);
    }
}

TEST(Lbm, OldContentIsOverwrittenOnceNobodyReadsIt) {
    const auto found = [](char character) {  // blocks of it on the chip
        const uint8_t* chip = stateFiles_Map(STATE_NOR);
        return std::count(chip, chip + stateFiles_Size(STATE_NOR), character) / LBM_BLOCK_SIZE;
    };
    start();
    save(LBM_FILE_PERS_STORE, std::string(100, 'S'));
    save(LBM_FILE_PERS_STORE, std::string(100, 'S').replace(50, 1, "o"));
    LbmVersion* reader = lbm_OpenLogicalFile(LBM_FILE_PERS_STORE);
    save(LBM_FILE_PERS_STORE, std::string(100, 'n'));
    LbmVersion* abandoned = newVersion(LBM_FILE_DATABASE_1);
    change(abandoned, std::string(100, 'S'));
    lbm_AbandonWrite(&abandoned);
    lbm_OverwriteOld();
    EXPECT_EQ(found('S'), 99);
    const RawTime before = simClock_Now();
    lbm_Wake();
    EXPECT_LT(simClock_Now() - before, 1000) << "it searches the whole flash again";
    EXPECT_EQ(contentOf(reader).substr(0, 100), std::string(100, 'S').replace(50, 1, "o"));
    blockCache_Release(&reader);
    EXPECT_EQ(found('S'), 0);
    EXPECT_EQ(found('n'), 100);
}

TEST(Lbm, OtherContentHasAnotherNumber) {
    start();
    save(LBM_FILE_5, "abcd");
    LbmVersion* old = lbm_OpenLogicalFile(LBM_FILE_5);
    LbmVersion* version = newVersion(LBM_FILE_5);
    const auto writeBytes = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t character) {
        const char bytes[] = {'a', static_cast<char>(character)};
        lbm_WriteBytes(buffer, LBM_BLOCK_SIZE - 2, sizeof bytes, bytes);
        lbm_ReleaseWriter(&buffer);
    };
    lbm_WriteBlocks(version, 0, writeBytes, 'a');
    EXPECT_EQ(lbm_HandleVersion(version), lbm_HandleVersion(old));
    lbm_WriteBlocks(version, 0, writeBytes, 'b');
    const uint32_t abandoned = lbm_HandleVersion(version);
    EXPECT_NE(abandoned, lbm_HandleVersion(old));
    lbm_AbandonWrite(&version);

    version = newVersion(LBM_FILE_5);
    EXPECT_EQ(lbm_HandleVersion(version), lbm_HandleVersion(old));
    lbm_ClearBlock(version, 3);
    EXPECT_NE(lbm_HandleVersion(version), lbm_HandleVersion(old));
    EXPECT_NE(lbm_HandleVersion(version), abandoned);
}

TEST(Lbm, WritersOfAFileTakeTurnsAndASyncWaitsForTheirCommits) {
    static std::string trace;
    static LbmVersion* versions[4];
    const auto granted = [](LbmRequest* request, LbmStatus, LbmVersion* version) {
        trace += static_cast<char>('0' + request->owner);
        versions[request->owner] = version;
    };
    LbmRequest requests[] = {{.owner = 0, .file = LBM_FILE_5, .callback = granted},
                             {.owner = 1, .file = LBM_FILE_5, .callback = granted},
                             {.owner = 2, .file = LBM_FILE_7, .callback = granted},
                             {.owner = 3, .file = LBM_FILE_5, .callback = granted}};
    const auto committed = [](uintptr_t character) { trace += static_cast<char>(character); };
    start();
    for (LbmRequest& request : requests) {
        if (request.owner != 3) lbm_QueueRequest(&request);
    }
    EXPECT_EQ(trace, "02");
    change(versions[0], "abcd");
    {
        const SchedulerLock lock;  // so that nothing is on flash before the sync is asked for
        lbm_CommitAndRequest(versions[0], committed, 'c', &requests[3]);
        lbm_Sync([] { trace += 's'; });
        lbm_Sync([] { trace += 't'; });
    }
    blockCache_Release(&versions[0]);
    EXPECT_EQ(trace, "021cst");
    lbm_AbandonWrite(&versions[1]);
    EXPECT_EQ(trace, "021cst3");
}

TEST(Lbm, TheFlashHasItsFormat) {
    start();
    save(LBM_FILE_5, "--c-");
    char bytes[9];
    flash_ReadOrDie(FLASH_FILES, 0, 0, sizeof bytes, bytes);
    EXPECT_EQ(std::string(bytes, sizeof bytes),
              "\x4F\xE0\xFF\xF9\x5F\xF0\xC0\x02"
              "c");
}

TEST(Lbm, EraseCountsThatLieFarApartStartAnew) {
    ASSERT_EQ(
        sim_Boot(~0u,
                 [] {
                     start();
                     lbm_EnableErase();
                     save(LBM_FILE_5, "abcd");
                     ASSERT_TRUE(flash_Program(FLASH_FILES, 7, 2, 2, "\xFF\xE0"));  // 25 fewer
                 }),
        SIM_FINISHED);
    start();
    EXPECT_EQ(contentOf(LBM_FILE_5), "abcd");
    for (uint32_t block = 0; block < ERASE_BLOCKS; block++) {
        char count[2];
        flash_ReadOrDie(FLASH_FILES, block, 2, sizeof count, count);
        EXPECT_EQ(std::string(count, sizeof count), std::string(2, 0)) << block;
    }
}

TEST(Lbm, AStoreThatContradictsItselfIsGivenUpAfterSeveralStops) {
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           start();
                           save(LBM_FILE_5, "a---");
                           char slot[SLOT_SIZE];
                           flash_ReadOrDie(FLASH_FILES, 0, 4, sizeof slot, slot);
                           for (uint32_t copy = 1; copy <= 2; copy++) {
                               ASSERT_TRUE(flash_Program(FLASH_FILES, 0, 4 + copy * SLOT_SIZE,
                                                         sizeof slot, slot));
                           }
                       }),
              SIM_FINISHED);
    EXPECT_TRUE(sim_StopOf(start).stopped);
    osTask_SetRestartFlags();
    start();
    EXPECT_EQ(contentOf(LBM_FILE_5), "----");
    save(LBM_FILE_5, "next");
    EXPECT_EQ(contentOf(LBM_FILE_5), "next");
}

TEST(Lbm, MisuseStopsTheRadio) {
    start();
    static LbmVersion* version = newVersion(LBM_FILE_5);
    static LbmBlockBuffer* lent;
    static char bytes[2 * LBM_BLOCK_SIZE];
    const auto keep = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t) { lent = buffer; };
    lbm_WriteBlocks(version, 1, keep, 0);
    void (*const misuses[])() = {
        [] { lbm_Read(version, 4, 0, 1, bytes); },
        [] { lbm_Read(version, 0, 1, LBM_BLOCK_SIZE, bytes); },
        [] { lbm_Read(version, 0, 2, ~0u, bytes); },  // the sum would start over
        [] { lbm_WriteBytes(lent, LBM_BLOCK_SIZE, 1, bytes); },
        [] { lbm_Commit(version, nullptr, 0); },  // with a block lent
        [] { blockCache_Release(&version); },     // neither committed nor abandoned
        [] { lbm_ClearBlock(lbm_OpenLogicalFile(LBM_FILE_5), 0); },
        [] { lbm_AddRef(version); },  // without the lock
        [] { lbm_OpenLogicalFile(LBM_FILE_COUNT); },
    };
    for (const auto& misuse : misuses) {
        EXPECT_TRUE(sim_StopOf(misuse).stopped) << &misuse - misuses;
    }
}
