// Whatever a radio is doing or has gone through, on whichever kind of channel: who asks for help is
// heard, or is told that he isn't. A cancel silences the emergency, and the next one works.
#include <gtest/gtest.h>

#include <optional>

#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/core/persEvents.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/scanMessages.h"
#include "settings/calls.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t LONGEST_WAIT_MS = 10'000;
constexpr uint32_t HELP_MS = 60'000;  // a man-down alarm takes 16 s, and four tries at a deaf site
constexpr char INTENT[] = "emergency/v0/intent";

struct Place {
    const char* name;
    const char* site;  // null: a conventional channel
    SimSystem system;
    ChannelEntry channel;
    bool hasBearer;
    const char* unit;   // as its dispatcher calls it
    const char* group;  // as an application calls it
};
constexpr Place places[] = {
    {"selective calls", nullptr, SIM_DMR, 5},
    {"MDC1200", nullptr, SIM_DMR, 11},
    {"DMR", nullptr, SIM_DMR, 6},
    {"MPT1327", "mpt", SIM_MPT, 0, false, "200", "mpt-1343:90"},
    {"tier III", "dmr", SIM_DMR, 0, false, "2001", "dmr-group:101"},
    {"outside bearer", "dmr", SIM_DMR, 0, true, "2001", "dmr-unit:9001"},
};

std::vector<uint32_t> notices;  // of the emergency, since the last time

struct Scene {
    const Place& place;
    const SimSite* site;
    std::mt19937 random;
    SimApplication app;
    std::optional<SimBearer> bearer;
    std::string diary;
    bool isTalking = false, isDown = false, hasBearer = false;

    uint32_t chance(uint32_t n) { return random() % n; }
    // Most faults need two things within a few ms of each other.
    void listenAnew() {
        notices.clear();
        if (bearer) bearer->lines.clear();
    }
    uint32_t aWhile() {
        constexpr uint32_t most[] = {1, 100, 400, 1000, 3000, LONGEST_WAIT_MS};
        const uint32_t ms = chance(most[chance(std::size(most))]);
        diary += std::to_string(ms) + " ms, ";
        return ms;
    }
    void waitAWhile() {
        if (const uint32_t ms = aWhile(); ms != 0) sim_RunFor(ms);
    }
    void note(const std::string& what) { diary += what + ", "; }
    void takeBearer() {
        if (!bearer || hasBearer) return;
        note("bearer");
        bearer->join();
        if (chance(2) != 0) bearer->choose();  // as before
        hasBearer = true;
    }
    // Its application says so, or is just not there any more.
    void loseBearer() {
        if (!bearer || !std::exchange(hasBearer, false)) return;
        const bool says = chance(2) != 0;
        note(says ? "no bearer" : "silent bearer");
        if (says) bearer->withdraw();
        bearer->isSilent = true;
    }
    void typeAtSite(const std::string& line) {
        if (site) site->type(line);
    }
    void dispatch(const std::string& verb, const std::string& what) {
        if (site) site->type(verb + " " + place.unit + what);
    }
};

// --- What befalls the radio

void disable(Scene& scene, bool isDisabled) {
    if (scene.site) return scene.dispatch(isDisabled ? "stun" : "revive", "");
    osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, isDisabled ? RADIO_STUNNED : RADIO_ENABLED);
}

void scan(bool on) {
    pers_PostFor(REQUESTER_UI,
                 ScanRequest{.list = 0, .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END});
}

void choose(const Place& place) {
    if (place.channel != 0) pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = place.channel});
}

