// Three or four people on a channel of selective calls. They talk, call each other and all by
// tones, answer, hang up, send statuses, scan, listen in and change between two channels, often at
// the same moment; some start their engine or call for help. Whoever talks alone is heard, but
// where one has to be called first: there nobody hears what is for others. Whoever calls somebody
// alone reaches him, and afterwards each answers the one before him, and both hear each other.
#include <algorithm>

#include "pers/interface/scanMessages.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "sim/air/audioPage.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/people.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/simRings.h"
#include "sim/testing/soak.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr unsigned FEWEST = 3, MOST = 4;
constexpr uint16_t CALLS_PROFILE = 2;
constexpr uint32_t SELECTIVE_HZ = 441'500'000;
constexpr uint32_t BEGINS_MS = 3000, HANG_UP_MS = 60'000, ARE_FREE_MS = 100'000, TURN_MS = 16'000;
constexpr uint32_t STEP_MS = 40, SETTLED_MS = 3000, SILENT_MS = 2000, NOTICED_MS = 1500;
constexpr uint32_t CALL_MS = 2500, LONGEST_PAUSE_MS = 65'000;

struct Told {     // to the others by each radio
    uint32_t hz;  // that he hears
    uint32_t cameMs;
    bool scans, isInNeed;
    uint32_t mayHearUntilMs;  // where he must be called first
    unsigned starts;
    uint32_t isOnAirMs, talksSinceMs;  // with a microphone; 0: no
    uint32_t heardOfMs[MOST];          // that these call him
};

struct Person : AnyPerson {
    Told (&table)[MOST];
    bool mustBeCalled;
    SimController port{};
    bool talks = false;
    uint32_t heardAllMs = 0, overheardNobodyMs = 0, refusedMs = 0;

    static std::string numberOf(unsigned who) { return std::to_string(12345 + who); }
    void send(const std::string& command) {
        note("> " + command);
        port.send(command);
    }

    void call(const std::string& number, const char* status = "") {
        mayHear();
        send("d0" + number + "-" + numberOf(self) + status);
    }
    // He hears of it, unless others were on the air, too.
    void callUnit() {
        const uint32_t calledMs = fleetUser_NowMs(), lastOnAirMs = table[self].isOnAirMs;
        const Told& called = table[another()];
        call(numberOf(static_cast<unsigned>(&called - table)));
        wait(CALL_MS);
        const auto disturbs = [&](const Told& told) {
            return &told != &table[self] && told.isOnAirMs + SILENT_MS > calledMs;
        };
        const bool mayMiss = std::ranges::any_of(std::span(table, people), disturbs) ||
                             table[self].scans || table[self].isOnAirMs < calledMs ||
                             refusedMs >= calledMs || lastOnAirMs + SILENT_MS > calledMs ||
                             called.scans || called.isInNeed || called.hz != table[self].hz ||
                             called.cameMs + SETTLED_MS > calledMs;
        EXPECT_TRUE(mayMiss || called.heardOfMs[self] > calledMs)
            << calledMs << ": " << self + 1 << " calls in vain";
    }
    void goTo(SceneChannel wanted) {
        table[self].cameMs = fleetUser_NowMs();
        send("g01000" + std::to_string(wanted));
    }
    void startEngine() {
        table[self].hz = 0;
        eachStart_GoOff("ignition off 800");
    }
    void watch(bool on) {
        note(on ? "> scans" : "> scans no longer");
        pers_PostFor(REQUESTER_UI,
                     ScanRequest{.list = LIST_WATCH,
                                 .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END});
        table[self].scans = on;
        table[self].cameMs = fleetUser_NowMs();
    }

