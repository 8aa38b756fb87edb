// A whole radio and the lines of its connector: levels at the pins in, levels at the pins out.
#include <gtest/gtest.h>

#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/userChannel.h"
#include "pers/core/activityReport.h"
#include "pers/core/everyMode.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionKeyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/lineService.h"
#include "pers/lines/outputFunctions.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/controls.h"
#include "settings/links.h"
#include "settings/radio.h"
#include "sim/air/air.h"
#include "sim/board/panel.h"
#include "sim/board/pins.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/transmits.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

// The records of the default pages, and their pins.
enum Record : uint16_t { TALK = 1, EMERGENCY, UP, DOWN, HORN, BUSY, TRANSMITS, SPARE };
constexpr uint32_t pinOf[] = {0, 32, 33, 34, 35, 37, 38, 39, 36};

void hold(Record line, bool active, uint32_t ms = 100) {
    pins_SetLevel(pinOf[line], active);
    sim_RunFor(ms);
}
void tap(Record line, uint32_t ms = 100) {
    hold(line, true, ms);
    hold(line, false, 300);
}
bool isHigh(Record line) { return pins_Shown(pinOf[line]); }
bool transmits() { return rfBlock_OnAir().keyed; }

void wireSpare(Personality& pages, uint32_t function) {
    pages.set(ioLine_line, SPARE, 0, 27);
    pages.set(ioLine_function, SPARE, 0, function);
}

// A character for every 250 ms.
std::string watch(Record line, uint32_t ms) {
    std::string trace;
    for (uint32_t at = 0; at < ms; at += 250) {
        sim_RunFor(240);
        trace += isHigh(line) ? '#' : '.';
    }
    return trace;
}

std::string told;
void overhearRequests() {
    sim_OverhearPers([](const TaskMessageBody& body) {
        constexpr const char* codes[] = {"toggle ", "silent ", "cancel ", "start ",
                                         "start silent "};
        const auto* emergency = sim_As<EmergencyRequest>(body);
        if (emergency != nullptr && emergency->senderUnit != baseLib_OwnUnitAddress())
            told += codes[emergency->code];
        if (const auto* talk = sim_As<TalkRequest>(body)) told += talk->released ? "up " : "down ";
        if (body.id == PowerDownWarning::ID) told += "warning ";
        if (const auto* off = sim_As<PowerDownRequest>(body)) {
            sim_Note(sim_Noted() + 1 + off->reason);
            _exit(testing::Test::HasFailure());
        }
    });
}

}  // namespace

TEST(Lines, TheDefaultConnectorWorksTheRadio) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        hold(TALK, true);
        EXPECT_TRUE(transmits() && isHigh(TRANSMITS));
        hold(TALK, false, 300);
        EXPECT_FALSE(transmits() || isHigh(TRANSMITS) || isHigh(BUSY));
        air_PutTestCarrier(440'100'000, -700, 0);
        sim_RunFor(200);
        EXPECT_TRUE(isHigh(BUSY));
        air_PutTestCarrier(0, 0, 0);
        sim_RunFor(300);
        EXPECT_FALSE(isHigh(BUSY));

        const uint32_t changes = ioFn_ChangeCount(25);
        for (const bool level : {true, false, true, false, true}) hold(UP, level, 0);
        sim_RunFor(200);
        pins_SetLevel(pinOf[UP], false);  // a glitch while it is held
        hold(UP, true, 300);
        hold(UP, false);
        EXPECT_EQ(pers_GetUserChannel(), 2);
        EXPECT_EQ(ioFn_ChangeCount(25), changes + 2);
        tap(DOWN);
        tap(DOWN);
        EXPECT_GT(pers_GetUserChannel(), 2);  // the zone's last, past its scan list
        tap(UP);
        EXPECT_EQ(pers_GetUserChannel(), 1);
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

TEST(Lines, AnApplicationReadsOutputsAsTheyAreDriven) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimApplication application;
        for (const bool talks : {true, false}) {
            hold(TALK, talks, 500);
            const auto line = sim_Decoded<api_IOStatus>(application.get("io/v0?pin=IOP_GPIO7"));
            EXPECT_EQ(line.active, talks);
            EXPECT_EQ(isHigh(TRANSMITS), talks);
        }
    }));
}

