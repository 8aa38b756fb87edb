// A stranger opens every row of the default menus, on every kind of channel. The test also writes
// the sheets of all these screens, for a person to look at.
#include "pers/core/persNotices.h"
#include "pers/lists/list.h"
#include "platform/osHeap.h"
#include "settings/powerUp.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simController.h"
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
            EXPECT_NE(shown, "");
            for (const char* deadEnd :
                 {"Not available", "Not on this", "No entries", "  Menu", "%"}) {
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

// All rows that open something else than a menu, as user_Chooses() takes them.
void collectRows(const std::string& path, std::vector<std::string>& rows) {
    const MenuRecord menu = screen_GetPrivate<MenuRecord>(screen_GetTopWindow());
    for (const MenuLine& line : std::span(menu.lines, menu.count)) {
        if (line.target == SCREEN_SUBMENU) {
            simPanel_Press("right");
            collectRows(path + line.text + "/", rows);
            simPanel_Press("left");
        } else if (line.target != SCREEN_DISPLAY_TEST && line.target != SCREEN_KEY_TEST) {
            rows.push_back(path + line.text);
        }
        simPanel_Press("down");
    }
}

size_t openLists() {
    size_t count = 0;
    for (uint8_t slot = 0; slot < LIST_SLOTS; slot++) count += list_SlotValue(slot) != LIST_NONE;
    return count;
}

void walkAll(const std::string& name) {
    const std::string home = user_Waits(0);
    const size_t lists = openLists(), blocks = osHeap_statistics.blocks;
    simPanel_Press("right");
    walk("");
    EXPECT_EQ(user_Presses("left"), home);
    EXPECT_EQ(openLists(), lists);
    constexpr size_t KEPT_ON_PURPOSE = 10;  // timers that are made at their first use
    EXPECT_LE(osHeap_statistics.blocks, blocks + KEPT_ON_PURPOSE);
    simPanel_Save(name);
}

// What is shown once the last letter counts and the popup behind it has gone.
std::string types(const char* keys) {
    simPanel_Press(keys);
    return user_Waits(2500);
}

}  // namespace

TEST(MenuWalk, NoRowIsADeadEndOnAChannel) {
    const std::pair<const char*, uint16_t> channels[] = {
        {"walkAnalog", 0}, {"walkSelective", 5}, {"walkDmr", SIM_DMR_DIRECT}};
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
                             sim_RunFor(6000);  // it says first who it is
                             walkAll(std::string("walk-") + name);
                         }});
    }
}

TEST(MenuWalk, AContactIsCopiedAgainAndKeepsItsMenu) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    const auto copies = [](const char* keys) {
        user_Chooses("Contacts");
        user_Presses(keys);
        user_Chooses("Copy to mine");
        if (simPanel_WaitFor("Replace", 500)) user_Presses("right");
        EXPECT_TRUE(simPanel_WaitFor("Contact copied")) << simPanel_Text();
        user_Waits(3000);
        user_Presses("left left");
    };
    const auto rows = [] {
        std::string all;
        const MenuRecord menu = screen_GetPrivate<MenuRecord>(screen_GetTopWindow());
        for (const MenuLine& line : std::span(menu.lines, menu.count))
            all += std::string(line.text) + ", ";
        return all;
    };
    user_WithRadio(
        [&] {
            copies("right");
            copies("right");
            EXPECT_EQ(simDmr_Count(user_Chooses("My contacts"), "Base"), 1u) << simPanel_Text();
            user_Presses("right");
            const std::string offered = rows();
            EXPECT_NE(offered.find("Change number"), std::string::npos) << offered;
            user_Chooses("New contact");
            user_Presses("left");
            EXPECT_EQ(rows(), offered);
            user_Presses("left left left");

            copies("down right");  // a group, whose number can't be typed
            user_Chooses("My contacts");
            user_Presses("down right");
            EXPECT_EQ(rows().find("Change number"), std::string::npos) << rows();

            // The list goes to another contact, and the menu isn't for that one.
            osMsg_Send(TASK_ID_PERS, UserDirectoryNotice{{.locate = true, .item = 0}});
            EXPECT_NE(user_Waits(500).find("[Base]"), std::string::npos) << simPanel_Text();
        },
        pages);
}

