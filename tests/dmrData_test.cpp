// Packets on conventional DMR channels, as the CP task sends and delivers them.
#include <numeric>
#include <random>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "dmr/conventional/dmrMessages.h"
#include "dmr/data/dmrPkt.h"
#include "dmr/mac/dmrBurstTx.h"
#include "pers/calls/persDmr.h"
#include "pers/channel/channelJobs.h"
#include "settings/dmrChannels.h"
#include "sim/dsp/burstModem.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"

namespace {

using Octets = std::vector<uint8_t>;

Octets payloadOf(size_t size) {
    Octets payload(size);
    std::iota(payload.begin(), payload.end(), size);
    return payload;
}

// Gives the reasons why it failed. What happens meanwhile has a turn every 100 ms.
uint32_t send(
    size_t size, uint32_t destination, bool group = false, void (*meanwhile)() = [] {}) {
    constexpr uint8_t KEY = 0xEE;
    static std::optional<uint32_t> outcome;
    outcome.reset();
    sim_OverhearPers([](const TaskMessageBody& body) {
        if (sim_As<TxEnded>(body)) outcome = 0;
        if (const auto* aborted = sim_As<TxAborted>(body)) outcome = aborted->reasons;
        if (const auto* refused = sim_As<TxRefused>(body)) outcome = refused->reasons;
    });
    const Octets payload = payloadOf(size);
    TxDataRequest request{.block = {.dataKind = DATA_DATAGRAM_B,
                                    .bytes = payload.data(),
                                    .size = static_cast<uint16_t>(size),
                                    .destination = destination,
                                    .group = group}};
    request.key = KEY;
    osMsg_Send(TASK_ID_CP, request);
    for (int i = 0; i < 600 && !outcome; i++) {
        sim_RunFor(100);
        meanwhile();
    }
    sim_RunFor(500);
    return outcome.value_or(~0u);
}

void expectDatagrams(uint32_t untilMs, std::vector<size_t> sizes, uint32_t lastSender = 2001) {
    static uint32_t last;
    last = lastSender;
    static std::vector<Octets> received;
    dmrConv_SetDatagramReceiver([](const DmrIpDatagram& datagram) {
        EXPECT_TRUE(datagram.source >= 2001 && datagram.source <= last) << datagram.source;
        received.emplace_back(datagram.payload, datagram.payload + datagram.length);
    });
    sim_RunUntil(untilMs);
    ASSERT_EQ(received.size(), sizes.size());
    for (size_t i = 0; i < sizes.size(); i++) EXPECT_EQ(received[i], payloadOf(sizes[i]));
}

void largePackets(Personality& pages) {
    pages.set(dmrProfile_largestPacket, SIM_DMR_SETTINGS, 0, 1500);
}

}  // namespace

TEST(DmrData, DatagramsOfEverySizeArriveOnce) {
    const SimSite repeater("repeater");
    static const std::vector<size_t> sizes = {1, 7, 8, 23, 24, 200, 1266};
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const auto change = [channel](Personality& pages) {
            largePackets(pages);
            pages.set(dmrProfile_shortHeader, SIM_DMR_SETTINGS, 0, channel == SIM_DMR_DIRECT);
        };
        const auto sendAll = [] {
            sim_RunUntil(2500);
            for (size_t size : sizes) EXPECT_EQ(send(size, 2002), 0u) << size;
            EXPECT_EQ(send(100, 102, true), 0u);
            EXPECT_EQ(send(101, 103, true), 0u);  // nobody is in it
            EXPECT_NE(send(1500, 2002), 0u);
        };
        std::vector<size_t> all = sizes;
        all.push_back(100);
        const std::string air = sim_Fleet({
            simDmr_Radio(channel, sendAll, change),
            simDmr_Radio(channel, [&all] { expectDatagrams(30'000, all); }),
            simDmr_Radio(channel, [] { expectDatagrams(30'000, {100}); }),
        });
        EXPECT_EQ(simDmr_Count(air, "radio 3"), 0u);
    }
}

TEST(DmrData, ATextArrivesWhateverItsPort) {
    const auto change = [](Personality& pages) {
        pages.set(dmrProfile_portA, SIM_DMR_SETTINGS, 0, 4000);
    };
    const auto write = [] {
        simDmr_SendText(SIM_DMR_DIRECT, 2002, "Hello");
        sim_RunUntil(5000);
    };
    const auto read = [] {
        sim_RunUntil(5000);
        EXPECT_EQ(simPanel_Text(), "Unit 2001 / Hello / Clear  Call log");
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, write, change), simDmr_Radio(SIM_DMR_DIRECT, read, change)});
}

TEST(DmrData, OnlyLostBlocksAreSentAgain) {
    const auto sendWithGaps = [] {
        simDmr_Lose([](const AirBurst& burst) {
            static int blocks;
            return burst.type == DMR_BURST_RATE_3_4 && ++blocks % 4 == 2;
        });
        sim_RunUntil(2500);
        EXPECT_EQ(send(300, 2002), 0u);
    };
    const std::string air =
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sendWithGaps),
                   simDmr_Radio(SIM_DMR_DIRECT, [] { expectDatagrams(9000, {300}); })});
    EXPECT_EQ(simDmr_Count(air, "burst 8 "), 20u) << air;
}

