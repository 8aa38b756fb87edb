// Colleagues converse in a group's call over an outside bearer, and answer each other within a
// moment. The bearer lets one talk at a time. Amid that the radio's user calls for help, perhaps
// with PTT, too, and is soon heard.
#include <random>

#include "platform/osClock.h"
#include "settings/systems.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr char HELP[] = "emergency/v0/intent", INTENT[] = "voice/talk/intent";
constexpr uint32_t ROUNDS = 6, STEP_MS = 20, HEARD_MS = 12'000, UNDERSTOOD_MS = 1000;
constexpr uint32_t ANSWERS_MS = 1000, HEARS_MS = 10'000;

struct Scene {
    std::mt19937 chance;
    std::string groupCall;
    SimApplication app{};
    SimBearer bearer{};
    bool talksOver = false;    // somebody who has seen the alarm, too
    uint64_t colleagueMs = 0;  // when he begins or ends next
    bool isColleagueTalking = false;
    uint32_t sessionId = 0;
    uint32_t heardMs = 0;  // the one in need, at a stretch

    uint32_t any(uint32_t n) { return static_cast<uint32_t>(chance() % n); }
    void note(const std::string& what) { bearer.writeDiary(what); }

    void letColleague(bool talk) {
        note(talk ? "a colleague talks" : "and is silent");
        isColleagueTalking = talk;
        bearer.type(talk ? "talk on" : "talk off");
        if (talk) {
            bearer.codes[INTENT] = 403;
        } else {
            bearer.codes.clear();
        }
        colleagueMs = osClock_Milliseconds() + (talk ? 500 + any(4500) : 250 + any(600));
    }
    void converse(uint32_t ms) {
        const uint64_t endMs = osClock_Milliseconds() + ms;
        while (osClock_Milliseconds() < endMs) {
            sim_RunFor(STEP_MS - 10);
            const uint64_t nowMs = osClock_Milliseconds();
            // The call for help takes the place of theirs, and whoever talks goes on in it.
            if (std::exchange(sessionId, bearer.sessionId) != bearer.sessionId &&
                isColleagueTalking)
                bearer.type("talk on");
            if (bearer.hearsRadio()) colleagueMs = std::max(colleagueMs, nowMs + 250 + any(600));
            heardMs = bearer.hearsRadio() && bearer.session.emergency ? heardMs + STEP_MS : 0;
            const bool waits = !isColleagueTalking && bearer.session.emergency && !talksOver;
            if (nowMs >= colleagueMs && bearer.sessionId != 0 && !waits)
                letColleague(!isColleagueTalking);
        }
    }

    // He answers once he has heard that the colleague is silent.
    void answer() {
        while (!isColleagueTalking) converse(STEP_MS);
        while (isColleagueTalking) converse(STEP_MS);
        colleagueMs += 3000;
        converse(bearer.delayMs + 150 + any(400));
        note("answers");
        panel_Do("talk on");
        uint32_t ms = 0;
        for (; ms < ANSWERS_MS && !bearer.hearsRadio(); ms += STEP_MS) converse(STEP_MS);
        EXPECT_LT(ms, ANSWERS_MS) << "isn't heard";
        converse(any(3000));
        note("has answered");
        panel_Do("talk off");
        for (ms = 0; ms < ANSWERS_MS && bearer.hearsRadio(); ms += STEP_MS) converse(STEP_MS);
        EXPECT_LT(ms, ANSWERS_MS) << "goes on";
    }

    void begin() {
        if (any(2) != 0) return void(bearer.type(groupCall));
        note("calls");
        panel_Do("talk on");
        sim_RunFor(2000);
        EXPECT_TRUE(bearer.hearsRadio());
        panel_Do("talk off");
        sim_RunFor(1000);
    }

    // The network may be gone for a while, and keeps the call going.
    void driveThroughATunnel() {
        note("into a tunnel");
        bearer.type("service off");
        converse(any(8000));
        note("out of it");
        bearer.type("service on");
        if (bearer.session.emergency && !talksOver) return;  // colleagues wait for him
        uint32_t ms = 0;
        for (; ms < HEARS_MS && !emerg_OthersTalk(); ms += STEP_MS) converse(STEP_MS);
        EXPECT_LT(ms, HEARS_MS) << "is deaf";
    }

    void callForHelp() {
        begin();
        isColleagueTalking = false;
        colleagueMs = osClock_Milliseconds() + 1000;
        for (uint32_t count = any(4); count > 0; count--) answer();
        if (bearer.groupsTalkOn && any(3) == 0) driveThroughATunnel();
        converse(5000 + any(5000));
        note("HELP");
        app.put(HELP);
        const uint64_t beginMs = osClock_Milliseconds();
        if (any(3) == 0) {
            converse(any(3000));
            note("PTT");
            panel_Do("talk on");
            converse(1000 + any(3000));
            note("lets go");
            panel_Do("talk off");
        }
        while (heardMs < UNDERSTOOD_MS && osClock_Milliseconds() < beginMs + HEARD_MS)
            converse(STEP_MS);
        note("heard");
        EXPECT_GE(heardMs, UNDERSTOOD_MS);
        if (isColleagueTalking) letColleague(false);
        app.del(HELP);
        sim_RunFor(8000);
        note("over");
        bearer.type("hangup");
        sim_RunFor(3000);
    }

    void play() {
        sim_RunFor(3000);
        bearer.join();
        bearer.choose();
        bearer.delayMs = any(2) * any(250);
        if (any(2) != 0) bearer.leadIntoOthersCall("emergency call");
        bearer.groupsTalkOn = any(2) != 0;
        talksOver = any(2) != 0;
        for (uint32_t round = 0; round < ROUNDS && !testing::Test::HasFailure(); round++)
            callForHelp();
        sim_NewErrors();
    }
};

}  // namespace

TEST(LivelyBearerChance, WhoeverCallsForHelpAmidAConversationIsSoonHeard) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const SimSystem system = seed % 4 == 3 ? SIM_MPT : SIM_DMR;
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, system);
        pages.set(
            numbering_emergencyStatus, system, 0,
            seed / 4 % 2 ? NUMBERING_EMERGENCY_STATUS_WITH_CALL : NUMBERING_EMERGENCY_STATUS_NONE);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            Scene{std::mt19937(seed), system == SIM_DMR ? "call 101" : "call 14192"}.play();
        }));
    });
}
