// A stranger opens every row of the default menus, on every kind of channel. The test also writes
// the sheets of all these screens, for a person to look at.
#include "pers/lists/list.h"
#include "platform/osHeap.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simSite.h"
#include "sim/testing/trunkedRadios.h"
#include "ui/screens/menu.h"

namespace {

// Opens every row of the menu that is on the screen, and goes back to it.
void walk(const std::string& path) {
    const MenuRecord menu = screen_GetPrivate<MenuRecord>(screen_GetTopWindow());
    for (const MenuLine& line : std::span(menu.lines, menu.count)) {
        const std::string row = path + line.text;
        SCOPED_TRACE(row);
        // These two take every key; they have tests of their own.
        if (line.target != SCREEN_DISPLAY_TEST && line.target != SCREEN_KEY_TEST) {
            simPanel_Press("right");
            const std::string shown = user_Waits(USER_FRAME_MS);
            printf("DBG %s: %s\n", row.c_str(), shown.c_str());
            EXPECT_NE(shown, "");
            for (const char* deadEnd : {"Not available", "Not on this", "No entries", "  Menu", "%"}) {
                EXPECT_EQ(shown.find(deadEnd), std::string::npos) << shown;
            }
            if (line.target == SCREEN_SUBMENU) walk(row + "/");
            simPanel_Press("left");
        }
        ASSERT_EQ(screen_GetTopScreenId(), menu.screenId) << simPanel_Text();
        EXPECT_NE(simPanel_Text().find("[" + std::string(line.text) + "]"), std::string::npos);
        simPanel_Press("down");
    }
}

size_t openLists() {
    size_t count = 0;
    for (uint8_t slot = 0; slot < LIST_SLOTS; slot++) count += list_SlotValue(slot) != LIST_NONE;
    return count;
}

void walkAll(const std::string& name) {
    const size_t lists = openLists();
    const std::string home = user_Waits(0);
    printf("DBG ==== %s\n", home.c_str());
    simPanel_Press("right");
    walk("");
    EXPECT_EQ(user_Presses("left"), home);
    EXPECT_EQ(openLists(), lists);
    simPanel_Save(name);
}

}  // namespace

TEST(MenuWalk, NoRowIsADeadEndOnAChannel) {
    const std::pair<const char*, uint16_t> channels[] = {
        {"walkAnalog", 0}, {"walkSelective", 4}, {"walkDmr", SIM_DMR_DIRECT}};
    for (const auto& [name, channel] : channels) {
        SCOPED_TRACE(name);
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, channel);
        user_WithRadio([name = name] { walkAll(name); }, pages);
    }
}

TEST(MenuWalk, NoRowIsADeadEndAtASite) {
    for (const auto& [name, system] : {std::pair{"mpt", SIM_MPT}, {"dmr", SIM_DMR}}) {
        SCOPED_TRACE(name);
        const SimSite site(name);
        sim_TrunkedFleet(system, {[name = name](TrunkedRadio& radio) {
                             ASSERT_TRUE(radio.awaitService());
                             sim_RunFor(3000);
                             walkAll(std::string("walk-") + name);
                         }});
    }
}