    // Somebody who talks alone there, and goes on.
    const Told* talker() const {
        const uint32_t ms = fleetUser_NowMs();
        const Told* found = nullptr;
        for (const Told& told : std::span(table, people)) {
            if (told.hz != table[self].hz || ms > told.isOnAirMs + SILENT_MS) continue;
            if (found || &told == &table[self]) return nullptr;
            found = &told;
        }
        return found && found->talksSinceMs != 0 &&
                       ms > std::max(found->cameMs, table[self].cameMs) + SETTLED_MS
                   ? found
                   : nullptr;
    }
    static bool hearsSpeech() {
        const bool isOpen = audioPage_Text().find(" open") != std::string::npos;
        return isOpen && ear_Connected().listen().speech;
    }
    void mayHear() { table[self].mayHearUntilMs = fleetUser_NowMs() + LONGEST_PAUSE_MS; }
    void listenToPort() {
        const std::string told = port.heard();
        if (!told.empty()) note("  " + told + simPanel_Text());
        if (told.find("e005") != std::string::npos) refusedMs = fleetUser_NowMs();
        // A call to him, to all or for help, or one of his own.
        for (const char* call : {"r00000FF", "r00010FF", "r02", "p00", "p04", "p16"}) {
            if (told.find(call) != std::string::npos) mayHear();
        }
        if (told.find("p03") != std::string::npos) table[self].isInNeed = true;
        if (told.find("p04") != std::string::npos) table[self].isInNeed = false;
        for (unsigned who = 0; who < people; who++) {
            if (told.find("r00000FF" + numberOf(who)) != std::string::npos)
                table[self].heardOfMs[who] = fleetUser_NowMs();
        }
    }
    void tellOthers() {
        const uint32_t ms = fleetUser_NowMs();
        Told& own = table[self];
        const RfOnAir air = rfBlock_OnAir();
        const uint32_t hz = air.keyed ? air.transmitHz : air.receiveHz;
        if (own.hz != hz) own.cameMs = ms;
        own.hz = hz;
        if (air.keyed) own.isOnAirMs = ms;
        if (!air.keyed || !talks) own.talksSinceMs = 0;
        if (air.keyed && talks && own.talksSinceMs == 0) own.talksSinceMs = ms;
    }
    bool isQuiet() const { return mustBeCalled && table[self].hz == SELECTIVE_HZ; }
    void checkOverhearing() {
        const uint32_t ms = fleetUser_NowMs();
        const Told& own = table[self];
        if (!hearsSpeech() || !isQuiet() || own.isInNeed || ms < own.mayHearUntilMs)
            overheardNobodyMs = ms;
        if (ms <= overheardNobodyMs + NOTICED_MS) return;
        ADD_FAILURE() << ms << ": " << self + 1 << " hears what is for others";
        overheardNobodyMs = UINT32_MAX - NOTICED_MS;
    }
    void checkHearing() {
        const uint32_t ms = fleetUser_NowMs();
        const Told* told = table[self].scans || isQuiet() ? nullptr : talker();
        const bool rings = audioPage_Text().find("alert") != std::string::npos;
        if (!told || rings || hearsSpeech()) heardAllMs = ms;
        if (ms <= std::max(heardAllMs, told ? told->talksSinceMs : 0) + NOTICED_MS) return;
        ADD_FAILURE() << ms << ": " << self + 1 << " doesn't hear " << told - table + 1 << ": "
                      << audioPage_Text() << simPanel_Text();
        heardAllMs = UINT32_MAX - NOTICED_MS;
    }
    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            sim_RunFor(STEP_MS - 10);
            listenToPort();
            tellOthers();
            checkOverhearing();
            checkHearing();
        }
    }
    void wait(uint32_t ms) { waitUntil(fleetUser_NowMs() + ms); }
    void talk(uint32_t ms) {
        panel("key talk down");
        talks = true;
        wait(ms);
        panel("key talk up");
        talks = false;
    }

    void play(uint32_t seed);
    void examine();
};

constexpr PeopleDeed<Person> deeds[] = {
    {8, [](Person& he) { he.talk(he.any(3) ? he.any(5000) : he.any(300)); }},
    {8, [](Person& he) { he.callUnit(); }},
    {2, [](Person& he) { he.call("1234A"); }},
    {3, [](Person& he) { he.call(he.numberOf(he.another()), "1"); }},
    {4, [](Person& he) { he.press(he.any(3) ? "left" : "right"); }},
    {3, [](Person& he) { he.send("c"); }},
    {2,
     [](Person& he) {
         he.mayHear();
         he.send(he.any(2) ? "f81" : "f80");
     }},
    {2, [](Person& he) { he.goTo(he.any(3) ? SELECTIVE : WITH_CTCSS); }},
    {2, [](Person& he) { he.watch(!he.table[he.self].scans); }},
    {1, [](Person& he) { he.send("d1123"); }},
    {2, [](Person& he) { he.startEngine(); }},
    {1, [](Person& he) { he.send(he.any(2) ? "f20" : "f22"); }},
};

