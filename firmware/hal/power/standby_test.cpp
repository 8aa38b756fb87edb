#include "hal/power/standby.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "sim/board/panel.h"
#include "sim/board/pins.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"

namespace {

constexpr uint32_t WAKING_FUNCTION = 1;
constexpr uint32_t WAKING_PIN = 5;
constexpr StandbyLineOps lines = {
    .isAssigned = [](uint32_t function) { return function == WAKING_FUNCTION; },
    .isActive = [](uint32_t) { return !pins_Level(WAKING_PIN); },
};

struct Case {
    bool forIgnition;
    const char* commands[5];  // one a second
    uint32_t startsAfter;     // so many of them; 0: it stays off
};
constexpr Case cases[] = {
    {true, {"ignition off", "ignition on"}, 2},
    {true, {"ignition off", "supply 5000", "ignition on", "supply 7500"}, 4},
    {true, {"ignition off", "line 5 0", "supply 5000", "supply 7500"}, 0},
    {false, {"ignition on", "supply 5000", "supply 7500", "line 5 0"}, 4},
    {false, {"supply 5000", "supply 7500", "ignition off", "ignition on"}, 4},
};

const char* const* command;
uint32_t done;

void doNext(SimEvent* event) {
    if (*command == nullptr) _exit(0);
    sim_Note(++done);
    panel_Do(*command++);
    simClock_At(event, simClock_Now() + osClock_MsToRaw(1000));
}
SimEvent next{.run = doNext};

}  // namespace

TEST(Standby, StartsTheRadioForWhatItWaitsFor) {
    for (const Case& row : cases) {
        SCOPED_TRACE(&row - cases);
        const SimEnd end = sim_Boot(~0u, [&row] {
            sim_StartRadio();
            sim_RunFor(500);
            standby_SetLineOps(&lines);
            command = row.commands;
            doNext(&next);
            osTask_PowerDown(row.forIgnition);
        });
        EXPECT_EQ(end, row.startsAfter == 0 ? SIM_FINISHED : SIM_RESTARTED);
        if (row.startsAfter != 0) {
            EXPECT_EQ(sim_Noted(), row.startsAfter);
        }
    }
}
