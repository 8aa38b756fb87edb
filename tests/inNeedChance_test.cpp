// Two to four people on a DMR channel call for help within moments, beside colleagues who are
// silent, talk, or answer. Each of them is soon seen, one is soon heard, and they talk in turn.
#include <algorithm>
#include <random>
#include <span>
#include <utility>

#include "cp/task/cpEvents.h"
#include "settings/dmrChannels.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"

namespace {

constexpr unsigned MOST_IN_NEED = 4, COLLEAGUES = 2, MOST = MOST_IN_NEED + COLLEAGUES;
constexpr uint32_t FIRST_UNIT = 2001, BEGIN_MS = 8000, END_MS = 55'000;
constexpr uint32_t STEP_MS = 40, SUPERFRAME_MS = 400;
constexpr uint32_t SEEN_MS = 8000, HEARD_MS = 11'000, ALONE_MS = 1000;
// Alarms that have met are repeated at moments of chance, and may meet again.
constexpr uint32_t ALARM_MS = 1000, BURST_MS = 60, MOST_MEETINGS = 1;
// Who has missed alarm and answer of another one in need may once talk over him.
constexpr uint32_t OVERLAP_MS = 10'500;

struct Told {  // to the others by each radio
    uint32_t talkedMs;
    uint32_t signalledMs, metMs, meetings;  // with others' signalling, before he was seen
    // Of somebody in need:
    uint32_t pressedMs, seenMs, heardMs;  // by somebody; of the time in which nobody talks
};
struct Scene {
    Told people[MOST];
    unsigned inNeed;
    uint32_t apart;      // from one's number to the next
    uint32_t overlapMs;  // of two in need
    uint32_t talkMs;     // of anybody
    uint32_t aloneMs;    // for which one in need is heard, and nobody talks into it
};

struct Person {
    Scene& scene;
    unsigned self;
    std::mt19937 chance;
    SimController port{};

    uint32_t any(uint32_t n) { return static_cast<uint32_t>(chance() % n); }
    bool isInNeed() const { return self < scene.inNeed; }
    void note(const std::string& what) const { fleetUser_Note(self + 1, what); }
    bool hears() const { return audioPage_Text().find("DMR") != std::string::npos; }
    uint32_t freeMs() const { return fleetUser_NowMs() - scene.talkMs; }

    void overhear(const TaskMessageBody& body) {
        const auto* received = sim_As<SignallingReceived>(body);
        if (!received || received->event.phase != SIGNALLING_DMR) return;
        constexpr uint32_t ALARM = 5;
        const SignallingEvent& event = received->event;
        const unsigned who = (event.caller - FIRST_UNIT) / scene.apart;
        const bool isAlarm = event.eventKind == ALARM;
        note("  notice " + std::to_string(event.eventKind) + " of " + std::to_string(who + 1));
        if (who >= scene.inNeed || !(isAlarm || event.subClass == SIGNALLING_URGENT)) return;
        Told& told = scene.people[who];
        if (told.seenMs == 0) told.seenMs = freeMs();
    }
    static void noteSignalling(Scene& scene, Told& own) {
        const uint32_t ms = fleetUser_NowMs();
        own.signalledMs = ms;
        for (Told& other : scene.people) {
            if (&other == &own || other.signalledMs + BURST_MS < ms) continue;
            for (Told* one : {&own, &other}) {
                const bool isNew = std::exchange(one->metMs, ms) + ALARM_MS < ms;
                one->meetings += isNew && one->seenMs == 0;
            }
        }
    }
    void watchOwnSending() {
        static const Mouth air = mouth_Connected();
        static Scene* all;
        static Told* own;
        all = &scene;
        own = &scene.people[self];
        Mouth mouth = air;
        mouth.burst = [](const AirBurst& burst) {
            constexpr uint8_t SIGNALLING = 3, SPEECH = 16;
            if (burst.type == SPEECH) own->talkedMs = fleetUser_NowMs();
            if (burst.type == SIGNALLING) noteSignalling(*all, *own);
            air.burst(burst);
        };
        mouth_Connect(mouth);
    }
    void look() {
        const uint32_t ms = fleetUser_NowMs();
        const auto talks = [&](const Told& told) {
            return told.talkedMs != 0 && ms <= told.talkedMs + SUPERFRAME_MS;
        };
        const std::span inNeed(scene.people, scene.inNeed);
        const auto talkers = std::ranges::count_if(inNeed, talks);
        const auto all = std::ranges::count_if(scene.people, talks);
        if (self != scene.inNeed) return;
        if (talkers > 1) scene.overlapMs += STEP_MS;
        if (all > 0) scene.talkMs += STEP_MS;
        scene.aloneMs = talkers == 1 && all == 1 && hears() ? scene.aloneMs + STEP_MS : 0;
        if (scene.aloneMs < ALONE_MS) return;
        Told& told = *std::ranges::find_if(inNeed, talks);
        if (told.heardMs == 0) told.heardMs = freeMs();
    }
    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            sim_RunFor(STEP_MS);
            look();
        }
    }
    void talk(uint32_t ms) { fleetUser_Talk(*this, ms, END_MS); }
    void answer(uint32_t ms) {  // perhaps into an open microphone
        if (any(2)) return talk(ms);
        note("> talks into it");
        panel_Do("key talk down");
        waitUntil(fleetUser_NowMs() + ms);
        panel_Do("key talk up");
    }
    void callForHelp(uint32_t atMs) {
        waitUntil(atMs);
        note("> calls for help");
        scene.people[self].pressedMs = freeMs();
        port.send("f20");
    }
};

}  // namespace

