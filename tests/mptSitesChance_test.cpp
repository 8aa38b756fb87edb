// Three MPT1327 radios lose their site at about the moment when one or two of them ask for
// something, and come to another one or back to it. Whoever calls for help is heard by all, soon
// and until he ends that; whoever reads that his text or status has arrived is told the truth.
// Afterwards nobody is left in a call, and all hear each other. So it is where the other site is a
// DMR one, too.
#include <algorithm>
#include <random>
#include <sstream>

#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr unsigned RADIOS = 3;
constexpr char INTENT[] = "emergency/v0/intent", GROUP[] = "mpt-1343:90";
constexpr const char* units[RADIOS] = {"mpt-1343:40", "mpt-1343:41", "mpt-1343:42"};
constexpr uint32_t READY_MS = 12'000, LOOK_MS = 100, MOST_LOOKS = 3000;
constexpr uint32_t BURSTS_MS = 500;  // a DMR transmitter is on now and then
// So soon those who wait at another site hear a call for help. Whoever was in a call only notices
// by its silence that his site is lost.
constexpr uint32_t FOUND_MS = 14'000, NOTICED_MS = 75'000;
constexpr uint32_t TEXT_MS = 3000;      // who writes hears it behind his text
constexpr uint32_t COLLISION_MS = 600;  // each costs whoever registers one more try
constexpr uint32_t TURN_MS = 12'000, SPEECH_MS = 1500, FREE_MS = 35'000;

enum Ask : uint8_t { ASKS_HELP, ASKS_GROUP, ASKS_UNIT, ASKS_TALK, ASKS_TEXT, ASKS_STATUS, ASKS };
constexpr const char* askNames[ASKS] = {"help", "group", "unit", "PTT", "text", "status"};

struct Scene {
    uint32_t asks;  // the first one, or the first two
    struct {
        Ask ask;
        uint32_t ms;
    } wishes[2];
    bool isAnswered;
    uint32_t lostMs, backMs;
    bool comesBack;  // the lost site, and no other one

    bool wants(unsigned unit, Ask ask) const { return unit < asks && wishes[unit].ask == ask; }
    uint32_t heardMs(bool wasInCall) const {
        const uint32_t ms = std::max({backMs, wishes[0].ms, wishes[1].ms});
        return ms + (wasInCall ? NOTICED_MS : FOUND_MS) + wants(1, ASKS_HELP) * TURN_MS +
               wants(1, ASKS_TEXT) * TEXT_MS;
    }
    uint32_t endMs() const { return heardMs(true) + TURN_MS; }
    uint32_t freeMs() const { return endMs() + FREE_MS; }

    std::string text() const {
        std::string words;
        for (uint32_t i = 0; i < asks; i++)
            words += askNames[wishes[i].ask] + (" at " + std::to_string(wishes[i].ms)) + ", ";
        words += "lost at " + std::to_string(lostMs);
        words += comesBack ? ", back at " : ", another one at ";
        return words + std::to_string(backMs) + (isAnswered ? ", answered" : "");
    }
};

