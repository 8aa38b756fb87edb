// Lists and settings in a whole radio: worked by its keys, read from its display.
#include "ui/pages/page.h"

#include "pers/core/persEvents.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/records/inbox.h"
#include "platform/osHeap.h"
#include "platform/osTaskHandler.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/position.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/screens.h"
#include "settings/zones.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simLists.h"
#include "sim/testing/simRings.h"
#include "storage/config/persStore.h"
#include "ui/home/homeNames.h"
#include "ui/screens/screenIds.h"

namespace {

void addText(uint32_t unit, const char* text) {
    InboxItem item{.itemKind = CALL_LOG_TEXT, .stores = true};
    item.sender.name.set(("Unit " + std::to_string(unit)).c_str());
    item.sender.number = unit;
    strcpy(item.text, text);
    item.textLength = static_cast<uint16_t>(strlen(text));
    recQueue_Add(item);
}

}  // namespace

TEST(ListPage, OpensOnTheItemInUseAndChoosesAnother) {
    user_WithRadio([] {
        EXPECT_EQ(user_Presses("left"),
                  "Zones / [Local] / Digital / Region / Field / Back  Select");
        EXPECT_TRUE(simPanel_Shows(ICON_CHOSEN));
        user_Presses("down right");
        EXPECT_EQ(user_Waits(500), "DMR direct / Digital / Zones  Menu");
        user_Presses("left up right");
        user_Waits(500);
        EXPECT_EQ(user_Presses("right right"),
                  "Channels / [Simplex] / Repeater / CTCSS / DCS / Back  Select");
        EXPECT_EQ(user_Presses("up"),
                  "Channels / [Scan] / Simplex / Repeater / CTCSS / Back  Select");
        EXPECT_EQ(user_Presses("down down down down"),
                  "Channels / Simplex / Repeater / CTCSS / [DCS] / Back  Select");
        user_Presses("left left");
        EXPECT_EQ(user_Waits(500), USER_HOME);
        user_Presses("right right down right");
        EXPECT_EQ(user_Waits(500), "Repeater / Local / Zones  Menu");
        EXPECT_TRUE(user_Presses("right right talk").ends_with("Zones  Menu"));
        simPanel_Save("pageChannels");
    });
}

TEST(ListPage, TheTalkKeyTakesNoChannelThatTheRadioHasLeftByItself) {
    struct Case {
        const char* moves;
        const char* listed;  // once the radio is on CTCSS
        const char* talksOn;
        const char* thenMoves = "";
    };
    constexpr Case cases[] = {
        {"", "Channels / [CTCSS] / DCS / Selective / Scan / Back  Select", "CTCSS"},
        {"down", "Channels / Simplex / [Repeater] / CTCSS / DCS / Back  Select", "Repeater"},
        {"down", "Channels / Simplex / [Repeater] / CTCSS / DCS / Back  Select", "Simplex", "up "},
    };
    for (const Case& row : cases) {
        user_WithRadio([row] {
            constexpr ChannelEntry WITH_CTCSS{3};
            user_Presses("right right");
            user_Presses(row.moves);
            pers_PostFor(Requester{}, ChannelRequest{.entry = WITH_CTCSS});
            EXPECT_EQ(user_Waits(1000), row.listed);
            user_Presses(row.thenMoves + std::string("talk"));
            EXPECT_EQ(user_Waits(500), row.talksOn + std::string(" / Local / Zones  Menu"));
        });
    }
}

TEST(ListPage, OneThatDoesNotWrapIsFullAndEnds) {
    Personality pages = pages_Default();
    pages.set(display_pagesWrap, 0, 0, 0);
    user_WithRadio(
        [] {
            user_Presses("down down down down");
            user_Waits(1000);
            const std::string last = "Channels / CTCSS / DCS / Selective / [Scan] / Back  Select";
            EXPECT_EQ(user_Presses("right right"),
                      "Channels / CTCSS / DCS / [Selective] / Scan / Back  Select");
            EXPECT_EQ(user_Presses("down"), last);
            EXPECT_EQ(user_Presses("down"), last);
            EXPECT_EQ(user_Presses("up up up up"),
                      "Channels / [Repeater] / CTCSS / DCS / Selective / Back  Select");
        },
        pages);
}

