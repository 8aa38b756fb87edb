#include "dmr/data/dmrPkt.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

namespace {

using Octets = std::vector<uint8_t>;

struct Job : DmrDataJob {
    Octets octets;
    Job(DmrPduKind pdu, uint8_t dataFlags, size_t length) : DmrDataJob{}, octets(length) {
        kind = pdu;
        flags = dataFlags;
        source = 2001;
        destination = 2002;
        lastOctetBits = 8;
        std::iota(octets.begin(), octets.end(), uint8_t{1});
        if (length > 0) payload = baseLib_BufChainNewRef(octets.data(), length, BUF_READ_ONLY);
    }
    ~Job() { baseLib_BufChainFreeAll(payload); }
};

constexpr uint8_t CONFIRMED_1_2 = DMR_DATA_CONFIRMED | DMR_DATA_RATE_1_2;

}  // namespace

TEST(DmrPkt, AConfirmedPacketLooksLikeThis) {
    const Job job(DMR_PDU_IP, CONFIRMED_1_2, 6);
    DmrPktTxProgress progress{};
    dmrPkt_TxProgressInit(&progress);
    DmrBurst burst;
    ASSERT_EQ(dmrPkt_BuildHeader(job, &progress, &burst), DMR_PKT_BUILT);
    const Octets header{0x43, 0x40, 0, 7, 0xD2, 0, 7, 0xD1, 0x81, 8, 0x33, 0xA7};
    EXPECT_TRUE(std::equal(header.begin(), header.end(), burst.content));
    EXPECT_TRUE(dmrPkt_HeaderCrcOk(burst));
    EXPECT_EQ(dmrPkt_ClassifyHeader(burst), DMR_PDU_IP);
    EXPECT_TRUE(dmrPkt_HeaderIsConfirmed(burst));
    EXPECT_TRUE(dmrPkt_HeaderIsFull(burst));

    ASSERT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_BUILT);
    const Octets block{0, 0x50, 1, 2, 3, 4, 5, 6, 0x3C, 0x10, 0xD2, 0xF3};
    EXPECT_TRUE(std::equal(block.begin(), block.end(), burst.content));
    EXPECT_TRUE(dmrPkt_BlockCrc9Ok(burst));
    EXPECT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_ALL_SENT);
    EXPECT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_ALL_SENT);
}

// Every kind of block, and lengths around each boundary: the receiver's checks pass and the payload
// is whole.
TEST(DmrPkt, ArrivesWholeInEveryKindOfBlock) {
    for (uint8_t flags : {0, 1, 2, 4, 6, 8, 10}) {
        for (size_t length = 1; length <= 70; length++) {
            SCOPED_TRACE(testing::Message() << unsigned{flags} << " " << length);
            Job job(length % 2 ? DMR_PDU_IP : DMR_PDU_RAW_DATA, flags, length);
            job.lastOctetBits = job.kind == DMR_PDU_IP ? 8 : 5;
            DmrPktTxProgress progress{};
            dmrPkt_TxProgressInit(&progress);
            DmrBurst burst;
            ASSERT_EQ(dmrPkt_BuildHeader(job, &progress, &burst), DMR_PKT_BUILT);
            const bool confirmed = flags & DMR_DATA_CONFIRMED;
            Octets received;
            uint32_t running = 0;
            for (size_t left = dmrPkt_BlockCount(job); left > 0; left--) {
                ASSERT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_BUILT);
                const size_t each = dmrPkt_BlockPayload(job);
                const uint8_t* data = &burst.content[confirmed ? 2 : 0];
                received.insert(received.end(), data, data + each);
                if (confirmed) {
                    ASSERT_TRUE(dmrPkt_BlockCrc9Ok(burst));
                } else {
                    running = dmrPkt_BlockCrc32(burst, left == 1, running);
                }
            }
            ASSERT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_ALL_SENT);
            BufChainElement* chain =
                baseLib_BufChainNewRef(received.data(), received.size(), BUF_READ_ONLY);
            const uint32_t crc = dmrPkt_ReadU32(chain, received.size() - 4);
            EXPECT_EQ(dmrPkt_MessageCrc32(chain, received.size() - 4, 0), crc);
            EXPECT_EQ(running, confirmed ? 0 : crc);
            baseLib_BufChainFreeAll(chain);
            received.resize(length);
            if (job.kind != DMR_PDU_IP) job.octets.back() &= 0xF8;
            EXPECT_EQ(received, job.octets);
        }
    }
}

