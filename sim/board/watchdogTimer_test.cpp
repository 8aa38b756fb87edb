#include "sim/board/watchdogTimer.h"

#include <gtest/gtest.h>

#include "platform/hw.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"

TEST(WatchdogTimer, RestartsARadioThatStopsReloadingIt) {
    hw_ReloadWatchdog();
    sim_RunFor(20'000);  // nothing has started it
    watchdogTimer_Start();
    sim_RunFor(16'000);
    for (int i = 0; i < 10; i++) {
        hw_ReloadWatchdog();
        sim_RunFor(1500);
    }
    EXPECT_EXIT(sim_RunFor(200), testing::ExitedWithCode(RUN_END_WATCHDOG), "");
}
