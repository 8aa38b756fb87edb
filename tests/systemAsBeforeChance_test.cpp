// As asBeforeChance_test.cpp, in a trunked system: whatever a user, a terminal and an application
// ask for has the same outcome as in a new radio.
#include <regex>

#include "sim/board/panel.h"
#include "sim/testing/asBefore.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t CALM_MS = 30'000, OUTCOME_MS = 4000, TALKS_MS = 3300;

struct User : AsBeforeUser {
    const SimSite& site;
    SimDataTerminal& terminal;
    bool isDmr;
    SimApplication application{};

    const char* unit() const { return isDmr ? "2002" : "41"; }
    // As his dispatcher types them.
    std::string own() const { return isDmr ? "2001" : "200"; }
    std::string group() const { return isDmr ? "101" : "6000"; }
    std::string unitAddress() const {
        return (isDmr ? "dmr-unit:" : "mpt-1343:") + std::string(unit());
    }
    std::string groupRow(int number) const {
        return "Group " + std::to_string((isDmr ? 101 : 6000) + number);
    }
    void dialByKeys(const std::string& number) {
        goHome();
        for (const char digit : number) simPanel_Press(std::string(1, digit));
        simPanel_Press("hash");
    }
    void writeText() { choose("Texts/New text", "2 right right right right"); }
    void endAll();
    void act();
    std::string outcomes();
};

constexpr struct Wish {
    const char* name;
    void (*begin)(User& he);
} wishes[] = {
    {"contact", [](User& he) { he.choose("Contacts/Base/Call"); }},
    {"group's contact", [](User& he) { he.choose("Contacts/Workshop/Call"); }},
    {"stored call", [](User& he) { he.choose("Calls/Stored calls", "right"); }},
    {"unit", [](User& he) { he.dialByKeys(he.unit()); }},
    {"group", [](User& he) { he.choose("Groups/" + he.groupRow(1)); }},
    {"status", [](User& he) { he.choose("Statuses", "right right right"); }},
    {"text", [](User& he) { he.writeText(); }},
    {"terminal's call", [](User& he) { he.terminal.dial(he.unit()); }},
    {"terminal's status", [](User& he) { he.terminal.dial("*05*" + std::string(he.unit())); }},
    {"application's call", [](User& he) { he.application.dial(he.unitAddress().c_str()); }},
    {"application's text",
     [](User& he) { he.application.sendText(he.unitAddress().c_str(), "Hi"); }},
    {"application's status",
     [](User& he) { he.application.sendStatus(he.unitAddress().c_str(), 1); }},
    {"speech", [](User&) {}},
    {"dispatcher's call", [](User& he) { he.site.type("call " + he.own()); }},
    {"dispatcher's call to all", [](User& he) { he.site.type("call " + he.group()); }},
    {"dispatcher's call for help",
     [](User& he) { he.site.type("call " + he.group() + " emergency"); }},
    {"dispatcher's text", [](User& he) { he.site.type("text " + he.own() + " Hello"); }},
    {"dispatcher's status", [](User& he) { he.site.type("status " + he.own() + " 3"); }},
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
    [](User& he) { he.site.type("call " + he.group()); },
    [](User& he) { he.site.type("call " + he.own()); },
    [](User& he) { he.site.type("clear"); },
    [](User& he) { he.site.type("level -140"); },
    [](User& he) { he.site.type("level -70"); },
};

void User::endAll() {
    panel_Do("talk off");
    site.type("clear");
    application.del("emergency/v0/intent");
    application.hangUp();
    goHome();
    choose("Groups/" + groupRow(0));
    sim_RunFor(CALM_MS);
    goHome();
}

void User::act() {
    if (upTo(1) != 0) return any(deeds)(*this);
    const Wish& wish = any(wishes);
    fleetUser_Note(1, wish.name + (" at " + simPanel_Text()));
    wish.begin(*this);
}

std::string User::outcomes() {
    panel_Do("key emergency up");
    for (const char* line : {"answer accept", "level -70", "clear"}) site.type(line);
    sim_RunFor(CALM_MS);
    endAll();
    writeText();  // the menus offer a last one from then on
    std::string all;
    for (const Wish& wish : wishes) {
        endAll();
        wish.begin(*this);
        sim_RunFor(OUTCOME_MS);
        all += std::string(wish.name) + ": " + simPanel_Text();
        panel_Do("talk on");
        sim_RunFor(TALKS_MS);
        all += " > " + simPanel_Text() + (sim_TransmitsWithin(500) ? " (talks)" : "");
        panel_Do("talk off");
        all += "\n";
    }
    endAll();
    static const std::regex time("[0-9][0-9]:[0-9][0-9]");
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
    " otapProfile registerSeconds startsTrunked startsIn fixedSystem textCoding supervision"
    " idleMinutes accessoryKind kind callsFirst mayEditGroups directory holdSeconds ";

void compare(SimSystem system) {
    sim_PlaySeeds(2, [system](uint32_t seed) {
        Personality pages = sim_TrunkedPages(system);
        SCOPED_TRACE(asBefore_ChangeSettings(pages, {tables, kept, 6}, seed));
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const FleetMemory<AsBefore> before;
        const auto live = [&] {
            SimDataTerminal terminal;
            terminal.listen(TRUNKED_READY_MS);
            User he{{}, site, terminal, system == SIM_DMR};
            asBefore_Live(*before.records, seed, he);
        };
        sim_Fleet({{[&] { eachStart_Run(live); }, [&](Personality& own) { own = pages; }}}, seed);
    });
}

}  // namespace

TEST(SystemAsBeforeChance, WhateverIsAskedOfADmrRadioEndsAsInANewOne) { compare(SIM_DMR); }
TEST(SystemAsBeforeChance, WhateverIsAskedOfAnMptRadioEndsAsInANewOne) { compare(SIM_MPT); }
