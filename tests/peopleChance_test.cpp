// Three to five people at one trunked site. They call each other and their group, answer, write and
// press PTT, often at the same moment; the site fades, and radios are switched off and on again.
// Whoever is told that his text has arrived, or that he is in a call with somebody, is told the
// truth. When all have hung up nobody is left in a call, everybody hears the group and reaches the
// next one. If one of them calls for help amid all that, the others hear him as soon as they have
// left their own calls.
#include "platform/osClock.h"
#include "settings/systems.h"
#include "sim/air/audioPage.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/people.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr unsigned FEWEST = 3, MOST = 5, MOST_TEXTS = 100;
constexpr uint32_t BEGINS_MS = 10'000, HANG_UP_MS = 60'000, ARE_FREE_MS = 90'000, TURN_MS = 16'000;
constexpr uint32_t NOTICED_MS = 4000;
constexpr uint32_t HELP_MS = 14'000, HEARD_WITHIN_MS = 14'000, SPEECH_MS = 1500;
// Whoever couldn't hear the site as it ended his call stays on its channel, for so long at most.
constexpr uint32_t ALONE_MS = 30'000, CLEARS_MS = 1000;

struct Network {
    SimSystem system;
    const char* site;
    unsigned dialled, atSite, atTerminal;  // the first radio's number
    const char* group;                     // these three likewise
    const char* groupAtSite;
    const char* textToGroup;
    const char* nextGroup;  // on the display
};
constexpr Network networks[] = {
    {SIM_DMR, "dmr", 2001, 2001, 0x7D1, "*1*101", "101", "830000650040F7", "Group 102"},
    {SIM_MPT, "mpt", 40, 200, 0x100C8, "90", "6000", "8101177000F7", "Group 6001"},
};

constexpr char EMERGENCY[] = "emergency/v0/intent";
constexpr char GAVE_WAY[] = "0008";  // a request, to a call that came
constexpr unsigned NOBODY = MOST;
struct Told {          // what a terminal has said, for the others to compare
    unsigned with;     // whom of the people he calls, or is called by; not a group's call
    bool isMutual;     // the other one must know of it, too
    uint32_t sinceMs;  // he doesn't
    unsigned texts;    // written; by their numbers:
    unsigned to[MOST_TEXTS];
    bool isSaidToArrive[MOST_TEXTS];
    bool hasCome[MOST_TEXTS];
};
struct Table {
    Told told[MOST];
    uint32_t fadesUntilMs;
    uint32_t clearedMs;  // by the site: all calls
    uint32_t lostMs;     // since when nobody hears the site
    uint32_t areAloneUntilMs;
};

struct Person : AnyPerson {
    const Network& at;
    const SimSite& site;
    Table& table;
    uint32_t seed;
    SimDataTerminal terminal{};
    bool awaitsReport = false;  // on his latest text
    bool groupCalls = false;    // or is called by him
    uint32_t heardMs = 0;
    // As his terminal has been told; a call may have begun before it listened.
    enum { UNKNOWN, IDLE, IS_CALLED, IN_CALL } phase = UNKNOWN;
    uint32_t shownRightMs = 0;
    uint32_t isAloneUntilMs = 0;

    void send(const std::string& message) {
        note("> " + message);
        terminal.send(message);
    }
    std::string dialledOf(unsigned who) const { return std::to_string(at.dialled + who); }
    void dial(unsigned who) { dial(dialledOf(who)); }
    void dial(const std::string& number) {
        note("> dials " + number);
        terminal.dial(number);
    }
    void divertTo(const std::string& number) {
        dial(number.empty() ? "#41#" : "*41*" + number + "#");
    }
    // Down to the next group, and up again, also if somebody has called him meanwhile.
    void scrollBack() {
        for (int i = 0; i < 5 && simPanel_Text().starts_with(at.nextGroup); i++) {
            press("up");
            wait(1000);
        }
    }
    void tellSite(const std::string& line) {
        note("> site " + line);
        const uint32_t ms = fleetUser_NowMs();
        if (line == "clear") table.clearedMs = ms;
        const bool isBack = line == "level -70" && table.lostMs != 0;
        if (isBack && table.clearedMs + CLEARS_MS > table.lostMs)
            table.areAloneUntilMs = ms + ALONE_MS;
        if (isBack) table.lostMs = 0;
        if (line == "level -140" && table.lostMs == 0) table.lostMs = ms;
        site.type(line);
    }

    // --- Texts: "T", their writer's number and their own

