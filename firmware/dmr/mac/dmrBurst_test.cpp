#include "dmr/mac/dmrBurst.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

using Octets = std::vector<uint8_t>;

struct Golden {
    DmrBurstType type;
    Octets octets;
};
const Golden golden[] = {
    {DMR_BURST_CSBK, {0x99, 0, 1, 0, 0x71, 0x12, 0x37, 0, 0, 0, 0x75, 0x04}},
    {DMR_BURST_CSBK, {0x9F, 0, 2, 0x0E, 0, 0x12, 0x37, 0, 7, 0xD1, 0xBE, 0xB1}},
    {DMR_BURST_CSBK, {0xB1, 0, 2, 0x58, 0, 0, 0x65, 0, 7, 0xD1, 0x2D, 0x70}},
    {DMR_BURST_PRIVACY_HEADER, {0x21, 0x10, 7, 0x12, 0x34, 0x56, 0x78, 0, 0, 0x65, 0x09, 0x8F}},
    {DMR_BURST_DATA_HEADER, {0x43, 0x40, 0, 7, 0xD2, 0, 7, 0xD1, 0x81, 8, 0x33, 0xA7}},
    {DMR_BURST_DATA_HEADER, {1, 0x40, 0, 7, 0xD1, 0, 7, 0xD2, 0, 8, 0x20, 0x2E}},
};

DmrBurst burstOf(const Golden& g) {
    DmrBurst burst{.type = g.type, .content = {}};
    std::copy(g.octets.begin(), g.octets.end(), burst.content);
    return burst;
}

}  // namespace

TEST(DmrBurst, HasTheCrcOfItsType) {
    for (const Golden& g : golden) {
        SCOPED_TRACE(&g - golden);
        DmrBurst burst = burstOf(g);
        EXPECT_TRUE(dmrBurst_CrcOk(burst));
        burst.content[10] = burst.content[11] = 0;
        EXPECT_FALSE(dmrBurst_CrcOk(burst));
        dmrBurst_SetCrc(&burst);
        EXPECT_TRUE(std::equal(g.octets.begin(), g.octets.end(), burst.content));
        burst.type = DMR_BURST_USBD;
        EXPECT_FALSE(dmrBurst_CrcOk(burst));
        burst.type = DMR_BURST_VOICE;
        EXPECT_FALSE(dmrBurst_CrcOk(burst));
    }
}

TEST(DmrBurst, BlocksAreSealedTogether) {
    const Golden sets[] = {
        {DMR_BURST_MBC_HEADER,
         {0x31, 0, 0xFF, 0xF8, 0,    0,    0x65, 0,    7,    0xD1, 0x18, 0xAD,
          0xB1, 1, 0,    9,    0x5C, 0xC0, 0x32, 0x38, 0x40, 0x64, 0xDD, 0x5E}},
        {DMR_BURST_DATA_HEADER,
         {0x40, 4,    0,    7,    0xD2, 0,    7,    0xD1, 0x80, 0x1A, 0x40, 0x1C,
          0x48, 0x69, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x5B, 0xB6}},
    };
    for (const Golden& g : sets) {
        EXPECT_TRUE(dmrBurst_BlocksOk(g.type, g.octets));
        Octets blocks = g.octets;
        for (size_t i : {10, 11, 22, 23}) blocks[i] = 0;
        if (g.type == DMR_BURST_MBC_HEADER) blocks[0] |= 0x80;
        dmrBurst_SealBlocks(g.type, blocks);
        EXPECT_EQ(blocks, g.octets);
        for (size_t i = 0; i < blocks.size(); i++) {
            blocks[i] ^= 0x10;
            EXPECT_FALSE(dmrBurst_BlocksOk(g.type, blocks)) << i;
            blocks[i] ^= 0x10;
        }
        blocks.pop_back();
        EXPECT_FALSE(dmrBurst_BlocksOk(g.type, blocks));
        EXPECT_FALSE(dmrBurst_BlocksOk(g.type, {}));
    }
}

TEST(DmrBurst, LinkControlSurvivesOneWrongOctet) {
    const struct {
        Octets octets;
        uint32_t mask;
    } cases[] = {
        {{0, 0, 0, 0, 0, 0x65, 0, 7, 0xD1, 0x9A, 0x82, 0x40}, DMR_RS_VOICE_HEADER},
        {{0, 0, 0, 0, 0, 0x65, 0, 7, 0xD1, 0x95, 0x8D, 0x4F}, DMR_RS_TERMINATOR},
        {{0x30, 0, 0, 7, 0xD2, 0, 7, 0xD1, 0x60, 0xE4, 0xBB, 0x3A}, DMR_RS_TERMINATOR},
    };
    using Lc = std::span<uint8_t, DMR_RS_SIZE>;
    for (const auto& c : cases) {
        Octets sent = c.octets;
        std::fill(sent.begin() + 9, sent.end(), uint8_t{0});
        dmrRs_Encode1299(Lc(sent), c.mask);
        EXPECT_EQ(sent, c.octets);
        for (size_t a = 0; a < DMR_RS_SIZE; a++) {
            for (unsigned error = 1; error < 256; error++) {
                Octets received = sent;
                received[a] ^= static_cast<uint8_t>(error);
                ASSERT_TRUE(dmrRs_Check1299(Lc(received), c.mask));
                ASSERT_EQ(received, sent);
                for (size_t b = 0; b < a; b++) {  // two wrong ones are always noticed
                    Octets worse = sent;
                    worse[a] ^= static_cast<uint8_t>(error);
                    worse[b] ^= static_cast<uint8_t>(error * 7 + 1) | 1;
                    const Octets before = worse;
                    ASSERT_FALSE(dmrRs_Check1299(Lc(worse), c.mask));
                    ASSERT_EQ(worse, before);
                }
            }
        }
    }
    const uint8_t lc[] = {0, 0, 0, 0, 0, 0x65, 0, 7, 0xD1};
    EXPECT_EQ(dmrBurst_EmbeddedLcSum(lc), 7);
}

TEST(DmrBurst, ShortLinkControlHasFourBitsLess) {
    const uint8_t onAir[] = {0x21, 0x23, 0x60, 0x0D, 0xF0};
    uint8_t unpacked[DMR_SHORT_LC_SIZE];
    ASSERT_TRUE(dmrBurst_UnpackShortLc(onAir, unpacked));
    const uint8_t lc[] = {0x02, 0x12, 0x36, 0x00};
    EXPECT_TRUE(std::equal(std::begin(lc), std::end(lc), unpacked));
    uint8_t packed[DMR_SHORT_LC_SIZE];
    dmrBurst_PackShortLc(lc, packed);
    EXPECT_TRUE(std::equal(std::begin(onAir), std::end(onAir), packed));
    packed[2] ^= 1;
    EXPECT_FALSE(dmrBurst_UnpackShortLc(packed, unpacked));

    DmrBurst idle = dmrBurst_Idle();
    EXPECT_TRUE(dmrBurst_IsIdle(idle));
    idle.content[11] ^= 1;
    EXPECT_FALSE(dmrBurst_IsIdle(idle));
}
