// Three or four people on a DMR channel without a site. They talk to their group, to all and to
// each other, write, check, alert and telephone, often at the same moment; some scan or vote, or
// change between two channels, which may be both timeslots of the repeater, or encrypt their
// speech; some fleets have radios with different settings, or report positions, or number their
// units like their groups. Whoever talks alone is heard by those whom he talks to and by nobody
// else, whoever calls a unit talks to it, and no text is said to have arrived that hasn't.
#include <algorithm>
#include <span>

#include "dmr/conventional/dmrMessages.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "pers/core/persEvents.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/records/inbox.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/people.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"

namespace {

constexpr unsigned FEWEST = 3, MOST = 4, MOST_TEXTS = 100;
constexpr uint32_t USUAL_FIRST_UNIT = 2001, FIRST_GROUP = 101, TELEPHONES = 0xFFFEE0;
constexpr uint32_t BEGINS_MS = 3000, HANG_UP_MS = 60'000, ARE_FREE_MS = 85'000, TURN_MS = 12'000;
constexpr uint32_t SCAN_MS = 4000, HANG_MS = 8000;
constexpr uint32_t NOTICED_MS = 1500, DIALS_MS = 4000, SUPERFRAME_MS = 400, OVER_MS = 800,
                   SILENT_MS = 2000, SETTLED_MS = 3000;

struct Told {  // to the others by each radio
    uint32_t channel, cameMs;
    uint32_t talksSinceMs, talkedMs;
    bool toGroup;
    uint32_t destination;
    uint32_t dialledMs, hungUpMs;  // a telephone number
    unsigned texts;                // written; by their numbers:
    bool isSaidToArrive[MOST_TEXTS];
    unsigned come[MOST_TEXTS];
};
using Table = Told[MOST];

struct Person : AnyPerson {
    Table& table;
    uint32_t firstUnit;
    bool haveTelephones;  // the last one is the gateway to them
    bool choicesLast;     // a unit that he has chosen is called, however slow he is
    bool callsMayRing;    // before they are heard
    SimDmrChannel channel;
    SimController port{};
    bool scans = false;
    SceneList list = LIST_WATCH;
    bool awaitsReport = false;  // on his latest text
    bool isTurnedAway = false;  // the text that comes now, by a full call log
    uint32_t heardAllMs = 0, dialsUntilMs = 0, releasedMs = 0;
    uint32_t overheardNobodyMs = 0;

    uint32_t unitOf(unsigned who) const {
        return haveTelephones && who == people - 1 ? TELEPHONES : firstUnit + who;
    }
    bool isGateway() const { return unitOf(self) == TELEPHONES; }
    std::string anotherUnit() { return std::to_string(unitOf(another())); }

    void send(const std::string& command) {
        note("> " + command);
        port.send(command);
    }
    void goTo(SimDmrChannel wanted) {
        waitUntil(dialsUntilMs);  // a channel isn't left while the radio transmits
        channel = wanted;
        table[self].channel = wanted;
        table[self].cameMs = fleetUser_NowMs();
        send(wanted == SIM_DMR_DIRECT ? "g020001" : "g020002");
    }
    // At home the same keys lead to other channels.
    void press(const char* key) {
        if (simPanel_Text().ends_with("Zones  Menu")) return;
        // The answer may lead him to the channel where he was before, and back.
        if (simPanel_Text().starts_with("Call alert")) table[self].cameMs = fleetUser_NowMs();
        AnyPerson::press(key);
    }

    // --- Texts: their writer's number and their own