// At a site any call of the group does, too.
TEST(MenuWalk, ANewContactThatACallInterruptsGoesOnLater) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    const auto isInterrupted = [] {
        screen_PostSignal805A();
        EXPECT_EQ(user_Waits(1000), "DMR direct / Digital / Zones  Menu");
        user_Chooses("My contacts");
    };
    user_WithRadio(
        [&] {
            user_Chooses("My contacts");
            types("right 2 6");
            isInterrupted();
            types("right right 2 0 0");
            isInterrupted();
            EXPECT_EQ(types("right right 2 right"), "My contacts / [Am] / Back  Options");
            user_Presses("right");
            EXPECT_EQ(user_Chooses("Details"), "Am / Unit / 2002 / Back");
            user_Presses("left");
            user_Chooses("New contact");
            EXPECT_EQ(simPanel_Text().find("Am"), std::string::npos) << simPanel_Text();
            types("3 up left");  // he gives it up
            user_Chooses("New contact");
            EXPECT_EQ(simPanel_Text(), "Name  Abc / Back  OK");

            types("3 right 2 0 0");
            isInterrupted();
            user_Presses("right");
            user_Chooses("New contact");
            types("left left");  // and this one, whose number he has typed, too
            user_Chooses("New contact");
            EXPECT_EQ(types("3 right"), "Number  123 / Back");

            types("0 right");  // is refused
            EXPECT_EQ(simPanel_Text(), "123  1/34 / 0 / Clear  Save");
            isInterrupted();
            user_Presses("right");
            EXPECT_EQ(user_Chooses("New contact"), "abc  1/32 / D / Clear  OK");
        },
        pages);
}

TEST(MenuWalk, OwnContactsAndDevicesAreNamedByTheKeys) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    user_WithRadio(
        [&] {
            user_Chooses("My contacts");
            EXPECT_EQ(types("right 2 6 right 2 0 0 2 right"), "My contacts / [Am] / Back  Options");
            user_Presses("right");
            user_Chooses("Change name");
            EXPECT_EQ(types("3 right"), "My contacts / [Amd] / Back  Options");
            user_Presses("right");
            user_Chooses("Change number");
            types("left 3 right");
            user_Presses("right");
            EXPECT_EQ(user_Chooses("Details"), "Amd / Unit / 2003 / Back");
            user_Presses("left");
            user_Chooses("Delete");
            EXPECT_EQ(types("right"), "My contacts / [No contacts yet] / Back  Add");

            user_Presses("left");
            user_Does("bt near Headset");
            user_Chooses("Bluetooth/Search");
            user_Waits(4000);
            types("right");
            user_Waits(3000);
            user_Chooses("Devices");
            user_Presses("right");
            user_Chooses("Name of the device");
            EXPECT_NE(types("7 right").find("Headsetp"), std::string::npos) << simPanel_Text();
        },
        pages);
}

TEST(MenuWalk, WhoCallsIsSeenFromEveryRow) {
    constexpr uint32_t BEGIN_MS = 50'000, PERIOD_MS = 20'000;
    constexpr size_t CALLS = 40;  // more than there are rows
    const auto user = [] {
        std::vector<std::string> rows;
        simPanel_Press("right");
        collectRows("", rows);
        simPanel_Press("left");
        EXPECT_LE(rows.size(), +CALLS);
        uint32_t callMs = BEGIN_MS;
        for (const std::string& row : rows) {
            user_Chooses(row);
            const std::string opened = simPanel_Text();
            sim_RunUntil(callMs);
            callMs += PERIOD_MS;
            EXPECT_TRUE(simPanel_WaitFor("Call alert / Base / End  Answer"))
                << row << " shows " << opened << ", then " << simPanel_Text();
            while (!simPanel_Text().ends_with("  Menu")) simPanel_Press("left");
        }
    };
    const auto colleague = [] {
        SimController port;
        for (uint32_t i = 0; i < CALLS; i++) {
            sim_RunUntil(BEGIN_MS + i * PERIOD_MS);
            port.send("d912001");
        }
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, user), simDmr_Radio(SIM_DMR_DIRECT, colleague)});
}
