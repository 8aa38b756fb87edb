// Calls and texts on DMR channels, as the user interface and a controller hear of them.
#include <cstring>
#include <functional>

#include "cp/channel/channelBusy.h"
#include "cp/task/cpMessages.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvTx.h"
#include "dmr/conventional/dmrMessages.h"
#include "dmr/mac/dmrMacDsp.h"
#include "dmr/mac/dmrMacRx.h"
#include "pers/core/persEvents.h"
#include "pers/directory/dirRec.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/messages/dmrLinks.h"
#include "platform/osClock.h"
#include "rf/transmitter/txKeying.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/links.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/screens.h"
#include "settings/zones.h"
#include "sim/air/air.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/simRings.h"
#include "sim/testing/simSite.h"
#include "sim/testing/transmits.h"
#include "ui/screens/screen.h"

namespace {

constexpr char ANSWERED[] = "p1C1";  // as a controller reads it

// "call 2001>101 Group 101", "2.0" for how a job goes, "text 2001 Hello".
struct Shown {
    Shown() {
        sim_OverhearPers([this](const TaskMessageBody& body) { note(body); });
    }
    ~Shown() {
        sim_OverhearPers([](const TaskMessageBody&) {});
    }

    void note(const TaskMessageBody& body) {
        if (const auto* notice = sim_As<CallNotice>(body)) {
            const CallRecord& call = notice->call;
            lines += "call " + std::to_string(call.calling.number) + ">" +
                     std::to_string(call.called.number) + " " + call.called.name.text + "; ";
        } else if (const auto* job = sim_As<JobNotice>(body)) {
            lines += std::to_string(job->result.jobClass) + "." + std::to_string(job->result.code) +
                     "; ";
        } else if (const auto* text = sim_As<TextReceived>(body)) {
            lines += std::string("text ") + text->sender.shortName.text + " " +
                     std::string(text->text.text, text->text.length) + "; ";
        } else if (const auto* result = sim_As<TextResult>(body)) {
            lines += "outcome " + std::to_string(result->outcome) + "; ";
        }
    }
    std::string until(uint32_t ms) {
        sim_RunUntil(ms);
        return std::exchange(lines, {});
    }

    std::string lines;
};

void awaitAnswers(Personality& pages) {
    pages.set(callSettings_answer, 0, 0, CALL_SETTINGS_ANSWER_BEEPS_UNTIL_ANSWERED);
}

void askFirst(Personality& pages) {  // whether a unit that is called is there
    pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, 1);
}

}  // namespace

// The display names the group, and the key called the last talker alone.
TEST(DmrCalls, AGroupThatHasCalledIsAnsweredByPttAlone) {
    const auto talks = [] { simDmr_Talk(3000, 5000); };
    const auto listens = [] {
        sim_RunUntil(10'000);
        EXPECT_EQ(simPanel_Text(), "Called by / Group 101 / Clear");
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, listens, awaitAnswers)});
}

TEST(DmrCalls, AUnitThatHasCalledIsCalledBackByTheKeyThatOffersIt) {
    const auto returnsCall = [] {
        sim_RunUntil(10'000);
        EXPECT_EQ(simPanel_Text(), "Called by / Base / Clear  Call");
        EXPECT_EQ(user_Presses("right"), "Calling / Base / End");
        simDmr_Talk(11'000, 13'000);
    };
    const auto calls = [] {
        SimController port;
        sim_RunUntil(2000);
        port.send("d72001");
        simDmr_Talk(3000, 5000);
        EXPECT_TRUE(simDmr_HearsAt(12'500));
    };
    const auto isAnybody = [] { EXPECT_FALSE(simDmr_HearsAt(12'500)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, returnsCall, awaitAnswers),
               simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, isAnybody)});
}

// On the new channel PTT reached nobody who had called, nor did the call's key.
TEST(DmrCalls, WhoeverHasCalledIsNotAnsweredOnAnotherChannel) {
    constexpr struct {
        const char* called;
        const char* shown;
    } cases[] = {
        {"d80101", "DMR repeater / Digital / Zones  Menu"},
        {"d72002", "Missed call / Unit 2001 / Clear  Call log"},
    };
    for (const auto& [called, shown] : cases) {
        const auto calls = [=] {
            SimController port;
            sim_RunUntil(2000);
            port.send(called);
            simDmr_Talk(3000, 5000);
        };
        const auto drives = [=] {
            sim_RunUntil(10'000);
            EXPECT_TRUE(simPanel_Text().starts_with("Called by / ")) << simPanel_Text();
            panel_Do("line 34 1");
            sim_RunFor(1000);
            EXPECT_EQ(simPanel_Text(), shown);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls),
                   simDmr_Radio(SIM_DMR_DIRECT, drives, awaitAnswers)});
    }
}

// His radio had scanned an analog channel before: it sent on for 25 s, since PTT waited for the
// text, and the text for PTT.
TEST(DmrCalls, WhoeverTalksAmidAScanWhileHisTextWaitsLeavesTheChannelAsHeLetsGo) {
    const auto scans = [] {
        scene_StartScan(LIST_VOTING);
        sim_RunUntil(6000);
        scene_Carrier(REGION_A);
        sim_RunUntil(7000);
        simDmr_SendText(ChannelEntry{SIM_DMR_DIRECT}, 2009, "Hello");
        simDmr_Talk(7500, 7800);
        sim_RunUntil(12'000);
        EXPECT_FALSE(sim_TransmitsWithin(500));
    };
    const auto talks = [] { simDmr_Talk(6500, 9000); };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_VOTING, {REGION_A, SIM_DMR_DIRECT});
        pages.set(profile_textKind, SIM_DMR_PROFILE, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, change), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrCalls, AGroupCallIsShownUntilItsHangTimeIsOver) {
    const SimSite repeater("repeater");
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const auto call = [] {
            Shown shown;
            simDmr_Talk(2500, 3500);
            EXPECT_EQ(shown.until(6000), "call 2001>101 Group 101; 2.0; ");
            EXPECT_EQ(shown.until(8000), "1.5; ");
        };
        const auto listen = [] {
            Shown shown;
            SimController port;
            EXPECT_EQ(shown.until(6000), "call 2001>101 Group 101; 1.8; ");
            EXPECT_EQ(shown.until(8000), "1.5; ");
            EXPECT_NE(port.heard().find("r50010FF101-2001"), std::string::npos);
        };
        sim_Fleet({simDmr_Radio(channel, call), simDmr_Radio(channel, listen)});
    }
}

TEST(DmrCalls, AUnitIsAskedFirstAndAnswersWithItsKey) {
    const auto call = [] {
        Shown shown;
        SimController port;
        port.ask("d72002");
        EXPECT_EQ(shown.until(2500), "call 2001>2002 Base; 3.0; ");
        simDmr_Talk(2500, 4000);
        EXPECT_TRUE(simDmr_HearsAt(5500));
        EXPECT_EQ(shown.until(11'000), "call 2001>2002 Base; 2.0; 1.5; ");
        port.ask("d72009");  // nobody
        sim_RunUntil(11'500);
        buttons_Talk(true);
        sim_RunUntil(17'500);
        EXPECT_EQ(simPanel_Text(), "Cannot be reached / Clear");
        buttons_Talk(false);
        EXPECT_TRUE(shown.until(25'000).starts_with("call 2001>2009 ; 3.0; 1.5; "));
    };
    const auto answer = [] {
        EXPECT_TRUE(simDmr_HearsAt(3800));
        simDmr_Talk(5000, 6000);
        sim_RunUntil(7000);
    };
    const auto stayOut = [] { EXPECT_FALSE(simDmr_HearsAt(3800) || simDmr_HearsAt(5500)); };
    const std::string air =
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, call, askFirst),
                   simDmr_Radio(SIM_DMR_DIRECT, answer), simDmr_Radio(SIM_DMR_DIRECT, stayOut)});
    EXPECT_EQ(simDmr_Count(air, "840000000007D20007D1732F"), 1u) << air;
    EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0300000007D10007D2"), 2u);
    EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0300000007D9"), 0u);
}

TEST(DmrCalls, AUnitThatIsChosenIsCalledAloneAlsoWhereCallsHaveNoHangTime) {
    const auto calls = [] {
        SimController().ask("d72002");
        simDmr_Talk(4000, 5500);
    };
    const auto hears = [] { EXPECT_TRUE(simDmr_HearsAt(5000)); };
    const auto doesNot = [] { EXPECT_FALSE(simDmr_HearsAt(5000)); };
    const auto withoutHangTime = [](Personality& pages) {
        pages.set(dmrProfile_individualHangTime, SIM_DMR_SETTINGS, 0, 0);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, withoutHangTime),
               simDmr_Radio(SIM_DMR_DIRECT, hears), simDmr_Radio(SIM_DMR_DIRECT, doesNot)});
}

TEST(DmrCalls, PttCallsTheEntryAloneThatItsChannelNames) {
    constexpr uint32_t BASE = 0;  // unit 2002
    const auto callsBase = [](Personality& pages) {
        pages.set(channel_talkKeyCalls, SIM_DMR_DIRECT, 0, CHANNEL_TALK_KEY_CALLS_TARGET);
        pages.set(channel_talkKeyTarget, SIM_DMR_DIRECT, 0, BASE);
    };
    const auto hears = [] { EXPECT_TRUE(simDmr_HearsAt(5000)); };
    const auto doesNot = [] { EXPECT_FALSE(simDmr_HearsAt(5000)); };
    const auto talks = [] { simDmr_Talk(4000, 5500); };
    const auto talksToGroup = [=] {
        SimController().ask("d8102");
        talks();
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks, callsBase), simDmr_Radio(SIM_DMR_DIRECT, hears),
               simDmr_Radio(SIM_DMR_DIRECT, doesNot)});
    // All hear the party itself, and whoever has chosen a group.
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, hears), simDmr_Radio(SIM_DMR_DIRECT, talks, callsBase),
               simDmr_Radio(SIM_DMR_DIRECT, hears)});
    // Its status waits for the end of its words.
    const auto reports = [=] {
        sim_RunUntil(3850);
        SimController().ask("d98200101");
        talks();
        sim_RunFor(2000);
    };
    const auto hearsBoth = [] {
        EXPECT_TRUE(simDmr_HearsAt(5000));
        EXPECT_TRUE(simPanel_WaitFor("On site"));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, hearsBoth),
               simDmr_Radio(SIM_DMR_DIRECT, reports, callsBase)});
    const auto callsNobody = [](Personality& pages) {
        pages.set(channel_talkKeyCalls, SIM_DMR_DIRECT, 0, CHANNEL_TALK_KEY_CALLS_NOBODY);
    };
    for (const auto& calls : {+callsBase, +callsNobody}) {
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talksToGroup, calls),
                   simDmr_Radio(SIM_DMR_DIRECT, hears), simDmr_Radio(SIM_DMR_DIRECT, hears)});
    }
}

TEST(DmrCalls, ARequestInTheTalkersOwnHangTimeGoesOut) {
    const SimSite repeater("repeater");
    const auto isPolite = [](Personality& pages) {
        pages.set(channel_busyLockout, SIM_DMR_REPEATER, 0, 1);
    };
    for (const char* command : {"d72002", "d912002", "d922002", "d98200201"}) {
        const auto asks = [&] {
            SimController port;
            simDmr_Talk(2000, 3000);
            sim_RunUntil(4000);
            port.send(command);
            simDmr_Talk(6000, 7000);
        };
        for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
            const std::string air = sim_Fleet({simDmr_Radio(channel, asks, isPolite)});
            EXPECT_NE(air.find("7D2"), std::string::npos) << command << channel;  // unit 2002
        }
    }
}

TEST(DmrCalls, PttCallsTheGroupThatIsChosenInAHangTime) {
    const SimSite repeater("repeater");
    const auto choosesOther = [] {
        SimController port;
        simDmr_Talk(2000, 3000);
        sim_RunUntil(4000);
        port.send("d8102");
        simDmr_Talk(5000, 6000);
    };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        const std::string air = sim_Fleet({simDmr_Radio(channel, choosesOther)});
        EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0000000000660007D1"), 2u) << air;
    }
}

TEST(DmrCalls, TheHomeScreenNamesTheGroupThatAComputerHasChosen) {
    const auto chooses = [] {
        SimController port;
        sim_RunUntil(4000);
        for (const auto& [command, shown] :
             {std::pair("d8102", "DMR direct / Group 102 / Zones  Menu"),
              {"d8250", "DMR direct / 250 / Zones  Menu"},  // it stands on no list
              {"d816777215", "DMR direct / Everybody / Zones  Menu"},
              {"d8101", "DMR direct / Digital / Zones  Menu"}}) {
            port.ask(command, 500);
            EXPECT_EQ(simPanel_Text(), shown);
        }
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses)});
}

TEST(DmrCalls, TheHomeScreenNamesAGroupAsItsOwnCrewDoes) {
    const auto ofSecondCrew = [](Personality& pages) {
        constexpr uint32_t LAST = 4, LIST = 2;
        pages.set(group_list, LAST, 0, LIST);
        pages.set(group_group, LAST, 0, 102);
        pages.set(group_item, LAST, 0, sim_AddRing(pages, LIST_ITEM_KIND_GROUP, {"Trucks"}));
        pages.set(profile_groupList, SIM_DMR_PROFILE, 0, LIST);
    };
    const auto chooses = [] {
        sim_RunUntil(4000);
        SimController().ask("d8102", 500);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Trucks / Zones  Menu");
        SimController().ask("d8103", 500);  // which his own crew doesn't have
        EXPECT_EQ(simPanel_Text(), "DMR direct / Group 103 / Zones  Menu");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses, ofSecondCrew)});
}

TEST(DmrCalls, ACallStaysOnTheDisplayWhenTheMonitorIsSwitchedOffAmidIt) {
    const auto called = [] {
        sim_RunUntil(4000);
        simPanel_Press("f1");
        sim_RunUntil(5000);
        simPanel_Press("f1");
        sim_RunUntil(8500);
        EXPECT_EQ(simPanel_Text(), "Call from / Base / End");
    };
    const auto caller = [] {
        SimController().ask("d72001");
        simDmr_Talk(3000, 8000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, called), simDmr_Radio(SIM_DMR_DIRECT, caller)});
}

TEST(DmrCalls, PttAsThePartnersNameLeavesTheDisplayIsStillForHimAlone) {
    const auto talksAsItLeaves = [] {
        sim_RunUntil(5000);
        EXPECT_TRUE(simPanel_Text().ends_with("Base / End")) << simPanel_Text();
        while (simPanel_Text().ends_with("End")) sim_RunFor(20);
        buttons_Talk(true);
        sim_RunFor(2000);
        buttons_Talk(false);
    };
    const auto calls = [] {
        SimController().ask("d72001");
        simDmr_Talk(2500, 4500);
        EXPECT_TRUE(simDmr_HearsAt(8800));
    };
    const auto chooses = [=] {
        sim_RunUntil(4800);
        SimController().ask("d72002");
        talksAsItLeaves();
    };
    const auto isCalled = [] { EXPECT_TRUE(simDmr_HearsAt(9000)); };
    const auto member = [] { EXPECT_FALSE(simDmr_HearsAt(8800)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talksAsItLeaves), simDmr_Radio(SIM_DMR_DIRECT, calls),
               simDmr_Radio(SIM_DMR_DIRECT, member)});
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses), simDmr_Radio(SIM_DMR_DIRECT, isCalled),
               simDmr_Radio(SIM_DMR_DIRECT, member)});
}

TEST(DmrCalls, WhoeverHangsUpTalksToHisGroupAgain) {
    const auto called = [](uint32_t endsMs, bool byController) {
        return [=] {
            sim_RunUntil(endsMs);
            byController ? void(SimController().ask("c")) : simPanel_Press("left");
            simDmr_Talk(5500, 7000);
        };
    };
    const auto caller = [] {
        sim_RunUntil(2500);
        SimController().ask("d72001");
        simDmr_Talk(3000, 4500);
    };
    const auto member = [] { EXPECT_TRUE(simDmr_HearsAt(6500)); };
    for (const uint32_t endsMs : {3800, 5000}) {  // amid the caller's speech, and behind it
        for (const bool byController : {false, true}) {
            SCOPED_TRACE(std::to_string(endsMs) + (byController ? " by a controller" : ""));
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, called(endsMs, byController)),
                       simDmr_Radio(SIM_DMR_DIRECT, caller), simDmr_Radio(SIM_DMR_DIRECT, member)});
        }
    }
}

