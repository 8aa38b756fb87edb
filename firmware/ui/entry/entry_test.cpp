// Numbers and texts that the user types, in a whole radio.
#include "cp/signalling/selcall.h"
#include "settings/dialling.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "settings/systems.h"
#include "settings/zones.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simRings.h"
#include "sim/testing/trunkedRadios.h"
#include "ui/popups/popup.h"
#include "ui/screens/screen.h"

namespace {

constexpr auto SELECTIVE = SimDmrChannel{5};
const std::string DMR_HOME = "DMR direct / Digital / Zones  Menu";

bool has(const std::string& text, const char* part) { return text.find(part) != std::string::npos; }

// A colleague begins to talk at 10,150 ms.
void writeAmidSpeech() {
    user_Chooses("Texts/New text");
    user_Presses("4 right");
    user_Chooses("Send");
    sim_RunUntil(10'000);
    user_Presses("right");
    EXPECT_TRUE(simPanel_WaitFor("Group 101")) << "speech covers it";
}

// The first text of the settings as it stands, and the second one with a letter more.
void sendStoredTexts(void (*open)(), const char* toReceiver) {
    sim_RunUntil(8000);
    for (const char* keys : {"right", "down right down 4 right"}) {
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, open);
        user_Waits(USER_FRAME_MS);
        user_Presses(keys);
        user_Presses(std::string("right ") + toReceiver);
        EXPECT_TRUE(simPanel_WaitFor("Menu", 10'000)) << simPanel_Text();
    }
}

}  // namespace

TEST(DigitEntry, ANumberLosesNoDigitBeneathWhatTheDisplayTells) {
    user_WithRadio([] {
        const auto tell = [] {
            osMsg_Call<popup_ShowText>(TASK_ID_UIMMI_ENGINE, TEXT_BATTERY_LOW);
            EXPECT_EQ(user_Waits(USER_FRAME_MS), "Battery low / Clear");
        };
        tell();
        EXPECT_EQ(user_Presses("1"), "Channel number / 1 / Clear  Select");
        tell();
        EXPECT_EQ(user_Presses("2"), "Battery low / Clear");
        EXPECT_EQ(user_Waits(3000), "Channel number / 12 / Clear  Select");
    });
}

TEST(DigitEntry, ANumberChoosesItsChannel) {
    user_WithRadio([] {
        EXPECT_EQ(user_Presses("3 9 # 9 9 9"), "Channel number / 3999 / Clear  Select");
        EXPECT_EQ(user_Presses("left left left"), "Channel number / 3 / Clear  Select");
        EXPECT_EQ(user_Presses("right"), "CTCSS / Local / Zones  Menu");
        EXPECT_EQ(user_Presses("4 4 right"), "No such channel / Clear");
        EXPECT_EQ(user_Waits(3000), "Channel number / 44 / Clear  Select");
        for (const char* keys : {"left right", "4 right"}) {
            EXPECT_EQ(user_Presses(keys), "DCS / Local / Zones  Menu") << keys;
        }
        user_Presses("1");  // and forgotten
        EXPECT_EQ(user_Waits(60'000), "DCS / Local / Zones  Menu");
        user_Chooses("Zones/Region");
        EXPECT_EQ(user_Presses("1 1 right"), "Voting / Voting / Zones  Menu");
    });
}

TEST(DigitEntry, ADialledSelectiveCallReachesItsRadio) {
    const auto caller = [] {
        user_Chooses("Calls/Selective call");
        EXPECT_TRUE(has(user_Presses("1 2 right"), "12XXX")) << simPanel_Text();
        user_Presses("3 4 6 right");
        EXPECT_EQ(user_Waits(3000), "In call / 12346 / End");
        simPanel_Save("entry-selective");
    };
    const auto called = [] { EXPECT_TRUE(simPanel_WaitFor("12345", 20'000)) << simPanel_Text(); };
    sim_Fleet({simDmr_Radio(SELECTIVE, caller), simDmr_Radio(SELECTIVE, called)});
}

TEST(DigitEntry, ASelectiveCallIsDialledInTheOrderInWhichItGoesOut) {
    const auto callerFirst = [](Personality& pages) {
        constexpr uint16_t CALLS = 1, WORKSHOP = 1, NUMBER_OF_WORKSHOP = 1;
        pages.set(selectiveCall_textFormat, CALLS, 0, WORKSHOP);
        pages.set(toneString_codes, NUMBER_OF_WORKSHOP, "XXXXX");
        for (uint32_t place = 0; place < 5; place++) {
            pages.set(selectiveCall_sendFormat, CALLS, place, SELCALL_ENTRY_CALLER);
            pages.set(selectiveCall_sendFormat, CALLS, 6 + place, SELCALL_ENTRY_CALLED);
        }
    };
    const auto caller = [] {
        user_Chooses("Calls/Selective call");
        EXPECT_TRUE(has(user_Presses("1 2 right"), "12XXX")) << simPanel_Text();
        user_Presses("3 4 6 right");
        EXPECT_TRUE(has(panel_Do("air").text, "441.")) << simPanel_Text();
    };
    sim_Fleet({simDmr_Radio(SELECTIVE, caller, callerFirst)});
}

TEST(DigitEntry, ADialledCallTakesItsStatusAlong) {
    const auto withStatus = [](Personality& pages) {
        constexpr uint16_t CALLS = 1, WORKSHOP = 1, NUMBER_OF_WORKSHOP = 1, ANY_STATUS = 3;
        pages.set(selectiveCall_textFormat, CALLS, 0, WORKSHOP);
        pages.set(callDefinition_status, WORKSHOP, 0, ANY_STATUS);
        pages.set(toneString_codes, NUMBER_OF_WORKSHOP, "XXXXX");
        pages.set(toneString_codes, ANY_STATUS, "Q");
    };
    const auto caller = [] {
        user_Chooses("Calls/Selective call");
        user_Presses("1 2 3 4 6 1 right");  // typed
        sim_RunUntil(30'000);
        user_Chooses("Calls/Selective call");
        user_Presses("1 2 3 4 6 up down down right");  // and chosen from the list
        sim_RunFor(5000);
    };
    const auto called = [] {
        EXPECT_TRUE(simPanel_WaitFor("On site", 20'000)) << simPanel_Text();
        user_Presses("left");
        EXPECT_TRUE(simPanel_WaitFor("Busy", 30'000)) << simPanel_Text();
        user_Presses("left");
        user_Presses("f4 right");
        user_Chooses("Call back");
        EXPECT_TRUE(has(panel_Do("air").text, "441.")) << simPanel_Text();
    };
    sim_Fleet(
        {simDmr_Radio(SELECTIVE, caller, withStatus), simDmr_Radio(SELECTIVE, called, withStatus)});
}

TEST(DigitEntry, TonesGoOutOnlyWhereTheChannelHasThem) {
    user_WithRadio([] {
        user_Chooses("Calls/Send tones");
        EXPECT_TRUE(has(user_Presses("1 2 #"), "12#")) << simPanel_Text();
        user_Presses("right");
        EXPECT_TRUE(has(panel_Do("air").text, "440.")) << simPanel_Text();
        user_Waits(5000);
        EXPECT_TRUE(has(panel_Do("air").text, "nobody sends"));
    });
    user_WithRadio([] {
        user_Presses("5 right");
        user_Waits(1000);
        EXPECT_EQ(user_Chooses("Calls"), "Calls / [Selective call] / Back  Select");
    });
}

TEST(TextEntry, KeysWriteAndMend) {
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [] {
        EXPECT_EQ(user_Chooses("Texts/New text"), "Text  Abc / Back  Options");
        EXPECT_EQ(user_Presses("4 4 3 3 5 5 5"), "abc  3/160 / Hel / Clear  Options");
        user_Waits(1500);  // the same key begins another letter
        EXPECT_EQ(user_Presses("5 5 5 6 6 6 0 2"), "abc  7/160 / Hello a / Clear  Options");
        user_Waits(1500);
        EXPECT_EQ(user_Presses("left left #"), "Abc  5/160 / Hello / Clear  Options");
        for (int i = 0; i < 80; i++) simPanel_Press("2 3");
        EXPECT_TRUE(has(user_Waits(0), "160/160")) << simPanel_Text();
        simPanel_Save("entry-text");
    })});
}

TEST(TextEntry, ATextThatWasSavedCanGoToAContactAndStaysUntilItArrives) {
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [] {
        user_Chooses("Texts/New text");
        user_Presses("4 right");
        EXPECT_EQ(user_Chooses("Save"), DMR_HOME);
        user_Chooses("Contacts");
        user_Presses("right");
        EXPECT_EQ(user_Chooses("Write text"), "Text / Last text / [New text] / Back  Select");
        EXPECT_EQ(user_Chooses("Last text"), "abc  1/160 / G / Clear  Options");
        user_Presses("right right");
        EXPECT_EQ(user_Waits(500), "Sending / Base / Team");
        EXPECT_TRUE(simPanel_WaitFor("Could not send", 20'000)) << simPanel_Text();
        EXPECT_EQ(user_Presses("left"), DMR_HOME);
        EXPECT_EQ(user_Chooses("Texts/Last text"), "abc  1/160 / G / Clear  Options");
    })});
}

TEST(TextEntry, ATextReachesItsUnitAndOneThatDoesNotCanBeSentAgain) {
    const auto writer = [] {
        user_Chooses("Texts/New text");
        user_Presses("4 right");
        user_Chooses("Save");
        user_Chooses("Texts/New text");
        user_Presses("4 4 3 3 9 9 9 right");
        EXPECT_EQ(user_Chooses("Send"), "Send to / [Unit 2002] / Unit 2003 / Back  Send");
        EXPECT_EQ(user_Chooses("Unit 2002"), "Sending / Base");
        ASSERT_TRUE(simPanel_WaitFor("Could not send", 20'000)) << simPanel_Text();
        EXPECT_EQ(user_Waits(1000), "Could not send / Base / Cancel  Retry");
        sim_RunUntil(20'000);
        EXPECT_EQ(user_Presses("right"), "Sending / Base");
        EXPECT_TRUE(simPanel_WaitFor("Delivered")) << simPanel_Text();
        user_Waits(0);
        EXPECT_EQ(user_Waits(3000), DMR_HOME);
        simPanel_Save("entry-send");
        EXPECT_EQ(user_Chooses("Texts/Last text"), "abc  1/160 / G / Clear  Options") << "saved";
    };
    const auto reader = [] {
        user_Presses("down");  // on another channel, at first
        sim_RunUntil(17'000);
        user_Presses("up");
        EXPECT_TRUE(simPanel_WaitFor("Hey", 10'000)) << simPanel_Text();
        sim_RunFor(3000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writer), simDmr_Radio(SIM_DMR_DIRECT, reader)});
}

TEST(TextEntry, ATextOfTheSettingsGoesAsItStandsOrChanged) {
    const auto reads = [] {
        EXPECT_TRUE(simPanel_WaitFor("At lunch", 20'000)) << simPanel_Text();
        EXPECT_TRUE(simPanel_WaitFor("Lateg", 20'000)) << simPanel_Text();
        sim_RunFor(3000);
    };
    const auto addTexts = [](Personality& pages) {
        return sim_AddRing(pages, LIST_ITEM_KIND_TEXT, {"Lunch", "Late"});
    };

    const auto writes = [] {
        sendStoredTexts([] { screen_OpenNow(nullptr, SCREEN_STORED_TEXTS); }, "right");
    };
    const auto onChannel = [=](Personality& pages) {
        pages.set(profile_remoteList, SIM_DMR_PROFILE, 0, 1);
        pages.set(remoteRoot_head, 0, 0,
                  sim_AddRing(pages, LIST_ITEM_KIND_TEXT, {""}, addTexts(pages)));
        pages.set(remoteFunction_text, 0, "At lunch");
        pages.set(remoteFunction_text, 1, "Late");
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, writes, onChannel), simDmr_Radio(SIM_DMR_DIRECT, reads)});

    const auto writesToGroup = [](TrunkedRadio&) {
        sendStoredTexts([] { screen_OpenNow(nullptr, SCREEN_TRUNK_STORED_TEXTS); }, "right right");
    };
    for (const auto& [name, system] : {std::pair{"mpt", SIM_MPT}, {"dmr", SIM_DMR}}) {
        const SimSite site(name);
        const auto atSite = [&](Personality& pages) {
            pages.set(system_detailRing, system, 0, addTexts(pages));
            pages.set(listText_text, 0, "At lunch");
            pages.set(listText_text, 1, "Late");
        };
        sim_TrunkedFleet(system, {writesToGroup, [=](TrunkedRadio&) { reads(); }}, atSite);
    }
}

TEST(TextEntry, ATextCanGoToEverybodyWhereTheProfileSaysSo) {
    constexpr uint32_t TO_CHOSEN_OR_ALL = 4;
    const auto writer = [] {
        user_Chooses("Texts/New text");
        user_Presses("4 4 3 3 9 9 9 right");
        EXPECT_NE(user_Chooses("Send").find("[Unit 2002]"), std::string::npos)
            << "whoever chooses quickly writes to all: " << simPanel_Text();
        EXPECT_EQ(user_Presses("up"), "Send to / [Everybody] / Unit 2002 / Unit 2003 / Back  Send");
        user_Presses("right");
        EXPECT_EQ(user_Waits(5000), DMR_HOME);
    };
    const auto reader = [] { EXPECT_TRUE(simPanel_WaitFor("Hey", 20'000)) << simPanel_Text(); };
    const auto toAll = [](Personality& pages) {
        pages.set(profile_textMode, SIM_DMR_PROFILE, 0, TO_CHOSEN_OR_ALL);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writer, toAll), simDmr_Radio(SIM_DMR_DIRECT, reader),
               simDmr_Radio(SIM_DMR_DIRECT, reader)});
}

TEST(TextEntry, WhoWritesAgainBeforeHisTextHasArrivedLosesNeither) {
    const auto writer = [] {
        writeAmidSpeech();
        user_Presses("left");
        user_Chooses("Texts/New text");
        user_Presses("5 right");
        user_Chooses("Send");
        EXPECT_EQ(user_Presses("down right"), "Too busy to send / Clear");
        user_Presses("left left left");
        EXPECT_TRUE(simPanel_WaitFor("Delivered", 20'000)) << "the former one: " << simPanel_Text();
        EXPECT_EQ(user_Waits(4000), "abc  1/160 / J / Clear  Options");
        user_Presses("right");
        user_Chooses("Send");
        user_Presses("down right");
        EXPECT_TRUE(simPanel_WaitFor("Delivered")) << simPanel_Text();
        EXPECT_EQ(user_Waits(4000), DMR_HOME);
    };
    const auto reads = [](const char* text) {
        EXPECT_TRUE(simPanel_WaitFor(text, 40'000)) << simPanel_Text();
        sim_RunFor(3000);
    };
    const auto reader = [&] { reads("2001 / G"); };
    const auto talker = [&] {
        simDmr_Talk(10'150, 17'000);
        reads("2001 / J");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writer), simDmr_Radio(SIM_DMR_DIRECT, reader),
               simDmr_Radio(SIM_DMR_DIRECT, talker)});
}

TEST(TextEntry, WhoCallsForHelpBeforeHisTextHasArrivedIsToldOfItAfterwards) {
    const auto holds = [](const char* words) {
        panel_Do("key emergency down");
        EXPECT_TRUE(simPanel_WaitFor(words)) << simPanel_Text();
        panel_Do("key emergency up");
    };
    const auto writer = [&] {
        writeAmidSpeech();
        holds("Emergency");
        sim_RunFor(5000);
        holds("Could not send");
        sim_RunFor(4000);
    };
    const auto talker = [] {
        simDmr_Talk(10'150, 12'000);
        sim_RunFor(15'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writer), simDmr_Radio(SIM_DMR_DIRECT, talker)});
}
