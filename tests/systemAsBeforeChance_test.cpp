// As asBeforeChance_test.cpp, in a trunked system: whatever a user, a terminal and an application
// ask for has the same outcome as in a new radio.
#include <random>
#include <regex>

#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/testing/anySettings.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t PLAYS_MS = 60'000, CALM_MS = 30'000, OUTCOME_MS = 4000, TALKS_MS = 1500;

struct User {
    const SimSite& site;
    TrunkedRadio& terminal;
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
        for (int i = 0; i < 20 && !simPanel_Text().ends_with("Groups  Menu"); i++)
            simPanel_Press("left");
    }
    void choose(std::initializer_list<std::string> rows, const char* keys = "") {
        goHome();
        simPanel_Press("right");
        for (const std::string& row : rows) {
            for (int i = 0; i < 16 && simPanel_Text().find("[" + row) == std::string::npos; i++)
                simPanel_Press("down");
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
    void play();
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

void User::play() {
    const uint64_t endMs = osClock_Milliseconds() + PLAYS_MS;
    while (osClock_Milliseconds() < endMs) {
        if (upTo(1) == 0) {
            wishes[upTo(std::size(wishes) - 1)].begin(*this);
        } else {
            deeds[upTo(std::size(deeds) - 1)](*this);
        }
        sim_RunFor(10 * upTo(upTo(2) == 0 ? 500 : 30));
    }
    panel_Do("key emergency up");
    for (const char* line : {"answer accept", "level -70", "clear"}) site.type(line);
    sim_RunFor(CALM_MS);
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
    " otapProfile registerSeconds startsTrunked startsIn fixedSystem idleMinutes accessoryKind kind callsFirst ";

void compare(SimSystem system) {
    sim_PlaySeeds(2, [system](uint32_t seed) {
        const auto change = [seed](Personality& pages) {
            if (seed % 3 == 0) return std::string();
            return sim_ChangeSettings(pages, {tables, kept, 6}, std::mt19937(seed));
        };
        Personality described = pages_Default();
        SCOPED_TRACE(change(described));
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        sim_TrunkedFleet(system, {[&](TrunkedRadio& radio) {
                             User he{site, radio, system == SIM_DMR, std::mt19937(seed)};
                             he.outcomes();  // from now on there is a last text
                             const std::string before = he.outcomes();
                             if (sim_Asked("DIARY", 0) != 0) puts(before.c_str());
                             he.play();
                             EXPECT_EQ(he.outcomes(), before);
                         }},
                         change);
    });
}

}  // namespace

TEST(SystemAsBeforeChance, WhateverIsAskedOfADmrRadioEndsAsInANewOne) { compare(SIM_DMR); }
TEST(SystemAsBeforeChance, WhateverIsAskedOfAnMptRadioEndsAsInANewOne) { compare(SIM_MPT); }