TEST(Lines, AFootSwitchKeysOnlyWhenSomebodyMeansIt) {
    Personality pages = pages_Default();
    pages.set(ioLine_parameter1, TALK, 0, 3);    // seconds at most
    pages.set(ioLine_parameter2, TALK, 0, 300);  // ms until a release counts
    pins_SetLevel(pinOf[TALK], true);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        EXPECT_FALSE(transmits());  // it was down at switch-on
        overhearRequests();
        hold(TALK, false, 500);
        hold(TALK, true);
        hold(TALK, false, 200);
        hold(TALK, true, 500);
        EXPECT_EQ(told, "down ");
        sim_RunFor(2500);
        EXPECT_FALSE(transmits());
        EXPECT_EQ(simPanel_Text(), "Cannot transmit / Clear");
        hold(TALK, false, 500);
        EXPECT_EQ(told, "down up ");

        panel_Do("talk on");
        hold(TALK, true, 4000);
        EXPECT_TRUE(transmits()) << "he also holds the microphone's key";
        panel_Do("talk off");
        hold(TALK, false, 500);
        EXPECT_FALSE(transmits());
        told = "down up ";

        hold(TALK, true);
        radioSvc_SetStunKillState(RADIO_STUNNED, STUNNED_ON_CHANNEL);
        hold(TALK, false, 500);
        hold(TALK, true);
        EXPECT_EQ(told, "down up down up ");
        EXPECT_FALSE(transmits());
    }));
}

TEST(Lines, OneOfTwoSwitchesThatIsLetGoLeavesTheOtherOneItsEffect) {
    for (const auto& [line, function] :
         {std::pair{TALK, INPUT_FN_TALK_1}, {EMERGENCY, INPUT_FN_EMERGENCY}}) {
        SCOPED_TRACE(function);
        Personality pages = pages_Default();
        wireSpare(pages, function);
        EXPECT_TRUE(sim_WithNewRadio(pages, [line = line] {
            hold(line, true, 300);
            tap(SPARE);
            sim_RunFor(500);
            EXPECT_TRUE(transmits());
        }));
    }
}

TEST(Lines, WhoPassesFromOneTalkKeyToAnotherIsHeardAtOnceWhenHeCallsForHelp) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    wireSpare(pages, INPUT_FN_TALK_2);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        hold(TALK, true, 1000);
        hold(SPARE, true);
        hold(TALK, false, 1000);
        hold(EMERGENCY, true, 2500);
        EXPECT_TRUE(sim_TransmitsWithin(300));
    }));
}

TEST(Lines, OneThatIsLetGoInADisabledRadioEndsWhatItHasBegun) {
    const auto isOpen = [] { return panel_Do("audio").text.starts_with("speaker open"); };
    for (const InputFunction function : {INPUT_FN_SILENCE, INPUT_FN_SPEAKER_OFF, INPUT_FN_LISTEN}) {
        SCOPED_TRACE(function);
        Personality pages = pages_Default();
        wireSpare(pages, function);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            hold(SPARE, true, 300);
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_KILLED);
            sim_RunFor(500);
            hold(SPARE, false, 500);
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_ENABLED);
            sim_RunFor(3000);
            EXPECT_FALSE(isOpen());
            air_PutTestCarrier(440'100'000, -700, 0);
            sim_RunFor(1000);
            EXPECT_TRUE(isOpen());
        }));
    }
}

TEST(Lines, AButtonWhoseCallThisChannelHasNotIsRefusedAloud) {
    Personality pages = pages_Default();
    wireSpare(pages, INPUT_FN_STORED_CALL);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        hold(SPARE, true, 500);
        EXPECT_EQ(simPanel_Text(), "Not available / Clear");
    }));
}

