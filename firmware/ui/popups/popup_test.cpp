// Popups in a whole radio: asked for as the firmware does, worked by its keys, read from its
// display.
#include "ui/popups/popup.h"

#include <gtest/gtest.h>

#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/networkMessages.h"
#include "platform/osHeap.h"
#include "settings/screens.h"
#include "sim/board/headChip.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/wholeRadio.h"
#include "ui/engine/uiState.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/textDialog.h"
#include "ui/screens/screenTable.h"

namespace {

constexpr uint32_t FRAME_MS = 250;
const std::string HOME = "Simplex / Local / Zones  Menu";

std::string told;  // to PERS

void withRadio(const std::function<void()>& test, const Personality& pages = pages_Default()) {
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        ASSERT_TRUE(simPanel_WaitFor(HOME));
        sim_RunFor(2000);
        sim_NewErrors();
        test();
    }));
}

// Each gives what the display says afterwards.
std::string inUi(std::function<void()> step) {
    static std::function<void()> next;
    next = std::move(step);
    osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] {
        const PwEventScope scope;
        next();
    });
    sim_RunFor(FRAME_MS);
    return simPanel_Text();
}

template <class Message>
std::string tell(Message message) {
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_UIMMI_ENGINE, message);
    sim_RunFor(FRAME_MS);
    return simPanel_Text();
}

std::string press(const std::string& keys) {
    simPanel_Press(keys);
    return simPanel_Text();
}

std::string after(uint32_t ms) {
    sim_RunFor(ms);
    return simPanel_Text();
}

std::string heard() { return std::exchange(told, ""); }

NotificationShow noteOf(uint32_t handle, NotificationSeverity severity, const char* text) {
    NotificationShow note{.handle = handle,
                          .severity = severity,
                          .title = "Depot",
                          .labelB = "Yes",
                          .persistent = true};
    memset(note.text, 'x', sizeof note.text);
    if (text != nullptr) strcpy(note.text, text);
    return note;
}

BearerNotice bearer(BearerEvent event, uint32_t value = 0) {
    return {.event = event,
            .value = value,
            .bearer = 1,
            .name = "Cellular",
            .nameLength = 8,
            .networkKind = 2};
}

CallRecord signalling(StatusKind kind) {
    CallRecord call{.callType = CALL_TYPE_SHORT_SERVICE, .source = kind};
    call.called.name.set("Unit 2002");
    return call;
}

}  // namespace

TEST(Popup, ATimedOneGoesByItselfAndGivesWayToTheNext) {
    withRadio([] {
        inUi([] { popup_ShowText(TEXT_CHANNEL_BUSY); });
        press("left");  // timers are kept once they have been needed
        sim_RunFor(15'000);
        sim_RunUntil(4000);  // the first fix makes timers
        const uint32_t blocks = osHeap_statistics.blocks;
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_CHANNEL_BUSY); }), "Channel busy / Clear");
        EXPECT_TRUE(simPanel_Shows(ICON_INFORMATION));
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_CANNOT_TRANSMIT); }), "Cannot transmit / Clear");
        EXPECT_TRUE(simPanel_Shows(ICON_FAILED));
        EXPECT_EQ(after(1700), "Cannot transmit / Clear");
        EXPECT_EQ(after(400), HOME);

        inUi([] { popup_Show(SCREEN_WARNING, TEXT_CHECK_ANTENNA, "Cable"); });
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_CHANNEL_BUSY); }), "Channel busy / Clear");
        EXPECT_EQ(after(5000), "Check the antenna / Cable / Clear");
        EXPECT_EQ(press("right 5 down"), "Check the antenna / Cable / Clear");
        EXPECT_EQ(press("left"), HOME);
        sim_RunFor(15'000);
        EXPECT_LE(osHeap_statistics.blocks, blocks);
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

TEST(Popup, OneThatIsDismissedWhileCoveredGoesWhenItComesToLight) {
    withRadio([] {
        inUi([] { dlg_ShowBusyNotice(false); });
        inUi([] { popup_ShowText(TEXT_CHANNEL_BUSY); });
        EXPECT_EQ(inUi([] { dlg_ShowBusyNotice(true); }), "Channel busy / Clear");
        EXPECT_EQ(after(2300), HOME);
    });
}

TEST(Popup, ACallbackMayCloseItsOwnWindowInAnyEvent) {
    static PopupEvent closesAt;
    withRadio([] {
        for (const PopupEvent event : {POPUP_BUILT, POPUP_FOCUS, POPUP_PAINT, POPUP_UP_KEY,
                                       POPUP_LEFT_KEY, POPUP_STACKED, POPUP_TIMER}) {
            closesAt = event;
            inUi([] {
                popup_RequestWithBuilder(TEXT_IS_BUSY,
                                         [](PwWindow* popup, PopupEvent now, uint8_t* levels) {
                                             if (now == POPUP_BUILT)
                                                 popup_SetTimeout(popup, POPUP_WAIT, 1500);
                                             if (now == closesAt) screen_Close(popup);
                                             if (now == closesAt && now != POPUP_FOCUS) *levels = 1;
                                             return ANSWER_REDRAW_AND_RESTART;
                                         });
            });
            if (event == POPUP_UP_KEY) simPanel_Press("up");
            if (event == POPUP_LEFT_KEY) simPanel_Press("left");
            if (event == POPUP_STACKED) popup_ShowText(TEXT_IS_BUSY);
            EXPECT_EQ(after(2500), HOME) << event;
        }
    });
}

TEST(Popup, TheStateOfTheRadioDecidesWhichAreShown) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        inUi([] { mmi_SetState(MMI_BETWEEN); });  // the next message starts the screens anew
        inUi([] { mmi_SetState(MMI_OPERATING); });
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_MONITOR_ON); }), HOME);  // switched at the start
        sim_RunFor(1500);
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_MONITOR_ON); }), "Monitor on / Clear");
        inUi([] { mmi_SetState(MMI_SWITCHING_OFF); });
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_CHANNEL_BUSY); }), "Simplex / Local");
        EXPECT_EQ(inUi([] { popup_ShowText(TEXT_BATTERY_EMPTY); }), "Battery empty / Clear");
    }));
}

