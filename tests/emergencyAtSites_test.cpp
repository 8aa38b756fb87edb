// Whoever has asked for help at a site or over an outside bearer reaches his group as soon as one
// of them takes calls, whatever he and others have done meanwhile, and however either has faded.
#include <random>

#include "pers/interface/emergencyMessages.h"
#include "settings/systems.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/callEvents.h"

namespace {

struct Place {
    SimSystem system;
    const char* site;
    const char* self;
    const char *group, *unit;  // others than that of the emergency
    const char *grant, *help;  // of a call of the radio, and to whom that must lead
    const char* helpOverBearer;
};
constexpr Place places[] = {{SIM_DMR, "dmr", "2001", "dmr-group:103", "dmr-unit:2002",
                             "TV_GRANT 2001 to ", "101 ", "dmr-group:101"},
                            {SIM_MPT, "mpt", "200", "mpt-1343:91", "mpt-1343:41", "GTC   1/200 to ",
                             "1/6000 ", "mpt-group:14192"}};

struct Scene {
    const Place& at;
    const SimSite& site;
    std::mt19937& random;
    bool hasBearer;
    SimApplication app{};
    SimBearer bearer{};

    uint32_t chance(uint32_t n) { return static_cast<uint32_t>(random() % n); }
    void dispatch(const std::string& verb, const char* what = "") const {
        site.type(verb + " " + at.self + what);
    }
};

struct Happening {
    const char* name;
    void (*happen)(Scene& scene);
};
constexpr Happening happenings[] = {
    {"fades", [](Scene& scene) { scene.site.type("level -140"); }},
    {"fades", [](Scene& scene) { scene.site.type("level -140"); }},
    {"is back", [](Scene& scene) { scene.site.type("level -60"); }},
    {"refuses", [](Scene& scene) { scene.site.type("answer refuse"); }},
    {"ignores", [](Scene& scene) { scene.site.type("answer ignore"); }},
    {"queues", [](Scene& scene) { scene.site.type("answer queue"); }},
    {"accepts", [](Scene& scene) { scene.site.type("answer accept"); }},
    {"calls him", [](Scene& scene) { scene.dispatch("call"); }},
    {"writes to him", [](Scene& scene) { scene.dispatch("text", " Hello"); }},
    {"the radio is too hot", [](Scene&) { panel_Do("temp 90"); }},
    {"it has cooled down", [](Scene&) { panel_Do("temp 25"); }},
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
constexpr Happening bearerHappenings[] = {
    {"service off", [](Scene& scene) { scene.bearer.type("service off"); }},
    {"service on", [](Scene& scene) { scene.bearer.type("service on"); }},
    {"service on", [](Scene& scene) { scene.bearer.type("service on"); }},
    {"no answers", [](Scene& scene) { scene.bearer.isSilent = true; }},
    {"late answers", [](Scene& scene) { scene.bearer.delayMs = scene.chance(5000); }},
    {"answers",
     [](Scene& scene) {
         scene.bearer.isSilent = false;
         scene.bearer.delayMs = 0;
     }},
    {"no calls", [](Scene& scene) { scene.bearer.codes["voice/dialler"] = 503; }},
    {"calls", [](Scene& scene) { scene.bearer.codes.clear(); }},
    {"it starts", [](Scene& scene) { scene.bearer.join(); }},
    {"it starts", [](Scene& scene) { scene.bearer.join(); }},
    {"it ends", [](Scene& scene) { scene.bearer.withdraw(); }},
    {"he chooses it", [](Scene& scene) { scene.bearer.choose(scene.chance(2) != 0); }},
    {"he chooses the next network",
     [](Scene&) { osMsg_Call<bearerSel_Next>(TASK_ID_PERS, REQUESTER_UI); }},
};

// False: his last call led elsewhere.
bool hasReachedHelp(const Scene& scene) {
    const std::string printed = scene.site.printed();
    const size_t last = printed.rfind(scene.at.grant);
    return last != std::string::npos && printed.compare(last + strlen(scene.at.grant),
                                                        strlen(scene.at.help), scene.at.help) == 0;
}
bool isHelpedByBearer(const Scene& scene) {
    return scene.bearer.sessionId != 0 && scene.bearer.session.emergency &&
           scene.bearer.session.called.uri[0] == std::string(scene.at.helpOverBearer);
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
        const bool isOfBearer = scene.hasBearer && scene.chance(2) != 0;
        const Happening& happening =
            isOfBearer ? bearerHappenings[scene.chance(std::size(bearerHappenings))]
                       : happenings[scene.chance(std::size(happenings))];
        const uint32_t ms = scene.chance(scene.chance(2) != 0 ? 15'000 : 700);
        diary += isOfBearer ? "bearer: " : "";
        diary += std::string(happening.name) + ", " + std::to_string(ms) + " ms, ";
        happening.happen(scene);
        sim_RunFor(ms);
    }
    scene.site.type("level -60");
    scene.site.type("answer accept");
    panel_Do("temp 25");
    scene.bearer.delayMs = 0;
    scene.bearer.codes.clear();
    if (scene.hasBearer) scene.bearer.join();
    scene.bearer.type("service on");
    sim_RunFor(30'000);
    const bool isShown = simPanel_Text().starts_with("Emergency ");
    const bool isHelped =
        bearerSel_GetActive() == BEARER_OWN ? hasReachedHelp(scene) : isHelpedByBearer(scene);
    EXPECT_TRUE(isToldOfFailure || (isShown && isHelped)) << diary << simPanel_Text() << "\n"
                                                          << scene.site.printed();

    scene.app.del("emergency/v0/intent");
    sim_RunFor(5000);
    const bool mayBeInAnotherCall = isToldOfFailure;  // that he has made since
    EXPECT_TRUE(mayBeInAnotherCall || !callMgr_HasCall()) << diary << simPanel_Text();
    sim_OverhearPers([](const TaskMessageBody&) {});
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
            Scene scene{.at = at, .site = site, .random = random, .hasBearer = random() % 2 != 0};
            if (scene.hasBearer) {
                scene.bearer.join();
                scene.bearer.lossPercent = random() % 3 == 0 ? 10 : 0;
                sim_RunFor(1000);
                scene.bearer.choose();
                sim_RunFor(2000);
            }
            play(scene);
            sim_NewErrors();
        };
        sim_TrunkedFleet(
            at.system, {part},
            [&](Personality& pages) { pages.set(numbering_emergencyStatus, at.system, 0, status); },
            seed);
    });
}

TEST(EmergencyAtSites, GoesOnOnceTheRadioIsCoolEnoughToTransmit) {
    for (const Place& at : places) {
        SCOPED_TRACE(at.site);
        std::mt19937 random;
        SimSite site(at.site);
        const auto part = [&](TrunkedRadio& radio) {
            EXPECT_TRUE(radio.awaitService());
            Scene scene{.at = at, .site = site, .random = random};
            for (const char* moment : {"before the call", "amid it"}) {
                SCOPED_TRACE(moment);
                panel_Do("temp 90");
                sim_RunFor(3000);
                scene.app.put("emergency/v0/intent");
                sim_RunFor(60'000);
                site.skipPrinted();
                site.type(std::string("call ") + at.help);
                sim_RunFor(3000);
                EXPECT_TRUE(callMgr_HasCall()) << "he hears his colleagues";
                EXPECT_FALSE(hasReachedHelp(scene));
                panel_Do("temp 25");
                sim_RunFor(5000);
                EXPECT_TRUE(hasReachedHelp(scene));
            }
        };
        sim_TrunkedFleet(at.system, {part});
    }
}