    void write(const std::string& unit) {
        Told& own = table[self];
        if (awaitsReport || own.texts == MOST_TEXTS) return;
        awaitsReport = true;
        const std::string text = std::to_string(self) + "." + std::to_string(own.texts++) + ".";
        note("> writes " + text + " to " + unit);
        simDmr_SendText(ChannelEntry{channel}, static_cast<uint32_t>(atoi(unit.c_str())), text);
    }
    void fillLog(unsigned texts) {
        note("> has " + std::to_string(texts) + " texts");
        for (unsigned i = 0; i < texts; i++) {
            InboxItem item{.itemKind = CALL_LOG_TEXT, .stores = true, .textLength = 1};
            item.sender.number = 1 + i;
            recQueue_Add(item);
        }
    }
    void overhear(const TaskMessageBody& body) {
        if (const auto* log = sim_As<CallLogSnapshot>(body)) {
            isTurnedAway = log->state == CALL_LOG_NO_ROOM;
        } else if (const auto* text = sim_As<TextReceived>(body)) {
            const std::string words(text->text.text, text->text.length);
            if (std::exchange(isTurnedAway, false)) return note("  has no room for " + words);
            note("  reads " + words);
            const auto writer = static_cast<unsigned>(atoi(words.c_str()));
            const auto number = static_cast<unsigned>(atoi(&words[words.find('.') + 1]));
            if (writer < people && number < MOST_TEXTS) table[writer].come[number]++;
        } else if (const auto* result = sim_As<TextResult>(body)) {
            note("  outcome " + std::to_string(result->outcome));
            if (result->outcome < TEXT_SENT || result->outcome == TEXT_HAS_COME) return;
            if (!awaitsReport) ADD_FAILURE() << "a second outcome";
            awaitsReport = false;
            if (result->outcome == TEXT_DELIVERED)
                table[self].isSaidToArrive[table[self].texts - 1] = true;
        }
    }

    // --- Speech

    void watchOwnSpeech() {
        static const Mouth air = mouth_Connected();
        static Person* he;
        he = this;
        Mouth mouth = air;
        mouth.burst = [](const AirBurst& burst) {
            constexpr uint8_t SPEECH = 16, TO_GROUP = 0, TO_UNIT = 3;
            const uint32_t ms = fleetUser_NowMs();
            Told& own = he->table[he->self];
            const uint8_t* lc = burst.content;
            if (burst.type == SPEECH && (lc[0] == TO_GROUP || lc[0] == TO_UNIT)) {
                if (ms > own.talkedMs + SUPERFRAME_MS) own.talksSinceMs = ms;
                own.talkedMs = ms;
                own.toGroup = lc[0] == TO_GROUP;
                own.destination = static_cast<uint32_t>(lc[3] << 16 | lc[4] << 8 | lc[5]);
            }
            constexpr uint8_t MAINTENANCE = 0xAA;
            if (burst.type == BURST_CSBK && lc[0] == MAINTENANCE) own.hungUpMs = ms;
            air.burst(burst);
        };
        mouth_Connect(mouth);
    }
    bool isHeard(const std::string& audio) const {
        return audio.find("DMR") != std::string::npos ||
               (callsMayRing && audio.find("alert") != std::string::npos);
    }
    // Somebody who talks alone, and goes on.
    const Told* talker() const {
        const uint32_t ms = fleetUser_NowMs();
        const Told* found = nullptr;
        for (unsigned who = 0; who < people; who++) {
            const Told& told = table[who];
            const bool isElsewhere = told.channel != table[self].channel;
            if (isElsewhere || told.talkedMs == 0 || ms > told.talkedMs + SILENT_MS) continue;
            if (found || who == self) return nullptr;
            found = &told;
        }
        if (!found || ms < std::max(found->cameMs, table[self].cameMs) + SETTLED_MS) return nullptr;
        return ms < found->talkedMs + SUPERFRAME_MS ? found : nullptr;
    }
    void checkOverhearing(const std::string& audio) {
        const uint32_t ms = fleetUser_NowMs();
        if (audio.find("DMR") == std::string::npos) overheardNobodyMs = ms;
        if (ms <= overheardNobodyMs + NOTICED_MS) return;
        ADD_FAILURE() << ms << ": " << self + 1
                      << " hears what is for another: " << simPanel_Text();
        overheardNobodyMs = UINT32_MAX - NOTICED_MS;
    }
    void checkEar() {
        const uint32_t ms = fleetUser_NowMs();
        const std::string audio = audioPage_Text();
        const Told* told = talker();
        if (told && !told->toGroup && told->destination != unitOf(self)) {
            checkOverhearing(audio);
            told = nullptr;
        } else {
            overheardNobodyMs = ms;
        }
        const bool isRight =
            !told || isHeard(audio) || (scans && audio.find("speaker open") != std::string::npos);
        if (isRight) heardAllMs = ms;
        if (ms <=
            std::max(heardAllMs, told ? told->talksSinceMs : 0) + (scans ? SCAN_MS : NOTICED_MS))
            return;
        ADD_FAILURE() << ms << ": " << self + 1 << " doesn't hear " << told - &table[0] + 1 << ": "
                      << audio << simPanel_Text();
        heardAllMs = UINT32_MAX - SCAN_MS;
    }

    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            sim_RunFor(40);
            checkEar();
        }
    }
    void wait(uint32_t ms) { waitUntil(fleetUser_NowMs() + ms); }
    void talk(uint32_t ms) {
        panel("key talk down");
        wait(ms);
        panel("key talk up");
        releasedMs = fleetUser_NowMs();
        if (scans)
            table[self].cameMs = fleetUser_NowMs() + SCAN_MS;  // and stands where he has talked
    }

    bool hasAnotherTalked(uint32_t sinceMs) const {
        return std::ranges::any_of(std::span(table, people), [&](const Told& told) {
            return &told != &table[self] && told.talkedMs > sinceMs;
        });
    }
    void call(const std::string& unit) {
        const uint32_t choseMs = fleetUser_NowMs(), releasedBeforeMs = releasedMs;
        send("d7" + unit);
        wait(any(2500));
        talk(any(4000));
        const Told& own = table[self];
        // Behind a touch of PTT the radio still talks to the group.
        const bool stillTalked = own.talksSinceMs < choseMs || choseMs < releasedBeforeMs + OVER_MS;
        const bool mayMiss = scans || !choicesLast || stillTalked;
        if (mayMiss || hasAnotherTalked(choseMs - std::min(choseMs, HANG_MS))) return;
        EXPECT_TRUE(!own.toGroup && std::to_string(own.destination) == unit)
            << choseMs << ": he calls " << unit << " and talks to " << own.destination;
    }

    void telephone() {
        note("> telephones");
        LinkCallRequest request{.channel = ChannelEntry{channel}, .text = "12345"};
        pers_Post(request);
        dialsUntilMs = fleetUser_NowMs() + DIALS_MS;
        if (channel == table[people - 1].channel) table[self].dialledMs = fleetUser_NowMs();
    }
    // Somebody at the other end of the line takes the call, and talks until it ends.
    void connect(unsigned who) {
        const uint32_t dialledMs = table[who].dialledMs;
        wait(any(1000));
        send("d7" + std::to_string(unitOf(who)));
        do {
            talk(500 + any(3000));
            wait(any(4000));
        } while (table[who].hungUpMs < dialledMs && any(4) != 0 && fleetUser_NowMs() < HANG_UP_MS);
    }

    void watch(bool on);
    void serveTelephones();
    void play(uint32_t seed);
    void examine(SimDmrChannel meetsOn);
};