// The choice was refused, yet it ended the call: his next words went to the whole group.
TEST(DmrCalls, AChannelThatIsChosenAmidAnAnswerLeavesTheCallAsItIs) {
    constexpr struct {
        const char* name;
        bool isChosenByPort, talksByPort;
    } rows[] = {{"an application", false, false},
                {"a controller", true, false},
                {"a controller that talks", true, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const auto answers = [row] {
            SimController port;
            const auto talk = [&](bool on) {
                if (row.talksByPort) {
                    port.send(on ? "f91" : "f90");
                } else {
                    buttons_Talk(on);
                }
            };
            sim_RunUntil(4800);
            talk(true);
            SimApplication app;
            const std::string list = app.get("comms/v0").substr(strlen("2.05 "));
            sim_RunUntil(6000);
            if (row.isChosenByPort) {
                port.send("g020002");
            } else {
                app.put(list + "?index=1");
            }
            sim_RunUntil(7000);
            talk(false);
            simDmr_Talk(8000, 10'000);
        };
        const auto caller = [] {
            SimController().ask("d72001");
            simDmr_Talk(3000, 4500);
            EXPECT_TRUE(simDmr_HearsAt(9000));
        };
        const auto member = [] { EXPECT_FALSE(simDmr_HearsAt(9000)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, answers), simDmr_Radio(SIM_DMR_DIRECT, caller),
                   simDmr_Radio(SIM_DMR_DIRECT, member)});
    }
}

TEST(DmrCalls, WhoeverHangsUpAndTalksOnWithAnotherKeyIsHeardAndHearsOfCalls) {
    const auto headset = [](bool pressed) {
        pers_Post(TransmitKey{.pressed = pressed, .source = TALK_KEY_HEADSET});
    };
    const auto changesKeys = [&] {
        Shown shown;
        sim_RunUntil(2500);
        buttons_Talk(true);
        sim_RunUntil(3500);
        SimController().ask("c");
        headset(true);
        sim_RunUntil(4500);
        buttons_Talk(false);
        sim_RunUntil(7000);
        headset(false);
        shown.until(11'000);
        EXPECT_EQ(shown.until(14'000), "call 2002>101 Group 101; 1.8; ");
    };
    const auto member = [] {
        EXPECT_TRUE(simDmr_HearsAt(6500));
        simDmr_Talk(12'000, 13'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, changesKeys), simDmr_Radio(SIM_DMR_DIRECT, member)});
}

TEST(DmrCalls, AChannelThatIsChosenWhileTheTransmitterIsBlockedIsHeardSoonAfterwards) {
    constexpr uint16_t SIMPLEX = 1;
    for (const uint16_t former : {SIMPLEX, uint16_t{SIM_DMR_REPEATER}}) {
        const auto comes = [&] {
            uint8_t blocks[40];
            for (uint8_t& block : blocks) rf_ClaimTxInhibit(&(block = TX_INHIBIT_NONE));
            SimController().ask("g020001");
            sim_RunUntil(2500);
            for (uint8_t& block : blocks) rf_ReleaseTxInhibit(&block, false);
            EXPECT_TRUE(simDmr_HearsAt(4500)) << "from channel " << former;
            simDmr_Talk(6000, 8000);
            sim_NewErrors();
        };
        const auto member = [] {
            simDmr_Talk(4000, 5000);
            EXPECT_TRUE(simDmr_HearsAt(7000));
        };
        const auto begins = [&](Personality& pages) { pages.set(powerUp_channel, 0, 0, former); };
        sim_Fleet(
            {simDmr_Radio(SIM_DMR_DIRECT, comes, begins), simDmr_Radio(SIM_DMR_DIRECT, member)});
    }
}

// The last step of its start is on its way already.
TEST(DmrCalls, ARadioThatGoesOffAsItEntersAChannelRecordsNoError) {
    const auto goesOff = [] {
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_STOP);
        osMsg_PostCall(TASK_ID_CP, [] { dmrMacDsp_Open(nullptr); });
        sim_RunFor(1000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, goesOff)});
}

TEST(DmrCalls, AUnitThatIsChosenWhileTheGroupTalksIsCalled) {
    const SimSite repeater("repeater");
    const auto chooses = [](bool hangsUp) {
        return [hangsUp] {
            sim_RunUntil(3500);
            if (hangsUp) simPanel_Press("left");
            SimController().ask("d72002");
            EXPECT_TRUE(simDmr_HearsAt(4300));
            simDmr_Talk(5600, 7000);
        };
    };
    const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(6700)); };
    const auto talker = [] {
        simDmr_Talk(2500, 4500);
        EXPECT_FALSE(simDmr_HearsAt(6700));
    };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        for (const bool hangsUp : {false, true}) {
            SCOPED_TRACE(testing::Message() << channel << " " << hangsUp);
            sim_Fleet({simDmr_Radio(channel, chooses(hangsUp)), simDmr_Radio(channel, called),
                       simDmr_Radio(channel, talker)});
        }
    }
}

// Else PTT would call the group, though the display still names the unit.
TEST(DmrCalls, AUnitThatIsChosenMakesWayForTheGroupWhateverHasEndedMeanwhile) {
    const auto ofOthers = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
    };
    const auto polite = [](Personality& pages) {
        constexpr uint32_t DIGITAL = 5;
        pages.set(channel_busyLockout, SIM_DMR_DIRECT, 0, DIGITAL);
    };
    const auto talkOthers = [] { simDmr_Talk(3000, 5000); };  // whom nobody else hears
    for (const bool isRefused : {true, false}) {
        SCOPED_TRACE(isRefused);
        const auto chooses = [=] {
            SimController port;
            sim_RunUntil(isRefused ? 2800 : 4000);
            port.send(isRefused ? "d72003" : "d98200301");
            if (isRefused) simDmr_Talk(4000, 4200);
            sim_RunUntil(6500);
            if (!isRefused) port.send("d72003");
            sim_RunUntil(7400);
            EXPECT_EQ(simPanel_Text(), "Calling / Unit 2003 / End");
            sim_RunUntil(9500);
            EXPECT_EQ(simPanel_Text(), "Base / Group 101 / End");
        };
        const auto talks = [=] {
            if (!isRefused) simDmr_Talk(5050, 7000);
            simDmr_Talk(8500, 10'000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses, polite),
                   simDmr_Radio(SIM_DMR_DIRECT, talks),
                   simDmr_Radio(SIM_DMR_DIRECT, talkOthers, ofOthers)});
    }
}

// The display still names his partner, or whom he has chosen. The group would else hear what is
// meant for him.
TEST(DmrCalls, WhoeverTalksToOneAloneJustAsTheGroupIsCalledIsHeardByHimAlone) {
    constexpr uint32_t GROUP_MS = 7000;
    for (const bool answers : {true, false}) {
        for (uint32_t talksMs = GROUP_MS + 50; talksMs <= GROUP_MS + 350; talksMs += 50) {
            SCOPED_TRACE(testing::Message() << answers << " " << talksMs);
            const auto partner = [=] {
                SimController().ask("d72002");
                if (answers) simDmr_Talk(4000, 6000);
                EXPECT_TRUE(simDmr_HearsAt(talksMs + 2500));
            };
            const auto talks = [=] {
                sim_RunUntil(5000);
                if (!answers) SimController().ask("d72001");
                simDmr_Talk(talksMs, talksMs + 3000);
            };
            const auto callsGroup = [=] {
                simDmr_Talk(GROUP_MS, GROUP_MS + 1000);
                EXPECT_FALSE(simDmr_HearsAt(talksMs + 2500));
            };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, partner), simDmr_Radio(SIM_DMR_DIRECT, talks),
                       simDmr_Radio(SIM_DMR_DIRECT, callsGroup)});
        }
    }
}

TEST(DmrCalls, WhoHasBegunJustBeforeWordsToAnotherOneIsNamedBehindThem) {
    for (const bool toUnit : {false, true}) {
        SCOPED_TRACE(toUnit);
        const auto talks = [=] {
            sim_RunUntil(5000);
            SimController().ask("d72003");
            simDmr_Talk(7150, 8000);
            sim_RunUntil(9000);
            EXPECT_EQ(simPanel_Text(),
                      toUnit ? "Call from / Base / End" : "Base / Group 101 / End");
        };
        const auto begins = [=] {
            sim_RunUntil(5000);
            if (toUnit) SimController().ask("d72001");
            simDmr_Talk(7000, 10'000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, begins)});
    }
}

namespace {

// The first radio's user talks to the second one alone, just as the third one calls their group.
constexpr uint32_t GROUP_CALL_MS = 7000;
void talkToOneAsGroupIsCalled(const std::function<void()>& talks) {
    const auto partner = [] { EXPECT_TRUE(simDmr_HearsAt(GROUP_CALL_MS + 1500)); };
    const auto callsGroup = [] { simDmr_Talk(GROUP_CALL_MS, GROUP_CALL_MS + 700); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, partner),
               simDmr_Radio(SIM_DMR_DIRECT, callsGroup)});
}

}  // namespace

// He has missed a colleague's first word to his group.
TEST(DmrCalls, AGroupThatIsChosenRightBehindWordsForOneAloneIsCalledNext) {
    const auto talks = [] {
        sim_RunUntil(5000);
        SimController port;
        port.ask("d72002");
        sim_RunUntil(GROUP_CALL_MS - 400);
        panel_Do("away on");
        sim_RunUntil(GROUP_CALL_MS + 300);
        panel_Do("away off");
        simDmr_Talk(GROUP_CALL_MS + 600, GROUP_CALL_MS + 2000);
        port.ask("d8102");
        simDmr_Talk(GROUP_CALL_MS + 4000, GROUP_CALL_MS + 5000);
        EXPECT_EQ(simPanel_Text(), "Group call / Group 102 / End");
    };
    talkToOneAsGroupIsCalled(talks);
}

TEST(DmrCalls, WordsForOneAloneJustBehindSomebodyElsesAreACallLikeAnyOther) {
    for (const bool talksTwice : {false, true}) {
        SCOPED_TRACE(talksTwice);
        const auto talks = [=] {
            sim_RunUntil(5000);
            SimController port;
            port.ask("d72002");
            simDmr_Talk(GROUP_CALL_MS + 150, GROUP_CALL_MS + 2000);
            if (talksTwice) {
                simDmr_Talk(GROUP_CALL_MS + 3000, GROUP_CALL_MS + 3500);
            } else {
                port.ask("d922003");
                sim_RunUntil(GROUP_CALL_MS + 2500);
                EXPECT_EQ(simPanel_Text(), "In call / Base / End");
            }
            port.ask("d8102");
            simDmr_Talk(GROUP_CALL_MS + 5000, GROUP_CALL_MS + 6000);
            EXPECT_EQ(simPanel_Text(), "Group call / Group 102 / End");
        };
        talkToOneAsGroupIsCalled(talks);
    }
}

// The display goes on naming whom he has chosen.
TEST(DmrCalls, AChosenUnitIsCalledAloneThoughACallOfOthersAndAColleaguesFirstWordCameBetween) {
    const auto ofOthers = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
    };
    const auto chooses = [] {
        sim_RunUntil(4000);
        SimController().ask("d72002");
        sim_RunUntil(5700);
        panel_Do("away on");
        sim_RunUntil(6100);
        panel_Do("away off");
        sim_RunUntil(7000);
        EXPECT_EQ(simPanel_Text(), "Calling / Base / End");
        simDmr_Talk(7200, 9000);
    };
    const auto chosen = [] { EXPECT_TRUE(simDmr_HearsAt(8500)); };
    const auto colleague = [] {
        simDmr_Talk(5800, 7000);
        EXPECT_FALSE(simDmr_HearsAt(8500));
    };
    const auto other = [] { simDmr_Talk(4400, 5400); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses), simDmr_Radio(SIM_DMR_DIRECT, chosen),
               simDmr_Radio(SIM_DMR_DIRECT, colleague),
               simDmr_Radio(SIM_DMR_DIRECT, other, ofOthers)});
}

TEST(DmrCalls, WhoeverCallsOneUnitBehindAnotherTalksToTheSecond) {
    const SimSite repeater("repeater");
    const auto calls = [](uint32_t choosesMs) {
        return [choosesMs] {
            SimController port;
            port.ask("d72002");
            simDmr_Talk(3000, 4000);
            sim_RunUntil(choosesMs);
            port.send("d72003");
            simDmr_Talk(5900, 7000);
        };
    };
    const auto first = [] {
        EXPECT_TRUE(simDmr_HearsAt(3700));
        EXPECT_FALSE(simDmr_HearsAt(6700));
    };
    const auto second = [] { EXPECT_TRUE(simDmr_HearsAt(6700)); };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        for (const uint32_t choosesMs : {4050, 4600, 5400}) {
            SCOPED_TRACE(testing::Message() << channel << " " << choosesMs);
            sim_Fleet({simDmr_Radio(channel, calls(choosesMs)), simDmr_Radio(channel, first),
                       simDmr_Radio(channel, second)});
        }
    }
}

TEST(DmrCalls, TheChosenGroupOutlivesWhatTheRadioDoesElsewhere) {
    const auto elsewhere = [](Personality& pages) {
        pages.set(emergency_ownChannel, 0, 0, 1);
        pages.set(emergency_channel, 0, 0, SIMPLEX);
    };
    const auto visits = [] {
        SimController port;
        port.ask("d8102", 1000);
        simDmr_SendText(SIM_DMR_REPEATER, 2002, "Hello");
        simDmr_Talk(15'000, 16'000);
        port.ask("f20", 5000);
        port.ask("f22", 10'000);
        simDmr_Talk(35'000, 36'000);
        port.ask("g020002", 2000);
        port.ask("g020001", 2000);
        simDmr_Talk(45'000, 46'000);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, visits, elsewhere)});
    EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0000000000660007D1"), 4u) << air;
    EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0000000000650007D1"), 2u) << air;  // he has left
}

TEST(DmrCalls, TheChosenGroupOutlivesAnEngineStartButNoNight) {
    constexpr const char* BREAKS[] = {"ignition off 800", "ignition off 20000", "ignition off 800"};
    constexpr struct {
        bool scans;
        const char* dialled;  // by a controller, or chosen in the menu
        const char* burst;
    } rows[] = {{false, nullptr, "burst 1 in slot 1 0000000000660007D1"},
                {true, "d8102", "burst 1 in slot 1 0000000000660007D1"},
                {false, "d8555", "burst 1 in slot 1 00000000022B0007D1"}};  // is in no list
    for (const auto& [scans, dialled, burst] : rows) {
        SCOPED_TRACE(burst);
        const FleetMemory<unsigned> starts;
        const auto driver = [&] {
            const unsigned start = starts.records[0]++;
            sim_RunFor(3000);
            if (start == 0 && scans) {
                scene_StartScan(LIST_WATCH);
                sim_RunFor(2000);
            }
            if (start == 0 && dialled) {
                SimController().ask(dialled, 1000);
            } else if (start == 0) {
                user_Chooses("Calls/Call a group/Group 102");
            }
            simPanel_Hold("talk", 1000);
            sim_RunFor(6000);
            if (start == std::size(BREAKS)) return;
            eachStart_GoOff(BREAKS[start]);
        };
        const auto change = [=](Personality& pages) {
            if (!scans) pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
            scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, SIM_DMR_REPEATER});
        };
        const std::string air = sim_Fleet({{[&] { eachStart_Run(driver); }, change}});
        EXPECT_EQ(simDmr_Count(air, burst), 4u) << air;
        EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0000000000650007D1"), 4u) << air;
    }
}

TEST(DmrCalls, WhoSwitchesOffRightBehindWordsForHimAloneFindsThemInTheCallLog) {
    constexpr uint32_t OFF_MS = 8500;
    const auto called = [] {
        if (fleetUser_NowMs() < OFF_MS) {
            sim_RunUntil(OFF_MS);
            EXPECT_EQ(simPanel_Text(), "Call from / Base / End");
            eachStart_GoOff("ignition off 8000");
        }
        EXPECT_TRUE(simPanel_WaitFor("Missed call / Base", 5000)) << simPanel_Text();
    };
    const auto calls = [] {
        sim_RunUntil(4500);
        SimController().ask("d72001");
        simDmr_Talk(5000, 8000);
    };
    const auto onChannel = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    };
    sim_Fleet({{[&] { eachStart_Run(called); }, onChannel}, simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

TEST(DmrCalls, ATalkersTeamStandsBesideHisNameWhereThereIsOneLineForBoth) {
    const auto withTeam = [](Personality& pages) { pages.set(options_teamWithName, 0, 0, 1); };
    const auto looksUp = [] {
        EXPECT_TRUE(simPanel_WaitFor("Base Team / Group 101 / End", 5000));
        sim_RunUntil(9000);
        simPanel_Press("right");
        EXPECT_TRUE(simPanel_WaitFor("Base Team / Group 101 / Clear", 3000)) << simPanel_Text();
    };
    const auto talks = [] {
        simDmr_Talk(3000, 4000);
        simDmr_Talk(10'000, 11'000);
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, looksUp, withTeam), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrCalls, WhoIsInAMenuIsToldOfEachCallThoughTheFormerOneIsStillShown) {
    const auto looksUp = [] {
        sim_RunUntil(2000);
        simPanel_Press("right");
        EXPECT_TRUE(simPanel_WaitFor("Base / Group 101 / Clear", 2000));
        sim_RunUntil(5200);
        EXPECT_EQ(simPanel_Text(), "Call from / Unit 2003 / Clear");
        sim_RunUntil(9700);  // PTT is for his group again
        EXPECT_TRUE(simPanel_Text().starts_with("Menu")) << simPanel_Text();
    };
    const auto talksToAll = [] { simDmr_Talk(3000, 3500); };
    const auto talksToOne = [] {
        sim_RunUntil(4500);
        SimController().ask("d72001");
        simDmr_Talk(5000, 6000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, looksUp), simDmr_Radio(SIM_DMR_DIRECT, talksToAll),
               simDmr_Radio(SIM_DMR_DIRECT, talksToOne)});
}

TEST(DmrCalls, ACallToAllIsShownAsThat) {
    const auto talks = [] {
        sim_RunUntil(2500);
        SimController().ask("d816777215");
        panel_Do("talk on");
        sim_RunFor(1000);
        EXPECT_EQ(simPanel_Text(), "Group call / Everybody / End");
    };
    const auto looks = [] { EXPECT_TRUE(simPanel_WaitFor("Unit 2001 / Everybody / End", 5000)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, looks)});
}

TEST(DmrCalls, WhoEndsASpeechThatHasCutHisOwnCallShortSeesHisChannel) {
    const auto calls = [] {
        sim_RunUntil(4000);
        SimController().ask("d72003");
        EXPECT_TRUE(simPanel_WaitFor("Base / Group 101 / End", 3000));
        sim_RunFor(1000);
        EXPECT_EQ(user_Presses("left"), "DMR direct / Digital / Zones  Menu");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(5500, 12'000); })});
}

TEST(DmrCalls, WhoWritesGoesOnBehindACallThoughAnApplicationsStatusHasJustFailed) {
    const auto writes = [] {
        sim_RunUntil(2000);
        user_Chooses("Texts/New text");
        const std::string screen = user_Presses("4 3");
        SimApplication().sendStatus("dmr-unit:2009", 5);
        EXPECT_TRUE(simPanel_WaitFor("Not delivered", 9000));
        EXPECT_TRUE(simPanel_WaitFor("Base / Group 101 / Clear", 9000));
        EXPECT_EQ(user_Waits(9000), screen);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes, simDmr_WantsAnswers),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(15'000, 17'000); })});
}

