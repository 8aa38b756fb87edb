// What the display says while other things happen, worked by the keys of a whole radio.
#include <algorithm>
#include <cstring>
#include <sstream>

#include "hal/board/rtc.h"
#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/clockMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/records/inbox.h"
#include "settings/calls.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/screens.h"
#include "settings/zones.h"
#include "sim/board/gnssChip.h"
#include "sim/board/switchOnDate.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simController.h"
#include "sim/testing/trunkedRadios.h"
#include "ui/engine/uiTexts.h"

namespace {

std::string russian(size_t letters) {
    std::string text;
    for (size_t i = 0; i < letters; i++) text += "\u0416";
    return text;
}

void receiveText(const char* text) {
    InboxItem item{.itemKind = CALL_LOG_TEXT, .stores = true};
    item.sender.name.set("Unit 7");
    item.sender.number = 7;
    strcpy(item.text, text);
    item.textLength = static_cast<uint16_t>(strlen(text));
    recQueue_Add(item);
}

void receiveCallForHelp() {
    InboxItem item{.itemKind = CALL_LOG_CALL, .stores = true, .flags = CALL_LOG_URGENT};
    item.sender.name.set("Unit 7");
    item.sender.number = 7;
    recQueue_Add(item);
}

// The rows of the menu, once round.
std::string rowsOfMenu() {
    std::string rows;
    for (int i = 0; i < 12; i++) rows += user_Presses("down");
    return rows;
}

}  // namespace

TEST(Screens, NamesThatDifferOnlyAtTheirEndAreToldApartInAList) {
    Personality pages = pages_Default();
    const auto& entries = pages.records[table_channelEntry];
    pages.set(listItem_name, entries[1].fields[3][0], "Fire brigade Harbour 1");
    pages.set(listItem_name, entries[2].fields[3][0], "Fire brigade Harbour 2");
    user_WithRadio(
        [] {
            user_Waits(2000);
            EXPECT_EQ(user_Chooses("Channels"),
                      "Channels / [Fire brig..arbour 1] / Fire brig..Harbour 2 / CTCSS / DCS / "
                      "Back  Select");
        },
        pages);
}

TEST(Screens, ATextThatLeavesNoRoomForItsLabelIsShown) {
    Personality pages = pages_Default();
    pages.set(uiText_text, TEXT_LINK_UP, "Kein Satellit in Sichtweite");
    user_WithRadio(
        [] {
            user_Waits(2000);
            EXPECT_TRUE(user_Chooses("Radio info/Satellites").ends_with("/ Back"));
        },
        pages);
}

TEST(Screens, AButtonForTheChannelShowsWhereItLeadsInPlaceOfAnUnreadText) {
    user_WithRadio([] {
        user_Waits(2000);
        osMsg_Call<receiveText>(TASK_ID_PERS, "Hello");
        EXPECT_EQ(user_Waits(1000), "Unit 7 / Hello / Clear  Call log");
        EXPECT_EQ(user_Does("line 34 1"), "Repeater / Local / Zones  Menu");
    });
}