TEST(Lines, TheEmergencyButtonCountsWhenItIsHeld) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        overhearRequests();
        tap(EMERGENCY, 400);
        EXPECT_EQ(told, "");
        tap(EMERGENCY, 2000);
        tap(EMERGENCY, 600);
        EXPECT_EQ(told, "toggle cancel ");
    }));
    for (const bool isHeld : {false, true}) {
        sim_MakeRadio();
        EXPECT_EQ(SIM_FINISHED, sim_Boot(~0u, [isHeld] {
                      pins_SetLevel(pinOf[EMERGENCY], isHeld);
                      sim_StartRadio();
                      overhearRequests();
                      sim_RunFor(3000);
                      EXPECT_EQ(told, isHeld ? "toggle " : "");
                  }));
    }
}

// One under the seat, say, and one for whoever comes to help.
TEST(Lines, ASilentEmergencyButtonShowsNothingUntilAnotherOneEndsItsCall) {
    const auto buttons = [](Personality& pages) {
        constexpr uint32_t STARTS_SILENT = 1, CANCELS = 2;
        pages.set(ioLine_parameter1, EMERGENCY, 0, STARTS_SILENT);
        pages.set(ioLine_function, UP, 0, INPUT_FN_EMERGENCY);
        pages.set(ioLine_parameter1, UP, 0, CANCELS);
    };
    const FleetMemory<unsigned> starts;
    const auto driver = [&] {
        sim_RunFor(3000);
        const bool isFirstStart = starts.records[0]++ == 0;
        if (isFirstStart) {
            tap(EMERGENCY, 1000);
            EXPECT_TRUE(transmits());
            tap(EMERGENCY, 1000);  // doesn't end it
        }
        EXPECT_TRUE(sysman_IsInEmergency());
        EXPECT_EQ(simPanel_Text(), USER_HOME);
        if (isFirstStart) eachStart_GoOff("ignition off 1000");
        tap(UP, 1000);
        sim_RunFor(2000);
        EXPECT_FALSE(sysman_IsInEmergency());
    };
    sim_Fleet({{[&] { eachStart_Run(driver); }, buttons}});
    EXPECT_EQ(starts.records[0], 2u);
}

// PTT arrives in the very tick in which they have stood still for long enough.
TEST(Lines, WhoTalksAsTheyChooseAChannelDoesSoThere) {
    const auto wire = [](Personality& pages) {
        wireSpare(pages, 29);
        pages.set(selectorLine_line, 0, 0, 27);
        for (const uint32_t code : {0, 1}) {
            pages.set(selectorCode_kind, code, 0, SELECTOR_CODE_KIND_CHANNEL_ENTRY);
            pages.set(selectorCode_value, code, 0, 1 + code);
        }
    };
    const auto talks = [] {
        SimEvent turn{
            .run = [](SimEvent*) { pins_SetLevel(pinOf[SPARE], !pins_Level(pinOf[SPARE])); }};
        SimEvent press{.run = [](SimEvent*) { panel_Do("talk on"); }};
        sim_StartRadio();
        for (RawTime underWay = 400; underWay < 1100; underWay += 50) {
            sim_RunFor(1500);
            const ChannelEntry before = pers_GetUserChannel();
            const RawTime tick = (simClock_Now() / SIM_TICK + 1) * SIM_TICK;
            simClock_At(&turn, tick + SIM_TICK / 2);
            simClock_At(&press, tick + 21 * SIM_TICK - underWay);
            sim_RunFor(1200);
            EXPECT_NE(pers_GetUserChannel(), before) << underWay;
            panel_Do("talk off");
        }
    };
    for (uint64_t seed = 1; seed <= 3; seed++) sim_Fleet({{talks, wire}}, seed);
}

