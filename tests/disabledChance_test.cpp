// A trunked radio is stunned at any moment, whatever its user and its site have begun. From then on
// it takes part in no call and asks for nothing, whatever they go on to do.
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "cp/task/stunKill.h"
#include "sim/board/panel.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/hunting/huntChannel.h"

namespace {

struct Network {
    SimSystem system;
    const char* site;
    std::string unit;
    std::vector<const char*> numbers;
    std::vector<std::string> lines;  // of the site; # is the radio
};
const std::vector<std::string> siteLines = {
    "call #",        "call # emergency", "call # data",   "text # Hello",  "status # 5",
    "answer accept", "answer queue",     "answer ignore", "answer refuse", "clear"};
const Network networks[] = {
    {SIM_DMR, "dmr", "2001", {"2002", "*1*101", "*0*5*2002", "*31*2002"}, {"call 101"}},
    {SIM_MPT, "mpt", "200", {"41", "*1*90", "*0*5*41", "*31*41", "39"}, {"call 6000"}},
};

struct Day {
    const Network& network;
    const SimSite& site;
    TrunkedRadio& radio;
    std::mt19937& chance;

    void doAnything() {
        constexpr const char* keys[] = {"talk on", "talk off", "talk off", "key emergency down",
                                        "key emergency up"};
        const unsigned what = chance() % 10;
        if (what < 3) return static_cast<void>(panel_Do(keys[chance() % std::size(keys)]));
        if (what < 6) return radio.dial(network.numbers[chance() % network.numbers.size()]);
        if (what == 6) return site.type(network.lines[chance() % network.lines.size()]);
        std::string line = siteLines[chance() % siteLines.size()];
        if (const size_t at = line.find('#'); at != std::string::npos)
            line.replace(at, 1, network.unit);
        site.type(line);
    }

    bool stun() {
        for (int tries = 0; tries < 20; tries++) {
            if (tries == 4) panel_Do("talk off");  // who talks is deaf
            if (tries == 4) site.type("clear");
            site.type("stun " + network.unit);
            if (radio.awaitSite(site, network.unit + " is stunned", 3000)) return true;
        }
        return false;
    }
};

// What the radio has sent that is no answer, and not about its registration or a call's end.
std::string requestsIn(const std::string& printed) {
    std::istringstream lines(printed);
    std::string requests;
    for (std::string line; std::getline(lines, line);) {
        if (line.find(" < ") == std::string::npos) continue;
        bool isAllowed = false;
        for (const char* word : {"ACK", "regist", "cancel", "rejects", "UDT"})
            isAllowed |= line.find(word) != std::string::npos;
        if (!isAllowed) requests += line + '\n';
    }
    return requests;
}

}  // namespace

TEST(DisabledChance, AStunnedRadioTakesPartInNothing) {
    constexpr uint32_t OWN_CALL_ENDS_MS = 8000;
    sim_PlaySeeds(4, [](uint32_t seed) {
        const Network& network = networks[seed % std::size(networks)];
        SimSite site(network.site);
        const auto part = [&](TrunkedRadio& radio) {
            std::mt19937 chance(seed);
            Day day{network, site, radio, chance};
            radio.listen(1000);
            for (unsigned deeds = chance() % 6; deeds > 0; deeds--) {
                day.doAnything();
                radio.listen(chance() % 1500);
            }
            if (chance() % 2) {  // he asks in vain, which takes longest to end
                site.type("answer ignore");
                radio.dial(network.numbers[0]);
                radio.listen(chance() % 1000);
            }
            ASSERT_TRUE(day.stun()) << site.printed();
            site.type("call " + network.unit + (chance() % 2 ? " emergency" : ""));
            for (uint32_t ms = 0; ms < 20'000; ms += 500) {
                if (ms == OWN_CALL_ENDS_MS) site.skipPrinted();
                day.doAnything();
                radio.listen(500);
                ASSERT_TRUE(ms < 1000 || hunt_IsOnControlChannel()) << ms << site.printed();
            }
            EXPECT_EQ(requestsIn(site.printed()), "");
            EXPECT_TRUE(radioSvc_IsStunnedOrKilled());
            sim_NewErrors();
        };
        sim_TrunkedFleet(network.system, {part}, {}, seed);
    });
}
