// Both home screens in a whole radio: worked by its keys, read from its display.
#include "ui/home/home.h"

#include "pers/interface/callLogMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/privacyMessages.h"
#include "pers/interface/trunkNotices.h"
#include "settings/channels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/twoRadios.h"
#include "ui/engine/uiState.h"

namespace {

bool sounds() { return std::string(panel_Do("audio").text).find("closed") == std::string::npos; }

std::string job(JobClass jobClass, uint32_t code = 0) {
    return user_IsTold(JobNotice{.result = {jobClass, code}});
}

CallNotice callBy2002(uint32_t style) {
    CallNotice notice{.call = {.style = style, .incoming = 1}};
    notice.call.calling.name.set("Unit 2002");
    notice.call.calling.address.set("2002");
    notice.senderUnit = notice.receiverUnit = baseLib_OwnUnitAddress();
    return notice;
}
void callComes(uint32_t style) { user_IsTold(callBy2002(style)); }

CallLogSnapshot newText(const char* text) {
    CallLogSnapshot log{.mode = CALL_LOG_STORES,
                        .count = 1,
                        .itemKind = CALL_LOG_TEXT,
                        .isNew = true,
                        .sounds = true};
    log.sender.name.set("Unit 2002");
    log.textLength = static_cast<uint16_t>(strlen(strcpy(log.text, text)));
    return log;
}

std::string service(NetworkCondition state) {
    return user_IsTold(NetworkState{.bearerActive = 1, .state = state});
}

void enterTrunked() {
    user_IsTold(ModeEntered{.status = 2});
    user_IsTold(ModeNotice{.mode = MODE_STATUS_TRUNKED});
    user_IsTold(ModeEntered{.status = MODE_READY, .systemType = 1});
}

std::string groupIs(const char* zone, const char* group) {
    TrunkStatus status{.hasDirectory = true, .zone = 1, .group = 1, .groupChoosable = true};
    status.text.set(group);
    status.zoneName.set(zone);
    return user_IsTold(status);
}

}  // namespace

TEST(Home, ScrollKeysAndSelectorChangeTheChannel) {
    user_WithRadio([] {
        EXPECT_EQ(user_Waits(0), USER_HOME);
        EXPECT_EQ(user_Presses("down down up"), "Repeater / Local / Zones  Menu");
        EXPECT_EQ(user_Does("selector 3"), "DCS / Local / Zones  Menu");
        user_Waits(1000);
        EXPECT_NE(std::string(panel_Do("rf").text).find("448"), std::string::npos)
            << std::string(panel_Do("rf").text);
        simPanel_Hold("up", 900);  // steps at once, after 500 ms and after 750
        EXPECT_EQ(user_Waits(1000), USER_HOME);
        user_Presses("down");
        user_Does("key talk down");
        EXPECT_EQ(user_Waits(500), "Repeater / Local / Zones  Menu");
        EXPECT_NE(std::string(panel_Do("rf").text).find("on, 430.2"), std::string::npos)
            << std::string(panel_Do("rf").text);
        user_Does("key talk up");
        simPanel_Save("homeChannels");
    });
}

TEST(Home, WhoTalksRightBehindTheSelectorDoesSoOnItsChannel) {
    user_WithRadio([] {
        for (const uint32_t ms : {0, 100, 200, 250, 260, 400}) {
            SCOPED_TRACE(ms);
            panel_Do("selector 2");
            sim_RunFor(ms);
            user_Does("key talk down");
            sim_RunFor(500);
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            EXPECT_EQ(simPanel_Text(), "Repeater / Local / Zones  Menu");
            EXPECT_NE(std::string(panel_Do("rf").text).find("on, 430.2"), std::string::npos);
            user_Does("key talk up");
            user_Does("selector 1");
            user_Waits(2000);
        }
    });
}

