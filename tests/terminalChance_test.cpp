// Two data terminals at a site ask for something while others' calls begin and end. Each request
// has an outcome, and afterwards data still get from one to the other.
#include <algorithm>
#include <random>

#include "platform/osClock.h"
#include "settings/trunkOptions.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

struct Network {
    SimSystem system;
    const char *site, *asker, *other, *absent, *group;  // as a terminal writes them
};
constexpr Network networks[] = {
    {SIM_DMR, "dmr", "0007d100", "0007d200", "0007d900", "00006520"},
    {SIM_MPT, "mpt", "0100c800", "0100c900", "0100ce00", "01177000"},
};

constexpr uint32_t BEGINS_MS = 8000, EPISODE_MS = 30'000, EPISODES = 4;

void waitUntil(TrunkedRadio& radio, uint64_t ms) {
    const uint64_t now = osClock_Milliseconds();
    if (now < ms) radio.listen(static_cast<uint32_t>(ms - now));
}

template <size_t Size>
std::string oneOf(const std::string (&all)[Size], std::mt19937& chance) {
    return all[chance() % Size];
}

bool isOutcome(const Network& at, const std::string& message) {
    const std::string beginnings[] = {"c0", "e0", "c1", "e1",
                                      "c4", "e4", "b4", "a6" + std::string(at.asker, 6)};
    return std::ranges::any_of(
        beginnings, [&](const std::string& beginning) { return message.starts_with(beginning); });
}

std::string dataOf(uint32_t episode) { return "4142434" + std::to_string(episode); }
uint64_t beginOf(uint32_t episode) { return BEGINS_MS + uint64_t{episode} * EPISODE_MS; }

void ask(const Network& at, TrunkedRadio& radio, std::mt19937 chance) {
    const std::string other = at.other, group = at.group;
    const std::string requests[] = {"80" + other + "05",
                                    "81" + other + "F74869",
                                    "A4" + other + "08",
                                    "A4" + other + "18",
                                    "A4" + group + "19",
                                    "A4" + group + "08",
                                    "A5" + other + "08",
                                    "A3414141",
                                    "A4" + std::string(at.absent) + "18"};
    for (uint32_t episode = 0; episode < EPISODES; episode++) {
        const uint64_t begin = beginOf(episode);
        waitUntil(radio, begin);
        radio.heard();
        const std::string first = oneOf(requests, chance), second = oneOf(requests, chance);
        const uint32_t gapMs = 50 * (chance() % 60);
        SCOPED_TRACE(first + ", " + std::to_string(gapMs) + " ms later " + second);
        radio.send(first);
        waitUntil(radio, begin + gapMs);
        radio.send(second);
        for (const uint32_t ms : {10'000, 12'000}) {
            waitUntil(radio, begin + ms);
            radio.send("86");
        }
        waitUntil(radio, begin + 14'000);
        const std::deque<std::string> told = std::exchange(radio.messages, {});
        const auto outcomes = std::ranges::count_if(
            told, [&](const std::string& message) { return isOutcome(at, message); });
        EXPECT_GE(outcomes, 2);

        radio.send("A4" + (episode % 2 ? group + "19" : other + "18"));
        EXPECT_NE(radio.await("c4"), "");
        waitUntil(radio, begin + 20'000);
        radio.send("A3" + dataOf(episode));
        EXPECT_EQ(radio.await("c1"), "c100");
        radio.send("86");
    }
    waitUntil(radio, beginOf(EPISODES));
}

void answer(const Network& at, TrunkedRadio& radio, std::mt19937 chance) {
    const std::string asker = at.asker;
    const std::string deeds[] = {
        "B003", "86", "B202", "A4" + asker + "08", "A4" + asker + "18", "80" + asker + "06"};
    for (uint32_t episode = 0; episode < EPISODES; episode++) {
        const uint64_t begin = beginOf(episode);
        waitUntil(radio, begin + 50 * (chance() % 80));
        radio.send(oneOf(deeds, chance));
        waitUntil(radio, begin + 11'000);  // who leaves a group's call isn't called to the next one
        radio.send("B200");
        radio.send("86");
        waitUntil(radio, begin + 14'000);
        radio.heard();
        waitUntil(radio, begin + 23'000);
        const std::string heard = radio.heard();
        EXPECT_NE(heard.find(dataOf(episode)), std::string::npos) << episode << ": " << heard;
    }
}

}  // namespace

TEST(TerminalChance, EachRequestHasAnOutcomeAndDataStillArrive) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        const Network& at = networks[seed % 2];
        const SimSite site(at.site);
        sim_TrunkedFleet(
            at.system,
            {[&](TrunkedRadio& radio) { ask(at, radio, std::mt19937(2 * seed)); },
             [&](TrunkedRadio& radio) { answer(at, radio, std::mt19937(2 * seed + 1)); }},
            [](Personality& pages) {
                pages.set(dataOptions_dataCalls, SIM_MPT, 0, 1);
                pages.set(permissions_leftGroupSeconds, SIM_MPT, 0, 0);
            },
            seed);
    });
}