TEST(DmrData, ALostAnswerBringsNoDuplicateAndNoAnswerAFailure) {
    const auto sendThrice = [] {
        sim_RunUntil(2500);
        EXPECT_EQ(send(10, 2002), 0u);
        EXPECT_EQ(send(11, 2002), 0u);
        EXPECT_EQ(send(12, 2002), 0u);
        EXPECT_EQ(send(13, 2009), TX_REFUSED_BY_DMR);
    };
    const auto loseEveryOtherAnswer = [] {
        simDmr_Lose([](const AirBurst&) {
            static int answers;
            return ++answers % 2 == 1;
        });
        expectDatagrams(16'000, {10, 11, 12});
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sendThrice),
               simDmr_Radio(SIM_DMR_DIRECT, loseEveryOtherAnswer)});
}

// Nor is anything asked for again where the block is lost once more behind that answer.
TEST(DmrData, ALostAnswerToBlocksThatWereSentAgainBringsNoFailure) {
    const auto sendWithGap = [] {
        simDmr_Lose([](const AirBurst& burst) {
            static int blocks;  // seven, and the second one twice more
            return burst.type == DMR_BURST_RATE_3_4 && (++blocks == 2 || blocks == 9);
        });
        sim_RunUntil(2500);
        EXPECT_EQ(send(100, 2002), 0u);
    };
    const auto receive = [] {
        simDmr_Lose([](const AirBurst& burst) {
            static int answers;  // the first one asks for the block
            return burst.type == DMR_BURST_DATA_HEADER && ++answers == 2;
        });
        expectDatagrams(9000, {100});
    };
    const std::string air = sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, sendWithGap), simDmr_Radio(SIM_DMR_DIRECT, receive)});
    EXPECT_EQ(simDmr_Count(air, "radio 1  446.5000 MHz  burst 6 "), 3u) << air;
}

// The first sender hears no answer, and repeats his packet after the other one's has come.
TEST(DmrData, APacketComesOnceThoughAnotherSendersComesBeforeItsRepetition) {
    const auto sendsAt = [](uint32_t ms, size_t size) {
        return simDmr_Radio(SIM_DMR_DIRECT, [ms, size] {
            sim_RunUntil(ms);
            EXPECT_EQ(send(size, 2002), 0u);
        });
    };
    const auto loseFirstAnswer = [] {
        simDmr_Lose([](const AirBurst&) {
            static int answers;
            return ++answers == 1;
        });
        expectDatagrams(16'000, {10, 11}, 2003);
    };
    sim_Fleet(
        {sendsAt(2500, 10), simDmr_Radio(SIM_DMR_DIRECT, loseFirstAnswer), sendsAt(3100, 11)});
}

// Whoever answers here is no radio. What he says comes behind each try, of a packet that follows
// one to 2003. Unit 2000 may speak for the receiver.
TEST(DmrData, APacketCountsAsSentOnlyWhenItsReceiverSaysSo) {
    constexpr struct {
        uint32_t from;
        DmrResponseClass answer;
        size_t tries;
        bool isSent;
    } cases[] = {
        {2009, DMR_RESPONSE_ACK, 1, true},          {2003, DMR_RESPONSE_ACK, 3, false},
        {2009, DMR_RESPONSE_CRC_ERROR, 3, false},   {2009, DMR_RESPONSE_OUT_OF_SEQUENCE, 3, false},
        {2009, DMR_RESPONSE_MEMORY_FULL, 1, false}, {2009, DMR_RESPONSE_UNDELIVERABLE, 1, false},
        {2009, DMR_RESPONSE_SELECTIVE, 10, false},  {2000, DMR_RESPONSE_ACK, 1, true},
    };
    constexpr uint32_t OWN_BURST_MS = 30;  // the radio hears nothing that begins during it
    for (const auto& [from, answer, tries, isSent] : cases) {
        SCOPED_TRACE(std::to_string(answer) + " of " + std::to_string(from));
        static AirBurst heard;
        const DmrBurst burst = dmrPkt_BuildResponseHeader(
            {.source = from, .destination = 2001, .responseClass = answer}, 0);
        heard = {.type = DMR_BURST_DATA_HEADER, .sync = SYNC_DATA, .colourCode = 1};
        heard.syncParameter = SYNC_OF_MOBILE;
        std::ranges::copy(burst.content, heard.content);
        const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [isSent] {
            static bool isDue;
            simDmr_Lose([](const AirBurst& sent) {
                isDue = sent.type == DMR_BURST_TERMINATOR;
                return false;
            });
            sim_RunUntil(2500);
            EXPECT_NE(send(10, 2003), 0u);
            isDue = false;
            const auto hearAnswer = [] {
                if (!std::exchange(isDue, false)) return;
                sim_RunFor(OWN_BURST_MS);
                burstModem_Hear(heard);
            };
            EXPECT_EQ(send(10, 2009, false, hearAnswer) == 0, isSent);
        })});
        constexpr size_t TRIES_BEFORE = 3;
        EXPECT_EQ(simDmr_Count(air, "burst 6 "), TRIES_BEFORE + tries) << air;
    }
}