constexpr PeopleDeed<Person> deeds[] = {
    {8, [](Person& he) { he.talk(he.any(3) ? he.any(5000) : he.any(300)); }},
    {3, [](Person& he) { he.call(he.anotherUnit()); }},
    {4, [](Person& he) { he.write(he.anotherUnit()); }},
    {2, [](Person& he) { he.send("d91" + he.anotherUnit()); }},
    {2, [](Person& he) { he.send("d92" + he.anotherUnit()); }},
    {2, [](Person& he) { he.send("d98" + he.anotherUnit() + "01"); }},
    {3, [](Person& he) { he.press(he.any(3) ? "left" : "right"); }},
    {2, [](Person& he) { he.send("c"); }},
    {2,
     [](Person& he) { he.goTo(he.channel == SIM_DMR_DIRECT ? SIM_DMR_REPEATER : SIM_DMR_DIRECT); }},
    {2,
     [](Person& he) {
         he.note("> encrypts, or no longer");
         dmrData_PostModeToggle();
     }},
    {2,
     [](Person& he) {
         constexpr const char* groups[] = {"d8101", "d8102", "d816777215"};  // the last one: all
         he.send(groups[he.any(std::size(groups))]);
     }},
    {6, [](Person& he) { he.telephone(); }},
};

// All have the same key, and hear clear speech, too.
void putKey(Personality& pages) {
    pages.set(privacy_on, SIM_DMR_SETTINGS, 0, 1);
    pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 1);
    simDmr_PutKey(pages, 7);
}
void takeKey(SimDmrChannel channel) {
    EXPECT_TRUE(simDmr_ImportKeys());
    dmrConv_PostPrivacyChannel(dbGet_ChannelOfEntry(ChannelEntry{channel}));
}