TEST(DmrPkt, KnowsItsLimits) {
    const struct {
        DmrPduKind kind;
        uint8_t flags;
        size_t length;
        bool sendable;
        size_t blocks, pads;
    } cases[] = {
        {DMR_PDU_IP, CONFIRMED_1_2, 1266, true, 127, 0},
        {DMR_PDU_IP, CONFIRMED_1_2, 1267, false, 128, 9},
        {DMR_PDU_IP, DMR_DATA_RATE_1_2, 8, true, 1, 0},
        {DMR_PDU_IP, DMR_DATA_RATE_1_2, 9, true, 2, 11},
        {DMR_PDU_IP, DMR_DATA_RATE_1_2, 12, true, 2, 8},
        {DMR_PDU_IP, 0, 0, false, 1, 20},
        {DMR_PDU_RAW_DATA, CONFIRMED_1_2, 626, true, 63, 0},
        {DMR_PDU_RAW_DATA, CONFIRMED_1_2, 627, false, 64, 9},
        {DMR_PDU_RAW_DATA, DMR_DATA_RATE_1_2, 752, true, 63, 0},
        {DMR_PDU_RAW_DATA, DMR_DATA_RATE_1_2, 753, false, 64, 11},
        {DMR_PDU_RAW_DATA, DMR_DATA_RATE_3_4, 1130, true, 63, 0},
        {DMR_PDU_RAW_DATA, DMR_DATA_CONFIRMED, 1382, true, 63, 0},
        {DMR_PDU_RAW_DATA, DMR_DATA_CONFIRMED | DMR_DATA_GROUP, 10, false, 1, 8},
        {DMR_PDU_STATUS, 0, 0, true, 0, 0},
        {DMR_PDU_STATUS, 0, 1, false, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Job job(c.kind, c.flags, c.length);
        EXPECT_EQ(dmrPkt_JobIsSendable(job), c.sendable);
        EXPECT_EQ(dmrPkt_BlockCount(job), c.blocks);
        EXPECT_EQ(dmrPkt_PadOctets(job), c.pads);
    }
}

TEST(DmrPkt, ShortDataHeadersTellTheirKind) {
    const struct {
        DmrPduKind kind;
        size_t length;
        Octets header;  // the first two octets and the last two before the CRC
    } cases[] = {
        {DMR_PDU_DEFINED_DATA, 6, {0x4D, 0xA1, 0xFF, 0x00}},
        {DMR_PDU_RAW_DATA, 6, {0x4E, 0xA1, 0xB7, 0x00}},
        {DMR_PDU_STATUS, 0, {0x4E, 0xA0, 0xB7, 0xFF}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        Job job(c.kind, CONFIRMED_1_2, c.length);
        job.definedFormat = 63;
        job.sourcePort = 5;
        job.destinationPort = 5;
        job.status = 0x3FF;
        DmrPktTxProgress progress{};
        dmrPkt_TxProgressInit(&progress);
        DmrBurst burst;
        ASSERT_EQ(dmrPkt_BuildHeader(job, &progress, &burst), DMR_PKT_BUILT);
        const uint8_t* h = burst.content;
        EXPECT_EQ((Octets{h[0], h[1], h[8], h[9]}), c.header);
        EXPECT_EQ(dmrPkt_ClassifyHeader(burst), c.kind);
        EXPECT_EQ(dmrPkt_HeaderIsConfirmed(burst), c.kind != DMR_PDU_STATUS);
    }
}

TEST(DmrPkt, SendsOnlyWhatIsMissing) {
    const Job job(DMR_PDU_IP, CONFIRMED_1_2, 46);
    DmrPktTxProgress progress{};
    dmrPkt_TxProgressInit(&progress);
    DmrBurst burst;
    ASSERT_EQ(dmrPkt_BuildHeader(job, &progress, &burst), DMR_PKT_BUILT);
    EXPECT_EQ(progress.totalBlocks, 5u);
    progress.bitmap = dmrPkt_BitmapNew(5);
    EXPECT_EQ(baseLib_BufChainTotalLength(progress.bitmap), 8u);
    EXPECT_TRUE(dmrPkt_BitmapTest(progress.bitmap, 5) && dmrPkt_BitmapTest(progress.bitmap, 63));
    for (size_t received : {0, 2, 3}) dmrPkt_BitmapSet(progress.bitmap, received);
    dmrPkt_TxProgressRestart(&progress);
    ASSERT_EQ(dmrPkt_BuildHeader(job, &progress, &burst), DMR_PKT_BUILT);
    EXPECT_EQ(burst.content[8], 2);  // two blocks, and not the whole message
    EXPECT_FALSE(dmrPkt_HeaderIsFull(burst));
    for (unsigned expected : {1, 4}) {
        ASSERT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_BUILT);
        EXPECT_EQ(burst.content[0] >> 1, expected);
    }
    EXPECT_EQ(dmrPkt_BuildBlock(job, &progress, &burst), DMR_PKT_ALL_SENT);
    baseLib_BufChainFreeAll(progress.bitmap);
}

TEST(DmrPkt, RandomBurstsDoNoHarm) {
    std::mt19937 random(1);
    for (int i = 0; i < 50'000; i++) {
        DmrBurst burst{.type = DMR_BURST_DATA_HEADER, .content = {}};
        for (uint8_t& octet : burst.content) octet = static_cast<uint8_t>(random());
        (void)dmrPkt_HeaderCrcOk(burst);
        (void)dmrPkt_ClassifyHeader(burst);
        (void)dmrPkt_HeaderIsConfirmed(burst);
        (void)dmrPkt_HeaderIsFull(burst);
        (void)dmrRs_Check1299(std::span(burst.content).first<DMR_RS_SIZE>(), DMR_RS_TERMINATOR);
        const std::span blocks = std::span(burst.content).first(random() % DMR_BURST_SIZE);
        (void)dmrBurst_BlocksOk(DMR_BURST_MBC_HEADER, blocks);
        for (DmrBurstType rate : {DMR_BURST_RATE_1_2, DMR_BURST_RATE_3_4, DMR_BURST_RATE_1}) {
            burst.type = rate;
            (void)dmrPkt_BlockCrc9Ok(burst);
            (void)dmrPkt_BlockCrc32(burst, i % 2, 0);
        }
    }
}
