// Live values, the clock, the key test and the pages of a position, in a whole radio.
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/positionMessages.h"
#include "sim/board/adcChip.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simSignalling.h"
#include "ui/engine/uiState.h"
#include "ui/popups/popup.h"

TEST(ValuePopup, FollowsWhatItMeasures) {
    user_WithRadio([] {
        user_Chooses("Radio info/Signal");
        panel_Do("carrier 440.1 -80");
        EXPECT_EQ(user_Waits(2000), "Signal / RSSI: -80 dBm / Back");
        panel_Do("carrier off");
        user_Presses("left");
        EXPECT_EQ(user_Chooses("Frequencies"),
                  "Frequencies / Out 440.100000 MHz / In  440.100000 MHz / Back");
        user_Presses("left");
        EXPECT_EQ(user_Chooses("Battery"), "Battery / 7.5 V / Back");
        panel_Do("supply 7100");
        EXPECT_EQ(user_Waits(9000), "Battery / 7.1 V / Back");
        simPanel_Save("values");
    });
}

TEST(ValuePopup, TheUserIsToldWhenTheBatteryIsLow) {
    user_WithRadio([] {
        EXPECT_EQ(uiState_BatteryBars(), 2);
        panel_Do("supply 6900");
        bool told = false;
        for (int i = 0; i < 20 && !told; i++) told = user_Waits(500).starts_with("Battery low");
        EXPECT_TRUE(told);
        EXPECT_EQ(uiState_BatteryBars(), 0);
    });
    panel_Do("supply 6500");  // it was so before the radio went on
    user_WithRadio([] { EXPECT_TRUE(simPanel_WaitFor("Battery low")) << simPanel_Text(); });
    panel_Do("supply 7500");
}

TEST(ValuePopup, WhoseBatteryEndsAmidHisWordsReadsThatItIsEmpty) {
    user_WithRadio([] {
        panel_Do("key talk down");
        sim_RunFor(1000);
        EXPECT_EQ(user_Does("supply 5900"), "Battery empty / Clear");
        panel_Do("supply 7500");
    });
}

TEST(ValuePopup, TheUserIsToldToCheckTheAntenna) {
    user_WithRadio([] {
        adcChip_Set(ADC_INPUT_TRANSMIT_SENSE, 100);
        EXPECT_EQ(user_Does("talk on"), "Check the antenna / Clear");
        panel_Do("talk off");
        sim_NewErrors();  // the service is told as well
    });
}

TEST(ValuePopup, TheClockTakesOnlyATimeThatExists) {
    user_WithRadio([] {
        user_Chooses("Radio info/Clock");
        EXPECT_EQ(user_Presses("right 2 3 5 9 3 1 0 right"),
                  "Clock / Time  23:59 / Date  31.0-.20-- / Clear");
        EXPECT_EQ(user_Presses("2 2 7 right"), "No such time or / date / Clear");
        user_Waits(3000);
        const std::string set = user_Presses("left left left left 1 2 2 7 right");
        EXPECT_TRUE(set.starts_with("Clock / 23:59:0")) << set;
        EXPECT_TRUE(set.ends_with("31.12.2027 / Back  Change")) << set;
        simPanel_Save("clock");
    });
}

TEST(ValuePopup, ASiteStandsInTheListByItsChannelAlsoWhereThatHasTimeslots) {
    simSignalling_Run(SIM_DMR, [] {
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { screen_OpenNow(nullptr, SCREEN_NEIGHBOURS); });
        const NeighbourList sites{.count = 2,
                                  .entries = {{0x1237, 0x4005, 700}, {0x123B, 0x4015, 930}}};
        EXPECT_EQ(user_IsTold(sites), "5 1237  -70 dBm* / 21 123B  -93 dBm / Back  Refresh");
    });
}

TEST(ValuePopup, InTheKeyTestNoKeyDoesAnything) {
    user_WithRadio([] {
        user_Chooses("Radio info/Key test");
        EXPECT_EQ(user_Presses("5 f1"), "Key test / 5 released / F1 pressed / F1 released / Exit");
        user_Does("key talk down");
        EXPECT_TRUE(panel_Do("air").text.starts_with("nobody sends"));
        user_Does("key talk up");
        EXPECT_EQ(user_Does("selector 4"),
                  "Key test / Talk pressed / Talk released / Selector 4 / Exit");
        EXPECT_EQ(user_Presses("left left left"), USER_HOME);
        user_Does("key talk down");
        EXPECT_FALSE(panel_Do("air").text.starts_with("nobody sends"));
    });
}

// As a colleague's call does on a DMR channel, whom the user then answers.
TEST(ValuePopup, WhateverCoversTheKeyTestLeavesTheKeysTheirUse) {
    user_WithRadio([] {
        user_Chooses("Radio info/Key test");
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { popup_ShowTextFor(TEXT_ONE_MOMENT, 5000); });
        user_Waits(500);
        user_Does("key talk down");
        EXPECT_FALSE(panel_Do("air").text.starts_with("nobody sends"));
    });
}

TEST(ValuePopup, TheEmergencyKeyUnderTestCallsNobodyWhateverCoversTheTest) {
    user_WithRadio([] {
        user_Chooses("Radio info/Key test");
        user_Does("key emergency down");
        osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { popup_ShowTextFor(TEXT_ONE_MOMENT, 5000); });
        user_Waits(3000);
        EXPECT_EQ(uiState_Emergency(), UI_EMERGENCY_NONE);
    });
}

// As man-down makes it meanwhile.
TEST(ValuePopup, TheEmergencyKeyUnderTestEndsNoCallForHelp) {
    user_WithRadio([] {
        user_Chooses("Radio info/Key test");
        user_Does("key emergency down");
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        user_Waits(3000);
        EXPECT_NE(uiState_Emergency(), UI_EMERGENCY_NONE);
    });
}

TEST(PositionPage, ShowsOneFixInEachForm) {
    user_WithRadio([] {
        constexpr OwnPosition london{.fix = {.status = 1,
                                             .hour = 12,
                                             .minute = 3,
                                             .second = 4,
                                             .year = 26,
                                             .month = 5,
                                             .day = 6,
                                             .latitude = {51, 30, 1234, 1},
                                             .longitude = {0, 7, 6543, 4}},
                                     .hasRmc = true,
                                     .hasGga = true};
        user_Chooses("Position");
        sim_NewErrors();
        for (const char* page : {"Position  Fix / N  51°30'07.4\" / W  00°07'39.2\" / Back",
                                 "UTM 30N  Fix / Easting  699355 / Northing  5709570 / Back",
                                 "MGRS  Fix / Zone  30U / Reference  XC 993095 / Back",
                                 "Position  Fix / Time  12:03:04 / Date  06.05.26 / Back"}) {
            EXPECT_EQ(user_IsTold(london), page);
            simPanel_Press("down");
        }
        simPanel_Save("position");
    });
}

TEST(PositionPage, BecomesATextOfTheLettersThatTheSystemHas) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        simSignalling_Run(system, [=] {
            sim_RunFor(8000);
            user_Does("gnss fix 47.5 8.25");
            user_Chooses("Position");
            user_Waits(2000);
            EXPECT_EQ(
                user_Presses("right"),
                system == SIM_MPT
                    ? "Text / N  47 30'00.0\" / E  08 15'00.0\" / Back  Edit  Send"
                    : "Text / N  47\u00B030'00.0\" / E  08\u00B015'00.0\" / Back  Edit  Send");
        });
    }
}