TEST(ListPage, OneThatAScrollKeyOpensNearItsEndIsFull) {
    Personality pages = pages_Default();
    pages.set(display_pagesWrap, 0, 0, 0);
    pages.set(conventionalHome_scroll, 0, 0, 0);
    user_WithRadio(
        [] {
            panel_Do("selector 4");
            for (const char* shown :
                 {"Channels / CTCSS / DCS / [Selective] / Scan / Back  Select",
                  "Channels / CTCSS / DCS / Selective / [Scan] / Back  Select"}) {
                user_Waits(1000);
                EXPECT_EQ(user_Presses("down"), shown);
                user_Presses("left");
                panel_Do("selector 5");
            }
        },
        pages);
}

// The radio reaches its channel just as some rows of the list are under way.
TEST(ListPage, OneThatBeginsAnewAmidItsFirstRowsHasNoneOfTheFormerList) {
    Personality pages = pages_Default();
    pages.set(display_pagesWrap, 0, 0, 0);
    pages.set(conventionalHome_scroll, 0, 0, 0);
    pages.set(powerUp_channel, 0, 0, SIM_DMR_REPEATER);
    user_WithRadio(
        [] {
            static TaskMessageHandler pers;
            static int readsBefore;
            pers = osTask_ExchangeHandler(TASK_ID_PERS, [](const TaskMessageBody& body) {
                if (sim_As<ListReadRequest>(body) && readsBefore-- == 0) {
                    ChannelName reached{.entry = ChannelEntry{SIM_DMR_REPEATER}, .position = 2};
                    reached.senderUnit = reached.receiverUnit = baseLib_OwnUnitAddress();
                    osMsg_Send(TASK_ID_UIMMI_ENGINE, reached);
                }
                pers(body);
            });
            for (int reads = 0; reads < 4; reads++) {
                readsBefore = reads;
                EXPECT_EQ(user_Presses("down"),
                          "Channels / DMR direct / [DMR repeater] / Back  Select")
                    << reads;
                user_Presses("left");
                user_Waits(500);
            }
        },
        pages);
}

TEST(ListPage, LeftWhileItsListOpensItLosesNothing) {
    user_WithRadio([] {
        user_Presses("left left");
        sim_RunUntil(4000);  // the first fix makes timers
        const uint32_t blocks = osHeap_statistics.blocks;
        for (int i = 0; i < 100; i++) {
            osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] {
                const PwEventScope scope;
                screen_Close(screen_OpenNow(nullptr, SCREEN_CHANNELS));
            });
            sim_RunFor(20);
        }
        EXPECT_LE(osHeap_statistics.blocks, blocks);
        EXPECT_TRUE(user_Presses("left").starts_with("Zones / [Local]"));
    });
}

TEST(ListPage, WithoutAnAnswerItEnds) {
    user_WithRadio([] {
        const auto pers = osTask_ExchangeHandler(TASK_ID_PERS, [](const TaskMessageBody&) {});
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(SCREEN_ZONES); });
        EXPECT_EQ(user_Waits(2500), "Zones / Back");
        EXPECT_EQ(user_Waits(4000), USER_HOME);
        osTask_ExchangeHandler(TASK_ID_PERS, pers);
    });
}

