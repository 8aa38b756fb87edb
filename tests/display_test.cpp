// What the display says while other things happen, worked by the keys of a whole radio.
#include <algorithm>

#include "pers/interface/clockMessages.h"
#include "pers/interface/controllerMessages.h"
#include "sim/board/gnssChip.h"
#include "sim/testing/radioUser.h"

TEST(Display, TimeAndDateBelongTogether) {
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

TEST(Display, APositionIsShownAfterAPopupThatEndsInTime) {
    user_WithRadio([] {
        UnitSentences heard{.number = 2001, .answerKind = 1};
        const std::string_view fix = "$GPGGA,120000,4731.0,N,00815.0,E,1,08,1,400,M,,,,*00";
        heard.sentences.length = static_cast<uint16_t>(fix.copy(heard.sentences.text, fix.size()));
        EXPECT_EQ(user_Presses("f2"), "Scanning on / Clear");
        osMsg_Send(TASK_ID_PERS, heard);
        EXPECT_TRUE(simPanel_WaitFor("Position of / 2001", 5000)) << simPanel_Text();
    });
}