// Radios that were bought and programmed by different people.
constexpr PeopleTaste tastes[] = {
    {dmrProfile_voiceHeaders, SIM_DMR_SETTINGS, {2, 2, 1, 6}},
    {dmrProfile_wakeCount, SIM_DMR_SETTINGS, {3, 3, 1, 6}},
    {dmrProfile_individualHangTime, SIM_DMR_SETTINGS, {30, 0, 10, 70}},
    {dmrProfile_groupHangTime, SIM_DMR_SETTINGS, {30, 0, 10, 70}},
    {dmrProfile_preambles, SIM_DMR_SETTINGS, {2, 0, 1, 8}},
    {dmrProfile_preamblesIp, SIM_DMR_SETTINGS, {4, 0, 1, 12}},
    {dmrProfile_answerWait, SIM_DMR_SETTINGS, {20, 20, 8, 40}},
    {dmrProfile_shortHeader, SIM_DMR_SETTINGS, {1, 1, 0, 0}},
    {dmrProfile_largestPacket, SIM_DMR_SETTINGS, {500, 500, 100, 1400}},
    {profile_callSetup, SIM_DMR_PROFILE, {0, 1, 0, 1}},
    {profile_statusAnswer, SIM_DMR_PROFILE, {0, 1, 0, 1}},
    {profile_textKind,
     SIM_DMR_PROFILE,
     {PROFILE_TEXT_KIND_IP, PROFILE_TEXT_KIND_IP, PROFILE_TEXT_KIND_OWN_FRAMES,
      PROFILE_TEXT_KIND_OWN_FRAMES}},
    {profile_talkPermitTone, SIM_DMR_PROFILE, {0, 1, 0, 1}},
    {dmrProfile_probe, SIM_DMR_SETTINGS, {0, 0, 1, 1}},
    {dmrProfile_probeWait, SIM_DMR_SETTINGS, {2, 3, 4, 8}},
    {dmrProfile_probeRetries, SIM_DMR_SETTINGS, {0, 1, 2, 3}},
    {dmrProfile_probeSlots, SIM_DMR_SETTINGS, {0, 2, 4, 8}},
    {dmrProfile_locationOn, SIM_DMR_SETTINGS, {0, 0, 1, 1}},
    {channel_busyLockout, SIM_DMR_DIRECT, {0, 0, 1, 5}},
    {channel_busyLockout, SIM_DMR_REPEATER, {0, 0, 1, 5}},
    {callSettings_answered, 0, {0, 0, 0, 1}},
    {callSettings_answer, 0, {0, 0, 1, 2}},
};

void reportPositions(Personality& pages) {
    simDmr_AllowPositions(pages);
    pages.set(profile_reportTriggers, SIM_DMR_PROFILE, 0, 0);
    pages.set(reportTriggers_everySeconds, 0, 0, 10);
}

void Person::watch(bool on) {
    note(on ? "> scans" : "> scans no longer");
    pers_PostFor(
        REQUESTER_UI,
        ScanRequest{.list = list, .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END});
    scans = on;
    heardAllMs = fleetUser_NowMs();
}

void Person::serveTelephones() {
    uint32_t servedMs[MOST]{};
    while (fleetUser_NowMs() < HANG_UP_MS) {
        wait(100);
        for (unsigned who = 0; who < people; who++) {
            if (std::exchange(servedMs[who], table[who].dialledMs) != servedMs[who]) connect(who);
        }
    }
}

void Person::play(uint32_t seed) {
    if (seed % 2) list = LIST_VOTING;
    if (seed % 3 == 0 && self % 2 == seed / 3 % 2) watch(true);
    if (isGateway()) return serveTelephones();
    std::vector<unsigned> weights = people_Weights(deeds, seed);
    if (!haveTelephones) weights.back() = 0;
    people_Play(*this, deeds, weights, HANG_UP_MS);
}