TEST(ListPage, TheKeypadSearchesTheContacts) {
    user_WithRadio([] {
        user_Presses("left down right");
        const std::string all = user_Chooses("Contacts");
        EXPECT_TRUE(all.starts_with("Contacts / [Base")) << all;
        user_Presses("8");  // nothing matches
        EXPECT_EQ(user_Waits(500), all);
        user_Presses("9");
        EXPECT_EQ(user_Waits(500), "Contacts / [Workshop]  [Team] / Clear  Options");
        EXPECT_EQ(user_Presses("down right"),
                  "Workshop / [Call] / Write text / Details / Copy to mine / Back  Select");
        EXPECT_EQ(user_Chooses("Details"), "Workshop / Team / Group / 101 / Back");
        user_Presses("left");
        EXPECT_EQ(user_Chooses("Copy to mine"), "Contact copied / Clear");
        user_Waits(3000);
        user_Presses("left left");
        EXPECT_EQ(user_Chooses("My contacts"), "My contacts / [Workshop]  [Team] / Back  Options");
        user_Presses("right");
        EXPECT_EQ(user_Chooses("Delete"), "Delete Workshop? / No  Yes");
        user_Presses("right");
        EXPECT_EQ(user_Waits(500), "Contact deleted / Clear");
        EXPECT_EQ(user_Waits(3000), "My contacts / [No contacts yet] / Back  Add");
        simPanel_Save("pageContacts");
    });
}

TEST(ListPage, TheStoredCallThatIsChosenGoesOut) {
    constexpr uint8_t CALLS_OF_CHANNEL = 3;
    Personality radio = pages_Default();
    radio.set(channel_callRing, SIM_CHANNEL_SELECTIVE, 0,
              sim_AddRing(radio, CALLS_OF_CHANNEL, {"Nobody", "Workshop"}));
    user_WithRadio(
        [] {
            user_Presses("5 right");
            user_Waits(1000);
            osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(SCREEN_CHANNEL_CALLS); });
            EXPECT_EQ(user_Waits(500), "Stored calls / [Nobody] / Workshop / Back  Send");
            user_Presses("down right");
            EXPECT_EQ(user_Waits(300), "Calling / 11345 / End");
        },
        radio);
}

TEST(ListPage, AScanListIsChosenAndStarts) {
    user_WithRadio([] {
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(SCREEN_SCAN_LIST_TO_START); });
        EXPECT_EQ(user_Waits(500), "Scanning / [Scan] / Back  Select");
        user_Presses("right");
        EXPECT_EQ(user_Waits(500), "Scanning on / Clear");
        EXPECT_EQ(user_Waits(3000), "Scan / Scanning / Zones  Menu");
    });
}

// Other tools than ours may number a channel's place otherwise than the channel.
TEST(ListPage, TheTonePresetInUseIsThatOfTheChannelWhateverItsPlace) {
    constexpr uint16_t CHANNELS_IN_MENU = 2, PRESETS = 23, WITH_CTCSS = 3, OTHER_PLACE = 2;
    Personality pages = pages_Default();
    pages.set(menuRow_screen, CHANNELS_IN_MENU, 0, SCREEN_TONE_PRESETS_HERE);
    pages.set(listRoot_first, PRESETS, 0, sim_AddRing(pages, PRESETS, {"", "High", "Low"}));
    for (const ParamField field : {tonePreset_receiveKind, tonePreset_receiveTone,
                                   tonePreset_transmitKind, tonePreset_transmitTone}) {
        pages.set(field, 2, 0, 1);  // Low is what the channel has
    }
    auto& places = pages.records.at(table_channelEntry);
    places.push_back(places.back());
    const auto last = static_cast<uint16_t>(places.size() - 1);  // no channel has that number
    pages.set(channelEntry_number, last, 0, WITH_CTCSS);
    for (const uint16_t place : {OTHER_PLACE, last}) {
        SCOPED_TRACE(place);
        pages.set(channelEntry_channel, place, 0, WITH_CTCSS);
        pages.set(powerUp_channel, 0, 0, place);
        user_WithRadio(
            [] {
                ASSERT_TRUE(simPanel_WaitFor("Menu"));
                EXPECT_EQ(user_Chooses("Channels"), "Presets / [Low] / High / Back  Select");
            },
            pages);
    }
}

