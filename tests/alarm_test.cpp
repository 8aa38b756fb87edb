// A whole radio on the belt of somebody who falls, works alone or talks hands-free.
#include <gtest/gtest.h>

#include "hal/board/rtc.h"
#include "pers/core/persEvents.h"
#include "pers/core/supplyLoss.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/board/rtcChip.h"
#include "sim/board/switchOnDate.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

std::string told;

void overhear() {
    sim_OverhearPers([](const TaskMessageBody& body) {
        constexpr const char* phases[] = {"idle ",   "watching ",  "warning ", "alarm ",
                                          "repeat ", "suspended ", "stopped ", "not here "};
        constexpr const char* results[] = {"off ", "on ", "busy ", "fixed ", "refused ", "", ""};
        if (const auto* notice = sim_As<AlarmPhaseNotice>(body)) told += phases[notice->phase];
        if (const auto* answer = sim_As<AlarmAnswer>(body); answer && answer->code == 0)
            told += results[answer->result];
        if (body.id == EmergencyRequest::ID) told += "EMERGENCY ";
        if (body.id == PERS_ALARM_CALL) told += "call ";
    });
}

std::string after(uint32_t ms) {
    sim_RunFor(ms);
    return std::exchange(told, "");
}

void move(uint32_t ms) {
    for (uint32_t at = 0; at < ms; at += 1000) {
        panel_Do("tilt -200 150 0");
        sim_RunFor(500);
        panel_Do("tilt -256 0 0");
        sim_RunFor(500);
    }
}
void lie() { panel_Do("tilt 0 0 256"); }
void stand() { panel_Do("tilt -256 0 0"); }

Personality watching(ParamManDownMachines machines,
                     ParamManDownFeature feature = MAN_DOWN_FEATURE_ON) {
    Personality pages = pages_Default();
    pages.set(manDown_feature, 0, 0, feature);
    pages.set(manDown_machines, 0, 0, machines);
    pages.set(manDown_inactiveSeconds, 0, 0, 60);
    return pages;
}
Personality callingSilently() {
    Personality pages = watching(MAN_DOWN_MACHINES_TILT);
    pages.set(manDown_action, 0, 0, MAN_DOWN_ACTION_SILENT_EMERGENCY);
    return pages;
}

bool transmits() { return rfBlock_OnAir().keyed; }

}  // namespace

