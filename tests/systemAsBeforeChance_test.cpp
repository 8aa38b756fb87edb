// As asBeforeChance_test.cpp, in a trunked system: whatever a user, a terminal and an application
// ask for has the same outcome as in a new radio.
#include <random>
#include <regex>

#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/testing/anySettings.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t PLAYS_MS = 180'000, CALM_MS = 30'000, OUTCOME_MS = 4000, TALKS_MS = 1500;

struct User {
    const SimSite& site;
    SimDataTerminal& terminal;
    bool isDmr;
    std::mt19937 chance;
    SimApplication application{};

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    const char* unit() const { return isDmr ? "2002" : "41"; }
    std::string unitAddress() const {
        return (isDmr ? "dmr-unit:" : "mpt-1343:") + std::string(unit());
    }
    std::string groupRow(int number) const {
        return "Group " + std::to_string((isDmr ? 101 : 6000) + number);
    }
    void goHome() {
        for (int i = 0; i < 8 && !simPanel_Text().ends_with("Groups  Menu"); i++)
            simPanel_Press("left");
    }
    // Rows of menus, one in the other, as far as they are offered; more keys behind them.
    void choose(std::initializer_list<std::string> rows, const char* keys = "") {
        goHome();
        simPanel_Press("right");
        for (const std::string& row : rows) {
            for (int i = 0; simPanel_Text().find("[" + row) == std::string::npos; i++) {
                if (i == 12 || simPanel_Text().find('[') == std::string::npos) return;
                simPanel_Press("down");
            }
            simPanel_Press("right");
        }
        simPanel_Press(keys);
    }
    void dialByKeys(const std::string& number) {
        goHome();
        for (const char digit : number)
            simPanel_Press(digit == '*' ? "star" : std::string(1, digit));
        simPanel_Press("hash");
    }
    void endAll();
    void writeText();  // the menus offer a last one from then on
    void playUntil(uint32_t endMs);
    std::string outcomes();
};

constexpr struct Wish {
    const char* name;
    void (*begin)(User& he);
} wishes[] = {
    {"contact",
     [](User& he) {
         he.choose({"Contacts", "Base", "Call"});
     }},
    {"group's contact",
     [](User& he) {
         he.choose({"Contacts", "Workshop", "Call"});
     }},
    {"stored call",
     [](User& he) {
         he.choose({"Calls", "Stored calls"}, "right");
     }},
    {"unit", [](User& he) { he.dialByKeys(he.unit()); }},
    {"group",
     [](User& he) {
         he.choose({"Groups", he.groupRow(1)});
     }},
    {"status", [](User& he) { he.choose({"Statuses"}, "right right right"); }},
    {"text",
     [](User& he) {
         he.choose({"Texts", "New text"}, "2 right right right right");
     }},
    {"terminal's call", [](User& he) { he.terminal.dial(he.unit()); }},
    {"terminal's status", [](User& he) { he.terminal.dial("*05*" + std::string(he.unit())); }},
    {"application's call", [](User& he) { he.application.dial(he.unitAddress().c_str()); }},
    {"application's text",
     [](User& he) { he.application.sendText(he.unitAddress().c_str(), "Hi"); }},
    {"application's status",
     [](User& he) { he.application.sendStatus(he.unitAddress().c_str(), 1); }},
    {"speech", [](User&) {}},
};

constexpr void (*deeds[])(User& he) = {
    [](User& he) { he.application.hangUp(); },
    [](User& he) { he.terminal.send("86"); },
    [](User&) { simPanel_Press("left"); },
    [](User&) { simPanel_Press("left"); },
    [](User&) { simPanel_Press("right"); },
    [](User&) { simPanel_Press("right"); },
    [](User&) { panel_Do("talk on"); },
    [](User&) { panel_Do("talk off"); },
    [](User&) { panel_Do("talk off"); },
    [](User&) { panel_Do("key emergency down"); },
    [](User&) { panel_Do("key emergency up"); },
    [](User& he) { he.application.del("emergency/v0/intent"); },
    [](User& he) {
        if (he.upTo(1) == 0) eachStart_GoOff(he.upTo(1) != 0 ? "ignition off 800" : "cut");
    },
    [](User& he) { he.site.type("answer refuse"); },
    [](User& he) { he.site.type("answer queue"); },
    [](User& he) { he.site.type("answer accept"); },
    [](User& he) { he.site.type("call " + std::string(he.isDmr ? "101" : "6000")); },
    [](User& he) { he.site.type("call " + std::string(he.isDmr ? "2001" : "200")); },
    [](User& he) { he.site.type("clear"); },
    [](User& he) { he.site.type("level -140"); },
    [](User& he) { he.site.type("level -70"); },
};

