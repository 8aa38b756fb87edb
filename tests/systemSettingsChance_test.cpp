// Two radios at a trunking site, with settings that nobody has thought of. Users, terminals and the
// dispatcher begin and break off whatever can be dialled or asked. Afterwards the radios hear, call
// and write as they did before.
#include <algorithm>
#include <iterator>
#include <random>
#include <regex>
#include <set>
#include <sstream>

#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/testing/anySettings.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr unsigned UNITS = 2;
constexpr uint32_t READY_MS = 10'000, PLAYS_MS = 50'000, CALM_MS = 135'000, TURN_MS = 13'000;

constexpr const char* tables[] = {
    "numbering",   "dmrAccess",      "dmrData",        "dataOptions", "dmrCalls",
    "permissions", "trunkedHome",    "ownUnit",        "callDtmf",    "mptFlags",
    "mptAir",      "trunkEmergency", "huntingOptions", "listOptions", "alertOptions",
};
// What the test itself needs, who a radio is, and what would end its work.
constexpr std::string_view kept =
    " system plan ownPrefix firstUnit lastUnit firstGroup lastGroup longUnits longGroups unit"
    " lowestUnit highestUnit lowestGroup highestGroup labelClass homeZone homePolicy homeMode"
    " homeNumber identityForm syncWord areaBits zoneBits siteBits keyState key address ipOn"
    " callSeconds otherCallSeconds talkSeconds serviceSeconds leftKey style controlTimeslot otapOn"
    " otapProfile registerSeconds otherTries emergencyTries ";

struct Network {
    SimSystem system;
    const char* site;
    std::string units[UNITS], party[UNITS], atSite[UNITS];  // dialled; to a terminal; there
    std::string group, groupParty;
};
const Network networks[] = {
    {SIM_DMR,
     "dmr",
     {"2001", "2002"},
     {"0007D100", "0007D200"},
     {"2001", "2002"},
     "*1*101",
     "00006520"},
    {SIM_MPT, "mpt", {"40", "41"}, {"0100C800", "0100C900"}, {"200", "201"}, "90", "01177000"},
};

uint32_t nowMs() { return static_cast<uint32_t>(osClock_Milliseconds()); }

struct User {
    const Network& network;
    const SimSite& site;
    TrunkedRadio& radio;
    unsigned unit, other;
    std::mt19937 chance;

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    void note(const std::string& what) {
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%7.2f unit %u: %s; %s\n", nowMs() / 1000., unit + 1, what.c_str(),
               simPanel_Text().c_str());
        fflush(stdout);
    }
    void does(const std::string& what) {
        note(what);
        panel_Do(what.c_str());
    }
    void dials(const std::string& number) {
        note("dials " + number);
        radio.dial(number);
    }
    void asks(const std::string& message) {
        note("asks " + message);
        radio.send(message);
    }
    void goesHome() {
        for (int i = 0; i < 8 && !simPanel_Text().ends_with("Groups  Menu"); i++)
            simPanel_Press("left");
    }
    void waitsUntil(uint32_t ms) {
        while (nowMs() < ms) radio.listen(std::min<uint32_t>(ms - nowMs(), 500));
    }
};

// --- What they can do

constexpr struct {
    const char* name;
    void (*act)(User& user);
} turns[] = {
    {"talks to the group", [](User& user) { user.does("talk on"); }},
    {"calls", [](User& user) { user.dials(user.network.units[user.other]); }},
    {"writes", [](User& user) { user.asks("81" + user.network.party[user.other] + "F74869"); }},
    {"reports", [](User& user) { user.asks("80" + user.network.party[user.other] + "05"); }},
    {"calls for help", [](User&) { simPanel_Hold("emergency", 1300); }},
};
constexpr uint32_t EXAMINE_MS = std::size(turns) * UNITS * TURN_MS;

std::string shown() {
    return std::regex_replace(simPanel_Text(), std::regex("[0-9][0-9]:[0-9][0-9]"), "time");
}