// Of all radios of a fleet.
constexpr PeopleTaste tastes[] = {
    {profile_quietUntilCalled, CALLS_PROFILE, {0, 0, 1, 1}},
    {profile_waitForAnswer, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_retries, CALLS_PROFILE, {0, 0, 1, 2}},
    {profile_repliesOn, CALLS_PROFILE, {0, 0, 1, 2}},
    {profile_repliesToIndividual, CALLS_PROFILE, {0, 1, 0, 1}},
    {profile_waitsForFreeChannel, CALLS_PROFILE, {0, 0, 1, 1}},
    {profile_opensAtOnce, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_mutesSignalling, CALLS_PROFILE, {0, 1, 0, 1}},
    {profile_monitorSeconds, CALLS_PROFILE, {30, 30, 10, 60}},
    {profile_monitorTimerRestarts, CALLS_PROFILE, {1, 1, 1, 0}},
    {selectiveCall_opensCall, 1, {0, 1, 0, 1}},
    {callSettings_answer, 0, {0, 0, 1, 2}},
    {channel_busyLockout, SELECTIVE, {0, 0, 1, 3}},
    {profile_mutesFromTone, CALLS_PROFILE, {0, 1, 2, 3}},
    {profile_mutesWithinMs, CALLS_PROFILE, {0, 0, 500, 2000}},
    {profile_heldOpensFully, CALLS_PROFILE, {1, 1, 0, 0}},
    {profile_identityBeforeSpeech, CALLS_PROFILE, {0, 0, 0, 0}},
    {profile_identityAfterSpeech, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_identityOfMicrophone, CALLS_PROFILE, {1, 1, 1, 1}},
    {profile_identityOfAccessory, CALLS_PROFILE, {1, 1, 1, 1}},
    {profile_identityHoldSeconds, CALLS_PROFILE, {0, 0, 0, 10}},
    {profile_identityWaitsForSilence, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_endTone, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_endToneHz, CALLS_PROFILE, {10000, 10000, 10000, 10000}},
    {profile_longestWaitSeconds, CALLS_PROFILE, {0, 10, 30, 60}},
    {profile_overheardCalls, CALLS_PROFILE, {0, 0, 1, 2}},
    {profile_opensSquelch, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_replyDelay, CALLS_PROFILE, {0, 0, 200, 1000}},
    {profile_answerSeconds, CALLS_PROFILE, {5, 5, 3, 8}},
    {profile_hearsOwnSignalling, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_busyDetection, CALLS_PROFILE, {0, 0, 0, 1}},
    {selectiveCall_shorterCalls, 1, {0, 0, 0, 1}},
    {selectiveCall_tellsOfNeighbours, 1, {0, 0, 0, 1}},
    {selectiveCall_othersReset, 1, {0, 0, 0, 1}},
    {callTiming_toneMs, 1, {70, 70, 40, 80}},
    {callTiming_gapMs, 1, {40, 40, 30, 60}},
    {callTiming_leadMs, 1, {500, 500, 200, 600}},
    {callTiming_firstToneFactor, 1, {4, 4, 1, 2}},
    {callTiming_tailMs, 1, {100, 100, 10, 200}},
    {callSettings_answered, 0, {0, 0, 0, 1}},
    {callSettings_shownFor, 0, {0, 0, 10, 20}},
    {monitor_timed, 0, {0, 0, 0, 1}},
    {monitor_endsWithProfile, 0, {0, 0, 0, 1}},
    {transmitKey_afterCall, 1, {0, 1, 2, 2}},
    {transmitKey_callsFirst, 1, {0, 0, 0, 1}},
    {profile_talksAfterCall, CALLS_PROFILE, {1, 1, 1, 1}},
    {profile_showsCaller, CALLS_PROFILE, {1, 1, 1, 0}},
    {profile_resetClosesMonitor, CALLS_PROFILE, {0, 0, 0, 1}},
    {profile_resetEndsCall, CALLS_PROFILE, {0, 0, 0, 1}},
    {selectiveCall_takesResets, 1, {0, 0, 0, 1}},
    {selectiveCall_storesLevel, 1, {0, 0, 0, 1}},
    {callTiming_plainGroupTone, 1, {0, 0, 0, 1}},
};