TEST(Lines, FiveOfThemChooseAChannel) {
    Personality pages = pages_Default();
    wireSpare(pages, 29);
    for (const Record line : {TALK, EMERGENCY, UP, DOWN})
        pages.set(ioLine_function, line, 0, 24 + line);
    for (uint32_t bit = 0; bit < 5; bit++) pages.set(selectorLine_line, bit, 0, 23 + bit);
    for (const auto& [code, entry] : {std::pair{1, 2}, {16, 3}, {17, 4}, {18, 200}}) {
        pages.set(selectorCode_kind, code, 0, SELECTOR_CODE_KIND_CHANNEL_ENTRY);
        pages.set(selectorCode_value, code, 0, entry);
    }
    pages.set(dataLink_frameLength, 0, 0, 5);
    pins_SetLevel(pinOf[SPARE], true);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        EXPECT_EQ(pers_GetUserChannel(), 3);  // from switch-on
        hold(TALK, true, 150);
        EXPECT_EQ(pers_GetUserChannel(), 3);  // 17 is only passed
        hold(SPARE, false, 400);
        EXPECT_EQ(pers_GetUserChannel(), 2);

        pers_Post(TalkRequest{.source = TALK_KEY_ACCESSORY});
        hold(SPARE, true, 500);
        EXPECT_TRUE(transmits());
        pers_Post(TalkRequest{.released = 1, .source = TALK_KEY_ACCESSORY});
        sim_RunFor(500);
        EXPECT_EQ(pers_GetUserChannel(), 4);

        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunFor(1000);
        while (transmits()) sim_RunFor(100);  // then it listens for a while
        hold(SPARE, false, 500);
        EXPECT_EQ(pers_GetUserChannel(), 4);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        sim_RunFor(2000);
        EXPECT_EQ(pers_GetUserChannel(), 2);

        SimController computer;
        EXPECT_EQ(computer.ask("z000"), "p220000 p22000B") << "its connection has the channel";
        hold(SPARE, true, 500);
        EXPECT_EQ(pers_GetUserChannel(), 2);
        computer.ask("z200");
        EXPECT_EQ(pers_GetUserChannel(), 4);
        hold(SPARE, false, 500);

        hold(SPARE, true, 100);
        panel_Do("talk on");
        sim_RunFor(900);
        EXPECT_EQ(scene_Transmits(), "DCS") << "he speaks where he has turned to";
        panel_Do("talk off");
        sim_RunFor(1000);
        const auto flicker = [](int times) {
            while (times-- > 0) hold(SPARE, times % 2 == 0, 100);
        };
        flicker(3);
        panel_Do("talk on");
        flicker(6);
        EXPECT_TRUE(transmits()) << "he is heard though its contact is loose";
    }));
    pins_SetLevel(pinOf[EMERGENCY], true);  // a channel that doesn't exist
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_EQ(rfBlock_OnAir().receives, true); }));
}

TEST(Lines, HornAndLightsPulseForACallUntilSomebodyComes) {
    Personality pages = pages_Default();
    pages.set(ioLine_function, BUSY, 0, OUTPUT_FN_LIGHTS);
    pages.set(outputPattern_offTime, 1, 0, 0);
    pages.set(outputAlert_seconds, 0, 0, 6);
    pages.set(radio_quietWhenPresent, 0, 0, 1);
    pages.set(radio_idleMinutes, 0, 0, 60);
    wireSpare(pages, INPUT_FN_PRESENCE_2);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        constexpr Record LIGHTS = BUSY;
        const auto call = [] {
            pers_Post(RxCallNotice{.profile = 1});
            sim_RunFor(150);
        };
        call();
        EXPECT_EQ(watch(HORN, 1500), "......");  // the alert isn't switched on
        osMsg_SendEvent(TASK_ID_PERS, NOTICE_OUTSIDE_ALERT_TOGGLE);
        call();
        EXPECT_EQ(watch(HORN, 7000), ".##..##..##..........##.....");
        EXPECT_EQ(watch(LIGHTS, 4000), "#############...");

        call();
        EXPECT_EQ(watch(LIGHTS, 750), ".##");
        pers_Post(JobNotice{.result = {JOB_ANSWERED}});
        EXPECT_FALSE(isHigh(HORN) || isHigh(LIGHTS));

        pers_Post(RxCallNotice{.callType = CALL_TYPE_GROUP_EMERGENCY, .profile = 1});
        sim_RunFor(150);
        call();
        pers_Post(JobNotice{.result = {JOB_CLEARED, JOB_CALL_TAKEN}});
        EXPECT_EQ(watch(LIGHTS, 1000), ".###") << "nobody has come for the call for help";
        osMsg_Call<actRep_ReportActivity>(TASK_ID_PERS);
        sim_RunFor(1000);
        EXPECT_FALSE(isHigh(HORN) || isHigh(LIGHTS));

        call();
        sim_RunFor(600);
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
        sim_RunFor(50);
        call();
        EXPECT_EQ(watch(LIGHTS, 1000), "....") << "a stunned radio's user can't end it";
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_ENABLED);

        call();
        sim_RunFor(600);
        hold(SPARE, true);  // the driver is back
        call();
        EXPECT_EQ(watch(LIGHTS, 1000), "....");
    }));
}