// Nobody may have looked yet, as a location zone or a computer chose the channel.
TEST(Screens, AMissedCallForHelpComesBackAMinuteAfterTheChannelHasChanged) {
    constexpr struct {
        const char *keepsPopups, *toNextChannel;
    } cases[] = {{"0", "line 34 1"}, {"1", "key down"}};
    for (const auto& [keepsPopups, toNextChannel] : cases) {
        Personality pages = pages_Default();
        pages.set(conventionalHome_keepsPopups, 0, keepsPopups);
        user_WithRadio(
            [=] {
                user_Waits(2000);
                osMsg_Call<receiveCallForHelp>(TASK_ID_PERS);
                const std::string shown = "Emergency call / Unit 7 / Clear  Call log";
                EXPECT_EQ(user_Waits(200'000), shown);
                EXPECT_EQ(user_Does(toNextChannel), "Repeater / Local / Zones  Menu");
                EXPECT_EQ(user_Waits(61'000), shown);
            },
            pages);
    }
}

TEST(Screens, ATextThatTheDisplayKeepsOutlastsAGroupsCallAndItsChannel) {
    const auto calls = [] {
        SimController port;
        sim_RunUntil(3000);
        port.send("d80101");
        simDmr_Talk(4000, 6000);
    };
    const auto drives = [] {
        sim_RunUntil(2000);
        osMsg_Call<receiveText>(TASK_ID_PERS, "Hello");
        sim_RunUntil(10'000);
        EXPECT_TRUE(simPanel_Text().starts_with("Called by / ")) << simPanel_Text();
        EXPECT_EQ(user_Does("line 34 1"), "Unit 7 / Hello / Clear  Call log");
    };
    const auto keepsNews = [](Personality& pages) {
        pages.set(callSettings_answer, 0, 0, CALL_SETTINGS_ANSWER_BEEPS_UNTIL_ANSWERED);
        pages.set(conventionalHome_keepsPopups, 0, "1");
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, drives, keepsNews)});
}

TEST(Screens, WhoHasCalledStaysThereAlsoBehindACallForHelpThatWasCleared) {
    const auto calls = [] {
        SimController port;
        sim_RunUntil(8000);
        port.send("d80101");
        simDmr_Talk(9000, 11'000);
    };
    const auto looks = [] {
        osMsg_Call<receiveCallForHelp>(TASK_ID_PERS);
        EXPECT_EQ(user_Waits(3000), "Emergency call / Unit 7 / Clear  Call log");
        user_Presses("left");
        sim_RunUntil(200'000);
        EXPECT_TRUE(simPanel_Text().starts_with("Called by / ")) << simPanel_Text();
    };
    const auto keepsNews = [](Personality& pages) {
        pages.set(callSettings_answer, 0, 0, CALL_SETTINGS_ANSWER_BEEPS_UNTIL_ANSWERED);
        pages.set(conventionalHome_keepsPopups, 0, "1");
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, looks, keepsNews)});
}

TEST(Screens, NamesAreWholeInAnyAlphabet) {
    constexpr size_t LONGEST_AT_PORT = 19;
    Personality pages = pages_Default();
    pages.set(radio_language, 0, "ru");
    pages.set(display_line1, 0, russian(28));
    pages.set(radio_radioName, 0, russian(31));
    pages.set(listItem_name, pages.records[table_channelEntry][1].fields[3][0], russian(20));
    pages.set(labelText_text, LABEL_MENU, russian(9));
    pages.set(uiText_text, TEXT_LOG_EMPTY, russian(40));
    EXPECT_TRUE(sim_WithNewRadio(pages, [=] {
        EXPECT_TRUE(simPanel_WaitFor(russian(20) + " /")) << simPanel_Text();
        EXPECT_TRUE(simPanel_Text().ends_with("  " + russian(9))) << simPanel_Text();
        std::string popup = user_Presses("f4");  // of several lines
        std::erase_if(popup, [](char letter) { return letter == ' ' || letter == '/'; });
        EXPECT_EQ(popup, russian(40) + "Clear");
        SimController port;
        EXPECT_TRUE(port.ask("f055").ends_with(russian(LONGEST_AT_PORT)));
        EXPECT_EQ(sim_NewErrors(), "");
    }));
    sim_PutIntoSystem(pages, SIM_DMR);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        user_Waits(5000);
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

TEST(Screens, APopupOverTheDisplayTestLeavesItThere) {
    user_WithRadio([] {
        user_Chooses("Radio info/Display test");
        EXPECT_EQ(user_Presses("f2"), "Scanning on / Clear");
        EXPECT_EQ(user_Waits(4000), "Display test");
    });
}

TEST(Screens, TimeAndDateBelongTogether) {
    constexpr int64_t LAST_HOUR_OF_2026 = 1'798'758'000;  // 23:00 in London
    constexpr struct {
        uint8_t offset[5];
        const char* time;
        const char* date;
    } zones[] = {{{'+', '0', '2', '0', '0'}, "Time  01:", "01.01.27"},
                 {{'-', '0', '5', '0', '0'}, "Time  18:", "31.12.26"}};
    user_WithRadio([&] {
        gnssChip_SetTime(LAST_HOUR_OF_2026);
        user_Chooses("Position");
        user_Waits(3000);
        user_Presses("down down down");
        for (const auto& zone : zones) {
            TimeZoneNotice notice{.zone = 1, .zones = 2, .valid = 1};
            std::ranges::copy(zone.offset, notice.offset);
            user_IsTold(notice);
            const std::string page = user_Waits(1500);
            EXPECT_NE(page.find(zone.time), std::string::npos) << page;
            EXPECT_NE(page.find(zone.date), std::string::npos) << page;
        }
    });
}

TEST(Screens, APositionIsShownAfterAPopupThatEndsInTime) {
    user_WithRadio([] {
        UnitSentences heard{.number = 2001, .answerKind = 1};
        const std::string_view fix = "$GPGGA,120000,4731.0,N,00815.0,E,1,08,1,400,M,,,,*00";
        heard.sentences.length = static_cast<uint16_t>(fix.copy(heard.sentences.text, fix.size()));
        EXPECT_EQ(user_Presses("f2"), "Scanning on / Clear");
        osMsg_Send(TASK_ID_PERS, heard);
        EXPECT_TRUE(simPanel_WaitFor("Position of / 2001", 5000)) << simPanel_Text();
    });
}

// His dispatcher took it for the place where he is now.
TEST(Screens, APositionThatIsSentAsATextSaysSoWhenItIsOld) {
    user_WithRadio([] {
        SimController port;
        user_Waits(2000);
        port.ask("g020001", 1000);
        user_Chooses("Position");
        const std::string place = "N  47\u00B030'00.0\" / E  08\u00B015'00.0\"";
        EXPECT_EQ(user_Presses("right"), "Text / " + place + " / Back  Edit  Send");
        user_Presses("left");
        user_Does("gnss none");
        user_Waits(3000);
        EXPECT_EQ(user_Presses("right"), "Text / " + place + " / Old / Back  Edit  Send");
    });
}

TEST(Screens, TheTickFollowsTheChannel) {
    Personality pages = pages_Default();
    pages.set(display_listSeconds, 0, 0, 2);
    user_WithRadio(
        [] {
            user_Chooses("Channels");
            EXPECT_TRUE(simPanel_Shows(ICON_CHOSEN));
            user_Presses("down down down down");  // the former channel leaves the display
            EXPECT_FALSE(simPanel_Shows(ICON_CHOSEN));
            user_Waits(4000);
            EXPECT_TRUE(simPanel_Shows(ICON_CHOSEN)) << simPanel_Text();
            user_Presses("up up up up");
            EXPECT_FALSE(simPanel_Shows(ICON_CHOSEN)) << simPanel_Text();
        },
        pages);
}

TEST(Screens, AScanListOffersDeleteAsLongAsItCanSpareAChannel) {
    user_WithRadio([] {
        user_Chooses("Scan/Scan lists");
        user_Presses("right");
        int deleted = 0;
        for (; deleted < 5 && rowsOfMenu().find("[Delete]") != std::string::npos; deleted++) {
            user_Chooses("Delete");
            EXPECT_EQ(user_Presses("right"), "Channel removed / Clear");
            user_Waits(3000);
        }
        EXPECT_EQ(deleted, 1) << simPanel_Text();
    });
}

TEST(Screens, OnlyChannelsAreDeletedFromAScanList) {
    constexpr uint16_t THIRD = 3, VOTING = 1;
    Personality pages = pages_Default();
    pages.set(scanMember_entry, THIRD, 0, VOTING);
    pages.set(scanMember_isList, THIRD, 0, 1);
    user_WithRadio(
        [] {
            user_Chooses("Scan/Scan lists");
            user_Presses("right");
            EXPECT_EQ(user_Chooses("View"), "View / [Simplex] / Repeater / Voting / Back");
            user_Presses("left");
            EXPECT_EQ(user_Chooses("Delete"), "Delete / [Simplex] / Repeater / Back  Delete");
        },
        pages);
}

TEST(Screens, ADeviceThatAsksGetsTheUsersAnswer) {
    user_WithRadio([] {
        std::string answers;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            const auto* request = sim_As<BluetoothRequest>(body);
            if (request && request->operation == BT_MENU_ANSWER_CALLER)
                answers += request->device == 0 ? "reject " : "accept ";
            if (request && request->operation == BT_MENU_WALK_YES) answers += "connect ";
        });
        const auto tell = [](BtNews news, uint32_t devices, const std::string& name) {
            BluetoothEvent event{.code = news, .value = devices};
            event.nameLength = static_cast<uint8_t>(name.copy(event.name, sizeof event.name - 1));
            return user_IsTold(event);
        };
        tell(BT_NEWS_CALLS, 0, "Phone");
        tell(BT_NEWS_RECONNECTED, 1, "Headset");
        user_IsTold(BluetoothStatus{.report = BT_REPORT_ASKS_USER, .name = "Car", .nameLength = 3});
        EXPECT_TRUE(simPanel_WaitFor("Pair with")) << simPanel_Text();
        user_Presses("f1");  // the question comes back
        EXPECT_TRUE(simPanel_WaitFor("Pair with", 5000)) << simPanel_Text();
        user_Presses("right");
        EXPECT_EQ(answers, "accept ");
        EXPECT_TRUE(simPanel_WaitFor("Let Car", 5000)) << simPanel_Text();
        simPanel_Hold("emergency", 1500);
        EXPECT_TRUE(simPanel_WaitFor("Emergency", 1000)) << simPanel_Text();
        simPanel_Hold("emergency", 1500);
        EXPECT_TRUE(simPanel_WaitFor("Let Car", 5000)) << simPanel_Text();
        user_Presses("right");
        EXPECT_EQ(answers, "accept connect ");
    });
}

TEST(Screens, TheMenuOfNetworksMarksTheUsersChoice) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    const auto networks = [] {
        for (int i = 0; i < 6 && !simPanel_Text().ends_with("Groups  Menu"); i++)
            user_Presses("left");
        return user_Chooses("Settings/Network");
    };
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        user_Waits(3000);
        networks();
        user_Chooses("DMR");
        user_Waits(4000);
    }));
    EXPECT_TRUE(sim_WithSameRadio([&] {
        user_Waits(3000);
        EXPECT_NE(networks().find("[DMR]"), std::string::npos) << simPanel_Text();
    }));
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        SimBearer bearer;
        bearer.join();
        user_Waits(4000);
        networks();
        user_Chooses("example");
        user_Waits(4000);
        bearer.withdraw();
        user_Waits(4000);
        EXPECT_EQ(networks().find("[DMR]"), std::string::npos) << simPanel_Text();
    }));
}