// Both reach the display's task within one tick then.
TEST(Home, WhoTalksAsTheSelectorsTurnIsReportedDoesSoOnItsChannel) {
    const auto talks = [] {
        SimEvent turn{.run = [](SimEvent*) { panel_Do("selector 2"); }};
        SimEvent press{.run = [](SimEvent*) { panel_Do("talk on"); }};
        sim_StartRadio();
        user_Waits(3000);
        const RawTime tick = (simClock_Now() / SIM_TICK + 1) * SIM_TICK;
        simClock_At(&turn, tick + SIM_TICK / 2);
        simClock_At(&press, tick + 26 * SIM_TICK - SIM_TICK / 20);
        EXPECT_EQ(user_Waits(1500), "Repeater / Local / Zones  Menu");
    };
    for (uint64_t seed = 1; seed <= 5; seed++) sim_Fleet({{talks}}, seed);
}

TEST(Home, WhoTalksRightBehindTheSelectorMeansNoRowOfAList) {
    user_WithRadio([] {
        for (const uint32_t ms : {100, 400}) {
            SCOPED_TRACE(ms);
            user_Chooses("Channels");
            user_Presses("down down");
            panel_Do("selector 2");
            sim_RunFor(ms);
            user_Does("key talk down");
            sim_RunFor(1000);
            EXPECT_EQ(simPanel_Text(), "Repeater / Local / Zones  Menu");
            user_Does("key talk up");
            user_Does("selector 1");
            user_Waits(2000);
        }
    });
}

TEST(Home, ATalkKeyThatIsReleasedBeforeTheChannelIsChosenSendsNothing) {
    user_WithRadio([] {
        for (const bool isTapped : {true, false}) {
            user_Presses("down");
            panel_Do("key talk down");
            sim_RunFor(50);
            if (isTapped) panel_Do("key talk up");
            bool transmits = false;
            for (int i = 0; i < 150; i++) {
                sim_RunFor(0);
                transmits |= rfBlock_OnAir().keyed;
            }
            EXPECT_EQ(transmits, !isTapped);
            panel_Do("key talk up");
        }
    });
}

TEST(Home, KnobAndFunctionKeysSayWhatTheyHaveDone) {
    user_WithRadio([] {
        EXPECT_TRUE(user_Does("knob 80").starts_with("Volume")) << simPanel_Text();
        EXPECT_EQ(user_Waits(3000), USER_HOME);
        EXPECT_EQ(user_Presses("f1"), "Monitor on / Clear");
        EXPECT_EQ(user_Waits(3000), USER_HOME);
        EXPECT_TRUE(sounds());
        EXPECT_EQ(user_Presses("f1"), "Monitor off / Clear");
        EXPECT_EQ(user_Presses("f3"), "Low power on / Clear");
        EXPECT_EQ(user_Waits(3000), USER_HOME);
        EXPECT_TRUE(simPanel_Shows(ICON_LOW_POWER));
        EXPECT_FALSE(sounds());
        user_Does("key talk down");
        EXPECT_TRUE(simPanel_Shows(ICON_TRANSMITTING));
        user_Does("key talk up");
        EXPECT_FALSE(simPanel_Shows(ICON_TRANSMITTING));
        simPanel_Save("homeKeys");
    });
}

TEST(Home, ScrollKeysStepOverAScanList) {
    user_WithRadio([] {
        EXPECT_TRUE(user_Presses("up").starts_with("Scan"));
        user_Waits(2000);
        user_Presses("up");
        user_Waits(2000);
        user_Presses("f2");
        EXPECT_EQ(user_Waits(5000), "Selective / Local / Zones  Menu");

        user_Presses("f2");  // the list runs already when the keys come to it
        user_Waits(3000);
        for (const char* shown : {"Scan", "Simplex", "Repeater"}) {
            EXPECT_TRUE(user_Presses("down").starts_with(shown)) << simPanel_Text();
            user_Waits(1000);
        }
        user_Presses("f2");
        user_Waits(3000);
        EXPECT_EQ(user_Presses("down"), "CTCSS / Local / Zones  Menu");
    });
}

