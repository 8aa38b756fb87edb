// A user goes through the menus while calls, texts, positions and devices come and go: between any
// two of his keys, on each kind of channel.
#include <random>

#include "pers/lists/list.h"
#include "pers/records/inbox.h"
#include "platform/osTaskHandler.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "ui/engine/uiState.h"
#include "ui/screens/menu.h"

namespace {

constexpr uint32_t KEYS = 120, CALM_MS = 70'000;

struct Scene {
    std::mt19937 chance;
    const SimSite* site;  // null: on a channel
    uint32_t texts;
    std::string logged;  // the item of the call log that the display has shown last
    std::string diary;

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    std::string oneOf(std::initializer_list<const char*> choices) {
        return choices.begin()[chance() % choices.size()];
    }
    void note(const std::string& what) { diary += what + "; " + simPanel_Text() + "\n"; }
};

void receive(uint32_t number) {
    InboxItem item{.itemKind = CALL_LOG_TEXT, .stores = true};
    const std::string text = "Text " + std::to_string(number) + ".";
    item.sender.name.set("Unit 2002");
    item.sender.number = 2002;
    item.address.ident = 2002;
    strcpy(item.text, text.c_str());
    item.textLength = static_cast<uint16_t>(text.size());
    recQueue_Add(item);
}

// --- What happens to the radio

void happen(Scene& scene) {
    const auto panel = [&](const std::string& command) {
        scene.note("  " + command);
        panel_Do(command.c_str());
    };
    const uint32_t kind = scene.upTo(scene.site ? 13 : 8);
    if (kind <= 1) {
        scene.note("  text " + std::to_string(++scene.texts));
        osMsg_Call<receive>(TASK_ID_PERS, scene.texts);
    } else if (kind == 2) {
        panel(scene.oneOf(
            {"bt near Headset", "bt away Headset", "bt connect Headset", "bt drop Headset"}));
    } else if (kind == 3) {
        panel(scene.oneOf({"gnss fix 48.1 11.5", "gnss nofix"}));
    } else if (kind == 4) {
        panel(scene.oneOf({"carrier 441.5 -70", "carrier off", "carrier 430.1 -60"}));
    } else if (kind == 5) {
        panel("selector " + std::to_string(1 + scene.upTo(5)));
    } else if (kind == 6) {
        panel("knob " + std::to_string(scene.upTo(100)));
    } else if (kind == 7 || (kind == 8 && scene.site)) {  // no system knows a monitor
        scene.note("  a popup ends");
        sim_RunFor(2500);
    } else if (kind == 8) {
        panel("key f" + std::to_string(1 + scene.upTo(2)));
    } else {
        const std::string line = scene.oneOf(
            {"call 2001", "call 101", "call all", "clear", "clear", "text 2001 Hello",
             "status 2001 3", "level -130", "level -70", "level -70", "stun 2001", "revive 2001",
             "revive 2001", "groups 2001 102 103", "locate 2001", "reregister"});
        scene.note("  site: " + line);
        scene.site->type(line);
    }
}

// --- What the user must be able to rely on

// What he chooses is what he has read.
void examineChoice(Scene& scene) {
    const ScreenId screen = screen_GetTopScreenId();
    const std::string shown = simPanel_Text();
    if (screen == SCREEN_CALL_LOG) scene.logged = shown;
    if (screen == SCREEN_CALL_LOG_OPTIONS) {
        EXPECT_NE(scene.logged.find(uiState_CallLog().text), std::string::npos)
            << "the options are for another item than " << scene.logged;
    }
    if (screen_GetFocusKind() != SCREEN_KIND_MENU) return;
    const MenuRecord& menu = screen_GetPrivate<MenuRecord>(screen_GetTopWindow());
    EXPECT_NE(shown.find("[" + std::string(menu.lines[menu.selected].text) + "]"),
              std::string::npos)
        << "the display has another row: " << shown;
}

void examineScreen() {
    const std::string shown = simPanel_Text();
    EXPECT_NE(shown, "");
    EXPECT_EQ(shown.find("Not available"), std::string::npos) << shown;
}

size_t openLists() {
    size_t count = 0;
    for (uint8_t slot = 0; slot < LIST_SLOTS; slot++) count += list_SlotValue(slot) != LIST_NONE;
    return count;
}

void play(Scene& scene) {
    ASSERT_TRUE(simPanel_WaitFor("  Menu", 15'000)) << simPanel_Text();
    const size_t lists = openLists();
    for (uint32_t i = 0; i < KEYS && !testing::Test::HasFailure(); i++) {
        if (scene.upTo(2) == 0) happen(scene);
        sim_RunFor(scene.upTo(3) == 0 ? scene.upTo(1500) : USER_FRAME_MS);
        examineChoice(scene);
        const std::string key = scene.oneOf({"right", "right", "right", "right", "down", "down",
                                             "down", "down", "up", "left", "left", "f4", "5"});
        scene.note(key);
        simPanel_Press(key);
        sim_RunFor(USER_FRAME_MS);
        examineScreen();
    }
    scene.note("  calm");
    panel_Do("carrier off");
    if (scene.site) {
        for (const char* line : {"level -70", "clear", "revive 2001"}) {
            scene.site->type(line);
            sim_RunFor(1000);
        }
    }
    sim_RunFor(CALM_MS);
    for (int i = 0; i < 4 && !simPanel_Text().ends_with("  Menu"); i++) user_Presses("left");
    const std::string home = simPanel_Text();
    EXPECT_TRUE(home.ends_with("  Menu")) << home;
    EXPECT_TRUE(user_Presses("right").starts_with("Menu / [")) << simPanel_Text();
    user_Presses("left");
    EXPECT_EQ(openLists(), lists);
    if (testing::Test::HasFailure()) printf("%s", scene.diary.c_str());
}

}  // namespace

TEST(MenuChance, ShowsAndDoesTheSameOnAnyChannel) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        constexpr uint16_t channels[] = {0, 5, SIM_DMR_DIRECT};
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, channels[seed % std::size(channels)]);
        user_WithRadio(
            [seed] {
                Scene scene{.chance = std::mt19937(seed)};
                play(scene);
            },
            pages);
    });
}

TEST(MenuChance, ShowsAndDoesTheSameAtASite) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        const SimSite site("dmr");
        sim_TrunkedFleet(
            SIM_DMR, {[&](TrunkedRadio& radio) {
                ASSERT_TRUE(radio.awaitService());
                Scene scene{.chance = std::mt19937(seed), .site = &site};
                play(scene);
            }},
            [](Personality& pages) { pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, 0); });
    });
}