// Three radios with one number stand for one that starts again: soon after its last packet, and
// much later.
TEST(DmrData, TheSamePacketOfARestartedSenderIsANewOne) {
    const auto sendsAt = [](uint32_t ms) {
        return simDmr_Radio(
            SIM_DMR_DIRECT,
            [ms] {
                sim_RunUntil(ms);
                EXPECT_EQ(send(10, 2002), 0u);
            },
            [](Personality& pages) { pages.set(dmrProfile_ownUnit, SIM_DMR_SETTINGS, 0, 2001); });
    };
    sim_Fleet({sendsAt(2500),
               simDmr_Radio(SIM_DMR_DIRECT,
                            [] {
                                expectDatagrams(20'000, {10, 10, 10});
                            }),
               sendsAt(5000), sendsAt(17'000)});
}

// Random content with a right check, and often with the radio's address where one belongs.
TEST(DmrData, RandomBurstsDoNoHarm) {
    const auto suffer = [] {
        std::mt19937 random(7);
        for (uint32_t i = 0; i < sim_Times(6000); i++) {
            DmrBurst burst{
                .type = static_cast<DmrBurstType>(random() % 3 ? 6 + random() % 3 : random() % 17)};
            for (uint8_t& octet : burst.content) octet = random() % 3 ? random() : 0;
            constexpr uint8_t own[] = {0x00, 0x07, 0xD1};
            if (random() % 2) std::ranges::copy(own, &burst.content[2 + random() % 3]);
            if (burst.type == DMR_BURST_DATA_HEADER) burst.content[8] &= 0x83;  // few blocks
            if (burst.type == DMR_BURST_VOICE_HEADER || burst.type == DMR_BURST_TERMINATOR) {
                burst.content[0] &= 0x33;
                burst = dmrBurst_OfLc(burst.type, std::span(burst.content).first<DMR_LC_SIZE>());
            } else if (burst.type <= DMR_BURST_DATA_HEADER && burst.type != DMR_BURST_MBC_BLOCK) {
                dmrBurst_SetCrc(&burst);
            }
            AirBurst heard{.type = static_cast<uint8_t>(burst.type),
                           .sync = SYNC_DATA,
                           .syncParameter = SYNC_OF_MOBILE,
                           .colourCode = 1};
            std::ranges::copy(burst.content, heard.content);
            burstModem_Hear(heard);
            sim_RunFor(random() % 50 ? 10 : 400);
        }
        sim_RunFor(5000);
        sim_NewErrors();
        buttons_Talk(true);
        sim_RunFor(500);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, suffer)});
    EXPECT_EQ(simDmr_Count(air, "burst 1 in slot 1 0000000000650007D1"), 2u);
}

// What ends must not take along the text that is next and waits for its channel.
TEST(DmrData, ATextOnAnotherChannelIsSentThoughACallOrSpeechEndsMeanwhile) {
    constexpr void (*ends[])() = {dmrCall_EndNotice,
                                  [] { pers_RaiseIndication(INDICATION_TALK_OVER); }};
    for (const auto& end : ends) {
        SCOPED_TRACE(&end - ends);
        const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, [end] {
            simDmr_SendText(SIM_DMR_DIRECT, 2006, "Hello");
            sim_RunFor(10);
            osMsg_PostCall(TASK_ID_PERS, end);
            sim_RunFor(3000);
        })});
        EXPECT_GE(simDmr_Count(air, "446.5000 MHz  burst"), 1u);
    }
}
