// A DMR site is lost at any moment around a call for help, and of what others do there. It or
// another one is back soon. Then all hear the caller, until he ends his call.
#include <algorithm>
#include <random>

#include "platform/osClock.h"
#include "settings/systems.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"

namespace {

constexpr char INTENT[] = "emergency/v0/intent";
constexpr uint32_t LOST_MS = 12'000, SOON_MS = 16'000, TURNS_MS = 25'000, HOME_MS = 25'000;

struct Deed {
    uint32_t ms, what;
};

struct Course {
    uint32_t backMs, helpMs;
    bool isBackElsewhere, hasForgotten;  // all calls and radios
    Deed ofCaller, ofColleague;

    uint32_t wellMs() const { return std::max(backMs, helpMs); }
    uint32_t endMs() const { return wellMs() + SOON_MS + TURNS_MS; }
};

Course courseOf(uint32_t seed) {
    std::mt19937 random(seed);
    const auto within = [&](uint32_t earlierMs, uint32_t ms) {
        return LOST_MS - earlierMs + static_cast<uint32_t>(random() % ms);
    };
    const auto deed = [&] { return Deed{within(2000, 3000), static_cast<uint32_t>(random())}; };
    Course course{.backMs = within(0, random() % 2 ? 3000 : 1),
                  .isBackElsewhere = random() % 2 != 0,
                  .ofCaller = deed(),
                  .ofColleague = deed()};
    course.helpMs = within(1500, 6000);
    course.hasForgotten = random() % 2 != 0;
    return course;
}

void perform(SimApplication& app, const Deed& deed) {
    sim_RunUntil(deed.ms);
    constexpr const char* others[] = {"dmr-unit:2001", "dmr-unit:2002", "dmr-unit:2003"};
    const char* other = others[deed.what / 8 % std::size(others)];
    switch (deed.what % 8) {
        case 0:
        case 1:
            return void(app.dial(other));
        case 2:
            return void(app.dial("dmr-group:101"));
        case 3:
            return void(app.sendText(other, "Hello"));
        case 4:
            return void(app.sendText(other, std::string(40, 'x')));
        case 5:
            return void(app.sendStatus(other, 5));
        case 6:
            panel_Do("key talk down");
            sim_RunFor(1000);
            panel_Do("key talk up");
    }
}

bool hears(uint32_t untilMs) {
    constexpr uint32_t LOOK_MS = 100, SPEECH_LOOKS = 15;
    uint32_t looks = 0;
    while (looks < SPEECH_LOOKS && osClock_Milliseconds() < untilMs) {
        sim_RunFor(LOOK_MS);
        looks += audioPage_Text().starts_with("speaker open");
    }
    return looks == SPEECH_LOOKS;
}

void listen(const Course& course) {
    sim_RunUntil(course.wellMs());
    EXPECT_TRUE(hears(course.wellMs() + SOON_MS)) << simPanel_Text();
    EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    sim_RunUntil(course.wellMs() + SOON_MS);
    EXPECT_TRUE(hears(course.endMs())) << simPanel_Text();
}

void goHome(const Course& course) {
    sim_RunUntil(course.endMs() + HOME_MS);
    EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
    sim_NewErrors();  // the site's gateway may have asked a radio that registered
}

}  // namespace

TEST(SiteLostChance, WhoCallsForHelpIsHeardByAllWhoHaveASiteAgain) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const Course course = courseOf(seed);
        const SimSite site("dmr"), other("dmr", 2);
        other.type("level -140");
        const auto caller = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            if (course.ofCaller.ms < course.helpMs) perform(app, course.ofCaller);
            sim_RunUntil(course.helpMs);
            app.put(INTENT);
            sim_RunUntil(course.endMs());
            EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
            app.del(INTENT);
            goHome(course);
        };
        const auto colleague = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            perform(app, course.ofColleague);
            listen(course);
            goHome(course);
        };
        const auto watcher = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(LOST_MS);
            site.type("level -140");
            if (course.hasForgotten) site.type("forget");
            sim_RunUntil(course.backMs);
            (course.isBackElsewhere ? other : site).type("level -60");
            listen(course);
            goHome(course);
        };
        const auto options = [](Personality& pages) {
            pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, 1);
        };
        sim_TrunkedFleet(SIM_DMR, {caller, colleague, watcher}, options, seed);
    });
}
