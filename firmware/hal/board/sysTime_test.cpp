#include "hal/board/sysTime.h"

#include <gtest/gtest.h>

#include "hal/board/rtc.h"
#include "hal/board/spi.h"
#include "platform/BaseLibrary/sidata.h"
#include "sim/board/rtcChip.h"
#include "sim/sim.h"

namespace {

TestCommandResult run(const char* line) {
    TestCommandBlock command{};
    EXPECT_TRUE(sidata_SetCommandLine(line, command.parameters));
    TestCommandResult result{};
    sidata_ResultInit(result, 62);
    sysTime_TestCommand(command, result);
    return result;
}

unsigned calls;
TimeSource source;

void onTime(const tm&, TimeSource state, bool valid) {
    calls += valid;
    source = state;
}

}  // namespace

TEST(SysTime, TheConsoleShowsAndSetsIt) {
    const struct {
        const char* line;
        TestStatus status;
        const char* text;  // null: none
    } cases[] = {
        {"", TEST_STATUS_OK, "RTC does NOT have valid time."},
        {"2024-12-31", TEST_STATUS_BAD_PARAMETER,
         "RTC does NOT have valid time, please specify date AND time.."},
        {"2023-02-31 10:00:00", TEST_STATUS_BAD_PARAMETER, "Invalid date/time string"},
        {"2100-01-01 10:00:00", TEST_STATUS_BAD_PARAMETER, "Invalid date/time string"},
        {"2024-12-31 23:59", TEST_STATUS_BAD_PARAMETER, "Invalid date/time string"},
        {"2024-12-31 23:59:30", TEST_STATUS_OK, nullptr},
        {"", TEST_STATUS_OK, "2024-12-31 23:59:30"},
        {"2099-02-28", TEST_STATUS_OK, nullptr},
        {"", TEST_STATUS_OK, "2099-02-28 23:59:30"},
        {"1 2 3", TEST_STATUS_BAD_PARAMETER, nullptr},
    };
    rtcChip_LosePower();
    spi_Init();
    rtc_Init();
    for (const auto& row : cases) {
        SCOPED_TRACE(row.line);
        const TestCommandResult result = run(row.line);
        EXPECT_EQ(result.status, row.status);
        const bool hasText = sidata_HasFlavour(result.values, sidata_FLAVOUR_STRING);
        EXPECT_STREQ(hasText ? sidata_GetText(result.values) : nullptr, row.text);
    }
}

TEST(SysTime, TellsOneListenerNowAndThen) {
    spi_Init();
    rtc_Init();
    sim_StartTask(TASK_ID_PERS, nullptr);
    sysTime_SetListener(onTime);  // without effect: automatic time is off
    sysTime_SetEnabled(true);
    sysTime_SetSource(true);
    EXPECT_EQ(calls, 0u);
    sysTime_StartPeriodic(60, onTime);
    sim_RunFor(121'000);
    EXPECT_EQ(calls, 2u);
    sysTime_SetSource(true);
    sysTime_SetSource(false);  // told once only
    EXPECT_EQ(calls, 3u);
    EXPECT_EQ(source, TIME_SOURCE_AUTOMATIC);
}