struct Happening {
    const char* name;
    void (*happen)(Scene& scene);
};
constexpr Happening happenings[] = {
    {"nothing", [](Scene&) {}},
    {"calls",
     [](Scene& scene) {
         if (scene.place.group) scene.app.dial(scene.place.group);
     }},
    {"is called", [](Scene& scene) { scene.dispatch("call", ""); }},
    {"writes",
     [](Scene& scene) {
         if (scene.place.group) scene.app.sendText(scene.place.group, "Hello");
     }},
    {"is written to", [](Scene& scene) { scene.dispatch("text", " Hello"); }},
    {"talks",
     [](Scene& scene) {
         panel_Do("key talk down");
         scene.isTalking = true;
     }},
    {"taps PTT",
     [](Scene&) {
         panel_Do("key talk down");
         sim_RunFor(300);
         panel_Do("key talk up");
     }},
    {"scans", [](Scene& scene) { scan(!scene.site); }},
    {"loses service", [](Scene& scene) { scene.typeAtSite("level -140"); }},
    {"is refused", [](Scene& scene) { scene.typeAtSite("answer refuse"); }},
    {"is ignored", [](Scene& scene) { scene.typeAtSite("answer ignore"); }},
    {"is queued", [](Scene& scene) { scene.typeAtSite("answer queue"); }},
    {"is stunned", [](Scene& scene) { disable(scene, true); }},
    {"is stunned and revived",
     [](Scene& scene) {
         disable(scene, true);
         scene.waitAWhile();
         disable(scene, false);
         sim_RunFor(2000);  // until then the display says that it is disabled
     }},
    {"has asked for help",
     [](Scene& scene) {
         scene.app.put(INTENT);
         scene.waitAWhile();
         scene.app.del(INTENT);
     }},
    {"has cancelled", [](Scene& scene) { scene.app.del(INTENT); }},
    {"loses its bearer", [](Scene& scene) { scene.loseBearer(); }},
    {"gets its bearer back",
     [](Scene& scene) {
         scene.loseBearer();
         scene.waitAWhile();
         scene.takeBearer();
     }},
};

void stopTalking(Scene& scene) {
    panel_Do("key talk up");
    scene.isTalking = false;
}

// Until the sensor notices that its user is up again, he may still be called down.
void standUp(Scene& scene) {
    panel_Do("tilt -256 0 0");
    if (std::exchange(scene.isDown, false)) sim_RunFor(2000);
}

void makeUsual(Scene& scene) {
    stopTalking(scene);
    panel_Do("line 33 0");
    standUp(scene);
    scene.typeAtSite("level -60");
    scene.typeAtSite("answer accept");
    scene.takeBearer();
    scene.app.del(INTENT);
    disable(scene, false);
    if (scene.site) {
        scene.typeAtSite("clear");
    } else {
        scan(false);
        sim_RunFor(500);
        choose(scene.place);
    }
}

// --- Asking for help

// For a moment the display still tells of the former emergency, which the key would end.
void holdKey(Scene&) {
    for (int i = 0; i < 10 && simPanel_Text().starts_with("Emergency"); i++) sim_RunFor(50);
    simPanel_Hold("emergency", 1500);
}

constexpr Happening ways[] = {
    {"by key", holdKey},
    {"by button",
     [](Scene&) {
         panel_Do("line 33 1");
         sim_RunFor(700);
         panel_Do("line 33 0");
     }},
    {"by line, which stays down", [](Scene&) { panel_Do("line 33 1"); }},
    {"by application", [](Scene& scene) { scene.app.put(INTENT); }},
    {"by a fall",
     [](Scene& scene) {
         panel_Do("tilt 0 0 256");
         scene.isDown = true;
     }},
};

bool isOverBearer(Scene& scene) {
    return scene.bearer && std::ranges::count(scene.bearer->lines, "talk") != 0;
}

bool isOnAir() {
    return rfBlock_OnAir().keyed || panel_Do("line 39").text.find('1') != std::string::npos;
}

bool isToldNow() {
    if (std::ranges::count(notices, EMERGENCY_NOTICE_REFUSED) != 0) return true;
    if (std::ranges::count(notices, EMERGENCY_NOTICE_NOT_ALLOWED) != 0) return true;
    const std::string text = simPanel_Text();
    const auto says = [&](const char* words) { return text.find(words) != std::string::npos; };
    return says("No service") || says("No emergency call possible") || says("Queued") ||
           says("been disabled");
}

// Each failed attempt is told for some seconds, too.
bool isTold() {
    for (int seconds = 0; seconds < 10; seconds++) {
        if (isToldNow()) return true;
        sim_RunFor(1000);
    }
    return false;
}