TEST(Screens, HomeKeysOpenWhatTheirSettingsName) {
    constexpr ParamField SCROLL = conventionalHome_scroll, LEFT = conventionalHome_leftKey;
    constexpr struct {
        ParamField field;
        uint32_t setting;
        const char* shown;
    } rows[] = {
        {SCROLL, 0, "Channels"}, {SCROLL, 1, "Zones"},      {SCROLL, 3, "Contacts"},
        {SCROLL, 4, "Menu"},     {LEFT, 2, "Contacts"},     {LEFT, 3, "Channels"},
        {LEFT, 7, "Call a g"},   {LEFT, 8, "Send status"},  {LEFT, 9, "Text  Abc"},
        {LEFT, 10, "Call a u"},  {LEFT, 11, "call log is"}, {LEFT, 13, "call log is"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.shown);
        Personality pages = pages_Default();
        pages.set(row.field, 0, 0, row.setting);
        pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
        user_WithRadio(
            [&] {
                const std::string page = user_Presses(row.field == SCROLL ? "down" : "left");
                EXPECT_NE((page + user_Waits(1000)).find(row.shown), std::string::npos) << page;
                EXPECT_EQ(page.find("Not available"), std::string::npos);
            },
            pages);
    }
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    pages.set(trunkedHome_scroll, 0, 0, TRUNKED_HOME_SCROLL_CONTACTS);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        user_Waits(3000);
        user_Presses("left");  // the radio's own name
        const std::string page = user_Presses("down") + user_Waits(1000);
        EXPECT_NE(page.find("Options"), std::string::npos) << page;
    }));
}

