#include "storage/flash/flash.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/hw.h"
#include "platform/kernel.h"
#include "sim/board/norFlash.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"

namespace {

constexpr uint32_t BLOCK_SIZE = 0x10000;

std::string content(uint32_t offset, uint32_t length, uint32_t block = 0) {
    std::string bytes(length, 0);
    EXPECT_TRUE(flash_Read(FLASH_FILES, block, offset, length, bytes.data()));
    return bytes;
}

bool program(uint32_t offset, const std::string& bytes, uint32_t block = 0) {
    return flash_Program(FLASH_FILES, block, offset, static_cast<uint32_t>(bytes.size()),
                         bytes.data());
}

}  // namespace

TEST(Flash, ProgramsWhatLiesInsideABlockAndNothingElse) {
    flash_Init();
    const struct {
        uint32_t offset;
        std::string bytes;
        bool done;
    } steps[] = {
        {2, "ab", true},
        {5, "cd", true},  // halves of two words
        {8, "e", true},
        {BLOCK_SIZE - 3, "xyz", true},
        {BLOCK_SIZE - 1, "no", false},
        {BLOCK_SIZE, "", true},
        {BLOCK_SIZE, "n", false},
        {~0u, "no", false},  // the sum would start over
    };
    for (const auto& step : steps) {
        EXPECT_EQ(program(step.offset, step.bytes), step.done) << step.offset;
    }
    EXPECT_EQ(content(0, 10),
              "\xFF\xFF"
              "ab\xFF"
              "cd\xFF"
              "e\xFF");
    EXPECT_EQ(content(BLOCK_SIZE - 4, 4), "\xFFxyz");
    EXPECT_EQ(content(0, 2, 1), "\xFF\xFF");

    ASSERT_TRUE(flashRam_EraseBlock(FLASH_FILES, 0));
    EXPECT_EQ(content(0, BLOCK_SIZE), std::string(BLOCK_SIZE, '\xFF'));
    EXPECT_FALSE(flashRam_EraseBlock(FLASH_FILES, 48));
    EXPECT_FALSE(flashRam_EraseBlock(static_cast<FlashPartition>(10), 0));
}

TEST(Flash, MarkersFrameAProgramEvenWhenThePowerFails) {
    static const std::string data("\x7Fsome data\x3F", 11);
    constexpr uint32_t first = 7, last = 10 * 8 + 7;
    const auto write = [] {
        flash_Init();
        EXPECT_TRUE(flashRam_ProgramBlock(FLASH_FILES, 0, 1, 11, first, last, data.data()));
    };
    const auto check = [] {
        flash_Init();
        const std::string found = content(1, 11);
        const bool begun = !(found.front() & 0x80), ended = !(found.back() & 0x80);
        EXPECT_TRUE(begun || found == std::string(11, '\xFF'));
        EXPECT_TRUE(!ended || found == data);
    };
    sim_CutPowerEverywhere([] {}, write, check);

    flash_Init();
    for (const uint32_t wrong : {0u, 11 * 8u}) {  // a 1 in the data, and beyond them
        EXPECT_FALSE(flashRam_ProgramBlock(FLASH_FILES, 1, 1, 11, wrong, last, data.data()));
        EXPECT_FALSE(flashRam_ProgramBlock(FLASH_FILES, 1, 1, 11, first, wrong, data.data()));
    }
    EXPECT_EQ(content(0, 12, 1), std::string(12, '\xFF'));
}

TEST(Flash, ThreadsOfDifferentUrgencyShareTheChip) {
    struct User {
        uint8_t priority;
        uint32_t block;
        uint32_t roundsPerErase;
        KernelThread thread;
        unsigned rounds;
        std::string written;
    };
    static User users[] = {{5, 0, 40}, {10, 1, 15}, {20, 2, ~0u}};
    const auto use = [](uintptr_t argument) {
        User& user = *reinterpret_cast<User*>(argument);
        for (std::string& written = user.written;; user.rounds++) {
            cyg_thread_delay(1 + user.rounds % 4);
            const std::string more(1 + user.rounds % 5, static_cast<char>('A' + user.rounds % 26));
            ASSERT_TRUE(program(static_cast<uint32_t>(written.size()), more, user.block));
            written += more;
            ASSERT_EQ(content(0, static_cast<uint32_t>(written.size()), user.block), written);
            if (user.rounds % user.roundsPerErase != user.roundsPerErase - 1) continue;
            ASSERT_TRUE(flashRam_EraseBlock(FLASH_FILES, user.block));
            written.clear();
        }
    };
    flash_Init();
    norFlash_TakeRealTime();
    simClock_Seed(1);
    for (User& user : users) {
        cyg_thread_create(user.priority, use, reinterpret_cast<uintptr_t>(&user), "user", nullptr,
                          0, &user.thread);
        cyg_thread_resume(&user.thread);
    }
    for (unsigned i = 0; i < 10; i++) {
        ASSERT_TRUE(program(0, "old", 3));
        const std::string longer(2000, static_cast<char>('a' + i));  // takes more than a tick
        ASSERT_TRUE(program(0x8000 + i * 2000, longer, 2));
        ASSERT_EQ(content(0x8000 + i * 2000, 2000, 2), longer);
        ASSERT_TRUE(flashRam_EraseBlock(FLASH_FILES, 3));
        ASSERT_EQ(content(0, 3, 3), "\xFF\xFF\xFF");
    }
    for (const User& user : users) EXPECT_GT(user.rounds, 50u) << int{user.priority};
}