TEST(DmrCalls, WhoWritesLosesNoLetterToWhatTheDisplayTellsOfAnApplicationsStatus) {
    const auto writes = [] {
        sim_RunUntil(2000);
        user_Chooses("Texts/New text");
        user_Presses("4");
        SimApplication().sendStatus("dmr-unit:2002", 5);
        for (const auto& [tells, key] :
             {std::pair{"Sending a status to", "3"}, {"Status sent", "6"}}) {
            EXPECT_TRUE(simPanel_WaitFor(tells, 3000));
            user_Presses(key);
        }
        EXPECT_EQ(user_Waits(3000), "abc  3/160 / Gdm / Clear  Options");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes),
               simDmr_Radio(SIM_DMR_DIRECT, [] { sim_RunUntil(9000); })});
}

TEST(DmrCalls, WhatSomebodyInNeedSaysAgainIsHeardThoughACheckHasWaitedBeneathHisCall) {
    const auto checks = [] {
        sim_RunUntil(13'600);
        SimController().ask("d922009");  // nobody answers
        for (uint32_t ms = 40'000; ms < 46'000; ms += 500) {
            sim_RunUntil(ms);
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
        }
    };
    const auto calls = [] {
        sim_RunUntil(13'000);
        simPanel_Hold("emergency", 1500);
        sim_RunUntil(46'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, checks), simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

TEST(DmrCalls, WhoAnswersSomebodyInNeedBehindHisLaterSpeechReadsWhoThatIs) {
    const auto calls = [] {
        for (const uint32_t ms : {8000, 22'000}) {  // and ends it
            sim_RunUntil(ms);
            simPanel_Hold("emergency", 1500);
        }
        sim_RunUntil(29'000);
        simPanel_Hold("talk", 2000);
        sim_RunUntil(34'000);
    };
    const auto answers = [] {
        sim_RunUntil(32'000);
        panel_Do("talk on");
        sim_RunFor(1000);
        EXPECT_EQ(simPanel_Text(), "Group 101 / Unit 2001 / End");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, answers)});
}

TEST(DmrCalls, SomebodyInNeedIsAnsweredByKeyFromHisFirstWordOn) {
    const auto calls = [] {
        sim_RunUntil(8000);
        simPanel_Hold("emergency", 1500);
        sim_RunUntil(13'000);
    };
    const auto answers = [] {
        sim_RunUntil(10'000);
        while (!audioPage_Text().starts_with("speaker open")) sim_RunFor(10);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        EXPECT_EQ(user_Presses("right"), "Emergency call / Unit 2001 / End");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, answers)});
}

TEST(DmrCalls, ACheckThatHasAwaitedTheEndOfItsUsersSpeechDoesntHoldUpHisCallForHelp) {
    const auto calls = [] {
        sim_RunUntil(4000);
        panel_Do("talk on");
        sim_RunFor(1000);
        SimController().ask("d922009");  // nobody answers
        simPanel_Hold("emergency", 1500);
        panel_Do("talk off");
        sim_RunFor(500);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency / ")) << simPanel_Text();
        sim_RunUntil(10'000);
    };
    const auto sees = [] {
        sim_RunUntil(5000);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2001 / End  Answer", 3000));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, sees)});
}

TEST(DmrCalls, WhoTypesANumberKeepsItWhenTheCallOfOthersEnds) {
    constexpr uint32_t A_CALL = 1;
    const auto types = [](const char* entry) {
        return [entry] {
            sim_RunUntil(2000);
            simPanel_Press("2 0");
            sim_RunUntil(5000);
            simPanel_Press("0 3");
            sim_RunUntil(10'000);  // the call has been over for a while
            EXPECT_EQ(simPanel_Text(), entry);
        };
    };
    const auto dials = [types] {
        types("Unit to call / 2003 / Clear  Call")();
        simPanel_Press("right");
        EXPECT_EQ(simPanel_Text(), "Calling / Unit 2003 / End");
        EXPECT_TRUE(simPanel_WaitFor("DMR direct / Digital / Zones  Menu")) << simPanel_Text();
    };
    const auto digitsCall = [](Personality& pages) { pages.set(digitKey_screen, 0, 0, A_CALL); };
    const auto talks = [] { simDmr_Talk(4000, 5500); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, types("Channel number / 2003 / Clear  Select")),
               simDmr_Radio(SIM_DMR_DIRECT, dials, digitsCall),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// They still stood on the display, and all of the group heard what was for him alone.
TEST(DmrCalls, WhoeverHasTypedANumberCallsHimAlsoRightBehindWordsToTheGroup) {
    const auto caller = [] {
        user_Chooses("Calls/Selective call");
        user_Presses("2 0 0 3");
        simDmr_Talk(11'000, 13'000);
        EXPECT_EQ(simPanel_Text(), "In call / Unit 2003 / End");
    };
    const auto talker = [] {
        simDmr_Talk(9000, 10'000);
        EXPECT_FALSE(simDmr_HearsAt(12'000));
    };
    const auto called = [] {
        EXPECT_TRUE(simDmr_HearsAt(12'000));
        sim_RunFor(2000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, caller), simDmr_Radio(SIM_DMR_DIRECT, talker),
               simDmr_Radio(SIM_DMR_DIRECT, called)});
}

// Each press would send one when the call is over, PTT for an answer as well.
TEST(DmrCalls, WhoeverHasTypedANumberForAnAlertIsToldToWaitForTheEndOfAGroupsCall) {
    const auto alerts = [] {
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE,
                       [] { screen_OpenNow(nullptr, SCREEN_CALL_ALERT_NUMBER); });
        user_Presses("2 0 0 3");
        simDmr_Talk(11'000, 12'000);
        EXPECT_EQ(simPanel_Text(), "End the call / first / Clear");
        EXPECT_EQ(user_Waits(5000), "DMR direct / Digital / Zones  Menu");
        EXPECT_FALSE(sim_TransmitsWithin(3000));
    };
    const auto talks = [] {
        simDmr_Talk(9000, 10'000);
        sim_RunUntil(21'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alerts), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrCalls, PttThatIsPressedAgainDuringTheCallSetupTalks) {
    const auto calls = [] {
        SimController().ask("d72002");
        simDmr_Talk(2500, 2700);
        simDmr_Talk(2800, 9000);
    };
    const auto listens = [] { EXPECT_TRUE(simDmr_HearsAt(5000)); };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, calls, askFirst), simDmr_Radio(SIM_DMR_DIRECT, listens)});
}

namespace {

void watchWithPriority(Personality& pages) {
    scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, REPEATER});
    scene_SetPriority(pages, LIST_WATCH, SIMPLEX);
}
void looksOften(Personality& pages) {
    watchWithPriority(pages);
    for (const ParamField time : {scanList_priorityStandingMs, scanList_priorityBusyMs})
        pages.set(time, LIST_WATCH, 0, 500);
}

}  // namespace

TEST(DmrCalls, AScanWithAPriorityChannelShowsACallOnceAndGoesOn) {
    const auto scans = [] {
        scene_StartScan(LIST_WATCH);
        EXPECT_TRUE(simPanel_WaitFor("Call from", 4000));
        for (uint32_t ms = 3300; ms < 6000; ms += 50) {
            sim_RunUntil(ms);
            ASSERT_EQ(simPanel_Text().find("Missed call"), std::string::npos) << ms;
        }
        sim_RunUntil(25'000);
        scene_Carrier(REPEATER, -60);
        sim_RunFor(3000);
        EXPECT_EQ(scene_Heard(), "Repeater") << simPanel_Text();
    };
    const auto talks = [] {
        sim_RunUntil(2500);
        SimController().ask("d72001");
        simDmr_Talk(3000, 6000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, watchWithPriority),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrCalls, AScanGoesOnThoughItsRadioHasATextForWhoeverOthersTalkTo) {
    const auto scans = [] {
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(5000);
        simDmr_SendText(SIM_DMR_DIRECT, 2002, "Hello");
        sim_RunUntil(14'000);
        scene_Carrier(REPEATER, -60);
        sim_RunFor(3000);
        EXPECT_EQ(scene_Heard(), "Repeater") << simPanel_Text();
    };
    const auto talks = [] {
        sim_RunUntil(3500);
        SimController().ask("d72003");
        simDmr_Talk(4000, 18'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, watchWithPriority),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// Its receiver would look at the priority channel before its turn to acknowledge.
TEST(DmrCalls, AScanWithAPriorityChannelAcknowledgesAnAlarm) {
    const auto scans = [] {
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(9000);
    };
    for (const uint32_t ms : {4000, 4200, 4400}) {
        SCOPED_TRACE(ms);
        const auto alarm = [ms] {
            sim_RunUntil(ms);
            SimController().ask("f20", 9000 - ms);
        };
        const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, looksOften),
                                           simDmr_Radio(SIM_DMR_DIRECT, alarm, simDmr_OnlyAlarms)});
        EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A710"), 1u) << air;
    }
}

// The scan stands still meanwhile, or PTT would call the group.
TEST(DmrCalls, AUnitThatIsChosenDuringAScanIsCalled) {
    const auto scans = [] {
        Shown shown;
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(4500);
        SimController().ask("d72002");
        shown.until(7000);
        simDmr_Talk(7000, 8000);
        const std::string lines = shown.until(8100);
        EXPECT_NE(lines.find("2001>2002"), std::string::npos) << lines;
    };
    const auto talks = [] { simDmr_Talk(2500, 4000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, watchWithPriority),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// The scan looks at its priority channel between the key and the end of the call.
TEST(DmrCalls, WhoeverHangsUpAmidAScanTalksToHisGroupAgain) {
    const auto scans = [] {
        Shown shown;
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(5000);
        simPanel_Press("left");
        shown.until(8000);
        simDmr_Talk(8000, 9000);
        const std::string lines = shown.until(9100);
        EXPECT_NE(lines.find("2001>101"), std::string::npos) << lines;
    };
    const auto calls = [] {
        sim_RunUntil(2500);
        SimController().ask("d72001");
        simDmr_Talk(3000, 7000);
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, scans, looksOften), simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

namespace {

void hearShortData(uint32_t destination) {
    constexpr uint8_t octets[] = {0, 'H', 'i'};
    dmrMacRx_Deliver({.kind = DMR_PDU_RAW_NO_PORT,
                      .source = 2005,
                      .destination = destination,
                      .octets = octets});
}

}  // namespace

TEST(DmrCalls, ShortDataForAllNeedNotBeMarkedAsAGroups) {
    const auto receive = [] {
        SimController port;
        for (const uint32_t destination : {DMR_ALL_CALL, uint32_t{2001}, uint32_t{101}}) {
            osMsg_Call<hearShortData>(TASK_ID_CP, destination);
            sim_RunFor(1000);
        }
        EXPECT_EQ(port.heard(), "r54010FF16777215-2005 sHi r54000FF2005 sHi");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, receive)});
}

TEST(DmrCalls, ATextIsDeliveredOrItsSenderIsTold) {
    const auto send = [] {
        Shown shown;
        simDmr_SendText(SIM_DMR_DIRECT, 2002, "Grüße");
        EXPECT_EQ(shown.until(4000), "outcome 1; outcome 4; ");
        simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
        EXPECT_EQ(shown.until(10'000), "outcome 1; outcome 5; ");
    };
    const auto receive = [] {
        Shown shown;
        EXPECT_EQ(shown.until(10'000), "outcome 6; text 2001 Grüße; ");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, send), simDmr_Radio(SIM_DMR_DIRECT, receive)});
}

// Neither hears the other one, and both may have waited for the end of the same call.
TEST(DmrCalls, TwoWhoWriteToEachOtherAtTheSameMomentReadBoth) {
    for (const bool isInCall : {false, true}) {
        const auto writes = [&](uint32_t to) {
            return [&, to] {
                Shown shown;
                sim_RunUntil(4000);
                simDmr_SendText(SIM_DMR_DIRECT, to, "Hello");
                const std::string told = shown.until(20'000);
                EXPECT_NE(told.find("outcome 4; "), std::string::npos) << told;
                EXPECT_NE(told.find("text " + std::to_string(to)), std::string::npos) << told;
            };
        };
        const auto talks = [&] {
            if (isInCall) simDmr_Talk(3000, 5000);
            sim_RunUntil(20'000);
        };
        SCOPED_TRACE(isInCall);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes(2002)),
                   simDmr_Radio(SIM_DMR_DIRECT, writes(2001)),
                   simDmr_Radio(SIM_DMR_DIRECT, talks)});
    }
}

TEST(DmrCalls, AFullLogRefusesATextUnlessAControllerGetsIt) {
    constexpr uint32_t ROOM = 8;
    struct Row {
        uint32_t textKind;
        bool hasController, isTaken;
    };
    for (const auto& [textKind, hasController, isTaken] :
         {Row{PROFILE_TEXT_KIND_IP, false, false}, Row{PROFILE_TEXT_KIND_IP, true, false},
          Row{PROFILE_TEXT_KIND_OWN_FRAMES, false, false},
          Row{PROFILE_TEXT_KIND_OWN_FRAMES, true, true}}) {
        const auto settings = [textKind](Personality& pages) {
            pages.set(profile_textKind, SIM_DMR_PROFILE, 0, textKind);
            pages.set(ports_asksAnswerDmr, 0, 0, 1);
        };
        const auto send = [isTaken] {
            Shown shown;
            for (uint32_t i = 0; i <= ROOM; i++) {
                simDmr_SendText(SIM_DMR_DIRECT, 2002, "Text " + std::to_string(i));
                EXPECT_EQ(shown.until(4000 + 2000 * i), i < ROOM || isTaken
                                                            ? "outcome 1; outcome 4; "
                                                            : "outcome 1; outcome 5; ");
            }
        };
        const auto receive = [hasController] {
            if (hasController) SimController().ask("q");
            sim_RunUntil(22'000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, send, settings),
                   simDmr_Radio(SIM_DMR_DIRECT, receive, settings)});
    }
}

// The stream itself goes over analog channels alone.
TEST(DmrCalls, ATextAlsoReachesWhoseControllerSendsAStream) {
    const auto ownFrames = [](Personality& pages) {
        pages.set(profile_textKind, SIM_DMR_PROFILE, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
    };
    const auto send = [] {
        sim_RunUntil(4000);
        simDmr_SendText(SIM_DMR_DIRECT, 2002, "Hello");
        sim_RunUntil(8000);
    };
    const auto receive = [] {
        SimController port;
        port.ask("t+");
        sim_RunUntil(8000);
        EXPECT_EQ(simPanel_Text(), "Unit 2001 / Hello / Clear  Call log");
        EXPECT_EQ(port.heard(), "");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, send, ownFrames),
               simDmr_Radio(SIM_DMR_DIRECT, receive, ownFrames)});
}

TEST(DmrCalls, AControllersShortMessageIsAcknowledged) {
    const auto send = [] {
        SimController port;
        EXPECT_NE(port.ask("s0500002002Hello", 2000).find("p1D1"), std::string::npos);
    };
    const auto receive = [] {
        SimController port;
        sim_RunUntil(4000);
        EXPECT_EQ(port.heard(), "p05 r54000FF2001 sHello p06");
    };
    const auto asksAnswer = [](Personality& pages) { pages.set(ports_asksAnswerDmr, 0, 0, 1); };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, send, asksAnswer), simDmr_Radio(SIM_DMR_DIRECT, receive)});
}

TEST(DmrCalls, AMonitoredRadioTalksForItsTimeAndNoLonger) {
    const auto monitor = [] {
        SimController port;
        port.ask("d9520031");  // doesn't allow it
        EXPECT_FALSE(simDmr_HearsAt(3500));
        port.ask("d9520021");
        EXPECT_TRUE(simDmr_HearsAt(4500));
        EXPECT_TRUE(simDmr_HearsAt(15'500));
        EXPECT_FALSE(simDmr_HearsAt(16'800));
    };
    const auto mayAsk = [](Personality& pages) {
        pages.set(profile_monitorAllowed, SIM_DMR_PROFILE, 0, 1);
    };
    const auto twelveSeconds = [](Personality& pages) {
        pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_monitorUnitSeconds, SIM_DMR_PROFILE, 0, 12);
        pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, 1);
    };
    const auto wait = [] { sim_RunUntil(20'000); };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, monitor, mayAsk),
                                       simDmr_Radio(SIM_DMR_DIRECT, wait, twelveSeconds),
                                       simDmr_Radio(SIM_DMR_DIRECT, wait)});
    EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A6"), 1u) << air;  // the refusal
    EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 84"), 0u);  // it doesn't ask before it talks
}

TEST(DmrCalls, AMonitoredRadioTalksToWhoAskedWhateverItsUserLooksAt) {
    const auto mayBeMonitored = [](Personality& pages) {
        pages.set(profile_monitorAllowed, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, 1);
    };
    const auto monitor = [] {
        sim_RunUntil(10'000);
        SimController().ask("d9520021");
        EXPECT_TRUE(simDmr_HearsAt(14'000));
    };
    const auto looks = [] {
        user_Chooses("Calls/Call a unit");
        EXPECT_EQ(user_Presses("down"), "Call a unit / Unit 2001 / [Unit 2003] / Back  Call");
        sim_RunUntil(15'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, monitor, mayBeMonitored),
               simDmr_Radio(SIM_DMR_DIRECT, looks, mayBeMonitored)});
}

TEST(DmrCalls, WhoeverListensToALoneWorkerDoesntPutOffHisAlarm) {
    const auto change = [](Personality& pages) {
        pages.set(profile_monitorAllowed, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, 1);
        pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
        pages.set(manDown_machines, 0, 0, MAN_DOWN_MACHINES_INACTIVITY);
        pages.set(manDown_inactiveSeconds, 0, 0, 30);
    };
    const auto monitor = [] {
        sim_RunUntil(10'000);
        SimController().ask("d9520021");
        EXPECT_TRUE(simDmr_HearsAt(15'000));
    };
    const auto lies = [] {
        sim_RunUntil(33'000);
        EXPECT_TRUE(simPanel_Text().starts_with("Are you well?")) << simPanel_Text();
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, monitor, change),
               simDmr_Radio(SIM_DMR_DIRECT, lies, change)});
}

// The channel's time limit counts again for the user, who goes on talking.
TEST(DmrCalls, AMonitoredUserTalksNoLongerThanAnyOther) {
    const auto change = [](Personality& pages) {
        pages.set(profile_monitorAllowed, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_timeoutSeconds, SIM_DMR_PROFILE, 0, 20);
    };
    const auto monitor = [] {
        SimController().ask("d9520021");
        EXPECT_TRUE(simDmr_HearsAt(5000));
        EXPECT_TRUE(simDmr_HearsAt(20'000));
        EXPECT_FALSE(simDmr_HearsAt(60'000));
    };
    const auto talks = [] { simDmr_Talk(8000, 65'000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, monitor, change),
               simDmr_Radio(SIM_DMR_DIRECT, talks, change)});
}

namespace {

// The second radio plays the gateway.
std::string besideGateway(const std::function<void()>& user, const std::function<void()>& gateway) {
    constexpr uint32_t GATEWAY = 0xFFFEE0;
    return sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, user,
                                   [](Personality& pages) {
                                       pages.set(profile_gateway, SIM_DMR_PROFILE, 0, GATEWAY);
                                   }),
                      simDmr_Radio(SIM_DMR_DIRECT, gateway, [](Personality& pages) {
                          pages.set(dmrProfile_ownUnit, SIM_DMR_SETTINGS, 0, GATEWAY);
                      })});
}
void callTelephone(const char* number) {
    LinkCallRequest request{.channel = SIM_DMR_DIRECT};
    std::string_view(number).copy(request.text, sizeof request.text);
    pers_Post(request);
}

}  // namespace

// The gateway takes the first call only.
TEST(DmrCalls, ATelephoneCallIsDialledAndReleased) {
    const auto dial = [](bool byController) {
        Shown shown;
        osMsg_PostCall(TASK_ID_PERS, [] {  // the first one counts
            for (const char* number : {"12 345", "1", "2", "3", "4", "5", "6"}) {
                linkCall_Request(SIM_DMR_DIRECT, number);
            }
        });
        EXPECT_TRUE(simDmr_HearsAt(3500));
        const std::string dialled = shown.until(9000);  // people pause for longer than on the radio
        EXPECT_NE(dialled.find("call 2001>0 12345; 2.0; "), std::string::npos) << dialled;
        EXPECT_EQ(simPanel_Text(), "Call from / 12345 / End");
        if (byController) {
            SimController().ask("c");
        } else {
            pers_Post(CallControl{.operation = CALL_CONTROL_END});
        }
        EXPECT_EQ(shown.until(10'000), "1.5; ");
        callTelephone("6");
        EXPECT_EQ(shown.until(14'000), "7.30; ");
        simDmr_Talk(18'000, 19'000);  // to somebody else, who calls this time
        EXPECT_EQ(simPanel_Text(), "Call from / Unknown / End");
    };
    const auto connect = [] {
        SimController port;
        for (const uint32_t ms : {2000, 15'000}) {
            sim_RunUntil(ms);
            port.ask("d72001");
            simDmr_Talk(ms + 1000, ms + 2000);
        }
        sim_RunUntil(19'000);
    };
    for (const bool byController : {false, true}) {
        SCOPED_TRACE(byController);
        const std::string air = besideGateway([=] { dial(byController); }, connect);
        EXPECT_EQ(simDmr_Count(air, " in slot 1 123450"), 1u) << air;
        EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 AA58"), 4u);
    }
}

// The display was home again, and PTT still answered whom he had hung up on.
TEST(DmrCalls, WhoeverHangsUpAmidWhatATelephoneSaysTalksToHisGroup) {
    const auto hangsUp = [] {
        callTelephone("112");
        sim_RunUntil(4000);
        EXPECT_EQ(simPanel_Text(), "Call from / 112 / End");
        simPanel_Press("left");
        panel_Do("talk on");
        sim_RunFor(1000);
        EXPECT_EQ(simPanel_Text(), "Group call / Group 101 / End");
    };
    const auto speaks = [] {
        SimController().ask("d72001");
        simDmr_Talk(3000, 7000);
    };
    besideGateway(hangsUp, speaks);
}

// The telephone has hung up, of which no radio hears. The next one's call counted as its speech,
// and PTT went there behind "Call failed".
TEST(DmrCalls, WhoeverDialsBeforeHisLastTelephoneCallIsOverIsConnected) {
    const auto dials = [] {
        callTelephone("112");
        sim_RunUntil(7000);
        callTelephone("113");
        sim_RunUntil(12'000);
        EXPECT_EQ(simPanel_Text(), "Call from / 113 / End");
    };
    const auto speaks = [] {
        SimController port;
        for (const uint32_t ms : {2000, 7500}) {
            sim_RunUntil(ms);
            port.ask("d72001");
            simDmr_Talk(ms + 1000, ms + 2000);
        }
    };
    besideGateway(dials, speaks);
}

// Nobody waits there for one radio's answer, but texts and scans for the call's end.
TEST(DmrCalls, ATelephoneThatCallsAGroupHoldsTheChannelLikeAnybodyElse) {
    const auto listens = [] {
        sim_RunUntil(4000);
        EXPECT_EQ(simPanel_Text(), "16776928 / Group 101 / End");
        sim_RunUntil(9000);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
    };
    besideGateway(listens, [] { simDmr_Talk(3000, 5000); });
}

// There is no gateway. PTT reached his whole group, which had no sign of whom he had called.
TEST(DmrCalls, WhoeverCallsATelephoneInVainReadsItAndTalksToNobodyElse) {
    for (const bool presses : {false, true}) {
        SCOPED_TRACE(presses);
        const auto calls = [=] {
            osMsg_PostCall(TASK_ID_PERS, [] { linkCall_Request(SIM_DMR_DIRECT, "112"); });
            if (presses) panel_Do("talk on");
            sim_RunUntil(5500);
            EXPECT_EQ(simPanel_Text(), "Cannot be reached / Clear");
            sim_RunUntil(7000);
        };
        const auto listens = [] {
            for (uint32_t ms = 2000; ms < 7000; ms += 100) EXPECT_FALSE(simDmr_HearsAt(ms)) << ms;
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls,
                                [](Personality& pages) {
                                    pages.set(profile_gateway, SIM_DMR_PROFILE, 0, 0xFFFEE0);
                                }),
                   simDmr_Radio(SIM_DMR_DIRECT, listens)});
    }
}

// The radio is on that channel only for its text, which nobody answers.
TEST(DmrCalls, ACallThatHasWaitedTooLongDoesNotHoldTheRadio) {
    const auto sendFromElsewhere = [] {
        SimController port;
        simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
        sim_RunUntil(10'000);
        EXPECT_NE(port.heard().find("r50010FF101-2002"), std::string::npos);
        EXPECT_EQ(port.ask("g010002", 500), "p210010002");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, sendFromElsewhere), simDmr_Radio(SIM_DMR_DIRECT, [] {
                   simDmr_Talk(2700, 2900);
                   sim_RunUntil(4000);
               })});
}

// It waits since others talk.
TEST(DmrCalls, WhoeverHasWrittenAmidACallLeavesItForAnotherChannelAtOnce) {
    const auto writesAndLeaves = [] {
        SimController port;
        simDmr_Talk(2100, 2700);
        sim_RunUntil(5000);
        simDmr_SendText(SIM_DMR_DIRECT, 2003, "Hello");
        sim_RunUntil(6000);
        port.heard();
        EXPECT_NE(port.ask("g010001", 500).find("p210010001"), std::string::npos);
    };
    const auto talks = [] { simDmr_Talk(3500, 9000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writesAndLeaves), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrCalls, AnEmergencyAlarmIsRepeatedUntilItIsAcknowledged) {
    const auto alarm = [] {
        osMsg_Send(TASK_ID_CP,
                   TxSignallingRequest{.item = {.itemKind = SIGNALLING_ITEM_EMERGENCY}});
        sim_RunUntil(12'000);
    };
    const auto answerLate = [] {
        simDmr_Lose([](const AirBurst&) { return osClock_Milliseconds() < 3600; });
        sim_RunUntil(12'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
    };
    const std::string air =
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alarm), simDmr_Radio(SIM_DMR_DIRECT, answerLate)});
    EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A710"), 2u) << air;
}

TEST(DmrCalls, AnAlarmThatNobodyHearsIsRepeatedUnlessItsUserTalksOn) {
    for (const uint32_t talksFor : {300, 3000}) {
        SCOPED_TRACE(talksFor);
        const auto alarm = [talksFor] {
            SimController().ask("f20", 100);
            simDmr_Talk(2100, 2100 + talksFor);
            sim_RunUntil(9000);
        };
        const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alarm)});
        const bool isRepeated = simDmr_Count(air, "burst 3 in slot 1 A710") > 1;
        EXPECT_EQ(isRepeated, talksFor == 300) << air;
    }
}

TEST(DmrCalls, AnAlarmIsRepeatedAtOnceThoughItsUserHasTalkedOutOfTheRepeatersReach) {
    const SimSite repeater("repeater");
    const auto calls = [&] {
        repeater.type("level -140");
        sim_RunUntil(3000);
        SimController().ask("f20", 100);
        simDmr_Talk(4200, 7200);
        sim_RunUntil(7500);
        repeater.type("level -70");
        sim_RunUntil(10'500);
    };
    const auto sees = [] {
        sim_RunUntil(10'500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, calls), simDmr_Radio(SIM_DMR_REPEATER, sees)});
}

// Whoever hasn't acknowledged it by then won't any more.
TEST(DmrCalls, WhoTalksAWhileBehindHisAlarmIsHeardAtOnce) {
    const auto alarm = [] {
        SimController().ask("f20", 100);
        simDmr_Talk(3900, 6000);
    };
    const auto hears = [] { EXPECT_TRUE(simDmr_HearsAt(4600)) << audioPage_Text(); };
    const auto acknowledgesNone = [](Personality& pages) {
        pages.set(dmrProfile_emergencyAnswered, SIM_DMR_SETTINGS, 0, 0);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alarm),
               simDmr_Radio(SIM_DMR_DIRECT, hears, acknowledgesNone)});
}

// PTT calls nobody there until its user has chosen somebody.
TEST(DmrCalls, WhoeverCallsForHelpOnAChannelWithoutAGroupReachesEverybody) {
    const auto withoutGroup = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 0);
    };
    const auto calls = [] {
        SimController().ask("f20", 100);
        simDmr_Talk(6000, 8000);
        sim_RunUntil(8500);
    };
    const auto seesAndHears = [] {
        sim_RunUntil(3500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        EXPECT_TRUE(simDmr_HearsAt(7000)) << audioPage_Text();
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, withoutGroup),
               simDmr_Radio(SIM_DMR_DIRECT, seesAndHears)});
}

TEST(DmrCalls, AnEmergencyAlarmDoesNotWaitUntilOthersHaveTalked) {
    const auto isPolite = [](Personality& pages) {
        pages.set(channel_busyLockout, SIM_DMR_DIRECT, 0, 1);
    };
    const auto alarm = [] {
        sim_RunUntil(4000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(6000);
    };
    const auto talkToAnother = [] {
        SimController port;
        port.ask("d72009");
        simDmr_Talk(3000, 6000);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alarm, isPolite),
                                       simDmr_Radio(SIM_DMR_DIRECT, talkToAnother)});
    EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A710"), 1u) << air;
}

TEST(DmrCalls, AnAlarmThatOthersHaveCoveredIsHeardSoonAfterTheirSpeech) {
    const auto alarm = [] {
        sim_RunUntil(4000);
        SimController().ask("f20", 9000);
    };
    const auto talks = [] { simDmr_Talk(3000, 9000); };
    const auto listens = [] {
        sim_RunUntil(13'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alarm), simDmr_Radio(SIM_DMR_DIRECT, talks),
               simDmr_Radio(SIM_DMR_DIRECT, listens)});
}

TEST(DmrCalls, AnEmergencyAlarmGoesBeforeTheAnswerToAnother) {
    const auto alarmAt = [](uint32_t ms) {
        return [ms] {
            sim_RunUntil(ms);
            osMsg_Send(TASK_ID_CP,
                       TxSignallingRequest{.item = {.itemKind = SIGNALLING_ITEM_EMERGENCY}});
            sim_RunUntil(12'000);
            EXPECT_EQ(sim_ReadNewErrors().size(), 0u);
        };
    };
    const std::string air = sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, alarmAt(3000)), simDmr_Radio(SIM_DMR_DIRECT, alarmAt(3340))},
        1);  // else both would answer at the same moment
    EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A710"), 2u) << air;
}

TEST(DmrCalls, ACallInTheHangTimeOfAnotherOneComesOnce) {
    const auto talks = [] {
        simDmr_Talk(2500, 3500);
        sim_RunUntil(6000);
    };
    const auto calls = [] {
        sim_RunUntil(4000);
        SimController().ask("d72003");
        simDmr_Talk(4500, 5500);
        sim_RunUntil(6000);
    };
    const auto listens = [] {
        sim_RunUntil(4000);
        Shown shown;
        EXPECT_EQ(shown.until(6000), "1.5; call 2001>2003 Unit 2003; 1.8; ");
        EXPECT_EQ(simPanel_Text(), "Call from / Unit 2001 / End");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, talks),
               simDmr_Radio(SIM_DMR_DIRECT, listens)});
}

// The one who calls is in the hang time of his own call, or waits for somebody who isn't there.
TEST(DmrCalls, AnAlarmIsShownToWhoeverCalls) {
    for (const char* unit : {"d72002", "d72009"}) {
        SCOPED_TRACE(unit);
        const auto calls = [unit] {
            SimController().ask(unit);
            simDmr_Talk(2500, 4000);
            EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", 3500)) << simPanel_Text();
        };
        const auto listens = [] { sim_RunUntil(8000); };
        const auto alarms = [] {
            sim_RunUntil(4500);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunUntil(8000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, askFirst),
                   simDmr_Radio(SIM_DMR_DIRECT, listens), simDmr_Radio(SIM_DMR_DIRECT, alarms)});
    }
}

// It stays on the display when the hang time of his speech is over.
TEST(DmrCalls, AnAlarmIsShownAfterTheSpeechOfAnotherWhoCallsForHelp) {
    const auto alarmsAt = [](uint32_t ms) {
        sim_RunUntil(ms);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
    };
    const auto talks = [&] {
        alarmsAt(2500);
        simDmr_Talk(5500, 7000);
        sim_RunUntil(12'000);
    };
    const auto alarms = [&] {
        alarmsAt(8000);
        sim_RunUntil(12'000);
    };
    const auto watches = [] {
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Base", 4000));
        sim_RunUntil(9000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2003 / End  Answer");
        sim_RunUntil(12'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2003 / End  Answer");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, watches), simDmr_Radio(SIM_DMR_DIRECT, talks),
               simDmr_Radio(SIM_DMR_DIRECT, alarms)});
}

TEST(DmrCalls, WhoeverAnswersACallForHelpLeavesItOnTheDisplaysOfOthers) {
    const auto watches = [] {
        sim_RunUntil(22'500);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency call / Unit 2003 / Clear"))
            << simPanel_Text();
    };
    const auto answers = [] { simDmr_Talk(21'000, 23'000); };
    const auto callsForHelp = [] {
        sim_RunUntil(2500);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(23'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, watches), simDmr_Radio(SIM_DMR_DIRECT, answers),
               simDmr_Radio(SIM_DMR_DIRECT, callsForHelp)});
}

TEST(DmrCalls, WhoeverHasTalkedRightBeforeACallForHelpSeesThatItIsOver) {
    const auto talks = [] {
        simDmr_Talk(2000, 4000);
        sim_RunUntil(13'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Base / Clear  Call");
    };
    const auto callsForHelp = [] {
        sim_RunUntil(4500);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(8000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        sim_RunUntil(13'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, callsForHelp)});
}

// It is still shown then, unless he has cleared it. Whoever has answered it has some seconds more.
TEST(DmrCalls, WhoeverAnswersACallForHelpOfAnotherGroupIsHeardAlsoBetweenItsTurns) {
    constexpr struct {
        uint32_t answersMs;  // more than the hang time behind the last word, or the alarm
        bool talks, isCleared, hasAnswered;
        SimDmrChannel channel = SIM_DMR_DIRECT;
    } cases[] = {{25'000, true, false},      {9500, false, false},
                 {25'000, true, true},       {22'000, true, false, true},
                 {22'000, true, true, true}, {14'000, false, false, true, SIM_DMR_REPEATER}};
    const SimSite repeater("repeater");
    const auto ofOthers = [](Personality& pages) {
        for (const uint16_t record : {SIM_DMR_DIRECT, SIM_DMR_REPEATER})
            pages.set(channel_defaultGroup, record, 0, 3);
    };
    for (const auto& [answersMs, talks, isCleared, hasAnswered, channel] : cases) {
        SCOPED_TRACE(answersMs + isCleared);
        const auto calls = [&] {
            simDmr_Talk(2000, 3500);  // that call makes way for the alarm
            SimController().ask("f20", answersMs - 3500);
            EXPECT_FALSE(simDmr_HearsAt(answersMs));
            EXPECT_EQ(simDmr_HearsAt(answersMs + 1000), !isCleared);
        };
        const auto answers = [&] {
            if (hasAnswered) simDmr_Talk(answersMs - 5000, answersMs - 4500);
            sim_RunUntil(answersMs - 500);
            if (isCleared) simPanel_Press("left");
            simDmr_Talk(answersMs, answersMs + 1500);
        };
        sim_Fleet({simDmr_Radio(channel, calls, talks ? nullptr : simDmr_OnlyAlarms),
                   simDmr_Radio(channel, answers, ofOthers)});
    }
}

// Behind it the repeater still tells of the call's end.
TEST(DmrCalls, AnAlarmRightBehindACallToAUnitIsAnsweredInPlaceOfThatCall) {
    const SimSite repeater("repeater");
    const auto calls = [] {
        SimController().ask("d72002");
        simDmr_Talk(2500, 4000);
        sim_RunUntil(6500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2003 / End  Answer");
        sim_RunUntil(8500);
    };
    const auto alarms = [] {
        sim_RunUntil(4500);
        SimController().ask("f20");
        EXPECT_TRUE(simDmr_HearsAt(8500));
    };
    for (const bool pressesAnswer : {false, true}) {
        SCOPED_TRACE(pressesAnswer);
        const auto answers = [=] {
            sim_RunUntil(6600);
            if (pressesAnswer) simPanel_Press("right");
            simDmr_Talk(7000, 9000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, calls), simDmr_Radio(SIM_DMR_REPEATER, answers),
                   simDmr_Radio(SIM_DMR_REPEATER, alarms, simDmr_OnlyAlarms)});
    }
}

// Two of three hear their own group alone: who needs help, and who goes on talking.
TEST(DmrCalls, TheCallForHelpThatIsShownIsAnsweredAlsoRightBehindTheWordsOfAnotherGroup) {
    const auto inGroup = [](uint32_t group, bool hearsOthers) {
        return [=](Personality& pages) {
            pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, group);
            if (!hearsOthers) pages.set(channel_receiveGroups, SIM_DMR_DIRECT, 0, 0);
            simDmr_OnlyAlarms(pages);
        };
    };
    constexpr struct {
        bool byController, pressesAnswer, isAskedSince;  // by who has talked before
        uint32_t answersMs = 7500;
    } cases[] = {{},
                 {.byController = true},
                 {.pressesAnswer = true},
                 {.pressesAnswer = true, .answersMs = 6000},  // amid those words
                 {false, true, true}};
    for (const auto& [byController, pressesAnswer, isAskedSince, answersMs] : cases) {
        SCOPED_TRACE(answersMs + byController + 2 * pressesAnswer + 4 * isAskedSince);
        const auto calls = [&] {
            SimController().ask("f20", 5000);
            EXPECT_EQ(simDmr_HearsAt(11'500), !isAskedSince);
        };
        const auto answers = [&] {
            sim_RunUntil(answersMs);
            if (pressesAnswer) simPanel_Press("right");
            if (!byController) return simDmr_Talk(isAskedSince ? 11'000 : 9000, 12'500);
            sim_RunUntil(9000);
            SimController().ask("f91", 3500);
        };
        const auto talks = [&] {
            simDmr_Talk(5000, 6500);
            if (isAskedSince) simDmr_Talk(8500, 10'000);
            EXPECT_EQ(simDmr_HearsAt(11'500), isAskedSince);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, inGroup(1, false)),
                   simDmr_Radio(SIM_DMR_DIRECT, answers, inGroup(3, true)),
                   simDmr_Radio(SIM_DMR_DIRECT, talks, inGroup(2, false))});
    }
}

// The display still says for 5 s who that was, and a scan goes on at once, or has done so before.
TEST(DmrCalls, WhoeverHasPressedAnswerIsHeardByWhoNeedsHelpAlsoWhenHeTalksLater) {
    constexpr struct {
        uint32_t answersMs;
        bool scans, choosesGroup;  // since then
        bool looksAtDmr;           // just as he answers, on another channel
        bool isCleared;            // since then
    } cases[] = {{4900},
                 {4900, true},
                 {5400, true},
                 {4900, false, true},
                 {6400, true, false, true},
                 {.answersMs = 4900, .isCleared = true}};
    for (const auto& [answersMs, scans, choosesGroup, looksAtDmr, isCleared] : cases) {
        SCOPED_TRACE(answersMs + scans + 2 * choosesGroup + 4 * isCleared);
        const auto needsHelp = [](Personality& pages) {
            pages.set(channel_receiveGroups, SIM_DMR_DIRECT, 0, 0);
            simDmr_OnlyAlarms(pages);
        };
        const auto calls = [&] {
            sim_RunUntil(4000);
            SimController().ask("f20", 5000);
            EXPECT_EQ(simDmr_HearsAt(10'500), !choosesGroup && !isCleared);
        };
        const auto answers = [&] {
            if (scans) scene_StartScan(LIST_WATCH);
            sim_RunUntil(answersMs);
            simPanel_Press("right");
            if (choosesGroup) SimController().ask("d8103");
            if (isCleared) {
                sim_RunUntil(8000);
                simPanel_Press("left");
            }
            simDmr_Talk(9500, 11'000);
        };
        const auto ofOthers = [&](Personality& pages) {
            looksOften(pages);
            if (looksAtDmr) {
                scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, SIM_DMR_REPEATER});
                scene_SetPriority(pages, LIST_WATCH, SIM_DMR_REPEATER);
            }
            pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, answers, ofOthers),
                   simDmr_Radio(SIM_DMR_DIRECT, calls, needsHelp)});
    }
}

TEST(DmrCalls, WhoeverHasPressedAnswerTalksToHisOwnGroupOnceTheDisplayNamesThat) {
    const auto answers = [] {
        sim_RunUntil(4900);
        simPanel_Press("right");
        sim_RunUntil(10'800);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
        simDmr_Talk(11'000, 11'500);
        EXPECT_EQ(simPanel_Text(), "Group call / Group 103 / End");
    };
    const auto ofOthers = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
    };
    const auto calls = [] {
        sim_RunUntil(4000);
        SimController().ask("f20", 5000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, answers, ofOthers),
               simDmr_Radio(SIM_DMR_DIRECT, calls, simDmr_OnlyAlarms)});
}

TEST(DmrCalls, WhoeverIsCalledAloneWhileACallForHelpIsShownAnswersHisCaller) {
    const auto needsHelp = [] {
        SimController().ask("f20", 5000);
        EXPECT_FALSE(simDmr_HearsAt(9000));
    };
    const auto answers = [] { simDmr_Talk(8000, 9500); };
    const auto calls = [] {
        sim_RunUntil(4700);
        SimController().ask("d72002");
        simDmr_Talk(5000, 6500);
        EXPECT_TRUE(simDmr_HearsAt(9000));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, needsHelp, simDmr_OnlyAlarms),
               simDmr_Radio(SIM_DMR_DIRECT, answers), simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

TEST(DmrCalls, WhoeverOnlyHearsAnotherGroupsCallForHelpIsSoonFreeForTexts) {
    constexpr uint32_t WRITES_MS = 8000, COMES_MS = 19'500;
    const auto ofOthers = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
    };
    const auto writes = [] {
        sim_RunUntil(WRITES_MS);
        simDmr_SendText(ChannelEntry(SIM_DMR_DIRECT), 2003, "Go there");
        sim_RunUntil(COMES_MS);
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(COMES_MS);
        EXPECT_NE(port.heard().find("r55"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [] { SimController().ask("f20", COMES_MS - 2000); }),
               simDmr_Radio(SIM_DMR_DIRECT, writes, ofOthers),
               simDmr_Radio(SIM_DMR_DIRECT, reads, ofOthers)});
}

// On another channel his answer wouldn't reach who needs help.
TEST(DmrCalls, WhoeverTouchesAScrollKeyStaysInACallForHelp) {
    const auto listens = [] {
        sim_RunUntil(6000);
        simPanel_Press("down");
        EXPECT_TRUE(simDmr_HearsAt(7500)) << simPanel_Text();
    };
    const auto calls = [] { SimController().ask("f20", 6000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, listens)});
}

TEST(DmrCalls, AnAlarmIsStillOneWhileOthersTalk) {
    const auto watches = [] {
        sim_RunUntil(6500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2003 / End  Answer");
    };
    const auto talks = [] { simDmr_Talk(5500, 7000); };
    const auto alarms = [] {
        sim_RunUntil(2500);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(4500);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        sim_RunUntil(7000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, watches), simDmr_Radio(SIM_DMR_DIRECT, talks),
               simDmr_Radio(SIM_DMR_DIRECT, alarms, simDmr_OnlyAlarms)});
}

namespace {

void hearCheck() {
    constexpr uint8_t check[] = {0xA4, 0x10, 0, 0, 0, 0x07, 0xD2, 0, 0x07, 0xD1, 0, 0};
    dmrMacRx_Deliver({.kind = DMR_PDU_CSBK, .octets = check});
}

}  // namespace

// Who hears no answer asks again.
TEST(DmrCalls, AnEmergencyAlarmIsNotLostToAnswersThatAreDue) {
    const auto alarm = [] {
        osMsg_Send(TASK_ID_CP,
                   TxSignallingRequest{.item = {.itemKind = SIGNALLING_ITEM_EMERGENCY}});
        for (int i = 0; i < 3; i++) osMsg_PostCall(TASK_ID_CP, hearCheck);
        sim_RunUntil(12'000);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alarm)});
    EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A710"), 2u) << air;
}

// Nobody answers the status and the text, and the call to a unit has its hang time.
TEST(DmrCalls, AnAlarmDoesNotWaitForWhatItsUserHasDoneBefore) {
    constexpr void (*deeds[])(SimController & port) = {
        [](SimController& port) { port.send("d98200901"); },
        [](SimController&) { simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?"); },
        [](SimController& port) {
            port.send("d72009");
            simDmr_Talk(2500, 4000);
        },
    };
    for (const auto& deed : deeds) {
        const auto calls = [&] {
            SimController port;
            deed(port);
            sim_RunUntil(5000);
            port.ask("f20", 1000);
        };
        const auto sees = [] {
            sim_RunUntil(6000);
            EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        };
        SCOPED_TRACE(&deed - deeds);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, sees)});
    }
}

// It ends the message before that has reached the air.
TEST(DmrCalls, AnAlarmDoesNotWaitForWhatItsUserHasJustSent) {
    for (const uint32_t lateMs : {20, 100}) {
        for (const bool isText : {false, true}) {
            SCOPED_TRACE(testing::Message() << lateMs << " " << isText);
            const auto calls = [=] {
                SimController port;
                sim_RunUntil(3000);
                if (isText) simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
                if (!isText) port.send("d98200901");
                sim_RunFor(lateMs);
                port.ask("f20", 2000);
            };
            const auto sees = [] {
                sim_RunUntil(4000);
                EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
            };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, simDmr_WantsAnswers),
                       simDmr_Radio(SIM_DMR_DIRECT, sees)});
        }
    }
}

// The text is still on its way as he chooses the unit and presses PTT, and so is the call as he
// sends the status.
TEST(DmrCalls, AUnitThatIsCalledBehindATextAloneHearsTheSpeechAndGetsTheNextStatus) {
    const auto calls = [] {
        SimController port;
        simDmr_SendText(SIM_DMR_DIRECT, 2002, "Hello");
        port.send("d72002");
        simDmr_Talk(2300, 5000);
        port.send("d98200201");
        sim_RunUntil(11'000);
        EXPECT_NE(port.heard().find(ANSWERED), std::string::npos);
    };
    const auto hears = [](bool isCalled) {
        return [isCalled] {
            EXPECT_EQ(simDmr_HearsAt(4500), isCalled);
            sim_RunUntil(12'000);
        };
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, simDmr_WantsAnswers),
               simDmr_Radio(SIM_DMR_DIRECT, hears(true)),
               simDmr_Radio(SIM_DMR_DIRECT, hears(false))});
}

TEST(DmrCalls, AUnitWithItsGroupsNumberAnswersACallerAlone) {
    const auto isUnit = [](uint32_t unit) {
        return [unit](Personality& pages) {
            pages.set(dmrProfile_ownUnit, SIM_DMR_SETTINGS, 0, unit);
        };
    };
    const auto talksToTheGroup = [] {
        simDmr_Talk(3000, 4000);
        EXPECT_TRUE(simDmr_HearsAt(6000));
        EXPECT_EQ(simPanel_Text(), "Call from / 101 / End");
        simDmr_Talk(7500, 9000);
    };
    const auto answersHimAlone = [] {
        EXPECT_TRUE(simDmr_HearsAt(3500));
        sim_RunUntil(4500);
        SimController().ask("d7102", 50);
        simDmr_Talk(5000, 7000);
        EXPECT_TRUE(simDmr_HearsAt(8500));
    };
    const auto isLeftAlone = [] {
        EXPECT_TRUE(simDmr_HearsAt(3500));
        EXPECT_FALSE(simDmr_HearsAt(6000));
        EXPECT_FALSE(simDmr_HearsAt(8500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talksToTheGroup, isUnit(102)),
               simDmr_Radio(SIM_DMR_DIRECT, answersHimAlone, isUnit(101)),
               simDmr_Radio(SIM_DMR_DIRECT, isLeftAlone)});
}

TEST(DmrCalls, ATextAmidTheCallOfOthersWaitsForItsEnd) {
    for (const uint32_t writesMs : {4000, 6000}) {  // somebody talks; in the hang time
        SCOPED_TRACE(writesMs);
        const SimSite repeater("repeater");
        const auto calls = [] {
            SimController().ask("d72002");
            simDmr_Talk(3000, 5000);
            sim_RunUntil(12'000);
        };
        const auto writes = [&] {
            Shown shown;
            sim_RunUntil(writesMs);
            simDmr_SendText(SIM_DMR_REPEATER, 2001, "Hello");
            const std::string told = shown.until(12'000);
            EXPECT_NE(told.find("outcome 4; "), std::string::npos) << told;
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, calls),
                   simDmr_Radio(SIM_DMR_REPEATER, [] { sim_RunUntil(12'000); }),
                   simDmr_Radio(SIM_DMR_REPEATER, writes)});
    }
}

TEST(DmrCalls, AMessageIsSentAlsoIfOthersTalkForMostOfAMinute) {
    constexpr uint32_t ENDS_MS = 60'000;
    const auto talks = [] {
        SimController().ask("d72004");
        simDmr_Talk(3000, 50'000);
        sim_RunUntil(ENDS_MS);
    };
    const auto writes = [] {
        SimController port;
        sim_RunUntil(4000);
        port.send("s0500002003Hello");
        sim_RunUntil(ENDS_MS);
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(ENDS_MS);
        EXPECT_NE(port.heard().find("sHello"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks), simDmr_Radio(SIM_DMR_DIRECT, writes),
               simDmr_Radio(SIM_DMR_DIRECT, reads)});
}

// Members don't acknowledge it, so it comes once.
TEST(DmrCalls, ATextForTheGroupAlsoComesToWhomeverAsksForSomethingMeanwhile) {
    constexpr uint32_t BEGINS_MS = 4000, BETWEEN_MS = 6000, ENDS_MS = 23'000;
    constexpr struct {
        uint32_t amidMs;
        const char* asks;
        const char* outcome;
    } requests[] = {
        {600, "s0500002003Own", ""}, {800, "d912003", ANSWERED}, {1000, "d922003", ANSWERED}};
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const SimSite repeater("repeater");
        const auto writes = [&] {
            SimApplication app;
            for (size_t i = 0; i < std::size(requests); i++) {
                sim_RunUntil(BEGINS_MS + i * BETWEEN_MS);
                app.sendText("dmr-group:101", std::string(90, 'x'));
            }
            sim_RunUntil(ENDS_MS);
        };
        const auto reads = [&] {
            SimController port;
            for (size_t i = 0; i < std::size(requests); i++) {
                const uint32_t ms = BEGINS_MS + i * BETWEEN_MS;
                sim_RunUntil(ms + requests[i].amidMs);
                port.ask(requests[i].asks);
                sim_RunUntil(ms + BETWEEN_MS - 500);
                const std::string heard = port.heard();
                EXPECT_NE(heard.find("r55010FF101-2001"), std::string::npos) << i << heard;
                EXPECT_NE(heard.find(requests[i].outcome), std::string::npos) << i << heard;
            }
            sim_RunUntil(ENDS_MS);
        };
        const auto isWrittenTo = [] {
            SimController port;
            sim_RunUntil(ENDS_MS);
            const std::string heard = port.heard();
            EXPECT_NE(heard.find("sOwn"), std::string::npos) << heard;
        };
        sim_Fleet({simDmr_Radio(channel, writes), simDmr_Radio(channel, reads),
                   simDmr_Radio(channel, isWrittenTo)});
    }
}

TEST(DmrCalls, AStatusOrMessageAmidTheCallOfOthersWaitsForItsEndUnlessItIsCancelled) {
    const auto calls = [] {
        for (const uint32_t ms : {2000, 20'000, 38'000}) {
            sim_RunUntil(ms);
            SimController().ask("d72003");
            simDmr_Talk(ms + 1500, ms + 6000);
        }
        sim_RunUntil(54'000);
    };
    const auto writes = [] {
        SimApplication app;
        SimController port;
        sim_RunUntil(6000);
        app.sendStatus("dmr-unit:2003", 5);
        sim_RunFor(1000);
        EXPECT_TRUE(simPanel_Text().ends_with("Menu")) << "the display is the user's";
        sim_RunUntil(21'500);
        user_Chooses("Contacts/Base/Send status/On site");
        sim_RunFor(500);
        EXPECT_TRUE(simPanel_Text().ends_with("Cancel"));
        simPanel_Press("left");
        sim_RunUntil(42'000);
        app.sendStatus("dmr-unit:2003", 7);
        port.send("s0500002003Hello");
        simPanel_Press("right");
        sim_RunUntil(54'000);
        EXPECT_TRUE(simPanel_Text().starts_with("Menu")) << simPanel_Text();
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(24'000);
        EXPECT_EQ(SimApplication().latestStatus().find("received 5 dmr-unit:2001"), 0u);
        sim_RunUntil(54'000);
        EXPECT_EQ(SimApplication().latestStatus().find("received 7 dmr-unit:2001"), 0u);
        EXPECT_NE(port.heard().find("sHello"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes), simDmr_Radio(SIM_DMR_DIRECT, calls),
               simDmr_Radio(SIM_DMR_DIRECT, reads)});
}

TEST(DmrCalls, StatusesAndTextsGoToTheDeskAndItsOwnToItsGroup) {
    const auto toDesk = [](Personality& pages) {
        pages.set(profile_statusMode, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_statusNumber, SIM_DMR_PROFILE, 0, 2002);
        pages.set(profile_textMode, SIM_DMR_PROFILE, 0, 1);
        pages.set(profile_ownUnit, SIM_DMR_PROFILE, 0, 2002);
    };
    const auto vehicle = [] {
        sim_RunUntil(3000);
        user_Chooses("Statuses/Busy");
        EXPECT_TRUE(simPanel_WaitFor("Base / Finished", 15'000));
        EXPECT_TRUE(simPanel_WaitFor("Base / Gd", 15'000));
    };
    const auto desk = [] {
        EXPECT_TRUE(simPanel_WaitFor("Unit 2001 / Busy", 10'000));
        sim_RunUntil(10'000);
        simPanel_Press("left");
        user_Chooses("Statuses/Finished");
        sim_RunFor(3000);
        user_Chooses("Texts/New text");
        simPanel_Press("4 3 right right");
        sim_RunFor(3000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, vehicle, toDesk),
               simDmr_Radio(SIM_DMR_DIRECT, desk, toDesk)});
}

TEST(DmrCalls, WhoeverSendsAContactsOwnTextLearnsWhetherItHasArrived) {
    constexpr uint16_t BASE = 2;  // its address
    const auto opensGate = [](Personality& pages) {
        pages.set(entryAddress_kind, BASE, 0, ENTRY_ADDRESS_KIND_FUNCTION);
        pages.set(entryAddress_functionTo, BASE, 0, DIR_PARTY_UNIT);
        pages.set(remoteFunction_key, 0, 0, 1);
        pages.set(remoteFunction_text, 0, "Open the gate");
        pages.set(profile_remoteList, SIM_DMR_PROFILE, 0, 1);
    };
    const auto sends = [](const char* shown) {
        return [=] {
            sim_RunUntil(3000);
            user_Chooses("Contacts/Base/Call");
            EXPECT_TRUE(simPanel_WaitFor(shown, 10'000)) << simPanel_Text();
        };
    };
    const auto gate = [] {
        sim_RunUntil(10'000);
        EXPECT_NE(simPanel_Text().find("Open the gate"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends("Delivered"), opensGate),
               simDmr_Radio(SIM_DMR_DIRECT, gate)});
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends("Could not send"), opensGate)});
}

// They are no more than a carrier. One that stays holds up the first message alone, also where
// colleagues talk.
TEST(DmrCalls, AStatusOrMessageWaitsForThoseOfAnotherColourCode) {
    const auto elsewhere = [](Personality& pages) {
        pages.set(channel_colourCode, SIM_DMR_DIRECT, 0, 5);
    };
    const auto writes = [] {
        SimController port;
        sim_RunUntil(4000);
        SimApplication().sendStatus("dmr-unit:2003", 5);
        port.send("s0500002003Hello");
        sim_RunFor(1000);
        EXPECT_TRUE(simPanel_Text().ends_with("Menu")) << "the display is its user's";
        sim_RunUntil(15'000);
        air_PutTestCarrier(446'500'000, -1050, 0);
        port.send("s0500002003Late");
        sim_RunFor(15'000);
        port.send("s0500002003Soon");
        sim_RunFor(3000);
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(15'000);
        EXPECT_EQ(SimApplication().latestStatus().find("received 5 dmr-unit:2001"), 0u);
        EXPECT_NE(port.heard().find("sHello"), std::string::npos);
        simDmr_Talk(17'000, 19'000);
        sim_RunUntil(30'000);
        EXPECT_NE(port.heard().find("sLate"), std::string::npos);
        sim_RunFor(3000);
        EXPECT_NE(port.heard().find("sSoon"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { simDmr_Talk(2000, 7000); }, elsewhere),
               simDmr_Radio(SIM_DMR_DIRECT, reads)});
}

TEST(DmrCalls, WhereAChannelCarriesTwoConversationsAMessageDoesntWaitForTheOtherOne) {
    const auto carriesTwo = [](Personality& pages) {
        pages.set(channel_directWide, SIM_DMR_DIRECT, 0, 1);
    };
    const auto inOtherSlot = [&](Personality& pages) {
        carriesTwo(pages);
        pages.set(channel_timeslot2, SIM_DMR_DIRECT, 0, 1);
    };
    const auto writes = [] {
        SimController port;
        sim_RunUntil(4000);
        port.send("s0500002003Hello");
        sim_RunUntil(6000);
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(6000);
        EXPECT_NE(port.heard().find("sHello"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes, carriesTwo),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { simDmr_Talk(2000, 6000); }, inOtherSlot),
               simDmr_Radio(SIM_DMR_DIRECT, reads, carriesTwo)});
}

// Two that begin in the same moment are lost, and nobody repeats them.
TEST(DmrCalls, MessagesOfThoseWhoHaveWaitedForTheSameCallMostlyArrive) {
    constexpr unsigned FLEETS = 6, WRITERS = 4, MOST_LOST = 3;
    constexpr uint32_t ENDS_MS = 17'000;
    const SimSite repeater("repeater");
    const FleetMemory<size_t> come;
    const auto asks = [&] {
        SimController port;
        simDmr_Talk(2500, 4000);
        sim_RunUntil(ENDS_MS);
        *come.records += simDmr_Count(port.heard(), "sHello");
    };
    const auto writes = [=] {
        SimController port;
        sim_RunUntil(5000);
        port.send("s0500002001Hello");
        sim_RunUntil(ENDS_MS);
    };
    for (unsigned seed = 1; seed <= FLEETS; seed++) {
        std::vector<FleetRadio> radios(1 + WRITERS, simDmr_Radio(SIM_DMR_REPEATER, writes));
        radios[0] = simDmr_Radio(SIM_DMR_REPEATER, asks);
        sim_Fleet(radios, seed);
    }
    EXPECT_GE(*come.records, FLEETS * WRITERS - MOST_LOST);
}

namespace {

// A third one calls for help from 4 s on, and ends that before 10 s.
void besideACallForHelp(const std::function<void()>& first, const std::function<void()>& second) {
    const auto callsForHelp = [] {
        sim_RunUntil(4000);
        simPanel_Hold("emergency", 1500);
        sim_RunUntil(8000);
        simPanel_Hold("emergency", 1500);
    };
    const auto mayScan = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, first, mayScan), simDmr_Radio(SIM_DMR_DIRECT, second),
               simDmr_Radio(SIM_DMR_DIRECT, callsForHelp)});
}

}  // namespace

// The end of his speech is still on the air as he presses again.
TEST(DmrCalls, WhoHasTalkedAndChoosesAnotherChannelTalksThereAtOnce) {
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [] {
        SimController port;
        for (const auto& [talkMs, pressMs] :
             {std::pair{1500, 20}, {1500, 100}, {1500, 200}, {110, 10}}) {
            panel_Do("talk on");
            sim_RunFor(talkMs);
            panel_Do("talk off");
            port.send("g010001");
            sim_RunFor(pressMs);
            panel_Do("talk on");
            sim_RunFor(1000);
            EXPECT_EQ(scene_Transmits(), "Simplex") << "pressed after " << pressMs << " ms";
            panel_Do("talk off");
            sim_RunFor(1000);
            port.ask("g020001", 2000);
        }
    })});
}

TEST(DmrCalls, ApplicationsAndPortsWriteWhileACallForHelpIsStillShown) {
    const auto writes = [] {
        SimApplication app;
        SimController port;
        sim_RunUntil(15'000);
        for (const char* words : {"Help him", "Hurry"}) {
            const std::string sent = app.sendText("dmr-unit:2002", words);
            sim_RunFor(2000);
            EXPECT_TRUE(app.text(sent).starts_with("delivered")) << sent;
            port.ask("s0500002002Go");
            sim_RunFor(2000);
        }
        for (const uint32_t status : {4, 5}) {
            const std::string sent = app.sendStatus("dmr-unit:2002", status);
            sim_RunFor(700);
            EXPECT_TRUE(app.status(sent).starts_with("delivered")) << sent;
        }
        EXPECT_NE(port.ask("d922002", 700).find("p1C1"), std::string::npos) << "no answer yet";
        EXPECT_EQ(simPanel_Text().find("Emergency call"), 0u) << simPanel_Text();
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(26'000);
        const std::string heard = port.heard();
        const size_t first = heard.find("sGo");
        EXPECT_NE(first, std::string::npos) << heard;
        EXPECT_NE(heard.find("sGo", first + 1), std::string::npos) << heard;
        EXPECT_EQ(SimApplication().latestStatus().find("received 5 dmr-unit:2001"), 0u);
    };
    besideACallForHelp(writes, reads);
    const auto writesAmidAScan = [&] {
        scene_StartScan(LIST_WATCH);
        writes();
    };
    besideACallForHelp(writesAmidAScan, reads);
}

TEST(DmrCalls, AnApplicationSoonLearnsHowAStatusWentThatACallAlertCovers) {
    const auto alerts = [] {
        SimController port;
        sim_RunUntil(6000);
        port.ask("d912002", 12'000);
    };
    const auto writes = [] {
        SimApplication app;
        sim_RunUntil(5000);
        const std::string sent = app.sendStatus("dmr-unit:2009", 4);  // who isn't there
        EXPECT_TRUE(simPanel_WaitFor("Sending a status to", 500)) << simPanel_Text();
        EXPECT_TRUE(simPanel_WaitFor("Call alert", 3000)) << simPanel_Text();
        sim_RunUntil(14'000);
        EXPECT_TRUE(app.status(sent).starts_with("failed")) << app.status(sent);
        EXPECT_EQ(simPanel_Text().find("Call alert"), 0u) << simPanel_Text();
        const std::string next = app.sendStatus("dmr-unit:2001", 5);
        sim_RunFor(1000);
        EXPECT_TRUE(app.status(next).starts_with("delivered")) << app.status(next);
        EXPECT_EQ(user_Presses("left"), "Not delivered / Cancel  Retry") << "the former one";
    };
    const auto asksForAnswers = [](Personality& pages) {
        pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alerts),
               simDmr_Radio(SIM_DMR_DIRECT, writes, asksForAnswers)});
}

// Three checks wait for the display, to say how they went. More of them wait to be sent.
TEST(DmrCalls, AMessageNeitherWaitsBehindChecksNorIsLostAmidSpeechWhileACallForHelpIsShown) {
    const auto writes = [] {
        SimApplication app;
        SimController port;
        sim_RunUntil(15'000);
        for (int i = 0; i < 5; i++) {
            port.ask("d922002");
            sim_RunFor(1500);
        }
        port.ask("s0500002002Before");
        sim_RunUntil(30'000);  // others talk
        port.ask("s0500002002Amid");
        sim_RunUntil(42'000);
        EXPECT_EQ(simPanel_Text().find("Emergency call"), 0u) << simPanel_Text();
    };
    const auto reads = [] {
        SimController port;
        sim_RunUntil(25'000);
        std::string heard = port.heard();
        EXPECT_NE(heard.find("sBefore"), std::string::npos) << heard;
        sim_RunUntil(28'000);
        panel_Do("key talk down");
        sim_RunUntil(32'000);
        panel_Do("key talk up");
        sim_RunUntil(42'000);
        heard = port.heard();
        EXPECT_NE(heard.find("sAmid"), std::string::npos) << heard;
    };
    besideACallForHelp(writes, reads);
}

TEST(DmrCalls, ATextComesThoughSomebodyBeginsToSpeakAsItIsAskedFor) {
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const SimSite repeater("repeater");
        const uint32_t aheadMs = channel == SIM_DMR_DIRECT ? 20 : 230;  // his radio is heard later
        const auto writes = [&] {
            Shown shown;
            sim_RunUntil(4000);
            simDmr_SendText(ChannelEntry{channel}, 2002, "Hello");
            const std::string told = shown.until(14'000);
            EXPECT_NE(told.find("outcome 4; "), std::string::npos) << told;
        };
        const auto talks = [&] { simDmr_Talk(4000 - aheadMs, 5000); };
        sim_Fleet({simDmr_Radio(channel, writes),
                   simDmr_Radio(channel, [] { sim_RunUntil(14'000); }),
                   simDmr_Radio(channel, talks)});
    }
}

TEST(DmrCalls, ACallForHelpInAStandingCallIsShownAsOne) {
    const auto calls = [] {
        sim_RunUntil(4000);
        SimController().ask("f20", 1000);
        simDmr_Talk(8500, 12'000);
    };
    const auto sees = [] {
        sim_RunUntil(10'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(3000, 8000); }),
               simDmr_Radio(SIM_DMR_DIRECT, sees)});
}

TEST(DmrCalls, WhoeverNeedsHelpAgainIsSeenThoughTheCallOfTheFirstTimeWasHungUp) {
    const auto calls = [] {
        simPanel_Hold("emergency", 1500);
        simDmr_Talk(5000, 7000);
        simPanel_Hold("emergency", 1500);
        sim_RunUntil(15'000);
        simDmr_Lose([](const AirBurst& burst) { return burst.type == BURST_CSBK; });  // the alarm
        simPanel_Hold("emergency", 1500);
        simDmr_Talk(17'500, 21'000);
    };
    const auto talks = [] {
        simDmr_Talk(8000, 10'000);
        simDmr_Talk(14'000, 17'000);
    };
    const auto sees = [] {
        sim_RunUntil(10'500);
        simPanel_Press("left");
        sim_RunUntil(20'500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, talks),
               simDmr_Radio(SIM_DMR_DIRECT, sees)});
}

TEST(DmrCalls, AnAlarmLateInSomebodysSpeechIsSeenAsSoonAsHeHasEnded) {
    const SimSite repeater("repeater");
    const auto talks = [] { simDmr_Talk(4000, 9000); };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        for (const uint32_t atMs : {8400, 8700, 8950}) {
            SCOPED_TRACE(testing::Message() << channel << " " << atMs);
            const auto calls = [atMs] {
                sim_RunUntil(atMs);
                SimController().ask("f20", 2000);
            };
            const auto sees = [atMs] {
                sim_RunUntil(atMs + 1900);
                EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
            };
            sim_Fleet({simDmr_Radio(channel, calls), simDmr_Radio(channel, talks),
                       simDmr_Radio(channel, sees)});
        }
    }
}

namespace {

struct Conversation {  // of two, who answer each other within a moment
    uint32_t overMs, turnMs, lastMs;
    std::function<void()> from(uint32_t firstMs) const {
        return [*this, firstMs] {
            for (uint32_t ms = firstMs; ms < lastMs; ms += 2 * turnMs) simDmr_Talk(ms, ms + overMs);
        };
    }
};

// The first two are of another group and converse, the third one calls for help, the fourth
// notices.
void amidStrangers(const Conversation& lively, uint32_t firstMs, const std::function<void()>& calls,
                   const std::function<void()>& notices) {
    const SimSite repeater("repeater");
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const auto ofOthers = [=](Personality& pages) {
            pages.set(channel_defaultGroup, channel, 0, 3);
            pages.set(channel_receiveGroups, channel, 0, 0);
        };
        sim_Fleet({simDmr_Radio(channel, lively.from(firstMs), ofOthers),
                   simDmr_Radio(channel, lively.from(firstMs + lively.turnMs), ofOthers),
                   simDmr_Radio(channel, calls), simDmr_Radio(channel, notices)});
    }
}

uint32_t heardFrom(uint32_t ms, uint32_t lastMs) {
    while (!simDmr_HearsAt(ms) && ms < lastMs) ms += 100;
    return ms;
}

}  // namespace

// His alarm goes out as one of them begins, which his radio doesn't notice before he talks.
TEST(DmrCalls, WhoeverCallsForHelpAndTalksIntoStrangersSpeechIsSoonSeen) {
    constexpr uint32_t FIRST_MS = 3000, OVER_MS = 4000, TURN_MS = OVER_MS + 600, LAST_MS = 25'000;
    constexpr uint32_t CALLS_MS = FIRST_MS + TURN_MS;
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", 500);
        simDmr_Talk(CALLS_MS + 600, CALLS_MS + 2500);
        sim_RunUntil(LAST_MS);
    };
    const auto sees = [] {
        sim_RunUntil(CALLS_MS);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", 2 * TURN_MS));
    };
    amidStrangers({OVER_MS, TURN_MS, LAST_MS}, FIRST_MS, calls, sees);
}

// They cover each answer to his alarm.
TEST(DmrCalls, WhoeverCallsForHelpAmidStrangersWhoTalkOnIsSoonHeard) {
    constexpr uint32_t FIRST_MS = 3000, OVER_MS = 2000, TURN_MS = OVER_MS + 600, LAST_MS = 25'000;
    constexpr uint32_t CALLS_MS = FIRST_MS + TURN_MS, HEARD_MS = 12'000;
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", LAST_MS - CALLS_MS);
    };
    const auto hears = [] { EXPECT_LT(heardFrom(CALLS_MS, LAST_MS), CALLS_MS + HEARD_MS); };
    amidStrangers({OVER_MS, TURN_MS, LAST_MS}, FIRST_MS, calls, hears);
}

// A repeater that hears two at once repeats neither, so the over breaks off again and again.
TEST(DmrCalls, WhoeverCallsForHelpAmidAnOverThatOthersCoverIsSeenRightBehindIt) {
    constexpr uint32_t CALLS_MS = 8000, FIRST_MS = 10'500, APART_MS = 1500, ENDS_MS = 26'000;
    constexpr uint32_t SEEN_MS = 1500;
    const SimSite repeater("repeater");
    const auto talks = [] {
        simDmr_Talk(6000, ENDS_MS);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", SEEN_MS));
    };
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", ENDS_MS + SEEN_MS - CALLS_MS);
    };
    const auto covers = [] {
        for (uint32_t i = 0; i < 4; i++) {
            const uint32_t ms = FIRST_MS + i * APART_MS;
            simDmr_Talk(ms, ms + 600);
        }
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, talks), simDmr_Radio(SIM_DMR_REPEATER, covers),
               simDmr_Radio(SIM_DMR_REPEATER, calls)});
}

// Nothing shows of them but their carrier.
TEST(DmrCalls, WhoeverCallsForHelpAmidStrangersWithAnotherColourCodeIsSoonSeenAndHeard) {
    constexpr uint32_t FIRST_MS = 3000, OVER_MS = 2000, TURN_MS = OVER_MS + 800, LAST_MS = 32'000;
    constexpr uint32_t CALLS_MS = FIRST_MS + TURN_MS, SEEN_MS = 8000, HEARD_MS = 24'000;
    constexpr Conversation lively{OVER_MS, TURN_MS, LAST_MS};
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", LAST_MS - CALLS_MS);
    };
    const auto notices = [] {
        sim_RunUntil(CALLS_MS);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", SEEN_MS));
        EXPECT_LT(heardFrom(osClock_Milliseconds(), LAST_MS), CALLS_MS + HEARD_MS);
    };
    const auto elsewhere = [](Personality& pages) {
        pages.set(channel_colourCode, SIM_DMR_DIRECT, 0, 5);
    };
    for (const uint64_t seed : {1, 3, 4}) {
        SCOPED_TRACE(seed);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, lively.from(FIRST_MS), elsewhere),
                   simDmr_Radio(SIM_DMR_DIRECT, lively.from(FIRST_MS + TURN_MS), elsewhere),
                   simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, notices)},
                  seed);
    }
}

// He has talked into their speech, too, and so calls again instead of waiting for an answer.
TEST(DmrCalls, WhoeverTalksBehindHisAlarmIntoSpeechWithAnotherColourCodeIsSeenBehindIt) {
    constexpr uint32_t CALLS_MS = 4000, ENDS_MS = 11'000, SEEN_MS = 3000;
    const auto talks = [] { simDmr_Talk(3000, ENDS_MS); };
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", 500);
        simDmr_Talk(CALLS_MS + 1500, CALLS_MS + 4000);
        sim_RunUntil(ENDS_MS + SEEN_MS);
    };
    const auto sees = [] {
        sim_RunUntil(ENDS_MS);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", SEEN_MS));
    };
    const auto elsewhere = [](Personality& pages) {
        pages.set(channel_colourCode, SIM_DMR_DIRECT, 0, 5);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks, elsewhere), simDmr_Radio(SIM_DMR_DIRECT, sees),
               simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

// A colleague who has missed the first answer to him answers, too.
TEST(DmrCalls, TwoInNeedTalkInTurnAlsoIfOneOfThemIsAnsweredTwice) {
    constexpr uint32_t CALLS_MS = 4000, APART_MS = 700, HEARD_MS = 10'000;
    const SimSite repeater("repeater");
    const auto calls = [](uint32_t ms) {
        sim_RunUntil(ms);
        SimController().ask("f20", HEARD_MS - ms);
    };
    for (uint32_t againMs = 6500; againMs < 7000; againMs += 50) {
        SCOPED_TRACE(againMs);
        const auto answers = [=] {
            sim_RunUntil(againMs);
            osMsg_PostCall(TASK_ID_CP, [] { dmrConv_SendAck(2002, DMR_OPCODE_EMERGENCY_ALARM); });
            EXPECT_TRUE(simDmr_HearsAt(HEARD_MS));
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, [=] { calls(CALLS_MS); }),
                   simDmr_Radio(SIM_DMR_REPEATER, [=] { calls(CALLS_MS + APART_MS); }),
                   simDmr_Radio(SIM_DMR_REPEATER, answers)});
    }
}

// People converse for as long as they like, also those of another group. He is seen in the first
// pause.
TEST(DmrCalls, AnAlarmIsSeenAmidALivelyConversation) {
    constexpr uint32_t FIRST_MS = 3000, OVER_MS = 2000, TURN_MS = OVER_MS + 600, LAST_MS = 15'000;
    constexpr uint32_t CALLS_MS = FIRST_MS + TURN_MS + OVER_MS / 2;
    constexpr Conversation lively{OVER_MS, TURN_MS, LAST_MS};
    const SimSite repeater("repeater");
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", LAST_MS - CALLS_MS);
    };
    const auto sees = [] {
        sim_RunUntil(CALLS_MS);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", TURN_MS));
    };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        for (const bool areStrangers : {false, true}) {
            SCOPED_TRACE(std::to_string(channel) + (areStrangers ? ", strangers" : ""));
            const auto ofGroup = [=](Personality& pages) {
                if (areStrangers) pages.set(channel_defaultGroup, channel, 0, 3);
            };
            sim_Fleet({simDmr_Radio(channel, lively.from(FIRST_MS), ofGroup),
                       simDmr_Radio(channel, lively.from(FIRST_MS + TURN_MS), ofGroup),
                       simDmr_Radio(channel, calls), simDmr_Radio(channel, sees)});
        }
    }
}

// Speech into that of others has reached nobody.
TEST(DmrCalls, WhoCallsForHelpAndTalksIntoAConversationIsSeenBehindOneOfTheNextOvers) {
    constexpr uint32_t FIRST_MS = 3000, OVER_MS = 4000, TURN_MS = OVER_MS + 800, LAST_MS = 25'000;
    constexpr uint32_t CALLS_MS = FIRST_MS + TURN_MS + 500;
    constexpr Conversation lively{OVER_MS, TURN_MS, LAST_MS};
    const auto calls = [] {
        sim_RunUntil(CALLS_MS);
        SimController().ask("f20", 50);
        simDmr_Talk(CALLS_MS + 600, CALLS_MS + 2100);
        sim_RunUntil(LAST_MS);
    };
    const auto sees = [] {
        sim_RunUntil(CALLS_MS);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / Unit 2003", 2 * TURN_MS));
    };
    for (const uint64_t seed : {1, 2, 3}) {
        SCOPED_TRACE(seed);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, lively.from(FIRST_MS)),
                   simDmr_Radio(SIM_DMR_DIRECT, lively.from(FIRST_MS + TURN_MS)),
                   simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, sees)},
                  seed);
    }
}

// Its alarm goes before that, and has been confirmed by then, or won't be.
TEST(DmrCalls, WhoTalksRightAfterTheEmergencyKeyIsHeardAndHearsTheAnswer) {
    const auto calls = [] {
        SimController().ask("f20", 50);
        simDmr_Talk(2200, 8000);
        EXPECT_TRUE(simDmr_HearsAt(11'000));
    };
    const auto answers = [](bool isOn) {
        return [isOn](Personality& pages) {
            pages.set(dmrProfile_emergencyAnswered, SIM_DMR_SETTINGS, 0, isOn);
        };
    };
    constexpr struct {
        bool inFleet, isAnswered;
        uint32_t heardMs;
    } cases[] = {{true, true, 4000}, {true, false, 4300}, {false, false, 3100}};
    for (const auto& [inFleet, isAnswered, heardMs] : cases) {
        const auto hears = [heardMs] {
            EXPECT_TRUE(simDmr_HearsAt(heardMs));
            simDmr_Talk(10'000, 12'000);
        };
        SCOPED_TRACE(heardMs);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, answers(inFleet)),
                   simDmr_Radio(SIM_DMR_DIRECT, hears, answers(isAnswered))});
    }
}

TEST(DmrCalls, WhoHoldsHisTalkKeyWhenHeCallsForHelpIsHeardBehindTheAlarm) {
    for (const uint32_t talksForMs : {0, 100, 300, 1500}) {
        SCOPED_TRACE(talksForMs);
        const auto calls = [talksForMs] {
            sim_RunUntil(2500);
            buttons_Talk(true);
            if (talksForMs != 0) sim_RunFor(talksForMs);
            SimController().ask("f20", 50);
            while (osClock_Milliseconds() < 8000) {
                sim_RunFor(50);
                EXPECT_EQ(simPanel_Text().find("Cannot"), std::string::npos) << simPanel_Text();
            }
        };
        const auto hears = [] {
            EXPECT_TRUE(simDmr_HearsAt(7000));
            EXPECT_NE(simPanel_Text().find("Emergency"), std::string::npos) << simPanel_Text();
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, hears)});
    }
}

// Its speech has come as a call, which rings on behind it.
TEST(DmrCalls, WhoHasSeenAnEmergencyCallCanSendAgain) {
    const auto calls = [] {
        SimController port;
        port.send("f20");
        simDmr_Talk(2200, 4500);
        sim_RunUntil(9000);
        port.send("f22");
        sim_RunUntil(16'000);
    };
    const auto sees = [] {
        SimController port;
        sim_RunUntil(12'000);
        for (int notice = 0; notice < 2; notice++) simPanel_Press("left");
        port.send("d922002");
        sim_RunFor(1500);
        EXPECT_NE(simPanel_Text().find("Acknowledged"), std::string::npos) << simPanel_Text();
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sees), simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

// As when a request that has waited for the end of other speech gives way to this one.
TEST(DmrCalls, SpeechIsHeardOnThoughTheChannelsDetectorsBeginAnew) {
    const auto listens = [] {
        EXPECT_TRUE(simDmr_HearsAt(4500));
        osMsg_PostCall(TASK_ID_CP, [] {
            chanStat_Stop(false);
            chanStat_Activate();
        });
        EXPECT_TRUE(simDmr_HearsAt(5500));
    };
    const auto talks = [] { simDmr_Talk(4000, 6000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, listens), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrCalls, WhatIsSentDuringAnAlertGoesOutWhenItsUserEndsThat) {
    for (const char* alert : {"d912001", "f20"}) {
        SCOPED_TRACE(alert);
        const auto alerts = [alert] {
            SimController port;
            port.send(alert);
            sim_RunUntil(4000);
            port.send("f22");
            sim_RunUntil(9000);
            EXPECT_NE(simPanel_Text().find("Finished"), std::string::npos) << simPanel_Text();
        };
        const auto sends = [] {
            SimController port;
            sim_RunUntil(5000);
            port.send("d98200203");
            sim_RunFor(1000);
            simPanel_Press("left");
            sim_RunUntil(9000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends),
                   simDmr_Radio(SIM_DMR_DIRECT, alerts, simDmr_OnlyAlarms)});
    }
}

TEST(DmrCalls, AnEmergencyCallRingsAlsoWhoWasSendingAText) {
    const auto calls = [] {
        sim_RunUntil(3500);
        SimController().ask("f20", 50);
        simDmr_Talk(3600, 8000);
    };
    const auto sends = [] {
        sim_RunUntil(2500);
        simDmr_SendText(SIM_DMR_DIRECT, 2009, "to nobody");
        sim_RunUntil(4000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Base / End  Answer");
        sim_RunUntil(7000);
        EXPECT_NE(simPanel_Text().find("Answer"), std::string::npos) << simPanel_Text();
        EXPECT_NE(audioPage_Text().find("DMR"), std::string::npos) << audioPage_Text();
    };
    const auto confirms = [] { sim_RunUntil(7000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends), simDmr_Radio(SIM_DMR_DIRECT, calls),
               simDmr_Radio(SIM_DMR_DIRECT, confirms)});
}

TEST(DmrCalls, WhatIsAskedForAmidOwnSpeechOrACheckFollowsIt) {
    const auto asks = [] {
        SimController port;
        buttons_Talk(true);
        sim_RunFor(300);
        port.send("d922002");
        sim_RunFor(1000);
        buttons_Talk(false);
        sim_RunFor(6000);
        port.send("d922002");
        sim_RunFor(300);
        port.send("d912002");
        sim_RunFor(3000);
        EXPECT_EQ(simDmr_Count(port.heard(), ANSWERED), 3u);
    };
    const auto answers = [] { sim_RunFor(12'000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks), simDmr_Radio(SIM_DMR_DIRECT, answers)});
}

TEST(DmrCalls, AToneThatTheChannelHasFromItsAnalogTimesKeepsNothingFromTheAir) {
    const auto asks = [] {
        SimController port;
        for (const char* request : {"d912002", "d922002"})
            EXPECT_EQ(simDmr_Count(port.ask(request, 3000), ANSWERED), 1u) << request;
        port.ask("f20", 1000);
    };
    const auto answers = [] {
        sim_RunUntil(9500);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
    };
    const auto withTone = [](Personality& pages) {
        pages.set(channel_transmitToneKind, SIM_DMR_DIRECT, 0,
                  CHANNEL_TRANSMIT_TONE_KIND_CTCSS_TONE);
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, asks, withTone), simDmr_Radio(SIM_DMR_DIRECT, answers)});
}

// The answer to it may never come.
TEST(DmrCalls, SpeechGoesBeforeTheRepetitionsOfAnOwnTextOrStatus) {
    constexpr uint32_t SENT_MS = 2500, TALKS_FOR_MS = 12'000;
    for (const uint32_t unit : {2009u, 2002u, 0u}) {
        for (const uint32_t lateMs : {100, 500, 1500, 2700}) {
            SCOPED_TRACE(testing::Message() << unit << " " << lateMs);
            const auto sends = [&] {
                sim_RunUntil(SENT_MS);
                if (unit == 0) {
                    SimController().send("d98200901");
                } else {
                    simDmr_SendText(SIM_DMR_DIRECT, unit, "Anybody?");
                }
                simDmr_Talk(SENT_MS + lateMs, SENT_MS + lateMs + TALKS_FOR_MS);
                sim_RunFor(4000);
            };
            const auto hears = [&] {
                size_t texts = 0;
                sim_OverhearPers([&](const TaskMessageBody& body) {
                    texts += sim_As<TextReceived>(body) != nullptr;
                });
                EXPECT_TRUE(simDmr_HearsAt(SENT_MS + lateMs + 1000));
                sim_RunFor(TALKS_FOR_MS + 4000);
                EXPECT_EQ(texts, unit == 2002 ? 1u : 0u);
            };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends, simDmr_WantsAnswers),
                       simDmr_Radio(SIM_DMR_DIRECT, hears)});
        }
    }
}

TEST(DmrCalls, SpeechEndsTheWaitForTheAnswerToACheck) {
    const auto test = [](uint32_t lateMs, bool callsUnit) {
        SCOPED_TRACE(testing::Message() << lateMs << " " << callsUnit);
        const auto asks = [&] {
            SimController port;
            port.ask("d922009", lateMs);
            if (callsUnit) port.ask("d72002", 300);
            buttons_Talk(true);
            sim_RunFor(2000);
        };
        const uint32_t pressMs = 2000 + lateMs + (callsUnit ? 300 : 0);
        const auto hears = [&] { EXPECT_TRUE(simDmr_HearsAt(pressMs + 1000)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks), simDmr_Radio(SIM_DMR_DIRECT, hears)});
    };
    test(200, false);  // it is being sent
    test(1500, false);
    test(1200, true);
}

TEST(DmrCalls, SpeechGoesBeforeACheckThatWaitsForTheEndOfAnotherOne) {
    const auto asks = [] {
        sim_RunUntil(3150);
        SimController().ask("d922002");
        simDmr_Talk(3500, 5500);
    };
    const auto hears = [] { EXPECT_TRUE(simDmr_HearsAt(4300)); };
    const auto asksAnother = [] {
        sim_RunUntil(3000);
        SimController().ask("d922009");
        sim_RunUntil(5000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks), simDmr_Radio(SIM_DMR_DIRECT, hears),
               simDmr_Radio(SIM_DMR_DIRECT, asksAnother)});
}

TEST(DmrCalls, SpeechByAComputersKeyEndsTheWaitForTheAnswerToAnAlert) {
    const auto asks = [] {
        SimController port;
        port.ask("d912009", 1500);
        port.ask("f91", 2000);
    };
    const auto hears = [] { EXPECT_TRUE(simDmr_HearsAt(4500)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks), simDmr_Radio(SIM_DMR_DIRECT, hears)});
}

TEST(DmrCalls, WhoeverWaitsForTheAnswerToATextAnswersOthers) {
    const auto waits = [] {
        sim_RunUntil(2500);
        simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
        sim_RunUntil(9000);
    };
    for (const char* request : {"d922002", "d912002"}) {
        SCOPED_TRACE(request);
        const auto asks = [request] {
            SimController port;
            sim_RunUntil(3400);
            port.send(request);
            sim_RunUntil(9000);
            EXPECT_EQ(simDmr_Count(port.heard(), ANSWERED), 1u);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks), simDmr_Radio(SIM_DMR_DIRECT, waits)});
    }
}

TEST(DmrCalls, WhoeverIsCalledAmidAnOwnTextHearsOnceHowItWent) {
    for (const auto kind : {PROFILE_TEXT_KIND_OWN_FRAMES, PROFILE_TEXT_KIND_IP}) {
        SCOPED_TRACE(kind);
        const auto confirmed = [kind](Personality& pages) {
            pages.set(profile_textKind, SIM_DMR_PROFILE, 0, kind);
            pages.set(ports_asksAnswerDmr, 0, 0, 1);
            pages.set(ports_sendsIdentity, 0, 0, 1);
        };
        const auto sends = [] {
            Shown shown;
            sim_RunUntil(2500);
            simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
            const std::string told = shown.until(20'000);
            EXPECT_EQ(simDmr_Count(told, "outcome 5"), 1u) << told;
        };
        const auto calls = [] { simDmr_Talk(3100, 9000); };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends, confirmed),
                   simDmr_Radio(SIM_DMR_DIRECT, calls, confirmed)});
    }
}

TEST(DmrCalls, AUnitThatIsCalledAmidAnOwnTextOrRequestIsReached) {
    const auto test = [](const char* request, bool asksFirst) {
        SCOPED_TRACE(testing::Message() << request << " " << asksFirst);
        const auto calls = [request] {
            SimController port;
            sim_RunUntil(2500);
            if (*request != '\0') {
                port.send(request);
            } else {
                simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
            }
            sim_RunFor(300);
            port.ask("d72002");
            simDmr_Talk(3600, 6000);
            EXPECT_EQ(simPanel_Text(), "In call / Base / End");
        };
        const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(5500)); };
        const auto other = [] { EXPECT_FALSE(simDmr_HearsAt(5500)); };
        const auto change = [&](Personality& pages) {
            pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, asksFirst);
            pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, change),
                   simDmr_Radio(SIM_DMR_DIRECT, called), simDmr_Radio(SIM_DMR_DIRECT, other)});
    };
    for (const char* request : {"", "d98200909", "d912009"}) {
        for (const bool asksFirst : {false, true}) test(request, asksFirst);
    }
}

// A refused user would press PTT again, and talk to his whole group.
TEST(DmrCalls, WhoeverCallsOneRadioAmidTheDataOfOthersReachesIt) {
    for (const uint32_t talksAtMs : {3200, 3300, 3400, 3500, 3600}) {
        SCOPED_TRACE(talksAtMs);
        const auto calls = [talksAtMs] {
            SimController().ask("d72002");
            simDmr_Talk(talksAtMs, 8000);
        };
        const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(7000)); };
        const auto writes = [] {
            sim_RunUntil(3000);
            simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
            EXPECT_FALSE(simDmr_HearsAt(7000));
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, askFirst),
                   simDmr_Radio(SIM_DMR_DIRECT, called), simDmr_Radio(SIM_DMR_DIRECT, writes)});
    }
}

// He hears no talk permit, and tries again.
TEST(DmrCalls, WhoeverLetsGoBeforeHisPartnerIsReachedStillCallsHimAlone) {
    const auto calls = [] {
        sim_RunUntil(3000);
        SimController().ask("d72002");
        simDmr_Talk(5500, 5520);
        simDmr_Talk(7500, 10'000);
    };
    const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(9000)); };
    const auto other = [] { EXPECT_FALSE(simDmr_HearsAt(9000)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, askFirst), simDmr_Radio(SIM_DMR_DIRECT, called),
               simDmr_Radio(SIM_DMR_DIRECT, other)});
}

// The others take longer than his choice would last.
TEST(DmrCalls, WhoeverIsRefusedAmidTheCallOfOthersStillCallsHisPartnerAlone) {
    for (const bool asksFirst : {false, true}) {
        SCOPED_TRACE(asksFirst);
        const auto refuses = [asksFirst](Personality& pages) {
            pages.set(channel_busyLockout, SIM_DMR_DIRECT, 0,
                      asksFirst ? CHANNEL_BUSY_LOCKOUT_NEVER : CHANNEL_BUSY_LOCKOUT_DIGITAL);
            pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, asksFirst);
        };
        const auto calls = [] {
            SimController port;
            sim_RunUntil(3500);
            port.ask("d72002");
            simDmr_Talk(4000, 4300);
            EXPECT_EQ(simPanel_Text(), "Channel busy / Clear");
            simDmr_Talk(17'800, 20'000);
        };
        const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(19'000)); };
        const auto other = [] {
            SimController().ask("d72009");
            simDmr_Talk(2800, 14'000);
            EXPECT_FALSE(simDmr_HearsAt(19'000));
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, refuses),
                   simDmr_Radio(SIM_DMR_DIRECT, called), simDmr_Radio(SIM_DMR_DIRECT, other)});
    }
}

// They begin while his request waits for the channel.
TEST(DmrCalls, WhoeverAsksForAUnitAsOthersBeginStillCallsItAlone) {
    const auto asksFirst = [](Personality& pages) {
        pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, 1);
    };
    const auto calls = [] {
        sim_RunUntil(3000);
        SimController().ask("d72002");
        simDmr_Talk(4150, 5200);
        EXPECT_EQ(simPanel_Text(), "Channel busy / Clear");
        simDmr_Talk(9500, 12'000);
    };
    const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(11'000)); };
    const auto other = [] {
        sim_RunUntil(3000);
        SimController().ask("d72004");
        simDmr_Talk(4000, 6500);
        EXPECT_FALSE(simDmr_HearsAt(11'000));
    };
    const auto partner = [] { EXPECT_TRUE(simDmr_HearsAt(5500)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, asksFirst),
               simDmr_Radio(SIM_DMR_DIRECT, called, asksFirst),
               simDmr_Radio(SIM_DMR_DIRECT, other, asksFirst),
               simDmr_Radio(SIM_DMR_DIRECT, partner, asksFirst)});
}

// The time in which he could have begun ran on, and ended his call: a scan moved on.
TEST(DmrCalls, AShortWordBehindTheCallOfOthersIsAwaitedAnAnswerAsLongAsAnyOther) {
    const SimSite repeater("repeater");
    const auto calls = [] {
        sim_RunUntil(4000);
        SimController().ask("d72002");
        simDmr_Talk(6000, 7500);
        for (uint32_t ms = 8000; ms <= 10'000; ms += 100) {
            sim_RunUntil(ms);
            EXPECT_EQ(simPanel_Text(), "In call / Base / End") << ms;
        }
    };
    const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(7300)); };
    const auto others = [] {
        SimController().ask("d72009");
        simDmr_Talk(2500, 5000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, calls, askFirst),
               simDmr_Radio(SIM_DMR_REPEATER, called), simDmr_Radio(SIM_DMR_REPEATER, others)});
}

TEST(DmrCalls, AChosenUnitIsGivenUpThoughOthersHaveTalkedMeanwhile) {
    const SimSite repeater("repeater");
    const auto chooses = [] {
        sim_RunUntil(3000);
        SimController().ask("d72002");
        sim_RunUntil(8000);
        EXPECT_EQ(simPanel_Text(), "Calling / Base / End");
        sim_RunUntil(15'000);
        EXPECT_EQ(simPanel_Text(), "DMR repeater / Digital / Zones  Menu");
    };
    const auto others = [] {
        sim_RunUntil(3000);
        SimController().ask("d72009");
        simDmr_Talk(4500, 7000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, chooses), simDmr_Radio(SIM_DMR_REPEATER, others)});
}

// PTT waits for the end of those, so they don't keep him from it.
TEST(DmrCalls, AChosenUnitIsGivenUpThoughOthersAreCheckedAllTheTime) {
    const auto locksOut = [](Personality& pages) {
        pages.set(channel_busyLockout, SIM_DMR_DIRECT, 0, CHANNEL_BUSY_LOCKOUT_DIGITAL);
    };
    const auto chooses = [] {
        sim_RunUntil(3000);
        SimController().ask("d72002");
        sim_RunUntil(10'000);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
    };
    const auto checks = [] {
        SimController port;
        for (uint32_t ms = 2500; ms < 10'000; ms += 2500) {
            sim_RunUntil(ms);
            port.ask("d922003");
        }
        sim_RunUntil(10'000);
    };
    const auto checked = [] { sim_RunUntil(10'000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses, locksOut),
               simDmr_Radio(SIM_DMR_DIRECT, checks), simDmr_Radio(SIM_DMR_DIRECT, checked)});
}

TEST(DmrCalls, AnAlertOrCheckBesideAnotherOneIsAnswered) {
    for (const char* request : {"d912002", "d922002"}) {
        for (const uint32_t asksAtMs : {3150, 3250, 3350}) {
            SCOPED_TRACE(testing::Message() << request << " " << asksAtMs);
            const auto asks = [=] {
                SimController port;
                sim_RunUntil(asksAtMs);
                port.ask(request);
                sim_RunUntil(9000);
                EXPECT_EQ(simDmr_Count(port.heard(), ANSWERED), 1u);
            };
            const auto answers = [] { sim_RunUntil(9000); };
            const auto asksAnother = [] {
                sim_RunUntil(3000);
                SimController().ask("d922009");
                sim_RunUntil(9000);
            };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks), simDmr_Radio(SIM_DMR_DIRECT, answers),
                       simDmr_Radio(SIM_DMR_DIRECT, asksAnother)});
        }
    }
}

TEST(DmrCalls, SpeechWakesARepeaterThatSleepsWhileAnOwnTextAwaitsItsAnswer) {
    const SimSite repeater("repeater");
    // The text is to be repeated at about 4200, which waits for the end of the speech.
    for (const uint32_t talksAtMs : {3900, 4100, 6000}) {
        SCOPED_TRACE(talksAtMs);
        const auto sends = [&repeater, talksAtMs] {
            repeater.type("idle 500");
            sim_RunUntil(2500);
            simDmr_SendText(SIM_DMR_REPEATER, 2009, "Anybody?");
            simDmr_Talk(talksAtMs, talksAtMs + 2000);
        };
        const auto hears = [talksAtMs] { EXPECT_TRUE(simDmr_HearsAt(talksAtMs + 700)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, sends), simDmr_Radio(SIM_DMR_REPEATER, hears)});
    }
}

TEST(DmrCalls, WhoTalksOrWritesToAllAsARepeaterFallsAsleepReachesThem) {
    const SimSite repeater("repeater");
    for (uint32_t ms = 13'120; ms <= 13'320; ms += 40) {
        const auto listens = [&] {
            simDmr_Talk(4000, 5000);
            EXPECT_TRUE(simDmr_HearsAt(ms + 800)) << ms;
        };
        const auto talks = [&] { simDmr_Talk(ms, ms + 1000); };
        const auto reads = [&] {
            simDmr_Talk(4000, 5000);
            sim_RunUntil(ms + 2000);
            EXPECT_NE(simPanel_Text().find("Hello"), std::string::npos) << ms;
        };
        const auto writes = [&] {
            sim_RunUntil(ms);
            SimApplication().sendText("dmr-group:101", "Hello");
            sim_RunFor(2000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, listens), simDmr_Radio(SIM_DMR_REPEATER, talks)});
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, reads), simDmr_Radio(SIM_DMR_REPEATER, writes)});
    }
}

// Others have no idle bursts, which say that they may.
TEST(DmrCalls, WhoTalksAsARepeaterFallsAsleepRightBehindTheHangTimeIsHeard) {
    for (uint32_t ms = 8160; ms <= 8400; ms += 40) {
        const SimSite repeater("repeater");
        repeater.type("idle 0");
        const auto listens = [ms] {
            simDmr_Talk(4000, 5000);
            EXPECT_TRUE(simDmr_HearsAt(ms + 800)) << ms;
        };
        const auto talks = [ms] { simDmr_Talk(ms, ms + 1000); };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, listens), simDmr_Radio(SIM_DMR_REPEATER, talks)});
    }
}

// Who talks doesn't notice that it does.
TEST(DmrCalls, WhoeverTalksAgainWhereARepeaterHasFallenAsleepAmidHisSpeechIsHeard) {
    for (const uint32_t pauseMs : {40, 200, 400}) {
        const SimSite repeater("repeater");
        const auto listens = [=] {
            simDmr_Talk(2500, 3500);
            EXPECT_TRUE(simDmr_HearsAt(15'000 + pauseMs)) << pauseMs;
        };
        const auto coversHim = [] { simDmr_Talk(3600, 14'000); };
        const auto talks = [=] {
            coversHim();
            simDmr_Talk(14'000 + pauseMs, 15'500);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, listens), simDmr_Radio(SIM_DMR_REPEATER, talks),
                   simDmr_Radio(SIM_DMR_REPEATER, coversHim)});
    }
}

TEST(DmrCalls, WhoCallsForHelpAmidTheSpeechOfOthersTalksAtOnce) {
    const auto talks = [] { simDmr_Talk(2500, 9000); };
    for (const bool isAnswered : {false, true}) {  // does the others' call wait for his answer?
        const auto change = [=](Personality& pages) {
            pages.set(callSettings_answered, 0, 0, isAnswered);
        };
        for (const uint32_t lateMs : {100, 1500}) {
            SCOPED_TRACE(testing::Message() << isAnswered << " " << lateMs);
            const auto needsHelp = [lateMs] {
                sim_RunUntil(4000);
                SimController().ask("f20", 50);
                simDmr_Talk(4000 + lateMs, 6500 + lateMs);
            };
            const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, needsHelp, change),
                                               simDmr_Radio(SIM_DMR_DIRECT, talks)});
            EXPECT_GE(simDmr_Count(air, "burst 16 in slot 1 0000800000650007D1"), 4u) << air;
        }
    }
}