TEST(Screens, AContactIsSavedOnlyWhenItIs) {
    constexpr struct {
        DirectoryStoreResult result;
        const char* shown;
    } rows[] = {{DIR_NAME_IN_USE, "That name is"},
                {DIR_ADDRESS_UNUSABLE, "Invalid number"},
                {DIR_STORE_FAILED, "The contact was"},
                {DIR_STORED, "Contact saved"}};
    user_WithRadio([&] {
        user_Chooses("Contacts");
        for (const auto& row : rows) {
            user_IsTold(DirectoryStoreAnswer{.operation = DIR_STORE_NEW, .result = row.result});
            EXPECT_TRUE(simPanel_WaitFor(row.shown, 500)) << simPanel_Text();
            user_Waits(3000);
        }
    });
}

TEST(Screens, ATextHasMarksOnlyWhereKeysScrollIt) {
    user_WithRadio([] {
        EXPECT_TRUE(simPanel_Shows(ICON_UP));  // the next channel
        CallLogSnapshot log{
            .mode = CALL_LOG_STORES, .count = 1, .itemKind = CALL_LOG_TEXT, .isNew = true};
        const std::string_view text =
            "Fetch the long ladder at the depot and bring it to the bridge";
        log.textLength = static_cast<uint16_t>(text.copy(log.text, text.size()));
        EXPECT_NE(user_IsTold(log).find(".."), std::string::npos) << simPanel_Text();
        EXPECT_FALSE(simPanel_Shows(ICON_UP));
        log.count = 2;  // the keys go to the other one
        user_IsTold(log);
        EXPECT_TRUE(simPanel_Shows(ICON_UP));
    });
}

