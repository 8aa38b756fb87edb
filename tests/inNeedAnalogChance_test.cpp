// Two or three people on an analog channel call for help soon after each other, beside colleagues
// who are silent, talk, or answer. Each is soon seen where the channel has calls, and is heard.
#include <algorithm>
#include <functional>
#include <random>
#include <utility>

#include "pers/emergency/emergency.h"
#include "settings/powerUp.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr unsigned MOST_IN_NEED = 3, COLLEAGUES = 2, MOST = MOST_IN_NEED + COLLEAGUES;
constexpr uint32_t BEGIN_MS = 8000, END_MS = 120'000, STEP_MS = 40;
// Radios begin within 0.4 s of the key, and only one of two that begin together is received.
constexpr uint32_t APART_MS = 450;
constexpr uint32_t SEEN_MS = 15'000, HEARD_MS = 5000;
// Two who begin within moments all the same can't notice it. Such a call or turn is lost, and the
// next one may have to wait for others.
constexpr uint32_t MOMENT_MS = STEP_MS;
constexpr uint32_t OVERLAP_MS = 20'500;  // two who wait for the same end may begin together

struct Place {
    const char* name;
    uint16_t channel;
    const char* call;  // as a colleague's controller tells of it
    uint32_t firstUnit;
};
constexpr Place places[] = {{"Simplex", 1, nullptr, 0},
                            {"CTCSS", 3, nullptr, 0},
                            {"Selective", 5, "r0211009%u", 12345},
                            {"MDC1200", 11, "r60110FF%04X", 2001}};

struct Told {  // to the others by each radio
    bool talks, isOnAir;
    uint32_t beganMs;  // to transmit, the last time
    bool hasLostCall, hasLostWords;
    uint32_t pressedMs, seenMs, heardMs;  // heardMs: for how long
};
struct Scene {
    Told people[MOST];
    unsigned inNeed;
    uint32_t overlapMs;  // of two in need
};

struct Person {
    Scene& scene;
    const Place& place;
    unsigned self;
    std::mt19937 chance;
    SimController port{};
    std::string told{};
    bool opensMicrophone = false;

    uint32_t any(uint32_t n) { return static_cast<uint32_t>(chance() % n); }
    bool isInNeed() const { return self < scene.inNeed; }
    void note(const std::string& what) const { fleetUser_Note(self + 1, what); }
    bool hears() const { return audioPage_Text().find(" open") != std::string::npos; }

    void lookForCalls() {
        if (!place.call) return;
        told += port.heard();
        for (unsigned who = 0; who < scene.inNeed; who++) {
            char call[20];
            snprintf(call, sizeof call, place.call, place.firstUnit + who);
            Told& caller = scene.people[who];
            if (caller.seenMs != 0 || told.find(call) == std::string::npos) continue;
            caller.seenMs = fleetUser_NowMs();
            note("  sees " + std::to_string(who + 1));
        }
    }
    void lookWhoBegins() {
        Told& own = scene.people[self];
        const bool wasOnAir = std::exchange(own.isOnAir, rfBlock_OnAir().keyed);
        if (wasOnAir || !own.isOnAir) return;
        own.beganMs = fleetUser_NowMs();
        for (Told& other : scene.people) {
            if (&other == &own || other.beganMs + MOMENT_MS < own.beganMs) continue;
            for (Told* one : {&own, &other})
                (place.call && one->seenMs == 0 ? one->hasLostCall : one->hasLostWords) = true;
        }
    }
    void look() {
        lookWhoBegins();
        scene.people[self].talks = rfBlock_OnAir().keyed && (!isInNeed() || opensMicrophone);
        if (isInNeed()) return;
        lookForCalls();
        if (self != scene.inNeed) return;
        const auto first = std::begin(scene.people), colleagues = first + scene.inNeed;
        const auto inNeed = std::count_if(first, colleagues, std::mem_fn(&Told::talks));
        const auto talkers = std::ranges::count_if(scene.people, &Told::talks);
        if (inNeed > 1) scene.overlapMs += STEP_MS;
        if (inNeed == 1 && talkers == 1 && hears())
            std::find_if(first, colleagues, std::mem_fn(&Told::talks))->heardMs += STEP_MS;
    }
    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            sim_RunFor(STEP_MS - 10);
            look();
        }
    }
    void talk(uint32_t ms) { fleetUser_Talk(*this, ms, END_MS); }
    void callForHelp(uint32_t atMs) {
        waitUntil(atMs);
        note("> calls for help");
        scene.people[self].pressedMs = fleetUser_NowMs();
        port.send("f20");
    }
    void overhear(const TaskMessageBody& body) {
        const auto* notice = sim_As<EmergencyNotice>(body);
        if (notice && notice->code == EMERGENCY_NOTICE_CYCLE) opensMicrophone = true;
    }
};

}  // namespace

TEST(InNeedAnalogChance, EachIsSeenSoonAndHeard) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const FleetMemory<Scene> memory;
        Scene& scene = *memory.records;
        std::mt19937 fashion(seed);
        const Place& place = places[seed % std::size(places)];
        SCOPED_TRACE(place.name);
        scene.inNeed = 2 + fashion() % (MOST_IN_NEED - 1);
        const uint32_t spreadMs = fashion() % 2 ? 500 : 4000;
        const bool oneTalks = fashion() % 2, oneAnswers = fashion() % 2;
        std::vector<FleetRadio> radios;
        for (unsigned self = 0; self < scene.inNeed + COLLEAGUES; self++) {
            const auto work = [&, self] {
                std::seed_seq seeds{seed, self};
                Person he{scene, place, self, std::mt19937(seeds)};
                sim_StartRadio();
                sim_RunUntil(2000);
                sim_NewErrors();
                sim_OverhearPers([&](const TaskMessageBody& body) { he.overhear(body); });
                if (he.isInNeed()) {
                    he.callForHelp(BEGIN_MS + self * (APART_MS + spreadMs) + he.any(spreadMs));
                } else if (self == scene.inNeed && oneTalks) {
                    he.waitUntil(BEGIN_MS - he.any(3000));
                    he.talk(500 + he.any(6000));
                } else if (self > scene.inNeed && oneAnswers) {
                    while (fleetUser_NowMs() < END_MS - 5000) {
                        he.waitUntil(fleetUser_NowMs() + 6000 + he.any(10'000));
                        if (fleetUser_NowMs() > BEGIN_MS) he.talk(500 + he.any(3000));
                    }
                }
                he.waitUntil(END_MS);
                sim_OverhearPers([](const TaskMessageBody&) {});
                EXPECT_EQ(sim_NewErrors(), "");
            };
            radios.push_back({work, [&](Personality& pages) {
                                  pages.set(powerUp_channel, 0, 0, place.channel);
                              }});
        }
        sim_Fleet(radios, seed);
        for (unsigned who = 0; who < scene.inNeed; who++) {
            const Told& told = scene.people[who];
            if (place.call) {
                EXPECT_NE(told.seenMs, 0u) << who + 1;
                EXPECT_TRUE(told.hasLostCall || told.seenMs - told.pressedMs < SEEN_MS) << who + 1;
            }
            EXPECT_TRUE(told.hasLostWords || told.heardMs > HEARD_MS) << who + 1;
        }
        EXPECT_LT(scene.overlapMs, OVERLAP_MS);
    });
}