TEST(ListPage, AHeldLeftKeyLeavesIt) {
    user_WithRadio([] {
        user_Presses("left down right");
        user_Chooses("Contacts");
        EXPECT_TRUE(user_Presses("9 left").ends_with("Back  Options"));
        EXPECT_TRUE(user_Presses("9").ends_with("Clear  Options"));
        simPanel_Hold("left", 700);
        EXPECT_TRUE(user_Waits(500).starts_with("Menu / ")) << simPanel_Text();
    });
}

TEST(ListPage, StaysWhileTheLeftKeyThatOpenedItIsHeld) {
    user_WithRadio([] {
        simPanel_Hold("left", 900);
        EXPECT_TRUE(user_Waits(500).starts_with("Zones / ")) << simPanel_Text();
    });
}

TEST(ListPage, AListThatIsNotThereYetCannotBeShown) {
    user_WithRadio([] {
        const auto pers = osTask_ExchangeHandler(TASK_ID_PERS, [](const TaskMessageBody&) {});
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(SCREEN_ZONES); });
        user_Waits(500);
        EXPECT_EQ(user_IsTold(ListPendingNotice{}), "Not possible / OK");
        osTask_ExchangeHandler(TASK_ID_PERS, pers);
        EXPECT_EQ(user_Presses("right"), USER_HOME);
    });
}

TEST(ListPage, AUnitThatSendsItsPositionIsShownTrackedAndRemoved) {
    user_WithRadio([] {
        const auto open = [](ScreenId screen) {
            osMsg_Call<screen_RequestOpen>(TASK_ID_UIMMI_ENGINE, screen, uintptr_t{0});
            return user_Waits(500);
        };
        UnitSentences heard{.number = 2001, .answerKind = 1};
        const std::string_view fix = "$GPGGA,120000,4731.0,N,00815.0,E,1,08,1,400,M,,,,*00";
        heard.sentences.length = static_cast<uint16_t>(fix.copy(heard.sentences.text, fix.size()));
        EXPECT_EQ(open(SCREEN_TRACKED_UNITS), "[No entries] / Back");
        user_Presses("left");
        osMsg_Send(TASK_ID_PERS, heard);
        EXPECT_EQ(user_Waits(500), "Position of / 2001 / Back  Locate");
        EXPECT_TRUE(user_Presses("right").ends_with("15'00.0\" / Cancel  Add")) << simPanel_Text();
        EXPECT_EQ(user_Presses("right"), "The unit is / tracked / Clear");
        user_Waits(3000);

        EXPECT_EQ(open(SCREEN_TRACKED_UNITS), "M / [2001] / Back  Options");
        EXPECT_EQ(user_Presses("right"), "Options / [Show] / Remove / Back  Select");
        EXPECT_TRUE(user_Chooses("Show").starts_with("Unit's position  Fix")) << simPanel_Text();
        user_Presses("left right");
        EXPECT_EQ(user_Chooses("Remove"), "Tracking has / ended / Clear");
        user_Waits(3000);
        EXPECT_EQ(open(SCREEN_UNTRACKED_UNITS), "Add a unit  M / [2001] / Back  Add");
        EXPECT_EQ(user_Presses("right"), "The unit is / tracked / Clear");
    });
}

TEST(ListPage, WithTheClockSetATimeZoneIsAllThatIsAskedFor) {
    Personality radio = pages_Default();
    const uint16_t zones = sim_AddRing(radio, 0, {"East", "West"});
    radio.set(timeZone_name, 0, 0, zones);
    radio.set(timeZone_name, 1, 0, zones + 1);
    user_WithRadio(
        [] {
            osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(SCREEN_TIME_ZONES); });
            EXPECT_EQ(user_Waits(500), "[East] / West / Cancel  Select");
            EXPECT_EQ(user_Presses("down right"), "Done / Clear");
            EXPECT_EQ(user_Waits(3000), USER_HOME);
        },
        radio);
}