TEST(Popup, AFaultNamesItsPlaceAndNoKeyTakesItAway) {
    withRadio([] {
        tell(ModeNotice{.mode = MODE_STATUS_MINIMAL});
        EXPECT_EQ(tell(ModeEntered{.detail = 7, .status = 3}), "System fault / DB / TORSO ID 07");
        simPanel_Note();
        EXPECT_EQ(tell(ModeEntered{.detail = 12, .status = 4}),
                  "System fault / UNKNOWN / TORSO ID 12");
        EXPECT_EQ(tell(ModeEntered{.status = 0}), "Programming");
        inUi([] { popup_ShowText(TEXT_CHANNEL_BUSY); });
        EXPECT_EQ(press("left right talk"), "Programming");
        EXPECT_EQ(after(70'000), "Programming");
        simPanel_Note();
        simPanel_Save("popups-faults");
    });
}

TEST(Popup, TheContrastIsKeptOnlyWhenItIsSaved) {
    withRadio([] {
        const uint8_t before = headChip_Contrast();
        for (const auto& [keys, steps] :
             {std::pair{"up up left", 0}, {"up up down right", 1}, {"up talk", 1}}) {
            inUi([] { screen_OpenNow(nullptr, SCREEN_CONTRAST); });
            EXPECT_EQ(press(keys), HOME);
            EXPECT_EQ(headChip_Contrast(), before + steps) << keys;
        }
    });
}

TEST(Popup, AnApplicationLearnsWhatBecomesOfItsNote) {
    withRadio([] {
        sim_OverhearPers([](const TaskMessageBody& body) {
            constexpr const char* results[] = {"refused ", "shown ", "unanswered ", "left ",
                                               "right "};
            constexpr const char* closings[] = {"closed ", "stays ", "unknown "};
            if (const auto* status = sim_As<NotificationStatus>(body))
                told += results[status->result];
            if (const auto* closed = sim_As<NotificationClosed>(body))
                told += closings[closed->result];
        });
        EXPECT_EQ(tell(noteOf(1, NOTIFICATION_TITLED, "Back by 5? %s")),
                  "Depot / Back by 5? %s / Yes");
        tell(noteOf(1, NOTIFICATION_TITLED, "The same again"));
        EXPECT_EQ(press("left"), "Depot / Back by 5? %s / Yes");
        EXPECT_EQ(press("right"), HOME);
        EXPECT_EQ(heard(), "shown right ");

        tell(noteOf(2, NOTIFICATION_WAIT, nullptr));  // its text has no end
        tell(NotificationClose{.handle = 3});
        EXPECT_EQ(tell(NotificationClose{.handle = 2}), HOME);
        EXPECT_EQ(heard(), "shown unknown unanswered closed ");

        EXPECT_EQ(tell(noteOf(4, NotificationSeverity{6}, "No such severity")), HOME);
        press("1");
        tell(noteOf(5, NOTIFICATION_TITLED, "What is typed stays"));
        sim_RunFor(1000);  // no key counts for what has just got onto the display
        EXPECT_EQ(press("right"), "Channel number / 1 / Clear  Select");
        EXPECT_EQ(press("left left"), HOME);
        EXPECT_EQ(heard(), "refused shown right ");

        inUi([] { uiState_SetUiMode(UI_MODE_IN_CALL); });
        tell(noteOf(6, NOTIFICATION_WARNING, "Not during a call"));
        EXPECT_EQ(heard(), "refused ");
    });
}

TEST(Popup, WhatIsSentIsFollowedToItsAnswer) {
    withRadio([] {
        const auto send = [](StatusKind kind) {
            tell(CallNotice{.call = signalling(kind)});
            return inUi([=] { dlg_ShowCallStatus(signalling(kind)); });
        };
        EXPECT_EQ(send(STATUS_KIND_CHECK), "Checking / Unit 2002 / Cancel");
        simPanel_Note();
        EXPECT_EQ(tell(CallFlag{.on = false}), "No answer / Cancel  Retry");
        simPanel_Note();
        press("left");
        EXPECT_EQ(screen_GetTopScreenId(), SCREEN_HOME);

        // It may be said to have failed twice, as another channel is chosen.
        send(STATUS_KIND_ALERT);
        tell(CallFlag{.on = false});
        tell(CallFlag{.on = false});
        EXPECT_EQ(tell(ChannelName{.entry = 2}).find("Retry"), std::string::npos);

        send(STATUS_KIND_INHIBIT);
        inUi([] { popup_ShowText(TEXT_BATTERY_LOW); });
        EXPECT_EQ(tell(CallFlag{.on = true}), "Battery low / Clear");
        EXPECT_EQ(press("left"), "Radio inhibited / OK");
        simPanel_Note();
        sim_RunFor(2300);
        EXPECT_EQ(screen_GetTopScreenId(), SCREEN_HOME);
        simPanel_Save("popups-sending");
    });
}

TEST(Popup, AStatusIsShownByItsWordsOrItsNumber) {
    Personality pages = pages_Default();
    pages.set(uiText_text, TEXT_STATUS_NUMBER, "Status %u%s%n");
    withRadio(
        [] {
            StatusReceived status{
                .statusKind = STATUS_KIND_STATUS, .status = 7, .sender = {.number = 2002}};
            EXPECT_EQ(tell(status), "Status from / Unit 2002 / Status 7 / OK");
            status.sender.name.set("Dispatcher");
            status.text.name.set("On my way");
            EXPECT_EQ(tell(status), "Status from / Dispatcher / On my way / OK");
            EXPECT_EQ(press("right"), HOME);
            tell(status);
            EXPECT_EQ(after(10'100), HOME);
        },
        pages);
}

TEST(Popup, TheUserFollowsAndChoosesTheBearer) {
    withRadio([] {
        sim_OverhearPers([](const TaskMessageBody& body) {
            const auto* request = sim_As<FunctionRequest>(body);
            if (request && request->function == FUNCTION_BEARER_CHOSEN)
                told += std::to_string(request->parameter);
        });
        EXPECT_EQ(tell(bearer(BEARER_AVAILABLE)), "Cellular is / available / Clear");
        simPanel_Note();
        tell(BearerNotice{
            .event = BEARER_AVAILABLE, .name = "Radio", .nameLength = 5, .networkKind = 1});
        tell(bearer(BEARER_CHOICE_AUTOMATIC));
        sim_RunFor(2200);
        EXPECT_EQ(inUi([] { screen_OpenNow(nullptr, SCREEN_NETWORK); }),
                  "Network / [Automatic] / Radio / Cellular / Back  Select");
        simPanel_Note();
        press("down down right");
        EXPECT_EQ(heard(), "1");
        EXPECT_EQ(tell(bearer(BEARER_SWITCH_BEGINS)), "Changing to / Cellular / Clear");
        EXPECT_EQ(tell(bearer(BEARER_SWITCH_FAILED, 3)), "Changing to / Cellular / Clear");
        EXPECT_EQ(tell(bearer(BEARER_SWITCH_FAILED, 7)), "Could not change / to Cellular / Clear");
        EXPECT_EQ(tell(bearer(BEARER_IN_USE)), "Network: Cellular / Clear");
        simPanel_Note();
        EXPECT_EQ(after(2200), HOME);
        simPanel_Save("popups-bearers");
    });
}

TEST(Popup, BluetoothTellsItsNewsAndAsksBeforeItPairs) {
    withRadio([] {
        sim_OverhearPers([](const TaskMessageBody& body) {
            if (const auto* request = sim_As<BluetoothRequest>(body)) {
                told += std::to_string(request->operation) + ":" + std::to_string(request->device) +
                        " ";
            }
        });
        for (uint32_t event = 0; event < 26; event++) {
            const std::string text =
                inUi([=] { dlg_ShowLinkEvent(BtNews{event}, "Headset", 2, BT_LINK_NONE); });
            if (text != HOME) simPanel_Note();
            EXPECT_EQ(after(10'100), HOME) << event;
        }
        EXPECT_EQ(heard(), "");
        inUi([] { dlg_ShowLinkEvent(BT_NEWS_CALLS, "Headset", 0, BT_LINK_NONE); });
        press("left");
        inUi([] { dlg_ShowLinkEvent(BT_NEWS_CALLS, "Headset", 0, BT_LINK_NONE); });
        press("right");
        EXPECT_EQ(heard(), "21:0 21:1 ");

        inUi([] { dlg_ShowLinkEvent(BT_NEWS_CONNECTED, "Headset", 0, BT_LINK_NONE); });
        EXPECT_EQ(inUi([] { dlg_ShowLinkEvent(BT_NEWS_RECONNECTED, "Headset", 2, BT_LINK_NONE); }),
                  "Connected to / Headset / Clear");
        EXPECT_EQ(after(2000), "2 devices / connected / Clear");
        EXPECT_EQ(after(2200), HOME);
        EXPECT_EQ(inUi([] { dlg_OnLinkRequest(BT_REPORT_CONNECTS_COMPUTER, "Headset"); }),
                  HOME);  // nobody looks at Bluetooth
        EXPECT_EQ(inUi([] { dlg_OnLinkRequest(BT_REPORT_ASKS_USER, "Phone"); }),
                  "Let Phone / connect? / No  Yes");
        simPanel_Note();
        simPanel_Save("popups-bluetooth");
    });
}

TEST(Popup, ALongTextScrollsInItsDialog) {
    withRadio([] {
        EXPECT_EQ(
            inUi([] { dialog_ShowForAWhile(SCREEN_OWN_NAME, "r1\nr2\nr3\nr4\nr5\nr6\nr7", 5000); }),
            "r1 / r2 / r3 / r4 / r5 / Back");
        EXPECT_EQ(press("up down down down"), "r3 / r4 / r5 / r6 / r7 / Back");
        EXPECT_EQ(after(4000), HOME);
    });
}

// It also writes the sheets that a person looks at.
TEST(Popup, EveryOneOpensWithAllItsWordsAndTakesAllKeys) {
    Personality pages = pages_Default();
    pages.set(display_pagesWrap, 0, 0, 0);  // a key that a popup leaves over stays on the channel
    withRadio([] {
        for (uint32_t id = SCREEN_HOME; id < SCREEN_SUBMENU; id++) {
            const ScreenId screen{id};
            if (menu_GetEntryKind(screen) != SCREEN_KIND_POPUP || screen == SCREEN_CHANGE_MODE)
                continue;
            for (const char* keys : {"left", "down up right", "talk"}) {
                const std::string text = inUi([=] { popup_Show(screen, TEXT_IS_BUSY); });
                EXPECT_EQ(text.find(".."), std::string::npos) << id << ": " << text;
                if (keys == std::string("left") && screen_GetTopScreenId() == screen)
                    simPanel_Note();
                if (screen == SCREEN_UPDATE_ACTIVATE || screen == SCREEN_UPDATE_ROLL_BACK)
                    keys = "left";
                press(keys);
                inUi([] {
                    while (screen_GetTopScreenId() != SCREEN_HOME)
                        screen_Close(screen_GetTopWindow());
                });
            }
        }
        simPanel_Save("popups-screens");
    });
    withRadio(
        [] {
            for (const uint32_t kind : {3, 4, 5}) {
                inUi([=] { dlg_OpenProgress(kind); });
                simPanel_Note();
                EXPECT_EQ(inUi(dlg_DismissScreen423), HOME);
            }
            for (const ScreenId screen :
                 {SCREEN_CONTRAST, SCREEN_UNIT_ADDRESS, SCREEN_ALL_GROUPS_ON, SCREEN_ALL_GROUPS_OFF,
                  SCREEN_LINK_CONFIRM}) {
                inUi([=] { screen_OpenNow(nullptr, screen); });
                simPanel_Note();
                EXPECT_EQ(press("left"), HOME) << screen;
            }
            simPanel_Save("popups-dialogs");
        },
        pages);
}
