// Where the radio and others are, on the display.
#include "ui/pages/posPage.h"

#include "gps/reports/remoteUnits.h"
#include "pers/interface/lineMessages.h"
#include "settings/controls.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/screens.h"
#include "sim/board/gnssChip.h"
#include "sim/testing/radioUser.h"

namespace {

// One for each code that a personality may list, but for those of a clock.
constexpr const char* OWN_PAGES[] = {
    "UTM 30N  Fix / Easting  699640 / Northing  5709581 / Back",
    "Position  Fix / N  51°30'07.4\" / W  00°07'24.4\" / Back",
    "Position  Fix / N  51.502056° / W  0.123456° / Back",
    "Position  Fix / Speed  037 km/h / Course  045° / Back",
    "Position  Fix / Altitude  400 m / Back",
    "MGRS  Fix / Zone  30U / Reference  XC 996095 / Back",
    "MGRS square  Fix / 30U XC / 99640 09581 / Back",
    "MGRS  Fix / Zone  30U XC / Reference  996095 / Back",
    "Position  Fix / N  51° 30.1234' / W  00° 07.4074' / Back",
};
constexpr const char* UNITS_PAGES[] = {
    "UTM 55S  Fix / Easting  349861 / Northing  5792805 / Cancel  Add",
    "Unit's position  Fix / S  38°00'00.0\" / E 145°17'24.0\" / Cancel  Add",
    "Unit's position  Fix / S  38.000000° / E 145.290000° / Cancel  Add",
    "Unit's position  Fix / Speed  012 mph / Course  045° / Cancel  Add",
    "Unit's position  Fix / Altitude  1312 ft / Cancel  Add",
    "MGRS  Fix / Zone  55H / Reference  CT 498928 / Cancel  Add",
    "MGRS square  Fix / 55H CT / 49861 92805 / Cancel  Add",
    "MGRS  Fix / Zone  55H CT / Reference  498928 / Cancel  Add",
    "Unit's position  Fix / S  38° 00.0000' / E 145° 17.4000' / Cancel  Add",
    "Unit's position  Fix / Position received / 0 h 00 min 03 s / ago / Cancel  Add",
    "From here  Fix / Distance  8.47 mi / Bearing  145° / Cancel  Add",
};
constexpr uint32_t CODES[] = {1, 2, 3, 4, 5, 6, 7, 9, 10, 11, 13};

Personality withPages() {
    Personality pages = pages_Default();
    for (size_t i = 0; i < std::size(CODES); i++) pages.set(positionPage_code, i, 0, CODES[i]);
    return pages;
}

void hearUnit(uint32_t number = 2001, const std::string& latitude = "3800.0000") {
    UnitSentences heard{.number = number, .answerKind = 1};
    const std::string place = latitude + ",S,14517.4000,E,";
    const std::string fix = gnssChip_Sentence("GPGGA,120000," + place + "1,08,1,400,M,,,,") +
                            gnssChip_Sentence("GPRMC,120000,A," + place + "010.0,045.0,020127,,");
    heard.sentences.length = static_cast<uint16_t>(fix.copy(heard.sentences.text, fix.size()));
    osMsg_Send(TASK_ID_PERS, heard);
}

template <size_t Count>
void expectPages(const char* const (&expected)[Count]) {
    for (const char* page : expected) {
        EXPECT_EQ(simPanel_Text(), page);
        user_Presses("down");
    }
}

}  // namespace

TEST(PositionPages, TellThePlaceInAllForms) {
    user_WithRadio(
        [] {
            gnssChip_SetPlace({51.5020567, -0.1234567, 400, 20, 45});
            user_Waits(5000);
            user_Chooses("Position");
            user_Waits(3000);
            expectPages(OWN_PAGES);
        },
        withPages());
}

TEST(PositionPages, TellWhereAnotherRadioIs) {
    Personality pages = withPages();
    pages.set(options_imperial, 0, 0, 1);
    user_WithRadio(
        [] {
            gnssChip_SetPlace({-37.9, 145.2});
            user_Waits(5000);
            hearUnit();
            EXPECT_EQ(user_Waits(500), "Position of / 2001 / Back  Locate");
            user_Presses("right");
            expectPages(UNITS_PAGES);
        },
        pages);
}

TEST(PositionPages, TheOwnPlaceStaysBeneathThatOfAnotherRadio) {
    user_WithRadio([] {
        gnssChip_SetPlace({51.5020567, -0.1234567});
        user_Waits(5000);
        user_Chooses("Position");
        user_Waits(3000);
        hearUnit();
        user_Waits(500);
        user_Presses("right");
        for (int i = 0; i < 12; i++) {
            EXPECT_NE(user_Waits(250).find(" / S  38°00'00.0\" / E 145"), std::string::npos);
        }
        user_Presses("left");
        EXPECT_EQ(user_Waits(1000), OWN_PAGES[1]);
    });
}

// It would go on with the place of the one above.
TEST(PositionPages, ThePlaceOfOneRadioClosesWithThatOfAnotherAboveIt) {
    user_WithRadio([] {
        const std::string home = user_Waits(5000);
        hearUnit();
        user_Waits(500);
        user_Presses("right");
        hearUnit(2002, "1000.0000");
        user_Waits(500);
        EXPECT_NE(user_Presses("right").find("S  10°00'00.0\""), std::string::npos);
        user_Presses("left");
        EXPECT_EQ(user_Waits(1000), home);
    });
}

TEST(PositionPages, ARadioWithoutAReceiverSaysThatThereIsNone) {
    Personality pages = pages_Default();
    pages.set(gps_on, 0, 0, 0);
    user_WithRadio([] { EXPECT_EQ(user_Chooses("Position"), "Not available / Clear"); }, pages);
}

namespace {

Personality withPlaceLine() {
    Personality pages = pages_Default();
    constexpr uint16_t LINE = 3;
    pages.set(ioLine_function, LINE, 0, INPUT_FN_POSITION_UPDATES);
    return pages;
}

}  // namespace

// It would go on to name the place where he was then.
TEST(PositionPages, ThePlaceThatALineShowsLeavesTheDisplayWithIt) {
    user_WithRadio(
        [] {
            user_Waits(5000);
            for (const bool userLeaves : {false, true}) {
                EXPECT_TRUE(user_Does("line 34 1").starts_with("Position  Fix")) << userLeaves;
                if (userLeaves) user_Presses("left");
                EXPECT_EQ(user_Does("line 34 0"), USER_HOME);
            }
            user_Does("line 34 1");
            user_Presses("f3");
            EXPECT_EQ(user_Does("line 34 0"), "Low power on / Clear");
            EXPECT_EQ(user_Waits(3000), USER_HOME);
        },
        withPlaceLine());
}

TEST(PositionPages, ALineThatShowsAPlaceLeavesItsUserWhatHeTypes) {
    for (const bool hasReceiver : {true, false}) {
        Personality pages = withPlaceLine();
        pages.set(gps_on, 0, 0, hasReceiver);
        user_WithRadio(
            [] {
                const std::string typed = user_Presses("2 3 4");
                user_Does("line 34 1");
                user_Waits(3000);
                EXPECT_EQ(user_Does("line 34 0"), typed);
            },
            pages);
    }
}