TEST(Lines, TheHornSoundsInTheVehicleThatIsCalled) {
    const struct {
        const char* channel;
        const char* command;
        bool callsAll;
    } cases[] = {{"g5", "d012346-12345", false}, {"g5", "f20", true}, {"g040001", "f20", true}};
    for (const auto& [channel, command, callsAll] : cases) {
        SCOPED_TRACE(std::string(channel) + " " + command);
        const auto radio = [=](bool calls, bool isCalled) {
            return FleetRadio{[=] {
                SimController port;
                sim_StartRadio();
                sim_RunUntil(2000);
                port.ask(channel);
                user_Chooses("Settings/External alert/On");
                sim_RunUntil(15'000);
                if (calls) port.ask(command);
                const std::string horn = watch(HORN, 8000);
                EXPECT_EQ(horn.find("##..##..##") != horn.npos, isCalled) << horn;
            }};
        };
        sim_Fleet({radio(true, false), radio(false, true), radio(false, callsAll)});
    }
}

TEST(Lines, AnOutputTogglesOnceWithEachTransmission) {
    Personality pages = pages_Default();
    pages.set(ioLine_toggles, TRANSMITS, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        for (const bool high : {true, false}) {
            tap(TALK, 500);
            sim_RunFor(1000);
            EXPECT_EQ(isHigh(TRANSMITS), high);
        }
    }));
}

TEST(Lines, AnOutputFollowsTheMonitorWhoeverOpensIt) {
    Personality pages = pages_Default();
    pages.set(ioLine_function, TRANSMITS, 0, OUTPUT_FN_MONITOR);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        const auto key = [] { simPanel_Press("f1"); };
        const struct {
            void (*does)();
            bool isOn;
        } steps[] = {{key, true},
                     {key, false},
                     {[] { SimController().ask("f81"); }, true},
                     {key, true},
                     {key, false}};
        for (const auto& step : steps) {
            step.does();
            sim_RunFor(500);
            EXPECT_EQ(isHigh(TRANSMITS), step.isOn) << &step - steps;
        }
    }));
}

TEST(Lines, AnOutputThatTogglesIsKeptAndOneWithADelayWaits) {
    Personality pages = pages_Default();
    pages.set(ioLine_function, HORN, 0, 13);
    pages.set(ioLine_toggles, HORN, 0, 1);
    pages.set(ioLine_mirror, HORN, 0, 34);
    pages.set(ioLine_function, BUSY, 0, 0);
    pages.set(ioLine_function, TRANSMITS, 0, OUTPUT_FN_TRUNKED_CALL);
    pages.set(ioLine_offDelayMs, TRANSMITS, 0, 600);
    const auto press = [] {
        for (const uint8_t active : {1, 0}) {
            pers_PostRequest1c9c(OutputRequest{.function = 13, .active = active});
        }
        sim_RunFor(3000);
    };
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        press();
        EXPECT_TRUE(isHigh(HORN) && isHigh(BUSY));
        outFn_PostTimed(TIMED_OUTPUT_ON);
        outFn_PostTimed(TIMED_OUTPUT_OFF_LATER);
        outFn_PostTimed(TIMED_OUTPUT_ON);
        EXPECT_EQ(watch(TRANSMITS, 1000), "####");
        outFn_PostTimed(TIMED_OUTPUT_OFF_LATER);
        EXPECT_EQ(watch(TRANSMITS, 1000), "##..");
    }));
    EXPECT_TRUE(sim_WithSameRadio([&] {
        EXPECT_TRUE(isHigh(HORN) && isHigh(BUSY));
        press();
        EXPECT_FALSE(isHigh(HORN) || isHigh(BUSY));
    }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_FALSE(isHigh(HORN)); }));
}