TEST(ListPage, AScanListIsEdited) {
    user_WithRadio([] {
        EXPECT_EQ(user_Chooses("Scan/Scan lists"), "Scan lists / [Scan] / Watch / Back  Select");
        EXPECT_EQ(user_Presses("right"), "Scan list / [View] / Zone / Add / Delete / Back  Select");
        EXPECT_EQ(user_Chooses("Add"), "Add / [DCS] / Selective / Back  Add");
        EXPECT_EQ(user_Presses("right"), "Channel added / Clear");
        user_Waits(3000);
        EXPECT_EQ(user_Chooses("View"), "View / [Simplex] / Repeater / CTCSS / DCS / Back");
        simPanel_Save("pageScan");

        // A list may have channels of any zone.
        user_Presses("left");
        user_Chooses("Zone");
        user_Chooses("Region");
        EXPECT_EQ(user_Chooses("Add"), "Add / [Region A] / Region B / Region C / Back  Add");
    });
}

TEST(ListPage, TheCallLogIsReadAndEmptied) {
    user_WithRadio([] {
        EXPECT_EQ(user_Presses("f4"), "The call log is / empty / Clear");
        osMsg_PostCall(TASK_ID_PERS, [] {
            InboxItem item{.itemKind = CALL_LOG_CALL, .stores = true};
            item.sender.name.set("Depot");
            recQueue_Add(item);
            addText(2002,
                    "The gate at the north end is closed until six, so take the road by the river "
                    "and call when you are there");
        });
        user_Waits(3000);
        EXPECT_TRUE(user_Presses("f4").starts_with("Unit 2002  2/2 / The gate at the / north end"));
        EXPECT_TRUE(user_Presses("down down").ends_with("you are there / Back  Options"));
        user_Presses("right");
        EXPECT_TRUE(user_Chooses("Delete").starts_with("Depot  1/1 / Missed call"));
        user_Presses("right");
        user_Chooses("Delete");
        EXPECT_EQ(user_Waits(3000), USER_HOME);
        simPanel_Save("pageCallLog");
    });
}

TEST(ListPage, OptionsOfTheCallLogAreNeverForAnItemThatHasComeSince) {
    user_WithRadio([] {
        osMsg_PostCall(TASK_ID_PERS, [] { addText(2002, "One"); });
        user_Waits(3000);
        user_Presses("f4 right down");
        osMsg_PostCall(TASK_ID_PERS, [] { addText(2003, "Two"); });
        EXPECT_TRUE(user_Waits(500).starts_with("Unit 2003  2/2 / Two /")) << simPanel_Text();
        user_Presses("right");
        EXPECT_TRUE(user_Chooses("Delete").starts_with("Unit 2002  1/1 / One /"))
            << simPanel_Text();
    });
}

TEST(ListPage, ASettingTakesEffectAndShowsItsValue) {
    user_WithRadio([] {
        EXPECT_EQ(user_Chooses("Settings/Low power"), "Low power / [Off] / On / Back  Select");
        EXPECT_EQ(user_Presses("down right"), "Low power on / Clear");
        user_Waits(3000);
        EXPECT_EQ(user_Chooses("Low power"), "Low power / Off / [On] / Back  Select");
        user_Presses("left");
        for (const char* setting : {"Backlight", "Key tones", "Alert volume"}) {
            user_Chooses(setting);
            user_Presses("down right");
        }
        simPanel_Save("pageSettings");
    });
    EXPECT_TRUE(sim_WithSameRadio([] {
        EXPECT_EQ(user_Chooses("Settings/Backlight"),
                  "Backlight / Off / Timed / [Always on] / Back  Select");
        user_Presses("left");
        EXPECT_EQ(user_Chooses("Key tones"), "Key tones / Off / Low / [High] / Back  Select");
        user_Presses("left");
        EXPECT_EQ(user_Chooses("Alert volume"), "Alert volume / Low / [High] / Back  Select");
    }));
}