TEST(Home, AnEmergencyThatEndsLeavesNoCallOnTheDisplay) {
    for (const ChannelEntry channel :
         {ChannelEntry{5}, ChannelEntry{6}, ChannelEntry{11}}) {  // selective calls, DMR, MDC1200
        SCOPED_TRACE(channel);
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, channel);
        user_WithRadio(
            [] {
                user_IsTold(CallNotice{.call = {.incoming = 1}});  // one that was before
                user_IsTold(JobNotice{.result = {JOB_CLEARED, JOB_CALL_OVER}});
                const std::string home = user_Waits(0);
                simPanel_Hold("emergency", 1500);
                EXPECT_TRUE(user_Waits(4000).starts_with("Emergency")) << simPanel_Text();
                panel_Do("key emergency down");
                std::string shown;
                for (int i = 0; i < 30; i++) {
                    sim_RunFor(100);
                    if (!simPanel_Text().starts_with("Emergency")) shown += simPanel_Text() + "\n";
                }
                panel_Do("key emergency up");
                EXPECT_TRUE(shown.starts_with(home)) << shown;
                EXPECT_EQ(shown.find("End"), std::string::npos) << shown;
            },
            pages);
    }
}

TEST(Home, ACallComesOverAMenuAndRingsUntilItIsOver) {
    user_WithRadio([] {
        constexpr uint32_t RINGS = 0x08;
        user_Presses("right down");
        callComes(RINGS | CALL_STYLE_SHOWS_PARTY);
        EXPECT_EQ(job(JOB_PRESENTED), "Call from / Unit 2002 / End  Answer");
        user_Waits(8000);
        EXPECT_TRUE(sounds());
        EXPECT_EQ(job(JOB_CONNECTED), "Call from / Unit 2002 / End");
        job(JOB_CLEARED, JOB_CALL_OVER);
        EXPECT_EQ(user_Waits(5000), USER_HOME);
        EXPECT_FALSE(sounds());

        EXPECT_EQ(user_IsTold(newText("Meet at the gate")),
                  "Unit 2002 / Meet at the gate / Clear  Call log");
        EXPECT_EQ(user_Presses("left"), "Unit 2002 / Meet at the gate / Clear  Call log")
            << "he meant the key's former label";
        user_Waits(500);
        EXPECT_EQ(user_Presses("left"), USER_HOME);
        simPanel_Save("homeCalls");
    });
}

TEST(Home, WhatComesWhileTheUserIsElsewhereIsShownForAMinuteOnceHeIsBack) {
    constexpr uint32_t MINUTE = 61'000;
    user_WithRadio([] {
        for (const char* elsewhere : {"right down", "2 3"}) {
            user_Presses(elsewhere);
            user_IsTold(newText("Meet at the gate"));
            EXPECT_EQ(user_Waits(MINUTE), "Unit 2002 / Meet at the gate / Clear  Call log");
            EXPECT_EQ(user_Waits(MINUTE), USER_HOME);
        }
    });
}

TEST(Home, AKeyThatWasMeantForTheMenuLeavesTheCallAloneThatTakesItsPlace) {
    for (const bool trunked : {false, true}) {
        user_WithRadio([=] {
            if (trunked) {
                enterTrunked();
                service(NETWORK_IN_SERVICE);
                groupIs("Depot", "Drivers");
            }
            int asked = 0;
            sim_OverhearPers([&](const TaskMessageBody& body) {
                asked += body.id == CallControl::ID || body.id == TrunkSelectRequest::ID;
            });
            for (const char* key : {"down", "left", "right"}) {
                user_Waits(30'000);
                EXPECT_TRUE(user_Presses("right").starts_with("Menu / [")) << simPanel_Text();
                osMsg_Send(TASK_ID_UIMMI_ENGINE, callBy2002(CALL_STYLE_SHOWS_PARTY));
                const std::string call = job(JOB_PRESENTED);
                EXPECT_TRUE(call.starts_with("Call from / Unit 2002")) << call;
                asked = 0;
                EXPECT_EQ(user_Presses(key), call);
                EXPECT_EQ(user_Presses(key), call);  // he hasn't noticed yet
                EXPECT_EQ(asked, 0) << key;
                user_Waits(500);
                user_Presses("right");  // "Answer"
                EXPECT_EQ(asked, 1) << key;
                job(JOB_CLEARED, TRUNK_JOB_OVER);
            }
        });
    }
}

TEST(Home, TheEndOfANumberDoesNotAnswerTheCallThatHasInterruptedIt) {
    user_WithRadio([] {
        enterTrunked();
        service(NETWORK_IN_SERVICE);
        groupIs("Depot", "Drivers");
        int asked = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) { asked += body.id == CallControl::ID; });
        for (const char* rest : {"#", "0 3 #"}) {
            user_Presses("right");
            osMsg_Send(TASK_ID_UIMMI_ENGINE, callBy2002(CALL_STYLE_SHOWS_PARTY));
            job(JOB_PRESENTED);
            user_Presses(rest);
            EXPECT_EQ(std::exchange(asked, 0), 0) << rest;
            user_Waits(500);
            user_Presses("#");
            EXPECT_EQ(std::exchange(asked, 0), 1) << rest;
            job(JOB_CLEARED, TRUNK_JOB_OVER);
            user_Waits(30'000);
        }
    });
}

