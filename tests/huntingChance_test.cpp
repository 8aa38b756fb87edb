// A radio between two sites that fade, fail, move and come back at random, while its user calls,
// hangs up, or holds it on one of them.
#include <random>

#include "settings/hunting.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/hunting/huntMachine.h"

namespace {

struct Network {
    SimSystem system;
    const char* firstSite;
    const char* secondSite;
    std::string unit;
    std::string group;
};

void play(const Network& network, uint32_t seed) {
    const SimSite first(network.firstSite), second(network.secondSite, 2);
    const bool isMixed = std::string(network.firstSite) != network.secondSite;
    const std::string lines[] = {
        "level -70",     "level -85",     "level -105",    "level -125", "errors 0",
        "errors 20",     "errors 100",    "vote 5",        "vote 21",    "reregister",
        "answer accept", "answer refuse", "answer ignore", "clear",      "call " + network.unit};
    // Never both on one channel, where each would take the other's requests for late ones.
    struct Place {
        const SimSite& site;
        std::string moves[2];
    };
    const Place places[] = {{first, {"move 5", "move 40"}}, {second, {"move 21", "move 50"}}};
    const std::string dialled[] = {network.group, network.group, "*50*21", "#50#"};
    const auto part = [&](TrunkedRadio& radio) {
        std::mt19937 random(seed);
        const auto oneOf = [&](const auto& all) -> const auto& {
            return all[random() % std::size(all)];
        };
        for (int step = 0; step < 60; step++) {
            if (random() % 3 != 0) {
                const Place& place = oneOf(places);
                place.site.type(random() % 6 == 0 ? oneOf(place.moves) : oneOf(lines));
            } else if (random() % 3 != 0) {
                radio.dial(oneOf(dialled));
            } else {
                radio.send("86");
            }
            radio.listen(random() % (random() % 4 ? 700 : 6000));
        }
        for (const char* line : {"clear", "errors 0", "answer accept", "level -70"}) {
            first.type(line);
            second.type(line);
        }
        first.type("move 5");
        second.type("move 21");
        radio.send("86");
        radio.listen(3000);
        radio.dial("#50#");
        radio.trace.clear();
        ASSERT_TRUE(radio.awaitService(70'000)) << hunt_GetState() << radio.trace;
        sim_NewErrors();  // of a site that asks on about a registration which has begun anew
        if (isMixed) return;
        radio.listen(2000);  // the hunt that he has asked for may wait for the end of another
        ASSERT_TRUE(radio.awaitService(8000)) << hunt_GetState() << radio.trace;
        radio.heard();
        radio.dial(network.group);
        EXPECT_NE(radio.await("c4", 8000), "") << hunt_GetState() << radio.trace;
    };
    const auto options = [&](Personality& pages) {
        if (isMixed) huntScene_JoinProtocols(pages);
        pages.set(huntingOptions_dialCode50, network.system, 0, 1);
        pages.set(huntingOptions_betterSite, network.system, 0, seed % 3);
        pages.set(huntingOptions_background, network.system, 0, seed % 2);
        pages.set(hunting_backgroundEvery, network.system, 0, 3);
        pages.set(hunting_backgroundSlots, network.system, 0, 6);
    };
    sim_TrunkedFleet(network.system, {part}, options, seed);
}

}  // namespace

TEST(HuntingChance, AnMptRadioEndsInServiceAndCalls) {
    sim_PlaySeeds(1, [](uint32_t seed) { play({SIM_MPT, "mpt", "mpt", "200", "90"}, seed); });
}
TEST(HuntingChance, ADmrRadioEndsInServiceAndCalls) {
    sim_PlaySeeds(1, [](uint32_t seed) { play({SIM_DMR, "dmr", "dmr", "2001", "*1*101"}, seed); });
}
TEST(HuntingChance, ARadioOfBothProtocolsEndsInService) {
    sim_PlaySeeds(1, [](uint32_t seed) { play({SIM_MPT, "mpt", "dmr", "200", "90"}, seed); });
}
