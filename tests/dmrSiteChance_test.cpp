// Three users at a DMR tier III site who do whatever comes to their minds.
#include <random>

#include "dmr/control/dmrProcedures.h"
#include "pers/core/callArbiter.h"
#include "sim/testing/dmrCallers.h"
#include "sim/testing/soak.h"

namespace {

constexpr double ACTS_S = 20;

void act(TrunkedRadio& radio, std::mt19937& chance) {
    constexpr const char* numbers[] = {"*1*101", "*1*102", "2001",     "2002",    "2003",
                                       "2000",   "2009",   "*9*1*101", "*11*103", "*9*2002"};
    constexpr const char* messages[] = {
        "B202", "B202", "86", "86", "86", "800007D20005", "810007D300F74869"};
    switch (chance() % 5) {
        case 0:
            return radio.dial(numbers[chance() % std::size(numbers)]);
        case 1:
        case 2:
            return radio.send(messages[chance() % std::size(messages)]);
    }
    buttons_Talk(chance() % 2);
}

void playUser(TrunkedRadio& radio, uint32_t seed) {
    std::mt19937 chance(seed);
    for (double second = 0; second < ACTS_S;
         second += chance() % (chance() % 3 ? 1500 : 100) / 1e3) {
        simDmr_At(second);
        act(radio, chance);
    }
    buttons_Talk(false);
    // What is still asked for may connect, and has to be ended too.
    for (double second = ACTS_S; second < ACTS_S + 12; second += 2) {
        simDmr_At(second);
        radio.send("86");
    }
    simDmr_At(ACTS_S + 25);
    EXPECT_EQ(dmrProc_ReservedSlots(), 0);
    EXPECT_EQ(pers_GetSlotHolderPriority(), 0u);
    EXPECT_EQ(sim_NewErrors(), "");
}

}  // namespace

TEST(DmrSiteChance, AllEndInServiceAndNoTimeslotStaysReserved) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        SimSite site("dmr");
        if (seed % 2 == 0) site.type("habit lateEntry on");
        if (seed % 3 == 0) site.type("habit version 4");
        std::vector<TrunkedPart> users;
        for (uint32_t unit = 0; unit < 3; unit++) {
            users.push_back([=](TrunkedRadio& radio) { playUser(radio, 3 * seed + unit); });
        }
        const auto options = [seed](Personality& pages) {
            pages.set(dmrCalls_interrupts, SIM_DMR, 0, seed >> 1 & 1);
            pages.set(dmrCalls_mayInterrupt, SIM_DMR, 0, 1);
            pages.set(trunkGroup_mayInterrupt, 1, 0, 1);
            pages.set(dmrCalls_interruptSeconds, SIM_DMR, 0, 3);
            pages.set(dmrCalls_talkPermit, SIM_DMR, 0, seed >> 2 & 1);
            pages.set(dmrCalls_probe, SIM_DMR, 0, seed >> 3 & 1);
            pages.set(dmrCalls_probeWait, SIM_DMR, 0, 3);
        };
        simDmr_Calls(site, users, options, seed);
    });
}
