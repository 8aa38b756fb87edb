// A user goes through the menus while calls, texts, positions and devices come and go: between any
// two of his keys, on each kind of channel.
#include <algorithm>
#include <random>
#include <set>
#include <span>
#include <sstream>

#include "cp/task/stunKill.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/everyMode.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/lists/list.h"
#include "pers/records/inbox.h"
#include "platform/osClock.h"
#include "platform/osTaskHandler.h"
#include "settings/calls.h"
#include "settings/dmrSystems.h"
#include "settings/screens.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "ui/engine/uiState.h"
#include "ui/home/homeComposer.h"
#include "ui/pages/page.h"
#include "ui/screens/menu.h"

namespace {

constexpr uint32_t CALM_MS = 70'000;

struct Scene {
    std::mt19937 chance;
    const SimSite* site;  // null: on a channel
    bool isMpt;
    uint32_t texts;
    uint32_t downs;      // that he presses before he chooses
    std::string logged;  // the item of the call log that the display has shown last
    std::string diary;
    std::set<std::string> chosen;  // the rows, each behind its screen's number
    SimApplication application{};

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

void endAlarms() {
    panel_Do("tilt -256 0 0");
    pers_Post(EmergencyRequest{.code = EMERGENCY_CANCEL});
}

// He falls, or calls for help.
void alarm(Scene& scene) {
    const std::string what = scene.oneOf({"emergency", "tilt 0 0 256", "end", "end", "end"});
    scene.note("  alarm: " + what);
    if (what == "end") return endAlarms();
    if (what != "emergency") return void(panel_Do(what.c_str()));
    const auto isHeard = [] { return sysman_IsInEmergency() || radioSvc_IsStunnedOrKilled(); };
    const bool ends = isHeard();
    simPanel_Hold("emergency", 1500);
    for (int i = 0; i < 20 && !ends && !isHeard(); i++) sim_RunFor(100);
    EXPECT_TRUE(ends || isHeard()) << "nobody hears his call for help";
}

// What applications want of him, or do in his place.
void useApplication(Scene& scene) {
    SimApplication& app = scene.application;
    const std::string deed =
        scene.oneOf({"asks", "asks", "offers an update", "withdraws it", "dials", "hangs up",
                     "hangs up", "talks", "is silent", "is silent"});
    scene.note("  application: " + deed);
    if (deed == "dials") app.dial(scene.isMpt ? "mpt-1343:40" : "dmr-unit:2002");
    if (deed == "hangs up") app.hangUp();
    if (deed == "talks") app.put("voice/v0/talk/intent");
    if (deed == "is silent") app.del("voice/v0/talk/intent");
    if (deed == "offers an update") pers_Post(OtapOffer{.mayActivate = 1, .isAsked = 1});
    if (deed == "withdraws it") pers_Post(OtapOffer{});
    if (deed != "asks") return;
    api_Notification note{.has_kind = true, .kind = scene.upTo(5)};
    note.has_title = note.has_text = note.has_key_a = note.has_key_b = true;
    note.has_always = note.always = scene.upTo(1);
    note.has_stay = note.stay = scene.upTo(1);
    strcpy(note.title, "Asked");
    strcpy(note.text, scene.upTo(1) ? "Yes or no?" : std::string(90, 'w').c_str());
    strcpy(note.key_a, scene.oneOf({"No", ""}).c_str());
    strcpy(note.key_b, scene.oneOf({"Yes", ""}).c_str());
    const std::string answer = app.post("notifications/v0", sim_Encoded(note));
    if (answer.starts_with("2.01 ")) app.put(answer.substr(5));
}

// Some of it takes a while, unless he is to press his next key at once.
void happen(Scene& scene, bool atOnce = false) {
    if (!atOnce && scene.upTo(5) == 0) return useApplication(scene);
    if (!atOnce && scene.upTo(11) == 0) return alarm(scene);
    const auto panel = [&](const std::string& command) {
        scene.note("  " + command);
        panel_Do(command.c_str());
    };
    uint32_t kind = scene.upTo(scene.site ? 16 : 11);
    if (atOnce && (kind == 7 || kind == 8 || kind == 11)) kind = 0;
    if (kind <= 1) {
        scene.note("  text " + std::to_string(++scene.texts));
        osMsg_Call<receive>(TASK_ID_PERS, scene.texts);
    } else if (kind == 2) {
        panel(
            scene.oneOf({"bt near Headset", "bt away Headset", "bt connect Headset",
                         "bt drop Headset", "bt near Phone", "bt connect Phone", "bt away Phone"}));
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
    } else if (kind == 9) {
        panel(scene.oneOf({"supply 6400", "supply 7400", "supply 7400", "temp 85", "temp 25",
                           "temp 25", "accessory in", "accessory out"}));
    } else if (kind == 10) {
        scene.note("  the log is emptied");
        osMsg_Call<recQueue_Clear>(TASK_ID_PERS, uint8_t{0});
    } else if (kind == 11) {
        if (screen_GetTopScreenId() == SCREEN_SYSTEMS) return;  // it would restart into that one
        panel("talk on");
        sim_RunFor(scene.upTo(1500));
        panel("talk off");
    } else {
        const char* revival = scene.isMpt ? "revive 200" : "revive 2001";
        std::string line =
            scene.isMpt ? scene.oneOf({"call 200", "call 6000", "call 8191", "clear", "clear",
                                       "text 200 Hello", "status 200 3", "level -130", "level -70",
                                       "level -70", "stun 200", revival, revival, "reregister"})
                        : scene.oneOf({"call 2001", "call 101", "call all", "clear", "clear",
                                       "text 2001 Hello", "status 2001 3", "level -130",
                                       "level -70", "level -70", "stun 2001", revival, revival,
                                       "groups 2001 102 103", "locate 2001", "reregister"});
        // Without its menus there is little to try.
        if (screen_GetTopScreenId() == SCREEN_DISABLED && scene.upTo(1) == 0) line = revival;
        scene.note("  site: " + line);
        scene.site->type(line);
    }
}

// A colleague on the same channel, until shortly before all is calm.
void bother(Scene& scene, uint16_t channel) {
    constexpr uint32_t BOTHERS_MS = 80'000;
    SimController controller;
    while (osClock_Milliseconds() < BOTHERS_MS) {
        sim_RunFor(scene.upTo(6000));
        const uint32_t kind = scene.upTo(3);
        if (kind == 0) {
            panel_Do("talk on");
            sim_RunFor(300 + scene.upTo(3000));
            panel_Do("talk off");
        } else if (channel != SIM_DMR_DIRECT) {
            controller.send("d012345");
        } else if (kind == 1) {
            simDmr_SendText(ChannelEntry{channel}, 2001, "Hello");
        } else {
            controller.send(scene.oneOf({"d72001", "d912001", "d922001"}));
        }
    }
}

// --- What the user must be able to rely on

// A line is empty only where the whole list stands on the display.
void examineLines() {
    const ScreenPage& page = page_Get(screen_GetTopWindow());
    if (!page.hasRows || page.query.state != QUERY_OPEN) return;
    const std::span rows(page.rows, page.lastRow + 1u);
    const auto end =
        std::ranges::find_if(rows, [](const PageRow& row) { return row.text.text[0] == '\0'; });
    const bool isWhole =
        end != rows.begin() && (rows[0].flags & LIST_ROW_FIRST) && (end[-1].flags & LIST_ROW_LAST);
    EXPECT_TRUE(end == rows.end() || isWhole) << "a line is empty: " << simPanel_Text();
}

void readLog(Scene& scene) {
    const std::string shown = simPanel_Text();
    const bool isLog = screen_GetTopScreenId() == SCREEN_CALL_LOG;
    if (isLog && shown.ends_with("Options")) scene.logged = shown;
}

// What he chooses is what he has read.
void examineChoice(Scene& scene) {
    const ScreenId screen = screen_GetTopScreenId();
    readLog(scene);
    if (screen == SCREEN_CALL_LOG_OPTIONS) {
        EXPECT_NE(scene.logged.find(uiState_CallLog().text), std::string::npos)
            << "the options are for another item than " << scene.logged;
    }
    if (screen_GetFocusKind() == SCREEN_KIND_PAGE) examineLines();
    if (screen_GetFocusKind() != SCREEN_KIND_MENU) return;
    const auto hasRow = [] {  // also once another focus has come
        const bool hasSigns = screen_GetTopScreenId() == SCREEN_BEARER_MENU;  // in its rows
        if (screen_GetFocusKind() != SCREEN_KIND_MENU || hasSigns) return true;
        const MenuRecord& menu = screen_GetPrivate<MenuRecord>(screen_GetTopWindow());
        const std::string row = menu.lines[menu.selected].text;
        return simPanel_Text().find("[" + row + "]") != std::string::npos;
    };
    for (int i = 0; i < 4 && !hasRow(); i++) sim_RunFor(USER_FRAME_MS);  // it may just be painted
    EXPECT_TRUE(hasRow()) << "the display has another row: " << simPanel_Text();
}

void examineScreen(const std::string& former) {
    const std::string shown = simPanel_Text();
    EXPECT_NE(shown, "");
    if (shown == former || pers_RefusesChannelChoice()) return;  // who talks can't choose a channel
    EXPECT_EQ(shown.find("Not available"), std::string::npos) << shown;
}

size_t openLists() {
    size_t count = 0;
    for (uint8_t slot = 0; slot < LIST_SLOTS; slot++) count += list_SlotValue(slot) != LIST_NONE;
    return count;
}

// The row under the cursor, and what it stands in.
struct Choice {
    ScreenId screen;
    ScreenKind kind;
    const PwWindow* window;
    std::string row;
};

Choice choiceOnDisplay() {
    const std::string shown = simPanel_Text();
    const size_t from = shown.find('[') + 1;
    const bool hasRows = from != 0 && shown.ends_with("Select");
    return {screen_GetTopScreenId(), screen_GetFocusKind(), screen_GetTopWindow(),
            hasRows ? shown.substr(from, shown.find(']') - from) : ""};
}

// What opens over a menu has the row's words on it, or at least how they begin, but for these.
bool isNamed(std::string row, std::string shown) {
    constexpr std::string_view others[] = {"Call log", "Details", "New text",    "Last text",
                                           "Add",      "Change",  "New contact", "Write text"};
    if (std::ranges::count(others, row) != 0) return true;
    for (std::string* text : {&row, &shown}) std::ranges::transform(*text, text->begin(), tolower);
    std::istringstream words(row);
    for (std::string word; words >> word;) {
        if (shown.find(word.substr(0, 5)) != std::string::npos) return true;
    }
    return false;
}

void examineResult(const Choice& choice) {
    if (choice.row.empty()) return;
    const std::string shown = simPanel_Text();
    const ScreenKind kind = screen_GetFocusKind();
    const bool isOver = screen_GetTopWindow()->parent == choice.window;
    const bool hasTitle = kind != SCREEN_KIND_POPUP && kind != SCREEN_KIND_DIGITS;
    const bool hasOpened = isOver && choice.kind == SCREEN_KIND_MENU && hasTitle;
    EXPECT_TRUE(!hasOpened || isNamed(choice.row, shown)) << choice.row << " opened " << shown;
    const auto isOnChannel = [] {
        return screen_GetFocusKind() == SCREEN_KIND_HOME &&
               uiState_HomeContent() == CONTENT_CHANNEL;
    };
    if (choice.screen != SCREEN_CHANNELS || !isOnChannel()) return;
    const std::string then = user_Waits(1000);
    EXPECT_TRUE(!isOnChannel() || then.starts_with(choice.row)) << choice.row << " isn't " << then;
}

// He goes down to some row and chooses it, rather one that is new to him, and now and then does
// something else.
std::string nextKey(Scene& scene, const Choice& choice) {
    if (scene.downs > 0) {
        scene.downs--;
        return "down";
    }
    const std::string key = scene.oneOf(
        {"right", "right", "right", "right", "right", "right", "right", "right", "right", "right",
         "up",    "left",  "left",  "left",  "f4",    "5",     "f2",    "f3",    "hash",  "star"});
    if (key != "right") return key;
    const bool isNew = scene.chosen.insert(std::to_string(choice.screen) + choice.row).second;
    if (!choice.row.empty() && !isNew && scene.upTo(3) != 0) return "down";
    scene.downs = scene.upTo(1) * scene.upTo(14);
    return key;
}

void play(Scene& scene) {
    ASSERT_TRUE(simPanel_WaitFor("  Menu", 15'000)) << simPanel_Text();
    const size_t lists = openLists();
    const uint32_t keys = sim_Asked("KEYS", 120);
    for (uint32_t i = 0; i < keys && !testing::Test::HasFailure(); i++) {
        if (scene.upTo(2) == 0) happen(scene);
        sim_RunFor(scene.upTo(3) == 0 ? scene.upTo(1500) : USER_FRAME_MS);
        examineChoice(scene);
        if (scene.upTo(3) == 0) {  // the display may not have followed when he presses the key
            happen(scene, true);
            sim_RunFor(scene.upTo(40));
            readLog(scene);
        }
        Choice choice = choiceOnDisplay();
        std::string key = nextKey(scene, choice);
        const bool restarts =
            choice.screen == SCREEN_CHANGE_MODE || choice.screen == SCREEN_SYSTEMS;
        if (restarts && key == "right") key = "left";
        if (key != "right") choice = {};
        scene.note(key);
        const std::string former = simPanel_Text();
        simPanel_Press(key);
        sim_RunFor(USER_FRAME_MS);
        examineScreen(former);
        examineResult(choice);
    }
    scene.note("  calm");
    scene.application.del("voice/v0/talk/intent");
    scene.application.hangUp();
    pers_Post(OtapOffer{});
    for (const char* command : {"carrier off", "supply 7400", "temp 25"}) panel_Do(command);
    endAlarms();
    if (scene.site) {
        scene.site->type("level -70");
        scene.site->type("clear");
        for (int i = 0; i < 20 && (i == 0 || screen_GetTopScreenId() == SCREEN_DISABLED); i++) {
            scene.site->type(scene.isMpt ? "revive 200" : "revive 2001");
            sim_RunFor(3000);  // it may have to find the site again
        }
    }
    sim_RunFor(CALM_MS);
    // Measurements and the clock stay, and ten digits may stand there.
    for (int i = 0; i < 16 && !simPanel_Text().ends_with("  Menu"); i++) {
        scene.note("left");
        user_Presses("left");
    }
    const std::string home = simPanel_Text();
    EXPECT_TRUE(home.ends_with("  Menu")) << home;
    user_Waits(1000);  // no key counts for what has just got onto the display, as a text may have
    user_Presses("right");
    EXPECT_TRUE(simPanel_WaitFor("Menu / [", 1000)) << simPanel_Text();
    user_Presses("left");
    EXPECT_EQ(openLists(), lists);
    if (testing::Test::HasFailure() || sim_Asked("DIARY", 0) != 0)
        printf("%s", scene.diary.c_str());
}

}  // namespace

TEST(MenuChance, ShowsAndDoesTheSameOnAnyChannel) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        constexpr uint16_t channels[] = {1, 5, SIM_DMR_DIRECT, 11, SIM_DMR_REPEATER};
        const uint16_t channel = channels[seed % std::size(channels)];
        const auto change = [seed](Personality& pages) {
            pages.set(display_pagesWrap, 0, 0, seed / 4 % 2);
            pages.set(manDown_feature, 0, 0, seed % 3);
        };
        const auto user = [seed] {
            Scene scene{.chance = std::mt19937(seed)};
            play(scene);
        };
        const auto colleague = [seed, channel] {
            Scene scene{.chance = std::mt19937(seed + 1)};
            bother(scene, channel);
        };
        sim_Fleet({simDmr_Radio(SimDmrChannel{channel}, user, change),
                   simDmr_Radio(SimDmrChannel{channel}, colleague)},
                  seed);
    });
}

TEST(MenuChance, ShowsAndDoesTheSameAtASite) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const bool isMpt = seed % 2 != 0;
        const SimSite site(isMpt ? "mpt" : "dmr");
        sim_TrunkedFleet(isMpt ? SIM_MPT : SIM_DMR, {[&](TrunkedRadio& radio) {
                             ASSERT_TRUE(radio.awaitService());
                             Scene scene{
                                 .chance = std::mt19937(seed), .site = &site, .isMpt = isMpt};
                             play(scene);
                         }},
                         [seed](Personality& pages) {
                             pages.set(dmrAccess_stunChallenged, SIM_DMR, 0, 0);
                             pages.set(display_pagesWrap, 0, 0, seed / 2 % 2);
                             pages.set(manDown_feature, 0, 0, seed % 3);
                         });
    });
}
