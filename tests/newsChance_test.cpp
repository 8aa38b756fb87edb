// Texts, missed calls and alarms come at any moment, and the user clears them, reads them in the
// call log, or talks with who has called. The display tells him all that he hasn't read, and
// nothing else.
#include <algorithm>
#include <random>

#include "pers/records/inbox.h"
#include "platform/osTaskHandler.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simSignalling.h"
#include "sim/testing/soak.h"

namespace {

enum Kind : uint32_t { TEXT, CALL, ALARM };

struct Item {
    Kind kind;
    uint32_t from;
    std::string text;  // no two alike
    bool isRead;

    std::string sender() const { return "Unit " + std::to_string(from); }
    std::string content() const {
        if (kind == TEXT) return text;
        return kind == CALL ? "Missed call" : "Emergency call";
    }
};

void store(const Item* of) {
    InboxItem item{.itemKind = of->kind == TEXT ? CALL_LOG_TEXT : CALL_LOG_CALL,
                   .stores = true,
                   .flags = of->kind == ALARM ? CALL_LOG_URGENT : 0u,
                   .address = {.ident = static_cast<uint16_t>(of->from)}};
    item.sender.name.set(of->sender().c_str());
    item.sender.number = of->from;
    if (of->kind == TEXT) {
        item.textLength = static_cast<uint16_t>(of->text.copy(item.text, sizeof item.text));
    }
    recQueue_Add(item);
}
void forgetCallsOf(uint32_t number) { recQueue_RemoveCallsOf(number, {}); }

struct User {
    std::mt19937 chance;
    bool isAtSite;  // there his talk key begins a call, which would hide what is told
    std::vector<Item> log{};
    uint32_t texts = 0;

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }

    bool comes() {
        const Item item{Kind{upTo(2)}, 1 + upTo(2), "Text " + std::to_string(++texts) + ".", false};
        if (item.kind == TEXT && std::ranges::count(log, TEXT, &Item::kind) == 7) return false;
        // A caller has one entry. His call for help that nobody has read stays beside it.
        std::erase_if(log, [&](const Item& old) {
            const bool isUnreadAlarm = old.kind == ALARM && !old.isRead;
            return item.kind != TEXT && old.kind != TEXT && old.from == item.from &&
                   (item.kind == ALARM || !isUnreadAlarm);
        });
        log.push_back(item);
        osMsg_Call<store>(TASK_ID_PERS, &log.back());
        user_Waits(1000);
        return true;
    }
    // An alarm is read by itself, all the others at once.
    void read(const Item& item) {
        const bool isAlarm = item.kind == ALARM && !item.isRead;
        const uint32_t from = item.from;
        for (Item& each : log) {
            if (isAlarm ? each.kind == ALARM && each.from == from : true) each.isRead = true;
        }
    }
    Item* onDisplay() {
        const std::string shown = simPanel_Text();
        const auto item = std::ranges::find_if(log, [&](const Item& each) {
            return shown.find(each.sender()) != shown.npos &&
                   shown.find(each.content()) != shown.npos;
        });
        return item != log.end() ? &*item : nullptr;
    }

    void clear() {
        if (const Item* item = onDisplay()) {
            read(*item);
            user_Presses("left");
        }
    }
    void readUnlessAlarm() {
        const Item* item = onDisplay();
        if (item->kind != ALARM || item->isRead) read(*item);
    }
    // An alarm stays on the display, unless he goes back from it.
    void readLog() {
        user_Presses("f4");
        if (log.empty()) return;
        readUnlessAlarm();
        // What comes now isn't read if he has gone, or talks.
        if (upTo(1) == 0 && comes() && upTo(2) == 0) return void(user_Waits(61'000));
        if (!isAtSite && upTo(1) == 0) return simPanel_Hold("talk", 500);
        read(*onDisplay());
        user_Presses("left");
    }
    // He doesn't look at what has come while he was in the menu.
    void hurryHome() {
        if (onDisplay() != nullptr) return;  // the right key leads to the call log
        user_Presses("right right");
        const uint32_t keys = comes() ? 4 : 2;
        for (uint32_t i = 0; i < keys; i++) {
            panel_Do("key left");
            sim_RunFor(150);
        }
    }
    void talkTo(uint32_t number) {
        osMsg_Call<forgetCallsOf>(TASK_ID_PERS, number);
        std::erase_if(log, [&](const Item& old) { return old.kind != TEXT && old.from == number; });
    }

    void examine() {
        const bool hasNews = std::ranges::count(log, false, &Item::isRead) != 0;
        EXPECT_EQ(simPanel_Shows(ICON_UNREAD), hasNews);
        const Item* item = onDisplay();
        EXPECT_EQ(item != nullptr && !item->isRead, hasNews) << simPanel_Text();
    }
};

void play(uint32_t seed, bool isAtSite) {
    User user{std::mt19937(seed), isAtSite};
    sim_RunFor(2000);
    for (int i = 0; i < 60 && !testing::Test::HasFailure(); i++) {
        const uint32_t deed = user.upTo(7);
        SCOPED_TRACE(std::to_string(i) + ": " + std::to_string(deed) + " at " + simPanel_Text());
        if (deed <= 3) user.comes();
        if (deed == 4) user.clear();
        if (deed == 5) user.readLog();
        if (deed == 6) user.hurryHome();
        if (deed == 7) user.talkTo(1 + user.upTo(2));
        user_Waits(2500);  // until no popup covers it
        user.examine();
    }
}

}  // namespace

TEST(NewsChance, IsAllThatTheUserHasNotRead) {
    sim_PlaySeeds(2, [](uint32_t seed) { user_WithRadio([=] { play(seed, false); }); });
}

TEST(NewsChance, IsTheSameAtASite) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        simSignalling_Run(seed % 2 == 0 ? SIM_DMR : SIM_MPT, [=] { play(seed, true); });
    });
}
