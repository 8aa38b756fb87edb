#include "storage/config/persStore.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "platform/osBoot.h"
#include "platform/osVersion.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "storage/files/lbm.h"
#include "storage/flash/clientRegion.h"
#include "storage/flash/flash.h"

namespace {

// The task's start opens a bracket for what all tasks change while they start; it ends here.
void startStore() {
    flash_Init();
    clientRegion_InitDefault(false);
    sim_StartTask(TASK_ID_DATABASE);
    persStore_EndWrite();
    sim_RunFor(5000);
}

void write(PersItem item, uint8_t value) {
    uint8_t bytes[PERS_ITEM_BYTES];
    const uint16_t size = persItems_table[item].size;
    memset(bytes, value, size);
    ASSERT_TRUE(persStore_BeginWrite());
    persStore_WriteItem(item, bytes, size);
    persStore_EndWrite();
}

// -1: the item has its default, -2: its bytes differ.
int read(PersItem item) {
    uint8_t bytes[PERS_ITEM_BYTES];
    const uint16_t size = persItems_table[item].size;
    if (!persStore_ReadItem(item, bytes, size)) return -1;
    for (uint16_t i = 1; i < size; i++) {
        if (bytes[i] != bytes[0]) return -2;
    }
    return bytes[0];
}

// One word of each slot, another one in each.
bool isEraseOrOneOfMany(const FlashStep& step) {
    return step.kind == FLASH_STEP_ERASE || reinterpret_cast<uintptr_t>(step.place) / 2 % 61 == 0;
}

// Changes these blocks of a file. False: there is no room.
bool saveBlocks(uint8_t file, uint32_t first, uint32_t end) {
    static LbmVersion* version;
    static LbmStatus status;
    static bool answered;
    version = nullptr;
    LbmRequest request{.file = file,
                       .callback = [](LbmRequest*, LbmStatus, LbmVersion* it) { version = it; }};
    lbm_QueueRequest(&request);
    while (!version) sim_RunFor(10);
    const auto change = [](LbmStatus answer, LbmBlockBuffer* buffer, uintptr_t) {
        status = answer;
        answered = true;
        if (status != LBM_DONE) return;
        ++*lbm_BufferData(buffer);
        lbm_ReleaseWriter(&buffer);
    };
    for (uint32_t block = first; block < end; block++) {
        answered = false;
        lbm_WriteBlocks(version, block, change, 0);
        while (!answered) sim_RunFor(10);
        if (status == LBM_DONE) continue;
        lbm_AbandonWrite(&version);
        return false;
    }
    lbm_Commit(version, nullptr, 0);
    blockCache_Release(&version);
    return true;
}

}  // namespace

TEST(PersStore, HoldsOldOrNewContentAfterAPowerCut) {
    sim_CutPowerEverywhere(
        [] {
            startStore();
            write(PERS_ITEM_RECEIVED_TEXTS, 1);
            sim_RunFor(5000);
        },
        [] {
            startStore();
            ASSERT_TRUE(persStore_BeginWrite());
            write(PERS_ITEM_RECEIVED_TEXTS, 2);
            write(PERS_ITEM_SCAN_LIST, 2);
            persStore_EndWrite();
            sim_RunFor(5000);
            sim_Note(1);
        },
        [] {
            startStore();
            const bool isNew = read(PERS_ITEM_RECEIVED_TEXTS) == 2;
            EXPECT_EQ(read(PERS_ITEM_RECEIVED_TEXTS), isNew ? 2 : 1);
            EXPECT_EQ(read(PERS_ITEM_SCAN_LIST), isNew ? 2 : -1);
            EXPECT_TRUE(isNew || sim_Noted() != 1);
        },
        {.chosen = isEraseOrOneOfMany});
}