TEST(Screens, AStatusThatFailedLeavesTheDisplayWhateverHidItsEnd) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_REPEATER);
    user_WithRadio(
        [] {
            user_Chooses("Statuses/Busy");
            EXPECT_TRUE(simPanel_WaitFor("No repeater found", 20'000)) << simPanel_Text();
            EXPECT_EQ(user_Presses("f3"), "Low power on / Clear");
            EXPECT_EQ(user_Waits(5000), "DMR repeater / Digital / Zones  Menu");
        },
        pages);
}

TEST(Screens, WhoeverHasChosenWhomHisStatusGoesToIsBackAtTheHomeScreen) {
    constexpr uint8_t TO_CHOSEN_OR_ALL = 4;
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    pages.set(profile_statusMode, SIM_DMR_PROFILE, 0, TO_CHOSEN_OR_ALL);
    user_WithRadio(
        [] {
            for (const char* rows : {"Statuses/Busy/Unit 2002", "Statuses/Busy/Everybody"}) {
                user_Chooses(rows);
                EXPECT_TRUE(simPanel_WaitFor("Status sent")) << simPanel_Text();
                EXPECT_EQ(user_Waits(5000), "DMR direct / Digital / Zones  Menu") << rows;
            }
        },
        pages);
}

TEST(Screens, ADigitBehindASentStatusDoesNotBringBackThatItIsBeingSent) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    user_WithRadio(
        [] {
            user_Chooses("Statuses/Busy");
            EXPECT_TRUE(simPanel_WaitFor("Status sent")) << simPanel_Text();
            user_Presses("2");
            EXPECT_EQ(user_Waits(5000), "DMR direct / Digital / Zones  Menu");
        },
        pages);
}

TEST(Screens, AnUpdateThatIsOfferedLeavesTheTextThatIsBeingWritten) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    user_WithRadio(
        [] {
            user_Chooses("Texts/New text");
            const std::string written = user_Presses("4 3");
            const std::string asked = user_IsTold(OtapOffer{.mayActivate = 1, .isAsked = 1});
            EXPECT_TRUE(asked.ends_with("Yes")) << asked;
            EXPECT_EQ(user_Presses("left"), asked) << "that was meant for the text";
            user_Waits(1000);
            EXPECT_EQ(user_Presses("left"), written);
        },
        pages);
}

