// Two people talk in a group's call over an outside bearer, whose datagrams get lost or overtake
// each other, and which may fail in other ways for a moment. Whoever presses PTT is heard soon,
// nobody goes on who has let go, and no call of the group passes the radio by.
#include <random>

#include "platform/osClock.h"
#include "settings/systems.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/extCall.h"

namespace {

constexpr uint32_t TURNS = 60, HEARD_MS = 5000, CALL_SECONDS = 10;
constexpr uint32_t JOINS_MS = 30'000;  // whoever was refused some times waits longer

struct Scene {
    std::mt19937 chance;
    const char* groupCall;
    const char* partner;
    SimApplication app{};
    SimBearer bearer{};

    void note(const std::string& what) { bearer.writeDiary(what); }

    uint32_t awaitTalk(bool talks) {
        uint32_t ms = 0;
        for (; ms < HEARD_MS && bearer.hearsRadio() != talks; ms += 50) sim_RunFor(50);
        return ms;
    }

    void happen() {
        const char* const lines[] = {"talk on", "talk off", "talk off",
                                     groupCall, "hangup",   "text Hi"};
        const char* line = lines[chance() % std::size(lines)];
        note(line);
        bearer.type(line);
    }

    void comesIn(uint32_t soonMs) {
        uint32_t ms = 0;
        const auto isLeftOut = [&] { return bearer.sessionId != 0 && !extCall_IsActive(); };
        for (; ms < soonMs && isLeftOut(); ms += 100) sim_RunFor(100);
        note("is in the call after " + std::to_string(ms));
        EXPECT_LT(ms, soonMs) << "the call passes it by";
    }

    void fail() {
        const std::string membership =
            "voice/sessions/" + std::to_string(bearer.lastId + chance() % 2) + "/membership";
        const struct {
            const char* name;
            std::function<void()> act;
        } faults[] = {
            {"hangs", [&] { bearer.isSilent = true; }},
            {"refuses to let it in", [&] { bearer.codes[membership] = 503; }},
            {"refuses calls", [&] { bearer.codes["voice/dialler"] = 503; }},
            {"refuses speech", [&] { bearer.codes["voice/talk/intent"] = 503; }},
            {"loses its network", [&] { bearer.type("service off"); }},
            {"joins anew", [&] { bearer.join(); }},
        };
        const auto& fault = faults[chance() % std::size(faults)];
        note(fault.name);
        fault.act();
        if (chance() % 2) {
            sim_RunFor(chance() % 300);
            happen();
        }
        sim_RunFor(chance() % 6000);
        note("is well");
        bearer.isSilent = false;
        bearer.codes.clear();
        bearer.type("service on");
        if (bearer.sessionId == 0) return sim_RunFor(3000);
        comesIn(JOINS_MS);
    }

    void write() {
        bearer.delivers = chance() % 2;
        bearer.type("hangup");
        sim_RunFor(1500);
        note(bearer.delivers ? "writes" : "writes to somebody who is off");
        app.sendText(partner, "Hi");
        sim_RunFor(chance() % 2000);
        if (chance() % 2) return;
        note("is called");
        bearer.type(groupCall);
        // The radio's question about the call goes out for the third time after up to 4.5 s.
        comesIn(bearer.lossPercent == 0 ? HEARD_MS : 2 * HEARD_MS);
    }

    // Whoever talks as soon as the other one answers is heard at once.
    void call() {
        bearer.type("hangup");
        sim_RunFor(1500);
        note("dials");
        bearer.partnerAnswers = 180;
        app.dial(partner);
        bearer.partnerAnswers = 200;
        sim_RunFor(chance() % 2000);
        note("key down while it rings");
        panel_Do("talk on");
        sim_RunFor(chance() % 2000);
        note("is answered");
        bearer.partnerLiftsUp();
        EXPECT_LT(awaitTalk(true), HEARD_MS) << "isn't heard";
        panel_Do("talk off");
        sim_RunFor(1000);
    }

    void talkAsTheCallEnds() {
        bearer.type(groupCall);
        comesIn(HEARD_MS);
        sim_RunFor(3000);
        note("ends the call");
        bearer.type("hangup");
        sim_RunFor(chance() % 1000);
        panel_Do("talk on");
        EXPECT_LT(awaitTalk(true), HEARD_MS) << "isn't heard in the next call";
        panel_Do("talk off");
        sim_RunFor(1000);
    }

    // For longer than a call may last: a group's call that goes on takes the radio in again.
    void listen() {
        note("listens");
        sim_RunFor(CALL_SECONDS * 1000);
        if (bearer.sessionId != 0) comesIn(JOINS_MS);
    }

    void takeTurn() {
        constexpr uint32_t pauses[] = {0, 50, 300, 1000, 3000};
        const auto pause = [&] {
            sim_RunFor(chance() % (1 + pauses[chance() % std::size(pauses)]));
        };
        if (chance() % 2) happen();
        if (chance() % 4 == 0) fail();
        if (chance() % 4 == 0) write();
        if (bearer.lossPercent == 0 && chance() % 4 == 0) call();
        if (bearer.lossPercent == 0 && chance() % 4 == 0) talkAsTheCallEnds();
        pause();
        note("key down");
        panel_Do("talk on");
        if (chance() % 3) {
            bearer.type("talk off");
            uint32_t ms = awaitTalk(true);
            // A key that is held since before a group's call doesn't count, and a wish may get lost
            // twice.
            for (int again = 0; again < 2 && ms == HEARD_MS; again++) {
                note("presses again");
                panel_Do("talk off");
                sim_RunFor(500);
                panel_Do("talk on");
                ms = awaitTalk(true);
            }
            note("talks after " + std::to_string(ms));
            EXPECT_LT(ms, HEARD_MS) << "isn't heard";
        }
        pause();
        note("key up");
        panel_Do("talk off");
        if (chance() % 4 == 0) listen();
        if (chance() % 2) return pause();
        const uint32_t ms = awaitTalk(false);
        note("silent after " + std::to_string(ms));
        EXPECT_LT(ms, HEARD_MS) << "goes on";
        sim_RunFor(3000);  // a wish that was lost is repeated, and given back
        EXPECT_FALSE(bearer.hearsRadio());
    }

    void play(uint32_t lossPercent) {
        sim_RunFor(3000);
        bearer.join();
        bearer.choose();
        bearer.random.seed(chance());
        bearer.groupsTalkOn = chance() % 2;
        bearer.lossPercent = lossPercent;
        bearer.delayMs = chance() % 2 ? 0 : chance() % 900;
        for (uint32_t turn = 0; turn < TURNS && !testing::Test::HasFailure(); turn++) takeTurn();
        bearer.lossPercent = bearer.delayMs = 0;
        sim_RunFor(10'000);
        sim_NewErrors();
    }
};

}  // namespace

TEST(TalkOnBearerChance, WhoeverPressesPttIsHeardAndWhoeverLetsGoIsSilent) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const SimSystem system = seed % 4 < 2 ? SIM_DMR : SIM_MPT;
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, system);
        pages.set(numbering_callSeconds, system, 0, CALL_SECONDS);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            const bool isDmr = system == SIM_DMR;
            Scene scene{std::mt19937(seed), isDmr ? "call 101" : "call 14192",
                        isDmr ? "dmr-unit:9001" : "mpt-1343:41"};
            scene.play(seed % 2 ? 0 : 5);
        }));
    });
}