void Person::examine(SimDmrChannel meetsOn) {
    panel("key talk up");
    if (scans) watch(false);
    wait(3000);
    goTo(meetsOn);
    waitUntil(ARE_FREE_MS - 8000);
    press("left");
    send("c");
    waitUntil(ARE_FREE_MS);
    EXPECT_FALSE(awaitsReport) << "he still waits to hear of his text";
    const Told& own = table[self];
    for (unsigned i = 0; i < own.texts; i++) {
        EXPECT_TRUE(own.come[i] != 0 || !own.isSaidToArrive[i])
            << "his text " << i << " hasn't come";
        EXPECT_LE(own.come[i], 1u) << "his text " << i;
    }
    for (unsigned turn = 0; turn < people; turn++) {
        const uint32_t ms = ARE_FREE_MS + turn * TURN_MS;
        waitUntil(ms);
        if (turn == self) panel("key talk down");
        waitUntil(ms + 1500);
        if (turn == self) panel("key talk up");
        if (turn != self) {
            const std::string audio = audioPage_Text();
            EXPECT_TRUE(isHeard(audio))
                << "he doesn't hear " << turn + 1 << ": " << audio << simPanel_Text();
        }
    }
    waitUntil(ARE_FREE_MS + people * TURN_MS);
}

}  // namespace

TEST(DmrPeopleChance, WhoeverTalksAloneIsHeardAndNobodyIsToldWrongly) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        const FleetMemory<Table> memory;
        Table& table = *memory.records;
        const unsigned people = FEWEST + seed / 2 % (MOST - FEWEST + 1);
        const SimDmrChannel channel = seed % 2 ? SIM_DMR_DIRECT : SIM_DMR_REPEATER;
        const bool haveKeys = seed % 4 < 2, haveTelephones = seed % 5 == 4,
                   haveTastes = seed % 5 == 3, reportsPositions = !haveTastes && seed % 3 == 1;
        const uint32_t firstUnit = seed % 3 == 2 ? FIRST_GROUP : USUAL_FIRST_UNIT;
        const SimSite repeater("repeater");
        std::vector<FleetRadio> radios;
        for (unsigned self = 0; self < people; self++) {
            const auto work = [&, self] {
                std::seed_seq seeds{seed, self};
                Person he{
                    {self, people, std::mt19937(seeds)}, table,      firstUnit, haveTelephones,
                    !haveTastes && !haveTelephones,      haveTastes, channel};
                table[self].channel = channel;
                sim_OverhearPers([&](const TaskMessageBody& body) { he.overhear(body); });
                he.watchOwnSpeech();
                if (haveKeys) takeKey(channel);
                if (haveTastes) he.fillLog(he.any(9));
                he.waitUntil(BEGINS_MS);
                he.play(seed);
                he.examine(channel);
                sim_OverhearPers([](const TaskMessageBody&) {});
            };
            const bool isGateway = haveTelephones && self == people - 1;
            const auto watches = [=](Personality& pages) {
                if (haveKeys) putKey(pages);
                if (reportsPositions) reportPositions(pages);
                if (haveTastes) people_Choose(pages, tastes, std::mt19937(seed + self));
                pages.set(dmrProfile_ownUnit, SIM_DMR_SETTINGS, 0, firstUnit + self);
                if (haveTelephones) pages.set(profile_gateway, SIM_DMR_PROFILE, 0, TELEPHONES);
                if (isGateway) pages.set(dmrProfile_ownUnit, SIM_DMR_SETTINGS, 0, TELEPHONES);
                if (seed % 5 < 2) {  // both channels are timeslots of the repeater
                    pages.set(channel_receiveHz, SIM_DMR_DIRECT, 0, 445'100'000);
                    pages.set(channel_transmitHz, SIM_DMR_DIRECT, 0, 435'100'000);
                    pages.set(channel_timeslot2, SIM_DMR_DIRECT, 0, 1);
                }
                scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, channel, REPEATER});
                scene_SetMembers(pages, LIST_VOTING, {REGION_A, channel});
            };
            radios.push_back(simDmr_Radio(channel, work, watches));
        }
        sim_Fleet(radios, seed);
    });
}
