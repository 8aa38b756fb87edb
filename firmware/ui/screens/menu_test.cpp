#include "ui/screens/menu.h"

#include "sim/testing/radioUser.h"
#include "storage/config/paramFields.h"

TEST(Menu, RowsThatLeadNowhereAreLeftOut) {
    Personality pages = pages_Default();
    constexpr uint16_t CHANNELS = 2, ZONES = 5;
    pages.set(menuRow_screen, CHANNELS, 0, SCREEN_MAIN_MENU);  // in a circle
    pages.set(menuRow_screen, ZONES, 0, SCREEN_LAST + 1);
    user_WithRadio(
        [] {
            const std::string shown = user_Presses("right");
            EXPECT_TRUE(shown.starts_with("Menu / [Scan]")) << shown;
        },
        pages);
}
