#include "trunking/system/trunkAddress.h"

#include <gtest/gtest.h>

TEST(TrunkAddress, FallsIntoPrefixAndIdent) {
    const auto other = static_cast<TrunkScheme>(3);
    const struct {
        TrunkScheme scheme;
        uint32_t value;
        uint16_t prefix, ident;
        uint32_t joined;  // bits that belong to neither half are gone
    } cases[] = {
        {TRUNK_SCHEME_MPT, 0x000000, 0, 0, 0x000000},
        {TRUNK_SCHEME_MPT, 0x0FFFFF, 127, 8191, 0x0FFFFF},
        {TRUNK_SCHEME_MPT, 0x100000, 0, 0, 0x000000},
        {TRUNK_SCHEME_MPT, 0xFF1FFF, 120, 8191, 0x0F1FFF},
        {TRUNK_SCHEME_MPT, 0xFF2000, 255, 8192, 0xFF2000},
        {TRUNK_SCHEME_MPT, 0xFFFFFF, 255, 65535, 0xFFFFFF},
        {TRUNK_SCHEME_NONE, 0xFF2000, 255, 8192, 0xFF2000},
        {other, 0xFF2000, 255, 8192, 0xFF2000},
        {TRUNK_SCHEME_LONG, 0x123456, 36, 13398, 0x123456},
        {TRUNK_SCHEME_LONG, 0xFFFFFF, 511, 32767, 0xFFFFFF},
        {TRUNK_SCHEME_LONG, 0x1000000, 0, 0, 0x000000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        const TrunkAddressParts parts = trunkAddr_Split({c.scheme, c.value});
        EXPECT_EQ(parts, (TrunkAddressParts{c.scheme, c.prefix, c.ident}));
        EXPECT_EQ(trunkAddr_Join(parts), (TrunkAddress{c.scheme, c.joined}));
    }
}

TEST(TrunkAddress, JoinsHalvesThatAreTooWideAsTheyAre) {
    const struct {
        TrunkAddressParts parts;
        uint32_t value;
    } cases[] = {
        {{TRUNK_SCHEME_MPT, 0, 8192}, 0x002000},  {{TRUNK_SCHEME_MPT, 128, 0}, 0x100000},
        {{TRUNK_SCHEME_MPT, 200, 100}, 0x190064}, {{TRUNK_SCHEME_LONG, 0, 32768}, 0x008000},
        {{TRUNK_SCHEME_LONG, 512, 0}, 0x1000000},
    };
    for (const auto& c : cases) EXPECT_EQ(trunkAddr_Join(c.parts).value, c.value);
}