Scene sceneOf(uint32_t seed) {
    std::mt19937 random(seed);
    const auto any = [&](uint32_t n) { return static_cast<uint32_t>(random() % n); };
    const uint32_t ms = READY_MS + any(2000);
    Scene scene{.asks = any(3) ? 1u : 2u};
    scene.wishes[0] = {any(2) ? ASKS_HELP : static_cast<Ask>(any(ASKS)), ms};
    scene.wishes[1] = {static_cast<Ask>(any(ASKS)), ms + any(1000)};
    scene.isAnswered = any(2);
    scene.lostMs = ms - 300 + 50 * any(any(3) ? 20 : 300);
    scene.backMs = scene.lostMs + any(3) * any(any(2) ? 3000 : 12'000);
    scene.comesBack = any(3) == 0;
    return scene;
}

struct Noted {  // by each of them
    bool hears[MOST_LOOKS], sends[MOST_LOOKS];
    bool wasInCall;             // as the site was lost
    bool hasSent, hasReceived;  // a text or status, as he is told
};

struct Person {
    const Scene& scene;
    const SimSite &first, &second;
    Noted& noted;
    unsigned self;
    SimApplication app{};
    std::string sent{};
    uint32_t sentMs = 0;

    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            const uint32_t nowMs = fleetUser_NowMs(), look = nowMs / LOOK_MS;
            const bool sends = sim_TransmitsWithin(LOOK_MS);
            if (sends) sentMs = nowMs;
            if (look >= MOST_LOOKS) continue;
            noted.sends[look] = nowMs - sentMs < BURSTS_MS;
            noted.hears[look] = !sends && audioPage_Text().starts_with("speaker open");
            const bool isInCall = callPhase_IsConnected(tcfg_GetCallPhase());
            if (nowMs <= scene.lostMs) noted.wasInCall = isInCall;
            // No other site connects it so soon, but an application may wait for its answer.
            if (nowMs <= scene.lostMs + 1500) noted.wasInCall |= isInCall;
        }
    }

    void ask(Ask what) {
        const char* other = units[(self + 1) % RADIOS];
        if (what == ASKS_HELP) app.put(INTENT);
        if (what == ASKS_GROUP) app.dial(GROUP);
        if (what == ASKS_UNIT) app.dial(other);
        if (what == ASKS_TALK) panel_Do("talk on");
        if (what == ASKS_TEXT) sent = app.sendText(other, "Hello");
        if (what == ASKS_STATUS) sent = app.sendStatus(other, 5);
    }

    void play() {
        if (self < scene.asks) {
            waitUntil(scene.wishes[self].ms);
            ask(scene.wishes[self].ask);
        }
        if (self == 1 && scene.isAnswered) {
            waitUntil(scene.wishes[0].ms + 1500);
            simPanel_Press("right");
        }
        if (self == RADIOS - 1) {
            waitUntil(scene.lostMs);
            first.type("level -140");
            waitUntil(scene.backMs);
            (scene.comesBack ? first : second).type("level -60");
        }
        waitUntil(scene.wishes[1].ms + 9000);
        panel_Do("talk off");
        waitUntil(scene.endMs());
        if (scene.wants(self, ASKS_HELP)) app.del(INTENT);
        waitUntil(scene.freeMs());
    }

    void examine() {
        const std::string shown = simPanel_Text();
        EXPECT_FALSE(callMgr_HasCall()) << self + 1 << " reads " << shown;
        for (const char* wrong : {"Hold key", "Queued", "No service", "Call from", "Unknown"})
            EXPECT_EQ(shown.find(wrong), shown.npos) << shown;
        noted.hasReceived = !app.latestText().empty() || !app.latestStatus().empty();
        if (!sent.empty()) {
            const bool isText = sent.find("text") != sent.npos;
            noted.hasSent = (isText ? app.text(sent) : app.status(sent)).starts_with("delivered");
        }
        waitUntil(scene.freeMs() + 500);
        if (self == 1) app.dial(GROUP);
        waitUntil(scene.freeMs() + 2000);
        if (self == 1) panel_Do("talk on");
        waitUntil(scene.freeMs() + 3500);
        const bool hears = audioPage_Text().starts_with("speaker open");
        EXPECT_TRUE(hears || self == 1) << self + 1 << " doesn't hear the next call: " << shown;
        waitUntil(scene.freeMs() + 5000);
        sim_NewErrors();
    }
};

uint32_t speechMs(const Noted* all, unsigned from, unsigned to, uint32_t beginMs, uint32_t endMs) {
    uint32_t ms = 0;
    for (uint32_t look = beginMs / LOOK_MS; look < std::min(endMs / LOOK_MS, MOST_LOOKS); look++) {
        const auto senders =
            std::count_if(all, all + RADIOS, [&](const Noted& each) { return each.sends[look]; });
        if (senders == 1 && all[from].sends[look] && all[to].hears[look]) ms += LOOK_MS;
    }
    return ms;
}

// While the radios look for it.
uint32_t collisionsAt(const SimSite& site, const Scene& scene) {
    std::istringstream printed(site.printed());
    uint32_t collisions = 0;
    for (std::string line; getline(printed, line);) {
        const double ms = atof(line.c_str()) * 1000;
        const bool isThen = ms > scene.backMs && ms < scene.backMs + FOUND_MS;
        if (isThen && line.find("collision") != line.npos) collisions++;
    }
    return collisions;
}