TEST(Alarm, ARadioThatStaysDownCallsForHelp) {
    EXPECT_TRUE(sim_WithNewRadio(watching(MAN_DOWN_MACHINES_TILT), [] {
        overhear();
        for (int i = 0; i < 30; i++) {  // moments don't add up
            lie();
            sim_RunFor(i % 2 == 0 ? 700 : 9000);
            stand();
            sim_RunFor(1000);
        }
        EXPECT_EQ(after(0).find("warning"), std::string::npos);
        lie();
        EXPECT_EQ(after(15'000), "watching warning ");
        simPanel_Press("left");  // he still can, so it begins anew
        EXPECT_EQ(after(12'000), "watching warning ");
        stand();
        EXPECT_EQ(after(10'000), "idle ");
        lie();
        EXPECT_EQ(after(16'000), "watching warning ");
        EXPECT_TRUE(after(1000).starts_with("alarm EMERGENCY "));
    }));
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        overhear();
        lie();
        EXPECT_EQ(after(30'000), "");
    }));
}

TEST(Alarm, CallsForHelpAlsoWhileAScanStandsWhereItCannot) {
    constexpr uint16_t TRACKED = 5;
    for (const bool onlyReceives : {false, true}) {
        SCOPED_TRACE(onlyReceives);
        Personality pages = watching(MAN_DOWN_MACHINES_TILT);
        if (onlyReceives) {
            pages.set(channel_transmitHz, REPEATER, 0, 0);
        } else {
            pages.set(channel_profile, REPEATER, 0, TRACKED);
            pages.set(profile_emergencyAllowed, TRACKED, 0, 0);
        }
        scene_SetMembers(pages, LIST_WATCH, {REPEATER, SIMPLEX});
        pages.set(powerUp_mode, 0, 0, POWER_UP_MODE_SCAN_LIST);
        pages.set(powerUp_scanList, 0, 0, LIST_WATCH);
        EXPECT_TRUE(sim_WithNewRadio(pages, [] {
            lie();
            for (int overs = 0; overs < 3; overs++) {
                scene_Carrier(REPEATER);
                sim_RunFor(5000);
                scene_Silence(REPEATER);
                sim_RunFor(5000);
            }
            EXPECT_TRUE(pers_AreBothFlagsSet());
        }));
    }
}

// Either the scan's channels or his own one know no emergency.
TEST(Alarm, WatchesOverWhoeverChoosesAChannelAmidAScan) {
    constexpr uint16_t ANALOG = 1, SELECTIVE = 2;
    constexpr std::pair<ParamManDownMachines, uint16_t> rows[] = {
        {MAN_DOWN_MACHINES_TILT, ANALOG},
        {MAN_DOWN_MACHINES_TILT, SELECTIVE},
        {MAN_DOWN_MACHINES_INACTIVITY, ANALOG}};
    for (const auto& [machines, without] : rows) {
        SCOPED_TRACE(without);
        Personality pages = watching(machines);
        pages.set(profile_emergencyAllowed, without, 0, 0);
        EXPECT_TRUE(sim_WithNewRadio(pages, [] {
            overhear();
            user_Presses("f2");
            user_Waits(3000);
            user_Presses("5 right");
            EXPECT_EQ(user_Waits(1000), "Scan / Scanning / Zones  Menu");
            lie();
            EXPECT_TRUE(after(80'000).find("EMERGENCY") != std::string::npos);
        }));
    }
}

TEST(Alarm, WatchesOverSomebodyWhoseRadioGoesOffWhenNobodyUsesIt) {
    Personality pages = watching(MAN_DOWN_MACHINES_TILT);
    pages.set(radio_idleMinutes, 0, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        sim_RunFor(150'000);
        lie();
        sim_RunFor(20'000);
        EXPECT_TRUE(transmits());
    }));
    pages.set(manDown_action, 0, 0, MAN_DOWN_ACTION_TRUNKED_CALL);  // it lasts: nobody ends it here
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        lie();
        sim_RunFor(150'000);
    }));
}

TEST(Alarm, ReachesOthersAlsoFromSomebodyWhoLiesOnHisTalkKey) {
    Personality pages = watching(MAN_DOWN_MACHINES_TILT);
    pages.set(profile_timeoutSeconds, 1, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        buttons_Talk(true);
        lie();
        sim_RunFor(30'000);
        EXPECT_TRUE(pers_AreBothFlagsSet());
        EXPECT_TRUE(transmits());
        sim_RunFor(10'000);
        EXPECT_FALSE(transmits()) << "nobody can answer";
    }));
}

TEST(Alarm, DoesNotEndAnEmergencyThatRunsQuietly) {
    EXPECT_TRUE(sim_WithNewRadio(watching(MAN_DOWN_MACHINES_TILT), [] {
        overhear();
        pers_Post(ChannelPair{.first = 1});
        pers_Post(EmergencyInput{});
        lie();
        EXPECT_TRUE(after(17'500).ends_with("alarm EMERGENCY "));
        EXPECT_TRUE(pers_AreBothFlagsSet());
    }));
}

TEST(Alarm, WhoeverCallsForHelpHimselfEndsNoSilentOneThatHeDoesntKnowOf) {
    Personality pages = callingSilently();
    constexpr struct {
        const char *pressed, *released;
        bool alsoEnds;
    } buttons[] = {{"key emergency down", "key emergency up", true},
                   {"line 33 1", "line 33 0", true},
                   {"line 33 1", "line 33 0", false}};
    for (const auto& [pressed, released, alsoEnds] : buttons) {
        SCOPED_TRACE(testing::Message() << pressed << " " << alsoEnds);
        constexpr uint16_t EMERGENCY_LINE = 2;
        pages.set(ioLine_parameter2, EMERGENCY_LINE, 0, alsoEnds);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            lie();
            sim_RunFor(25'000);
            EXPECT_TRUE(pers_AreBothFlagsSet());
            EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
            stand();
            for (const bool calls : {true, false}) {
                panel_Do(pressed);
                sim_RunFor(1500);
                panel_Do(released);
                sim_RunFor(1500);
                const bool goesOn = calls || !alsoEnds;
                EXPECT_EQ(pers_AreBothFlagsSet(), goesOn);
                EXPECT_EQ(simPanel_Text().starts_with("Emergency"), goesOn) << simPanel_Text();
            }
        }));
    }
}

// There are his colleagues, and perhaps the only repeater in reach.
TEST(Alarm, WhoeverCallsForHelpBehindASilentCallOutOfAScanIsHeardWhereThatWas) {
    const auto worker = [] {
        scene_GoesOnCalling("CTCSS", 35'000, [] {
            sim_RunUntil(2000);
            scene_HearInScan(LIST_WATCH, WITH_CTCSS);
            lie();
            sim_RunFor(25'000);
            EXPECT_TRUE(pers_AreBothFlagsSet());
            stand();
            panel_Do("key emergency down");
        });
    };
    sim_Fleet({{worker, [](Personality& pages) {
                    pages = callingSilently();
                    pages.set(powerUp_channel, 0, 0, REPEATER);
                    pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_LAST_ACTIVE);
                }}});
}

// He doesn't know that his radio has called, and would not find out why it is mute.
TEST(Alarm, WhoeverComesToAmidASilentCallOfHisRadioMayTalkAndIsWatchedOverAgain) {
    Personality pages = callingSilently();
    pages.set(emergency_silentRestarts, 0, 0, 1);
    for (const bool isReset : {false, true}) {  // by a dispatcher
        SCOPED_TRACE(isReset);
        EXPECT_TRUE(sim_WithNewRadio(pages, [isReset] {
            lie();
            sim_RunFor(32'000);
            EXPECT_TRUE(pers_AreBothFlagsSet());
            EXPECT_FALSE(transmits());
            buttons_Talk(true);
            sim_RunFor(1000);
            EXPECT_TRUE(transmits());
            buttons_Talk(false);
            EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
            if (isReset) osMsg_Call<emergency_OnRemoteReset>(TASK_ID_PERS, true);
            const auto runsAfter = [](bool runs, uint32_t ms) {
                for (uint32_t at = 0; at < ms && pers_AreBothFlagsSet() != runs; at += 100)
                    sim_RunFor(100);
                return pers_AreBothFlagsSet() == runs;
            };
            EXPECT_TRUE(runsAfter(false, 90'000));
            EXPECT_TRUE(runsAfter(true, 30'000)) << "he lies again";
        }));
    }
}

// The battery may lose contact as he falls.
TEST(Alarm, WhoeverComesToMayTalkAlsoWhereHisRadioHasRestartedAmidItsSilentCall) {
    const auto worker = [] {
        constexpr uint32_t FALLS_MS = 3000, LOSES_POWER_MS = 25'000;
        if (fleetUser_NowMs() < LOSES_POWER_MS) {
            sim_RunUntil(FALLS_MS);
            lie();
            sim_RunUntil(LOSES_POWER_MS);
            EXPECT_TRUE(transmits());
            panel_Do("cut");
        }
        sim_RunFor(15'000);
        EXPECT_FALSE(transmits());
        buttons_Talk(true);
        sim_RunFor(1000);
        EXPECT_TRUE(transmits());
    };
    const auto watches = [](Personality& pages) { pages = callingSilently(); };
    sim_Fleet({{[=] { eachStart_Run(worker); }, watches}});
}

TEST(Alarm, WhoHoldsHisTalkKeyWhenHeCallsForHelpBehindASilentOneIsHeard) {
    Personality pages = callingSilently();
    pages.set(powerUp_channel, 0, 0, SELECTIVE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        lie();
        sim_RunFor(25'000);
        stand();
        buttons_Talk(true);
        simPanel_Hold("emergency", 1500);
        sim_RunFor(5000);
        EXPECT_TRUE(transmits()) << "the call itself is shorter";
    }));
}

TEST(Alarm, AControllerCallsForHelpBehindASilentOneAsAKeyDoes) {
    EXPECT_TRUE(sim_WithNewRadio(callingSilently(), [] {
        lie();
        sim_RunFor(25'000);
        SimController port;
        for (const char* answer : {"p03", "e005"}) EXPECT_EQ(port.ask("f20", 200), answer);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    }));
}

TEST(Alarm, ALoneWorkerHasToGiveASignOfLife) {
    EXPECT_TRUE(sim_WithNewRadio(watching(MAN_DOWN_MACHINES_TILT_AND_INACTIVITY), [] {
        overhear();
        EXPECT_EQ(after(60'000), "warning ");
        lie();
        EXPECT_EQ(after(5000), "");
        panel_Do("selector 2");
        EXPECT_EQ(after(11'000), "watching warning ");  // the sensor's time has gone on
        stand();
        EXPECT_EQ(after(50'000), "watching ");

        buttons_Talk(true);  // a sign of life too
        sim_RunFor(1000);
        buttons_Talk(false);
        sim_RunFor(1000);
        osMsg_SendEvent(TASK_ID_PERS, PERS_ALARM_TIMER);  // which he has overtaken
        EXPECT_EQ(after(10), "");
        pers_Post(TransmitNotice{.on = 1});  // an alarm waits for the transmitter
        EXPECT_EQ(after(75'000), "warning alarm ");
        pers_Post(TransmitNotice{.on = 0});
        EXPECT_TRUE(after(10).starts_with("EMERGENCY "));
    }));
}

TEST(Alarm, ALoneWorkerMayAlsoTalkByHisComputer) {
    EXPECT_TRUE(sim_WithNewRadio(watching(MAN_DOWN_MACHINES_INACTIVITY), [] {
        SimController port;
        overhear();
        for (int overs = 0; overs < 3; overs++) {
            sim_RunFor(50'000);
            port.ask("f91");
            port.ask("f90");
        }
        EXPECT_EQ(after(0), "");
    }));
}

TEST(Alarm, TheKeyThatGivesASignOfLifeDoesNothingElse) {
    EXPECT_TRUE(sim_WithNewRadio(watching(MAN_DOWN_MACHINES_INACTIVITY), [] {
        const std::string home = simPanel_Text();
        sim_RunFor(62'000);
        EXPECT_EQ(simPanel_Text(), "Are you well? / Press any key / Clear");
        simPanel_Press("f3");  // low power
        EXPECT_EQ(simPanel_Text(), home);
    }));
}

TEST(Alarm, WhoeverMovesNeedsNoOtherSignOfLife) {
    const Personality pages =
        watching(MAN_DOWN_MACHINES_MOTION_AND_INACTIVITY, MAN_DOWN_FEATURE_SWITCHABLE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        move(2000);
        pers_Post(AlarmEnable{.enabled = 1});
        overhear();
        move(100'000);
        EXPECT_EQ(after(0), "");
        EXPECT_EQ(after(40'000), "warning alarm EMERGENCY suspended ");
        move(10'000);  // up again
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        move(100'000);
        EXPECT_EQ(after(0), "EMERGENCY watching ");
    }));
}

TEST(Alarm, OneThatDoesNotGetThroughIsRepeatedThenWatchedAnew) {
    Personality pages = watching(MAN_DOWN_MACHINES_TILT);
    pages.set(manDown_action, 0, 0, MAN_DOWN_ACTION_TRUNKED_CALL);  // nobody answers it here
    pages.set(manDown_repeats, 0, 0, 2);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        overhear();
        lie();
        EXPECT_EQ(after(17'000), "watching warning alarm call ");
        for (const char* next : {"repeat alarm call ", "repeat alarm call ", "watching "}) {
            pers_Post(EmergencyNotice{.code = 4});  // no channel
            EXPECT_EQ(after(3000), next);
        }
        pers_Post(EmergencyNotice{.code = 0});
        pers_Post(EmergencyChannelNotice{.code = EMERGENCY_NOTICE_BEGUN});
        EXPECT_EQ(after(60'000), "suspended ");
        pers_Post(EmergencyNotice{.code = 2});
        EXPECT_EQ(after(11'000), "watching warning ");
    }));
}

TEST(Alarm, IsSwitchedByUserAndChannel) {
    Personality pages = watching(MAN_DOWN_MACHINES_INACTIVITY, MAN_DOWN_FEATURE_SWITCHABLE);
    pages.set(manDown_startState, 0, 0, MAN_DOWN_START_STATE_LAST);
    pages.set(manDown_action, 0, 0, MAN_DOWN_ACTION_TRUNKED_CALL);
    pages.set(channel_profile, 2, 0, 0);
    pages.set(profile_emergencyAllowed, 0, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        overhear();
        EXPECT_EQ(after(100'000), "");
        sim_NewErrors();
        EXPECT_TRUE(user_Chooses("Settings/Man-down alarm/On").starts_with("Man-down alarm on"));
        EXPECT_EQ(sim_NewErrors(), "");
        EXPECT_EQ(after(1000), "watching on ");
        port.ask("g2");
        pers_Post(AlarmEnable{.enabled = 0});
        EXPECT_EQ(after(100'000), "not here refused ");
        port.ask("g1");
        EXPECT_EQ(after(5000), "watching ");
    }));
    EXPECT_TRUE(sim_WithSameRadio([] {
        overhear();
        EXPECT_EQ(after(70'000), "warning alarm call ");
        pers_Post(AlarmEnable{.enabled = 0});
        EXPECT_EQ(after(10), "busy ");
    }));
}

// The zone may itself take the radio from such a channel to another one.
TEST(Alarm, IsSwitchedByAZoneAlsoOnAChannelWithoutEmergency) {
    Personality pages = watching(MAN_DOWN_MACHINES_TILT, MAN_DOWN_FEATURE_SWITCHABLE);
    pages.set(channel_profile, 2, 0, 0);
    pages.set(profile_emergencyAllowed, 0, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        overhear();
        for (const bool isOn : {true, false}) {
            port.ask("g2");
            pers_Post(AlarmEnable{.enabled = isOn, .code = ALARM_SWITCHED_BY_ZONE});
            port.ask("g1");
            lie();
            EXPECT_EQ(after(12'000).ends_with("warning "), isOn);
            stand();
            sim_RunFor(1000);
        }
    }));
}

TEST(Alarm, WhoeverHasSwitchedItOffMayLieDown) {
    const Personality pages = watching(MAN_DOWN_MACHINES_TILT, MAN_DOWN_FEATURE_SWITCHABLE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        overhear();
        for (const uint32_t lyingMs : {0, 5000, 14'000}) {  // then it watches, and then it warns
            pers_Post(AlarmEnable{.enabled = 1});
            lie();
            sim_RunFor(lyingMs);
            pers_Post(AlarmEnable{.enabled = 0});
            EXPECT_TRUE(after(1000).ends_with("off ")) << lyingMs;
            EXPECT_EQ(after(60'000), "") << lyingMs;
            EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu") << lyingMs;
            stand();
            sim_RunFor(1000);
        }
    }));
}

TEST(Alarm, TellsADispatcherWhetherItIsOn) {
    for (const auto machines : {MAN_DOWN_MACHINES_TILT, MAN_DOWN_MACHINES_INACTIVITY}) {
        EXPECT_TRUE(sim_WithNewRadio(watching(machines, MAN_DOWN_FEATURE_SWITCHABLE), [] {
            static std::string statuses;
            sim_OverhearPers([](const TaskMessageBody& body) {
                if (const auto* answer = sim_As<TrunkStatusSend>(body))
                    statuses += answer->status == 1 ? "on " : "off ";
            });
            const auto asks = [](AlarmRequestKind what, AlarmAskedBy by = ALARM_ASKED_BY_DMR) {
                pers_Post(AlarmRequest{.requestKind = what, .system = by, .values = {1, 2}});
                sim_RunFor(1500);
            };
            asks(ALARM_TELL_STATUS);
            asks(ALARM_SWITCH_ON);
            asks(ALARM_TELL_STATUS);
            lie();
            asks(ALARM_TELL_STATUS, ALARM_ASKED_BY_MPT1327);
            asks(ALARM_SWITCH_OFF);
            asks(ALARM_TELL_STATUS);
            EXPECT_EQ(statuses, "off on on off ");
            asks(ALARM_SWITCH_ON);
            EXPECT_EQ(user_Chooses("Settings/Man-down alarm"),
                      "Man-down alarm / Off / [On] / Back  Select");
        }));
    }
}

namespace {

void makeRadioWithAlarmOff() {
    Personality pages = watching(MAN_DOWN_MACHINES_TILT, MAN_DOWN_FEATURE_SWITCHABLE);
    pages.set(manDown_startState, 0, 0, MAN_DOWN_START_STATE_OFF);
    sim_MakeRadio(pages);
}

std::string lies() {
    sim_RunFor(3000);
    overhear();
    lie();
    return after(20'000);
}

}  // namespace

// Whoever relies on it doesn't notice that the radio has started anew.
TEST(Alarm, StaysOnWhenTheRadioStopsOrLosesItsSupplyForAMoment) {
    makeRadioWithAlarmOff();
    const auto stop = [] {
        sim_StartRadio();
        sim_RunFor(3000);
        pers_Post(AlarmEnable{.enabled = 1, .code = ALARM_SWITCHED_BY_USER});
        sim_RunFor(3000);
        sysErr_FatalStop();
    };
    const auto restart = [&] {
        sim_RestartRadio();
        EXPECT_TRUE(lies().starts_with("watching warning alarm EMERGENCY "));
    };
    const auto switchOn = [&] {
        sim_StartRadio();
        EXPECT_EQ(lies(), "");
    };
    EXPECT_EQ(sim_Boot(~0u, stop), SIM_STOPPED);
    EXPECT_EQ(sim_Boot(~0u, restart), SIM_FINISHED);
    EXPECT_EQ(sim_Boot(~0u, switchOn), SIM_FINISHED);

    const struct {
        int days;  // by which somebody has put the clock forward, a moment before
        uint32_t seconds;
        bool staysOn;
        bool isUnset = false;  // nobody has ever set it
    } losses[] = {{0, 90, true},  {0, 3600, false},    {1, 90, true},
                  {-1, 90, true}, {0, 90, true, true}, {0, 3600, false, true}};
    for (const auto& loss : losses) {
        const int64_t moved = loss.days * 86'400;
        const auto loseSupply = [=] {
            if (loss.isUnset) rtcChip_LosePower();
            sim_StartRadio();
            sim_RunFor(3000);
            pers_Post(AlarmEnable{.enabled = 1, .code = ALARM_SWITCHED_BY_USER});
            sim_RunFor(65'000);
            if (!loss.isUnset) {
                EXPECT_TRUE(rtc_SetTime(rtc_CalendarOf(rtc_Now() + moved)));
            }
            sim_RunFor(1500);
            runEnd_Leave(RUN_END_POWER_CUT);
        };
        EXPECT_EQ(sim_Boot(~0u, loseSupply), SIM_POWER_CUT);
        const SimEnd end = sim_Boot(~0u, [=] {
            rtcChip_Set(TEST_DATE + moved + loss.seconds);
            if (loss.isUnset) rtcChip_LosePower();
            sim_StartRadio();
            EXPECT_EQ(lies().starts_with("watching warning alarm EMERGENCY "), loss.staysOn)
                << loss.seconds << " s, moved by " << loss.days << (loss.isUnset ? ", unset" : "");
        });
        EXPECT_EQ(end, SIM_FINISHED);
        rtcChip_Set(TEST_DATE);
    }
}

// Without its own battery it begins anew in 2000 whenever the radio gets power.
TEST(Alarm, IsOverAfterHoursWithoutSupplyThoughTheClockChipHasLostItsTime) {
    const auto loseTime = [](int64_t secondsAgo) {
        rtcChip_Set(946'684'800 + secondsAgo);
        rtcChip_LosePower();
    };
    makeRadioWithAlarmOff();
    const SimEnd end = sim_Boot(~0u, [&] {
        sim_StartRadio();
        sim_RunFor(3000);
        pers_Post(AlarmEnable{.enabled = 1, .code = ALARM_SWITCHED_BY_USER});
        sim_RunFor(3000);
        loseTime(20);
        supplyLoss_OnSwitchOff();
        sim_RunFor(100);
        runEnd_Leave(RUN_END_POWER_CUT);
    });
    EXPECT_EQ(end, SIM_POWER_CUT);
    EXPECT_EQ(SIM_FINISHED, sim_Boot(~0u, [&] {
                  loseTime(0);
                  sim_StartRadio();
                  EXPECT_EQ(lies(), "");
              }));
    rtcChip_Set(TEST_DATE);
}

TEST(Vox, SpeechKeysTheTransmitterWhileItIsSwitchedOn) {
    Personality pages = pages_Default();
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        panel_Do("speak on");
        sim_RunFor(500);
        EXPECT_FALSE(transmits());
    }));
    pages.set(voiceKeying_atStart, 0, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        static DetectorNotice notice;
        sim_OverhearPers([](const TaskMessageBody& body) {
            if (const auto* found = sim_As<DetectorNotice>(body)) notice = *found;
        });
        const struct {
            const char* command;
            bool transmits;
        } steps[] = {{"speak on", true},  {"speak off", false}, {"talk on", true},
                     {"talk off", false}, {"speak on", true},   {"talk on", true},
                     {"speak off", true}, {"talk off", false},  {"speak on", true}};
        for (const auto& step : steps) {
            panel_Do(step.command);
            sim_RunFor(600);
            EXPECT_EQ(transmits(), step.transmits) << "step " << &step - steps;
        }
        pers_Post(DetectorRequest{.operation = DETECTOR_SET_LEVEL, .value = 500});
        EXPECT_EQ(notice.sensitivity, notice.highest);
        pers_Post(DetectorRequest{.operation = DETECTOR_SWITCH, .value = 0});
        sim_RunFor(600);
        EXPECT_FALSE(transmits() || notice.flag);
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}