TEST(PersStore, SavesChangesOfARunningSaveInOneFurtherSave) {
    static constexpr size_t CHANGES = 3;
    const auto change = [] {
        static std::vector<uint32_t> saves;  // for each change, the number of its stored content
        startStore();
        // While somebody else writes the file, the save that has begun waits.
        static LbmVersion* writing;
        LbmRequest request{
            .file = LBM_FILE_PERS_STORE,
            .callback = [](LbmRequest*, LbmStatus, LbmVersion* granted) { writing = granted; }};
        lbm_QueueRequest(&request);
        PersCompletion completions[CHANGES]{};
        for (size_t i = 0; i < CHANGES; i++) {
            completions[i].saved = [](PersCompletion*, uintptr_t) {
                LbmVersion* stored = lbm_OpenLogicalFile(LBM_FILE_PERS_STORE);
                saves.push_back(lbm_HandleVersion(stored));
                blockCache_Release(&stored);
            };
            ASSERT_TRUE(persStore_BeginWrite());
            write(PERS_ITEM_SCRAMBLER, static_cast<uint8_t>(i + 1));
            persStore_EndWrite(&completions[i]);
        }
        ASSERT_EQ(saves.size(), 0u);
        lbm_AbandonWrite(&writing);
        sim_RunFor(10'000);
        ASSERT_EQ(saves.size(), CHANGES);
        EXPECT_NE(saves[0], saves[1]);
        EXPECT_EQ(saves[1], saves[2]);
    };
    const auto check = [] {
        startStore();
        EXPECT_EQ(read(PERS_ITEM_SCRAMBLER), CHANGES);
    };
    for (void (*start)() : {+change, +check}) ASSERT_EQ(sim_Boot(~0u, start), SIM_FINISHED);
}

// Old readers hold the room of what they read.
TEST(PersStore, WhatFoundNoRoomIsSavedOnceThereIsSome) {
    const auto change = [] {
        startStore();
        for (const uint8_t file : {0, 1, 2, 3, 5, 6, 7}) {
            ASSERT_TRUE(saveBlocks(file, 0, lbm_BlockCount(file)));
        }
        LbmVersion* reader = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
        for (uint32_t block = 0; saveBlocks(LBM_FILE_VOLUME, block, block + 1);) block++;
        static bool isSaved;
        PersCompletion completion{.saved = [](PersCompletion*, uintptr_t) { isSaved = true; }};
        ASSERT_TRUE(persStore_BeginWrite());
        write(PERS_ITEM_SCRAMBLER, 3);
        persStore_EndWrite(&completion);
        sim_RunFor(600'000);
        EXPECT_FALSE(isSaved);
        blockCache_Release(&reader);
        sim_RunFor(70'000);
        EXPECT_TRUE(isSaved);
    };
    EXPECT_EQ(sim_Boot(~0u, change), SIM_FINISHED);
}

TEST(PersStore, KeepsWhatAnotherVersionAndRepeatedStopsAllow) {
    const struct {
        const char* version;
        bool keepOnly;
        int texts, learned, keys;  // flags 0x0B, 0x02, 0x04
    } starts[] = {
        {"12.3.4.56", false, 7, 7, 7},
        {"12.4.0.1", false, -1, 7, 7},
        {"12.3.4.56", true, -1, -1, 7},
    };
    for (const auto& start : starts) {
        SCOPED_TRACE(start.version);
        const auto prepare = [] {
            baseLib_VersionSet("QABCDEF", "12.3.4.56");
            startStore();
            write(PERS_ITEM_TEXT_MESSAGES, 7);
            write(PERS_ITEM_LEARNED_CHANNELS, 7);
            write(PERS_ITEM_DMR_KEYS, 7);
            sim_RunFor(10'000);
        };
        ASSERT_EQ(sim_Boot(~0u, prepare), SIM_FINISHED);
        const auto check = [&start] {
            baseLib_VersionSet("QABCDEF", start.version);
            if (start.keepOnly) {
                osTask_SetRestartFlags();
                osTask_TakeRestartFlagB();
            }
            startStore();
            EXPECT_EQ(read(PERS_ITEM_TEXT_MESSAGES), start.texts);
            EXPECT_EQ(read(PERS_ITEM_LEARNED_CHANNELS), start.learned);
            EXPECT_EQ(read(PERS_ITEM_DMR_KEYS), start.keys);
        };
        EXPECT_EQ(sim_Boot(~0u, check), SIM_FINISHED);
    }
}

TEST(PersStore, AStoreWithAWrongChecksumIsNotBelieved) {
    const auto save = [] {
        startStore();
        write(PERS_ITEM_LEARNED_CHANNELS, 7);
        sim_RunFor(10'000);
    };
    const auto changeChecksum = [] {
        startStore();
        EXPECT_EQ(read(PERS_ITEM_LEARNED_CHANNELS), 7);
        static LbmVersion* version;
        static LbmRequest request{
            .file = LBM_FILE_PERS_STORE,
            .callback = [](LbmRequest*, LbmStatus, LbmVersion* granted) { version = granted; }};
        lbm_QueueRequest(&request);
        const auto change = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t) {
            *static_cast<uint8_t*>(lbm_BufferData(buffer)) ^= 1;
            lbm_ReleaseWriter(&buffer);
        };
        lbm_WriteBlocks(version, 0, change, 0);
        lbm_Commit(version, nullptr, 0);
        sim_RunFor(10'000);
    };
    const auto check = [] {
        startStore();
        EXPECT_EQ(read(PERS_ITEM_LEARNED_CHANNELS), -1);
    };
    for (void (*start)() : {+save, +changeChecksum, +check}) {
        ASSERT_EQ(sim_Boot(~0u, start), SIM_FINISHED);
    }
}

TEST(PersStore, AnItemWithoutContentHasItsOwnersValue) {
    uint8_t value[8];
    EXPECT_FALSE(persStore_ReadItem(PERS_ITEM_STUN_KILL, value, sizeof value));  // not loaded yet
    EXPECT_EQ(value[7], 1);
    startStore();
    static const uint8_t zone[8] = {9, 8, 7, 6, 5, 4, 3, 2};
    persStore_SetDefault(PERS_ITEM_ALARM_REPORT, zone);
    EXPECT_FALSE(persStore_ReadItem(PERS_ITEM_ALARM_REPORT, value, sizeof value));
    EXPECT_EQ(memcmp(value, zone, sizeof value), 0);
    write(PERS_ITEM_ALARM_REPORT, 1);
    persStore_ResetFlaggedItems();
    EXPECT_EQ(read(PERS_ITEM_ALARM_REPORT), -1);
}
