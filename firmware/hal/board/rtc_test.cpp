#include "hal/board/rtc.h"

#include <gtest/gtest.h>

#include "hal/board/spi.h"
#include "sim/board/rtcChip.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"

namespace {

constexpr int64_t NEW_YEARS_EVE = 1'735'689'570;  // 2024-12-31 23:59:30

void start() {
    spi_Init();
    rtc_Init();
}

void keepFor(uint32_t seconds) {  // as IO_LO_HP does
    for (uint32_t i = 0; i < seconds; i++) {
        sim_RunFor(990);
        rtc_Keeper();
    }
}

}  // namespace

TEST(Rtc, CountsDaysAsTheLibraryDoes) {
    for (int32_t seconds = 0; seconds < 0x7FFF0000 - 40'000'000; seconds += 4'567'891) {
        const time_t time = seconds;
        tm expected;
        gmtime_r(&time, &expected);
        const tm calendar = rtc_CalendarOf(seconds);
        char texts[2][40];
        strftime(texts[0], sizeof texts[0], "%F %T %j %u", &expected);
        strftime(texts[1], sizeof texts[1], "%F %T %j %u", &calendar);
        ASSERT_STREQ(texts[1], texts[0]);
        ASSERT_EQ(rtc_SecondsOf(calendar), seconds);
    }
    constexpr int64_t LAST_SECOND = 4'102'444'799;  // 2099-12-31 23:59:59
    EXPECT_EQ(rtc_CalendarOf(LAST_SECOND).tm_year, 199);
    EXPECT_EQ(rtc_CalendarOf(LAST_SECOND).tm_mon, 11);
    EXPECT_EQ(rtc_SecondsOf(rtc_CalendarOf(LAST_SECOND)), LAST_SECOND);
}

TEST(Rtc, TheTimeGoesOnFromTheChipsOwn) {
    rtcChip_Set(NEW_YEARS_EVE);
    start();
    tm calendar;
    EXPECT_EQ(rtc_Now(&calendar), NEW_YEARS_EVE);
    EXPECT_EQ(calendar.tm_mday, 31);
    keepFor(600);
    EXPECT_NEAR(static_cast<double>(rtc_Now() - NEW_YEARS_EVE), 600, 1);
}

TEST(Rtc, ATimeThatIsSetReachesTheChipAndTheNextStart) {
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           rtcChip_LosePower();
                           start();
                           EXPECT_EQ(rtc_Now(), -1);
                           EXPECT_TRUE(rtc_SetTime(rtc_CalendarOf(NEW_YEARS_EVE)));
                           EXPECT_EQ(rtc_Now(), NEW_YEARS_EVE);
                           rtc_Keeper();
                           EXPECT_EQ(rtcChip_Time(), NEW_YEARS_EVE);
                       }),
              SIM_FINISHED);
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           start();
                           EXPECT_NEAR(static_cast<double>(rtc_Now() - NEW_YEARS_EVE), 0, 5);
                       }),
              SIM_FINISHED);
}

TEST(Rtc, ARefreshLeavesATimeAloneThatIsSetMeanwhile) {
    start();
    sim_RunFor(121'000);
    static KernelThread setter;
    static SimEvent inTheMiddle{.run = [](SimEvent*) { cyg_thread_resume(&setter); }};
    const auto set = [](uintptr_t) { EXPECT_TRUE(rtc_SetTime(rtc_CalendarOf(NEW_YEARS_EVE))); };
    cyg_thread_create(5, set, 0, "setter", nullptr, 0, &setter);
    simClock_At(&inTheMiddle, simClock_Now() + 1);  // of the transfer from the chip
    rtc_Keeper();
    EXPECT_EQ(rtc_Now(), NEW_YEARS_EVE);
}

TEST(Rtc, AChipThatDoesNotKeepTimeDoesNotDisturbTheOneThatWasSet) {
    rtcChip_Break();
    start();
    EXPECT_TRUE(rtc_SetTime(rtc_CalendarOf(NEW_YEARS_EVE)));
    keepFor(2 * 3600);  // also past the 71 minutes that 32 bits of microseconds last
    EXPECT_NEAR(static_cast<double>(rtc_Now() - NEW_YEARS_EVE), 7200, 1);
}

TEST(Rtc, AChipThatCountsTwelveHoursHasNoTimeButStartsTheRadio) {
    spi_Init();
    const uint8_t twelveHours[] = {0x10, 0x04};
    spi_Transfer(twelveHours, nullptr, sizeof twelveHours, SPI_RTC);
    rtc_Init();
    EXPECT_EQ(rtc_Now(), -1);
    EXPECT_TRUE(rtc_SetTime(rtc_CalendarOf(NEW_YEARS_EVE)));
    rtc_Keeper();
    EXPECT_TRUE(rtcChip_HasTime());
}

TEST(Rtc, RefusesYearsThatTheChipCannotHold) {
    start();
    EXPECT_FALSE(rtc_SetTime(rtc_CalendarOf(NEW_YEARS_EVE - int64_t{40} * 366 * 86'400)));
}
