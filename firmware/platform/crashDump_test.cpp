#include "platform/crashDump.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "platform/osBoot.h"
#include "platform/sysErr.h"
#include "sim/sim.h"
#include "sim/testing/jsonCheck.h"
#include "sim/testing/simBoot.h"
#include "storage/files/flashFs.h"
#include "storage/flash/clientRegion.h"
#include "storage/flash/flash.h"

namespace {

void nextStart() { osTask_KeepOrClearPersistentArea(false); }

// As the start chain does it.
void startFiles() {
    flash_Init();
    spiFlash_Init();
    nextStart();
    clientRegion_InitDefault(osTask_PersistentAreaKept());
    sim_StartTask(TASK_ID_DATABASE);
    sim_StartTask(TASK_ID_FILESYSTEM);
}

const PersistRecord& record() {
    return *reinterpret_cast<const PersistRecord*>(osTask_PersistentArea());
}

// Each of these functions has a place of its own in the backtrace.
[[gnu::noinline]] void call(void (*inner)()) {
    inner();
    asm volatile("");
}
[[gnu::noinline]] void stop() { sysErr_FatalStop(17, 4); }
[[gnu::noinline]] void missBounds() { sysErr_Trap(5); }
[[maybe_unused, gnu::noinline, gnu::no_sanitize("address", "undefined")]] void writeToNowhere() {
    volatile int* nowhere = nullptr;
    asm volatile("" : "+r"(nowhere) : "r"(__builtin_frame_address(0)));  // it has a frame
    *nowhere = 1;
}

template <class Function>
bool isIn(uint32_t place, Function* function) {
    const auto start = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(function));
    return place > start && place < start + 200;
}

}  // namespace

TEST(CrashRecord, TellsWhereTheRadioStopped) {
    const struct {
        void (*crash)();
        CrashKind kind;
        uint32_t info1;
    } rows[] = {
        {stop, CRASH_STOP, 17},
        {missBounds, CRASH_TRAP, 0x85},
#if defined(__x86_64__)  // a signal of the host
        {writeToNowhere, CRASH_TRAP, 19},
#endif
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        ASSERT_EQ(sim_Boot(~0u,
                           [&] {
                               nextStart();
                               sysErr_InstallTrapEntry();
                               call(row.crash);
                           }),
                  SIM_STOPPED);
        nextStart();
        EXPECT_TRUE(record().pending);
        EXPECT_EQ(record().kind, row.kind);
        EXPECT_EQ(record().info1, row.info1);
        EXPECT_TRUE(isIn(record().pc, row.crash));
        ASSERT_GT(record().backtraceCount, 2u);
        EXPECT_TRUE(isIn(record().backtrace[0], call));
        memset(osTask_PersistentArea(), 0, BOOT_PERSISTENT_AREA_SIZE);
    }
}

TEST(CrashRecord, FiveStopsInARowMakeTheNextStartACarefulOne) {
    for (unsigned stops = 1; stops <= 5; stops++) {
        ASSERT_EQ(sim_Boot(~0u,
                           [] {
                               nextStart();
                               osTask_TakeRestartFlagB();
                               sysErr_FatalStop();
                           }),
                  SIM_STOPPED);
        EXPECT_EQ(sysErr_FatalCounter(), stops);
        EXPECT_EQ(osTask_RestartFlagA(), stops == 5);
    }
    // A minute without another one, and all is forgotten.
    nextStart();
    osTask_TakeRestartFlagB();
    EXPECT_TRUE(osTask_RestartFlagB());
    sysErr_DumpSaveAtStart();
    sim_RunFor(59'000);
    EXPECT_EQ(sysErr_FatalCounter(), 5);
    sim_RunFor(1'000);
    EXPECT_EQ(sysErr_FatalCounter(), 0);
    EXPECT_FALSE(osTask_RestartFlagA());
}

TEST(CrashRecord, HoldsWhatOthersWereDoing) {
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           sim_StartRadio();
                           sim_RunFor(3000);
                           sysErr_FatalStop();
                       }),
              SIM_STOPPED);
    nextStart();
    const Be32* words = record().dump;
    EXPECT_NE(words[CRASH_WORDS_TIMERS_RUNNING], 0u);
    EXPECT_NE(words[CRASH_WORDS_CP_STATE], 0u);
    EXPECT_NE(words[CRASH_WORDS_DSP_LINK], words[CRASH_WORDS_DSP_LINK + 1]);
    const Be32* afterDsp = words + 1;  // its link has two
    EXPECT_NE(afterDsp[CRASH_WORDS_OPERATING_KIND], 0u);
    EXPECT_NE(afterDsp[CRASH_WORDS_SHUT_DOWN], 0u);
    const Be32* clock = &afterDsp[CRASH_WORDS_REAL_TIME_CLOCK];
    EXPECT_TRUE(std::any_of(clock, clock + 4, [](uint32_t word) { return word != 0; }));
}

TEST(CrashRecord, IsSavedAsAFileByTheNextStart) {
    const struct {
        void (*crash)();
        const char* text;
    } rows[] = {
        {stop, "\"type\": \"error\", \"pc\": "},
        {missBounds, "\"trapType\": 133, \"psr\": "},
    };
    for (const auto& row : rows) {
        ASSERT_EQ(sim_Boot(~0u,
                           [&] {
                               nextStart();
                               call(row.crash);
                           }),
                  SIM_STOPPED);
        ASSERT_EQ(sim_Boot(~0u,
                           [&] {
                               startFiles();
                               sysErr_DumpSaveAtStart();
                               EXPECT_TRUE(sysErr_DumpExists());
                               std::string text;
                               char piece[100];
                               while (sysErr_DumpReadText(piece, text.size(), sizeof piece)) {
                                   text += piece;
                               }
                               EXPECT_TRUE(sim_IsJson(text)) << text;
                               EXPECT_NE(text.find(row.text), std::string::npos) << text;
                           }),
                  SIM_FINISHED);
    }
    startFiles();
    sysErr_DumpSaveAtStart();
    EXPECT_FALSE(sysErr_DumpExists());
    EXPECT_TRUE(sysErr_DumpPendingSaved());
    EXPECT_TRUE(sysErr_DumpFileExists());
    flashFs_FormatIfNeeded();  // from here on the files can be changed
    sysErr_DumpDeleteAsync(nullptr);
    sim_RunFor(1000);
    char text[30];
    EXPECT_EQ(sysErr_DumpReadText(text, 0, sizeof text), 21u);
    EXPECT_STREQ(text, "\"No error dump found\"");
    EXPECT_EQ(sysErr_DumpReadText(text, 21, sizeof text), 0u);
}
