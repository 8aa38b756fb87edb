#include "platform/sysErr.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osVersion.h"
#include "sim/board/norFlash.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"
#include "sim/testing/jsonCheck.h"
#include "sim/testing/powerCut.h"
#include "storage/flash/flash.h"

namespace {

std::string readLog(size_t pageSize = 300) {
    std::string text;
    uint32_t position = 0;
    for (bool end = false; !end;) {
        std::string page(pageSize, 0);
        end = sysErr_LogToJson(page.data(), page.size(), &position);
        text += page.c_str();
    }
    EXPECT_TRUE(sim_IsJson(text)) << text;
    return text;
}

size_t occurrences(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at++) count++;
    return count;
}

std::string event(int code) { return "\"line\":" + std::to_string(code) + ","; }

}  // namespace

TEST(ErrorLog, ReadsTheSameInPagesOfAnySize) {
    sim_StartErrorLog();
    sysErr_LogSetClock(123, 86'400);
    sysErr_Record(41, 0xABC, 7);
    sysErr_LogText("a \"quoted\"\ttext\\");
    sysErr_RecordAt(nullptr, -5, 0, 0);
    sim_RunFor(10);
    const std::string text = readLog(4096);
    const char* const parts[] = {
        "[{\"tag\":2,\"boots\":1,\"FWVERSION\":\"QPD4F_E00_Unknown\"},\n",
        "{\"tag\":7,\"time_us\":123,\"date_time\":\"1970-01-02 00:00:00\"},\n",
        "{\"tag\":8,\"line\":41,\"time_us\":",
        ",\"aux1\":\"0xabc\",\"aux2\":\"0x7\",\"backTrace\":[\"0x",
        "{\"tag\":4,\"msg\":\"a \\\"quoted\\\"\\u0009text\\\\\"},\n",
        "{\"tag\":8,\"line\":-5,",
        "]}]\n",
    };
    size_t at = 0;
    for (const char* part : parts) {
        at = text.find(part, at);
        ASSERT_NE(at, std::string::npos) << part << " is not in " << text;
    }
    EXPECT_EQ(sysErr_LogRecordCount(), 3);
    for (size_t size = 250; size < 400; size += 7) EXPECT_EQ(readLog(size), text);
}

TEST(ErrorLog, CountsTheStartsOfEachVersion) {
    const struct {
        const char* version;
        unsigned starts;
        std::string counts;
    } steps[] = {
        {"1.0.0.1", 1, "\"boots\":1,\"FWVERSION\":\"QPD4F_E00_1.0.0.1\""},
        {"1.0.0.1", 15, "\"boots\":16,\"FWVERSION\":\"QPD4F_E00_1.0.0.1\""},
        {"1.0.0.1", 2, "\"boots\":9999,\"FWVERSION\":\"QPD4F_E00_1.0.0.1\""},
        {"a.version.far.too.long.to.fit", 2,
         "\"boots\":9999,\"FWVERSION\":\"QPD4F_E00_1.0.0.1\"},\n"
         "{\"tag\":2,\"boots\":2,\"FWVERSION\":\"QPD4F_E00_a.version.far.too.lo"},
    };
    for (const auto& step : steps) {
        for (unsigned i = 1; i <= step.starts; i++) {
            ASSERT_EQ(sim_Boot(~0u,
                               [&] {
                                   baseLib_VersionSet("Q", step.version);
                                   sim_StartErrorLog();
                                   if (i < step.starts) return;
                                   EXPECT_NE(readLog().find(step.counts), std::string::npos)
                                       << readLog();
                               }),
                      SIM_FINISHED);
        }
    }
}

TEST(ErrorLog, LosesNoFinishedRecordToAPowerCut) {
    auto record = [] {
        sim_StartErrorLog();
        for (int code = 100; code < 104; code++) {
            sysErr_Record(code);
            sim_RunFor(10);
            sim_Note(static_cast<uint32_t>(code));
        }
    };
    auto check = [] {
        sim_StartErrorLog();
        sysErr_Record(999);
        sim_RunFor(10);
        const std::string text = readLog();
        for (int code = 100; code <= static_cast<int>(sim_Noted()); code++) {
            EXPECT_EQ(occurrences(text, event(code)), 1u) << text;
        }
        EXPECT_EQ(occurrences(text, event(999)), 1u) << text;
    };
    sim_CutPowerEverywhere(sim_StartErrorLog, record, check);
}

TEST(ErrorLog, KeepsTheLastRecordsBeforeACrash) {
    ASSERT_EQ(sim_Boot(~0u, sim_StartErrorLog), SIM_FINISHED);
    static unsigned left;  // flash operations before the radio stops
    SimEnd end = SIM_STOPPED;
    for (unsigned stopAt = 1; end != SIM_FINISHED; stopAt++) {
        end = sim_Boot(~0u, [=] {
            sim_StartErrorLog();
            left = stopAt;
            runEnd_Watch(nullptr);  // the stop is no news
            flashCells_Watch([](const FlashStep&) {
                if (--left == 0) sysErr_FatalStop();
            });
            const SchedulerLock lock;
            sysErr_Record(static_cast<int>(2 * stopAt));
            sysErr_Record(static_cast<int>(2 * stopAt + 1));
        });
        ASSERT_NE(end, SIM_FAILED);
        ASSERT_EQ(sim_Boot(~0u,
                           [=] {
                               sim_StartErrorLog();
                               const std::string text = readLog();
                               for (unsigned code = 2; code < 2 * stopAt + 2; code++) {
                                   EXPECT_EQ(occurrences(text, event(static_cast<int>(code))), 1u)
                                       << "stopped in flash operation " << stopAt << "\n"
                                       << text;
                               }
                           }),
                  SIM_FINISHED);
    }
}

TEST(ErrorLog, ABlockThatTakesNoWritesStopsNothing) {
    static bool takesPrograms, takesErases, isWorn;
    const auto fails = [](const FlashStep& step) {
        return isWorn && !(step.kind == FLASH_STEP_ERASE ? takesErases : takesPrograms);
    };
    for (const bool programs : {false, true}) {
        takesPrograms = programs;
        takesErases = !programs;
        for (int start = 0; start < 3; start++) {
            isWorn = start > 0;
            EXPECT_EQ(sim_Boot(~0u,
                               [&] {
                                   norFlash_FailWhen(fails);
                                   sim_StartErrorLog();
                                   sysErr_Record(41);
                                   sim_RunFor(10);
                                   sysErr_LogFormat();
                                   sysErr_Record(42);
                                   sim_RunFor(1'000);
                               }),
                      SIM_FINISHED);
        }
    }
}

TEST(ErrorLog, IsClearedWhileARecordIsBeingWritten) {
    sim_StartErrorLog();
    {
        const SchedulerLock lock;
        sysErr_Record(1);
        sysErr_Record(2);
        sysErr_LogFormat();
        EXPECT_TRUE(sysErr_LogAwaitsFormat());
    }
    sim_RunFor(10);
    EXPECT_FALSE(sysErr_LogAwaitsFormat());
    sysErr_Record(3);
    sim_RunFor(10);
    const std::string text = readLog();
    EXPECT_EQ(text.find(event(1)), std::string::npos) << text;
    EXPECT_NE(text.find(event(3)), std::string::npos) << text;
    EXPECT_EQ(sysErr_LogRecordCount(), 1);
}
