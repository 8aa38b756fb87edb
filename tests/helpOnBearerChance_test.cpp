// A user, two applications and a terminal work a radio within moments of each other, and of its
// call for help over an outside bearer, which may hang or be slow meanwhile. Help is heard soon in
// any case, and afterwards calls work as before.
#include <random>

#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"

namespace {

constexpr char HELP[] = "emergency/v0/intent", INTENT[] = "voice/v0/talk/intent";
constexpr uint32_t ROUNDS = 8, HEARD_MS = 30'000, OVER_MS = 8000;

struct Scene {
    std::mt19937 chance;
    SimDataTerminal terminal{};
    SimApplication app{}, second{41'000};
    SimBearer bearer{};
    std::string diary{};

    void act() {
        const struct {
            const char* name;
            std::function<void()> act;
        } deeds[] = {
            {"key down", [] { panel_Do("talk on"); }},
            {"key up", [] { panel_Do("talk off"); }},
            {"left key", [] { simPanel_Press("left"); }},
            {"right key", [] { simPanel_Press("right"); }},
            {"dials", [&] { app.dial("dmr-unit:9001"); }},
            {"dials a group", [&] { second.dial("dmr-group:101"); }},
            {"answers", [&] { second.answer(); }},
            {"hangs up", [&] { app.hangUp(); }},
            {"talks", [&] { app.put(INTENT); }},
            {"the other talks", [&] { second.put(INTENT); }},
            {"is silent", [&] { app.del(INTENT); }},
            {"terminal dials", [&] { terminal.dial("9001"); }},
            {"terminal hangs up", [&] { terminal.send("86"); }},
            {"bearer talks", [&] { bearer.type("talk on"); }},
            {"bearer is slow", [&] { bearer.delayMs = 300 + chance() % 1500; }},
            {"bearer hangs", [&] { bearer.isSilent = true; }},
            {"bearer refuses", [&] { bearer.codes["voice/dialler"] = 503; }},
            {"bearer goes on", [&] { bearer.isSilent = false; }},
        };
        constexpr uint32_t pauses[] = {0, 50, 150, 400, 1500};
        const auto& deed = deeds[chance() % std::size(deeds)];
        diary += std::string(deed.name) + ", ";
        deed.act();
        sim_RunFor(pauses[chance() % std::size(pauses)]);
    }

    bool carriesHelp() {
        const auto talk = example_Decode<api_TalkStatus>(bearer.resources["voice/talk"].payload);
        constexpr uint32_t TALKING = 3;
        return bearer.sessionId != 0 && bearer.session.emergency && talk.state == TALKING;
    }

    void callForHelp() {
        for (auto count = chance() % 3; count > 0; count--) act();
        diary += "HELP, ";
        app.put(HELP);
        for (auto count = chance() % 3; count > 0; count--) act();
        sim_RunFor(chance() % 5000);
        bearer.isSilent = false;
        bearer.delayMs = 0;
        bearer.codes.clear();
        if (chance() % 2 != 0) panel_Do("talk off");  // or he lies on it
        for (SimApplication* each : {&app, &second}) each->del(INTENT);
        bearer.type("talk off");
        uint32_t ms = 0;
        for (; ms < HEARD_MS && !carriesHelp(); ms += 100) sim_RunFor(100);
        EXPECT_LT(ms, HEARD_MS) << "nobody hears it";
        panel_Do("talk off");
        app.del(HELP);
        sim_RunFor(OVER_MS);
        EXPECT_FALSE(callMgr_HasCall());
    }

    void expectCalls() {
        bearer.type("hangup");
        bearer.printed(1000);
        bearer.type("call 101");
        EXPECT_TRUE(bearer.await("answered"));
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk"));
        panel_Do("talk off");
        EXPECT_TRUE(bearer.await("talk over"));
        bearer.type("hangup");
        sim_RunFor(3000);
    }

    void play() {
        sim_RunFor(3000);
        bearer.join();
        bearer.choose();
        for (uint32_t round = 0; round < ROUNDS && !testing::Test::HasFailure(); round++) {
            diary.clear();
            callForHelp();
            expectCalls();
        }
        if (testing::Test::HasFailure()) printf("before: %s\n", diary.c_str());
        sim_NewErrors();  // of requests that the bearer didn't answer
    }
};

}  // namespace

TEST(HelpOnBearerChance, IsHeardWhateverElseIsDoneAtThatMoment) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    sim_PlaySeeds(3, [&](uint32_t seed) {
        EXPECT_TRUE(sim_WithNewRadio(pages, [seed] { Scene{std::mt19937(seed)}.play(); }));
    });
}