    static std::string hexOf(unsigned writer, unsigned text) {
        std::string hex = "54";
        for (const unsigned digit : {writer, text / 10, text % 10})
            hex += "3" + std::to_string(digit);
        return hex;
    }
    std::string addressOf(unsigned who) const {
        char hex[9];
        snprintf(hex, sizeof hex, "%06x", at.atTerminal + who);
        return hex;
    }
    std::string groupAddress() const { return std::string(at.textToGroup).substr(2, 6); }
    void write(const std::string& header, unsigned to) {
        Told& own = table.told[self];
        if (awaitsReport || own.texts == MOST_TEXTS) return;
        awaitsReport = true;
        own.to[own.texts] = to;
        send(header + hexOf(self, own.texts++));
    }
    void receive(const std::string& message) {
        for (unsigned writer = 0; writer < people; writer++) {
            Told& his = table.told[writer];
            for (unsigned i = 0; i < his.texts; i++) {
                if (his.to[i] == self && message.find(hexOf(writer, i)) != std::string::npos)
                    his.hasCome[i] = true;
            }
        }
    }
    unsigned personAt(const std::string& address) const {
        unsigned who = 0;
        while (who < people && addressOf(who) != address) who++;
        return who < people ? who : NOBODY;
    }
    // What came before his terminal listened, it never tells.
    void missTexts() {
        for (Told& writer : table.told) {
            for (unsigned i = 0; i < writer.texts; i++)
                writer.hasCome[i] |= writer.to[i] == self && writer.isSaidToArrive[i];
        }
    }
    void onMessage(const std::string& message) {
        const std::string type = message.substr(0, 2);
        if (type == "b2" || type == "b5") return;
        note("  " + message);
        const unsigned party = personAt(message.substr(2, 6));
        Told& own = table.told[self];
        const bool rings = type == "a4" || type == "a5", isUp = type == "c4" || type == "c5";
        if (rings) groupCalls = message.ends_with("20");
        if (type == "c4") groupCalls = message.substr(2, 6) == groupAddress();
        // Before its terminal listened, the radio was led into its group's call, or was rung.
        const bool isUnsure = type == "c5" && phase == UNKNOWN;
        groupCalls |= isUnsure;
        if (rings || isUp || type == "d4") {
            const bool isGroups = type != "d4" && groupCalls && !isUnsure;
            own.with = isGroups ? NOBODY : party;
            own.isMutual = type != "d4" && !isUnsure;
            own.sinceMs = fleetUser_NowMs();
        }
        if (rings) phase = IS_CALLED;
        if (isUp) phase = IN_CALL;
        // His own request may end because he is called; a group's call has begun by then.
        const bool isCalled = phase == IS_CALLED || (phase == IN_CALL && groupCalls);
        const bool isOnlyAsked =
            type == "e4" && isCalled && (party != own.with || message.ends_with(GAVE_WAY));
        if (type == "86" || type == "a6" || (type == "e4" && !isOnlyAsked) || type == "e5") {
            own.with = NOBODY;
            phase = IDLE;
        }
        if (type >= "81" && type <= "83") receive(message);
        if (!awaitsReport) return;
        const unsigned last = own.texts - 1;
        if (type == "c0" && party == own.to[last] && party != NOBODY)
            own.isSaidToArrive[last] = true;
        if (type == "c0" || type == "e0" || type == "a6" || type == "b4") awaitsReport = false;
    }

    // --- Time

    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            terminal.listen(20);
            if (audioPage_Text().starts_with("speaker open")) heardMs += 20;
            for (const std::string& message : std::exchange(terminal.messages, {}))
                onMessage(message);
            checkCall();
            checkDisplay();
        }
    }
    void checkDisplay() {
        const uint32_t ms = fleetUser_NowMs();
        const std::string shown = simPanel_Text();
        const auto has = [&](const char* word) { return shown.find(word) != std::string::npos; };
        const bool isRight =
            phase == IN_CALL ? has("End") || has("Emergency") : !has("End") && !has("Answer");
        if (isRight || phase == IS_CALLED || phase == UNKNOWN || has("Back") || shownRightMs == 0) {
            shownRightMs = ms;
        } else if (ms > shownRightMs + NOTICED_MS) {
            ADD_FAILURE() << ms << ": " << self + 1 << (phase == IN_CALL ? " is" : " isn't")
                          << " in a call, and reads " << shown;
            shownRightMs = UINT32_MAX - NOTICED_MS;
        }
    }
    void checkCall() {
        Told& own = table.told[self];
        if (own.with == NOBODY || !own.isMutual) return;
        const uint32_t ms = fleetUser_NowMs();
        if (table.told[own.with].with == self || ms < table.fadesUntilMs) {
            own.sinceMs = ms;
        } else if (ms > own.sinceMs + NOTICED_MS) {
            ADD_FAILURE() << ms << ": " << self + 1
                          << (phase == IN_CALL ? " is alone in his call with " : " rings for ")
                          << std::exchange(own.with, NOBODY) + 1 << " who doesn't know";
        }
    }
    void wait(uint32_t ms) { waitUntil(fleetUser_NowMs() + ms); }
    // His own calls keep him from hearing his group's. On DMR one for help interrupts what only
    // rings.
    void hangUp() {
        const bool waits = callMgr_HasCall() && !callPhase_IsConnected(tcfg_GetCallPhase());
        const bool isInCall = phase == IN_CALL && !groupCalls;
        if (isInCall || (waits && at.system == SIM_MPT)) send("86");
    }

    void playUntil(uint32_t ms);
    void hearWhoNeedsHelp();
    void examine();
};