TEST(InNeedChance, EachIsSeenSoonAndTheyTalkInTurn) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const FleetMemory<Scene> memory;
        Scene& scene = *memory.records;
        std::mt19937 fashion(seed);
        const SimDmrChannel channel = seed % 2 ? SIM_DMR_DIRECT : SIM_DMR_REPEATER;
        scene.inNeed = 2 + fashion() % (MOST_IN_NEED - 1);
        constexpr uint32_t spreads[] = {100, 1000, 6000};
        const uint32_t spreadMs = spreads[fashion() % std::size(spreads)];
        const unsigned colleagues = fashion() % 4;  // 0: silent; 1: one talks; 2: answers; 3: both
        const bool answered = fashion() % 5 != 0;
        scene.apart = fashion() % 3 ? 1 : 8;
        const bool usesKey = fashion() % 2;  // the first one, who talks before it is his turn
        const SimSite repeater("repeater");
        std::vector<FleetRadio> radios;
        for (unsigned self = 0; self < scene.inNeed + COLLEAGUES; self++) {
            const auto work = [&, self] {
                std::seed_seq seeds{seed, self};
                Person he{scene, self, std::mt19937(seeds)};
                sim_OverhearPers([&](const TaskMessageBody& body) { he.overhear(body); });
                he.watchOwnSending();
                if (he.isInNeed()) {
                    he.callForHelp(BEGIN_MS + he.any(spreadMs));
                    if (usesKey && self == 0) {
                        he.waitUntil(fleetUser_NowMs() + he.any(5000));
                        he.talk(300 + he.any(4000));
                    }
                } else if (self == scene.inNeed && colleagues % 2) {
                    he.waitUntil(BEGIN_MS - he.any(3000));
                    he.talk(500 + he.any(6000));
                } else if (self > scene.inNeed && colleagues >= 2) {
                    while (fleetUser_NowMs() < END_MS - 5000) {
                        he.waitUntil(fleetUser_NowMs() + 6000 + he.any(10'000));
                        if (fleetUser_NowMs() > BEGIN_MS) he.answer(500 + he.any(3000));
                    }
                }
                he.waitUntil(END_MS);
                sim_OverhearPers([](const TaskMessageBody&) {});
            };
            radios.push_back(simDmr_Radio(channel, work, [&, self](Personality& pages) {
                pages.set(dmrProfile_ownUnit, SIM_DMR_SETTINGS, 0, FIRST_UNIT + self * scene.apart);
                pages.set(dmrProfile_emergencyAnswered, SIM_DMR_SETTINGS, 0, answered);
            }));
        }
        sim_Fleet(radios, seed);
        uint32_t firstHeardMs = UINT32_MAX;
        for (unsigned who = 0; who < scene.inNeed; who++) {
            const Told& told = scene.people[who];
            EXPECT_NE(told.seenMs, 0u) << who + 1;
            EXPECT_TRUE(told.meetings > MOST_MEETINGS || told.seenMs - told.pressedMs < SEEN_MS)
                << who + 1;
            firstHeardMs = std::min(firstHeardMs, told.heardMs - told.pressedMs);
        }
        if (answered) {
            EXPECT_LT(firstHeardMs, HEARD_MS);
            EXPECT_LT(scene.overlapMs, OVERLAP_MS);
        }
    });
}