TEST(Flash, QueuedProgramsGoBeforeErasesAndAnswerOneByOne) {
    static std::string answers;
    static const auto programmed = [](FlashProgramRequest* request) {
        answers += static_cast<char>(request->context);
    };
    static const auto erased = [](FlashEraseRequest* request) {
        answers += static_cast<char>(request->context);
    };
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    FlashEraseRequest erase{.context = 'e', .partition = FLASH_FILES, .done = erased};
    FlashProgramRequest programs[2];
    cyg_scheduler_lock();  // so that all stand in the queue
    flash_QueueErase(&erase);
    for (uint32_t i = 0; i < 2; i++) {
        programs[i] = {.context = '1' + i,
                       .partition = FLASH_FILES,
                       .offset = i,
                       .length = 1,
                       .source = "!",
                       .done = programmed};
        flash_QueueProgram(&programs[i]);
    }
    cyg_scheduler_unlock();
    sim_RunFor(10);
    EXPECT_EQ(answers, "12e");
    EXPECT_EQ(content(0, 2), "\xFF\xFF");

    programs[0].offset = BLOCK_SIZE;
    EXPECT_EQ(sim_Boot(~0u, [&] { flash_QueueProgram(&programs[0]); }), SIM_STOPPED);
}

TEST(Flash, FinishesAtStartWhatARestartLeftSuspended) {
    norFlash_TakeRealTime();
    hw_Write32(0x80000000, 0x800);
    for (const uint16_t command : {0x60, 0xD0, 0x20, 0xD0, 0xB0}) hw_Write16(0x60000, command);
    flash_Init();
    EXPECT_TRUE(program(0, "new"));
    EXPECT_EQ(content(0, 3), "new");
}

TEST(Flash, FactoryWordIsWrittenOnceAndLocked) {
    norFlash_SetUniqueId(0x0123456789ABCDEF);
    flash_Init();
    EXPECT_EQ(flash_UniqueId(), 0x0123456789ABCDEFu);
    EXPECT_FALSE(flash_FactoryWordIsLocked());
    EXPECT_TRUE(flash_FactoryWordWrite(0x33332222, 0x11110000));
    uint8_t stored[8];
    ASSERT_TRUE(flashRam_UserOtpRead(8, 8, stored));
    EXPECT_EQ(std::string(stored, stored + 8), std::string("\0\0\x11\x11\x22\x22\x33\x33", 8));
    EXPECT_TRUE(flash_FactoryWordLock());
    EXPECT_TRUE(flash_FactoryWordIsLocked());
    EXPECT_FALSE(flash_FactoryWordWrite(0, 0));
    EXPECT_EQ(flash_FactoryWordRead(), 0x3333222211110000u);
    EXPECT_FALSE(flashRam_UserOtpRead(9, 8, stored));
    EXPECT_FALSE(flashRam_UserOtpProgram(1, 2, stored));
}

TEST(Flash, RestartsDuringAnErase) {
    static constinit KernelThread other;
    const auto erase = [](uintptr_t) { EXPECT_TRUE(flashRam_EraseBlock(FLASH_FILES, 0)); };
    const auto restart = [erase] {
        flash_Init();
        norFlash_TakeRealTime();
        cyg_thread_create(31, erase, 0, "other", nullptr, 0, &other);
        cyg_thread_resume(&other);
        sim_RunFor(50);
        flashRam_RestartToBootLoader('n', 0);
    };
    EXPECT_EQ(sim_Boot(~0u, restart), SIM_RESTARTED);
}
