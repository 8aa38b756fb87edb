// A radio restarts at any moment of what it does over an outside bearer. That one has kept its
// calls and joins again. Who needs help is heard soon, and afterwards the radio calls and is
// called.
#include <cstring>
#include <random>

#include "sim/board/panel.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr char HELP[] = "emergency/v0/intent";
constexpr uint32_t HEARD_MS = 12'000;

// What the bearer knows while the radio is down.
struct Kept {
    bool isFirstStartOver;
    uint32_t lastId, sessionId;
    api_SessionInfo session;
    size_t size;
    char resources[64 * 1024];  // path, payload and location of each, behind their lengths
};

void keep(Kept& kept, const SimBearer& bearer) {
    kept.lastId = bearer.lastId;
    kept.sessionId = bearer.sessionId;
    kept.session = bearer.session;
    std::string all;
    for (const auto& [path, answer] : bearer.resources) {
        for (const std::string& text : {path, answer.payload, answer.location}) {
            const size_t size = text.size();
            all.append(reinterpret_cast<const char*>(&size), sizeof size).append(text);
        }
    }
    ASSERT_LE(all.size(), sizeof kept.resources);
    kept.size = all.copy(kept.resources, sizeof kept.resources);
}

void restore(const Kept& kept, SimBearer& bearer) {
    bearer.lastId = kept.lastId;
    bearer.sessionId = kept.sessionId;
    bearer.session = kept.session;
    size_t at = 0;
    const auto next = [&] {
        size_t size;
        memcpy(&size, &kept.resources[at], sizeof size);
        at += sizeof size + size;
        return std::string(&kept.resources[at - size], size);
    };
    while (at < kept.size) {
        const std::string path = next(), payload = next();
        bearer.resources[path] = {205, payload, next()};
    }
}

struct Life {
    SimSystem system;
    Kept& kept;
    std::mt19937 chance;
    SimBearer bearer{};
    SimApplication app{};

    void note(const std::string& what) {
        const std::string lines = bearer.printed(0);
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%8u %s | %s | %s\n", fleetUser_NowMs(), what.c_str(), simPanel_Text().c_str(),
               lines.c_str());
        fflush(stdout);
    }

    bool isTalking() { return bearer.sessionId != 0 && bearer.hearsRadio(); }

    void untilRestart() {
        const char* partner = system == SIM_DMR ? "dmr-unit:9001" : "mpt-1343:41";
        sim_RunFor(6000);
        bearer.join();
        bearer.choose();
        sim_RunFor(3000);
        const struct {
            const char* name;
            std::function<void()> act;
        } deeds[] = {
            {"needs help", [&] { app.put(HELP); }},
            {"talks", [] { panel_Do("talk on"); }},
            {"dials", [&] { app.dial(partner); }},
            {"is called", [&] { bearer.type("call"); }},
            {"hears the group",
             [&] {
                 callGroup();
                 bearer.type("talk on");
             }},
            {"writes", [&] { app.sendText(partner, "Hi"); }},
            {"is written to", [&] { bearer.type("text Hi"); }},
        };
        const auto& deed = deeds[chance() % std::size(deeds)];
        deed.act();
        note(deed.name);
        sim_RunFor(chance() % (chance() % 2 != 0 ? 1000 : 9000));
        note("restarts");
        keep(kept, bearer);
        kept.isFirstStartOver = true;
        if (chance() % 2 != 0) runEnd_Leave(RUN_END_WATCHDOG);
        panel_Do("cut");
    }
    void callGroup() { bearer.type(system == SIM_DMR ? "call 101" : "call 14192"); }

    void goOn() {
        restore(kept, bearer);
        const bool needsHelp = bearer.sessionId != 0 && bearer.session.emergency;
        sim_RunFor(1000 + chance() % 8000);
        bearer.join();
        if (needsHelp) expectHelp();
        panel_Do("talk off");
        sim_RunFor(5000);
        bearer.type("talk off");
        sim_RunFor(500);
        note("would talk");
        panel_Do("talk on");
        sim_RunFor(2000);
        EXPECT_TRUE(isTalking()) << simPanel_Text();
        panel_Do("talk off");
        sim_RunFor(1000);
        bearer.type("hangup");
        sim_RunFor(3000);
        note("is called");
        callGroup();
        EXPECT_TRUE(bearer.await("answered")) << simPanel_Text();
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk")) << simPanel_Text();
        panel_Do("talk off");
        bearer.type("hangup");
        sim_RunFor(3000);
        note("is at home");
        sim_NewErrors();  // of requests that the bearer can't answer any more
    }
    void expectHelp() {
        EXPECT_TRUE(bearer.await("talk", HEARD_MS)) << simPanel_Text();
        note("is heard");
        app.del(HELP);
        sim_RunFor(6000);
        EXPECT_EQ(bearer.sessionId, 0) << simPanel_Text();
    }
};

}  // namespace

TEST(BearerRestartChance, LeavesARadioThatTalksAndIsHeard) {
    sim_PlaySeeds(8, [](uint32_t seed) {
        const SimSystem system = seed % 4 == 3 ? SIM_MPT : SIM_DMR;
        const FleetMemory<Kept> memory;
        Kept& kept = *memory.records;
        const auto live = [&] {
            Life life{system, kept, std::mt19937(2 * seed + kept.isFirstStartOver)};
            kept.isFirstStartOver ? life.goOn() : life.untilRestart();
        };
        sim_Fleet({{[&] { eachStart_Run(live); },
                    [=](Personality& pages) { sim_PutIntoSystem(pages, system); }}});
    });
}