// Whatever becomes of the text, its channel stays as it is.
TEST(DmrCalls, SpeechThatBeginsAmidAnOwnTextIsHeardToItsEndAsOneCall) {
    for (uint32_t talksAtMs = 2600; talksAtMs < 8000; talksAtMs += 600) {
        SCOPED_TRACE(talksAtMs);
        const auto talks = [&] { simDmr_Talk(talksAtMs, talksAtMs + 6000); };
        const auto sends = [&] {
            SimController port;
            simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
            for (uint32_t ms = talksAtMs + 1000; ms < talksAtMs + 6000; ms += 100)
                EXPECT_TRUE(simDmr_HearsAt(ms)) << ms;
            EXPECT_EQ(simDmr_Count(port.heard(), "r5"), 1u);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends), simDmr_Radio(SIM_DMR_DIRECT, talks)});
    }
}

// Nobody was there at first. Each over would come as a call, too.
TEST(DmrCalls, WhoCallsAgainRingsAgain) {
    const auto waitsForAnswer = [](Personality& pages) {
        pages.set(callSettings_answered, 0, 0, 1);
    };
    const auto calls = [] {
        for (uint32_t ms : {2500, 5000, 12'000}) simDmr_Talk(ms, ms + 1500);
        sim_RunUntil(14'000);
    };
    const auto isAway = [] {
        Shown shown;
        EXPECT_EQ(shown.until(11'000), "call 2002>101 Group 101; 5.0; 6.34; ");
        EXPECT_EQ(shown.until(13'000), "1.5; call 2002>101 Group 101; 5.0; ");
        EXPECT_EQ(simPanel_Text(), "Base / Group 101 / End  Answer");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, isAway, waitsForAnswer),
               simDmr_Radio(SIM_DMR_DIRECT, calls)});
}

TEST(DmrCalls, WhatWaitsForTheEndOfACallGoesOutThoughTheUserHasLeftThat) {
    const auto talks = [] {
        SimController port;
        simDmr_Talk(2000, 7000);
        sim_RunUntil(18'000);
        EXPECT_NE(port.heard().find("sHello"), std::string::npos);
        EXPECT_EQ(SimApplication().latestStatus().find("received 5 dmr-unit:2001"), 0u);
    };
    const auto leaves = [] {
        SimController port;
        sim_RunUntil(4000);
        SimApplication().sendStatus("dmr-unit:2002", 5);
        port.send("s0500002002Hello");
        sim_RunFor(1000);
        EXPECT_TRUE(simPanel_Text().ends_with("End")) << simPanel_Text();
        simPanel_Press("left");
        sim_RunUntil(18'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, leaves), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// Each asks the other one first.
TEST(DmrCalls, TwoRadiosThatCallEachOtherTalk) {
    const auto calls = [](const char* other) {
        return [other] {
            SimController().ask(other);
            simDmr_Talk(3000, 8000);
        };
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls("d72002"), askFirst),
                                       simDmr_Radio(SIM_DMR_DIRECT, calls("d72001"), askFirst)});
    EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 03"), 2u) << air;
}

// A repeater repeats the end of the call meanwhile.
TEST(DmrCalls, WhoeverEndsHisCallToAUnitTalksToHisGroupAgain) {
    const SimSite repeater("repeater");
    constexpr struct {
        const char* name;
        bool isAnswered, talksByPort;
    } rows[] = {{"unanswered", false, false},
                {"answered", true, false},
                {"unanswered, by a controller", false, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const auto calls = [row] {
            SimController controller;
            controller.ask("d72002");
            if (row.talksByPort) {
                sim_RunUntil(3000);
                controller.ask("f91", 1000);
                controller.ask("f90");
            } else {
                simDmr_Talk(3000, 4000);
            }
            sim_RunUntil(6200);
            simPanel_Press("left");
            sim_RunUntil(7000);
            EXPECT_EQ(simPanel_Text(), "DMR repeater / Digital / Zones  Menu");
            simDmr_Talk(7000, 9000);
        };
        const auto called = [row] {
            if (row.isAnswered) simDmr_Talk(4500, 5500);
            EXPECT_TRUE(simDmr_HearsAt(8500));
        };
        const auto colleague = [] { EXPECT_TRUE(simDmr_HearsAt(8500)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, calls), simDmr_Radio(SIM_DMR_REPEATER, called),
                   simDmr_Radio(SIM_DMR_REPEATER, colleague)});
    }
}

TEST(DmrCalls, AControllerThatChoosesAChannelAndTalksAtOnceTalksThere) {
    const auto dispatcher = [] {
        SimController port;
        sim_RunUntil(5500);
        port.send("g010001");
        port.send("f91");
        sim_RunUntil(8000);
        port.send("f90");
        EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
    };
    const auto colleague = [] {  // whom he has just heard
        simDmr_Talk(3000, 4500);
        EXPECT_FALSE(simDmr_HearsAt(7000));
    };
    for (uint64_t seed = 1; seed <= 3; seed++) {  // tasks take turns otherwise each time
        SCOPED_TRACE(seed);
        sim_Fleet(
            {simDmr_Radio(SIM_DMR_DIRECT, dispatcher), simDmr_Radio(SIM_DMR_DIRECT, colleague)},
            seed);
    }
}

TEST(DmrCalls, AUnitThatIsChosenAmidOnesSpeechIsCalledBehindIt) {
    for (const bool goesOn : {false, true}) {  // in the call that he has just begun
        SCOPED_TRACE(goesOn);
        const auto calls = [=] {
            if (goesOn) simDmr_Talk(2500, 3500);
            sim_RunUntil(4500);
            buttons_Talk(true);
            sim_RunUntil(5000);
            SimController().ask("d72002");
            sim_RunUntil(6000);
            buttons_Talk(false);
            simDmr_Talk(7500, 9500);
        };
        const auto called = [] { EXPECT_TRUE(simDmr_HearsAt(9000)); };
        const auto colleague = [] { EXPECT_FALSE(simDmr_HearsAt(9000)); };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, called),
                   simDmr_Radio(SIM_DMR_DIRECT, colleague)});
    }
}

TEST(DmrCalls, WhoLeavesACallAmidItsAnswerHearsItToTheEndAndMayCallAnotherUnit) {
    for (const bool callsAnother : {false, true}) {
        SCOPED_TRACE(callsAnother);
        const auto calls = [=] {
            SimController port;
            port.ask("d72001");
            simDmr_Talk(3500, 3800);
            EXPECT_TRUE(simDmr_HearsAt(6400));
            if (callsAnother) {
                port.ask("d72003");
                return simDmr_Talk(7000, 10'000);
            }
            simPanel_Press("left");
            EXPECT_TRUE(simDmr_HearsAt(7500));
            EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
        };
        const auto answers = [] {
            simDmr_Talk(5800, 8500);
            EXPECT_FALSE(simDmr_HearsAt(9800));
        };
        const auto other = [=] { EXPECT_EQ(simDmr_HearsAt(9800), callsAnother); };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, answers), simDmr_Radio(SIM_DMR_DIRECT, calls),
                   simDmr_Radio(SIM_DMR_DIRECT, other)});
    }
}