// Behind an alert the speaker is open for a moment.
std::string heardUntil(uint32_t ms) {
    constexpr int STEPS = 8;
    const std::string silence = "speaker closed\n";
    std::string heard = silence;
    for (int same = 0; same < STEPS && nowMs() < ms; sim_RunFor(40)) {
        const std::string audio = audioPage_Text();
        same = audio != silence && audio == heard ? same + 1 : 0;
        heard = audio;
    }
    return heard.find("open") == heard.npos ? "hears nothing" : "hears somebody";
}

std::string messages(User& user) {
    // Who talks on, for instance, is told again every 5 s, which may be just before the look.
    const std::set<std::string> unsteady = {"b2", "b5", "07", "05", "0b", "0c"};
    std::set<std::string> kinds;
    for (const std::string& message : user.radio.messages) {
        const std::string kind = message.substr(0, 2);
        if (!unsteady.contains(kind)) kinds.insert(kind);
    }
    user.radio.messages.clear();
    std::string all;
    for (const std::string& kind : kinds) all += kind + " ";
    return all;
}

std::string examine(User& user, uint32_t startMs) {
    EXPECT_LT(nowMs(), startMs);
    std::string noticed;
    for (const auto& turn : turns) {
        for (unsigned caller = 0; caller < UNITS; caller++) {
            user.waitsUntil(startMs);
            messages(user);
            const bool isCaller = caller == user.unit;
            const bool isHelp = turn.name == std::string("calls for help");
            if (isCaller) turn.act(user);
            user.waitsUntil(startMs + 3000);
            if (!isCaller && turn.name == std::string("calls")) user.asks("B202");
            user.waitsUntil(startMs + 4500);
            if (isCaller && !isHelp && turn.act != turns[0].act) user.does("talk on");
            user.waitsUntil(startMs + 5800);
            noticed +=
                std::to_string(caller + 1) + " " + turn.name + ": " + heardUntil(startMs + 6600);
            user.waitsUntil(startMs + 6700);
            // Whom nobody answers calls again every few seconds: only the moment decides whether
            // his call is queued or between two tries as he looks, and as he ends it.
            const bool isInNeed = shown().find("Hold key to end") != std::string::npos;
            noticed += (isInNeed ? "in need" : shown()) + "; ";
            user.does("talk off");
            if (isInNeed) simPanel_Hold("emergency", 1300);
            user.waitsUntil(startMs + 9000);
            user.asks("86");
            user.waitsUntil(startMs + 10'500);
            const std::string told = messages(user);
            noticed += (isInNeed ? "" : told) + "\n";
            user.goesHome();
            startMs += TURN_MS;
        }
    }
    user.waitsUntil(startMs);
    return noticed;
}

// --- What happens

// What is dialled, what a terminal asks, and what the dispatcher does: `?` stands for a unit, `!`
// for the group.
constexpr const char codes[] =
    "? ? ? ! ! *8*? *81*? *31*? *12*? *13*? *11*! *05*? *05*! *05# *0*? #0*? *0# #0# *2*12*? "
    "*2*12*! *41*? *411*? *413*? #41# #45# *48# #48# *480# *49# #49# *491# *492# *47# *61*1 "
    "*62*2 *# *# *1987# *1981# *1983# *46# *53# #53# *50*5 #50# 012345678 1234 1 **5 *9*? "
    "*91*?";
constexpr const char requests[] =
    "A4?08 A4?10 A4?0F A4!08 A5!08 A6? 86 B200 B200 B202 B202 B203 81?F74869 "
    "82?F74869486948694869 81!F74869 84?05 84?09 85?0100 85?00000100006500 87?00 87?08 "
    "A70000000000 B380000000 B340000000 B3C2000000 B3C0000000 80?05 80!05 800000000005 "
    "A2?0100004869 A348692121 900000 908000 B50005 B50000";
constexpr const char lines[] =
    "call ?,call ? emergency,call ? data,text ? Hi,status ? 5,clear,reregister,answer refuse,"
    "answer queue,answer ignore,answer accept,answer accept,stun ?,revive ?,revive ?,"
    "level -140,level -70,level -70";

std::string oneOf(User& user, const char* choices, char separator, const std::string& unit,
                  const std::string& group = "") {
    std::istringstream in(choices);
    std::vector<std::string> each;
    for (std::string choice; std::getline(in, choice, separator);) each.push_back(choice);
    std::string text = each[user.chance() % each.size()];
    if (const size_t place = text.find('?'); place != text.npos) text.replace(place, 1, unit);
    if (const size_t place = text.find('!'); place != text.npos) text.replace(place, 1, group);
    return text;
}

void happen(User& user) {
    const Network& network = user.network;
    const uint32_t kind = user.upTo(9);
    if (kind <= 4) {
        user.dials(oneOf(user, codes, ' ', network.units[user.other], network.group));
    } else if (kind <= 6) {
        user.asks(oneOf(user, requests, ' ', network.party[user.other], network.groupParty));
    } else if (kind == 7) {
        user.does(user.upTo(1) ? "talk on" : "talk off");
    } else if (kind == 8) {
        const std::string key = user.upTo(1) ? "left" : "right";
        user.note(key);
        simPanel_Press(key);
    } else {
        const std::string line = oneOf(user, lines, ',', network.atSite[user.upTo(1)]);
        user.note("site: " + line);
        user.site.type(line);
    }
}

void calmDown(User& user) {
    constexpr uint32_t REFUSED_MS = 65'000;  // so long a radio may shun a site that has refused it
    user.note("calm");
    for (const char* line : {"level -70", "answer accept", "clear"}) user.site.type(line);
    user.does("talk off");
    user.asks("B200");
    user.waitsUntil(nowMs() + REFUSED_MS);
    for (int i = 0; i < 5 && simPanel_Text().find("disabled") != std::string::npos; i++) {
        user.site.type("revive " + user.network.atSite[user.unit]);
        user.waitsUntil(nowMs() + 5000);
    }
    user.asks("B3C0000000");
    user.waitsUntil(nowMs() + 3000);
    user.asks("A70000000000");  // a diversion, which he may not be allowed to end by himself
    for (const char* code :
         {"*#", "*#", "#50#", "#45#", "#49#", "*48#", "*53#", "*61*1", "*62*1"}) {
        user.waitsUntil(nowMs() + 3000);
        user.dials(code);
    }
    user.waitsUntil(nowMs() + 3000);
    user.goesHome();
}

void playOn(const Network& network, uint32_t seed) {
    const SimSite site(network.site);
    const auto program = [&](Personality& pages) {
        return sim_ChangeSettings(pages, {tables, kept, 16}, std::mt19937(seed));
    };
    Personality described = pages_Default();
    const std::string settings = program(described);
    SCOPED_TRACE(settings);
    const auto part = [&](unsigned unit) {
        return [&, unit](TrunkedRadio& radio) {
            User user{network, site, radio, unit, 1 - unit, std::mt19937(2 * seed + unit)};
            EXPECT_TRUE(radio.awaitService());
            user.waitsUntil(READY_MS - 2000);
            user.goesHome();
            const std::string before = examine(user, READY_MS);
            const uint32_t calmsMs = READY_MS + EXAMINE_MS + PLAYS_MS;
            while (nowMs() < calmsMs) {
                happen(user);
                radio.listen(user.upTo(user.upTo(2) == 0 ? 5000 : 300));
            }
            calmDown(user);
            user.waitsUntil(calmsMs + CALM_MS);
            user.goesHome();
            EXPECT_EQ(examine(user, calmsMs + CALM_MS + 3000), before) << "unit " << unit + 1;
            EXPECT_FALSE(sim_TransmitsWithin(1000));
        };
    };
    sim_TrunkedFleet(network.system, {part(0), part(1)}, program, seed);
}

}  // namespace

TEST(SystemSettingsChance, AllWorkAsBefore) {
    sim_PlaySeeds(2, [](uint32_t seed) { playOn(networks[seed % 2], seed); });
}