TEST(Home, AStarInAnEarlierCallDoesNotRejectTheNextOne) {
    user_WithRadio([] {
        enterTrunked();
        service(NETWORK_IN_SERVICE);
        std::vector<uint32_t> asked;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* is = sim_As<CallControl>(body)) asked.push_back(is->operation);
        });
        const auto isCalled = [] {
            osMsg_Send(TASK_ID_UIMMI_ENGINE, callBy2002(CALL_STYLE_SHOWS_PARTY));
            job(JOB_PRESENTED);
            user_Waits(500);
        };
        isCalled();
        user_Presses("*");
        job(JOB_CLEARED, TRUNK_JOB_OVER);
        user_Waits(30'000);
        isCalled();
        user_Presses("#");
        EXPECT_EQ(asked, std::vector<uint32_t>{CALL_CONTROL_ANSWER});
    });
}

TEST(Home, OnlyAHeldKeyAsksForAnEmergencyAndASilentOneShowsNothing) {
    user_WithRadio([] {
        static int asked;
        sim_OverhearPers(
            [](const TaskMessageBody& body) { asked += body.id == EmergencyRequest::ID; });
        simPanel_Hold("emergency", 800);
        EXPECT_EQ(asked, 0);

        user_Presses("right");
        EXPECT_EQ(user_IsTold(EmergencyNotice{.code = 0}), "Emergency / Hold key to end");
        EXPECT_EQ(user_IsTold(EmergencyNotice{.code = 2}), USER_HOME);
        user_Waits(20'000);
        EXPECT_EQ(user_IsTold(EmergencyNotice{.code = 1}), USER_HOME);
        CallNotice ownCall{};
        ownCall.call.called.name.set("Help");
        user_IsTold(ownCall);
        EXPECT_EQ(job(JOB_CONNECTED), USER_HOME);
        job(JOB_CLEARED, JOB_CALL_OVER);
        user_IsTold(newText("Where are you?"));
        EXPECT_FALSE(sounds());
        user_IsTold(EmergencyNotice{.code = 2});

        panel_Do("key emergency down");
        user_Presses("5");  // a key beside it mustn't spoil the alarm
        user_Waits(1000);
        EXPECT_EQ(asked, 1);
        sim_NewErrors();
        simPanel_Save("homeEmergency");
    });
}

TEST(Home, KeysWorkInASilentEmergencyAndNewsOfAFullLogWaitForItsEnd) {
    user_WithRadio([] {
        user_IsTold(EmergencyNotice{.code = EMERGENCY_NOTICE_BEGUN_SILENT});
        job(JOB_CHANNEL_STATE);  // of a DMR alarm
        EXPECT_EQ(user_Presses("5"), "Channel number / 5 / Clear  Select");
        user_Presses("left left");
        CallLogSnapshot lost = newText("Hello");
        lost.isNew = false;
        lost.state = CALL_LOG_NO_ROOM;
        EXPECT_EQ(user_IsTold(lost), USER_HOME);
        EXPECT_EQ(user_IsTold(EmergencyNotice{.code = EMERGENCY_NOTICE_OVER}),
                  "The call log is / full / Clear");
    });
}

TEST(Home, AStatusWithoutWordsIsShownByItsNumber) {
    user_WithRadio([] {
        CallLogSnapshot log = newText("");
        log.itemKind = CALL_LOG_STATUS;
        log.reference = 5;
        EXPECT_EQ(user_IsTold(log), "Unit 2002 / Status 5 / Clear  Call log");
    });
}

TEST(Home, ATrunkedRadioShowsItsGroupItsServiceAndItsCalls) {
    user_WithRadio([] {
        enterTrunked();
        service(NETWORK_IN_SERVICE);
        groupIs("Depot", "Drivers");
        EXPECT_EQ(user_Waits(0), "Unit 2001 / Clear  Menu");
        const std::string idle = user_Waits(10'000);
        EXPECT_EQ(idle, "Drivers / Depot / Groups  Menu");
        EXPECT_EQ(service(NETWORK_NO_SERVICE), idle);  // it may be a change of site
        EXPECT_EQ(user_Waits(5500), "No service / Drivers / Groups  Menu");
        EXPECT_EQ(service(NETWORK_UNREGISTERED), "Drivers / Limited service / Groups  Menu");
        EXPECT_EQ(service(NETWORK_IN_SERVICE), idle);

        callComes(0);
        EXPECT_EQ(job(JOB_PRESENTED), "Call from / Unit 2002 / Reject  Answer");
        EXPECT_EQ(job(JOB_CONNECTED), "Call from / Unit 2002 / End  Menu");
        EXPECT_EQ(job(JOB_CLEARED, 1), "Last caller / Unit 2002 / Clear  Menu");
        EXPECT_EQ(user_Waits(30'000), idle);
        EXPECT_TRUE(user_Presses("right").starts_with("Menu / [Groups]"));
        simPanel_Save("homeTrunked");
    });
}

TEST(Home, ATrunkedRadioSaysWhatHasBecomeOfARequest) {
    constexpr struct {
        TrunkOutcome outcome;
        const char* words;
    } cases[] = {
        {TRUNK_INVALID, "Invalid number"},          {TRUNK_SETTING_MADE, "Stays on one"},
        {TRUNK_REPORT_QUEUED, "Position will be"},  {TRUNK_REPORT_SENT, "Position sent"},
        {TRUNK_REPORT_FAILED, "Position not sent"}, {TRUNK_LACKS_STATUS, "No statuses on"},
        {TRUNK_LACKS_SHORT_DATA, "No texts on"},    {TRUNK_LACKS_REPORTS, "No positions on"},
        {TRUNK_LACKS_DIVERSION, "No diversion on"},
    };
    user_WithRadio([&] {
        enterTrunked();
        for (const auto& [outcome, words] : cases) {
            const std::string shown = user_IsTold(DialAnswer{.result = outcome});
            EXPECT_TRUE(shown.starts_with(words)) << shown << ", not " << words;
            user_Waits(10'000);
        }
        user_IsTold(CallNotice{.call = {.entryKind = TRUNK_CATEGORY_STATUS}});
        const std::string sending = job(JOB_CHANNEL_STATE);
        // How a message has ended is told by its call.
        EXPECT_EQ(user_IsTold(DialAnswer{.tag = DialAnswer::HOW_IT_ENDED, .result = TRUNK_REFUSED}),
                  sending);
        EXPECT_EQ(job(JOB_FAILED, TRUNK_JOB_UNOBTAINABLE), "Cannot be reached / Clear");
    });
}

TEST(Home, ACallForHelpBeepsUnlessItsRingingHasBeenAnswered) {
    user_WithRadio([] {
        CallNotice help = callBy2002(0);
        help.call.flags = CALL_FLAG_URGENT;
        job(JOB_CLEARED, JOB_WAITS_FOR_CHANNEL);  // the user's own call
        user_IsTold(help);
        job(JOB_CLEARED, JOB_CALL_TAKEN);
        EXPECT_TRUE(sounds());
        user_Waits(2000);

        user_IsTold(help);
        job(JOB_PRESENTED);
        EXPECT_TRUE(sounds());
        job(JOB_CLEARED, JOB_CALL_TAKEN);
        EXPECT_FALSE(sounds());
    });
}

TEST(Home, AnInterruptedTalkerIsWaitedForInWords) {
    user_WithRadio([] {
        const auto progress = [](TalkProgressCode code) {
            return user_IsTold(TalkProgress{.code = code});
        };
        enterTrunked();
        callComes(0);
        job(JOB_CONNECTED);
        EXPECT_EQ(progress(TALK_INTERRUPTS), "Call from / Interrupting / End  Menu");
        EXPECT_EQ(progress(TALK_CHANNEL_FREE), "Call from / Channel free / End  Menu");
        EXPECT_EQ(user_Waits(2500), "Call from / Unit 2002 / End  Menu");
        EXPECT_TRUE(progress(TALK_INTERRUPT_NOT_ALLOWED).starts_with("You may not"));
    });
}

TEST(Home, ATrunkedCallIsCalledWhatItIs) {
    constexpr struct {
        bool incoming;
        uint16_t flags;
        TrunkPartyKind party;
        const char* rows;
    } cases[] = {
        {true, 0, TRUNK_PARTY_PABX, "Call from / Extension"},
        {true, 0, TRUNK_PARTY_PSTN, "Call from / Phone"},
        {true, TRUNK_CALL_OPTION | TRUNK_CALL_FOR_POSITION, TRUNK_PARTY_UNNAMED,
         "Position report / Unknown"},
        {false, TRUNK_CALL_OPTION | TRUNK_CALL_FOR_GROUPS, TRUNK_PARTY_NONE, "Sending groups"},
        {false, TRUNK_CALL_GUARDED, TRUNK_PARTY_PSTN, "Asking to listen to / Phone"},
    };
    user_WithRadio([&] {
        enterTrunked();
        for (const auto& call : cases) {
            user_IsTold(CallNotice{.call = {.entryKind = TRUNK_CATEGORY_CALL,
                                            .lineType = call.party,
                                            .flags = call.flags,
                                            .incoming = call.incoming}});
            const std::string shown = job(JOB_CHANNEL_STATE);
            EXPECT_TRUE(shown.starts_with(call.rows)) << shown << ", not " << call.rows;
            job(JOB_CLEARED, TRUNK_JOB_OVER);
        }
    });
}

TEST(Home, AGroupCallSaysWhichGroupCallsAlsoWhereThereAreSeveralZones) {
    constexpr struct {
        const char* name;  // its zone's in front
        bool incoming;
        const char* rows;
    } groups[] = {{"Town\nDrivers", true, "Town Drivers / Unit 2002 / "},
                  {"Southern district\nAll drivers", true, "All drivers / Unit 2002 / "},
                  {"Town\nDrivers", false, "Group call / Town / Drivers / "}};
    user_WithRadio([&] {
        enterTrunked();
        groupIs("Town", "Drivers");
        for (const auto& group : groups) {
            CallNotice notice{.call = {.entryKind = TRUNK_CATEGORY_CALL,
                                       .lineType = TRUNK_PARTY_NAMED,
                                       .flags = TRUNK_CALL_GROUP,
                                       .incoming = group.incoming}};
            notice.call.called.name.set(group.name);
            notice.call.calling.name.set("Unit 2002");
            user_IsTold(notice);
            const std::string shown = job(JOB_CONNECTED);
            EXPECT_TRUE(shown.starts_with(group.rows)) << shown;
            job(JOB_CLEARED, TRUNK_JOB_OVER);
        }
    });
}

TEST(Home, ATextSaysWhoHasSentItAlsoWhereThereAreSeveralZones) {
    user_WithRadio([] {
        CallLogSnapshot log = newText("Hello");
        log.sender.name.set("Driver of the north\n2003");
        EXPECT_EQ(user_IsTold(log), "Driver of ..orth 2003 / Hello / Clear  Call log");
        enterTrunked();
        service(NETWORK_IN_SERVICE);
        user_Waits(10'000);  // while it shows its own name
        log.sender.name.set("Town\nUnit 2003");
        EXPECT_EQ(user_IsTold(log), "Town Unit 2003 / Hello / Clear  Call log");
        log.sender.name.set("Southern district\nUnit 2003");
        EXPECT_EQ(user_IsTold(log), "Unit 2003 / Hello / Clear  Call log");
    });
}

TEST(Home, ATalkerWhoTellsHisNameIsNotNamedTwiceWhereThereAreSeveralZones) {
    user_WithRadio([] {
        enterTrunked();
        callComes(0);
        job(JOB_CONNECTED);
        CallPresentation talker{.shown = 1};
        talker.caller.name.set("Town\nUnit 2002");
        EXPECT_EQ(user_IsTold(talker), "Call from / Town / Unit 2002 / End  Menu");
        talker.options[1] = true;  // this is what he tells over the air
        talker.caller.name.set("Unit 2002");
        EXPECT_EQ(user_IsTold(talker), "Call from / Unit 2002 / End  Menu");
        talker.caller.name.set("Ann");
        EXPECT_EQ(user_IsTold(talker), "Call from / Ann / Town / Unit 2002 / End  Menu");
    });
}

TEST(Home, ATransmissionThatLastsTooLongIsEndedInWords) {
    Personality pages = pages_Default();
    pages.set(profile_lockoutSeconds, 1, 0, 10);
    pages.set(channel_transmitHz, 2, 0, 0);
    const auto test = [] {
        panel_Do("key talk down");
        EXPECT_TRUE(simPanel_WaitFor("Talk time is over", 400'000)) << simPanel_Text();
        user_Does("key talk up");
        EXPECT_EQ(user_Waits(5000), USER_HOME);
        EXPECT_EQ(user_Does("key talk down"), "Talk time is over / Clear");
        user_Does("key talk up");
        user_Waits(10'000);
        user_Presses("down");  // to a channel that is only heard
        EXPECT_EQ(user_Does("key talk down"), "Cannot transmit / Clear");
        user_Does("key talk up");
    };
    user_WithRadio(test, pages);
}

TEST(Home, ALoneWorkerIsWarnedUntilHeHasAnswered) {
    user_WithRadio([] {
        EXPECT_NE(user_IsTold(AlarmPhaseNotice{.phase = ALARM_WARNING}), USER_HOME);
        user_Waits(5000);
        EXPECT_TRUE(sounds());
        EXPECT_EQ(user_IsTold(AlarmPhaseNotice{.phase = ALARM_WATCHING}), USER_HOME);
        user_Waits(3000);
        EXPECT_FALSE(sounds());
    });
}

TEST(Home, TheLockIsShownOnlyWhereSpeechIsEncrypted) {
    user_WithRadio([] {
        user_Presses("left down right");
        EXPECT_EQ(user_Waits(1000), "DMR direct / Digital / Zones  Menu");
        EXPECT_FALSE(simPanel_Shows(ICON_PRIVACY));  // switched on, but the channel has none
        const ChannelEntry channel = uiState_UnitListParam();
        user_IsTold(PrivacyIndication{.keyMissing = true, .on = true, .channel = channel});
        EXPECT_FALSE(simPanel_Shows(ICON_PRIVACY));
        user_IsTold(PrivacyIndication{.on = true, .channel = channel});
        EXPECT_TRUE(simPanel_Shows(ICON_PRIVACY));
        EXPECT_EQ(user_IsTold(PrivacyEvent{.code = PRIVACY_CLEAR_SPEECH}), "Not encrypted / Clear");
        user_Waits(3000);
        user_Presses("left up right");
        EXPECT_EQ(user_Waits(1000), USER_HOME);
        EXPECT_FALSE(simPanel_Shows(ICON_PRIVACY));
    });
}

TEST(Home, ARadioThatCoolsDoesNotSayThatItIsHot) {
    user_WithRadio([] {
        const auto is = [](RadioState state) {
            return user_IsTold(RadioStateNotice{.state = state});
        };
        EXPECT_EQ(is(RADIO_HEAT_1), "The radio is hot / Clear");
        EXPECT_EQ(user_Waits(3000), USER_HOME);
        EXPECT_EQ(is(RADIO_HEAT_2), "The radio is hot / Clear");
        EXPECT_EQ(user_Waits(3000), USER_HOME);
        EXPECT_EQ(is(RADIO_HEAT_1), USER_HOME);
        EXPECT_EQ(is(RADIO_HEAT_NORMAL), USER_HOME);
        EXPECT_EQ(is(RADIO_HEAT_1), "The radio is hot / Clear");
    });
}

TEST(Home, ACallersNameGoesAlsoWhenTheRadioHasBeenDisabledMeanwhile) {
    user_WithRadio([] {
        CallPresentation text{.mode = SHOWN_AS_IDENTITY};
        text.caller.name.set("Unit 2002");
        EXPECT_EQ(user_IsTold(text), "Unit 2002 / Clear  Menu");
        user_IsTold(UnitNotice{.subject = UNIT_STUNNED, .secondValue = UNIT_BEGINS});
        user_Waits(12'000);
        user_IsTold(UnitNotice{.subject = UNIT_STUNNED, .secondValue = UNIT_ENDS});
        EXPECT_EQ(user_Waits(12'000), USER_HOME);
    });
}

TEST(Home, AChannelFromTheListIsShownThoughSomebodyTalksOnTheFormerOne) {
    user_WithRadio([] {
        user_Chooses("Channels");
        CallPresentation text{.mode = SHOWN_AS_IDENTITY};
        text.caller.name.set("Unit 2002");
        user_IsTold(text);
        EXPECT_EQ(user_Presses("down right"), "Repeater / Local / Zones  Menu");
    });
}

TEST(Home, WhatEndsWhileTheRadioIsDisabledHasEndedWhenItIsRevived) {
    const auto isDisabled = [](UnitChange edge) {
        user_IsTold(UnitNotice{.subject = UNIT_STUNNED, .secondValue = edge});
    };
    const auto doNotDisturb = [](FunctionSetting state) {
        user_IsTold(FunctionIndication{.function = FUNCTION_DO_NOT_DISTURB, .state = state});
    };
    const struct {
        const char* shows;
        std::function<void()> begins;
        std::function<void()> ends;
    } cases[] = {
        {"Please wait", [] { user_IsTold(PreemptNotice{.begins = true}); },
         [] { user_IsTold(PreemptNotice{}); }},
        {"Calls diverted", [] { user_IsTold(GroupScanStatus{.status = 1, .text = "201"}); },
         [] { user_IsTold(GroupScanStatus{}); }},
        {"Do not disturb", [&] { doNotDisturb(FUNCTION_IS_ON); },
         [&] { doNotDisturb(FUNCTION_IS_OFF); }},
        {"Are you well?", [] { user_IsTold(AlarmPhaseNotice{.phase = ALARM_WARNING}); },
         [] { user_IsTold(AlarmPhaseNotice{}); }},
        {"00:05",
         [] {
             user_IsTold(CallNotice{.call = {.entryKind = TRUNK_CATEGORY_CALL}});
             EXPECT_EQ(job(JOB_CONNECTED), "In call / End  Menu");
             user_IsTold(CallTimer{.seconds = 5});
         },
         [] { job(JOB_CLEARED, TRUNK_JOB_OVER); }},
        {"Last caller",
         [] {
             callComes(0);
             job(JOB_CONNECTED);
             job(JOB_CLEARED, TRUNK_JOB_OVER);
         },
         [] { user_Waits(30'000); }},
    };
    user_WithRadio([&] {
        enterTrunked();
        service(NETWORK_IN_SERVICE);
        const std::string idle = user_Waits(10'000);
        for (const auto& row : cases) {
            for (int i = 0; i < 2; i++) {  // it can begin again
                row.begins();
                EXPECT_TRUE(simPanel_WaitFor(row.shows)) << simPanel_Text();
                isDisabled(UNIT_BEGINS);
                row.ends();
                isDisabled(UNIT_ENDS);
                EXPECT_EQ(user_Waits(30'000), idle) << row.shows;
                EXPECT_EQ(user_IsTold(DialAnswer{.result = TRUNK_REFUSED}), "Not available / Clear")
                    << row.shows;
                user_Waits(10'000);
            }
        }
    });
}