TEST(Screens, AStatusOfAnApplicationLeavesTheUserWhereHeIs) {
    for (const bool isAnswered : {false, true}) {
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
        pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, isAnswered);
        user_WithRadio(
            [=] {
                SimApplication app;
                user_Chooses("Texts/New text");
                for (const char* keys : {"4 3", "right"}) {
                    const std::string screen = user_Presses(keys);
                    app.sendStatus("dmr-unit:2002", 3);
                    const char* outcome = isAnswered ? "Not delivered" : "Status sent";
                    EXPECT_TRUE(simPanel_WaitFor(outcome, 9000)) << simPanel_Text();
                    EXPECT_EQ(user_Waits(12'000), screen);
                }
            },
            pages);
    }
}

TEST(Screens, ACallRingsAlsoWhileANumberIsTyped) {
    constexpr struct {
        uint16_t channel;
        const char* call;
        const char* shown;
    } rows[] = {{5, "d012346-12345", "Call from / 12345 / End  Answer"},
                {SIM_DMR_DIRECT, "d912002", "Call alert / Unit 2001 / End  Answer"}};
    for (const auto& row : rows) {
        const auto change = [&](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, row.channel);
        };
        const auto caller = [&] {
            sim_StartRadio();
            SimController port;
            sim_RunUntil(4000);
            port.ask(row.call, 4000);
        };
        const auto called = [&] {
            sim_StartRadio();
            sim_RunUntil(3000);
            simPanel_Press("3");
            sim_RunUntil(7000);
            EXPECT_EQ(simPanel_Text(), row.shown);
            EXPECT_NE(panel_Do("audio").text.find("an alert"), std::string::npos);
        };
        sim_Fleet({{caller, change}, {called, change}});
    }
}

// Up to 200 ms pass until it shows what has come: the key was meant for what stood there before.
TEST(Screens, AKeyIsForWhatTheDisplayShowed) {
    user_WithRadio([] {
        const auto textComes = [](const char* text) {
            osMsg_Call<receiveText>(TASK_ID_PERS, text);
        };
        const auto phoneAsks = [](const char* name) {
            BluetoothEvent event{.code = BT_NEWS_CALLS};
            event.nameLength = static_cast<uint8_t>(strlen(name));
            strcpy(event.name, name);
            event.senderUnit = event.receiverUnit = baseLib_OwnUnitAddress();
            osMsg_Send(TASK_ID_UIMMI_ENGINE, event);
        };
        const struct {
            const char* before;  // the last one is followed by what comes
            void (*comes)(const char* name);
            const char* name;
            const char* key;  // which follows at once
            const char* then;
        } cases[] = {
            {"up", textComes, "First", "left", "Unit 7 / First / Clear  Call log"},
            {"f4 right", textComes, "Second", "right",
             "Unit 7  2/2 / Second / 12:00 / Back  Options"},
            {"left right", phoneAsks, "Phone", "right", "Pair with Phone? / Reject  Accept"},
        };
        for (const auto& row : cases) {
            const std::string keys = row.before;
            const size_t last = keys.find(' ') + 1;
            if (last != 0) user_Presses(keys.substr(0, last));
            panel_Do(("key " + keys.substr(last)).c_str());
            sim_RunFor(100);
            row.comes(row.name);
            sim_RunFor(20);
            EXPECT_EQ(user_Presses(row.key), row.then);
        }
    });
}

TEST(Screens, SayThatATextFindsNoRoomInTheCallLogUntilTheUserHasReadTheOthers) {
    user_WithRadio([] {
        for (const char* text : {"1", "2", "3", "4", "5", "6", "7", "8"}) {
            osMsg_Call<receiveText>(TASK_ID_PERS, text);
        }
        user_Waits(3000);
        osMsg_Call<receiveText>(TASK_ID_PERS, "9");
        EXPECT_TRUE(simPanel_WaitFor("The call log is", 500)) << simPanel_Text();
        EXPECT_EQ(user_Waits(3000), "Unit 7 / 8 / Clear  Call log");
        EXPECT_EQ(user_Presses("left"), "Simplex / Local / Zones  Menu");
        osMsg_Call<receiveText>(TASK_ID_PERS, "10");
        EXPECT_EQ(user_Waits(1000), "Unit 7 / 10 / Clear  Call log");
    });
}

