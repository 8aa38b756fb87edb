// The whole radio going on and off.
#include <gtest/gtest.h>

#include "cp/task/powerDown.h"
#include "gps/reports/geoZone.h"
#include "hal/board/gpio.h"
#include "pers/channel/userChannel.h"
#include "pers/core/everyMode.h"
#include "pers/core/persNotices.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/directory.h"
#include "settings/powerUp.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "sim/board/headChip.h"
#include "sim/board/panel.h"
#include "sim/board/pins.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/place.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/transmits.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/persStore.h"

namespace {

bool runs() { return !pins_Driven(GPIO_RELEASE_HOLD); }

// What happens outside while the radio is off, when no thread of a test is left.
void lookAtIt(SimEvent*) {
    sim_Note(runs() || headChip_Port(0) != 0 || headChip_ScreenOn() ? 1 : 2);
}
void switchItOn(SimEvent*) { panel_Do("ignition on"); }
SimEvent looking{.run = lookAtIt};
SimEvent switching{.run = switchItOn};

// It waits for a module, for 5 s at most.
void goOffSlowly() {
    sim_StartRadio();
    sim_RunFor(2000);
    osMsg_PostCall(TASK_ID_PERS, [] { EXPECT_TRUE(powerDown_RegisterClient([](void (*)()) {})); });
    panel_Do("ignition off");
    sim_RunFor(1000);
}

void expectCallForHelpAfterRestart() {
    const SimEnd end = sim_Boot(~0u, [] {
        sim_RestartRadio();
        sim_RunFor(8000);
        EXPECT_TRUE(sysman_IsInEmergency());
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

// The radio is at no place: there it is to be on Simplex.
void setSimplexOutside(Personality& pages) {
    sim_SetPlace(pages, ZONE_ACTION_KIND_NONE);
    pages.set(zoneDefault_kind, 0, 0, ZONE_DEFAULT_KIND_CHANNEL);
    pages.set(zoneDefault_value, 0, 0, SIMPLEX);
}

// The radio keeps the channel of the one that it has come to first.
void overlapTwoZones(Personality& pages) {
    constexpr uint32_t DEGREE = 600'000, KM = 20;
    constexpr SceneChannel CHANNELS[] = {WITH_CTCSS, WITH_DCS};
    for (const uint16_t zone : {0, 1}) {
        pages.set(zonePoint_latitude, zone, 0, DEGREE + zone * DEGREE / 30);
        pages.set(zonePoint_longitude, zone, 0, DEGREE);
        pages.set(locationZone_shape, zone, 0, LOCATION_ZONE_SHAPE_CIRCLE);
        pages.set(locationZone_radius, zone, 0, 2 * KM);
        pages.set(locationZone_firstPoint, zone, 0, zone);
        pages.set(locationZone_points, zone, 0, 1);
        pages.set(locationZone_firstEntryAction, zone, 0, zone);
        pages.set(locationZone_entryActions, zone, 0, 1);
        pages.set(zoneAction_kind, zone, 0, ZONE_ACTION_KIND_CHANNEL);
        pages.set(zoneAction_value, zone, 0, CHANNELS[zone]);
    }
    pages.set(options_zonesKeepCurrent, 0, 0, 1);
}

constexpr uint16_t LINE_OF_PIN_34 = 3, LINE_OF_PIN_35 = 4;  // records of table ioLine

// That "line 34 1" turns to this channel.
void setSelector(Personality& pages, SceneChannel channel) {
    constexpr uint16_t PIN_34 = 25, TURNED = 1;
    pages.set(ioLine_function, LINE_OF_PIN_34, 0, INPUT_FN_SELECTOR_FIRST);
    pages.set(selectorLine_line, 0, 0, PIN_34);
    pages.set(selectorCode_kind, TURNED, 0, SELECTOR_CODE_KIND_CHANNEL_ENTRY);
    pages.set(selectorCode_value, TURNED, 0, channel);
}

}  // namespace

TEST(Power, IgnitionAndSupplyDecideWhetherTheRadioStarts) {
    const struct {
        const char* board;
        bool runs;
    } cases[] = {
        {"supply 5000", false}, {"supply 5700", false}, {"supply 6100", true},
        {"supply 7500", true},  {"supply 9100", false}, {"ignition off", false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.board);
        const SimEnd end = sim_Boot(~0u, [&row] {
            panel_Do(row.board);
            sim_StartRadio();
            sim_RunFor(300'000);  // in which nobody misses its pings
            EXPECT_EQ(runs(), row.runs);
            panel_Do("supply 7500");
            panel_Do("ignition on");
            sim_RunFor(500);
            EXPECT_TRUE(runs());
        });
        EXPECT_EQ(end, SIM_FINISHED);
    }
}

TEST(Power, TheIgnitionSwitchesTheRadioOffAndOn) {
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(1000);
        EXPECT_TRUE(runs());
        EXPECT_NE(headChip_Port(0), 0);  // a light
        EXPECT_TRUE(headChip_ScreenOn());
        panel_Do("ignition off");
        simClock_At(&looking, simClock_Now() + osClock_MsToRaw(60'000));
        simClock_At(&switching, simClock_Now() + osClock_MsToRaw(61'000));
        sim_RunFor(100'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
    EXPECT_EQ(sim_Noted(), 2u);
}

TEST(Power, GoesOffWhateverItIsDoing) {
    sim_MakeRadio();
    for (uint32_t ms = 0; ms < 1200; ms += 50) {
        SCOPED_TRACE(ms);
        const SimEnd end = sim_Boot(~0u, [ms] {
            sim_StartRadio();
            sim_RunFor(ms);
            panel_Do("ignition off");
            simClock_At(&switching, simClock_Now() + osClock_MsToRaw(8000));
            sim_RunFor(100'000);
        });
        EXPECT_EQ(end, SIM_RESTARTED);
    }
}

TEST(Power, AFailingSupplyWaitsForNoModule) {
    sim_MakeRadio();
    const SimEnd end = sim_Boot(~0u, [] {
        goOffSlowly();
        simClock_At(&looking, simClock_Now() + osClock_MsToRaw(500));
        simClock_At(&switching, simClock_Now() + osClock_MsToRaw(8000));
        pers_Post(PowerDownRequest{.reason = POWER_DOWN_SUPPLY});
        sim_RunFor(100'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
    EXPECT_EQ(sim_Noted(), 2u);
}

TEST(Power, AnEngineStartLeavesItsUserWhereHeIsAndASwitchOnDoesNot) {
    static constexpr uint16_t SITE = 7;
    constexpr const char* ENGINE_START = "ignition off 800";
    constexpr const char* BREAKS[] = {ENGINE_START, ENGINE_START, "ignition off 20000",
                                      ENGINE_START};
    struct Memory {
        unsigned starts;
        char shown[80];
    };
    const struct {
        const char* decidedBy;  // where a switch-on begins
        void (*setUp)(Personality& pages);
        void (*begin)() = [] {};
        void (*onEachStart)() = [] {};
    } cases[] = {
        {"the channel for it", [](Personality& pages) { pages.set(powerUp_last, 0, 0, 0); }},
        {"the channel for it, though a contact leads to a hidden one",
         [](Personality& pages) {
             constexpr uint16_t HOME = 0;
             pages.set(powerUp_last, 0, 0, 0);
             pages.set(channel_hidden, WITH_CTCSS, 0, 1);
             pages.set(entryAddress_reference, HOME, 0, WITH_CTCSS);
         },
         [] { user_Chooses("Contacts/Home/Call"); }},
        {"the home group",
         [](Personality& pages) {
             constexpr uint32_t AT_SWITCH_ON = 1;
             sim_PutIntoSystem(pages, SIM_DMR);
             pages.set(ownUnit_homePolicy, SIM_DMR, 0, AT_SWITCH_ON);
         }},
        {"a location zone", setSimplexOutside},
        {"the first of two location zones", overlapTwoZones,
         [] {
             panel_Do("gnss fix 1.04 1");
             sim_RunFor(4000);
             panel_Do("gnss fix 1.017 1");
         }},
        {"a location zone of a site",  // which is found behind the position
         [](Personality& pages) {
             setSimplexOutside(pages);
             pages.set(locationZone_shape, 0, 0, LOCATION_ZONE_SHAPE_SITE);
             pages.set(locationZone_site, 0, 0, SITE);
             pages.set(zoneAction_kind, 0, 0, ZONE_ACTION_KIND_CHANNEL);
             pages.set(zoneAction_value, 0, 0, WITH_CTCSS);
         },
         [] {}, [] { osMsg_Call<geoZone_SetSiteValue>(TASK_ID_PERS, SITE); }},
        {"an automatic zone",
         [](Personality& pages) {
             setSimplexOutside(pages);
             pages.set(options_autoZone, 0, 0, 1);
             pages.set(options_enableAgainSeconds, 0, 0, 300);
         }},
        {"a selector and a latching switch",
         [](Personality& pages) {
             setSelector(pages, SELECTIVE);
             pages.set(ioLine_function, LINE_OF_PIN_35, 0, INPUT_FN_CHANNEL_RECALL);
             pages.set(ioLine_parameter1, LINE_OF_PIN_35, 0, WITH_CTCSS);
         },
         [] {
             panel_Do("line 34 1");
             panel_Do("line 35 1");
         }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.decidedBy);
        const FleetMemory<Memory> memory;
        const auto part = [&] {
            auto& [starts, shown] = memory.records[0];
            sim_RunFor(4000);
            row.onEachStart();
            sim_RunFor(4000);
            const bool isWhereItWas = simPanel_Text() == shown;
            if (starts != 0) {
                EXPECT_EQ(isWhereItWas, BREAKS[starts - 1] == ENGINE_START)
                    << starts << ": " << simPanel_Text();
            }
            if (starts == std::size(BREAKS)) return;
            if (starts == 0) row.begin();
            if (starts == 1) simPanel_Press("down");  // behind Selective: to a scan
            snprintf(shown, sizeof shown, "%s", user_Waits(8000).c_str());
            eachStart_GoOff(BREAKS[starts++]);
        };
        sim_Fleet({{[&] { eachStart_Run(part); }, row.setUp}});
    }
}

TEST(Power, ALocationZoneCountsAtSwitchOnThoughTheEngineStartsBeforeTheFirstFix) {
    const FleetMemory<unsigned> starts;
    const auto part = [&] {
        const unsigned start = starts.records[0]++;
        sim_RunFor(start == 1 ? 1000 : 8000);
        if (start == 0) {
            simPanel_Press("down");
            EXPECT_FALSE(user_Waits(3000).starts_with("Simplex"));
            eachStart_GoOff("ignition off 20000");
        }
        if (start == 1) eachStart_GoOff("ignition off 800");
        EXPECT_TRUE(user_Waits(0).starts_with("Simplex")) << simPanel_Text();
    };
    sim_Fleet({{[&] { eachStart_Run(part); },
                [](Personality& pages) {
                    setSimplexOutside(pages);
                    pages.set(options_zoneMarginMetres, 0, 0, 0);
                }}});
}

TEST(Power, WhoeverComesBackFromHisSystemBeginsOnTheChannelForSwitchOn) {
    const FleetMemory<unsigned> starts;
    const auto part = [&] {
        constexpr const char* CHANGES[] = {"Settings/Trunked mode", "Settings/Conventional mode"};
        const unsigned start = starts.records[0]++;
        sim_RunFor(8000);
        if (start == std::size(CHANGES)) {
            EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
            return;
        }
        if (start == 0) simPanel_Press("down");
        user_Chooses(CHANGES[start]);
        simPanel_Press("right");
        eachStart_AwaitEnd();
    };
    const auto beginsAnew = [](Personality& pages) { pages.set(powerUp_last, 0, 0, 0); };
    sim_Fleet({{[&] { eachStart_Run(part); }, beginsAnew}});
}

TEST(Power, AnEngineStartLosesNoChoiceThatWaitsForTheEndOfSpeech) {
    static constexpr auto byPlace = [](Personality& pages) {
        sim_SetPlace(pages, ZONE_ACTION_KIND_CHANNEL, WITH_CTCSS);
    };
    const std::pair<const char*, void (*)(Personality&)> choices[] = {
        {"line 34 1", [](Personality& pages) { setSelector(pages, WITH_CTCSS); }},
        {"gnss fix 1 1", byPlace},
        {"gnss fix 1 1",
         [](Personality& pages) {
             byPlace(pages);
             sim_PutIntoSystem(pages, SIM_MPT);
         }},
    };
    for (const auto& [choose, setUp] : choices) {
        SCOPED_TRACE(choose);
        const FleetMemory<unsigned> starts;
        const auto part = [&] {
            const bool isFirst = starts.records[0]++ == 0;
            sim_RunFor(6000);
            if (!isFirst) {
                EXPECT_TRUE(simPanel_Text().starts_with("CTCSS")) << simPanel_Text();
                return;
            }
            panel_Do("talk on");
            sim_RunFor(1000);
            panel_Do(choose);
            sim_RunFor(5000);
            EXPECT_FALSE(simPanel_Text().starts_with("CTCSS"));
            eachStart_GoOff("ignition off 800");
        };
        sim_Fleet({{[&] { eachStart_Run(part); }, setUp}});
    }
}

// Else nobody hears whoever talks hands-free, or all hear whoever doesn't.
TEST(Power, HandsFreeStaysAsItsUserHasItUntilHeSwitchesTheRadioOff) {
    constexpr uint32_t START_MS = 6000;
    enum Start : unsigned { FIRST, BEHIND_ENGINE_START, IN_SYSTEM, BACK_ON_CHANNEL, SWITCHED_ON };
    for (const bool isOnAtStart : {false, true}) {
        const FleetMemory<unsigned> starts;
        const auto part = [&] {
            const unsigned start = starts.records[0]++;
            sim_RunFor(START_MS);
            if (start == FIRST)
                pers_Post(DetectorRequest{.operation = DETECTOR_SWITCH, .value = !isOnAtStart});
            sim_RunFor(1000);
            if (start != IN_SYSTEM) {
                panel_Do("speak on");
                EXPECT_EQ(sim_TransmitsWithin(1000), isOnAtStart == (start == SWITCHED_ON))
                    << start;
                panel_Do("speak off");
                sim_RunFor(1000);
            }
            if (start == SWITCHED_ON) return;
            if (start == FIRST) eachStart_GoOff("ignition off 800");
            if (start == BACK_ON_CHANNEL) eachStart_GoOff("ignition off 20000");
            pers_Post(SystemChoice{.trunked = start == BEHIND_ENGINE_START});
            eachStart_AwaitEnd();
        };
        sim_Fleet(
            {{[&] { eachStart_Run(part); },
              [=](Personality& pages) { pages.set(voiceKeying_atStart, 0, 0, isOnAtStart); }}});
    }
}

TEST(Power, AnEmptyBatteryDecidesOnlyAboutTheNextStart) {
    constexpr uint16_t FIXED = 1, LAST = 2;
    Personality pages = pages_Default();
    pages.set(powerUp_last, 0, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController().ask("g010002", 3000);
        osMsg_PostCall(TASK_ID_PERS, [] {
            constexpr uint8_t WAS_EMPTY = 1;
            EXPECT_TRUE(persStore_BeginWrite());
            persStore_SaveItem(PERS_ITEM_REPORT_PENDING, &WAS_EMPTY, sizeof WAS_EMPTY);
            persStore_EndWrite();
        });
        sim_RunFor(1000);
    }));
    for (const uint16_t channel : {LAST, FIXED}) {
        EXPECT_TRUE(sim_WithSameRadio([channel] {
            sim_RunFor(3000);
            EXPECT_EQ(pers_GetUserChannel(), channel);
        }));
    }
}

// An engine that starts takes the ignition away for a moment.
TEST(Power, WhoCallsForHelpWhileItGoesOffAndOnAgainIsHeard) {
    sim_MakeRadio();
    const SimEnd end = sim_Boot(~0u, [] {
        goOffSlowly();
        panel_Do("key emergency down");
        sim_RunFor(1500);
        panel_Do("ignition on");
        sim_RunFor(100'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
    expectCallForHelpAfterRestart();
}

// A moment later his button would have woken it.
TEST(Power, WhoCallsForHelpAsItGoesOffIsHeard) {
    sim_MakeRadio();
    const SimEnd end = sim_Boot(~0u, [] {
        goOffSlowly();
        panel_Do("line 33 1");
        sim_RunFor(800);
        panel_Do("line 33 0");
        simClock_At(&switching, simClock_Now() + osClock_MsToRaw(60'000));
        sim_RunFor(100'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
    expectCallForHelpAfterRestart();
}

TEST(Power, WhoTouchesTheOrangeKeyAsItGoesOffAndOnAgainCallsNobody) {
    const struct {
        uint32_t ms;
        const char* then;
        uint32_t againMs;
    } touches[] = {{200, "ignition off 300", 100}, {800, "ignition off 60000", 800}};
    for (const auto& touch : touches) {
        sim_MakeRadio();
        const SimEnd end = sim_Boot(~0u, [&] {
            sim_StartRadio();
            sim_RunFor(5000);
            panel_Do("key emergency down");
            sim_RunFor(touch.ms);
            panel_Do(touch.then);
            sim_RunFor(100'000);
        });
        EXPECT_EQ(end, SIM_RESTARTED);
        const SimEnd next = sim_Boot(~0u, [&] {
            panel_Do("key emergency down");
            sim_RestartRadio();
            sim_RunFor(touch.againMs);
            panel_Do("key emergency up");
            sim_RunFor(8000);
            EXPECT_FALSE(sysman_IsInEmergency()) << touch.then;
        });
        EXPECT_EQ(next, SIM_FINISHED);
    }
}