void compare(const Scene& scene, const Noted* all, const SimSite& site) {
    const uint32_t triesMs = COLLISION_MS * collisionsAt(site, scene);
    for (unsigned from = 0; from < RADIOS; from++) {
        EXPECT_TRUE(!all[from].hasSent || all[(from + 1) % RADIOS].hasReceived)
            << "the message of " << from + 1;
        for (unsigned to = 0; to < RADIOS && scene.wants(from, ASKS_HELP); to++) {
            const bool isInOtherCall = scene.wants(0, ASKS_UNIT) || scene.wants(1, ASKS_UNIT);
            const bool wasInCall = isInOtherCall || all[from].wasInCall || all[to].wasInCall;
            const uint32_t heardMs = scene.heardMs(wasInCall) + triesMs;
            const uint32_t ms = speechMs(all, from, to, scene.backMs, heardMs);
            EXPECT_TRUE(from == to || ms >= SPEECH_MS)
                << to + 1 << " doesn't hear that " << from + 1 << " needs help";
        }
    }
}

// Each band where the sites have it. The channels of the DMR site keep its numbers.
void mixProtocols(Personality& pages) {
    constexpr struct {
        uint16_t first, last;
        uint32_t receiveHz, transmitHz;
    } bands[] = {{17, 32, 450'212'500, 460'212'500},
                 {33, 48, 420'412'500, 410'412'500},
                 {49, 64, 450'612'500, 460'612'500}};
    pages.set(system_type, SIM_MPT, 0, SYSTEM_TYPE_BOTH);
    pages.set(dmrNetwork_system, 0, 0, SIM_MPT);
    pages.set(trunkBand_lastChannel, 1, 0, 16);
    for (uint32_t record = 2; const auto& band : bands) {
        pages.set(trunkBand_system, record, 0, SIM_MPT);
        pages.set(trunkBand_firstChannel, record, 0, band.first);
        pages.set(trunkBand_lastChannel, record, 0, band.last);
        pages.set(trunkBand_receiveHz, record, 0, band.receiveHz);
        pages.set(trunkBand_transmitHz, record, 0, band.transmitHz);
        record++;
    }
}

void play(const Scene& scene, const char* otherKind, bool beginsThere, const PagesChange& change,
          uint32_t seed = 1) {
    SCOPED_TRACE(scene.text() + (beginsThere ? ", from " : ", to ") + otherKind);
    const FleetMemory<Noted> memory(RADIOS);
    Noted* all = memory.records;
    const SimSite one("mpt"), other(otherKind, 2);
    const SimSite &first = beginsThere ? other : one, &second = beginsThere ? one : other;
    second.type("level -140");
    std::vector<TrunkedPart> parts;
    for (unsigned self = 0; self < RADIOS; self++) {
        parts.push_back([&, self](TrunkedRadio&) {
            Person he{scene, first, second, all[self], self};
            he.play();
            he.examine();
        });
    }
    sim_TrunkedFleet(SIM_MPT, parts, change, seed);
    compare(scene, all, scene.comesBack ? first : second);
}

}  // namespace

TEST(MptSitesChance, WhoeverAsksAsHisSiteIsLostIsHeardAtTheNextOne) {
    sim_PlaySeeds(3, [](uint32_t seed) { play(sceneOf(seed), "mpt", false, {}, seed); });
}

TEST(MptSitesChance, WhoeverAsksAsHisSiteIsLostIsHeardAtOneOfTheOtherProtocol) {
    sim_PlaySeeds(3,
                  [](uint32_t seed) { play(sceneOf(seed), "dmr", seed % 2, mixProtocols, seed); });
}

TEST(MptSitesChance, WhoseAlarmIsLostWithADmrSiteCallsForHelpAtTheNextOne) {
    const auto withStatus = [](Personality& pages) {
        mixProtocols(pages);
        pages.set(numbering_emergencyStatus, SIM_MPT, 0, NUMBERING_EMERGENCY_STATUS_WITH_CALL);
    };
    const Scene scene{
        .asks = 1, .wishes = {{ASKS_HELP, 12'250}, {}}, .lostMs = 12'300, .backMs = 21'000};
    play(scene, "dmr", true, withStatus);
}