TEST(Screens, TheCallLogSaysOfWhichDayAnItemIsThatHasNotComeToday) {
    constexpr int64_t DAY = 86'400;
    user_WithRadio([] {
        osMsg_Call<receiveText>(TASK_ID_PERS, "Hello");
        user_Waits(1000);
        EXPECT_EQ(user_Presses("f4"), "Unit 7  1/1 / Hello / 12:00 / Back  Options");
        user_Presses("left");
        EXPECT_TRUE(rtc_SetTime(rtc_CalendarOf(TEST_DATE + DAY)));
        EXPECT_EQ(user_Presses("f4"), "Unit 7  1/1 / Hello / 15.06. 12:00 / Back  Options");
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

TEST(Screens, TheCallLogHasTheTeamBehindTheName) {
    user_WithRadio([] {
        osMsg_Call<[] {
            InboxItem item{.itemKind = CALL_LOG_CALL, .stores = true};
            item.sender.name.set("Anna\nDrivers");
            recQueue_Add(item);
        }>(TASK_ID_PERS);
        user_Waits(1000);
        EXPECT_EQ(user_Presses("f4"), "Anna Drivers  1/1 / Missed call / 12:00 / Back  Options");
    });
}

TEST(Screens, WhoCallsAgainIsShownAlsoOverTheLogOfHisLastCall) {
    const auto change = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, 5); };
    const auto calls = [] { SimController().ask("d012346-12345", 4000); };
    const std::pair<std::function<void()>, const char*> cases[] = {
        {calls, "Call from / 12345 / End  Answer"},
        {[] { simPanel_Hold("emergency", 1500); }, "12345 / Emergency / Clear"}};
    for (const auto& [callsAgain, shown] : cases) {
        const auto caller = [&] {
            sim_StartRadio();
            sim_RunUntil(3000);
            calls();
            sim_RunUntil(17'000);
            callsAgain();
            sim_RunUntil(22'000);
        };
        const auto called = [&] {
            sim_StartRadio();
            sim_RunUntil(12'000);
            user_Presses("left f4");
            EXPECT_TRUE(simPanel_WaitFor("12345  1/1 / Missed call", 0)) << simPanel_Text();
            EXPECT_TRUE(simPanel_WaitFor(shown, 9000)) << simPanel_Text();
            EXPECT_EQ(user_Waits(1000), shown);
        };
        sim_Fleet({{caller, change}, {called, change}});
    }
}

TEST(Screens, WhatHasJustAppearedIsNotChosenYet) {
    user_WithRadio([] {
        osMsg_Call<receiveText>(TASK_ID_PERS, "First");
        user_Waits(1000);
        user_Presses("f4");
        osMsg_Call<receiveText>(TASK_ID_PERS, "Second");
        while (simPanel_Text().find("Second") == std::string::npos) sim_RunFor(5);
        EXPECT_EQ(user_Presses("right"), "Unit 7  2/2 / Second / 12:00 / Back  Options");
        EXPECT_TRUE(user_Presses("right").starts_with("Options / [")) << simPanel_Text();
    });
}

// He knows the rows by heart, and doesn't look.
TEST(Screens, QuickKeysDoWhatSlowOnesDo) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    user_WithRadio(
        [] {
            const struct {
                const char* keys;
                const char* then;
            } cases[] = {
                {"right down down down right right down right", "Base  Abc / Back  Options"},
                {"right down down down right right right", "Calling / Base / End"},
                {"right down down right right right right",
                 "View / [Simplex] / Repeater / CTCSS / Back"},
            };
            for (uint32_t gapMs = 60; gapMs < 300; gapMs += 20) {
                for (const auto& [typed, then] : cases) {
                    std::istringstream keys(typed);
                    for (std::string key; keys >> key; sim_RunFor(gapMs))
                        panel_Do(("key " + key).c_str());
                    EXPECT_EQ(user_Waits(500), then) << typed << ", " << gapMs;
                    for (int i = 0; i < 9 && !simPanel_Text().ends_with("  Menu"); i++)
                        user_Presses("left");
                }
            }
        },
        pages);
}