constexpr PeopleDeed<Person> deeds[] = {
    {8, [](Person& he) { he.dial(he.another()); }},
    {2, [](Person& he) { he.dial(he.at.group); }},
    {9, [](Person& he) { he.send("B202"); }},
    {5, [](Person& he) { he.press(he.any(4) ? "right" : "left"); }},
    {3, [](Person& he) { he.send("86"); }},
    {6,
     [](Person& he) {
         he.panel("key talk down");
         he.wait(he.any(2) ? he.any(400) : he.any(4000));
         he.panel("key talk up");
     }},
    {2,
     [](Person& he) {
         he.press("down");
         he.wait(500 + he.any(3000));
         he.scrollBack();
     }},
    {4,
     [](Person& he) {
         const unsigned to = he.another();
         he.write("81" + he.addressOf(to) + "00F7", to);
     }},
    {1, [](Person& he) { he.write(he.at.textToGroup, MOST); }},
    {2, [](Person& he) { he.divertTo(he.any(4) ? he.dialledOf(he.another()) : "012345678"); }},
    {1, [](Person& he) { he.divertTo(""); }},
    {1, [](Person& he) { he.dial("012345678"); }},
    {1,
     [](Person& he) {
         he.send("80" + he.addressOf(he.another()) + "00" + (he.any(2) ? "05" : "00"));
     }},
    {1, [](Person& he) { he.tellSite("call " + std::to_string(he.at.atSite + he.self)); }},
    {1, [](Person& he) { he.tellSite("text " + std::to_string(he.at.atSite + he.self) + " Hi"); }},
    {1, [](Person& he) { he.tellSite(std::string("call ") + he.at.groupAtSite); }},
    {1, [](Person& he) { he.tellSite(he.any(3) ? "clear" : "reregister"); }},
    {1,
     [](Person& he) {
         const uint32_t ms = he.any(2) ? he.any(1000) : he.any(8000);
         he.tellSite("level -140");
         const uint32_t clearedMs = fleetUser_NowMs() + ms + 20'000;  // the site ends silent calls
         he.table.fadesUntilMs = std::max(he.table.fadesUntilMs, clearedMs);
         he.wait(ms);
         he.tellSite("level -70");
     }},
    {1,
     [](Person& he) {
         const uint32_t ms = he.any(2) ? he.any(1000) : he.any(5000);
         const uint32_t awayMs = fleetUser_NowMs(), clearedMs = awayMs + ms + 20'000;
         he.panel("away on");
         he.table.fadesUntilMs = std::max(he.table.fadesUntilMs, clearedMs);
         he.wait(ms);
         he.panel("away off");
         if (he.table.clearedMs >= awayMs) he.isAloneUntilMs = fleetUser_NowMs() + ALONE_MS;
     }},
    {1,
     [](Person& he) {
         const uint32_t percent = he.any(2) * he.any(20);
         he.tellSite("errors " + std::to_string(percent));
         he.table.fadesUntilMs = percent ? UINT32_MAX : fleetUser_NowMs() + 20'000;
     }},
    {1,
     [](Person& he) {
         he.panel(("ignition off " + std::to_string(500 + he.any(8000))).c_str());
         he.wait(10'000);
     }},
};

void Person::playUntil(uint32_t ms) {
    people_Play(*this, deeds, people_Weights(deeds, seed), ms, 5000, 150);
}

void Person::hearWhoNeedsHelp() {
    const uint32_t helpMs = HELP_MS + std::mt19937(seed)() % 20'000;
    const bool needsHelp = self == 0;
    playUntil(helpMs);
    SimApplication app;
    if (needsHelp) note("> calls for help " + app.put(EMERGENCY));
    wait(1000);
    panel("talk off");
    if (!needsHelp) hangUp();
    scrollBack();
    wait(2000);
    if (!needsHelp) hangUp();
    tellSite("level -70");
    heardMs = 0;
    wait(HEARD_WITHIN_MS);
    const uint32_t ms = fleetUser_NowMs();
    const bool mayMissHim =
        needsHelp || ms > HANG_UP_MS || ms < std::max(isAloneUntilMs, table.areAloneUntilMs);
    EXPECT_TRUE(mayMissHim || heardMs >= SPEECH_MS)
        << "he hears the one in need for " << heardMs << " ms, and reads " << simPanel_Text();
    waitUntil(HANG_UP_MS);
    if (needsHelp) app.del(EMERGENCY);
}

void Person::examine() {
    panel("talk off");
    send("86");
    if (self == 0) tellSite("level -70");
    if (self == 0) tellSite("errors 0");
    if (self == 0) tellSite("clear");
    wait(10'000);
    scrollBack();
    wait(self * 1000);  // asked together, four times in a row, one is given up
    divertTo("");
    waitUntil(ARE_FREE_MS);
    if (simPanel_Text().ends_with("Cancel  Save")) press("left");  // a setting that he has opened
    const std::string shown = simPanel_Text();
    for (const char* busy : {"End", "Cancel", "Reject", "Answer", "No service", "Queued"})
        EXPECT_EQ(shown.find(busy), std::string::npos) << "he still reads " << shown;
    const Told& own = table.told[self];
    for (unsigned i = 0; i < own.texts; i++) {
        EXPECT_TRUE(own.hasCome[i] || !own.isSaidToArrive[i])
            << "his text " << i << " to " << own.to[i] + 1 << " hasn't come";
    }
    for (unsigned turn = 0; turn < people; turn++) {
        const uint32_t ms = ARE_FREE_MS + turn * TURN_MS;
        const bool calls = turn == self, isCalled = (turn + 1) % people == self;
        const auto then = [&](uint32_t when, bool concerns, const auto& act) {
            waitUntil(ms + when);
            if (concerns) act();
        };
        const auto mustHear = [&] {
            EXPECT_TRUE(audioPage_Text().starts_with("speaker open"))
                << "he doesn't hear " << (calls ? (turn + 1) % people : turn) + 1 << ": "
                << audioPage_Text() << simPanel_Text();
        };
        const bool holdsPtt = turn % 2 == 0;  // and the one who is called answers with his
        then(0, calls, [&] { dial(at.group); });
        then(1500, calls, [&] { panel("talk on"); });
        then(2800, !calls, mustHear);
        then(3200, calls, [&] { panel("talk off"); });
        then(4000, calls, [&] { send("86"); });
        then(6500, calls, [&] { dial((self + 1) % people); });
        then(8500, calls && holdsPtt, [&] { panel("talk on"); });
        then(9000, isCalled, [&] { holdsPtt ? panel("talk on") : send("B202"); });
        then(10'000, calls && holdsPtt, mustHear);
        then(10'200, isCalled, [&] { panel("talk off"); });
        then(10'500, calls, [&] { panel("talk on"); });
        then(11'800, isCalled, mustHear);
        then(12'200, calls, [&] { panel("talk off"); });
        then(13'000, calls, [&] { send("86"); });
    }
    waitUntil(ARE_FREE_MS + people * TURN_MS);
}

void playOn(const Network& network, uint32_t seed, bool withHelp) {
    const FleetMemory<Table> memory;
    Table& table = *memory.records;
    const unsigned people = FEWEST + seed / 2 % (MOST - FEWEST + 1);
    const SimSite site(network.site);
    std::vector<FleetRadio> radios;
    for (unsigned self = 0; self < people; self++) {
        const auto work = [&, self] {
            std::seed_seq seeds{seed, self, fleetUser_NowMs()};
            Person he{{self, people, std::mt19937(seeds)}, network, site, table, seed};
            table.told[self].with = NOBODY;
            he.note("starts");
            he.missTexts();
            he.waitUntil(BEGINS_MS);
            if (withHelp) he.hearWhoNeedsHelp();
            he.playUntil(HANG_UP_MS);
            he.examine();
            EXPECT_EQ(sim_NewErrors(), "");
        };
        radios.push_back({[work] { eachStart_Run(work); },
                          [&](Personality& pages) {
                              sim_PutIntoSystem(pages, network.system);
                              pages.set(numbering_interruptsForEmergency, network.system, 0,
                                        withHelp && network.system == SIM_DMR);
                              if (seed % 3 == 0)
                                  pages.set(numbering_callSeconds, network.system, 0, 12);
                          }});
    }
    sim_Fleet(radios, seed);
}

}  // namespace

TEST(PeopleChance, NobodyIsStuckDeafOrToldWrongly) {
    sim_PlaySeeds(2, [](uint32_t seed) { playOn(networks[seed % 2], seed, false); });
}

TEST(PeopleChance, WhoeverNeedsHelpIsHeard) {
    sim_PlaySeeds(2, [](uint32_t seed) { playOn(networks[seed % 2], seed, true); });
}
