// All that happens to one radio in a day in a fleet (fleetDay.h), by chance: what its user does,
// what is plugged into it, where it is driven, and what the air and its supply do to it.
#pragma once
#include <optional>
#include <random>

#include "sim/board/panel.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simSite.h"
#include "sim/testing/simUpdates.h"

constexpr unsigned FLEET_RADIOS = 5;

// The first three are also the places of their sites in FleetWorld.
enum FleetPlace : uint8_t { AT_DMR_SITE, AT_MPT_SITE, AT_REPEATER, ON_ANALOG };
constexpr unsigned FLEET_PLACES = ON_ANALOG + 1;

struct FleetWorld {
    FleetWorld();
    SimSite sites[3] = {SimSite("dmr"), SimSite("mpt"), SimSite("repeater")};
    SimSite neighbours[2] = {SimSite("dmr", 2), SimSite("mpt", 2)};  // seldom in reach
    std::vector<SimPayload> updates;
};

// Of a radio that runs. Like the radio he forgets everything when it starts again.
struct FleetUser {
    // Times are the air's. Each may end with the radio's process.
    void waitUntil(uint32_t ms);
    void playUntil(uint32_t ms, FleetPlace meetingPlace);
    void calmDownUntil(uint32_t ms);  // lets go of everything, and ends what he has begun
    void goTo(FleetPlace place);
    void beReachable();        // ends diversions at the site
    void chooseGroup();        // the first one, as all do
    std::string lookAtNews();  // the display at home, and the newest item of the call log

    const FleetWorld& world;
    unsigned unit;
    std::mt19937 chance;
    void (*note)(const std::string& what);

    FleetPlace meetsAt;
    uint32_t playsUntilMs;
    SimApplication inspector{40'000};  // stays
    std::optional<SimApplication> application;
    std::optional<SimDataTerminal> terminal;  // on a conventional channel: a controller
    std::optional<UpdateServer> server;
    std::optional<SimBearer> bearer, otherBearer;          // beside the sites
    std::vector<std::pair<uint32_t, std::string>> toUndo;  // when, and the panel's command
    uint32_t manifest;                                     // of an update that the radio has got
};

void fleetUser_Program(Personality& pages, unsigned unit);
// Any of what radios may do differently and still reach each other.
void fleetUser_Vary(Personality& pages, std::mt19937 chance);
uint32_t fleetUser_NowMs();
void fleetUser_Note(unsigned unit, const std::string& what);  // with DIARY=1, who does what
FleetPlace fleetUser_Place();
std::string fleetUser_AddressOf(unsigned unit);  // there, for an application

// A test's person talks for so long. Whoever hears somebody lets him finish first.
template <class Person>
void fleetUser_Talk(Person& he, uint32_t ms, uint32_t endMs) {
    while (he.hears() && fleetUser_NowMs() < endMs) he.waitUntil(fleetUser_NowMs() + 300);
    he.note("> talks");
    panel_Do("key talk down");
    he.waitUntil(fleetUser_NowMs() + ms);
    panel_Do("key talk up");
    he.note("> ends");
}
