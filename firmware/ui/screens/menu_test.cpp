#include "ui/screens/menu.h"

#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "platform/osClock.h"
#include "settings/screens.h"
#include "sim/cpu/clock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simController.h"

TEST(Menu, RowsThatLeadNowhereAreLeftOut) {
    Personality pages = pages_Default();
    constexpr uint16_t CHANNELS = 2, ZONES = 5, SCAN_LISTS = 9;
    pages.set(menuRow_screen, CHANNELS, 0, SCREEN_MAIN_MENU);  // in a circle
    pages.set(menuRow_screen, SCAN_LISTS, 0, 5);               // a number without a screen
    pages.set(menuRow_screen, ZONES, 0, SCREEN_LAST + 1);
    user_WithRadio(
        [] {
            const std::string shown = user_Presses("right");
            EXPECT_TRUE(shown.starts_with("Menu / [Scan]")) << shown;
            EXPECT_EQ(user_Chooses("Scan"), "Scan / [Scanning] / Back  Select");
        },
        pages);
}

TEST(Menu, ItsRowsFollowTheChannelWhileItIsOpen) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    user_WithRadio(
        [] {
            SimController controller;
            const std::string shown = user_Chooses("Calls");
            EXPECT_TRUE(shown.starts_with("Calls / [Call a unit]")) << shown;
            controller.send("g010001");
            EXPECT_TRUE(simPanel_WaitFor("Calls / [Send tones] / Back")) << simPanel_Text();
        },
        pages);
}

// While a colleague talks there are no texts and statuses, say.
TEST(Menu, TheCursorComesBackWithItsRow) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    user_WithRadio(
        [] {
            SimController controller;
            user_Chooses("Calls");
            const std::string shown = user_Presses("down");
            EXPECT_TRUE(shown.starts_with("Calls / Call a unit / [Call a group]")) << shown;
            controller.send("g010001");
            EXPECT_TRUE(simPanel_WaitFor("Calls / [Send tones] / Back")) << simPanel_Text();
            controller.send("g020001");
            EXPECT_TRUE(simPanel_WaitFor("Calls / Call a unit / [Call a group]"))
                << simPanel_Text();

            // Unless he has chosen another one meanwhile.
            user_Presses("left down down");
            controller.send("g010001");
            EXPECT_TRUE(simPanel_WaitFor("[Bluetooth]")) << simPanel_Text();
            user_Waits(200);
            user_Presses("right left");
            controller.send("g020001");
            EXPECT_TRUE(simPanel_WaitFor("Statuses / Call log / Position / [Bluetooth]"))
                << simPanel_Text();
        },
        pages);
}

TEST(Menu, AnOpenOneKeepsUpWithNoticesThatComeByTheHundred) {
    user_WithRadio([] {
        user_Presses("right");
        simClock_Seed(1);  // from now on the radio's work takes time
        const uint64_t beganMs = osClock_Milliseconds();
        for (int i = 0; i < 100; i++) osMsg_Send(TASK_ID_UIMMI_ENGINE, FunctionIndication{});
        sim_RunFor(0);
        EXPECT_LT(osClock_Milliseconds() - beganMs, 200u);
    });
}

TEST(Menu, ASettingFollowsTheRadioWhileItsMenuIsOpen) {
    Personality pages = pages_Default();
    constexpr uint16_t REPEATER = 2;
    pages.set(powerUp_channel, 0, 0, REPEATER);
    user_WithRadio(
        [] {
            SimController controller;
            const auto tickedItem = [] {
                return screen_GetPrivate<MenuRecord>(screen_GetTopWindow()).params.menu.current;
            };
            const std::string shown = user_Chooses("Settings/Talk-around");
            EXPECT_EQ(shown, "Talk-around / [Off] / On / Back  Select");
            const uint32_t off = tickedItem();
            pers_Post(FunctionRequest{.function = FUNCTION_TALK_AROUND, .action = FUNCTION_ON});
            user_Waits(USER_FRAME_MS);
            EXPECT_NE(tickedItem(), off);
            controller.send("g010001");  // a channel without a repeater
            EXPECT_TRUE(simPanel_WaitFor("Settings / ")) << simPanel_Text();
            EXPECT_EQ(simPanel_Text().find("Talk-around"), std::string::npos) << simPanel_Text();
        },
        pages);
}

TEST(Menu, AFleetMayOfferToTalkHandsFree) {
    Personality pages = pages_Default();
    constexpr uint16_t CHANNELS = 2;
    pages.set(menuRow_screen, CHANNELS, 0, SCREEN_HANDS_FREE);
    user_WithRadio(
        [] {
            EXPECT_EQ(user_Chooses("Channels"), "Hands-free / [Off] / On / Back  Select");
            user_Presses("down right left");
            user_Does("speak on");
            EXPECT_FALSE(panel_Do("air").text.starts_with("nobody sends"));
            user_Does("speak off");
            user_Waits(3000);
            EXPECT_EQ(user_Chooses("Channels"), "Hands-free / Off / [On] / Back  Select");
        },
        pages);
}

TEST(Menu, AnOutputThatIsSwitchedSaysSo) {
    constexpr uint32_t FOURTH = 16, SIXTH = 49;
    OutputReport horn{.function = SIXTH, .isOn = true};
    horn.name.set("Horn");
    const std::pair<OutputReport, const char*> cases[] = {
        {horn, "Horn / is on"},
        {{.function = FOURTH, .hasChanged = true, .isOn = true, .isToBeShown = true},
         "Fn4 Output / switched on / Clear"},
        {{.function = FOURTH, .hasChanged = true, .isPress = true, .isToBeShown = true},
         "Output / Fn4 Output / switched off / Clear"},
        {{.function = FOURTH,
          .hasChanged = true,
          .isOn = true,
          .isPress = true,
          .followsPress = true,
          .isToBeShown = true},
         "Fn4 Output / switched on"},
        {{.function = FOURTH, .hasChanged = true, .isPress = true, .followsPress = true},
         "Simplex / Local / Zones  Menu"},
    };
    user_WithRadio([&] {
        for (const auto& [report, shown] : cases) {
            EXPECT_EQ(user_IsTold(report), shown);
            if (!report.followsPress) user_Waits(5000);
        }
    });
}