TEST(ListPage, OnATrunkedSystemAZoneLeadsToItsGroupsAndAGroupIsSelected) {
    user_WithRadio([] {
        user_IsTold(ModeEntered{.status = 2});
        user_IsTold(ModeNotice{.mode = MODE_STATUS_TRUNKED});
        user_IsTold(ModeEntered{.status = MODE_READY, .systemType = 1});
        user_IsTold(NetworkState{.bearerActive = 1, .state = NETWORK_IN_SERVICE});
        user_IsTold(TrunkStatus{.hasDirectory = true,
                                .zoneChoosable = true,
                                .hasSeveralZones = true,
                                .groupChoosable = true});
        user_Waits(10'000);

        // In place of PERS: each list has one row, and its type for a slot.
        static uint32_t groupsOption;
        static TrunkSelectRequest selected;
        static constexpr auto answer = [](auto message) {
            message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
            osMsg_Send(TASK_ID_UIMMI_ENGINE, message);
        };
        osTask_ExchangeHandler(TASK_ID_PERS, [](const TaskMessageBody& body) {
            if (const auto* open = sim_As<ListOpenRequest>(body)) {
                groupsOption = open->option;
                answer(ListOpenAnswer{
                    .opened = true, .slot = static_cast<uint8_t>(open->type), .type = open->type});
            } else if (const auto* read = sim_As<ListReadRequest>(body)) {
                ListReadAnswer rows{.slot = read->slot,
                                    .rowCount = 1,
                                    .rows = {{.flags = LIST_ROW_FIRST | LIST_ROW_LAST}}};
                rows.rows[0].text.set(read->slot == LIST_TRUNK_ZONES ? "Harbour" : "Cranes");
                answer(rows);
            } else if (const auto* command = sim_As<ListCommandRequest>(body)) {
                const bool isGroup = command->slot == LIST_TRUNK_GROUPS;
                answer(
                    TrunkPairChosen{.slot = command->slot,
                                    .operation = isGroup ? TRUNK_SELECT_GROUP : TRUNK_SELECT_ZONE,
                                    .zone = 2,
                                    .group = 7,
                                    .reached = true,
                                    .pairExists = isGroup});
            } else if (const auto* request = sim_As<TrunkSelectRequest>(body)) {
                selected = *request;
            }
        });
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_RequestOpen(SCREEN_TRUNK_ZONES); });
        EXPECT_EQ(user_Waits(500), "Zones / [Harbour] / Back  Select");
        for (const char* expected : {"Groups / [Cranes] / Back  Select", "  Menu"}) {
            user_IsTold(KeyPress{.key = 6, .pressed = true});  // the right soft key
            const std::string shown = user_IsTold(KeyPress{.key = 6});
            EXPECT_TRUE(shown.ends_with(expected)) << shown;
        }
        EXPECT_EQ(groupsOption >> 16, 2u);
        EXPECT_EQ(selected.operation, TRUNK_SELECT_PAIR);
        EXPECT_EQ(selected.zone * 100 + selected.group, 207);
    });
}

TEST(ListPage, TheStatusesOpenOnTheNextOfTheirRoundWhenThatIsAskedFor) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    pages.set(statusRoot_statusesInRound, 0, 0, 2);
    user_WithRadio(
        [] {
            for (const char* next : {"[Busy]", "[On site]"}) {
                constexpr uint8_t NEXT = 1;
                persStore_SaveItem(PERS_ITEM_SCREEN_OPTION, &NEXT, sizeof NEXT);
                EXPECT_NE(user_Chooses("Statuses").find(next), std::string::npos)
                    << simPanel_Text();
                simPanel_Press("right");
                user_Waits(15'000);
            }
        },
        pages);
}
