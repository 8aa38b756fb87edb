// Three users at a DMR tier III site who do whatever comes to their minds; and a radio to which a
// site, a terminal and a computer do the same.
#include <random>

#include "dmr/control/dmrProcedures.h"
#include "pers/core/callArbiter.h"
#include "rf/transmitter/txKeying.h"
#include "settings/dialling.h"
#include "settings/dmrSystems.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "sim/testing/dmrCallers.h"
#include "sim/testing/simNetwork.h"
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
            pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, seed % 3 != 0);
            if (seed % 4 == 0) pages.set(numbering_callSeconds, SIM_DMR, 0, 5);
        };
        simDmr_Calls(site, users, options, seed);
    });
}

namespace {

struct Mischief {
    const SimSite& site;
    TrunkedRadio& radio;
    SimInterface& computer;
    std::mt19937& chance;

    template <class Item, size_t Count>
    Item oneOf(const Item (&items)[Count]) {
        return items[chance() % Count];
    }
};

// Any control block, mostly for the radio or its group; never one that disables it.
std::string anyBlock(Mischief& m) {
    constexpr uint8_t opcodes[] = {0x19, 0x1C, 0x1C, 0x1C, 0x1E, 0x20, 0x22, 0x22, 0x28,
                                   0x2A, 0x2E, 0x2F, 0x30, 0x31, 0x32, 0x33, 0x34, 0x39};
    constexpr const char* targets[] = {"0007D1", "0007D1", "0007D1", "000065", "FFFFFF", "FFFED4"};
    constexpr const char* sources[] = {"0007D0", "0007D2", "0007D1", "000065", "FFFEC0",
                                       "FFFEC3", "FFFEC5", "FFFEC6", "FFFEC9", "FFFECA"};
    char head[9];
    snprintf(head, sizeof head, "%02X00%04X", 0x80u | m.oneOf(opcodes),
             static_cast<unsigned>(m.chance() & 0xFFFF));
    return std::string(head) + m.oneOf(targets) + m.oneOf(sources);
}

void disturb(Mischief& m) {
    constexpr const char* places[] = {"", "on 5/2 ", "on 37/1 "};
    constexpr const char* lines[] = {"ping 2001",  "call 2001",  "call 101",    "call 2001 data",
                                     "clear",      "errors 100", "errors 30",   "errors 0",
                                     "level -140", "level -70",  "text 2001 Hi"};
    constexpr const char* messages[] = {"86",
                                        "B202",
                                        "B203",
                                        "B200",
                                        "800007D20005",
                                        "810007D300F74869",
                                        "A20007D200010000"
                                        "4869",
                                        "870007D20000",
                                        "A5000065"
                                        "0028",
                                        "A60007D200"};
    switch (m.chance() % 6) {
        case 0:
        case 1: {
            const std::string line = std::string("send ") + m.oneOf(places) + anyBlock(m);
            for (size_t times = 1 + m.chance() % 3; times > 0; times--) m.site.type(line);
            return;
        }
        case 2:
            return m.site.type(m.oneOf(lines));
        case 3: {
            const std::string message = m.oneOf(messages);
            for (size_t times = m.chance() % 3 ? 1 : 22; times > 0; times--) m.radio.send(message);
            return;
        }
        case 4:
            return m.computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " +
                                      std::string(m.chance() % 900, 'x'));
    }
    buttons_Talk(m.chance() % 2);
}

void blockTransmitter(uint32_t ms) {
    std::vector<uint8_t> blocks;
    do {
        blocks.push_back(TX_INHIBIT_NONE);
    } while (rf_ClaimTxInhibit(&blocks.back()) != TX_INHIBIT_NONE);
    sim_RunFor(ms);
    for (uint8_t& block : blocks) rf_ReleaseTxInhibit(&block, false);
}

}  // namespace

TEST(DmrSiteChance, NothingFromOutsideStopsARadio) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        const SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            radio.listen(1500);
            SimInterface computer("10.0.0.2");
            std::mt19937 chance(seed);
            Mischief mischief{site, radio, computer, chance};
            for (int i = 0; i < 60; i++) {
                disturb(mischief);
                if (chance() % 30 == 0) blockTransmitter(chance() % 800);
                radio.listen(chance() % (chance() % 3 ? 800 : 60));
            }
            buttons_Talk(false);
            for (const char* line : {"errors 0", "level -70", "clear"}) site.type(line);
            for (int i = 0; i < 5; i++) {
                radio.send("86");
                radio.listen(3000);
            }
            EXPECT_TRUE(radio.awaitService(120'000)) << simDmr_Whereabouts();
            site.type("ping 2001");
            EXPECT_TRUE(radio.awaitSite(site, "reply from 10.1.0.1", 90'000));
            sim_NewErrors();
        };
        const FleetRadio radio = sim_TrunkedRadio(SIM_DMR, part);
        EXPECT_TRUE(fleet_Run(
                        {radio}, [] { return !testing::Test::HasFailure(); }, seed)
                        .passed)
            << "the radio has stopped, or can't be reached any more";
    });
}

TEST(DmrSiteChance, ATransmitterThatIsBlockedAsTheSiteIsLostStopsNothing) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(1000);
        site.type("level -140");
        radio.listen(6000);
        blockTransmitter(500);
        radio.listen(8000);
        site.type("level -70");
        EXPECT_TRUE(radio.awaitService(60'000));
        sim_NewErrors();
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

TEST(DmrSiteChance, AQuestionWhileAPacketWaitsForItsConfirmationStopsNothing) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(1500);
        SimInterface computer("10.0.0.2");
        computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(150, 'x'));
        ASSERT_TRUE(radio.awaitSite(site, "Data_Header 2001"));
        site.type("errors 100");
        ASSERT_TRUE(radio.awaitSite(site, "< Terminator"));
        radio.listen(150);
        site.type("errors 0");
        site.type("send on 5/2 9C 00 00 00 0007D1 FFFECA");
        radio.listen(80);
        site.type("errors 100");
        radio.listen(6000);
        site.type("errors 0");
        site.type("ping 2001");
        EXPECT_TRUE(radio.awaitSite(site, "reply from 10.1.0.1", 60'000));
        sim_NewErrors();
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}