TEST(Lines, ARadioWithoutItsDriverGoesOff) {
    Personality pages = pages_Default();
    wireSpare(pages, INPUT_FN_PRESENCE_2);
    pins_SetLevel(pinOf[SPARE], true);
    for (const uint32_t minutes : {0, 1}) {
        pages.set(radio_idleMinutes, 0, 0, minutes);
        sim_Note(0);
        EXPECT_TRUE(sim_WithNewRadio(pages, [minutes] {
            overhearRequests();
            sim_RunFor(70'000);
            hold(SPARE, false, 49'000);
            ASSERT_NE(minutes, 0u);
            EXPECT_EQ(told, "");
            sim_RunFor(10'000);
            EXPECT_EQ(told, "warning ");
            sim_RunFor(2000);
            FAIL() << "it is still on";
        }));
        EXPECT_EQ(sim_Noted(), 1 + POWER_DOWN_INACTIVE);
    }
}

TEST(Lines, ARadioIsUsedAlsoByItsSelectorItsKnobAndAComputersTalkKey) {
    Personality pages = pages_Default();
    pages.set(radio_idleMinutes, 0, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        overhearRequests();
        for (const char* deed : {"selector 2", "knob 40", "selector 1"}) {
            sim_RunFor(40'000);
            panel_Do(deed);
        }
        sim_RunFor(40'000);
        port.ask("f91");
        port.ask("f90");
        EXPECT_EQ(told, "");
        sim_RunFor(55'000);
        EXPECT_EQ(told, "warning ");
    }));
}

TEST(Lines, ARadioThatIsHeldConventionalReturnsToItsSystemAfterAnEmergency) {
    Personality pages = pages_Default();
    wireSpare(pages, INPUT_FN_CONVENTIONAL);
    pins_SetLevel(pinOf[SPARE], true);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        bool restarts = false;
        sim_OverhearPers(
            [&](const TaskMessageBody& body) { restarts |= body.id == SystemChoice::ID; });
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunFor(1000);
        hold(SPARE, false, 5000);
        EXPECT_FALSE(restarts);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        sim_RunFor(1000);
        EXPECT_TRUE(restarts);
    }));
}

TEST(Lines, ARadioThatWasHeldConventionalReturnsThoughTheLineWasLetGoMeanwhile) {
    enum Start : unsigned { IN_SYSTEM = 1, LET_GO_AMID_RESTART, BACK, HELD, LET_GO_WHILE_OFF };
    const auto part = [](unsigned start, bool needsHelp) {
        static SimEvent letGo{.run = [](SimEvent*) { panel_Do("line 36 0"); }};
        static SimEvent hold{.run = [](SimEvent*) { panel_Do("line 36 1"); }};
        const auto in = [](uint32_t ms, SimEvent& event) {
            simClock_At(&event, simClock_Now() + osClock_MsToRaw(ms));
        };
        const auto ask = [](EmergencyRequestCode code) {
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = code});
            sim_RunFor(1000);
        };
        sim_RunFor(8000);
        if (start == HELD) {
            EXPECT_EQ(simPanel_Text(), USER_HOME);
            if (needsHelp) ask(EMERGENCY_START);
            in(500, letGo);
            panel_Do("ignition off 1000");
        } else if (start == LET_GO_WHILE_OFF && needsHelp) {
            EXPECT_TRUE(sysman_IsInEmergency());
            ask(EMERGENCY_CANCEL);
        } else {
            EXPECT_NE(simPanel_Text().find("Group 101"), std::string::npos) << start;
            if (start > LET_GO_WHILE_OFF) return;
            if (start == IN_SYSTEM) in(100, letGo);
            if (start == BACK) in(100, hold);  // as the radio switches off
            panel_Do(start == BACK ? "ignition off 1000" : "line 36 1");
        }
        eachStart_AwaitEnd();
    };
    const auto change = [](Personality& pages) {
        constexpr uint32_t LAST = 1;
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(radio_startsIn, 0, 0, LAST);
        wireSpare(pages, INPUT_FN_CONVENTIONAL);
        pages.set(ioLine_parameter1, SPARE, 0, 1);
    };
    for (const bool needsHelp : {false, true}) {
        const FleetMemory<unsigned> starts;
        const auto run = [&] { eachStart_Run([&] { part(++starts.records[0], needsHelp); }); };
        sim_Fleet({{run, change}});
    }
}

