// Whatever a setting says, the pages are refused, or the radio starts, talks, takes a call and is
// used for a while.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <random>
#include <set>
#include <span>

#include "hal/board/gpio.h"
#include "personality/image.h"
#include "platform/osClock.h"
#include "settings/dialling.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/powerUp.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "sim/board/panel.h"
#include "sim/board/pins.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/crashReason.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/fleet.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"

namespace {

// One of each kind: plain, CTCSS, DCS, selective calls, MDC1200, own frames, and those that the
// radio votes over; DMR without a repeater.
constexpr uint16_t VOTED = 0, VOTING_LIST = 1;
constexpr uint16_t analogChannels[] = {1, 3, 4, 5, 11, 12, VOTED};
constexpr uint16_t dmrChannels[] = {6, 7};

struct Change {
    uint32_t field;
    uint32_t value;
    std::optional<size_t> record = {};  // else in all of them
};
using Changes = std::vector<Change>;

struct Scene {
    FleetPlace place;
    Changes changes;
    uint32_t seed;
};

void apply(const Change& change, Personality& pages) {
    const SchemaTable& table = *pages.schema->find(change.field);
    const FieldShape& shape = table.fields[change.field & 0xFF].shape;
    std::vector<PersonalityRecord>& records = pages.of(table);
    for (size_t i = table.firstRecord; i < records.size(); i++) {
        if (change.record.value_or(i) != i) continue;
        const size_t count = shape.countSize != 0 && change.value == 0 ? 0 : shape.count;
        records[i].fields[change.field & 0xFF].assign(count, change.value);
    }
}

std::string textOf(const Changes& changes, const Schema& schema) {
    std::string text;
    for (const Change& change : changes) {
        const SchemaTable& table = *schema.find(change.field);
        text += table.name + "_" + table.fields[change.field & 0xFF].name + " " +
                std::to_string(change.value);
        if (change.record) text += " in record " + std::to_string(*change.record);
        text += ", ";
    }
    return text;
}

bool areAccepted(const Personality& pages) {
    Complaints complaints;
    personality_Check(pages, complaints);
    for (uint8_t database = 0; database < 4 && complaints.empty(); database++)
        image_Pack(pages, database, complaints);
    return complaints.empty();
}

// --- Two radios, of which the first has the changed settings

void onEnd(RunEnd end) {  // whoever is switched off or updated may end
    if (end != RUN_END_FATAL_STOP && end != RUN_END_WATCHDOG) _exit(EXIT_SUCCESS);
    const bool stopped = end == RUN_END_FATAL_STOP;
    fprintf(stderr, "it has stopped: %s\n", stopped ? crashReason_Text().c_str() : "watchdog");
    _exit(EXIT_FAILURE);
}

// One whose settings switch it off does what it is told, and no thread of the test is left.
void endOnceOff(SimEvent* event) {
    if (pins_Driven(GPIO_RELEASE_HOLD)) _exit(EXIT_SUCCESS);
    simClock_At(event, simClock_Now() + osClock_MsToRaw(1000));
}

void startRadio() {
    static constinit SimEvent look{.run = endOnceOff};
    runEnd_Watch(onEnd);
    sim_StartRadio();
    simClock_At(&look, simClock_Now() + osClock_MsToRaw(1000));
}

FleetUser userOf(const FleetWorld& world, unsigned unit, const Scene& scene) {
    constexpr rlim_t PROCESSOR_SECONDS = 60;  // one that hangs would take more
    const rlimit limit{PROCESSOR_SECONDS, PROCESSOR_SECONDS};
    setrlimit(RLIMIT_CPU, &limit);
    startRadio();
    sim_RunFor(2000);
    return {.world = world,
            .unit = unit,
            .chance = std::mt19937(scene.seed + unit),
            .note = [](const std::string&) {},
            .meetsAt = scene.place};
}

void talk(FleetUser& user, uint32_t fromMs, uint32_t untilMs) {
    user.waitUntil(fromMs);
    panel_Do("talk on");
    user.waitUntil(untilMs);
    panel_Do("talk off");
}

constexpr uint32_t END_MS = 36'000;

void useChanged(FleetUser user, const Scene& scene) {
    talk(user, 4500, 9800);
    user.waitUntil(12'000);
    user.inspector.answer();
    user.waitUntil(18'000);
    user.inspector.hangUp();
    user.waitUntil(19'000);
    user.inspector.dial(fleetUser_AddressOf(2).c_str());
    talk(user, 22'000, 27'500);
    user.inspector.hangUp();
    user.playUntil(END_MS, scene.place);
}

void useOther(FleetUser user, const Scene& scene) {
    user.waitUntil(10'000);
    if (scene.place == ON_ANALOG) {
        user.terminal.emplace();
        user.terminal->type(simController_Frame("d012345"));
    } else {
        user.inspector.dial(fleetUser_AddressOf(1).c_str());
    }
    talk(user, 14'000, 16'000);
    user.inspector.hangUp();
    user.inspector.sendText(fleetUser_AddressOf(1).c_str(), "Hello");
    user.waitUntil(21'000);
    user.inspector.answer();
    user.waitUntil(END_MS);
}

// Tables that the default pages leave empty have a record each, but for those that keep the radio
// from its site.
void fillTables(Personality& pages) {
    for (const SchemaTable& table : pages.schema->tables) {
        if (table.name.empty() || table.name == "mptAllowed" || table.name == "dmrSite") continue;
        personality_Extend(table, pages.of(table), table.firstRecord + 1);
    }
}

void program(Personality& pages, unsigned unit, FleetPlace place, uint32_t seed) {
    fleetUser_Program(pages, unit);
    if (place <= AT_MPT_SITE)
        return sim_PutIntoSystem(pages, place == AT_MPT_SITE ? SIM_MPT : SIM_DMR);
    const std::span<const uint16_t> channels =
        place == ON_ANALOG ? std::span<const uint16_t>(analogChannels) : dmrChannels;
    const uint16_t channel = channels[seed / FLEET_PLACES % channels.size()];
    if (channel != VOTED) return pages.set(powerUp_channel, 0, 0, channel);
    pages.set(powerUp_mode, 0, 0, POWER_UP_MODE_SCAN_LIST);
    pages.set(powerUp_scanList, 0, 0, VOTING_LIST);
}

bool lasts(const FleetWorld& world, const Scene& scene) {
    const FleetRadio changed{[&] { useChanged(userOf(world, 1, scene), scene); },
                             [&](Personality& pages) {
                                 program(pages, 1, scene.place, scene.seed);
                                 fillTables(pages);
                                 for (const Change& change : scene.changes) apply(change, pages);
                             }};
    const FleetRadio other{[&] { useOther(userOf(world, 2, scene), scene); },
                           [&](Personality& pages) { program(pages, 2, scene.place, scene.seed); }};
    return fleet_Run(
               {changed, other}, [] { return true; }, scene.seed)
        .passed;
}

// --- Chance

std::set<uint32_t> endsOf(const SchemaField& field, const Personality& pages) {
    const uint32_t highest = UINT32_MAX >> (32 - field.shape.width);
    std::set<uint32_t> values = {0, 1, highest / 2, highest / 2 + 1, highest};
    if (!field.codes.empty()) values.insert(std::min(field.codes.back().value + 1, highest));
    for (const std::string& link : field.links) {
        const size_t records = pages.of(*pages.schema->find(link)).size();
        if (records > 0) values.insert(static_cast<uint32_t>(records - 1));
    }
    return values;
}

// Each field at each of its ends, in all records and in one.
Changes allChanges(const Personality& pages, std::mt19937& chance) {
    Changes changes;
    for (const SchemaTable& table : pages.schema->tables) {
        const size_t records = pages.of(table).size();
        if (table.isHeader || records <= table.firstRecord) continue;
        for (size_t place = 0; place < table.fields.size(); place++) {
            if (table.fields[place].name.empty()) continue;
            for (const uint32_t value : endsOf(table.fields[place], pages)) {
                const size_t one = table.firstRecord + chance() % (records - table.firstRecord);
                changes.push_back({table.id(place), value});
                if (records > table.firstRecord + 1)
                    changes.push_back({table.id(place), value, one});
            }
        }
    }
    return changes;
}

// Seeds that follow each other share them all out, the next round of seeds at other places; when
// each has been everywhere, they are dealt anew.
Scene sceneOf(uint32_t seed) {
    constexpr size_t SHARE = 40;
    Personality pages = pages_Default();
    fillTables(pages);
    std::mt19937 chance(1);
    Changes all = allChanges(pages, chance);
    const size_t shares = all.size() / SHARE / FLEET_PLACES * FLEET_PLACES;
    const size_t round = seed / shares;
    for (size_t deal = 0; deal <= round / FLEET_PLACES; deal++)
        std::shuffle(all.begin(), all.end(), chance);

    Scene scene{static_cast<FleetPlace>(seed % FLEET_PLACES), {}, seed};
    pages = pages_Default();
    program(pages, 1, scene.place, seed);
    fillTables(pages);
    for (size_t i = (seed + round) % shares; i < all.size(); i += shares) {
        Personality changed = pages;
        apply(all[i], changed);
        if (!areAccepted(changed)) continue;
        pages = std::move(changed);
        scene.changes.push_back(all[i]);
    }
    return scene;
}

// One radio by itself, which takes a tenth of the time.
bool startsAndTalks(const Scene& scene) {
    Personality pages = pages_Default();
    program(pages, 1, scene.place, scene.seed);
    fillTables(pages);
    for (const Change& change : scene.changes) apply(change, pages);
    stateFiles_Clear(STATE_NOR);
    stateFiles_Clear(STATE_RAM);
    sim_MakeRadio(pages);
    const SimEnd end = sim_Boot(~0u, [&] {
        startRadio();
        sim_RunFor(3000);
        for (const char* command : {"talk on", "talk off", "key right", "key down", "key right",
                                    "key left", "key emergency down", "key emergency up"}) {
            panel_Do(command);
            sim_RunFor(1500);
        }
    });
    return end == SIM_FINISHED;
}

using Lasts = std::function<bool(const Scene& scene)>;

// Those that it takes for the radio to stop.
Changes culpritsOf(const Lasts& lasts, Scene scene) {
    for (size_t part = scene.changes.size() / 2; part > 0; part /= 2) {
        for (size_t at = 0; at + part <= scene.changes.size();) {
            Scene fewer = scene;
            const auto first = fewer.changes.begin() + static_cast<ptrdiff_t>(at);
            fewer.changes.erase(first, first + static_cast<ptrdiff_t>(part));
            if (lasts(fewer)) {
                at += part;
            } else {
                scene = std::move(fewer);
            }
        }
    }
    return scene.changes;
}

void expectToLast(const Lasts& lasts, uint32_t seed) {
    const Scene scene = sceneOf(seed);
    if (lasts(scene)) return;
    ADD_FAILURE() << textOf(culpritsOf(lasts, scene), *pages_Default().schema);
}

}  // namespace

TEST(Settings, AtTheirEndsStopNoRadio) {
    const FleetWorld world;
    const Lasts lastsAmongOthers = [&](const Scene& scene) { return lasts(world, scene); };
    sim_PlaySeeds(4, [&](uint32_t seed) { expectToLast(lastsAmongOthers, seed); });
}

// SEED=0 SOAK=256 draws every field once.
TEST(Settings, AtTheirEndsLetARadioStart) {
    sim_PlaySeeds(4, [](uint32_t seed) { expectToLast(startsAndTalks, seed); });
}

// Our own tools refuse some of these.
TEST(Settings, ATrunkedRadioDoesWithoutWhatTheyLack) {
    const FleetWorld world;
    const Scene scenes[] = {
        {AT_MPT_SITE, {{trunkPair_kind, 0}}, 3},
        {AT_DMR_SITE, {{system_number, 128}}, 712},
        {AT_MPT_SITE, {{selection_category, 0}, {trunkBand_signalling, 255}}, 2},
        {AT_DMR_SITE, {{dmrSpeech_voiceHeaders, 255}}, 3},
    };
    for (const Scene& scene : scenes)
        EXPECT_TRUE(lasts(world, scene)) << textOf(scene.changes, *pages_Default().schema);
}