void User::endAll() {
    panel_Do("talk off");
    application.del("emergency/v0/intent");
    application.hangUp();
    goHome();
    choose({"Groups", groupRow(0)});
    sim_RunFor(CALM_MS);
    goHome();
}

void User::playUntil(uint32_t endMs) {
    while (fleetUser_NowMs() < endMs) {
        if (upTo(1) == 0) {
            const Wish& wish = wishes[upTo(std::size(wishes) - 1)];
            fleetUser_Note(1, wish.name + (" at " + simPanel_Text()));
            wish.begin(*this);
        } else {
            deeds[upTo(std::size(deeds) - 1)](*this);
        }
        sim_RunFor(10 * upTo(upTo(2) == 0 ? 500 : 30));
    }
    panel_Do("key emergency up");
    for (const char* line : {"answer accept", "level -70", "clear"}) site.type(line);
    sim_RunFor(CALM_MS);
}

void User::writeText() {
    endAll();
    choose({"Texts", "New text"}, "2 right right right right");
}

std::string User::outcomes() {
    static const std::regex time("[0-9][0-9]:[0-9][0-9]");
    std::string all;
    for (const Wish& wish : wishes) {
        endAll();
        wish.begin(*this);
        sim_RunFor(OUTCOME_MS);
        all += std::string(wish.name) + ": " + simPanel_Text();
        panel_Do("talk on");
        sim_RunFor(TALKS_MS);
        all += " > " + simPanel_Text();
        panel_Do("talk off");
        all += "\n";
    }
    endAll();
    return std::regex_replace(all, time, "time");
}

struct Kept {  // over the radio's starts
    unsigned starts;
    char before[10'000];
    uint32_t playsUntilMs;
};

constexpr const char* tables[] = {"numbering",      "dmrAccess",   "dmrData",      "dataOptions",
                                  "dmrCalls",       "permissions", "trunkedHome",  "ownUnit",
                                  "callDtmf",       "mptFlags",    "hunting",      "trunkEmergency",
                                  "huntingOptions", "listOptions", "alertOptions", "airOptions",
                                  "directoryUse",   "selection",   "radio",        "options",
                                  "transmitKey",    "display",     "callSettings", "alertTone"};
// Who a radio is, where its site is, and what would end its work.
constexpr std::string_view kept =
    " system plan ownPrefix firstUnit lastUnit firstGroup lastGroup longUnits longGroups unit"
    " lowestUnit highestUnit lowestGroup highestGroup labelClass homeZone homePolicy homeMode"
    " homeNumber keyState key address ipOn leftKey style controlTimeslot otapOn lowest highest"
    " otapProfile registerSeconds startsTrunked startsIn fixedSystem textCoding supervision "
    "idleMinutes accessoryKind "
    "kind callsFirst mayEditGroups directory holdSeconds ";

void compare(SimSystem system) {
    sim_PlaySeeds(2, [system](uint32_t seed) {
        const auto change = [seed](Personality& pages) {
            if (seed % 3 == 0) return std::string();
            return sim_ChangeSettings(pages, {tables, kept, 6}, std::mt19937(seed));
        };
        Personality described = pages_Default();
        SCOPED_TRACE(change(described));
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const FleetMemory<Kept> memory;
        Kept& told = *memory.records;
        const auto live = [&] {
            SimDataTerminal terminal;
            terminal.listen(TRUNKED_READY_MS);
            sim_NewErrors();
            std::seed_seq seeds{seed, told.starts++};
            User he{site, terminal, system == SIM_DMR, std::mt19937(seeds)};
            fleetUser_Note(1, "starts");
            if (told.before[0] == 0) {
                he.writeText();
                he.outcomes().copy(told.before, sizeof told.before - 1);
                fleetUser_Note(1, told.before);
                told.playsUntilMs = fleetUser_NowMs() + PLAYS_MS;
            }
            he.playUntil(told.playsUntilMs);
            he.writeText();
            EXPECT_EQ(he.outcomes(), told.before);
            EXPECT_EQ(sim_NewErrors(), "");
        };
        sim_Fleet({{[&] { eachStart_Run(live); },
                    [&](Personality& pages) {
                        sim_PutIntoSystem(pages, system);
                        change(pages);
                    }}},
                  seed);
    });
}

}  // namespace

TEST(SystemAsBeforeChance, WhateverIsAskedOfADmrRadioEndsAsInANewOne) { compare(SIM_DMR); }
TEST(SystemAsBeforeChance, WhateverIsAskedOfAnMptRadioEndsAsInANewOne) { compare(SIM_MPT); }