// On a conventional channel whatever goes out is help. At a site it is the open microphone, which
// takes longer than any signalling; on DMR the carrier comes and goes.
bool isHeard(Scene& scene, uint32_t mostMs) {
    constexpr uint32_t PAUSE_MS = 200, STEP_MS = 50, TICK_MS = 10;
    const uint32_t leastMs = scene.site ? 1000 : STEP_MS;
    uint32_t openMs = 0, pauseMs = 0;
    for (uint32_t ms = 0; ms < mostMs; ms += STEP_MS) {
        sim_RunFor(STEP_MS - TICK_MS);
        if (isOverBearer(scene)) return true;
        const bool isOpen = isOnAir();
        pauseMs = isOpen ? 0 : pauseMs + STEP_MS;
        openMs = pauseMs > PAUSE_MS ? 0 : openMs + STEP_MS * isOpen;
        if (openMs >= leastMs) return true;
    }
    return false;
}

void play(Scene& scene) {
    for (int round = 0; round < 3 && !testing::Test::HasFailure(); round++) {
        scene.diary = "";
        makeUsual(scene);
        sim_RunFor(15'000);

        const Happening& happening = happenings[scene.chance(std::size(happenings))];
        const Happening& way = ways[scene.chance(std::size(ways))];
        scene.note(happening.name);
        happening.happen(scene);
        scene.waitAWhile();
        scene.listenAnew();
        scene.note(way.name);
        way.happen(scene);
        // His own speech is no call for help, and a man-down alarm waits for its end.
        if (scene.isTalking) {
            scene.waitAWhile();
            stopTalking(scene);
        }
        if (scene.bearer && scene.chance(2) != 0) {
            scene.waitAWhile();
            scene.hasBearer ? scene.loseBearer() : scene.takeBearer();
            scene.bearer->lines.clear();
        } else if (scene.site && scene.chance(4) == 0) {
            scene.waitAWhile();
            scene.note("out of reach");
            scene.typeAtSite("level -140");
            sim_RunFor(12'000);  // until the radio gives a call up
            scene.typeAtSite("level -60");
        }
        EXPECT_TRUE(isHeard(scene, HELP_MS) || isTold()) << "nobody hears it: " << simPanel_Text();

        scene.waitAWhile();
        scene.note("cancelled");
        makeUsual(scene);
        sim_RunFor(10'000);  // a radio that comes back into service transmits for that
        scene.listenAnew();
        const bool goesOn = scene.bearer ? scene.bearer->await("talk", 6000) : isHeard(scene, 6000);
        EXPECT_FALSE(goesOn) << "it goes on after the cancel: " << simPanel_Text();

        makeUsual(scene);
        sim_RunFor(15'000);
        const Happening& again = ways[scene.chance(std::size(ways))];
        scene.note("again " + std::string(again.name));
        scene.listenAnew();
        again.happen(scene);
        EXPECT_TRUE(isHeard(scene, HELP_MS)) << "the second one isn't heard: " << simPanel_Text();
        if (!testing::Test::HasFailure()) continue;
        for (const uint32_t code : notices) scene.diary += " " + std::to_string(code);
        ADD_FAILURE() << scene.place.name << ": " << scene.diary;
    }
}

void withRadio(const Place& place, uint32_t seed) {
    std::optional<SimSite> site;
    if (place.site) site.emplace(place.site);
    const auto run = [&] {
        sim_StartRadio();
        sim_RunFor(3000);
        sim_OverhearPers([](const TaskMessageBody& body) {
            if (const auto* notice = sim_As<EmergencyNotice>(body)) notices.push_back(notice->code);
        });
        Scene scene{place, site ? &*site : nullptr, std::mt19937(seed)};
        if (place.hasBearer) {
            scene.bearer.emplace();
            scene.takeBearer();
            scene.bearer->choose();
            EXPECT_TRUE(scene.bearer->await("taken"));
        }
        play(scene);
    };
    const auto change = [&](Personality& pages) {
        if (place.site) sim_PutIntoSystem(pages, place.system);
        for (const uint16_t record : {0, 1}) {
            pages.set(manDown_feature, record, 0, MAN_DOWN_FEATURE_ON);
        }
    };
    sim_Fleet({{run, change}}, seed);
}

}  // namespace

TEST(HelpByChance, IsHeardOrItsUserIsTold) {
    sim_PlaySeeds(std::size(places),
                  [](uint32_t seed) { withRadio(places[seed % std::size(places)], seed); });
}