// Whom his talk key calls.
void setCall(Personality& pages, uint32_t called) {
    constexpr uint16_t CALL = 1;  // record of callDefinition, and of its toneString
    for (uint32_t place = 0; const uint32_t digit : {1u, 2u, 3u, 4u, 5 + called})
        pages.set(toneString_codes, CALL, place++, digit);
    pages.set(channel_callRing, SELECTIVE, 0, sim_AddRing(pages, 0, {"Colleague"}, CALL));
}

// With which his radio answers a call by itself.
void setReply(Personality& pages, uint32_t self) {
    constexpr uint16_t REPLY = 5;  // record of storedCall
    for (uint32_t place = 0; const uint32_t digit : {1u, 2u, 3u, 4u, 5 + self}) {
        pages.set(storedCall_digitsB, REPLY, place, digit);
        pages.set(storedCall_digitsC, REPLY, place++, digit);
    }
    pages.set(storedCall_gapB, REPLY, 0, 1);
    pages.set(channel_replyCall, SELECTIVE, 0, REPLY);
    pages.set(channel_identityCall, SELECTIVE, 0, REPLY);
}

void Person::play(uint32_t seed) {
    std::vector<unsigned> weights = people_Weights(deeds, seed);
    weights[0] = deeds[0].weight;  // they always talk
    people_Play(*this, deeds, weights, HANG_UP_MS);
}

void Person::examine() {
    send("f80");
    send("f22");
    wait(3000);  // he takes nothing back amid a call for help
    if (table[self].scans) watch(false);
    goTo(SELECTIVE);
    wait(2000);
    press("left");
    send("c");
    waitUntil(ARE_FREE_MS);
    for (unsigned turn = 0; turn < people; turn++) {
        const uint32_t ms = ARE_FREE_MS + turn * TURN_MS;
        const unsigned called = (turn + 1) % people;
        const auto expect = [&](const char* what) {
            EXPECT_TRUE(hearsSpeech()) << what << ": " << audioPage_Text() << simPanel_Text();
        };
        waitUntil(ms);
        if (turn == self) call(numberOf(called));
        waitUntil(ms + 3000);
        if (called == self) {
            EXPECT_GT(table[self].heardOfMs[turn], ms);
            talk(2000);
        }
        waitUntil(ms + 4500);
        if (turn == self) expect("he doesn't hear the answer");
        waitUntil(ms + 6000);
        if (turn == self) talk(2000);
        waitUntil(ms + 7500);
        if (called == self) expect("he doesn't hear his caller");
        waitUntil(ms + 9000);
        if (turn == self || called == self) send("c");
    }
    waitUntil(ARE_FREE_MS + people * TURN_MS);
}

}  // namespace

TEST(SelcallPeopleChance, WhoeverTalksAloneIsHeardAndWhoeverIsCalledAnswers) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        const FleetMemory<Told[MOST]> memory;
        Told(&table)[MOST] = *memory.records;
        const unsigned people = FEWEST + seed / 2 % (MOST - FEWEST + 1);
        const bool haveTastes = seed % 2 != 0;
        std::vector<FleetRadio> radios;
        for (unsigned self = 0; self < people; self++) {
            const auto work = [&, self] {
                sim_RunFor(1000);
                sim_NewErrors();
                std::seed_seq seeds{seed, self, table[self].starts++};
                Person he{{self, people, std::mt19937(seeds)},
                          table,
                          paramDb_ReadField(profile_quietUntilCalled, CALLS_PROFILE) != 0};
                he.waitUntil(BEGINS_MS);
                he.play(seed);
                he.examine();
                for (const SimError& error : sim_ReadNewErrors()) {
                    constexpr char NO_ROOM_FOR_REPLY[] = "1028";  // others talked
                    EXPECT_EQ(error.code, NO_ROOM_FOR_REPLY);
                }
            };
            radios.push_back({[work] { eachStart_Run(work); },
                              [&, self](Personality& pages) {
                                  pages.set(powerUp_channel, 0, 0, SELECTIVE);
                                  setReply(pages, self);
                                  setCall(pages, (self + 1) % people);
                                  if (haveTastes) people_Choose(pages, tastes, std::mt19937(seed));
                              }});
        }
        sim_Fleet(radios, seed);
    });
}
