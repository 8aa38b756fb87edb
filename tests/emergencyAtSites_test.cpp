// Whoever has asked for help at a site reaches his group as soon as the site hears him, whatever he
// and others have done meanwhile, and however the site has faded.
#include <random>

#include "pers/interface/emergencyMessages.h"
#include "settings/systems.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

struct Place {
    SimSystem system;
    const char* site;
    const char* self;
    const char *group, *unit;  // others than that of the emergency
    const char *grant, *help;  // of a call of the radio, and to whom that must lead
};
constexpr Place places[] = {
    {SIM_DMR, "dmr", "2001", "dmr-group:103", "dmr-unit:2002", "TV_GRANT 2001 to ", "101 "},
    {SIM_MPT, "mpt", "200", "mpt-1343:91", "mpt-1343:201", "GTC   1/200 to ", "1/6000 "}};

struct Scene {
    const Place& at;
    const SimSite& site;
    std::mt19937& random;
    SimApplication app;

    uint32_t chance(uint32_t n) { return static_cast<uint32_t>(random() % n); }
    void dispatch(const std::string& verb, const char* what = "") const {
        site.type(verb + " " + at.self + what);
    }
};

constexpr struct {
    const char* name;
    void (*happen)(Scene& scene);
} happenings[] = {
    {"fades", [](Scene& scene) { scene.site.type("level -140"); }},
    {"fades", [](Scene& scene) { scene.site.type("level -140"); }},
    {"is back", [](Scene& scene) { scene.site.type("level -60"); }},
    {"refuses", [](Scene& scene) { scene.site.type("answer refuse"); }},
    {"ignores", [](Scene& scene) { scene.site.type("answer ignore"); }},
    {"queues", [](Scene& scene) { scene.site.type("answer queue"); }},
    {"accepts", [](Scene& scene) { scene.site.type("answer accept"); }},
    {"calls him", [](Scene& scene) { scene.dispatch("call"); }},
    {"writes to him", [](Scene& scene) { scene.dispatch("text", " Hello"); }},
    {"he calls a group", [](Scene& scene) { scene.app.dial(scene.at.group); }},
    {"he calls a unit", [](Scene& scene) { scene.app.dial(scene.at.unit); }},
    {"he dials", [](Scene&) { simPanel_Press("5 5 right"); }},
    {"he writes", [](Scene& scene) { scene.app.sendText(scene.at.unit, "Hello"); }},
    {"he sends a status", [](Scene& scene) { scene.app.sendStatus(scene.at.unit, 5); }},
    {"he presses the left key", [](Scene&) { simPanel_Press("left"); }},
    {"he talks",
     [](Scene& scene) {
         panel_Do("key talk down");
         sim_RunFor(scene.chance(3000));
         panel_Do("key talk up");
     }},
};

// False: his last call led elsewhere.
bool hasReachedHelp(const Place& at, const std::string& printed) {
    const size_t last = printed.rfind(at.grant);
    return last != std::string::npos &&
           printed.compare(last + strlen(at.grant), strlen(at.help), at.help) == 0;
}

void play(Scene& scene) {
    std::string diary;
    bool isToldOfFailure = false;
    sim_OverhearPers([&](const TaskMessageBody& body) {
        const auto* notice = sim_As<EmergencyNotice>(body);
        isToldOfFailure |= notice && notice->code == EMERGENCY_NOTICE_REFUSED;
    });
    scene.app.put("emergency/v0/intent");
    sim_RunFor(scene.chance(8000));
    for (int i = 0; i < 12; i++) {
        const auto& happening = happenings[scene.chance(std::size(happenings))];
        const uint32_t ms = scene.chance(scene.chance(2) != 0 ? 15'000 : 700);
        diary += std::string(happening.name) + ", " + std::to_string(ms) + " ms, ";
        happening.happen(scene);
        sim_RunFor(ms);
    }
    scene.site.type("level -60");
    scene.site.type("answer accept");
    sim_RunFor(30'000);
    const bool isShown = simPanel_Text().starts_with("Emergency ");
    EXPECT_TRUE(isToldOfFailure || (isShown && hasReachedHelp(scene.at, scene.site.printed())))
        << diary << simPanel_Text() << "\n"
        << scene.site.printed();
    sim_OverhearPers({});
}

}  // namespace

TEST(EmergencyAtSites, ReachesItsGroupWhateverHappensMeanwhile) {
    sim_PlaySeeds(5, [](uint32_t seed) {
        std::mt19937 random(seed);
        const Place& at = places[random() % 3 == 0];
        const uint32_t status = random() % 3 == 0 ? NUMBERING_EMERGENCY_STATUS_WITH_CALL
                                                  : NUMBERING_EMERGENCY_STATUS_NONE;
        const SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            EXPECT_TRUE(radio.awaitService());
            sim_RunFor(5000);
            Scene scene{at, site, random};
            play(scene);
            sim_NewErrors();
        };
        sim_TrunkedFleet(
            at.system, {part},
            [&](Personality& pages) { pages.set(numbering_emergencyStatus, at.system, 0, status); },
            seed);
    });
}
