// Who has called for help is in an emergency until he cancels it, or switches off for longer than a
// moment, whatever happens to his radio meanwhile; and nobody else is.
#include <random>

#include "pers/core/everyMode.h"
#include "platform/osClock.h"
#include "sim/board/panel.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t STARTS_MS = 7000, LONGEST_EMERGENCY_MS = 40'000, DAY_MS = 70'000;

struct Deed {
    uint32_t ms;
    std::string command;
    bool isInEmergency;          // until the next one
    uint32_t supplyFailsMs = 0;  // so much later, as when an engine starts
};

// The button latches, and a second press ends what the first one has begun, as the key does.
std::vector<Deed> dayOf(uint32_t seed) {
    std::mt19937 chance(seed);
    std::vector<Deed> day;
    bool isInEmergency = false, isButtonDown = false;
    uint32_t calledAtMs = 0;
    for (uint32_t ms = STARTS_MS; ms < DAY_MS; ms += STARTS_MS + chance() % 1000) {
        if (isInEmergency && ms > calledAtMs + LONGEST_EMERGENCY_MS) break;
        const auto call = [&] {
            isInEmergency = !isInEmergency;
            calledAtMs = ms;
        };
        const auto add = [&](const std::string& command) {
            day.push_back({ms, command, isInEmergency});
        };
        switch (chance() % 6) {
            case 0:
            case 1:
                call();
                add("hold");
                break;
            case 2:
                isButtonDown = !isButtonDown;
                if (isButtonDown) call();
                add(isButtonDown ? "line 33 1" : "line 33 0");
                break;
            case 3: {
                const uint32_t offMs = 100 + chance() % 4000;
                add("ignition off " + std::to_string(offMs));
                // Behind that the panel keeps the ignition off for as long once more, and an engine
                // starts within a moment.
                if (chance() % 2 != 0)
                    day.back().supplyFailsMs = 1 + chance() % std::min(offMs, 900u);
                ms += offMs;
                break;
            }
            case 4:
                isInEmergency = isInEmergency && isButtonDown;  // which wakes it
                add("ignition off 9000");
                ms += 9000;
                break;
            case 5:
                add(chance() % 2 != 0 ? "watchdog" : "cut");
        }
    }
    return day;
}

void live(const std::vector<Deed>& day) {
    bool isInEmergency = false;
    for (const Deed& deed : day) {
        if (deed.ms > fleetUser_NowMs()) {
            while (fleetUser_NowMs() < deed.ms) sim_RunFor(20);
            EXPECT_EQ(sysman_IsInEmergency(), isInEmergency)
                << "before " << deed.command << " at " << deed.ms << ": " << simPanel_Text();
            if (testing::Test::HasFailure()) return;
            if (deed.command == "watchdog") runEnd_Leave(RUN_END_WATCHDOG);
            static SimEvent cut{.run = [](SimEvent*) { panel_Do("cut"); }};
            if (deed.supplyFailsMs != 0)
                simClock_At(&cut, simClock_Now() + osClock_MsToRaw(deed.supplyFailsMs));
            deed.command == "hold" ? simPanel_Hold("emergency", 1300)
                                   : void(panel_Do(deed.command.c_str()));
        }
        isInEmergency = deed.isInEmergency;
    }
}

}  // namespace

TEST(InterruptionChance, EndsNoEmergencyAndBeginsNone) {
    sim_PlaySeeds(6, [](uint32_t seed) {
        const std::vector<Deed> day = dayOf(seed);
        const SimSite site(seed % 3 == 2 ? "mpt" : "dmr");
        sim_Fleet({{[&] { eachStart_Run([&] { live(day); }); },
                    [=](Personality& pages) {
                        if (seed % 3 != 0)
                            sim_PutIntoSystem(pages, seed % 3 == 2 ? SIM_MPT : SIM_DMR);
                    }}});
    });
}