TEST(Lines, ARadioIsConventionalThoughTheLineWasSwitchedOnWhileItWasOff) {
    enum Start : unsigned { IN_SYSTEM = 1, SWITCHED_ON, HELD, CHOSEN_BY_USER, ENGINE_START };
    const auto part = [](unsigned start) {
        static SimEvent hold{.run = [](SimEvent*) { panel_Do("line 36 1"); }};
        if (start == SWITCHED_ON) return eachStart_AwaitEnd();
        sim_RunFor(8000);
        EXPECT_EQ(simPanel_Text() == USER_HOME, start == HELD) << start << ": " << simPanel_Text();
        if (start == IN_SYSTEM) {
            simClock_At(&hold, simClock_Now() + osClock_MsToRaw(2000));
            panel_Do("ignition off 7000");
        } else if (start == HELD) {
            pers_Post(SystemChoice{.trunked = true});
        } else if (start == CHOSEN_BY_USER) {
            panel_Do("ignition off 1000");
        } else {
            return;
        }
        eachStart_AwaitEnd();
    };
    const auto change = [](Personality& pages) {
        sim_PutIntoSystem(pages, SIM_DMR);
        wireSpare(pages, INPUT_FN_CONVENTIONAL);
        pages.set(ioLine_parameter1, SPARE, 0, 1);
    };
    const FleetMemory<unsigned> starts;
    sim_Fleet({{[&] { eachStart_Run([&] { part(++starts.records[0]); }); }, change}});
    EXPECT_EQ(starts.records[0], ENGINE_START);
}

TEST(Lines, ADriverWhoLeavesInAnEmergencyKeepsTheRadioOnUntilItIsOver) {
    Personality pages = pages_Default();
    wireSpare(pages, INPUT_FN_PRESENCE_2);
    pages.set(options_countdownSeconds, 0, 0, 5);
    pins_SetLevel(pinOf[SPARE], true);
    for (const bool countsDown : {false, true}) {
        sim_Note(0);
        EXPECT_TRUE(sim_WithNewRadio(pages, [countsDown] {
            constexpr uint32_t KEY_EMERGENCY = 21;
            overhearRequests();
            if (countsDown) {
                osMsg_Send(TASK_ID_PERS, FixedFunctionRequest{.function = KEY_EMERGENCY});
            } else {
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            }
            sim_RunFor(1000);
            hold(SPARE, false, 20'000);
            sim_Note(100);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
            sim_RunFor(5000);
            FAIL() << "it is still on";
        }));
        EXPECT_EQ(sim_Noted(), 100 + 1 + POWER_DOWN_INACTIVE) << countsDown;
    }
}

TEST(Lines, AWrongOneIsRecordedAndLeftOut) {
    Personality pages = pages_Default();
    pages.set(ioLine_line, EMERGENCY, 0, 28);  // no pin
    pages.set(ioLine_line, UP, 0, 23);         // twice
    pages.set(ioLine_function, DOWN, 0, 64);
    pages.set(ioLine_line, HORN, 0, 27);  // no output
    pages.set(ioLine_toggles, HORN, 0, 1);
    pages.set(ioLine_line, BUSY, 0, 99);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        hold(TALK, true);
        EXPECT_TRUE(isHigh(TRANSMITS));
        EXPECT_EQ(sim_NewErrors(),
                  "465(0x1c,0x2) 465(0x17,0x3) 465(0x1a,0x4) 465(0x1b,0x5) 465(0x63,0x6) ");
    }));
}
