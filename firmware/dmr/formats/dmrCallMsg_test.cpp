#include "dmr/formats/dmrCallMsg.h"

#include <gtest/gtest.h>

#include <cstring>

#include "sim/testing/huntScene.h"

namespace {

using Octets = std::vector<uint8_t>;

Octets encoded(const GasRequest& request, bool succeeds = true) {
    TrunkDataBlock block;
    EXPECT_EQ(dmrCallMsg_Encode(request, &block), succeeds);
    return {block.data, block.data + block.dataLength};
}

TrunkDataBlock blockOf(const Octets& begins, size_t size) {
    TrunkDataBlock block{.dataLength = static_cast<uint16_t>(size)};
    std::ranges::copy(begins, block.data);
    return block;
}

}  // namespace

TEST(DmrCallMsg, ListsAndNamesTravelBothWays) {
    huntScene_Start(SIM_DMR);
    GasRequest request;
    const Octets list{0xC1, 0, 0, 101, 0xAB, 0xCD, 0xEF};
    ASSERT_TRUE(dmrCallMsg_Decode(blockOf(list, list.size()), &request));
    EXPECT_EQ(request.gasKind, GAS_SET_GROUPS);
    EXPECT_EQ(request.items[1].address, (TrunkAddress{TRUNK_SCHEME_LONG, 0xABCDEF}));
    EXPECT_EQ(encoded(request), list);
    request.count = 20;
    EXPECT_EQ(encoded(request).size(), 1 + 15 * 3u);
    EXPECT_EQ(encoded({.gasKind = GAS_ASKS_LIST}), Octets{0x60});

    const Octets named{0x70, 0x0A, 0xBC, 0xDE, 0xF8, 0, 'A', 1, 0};
    ASSERT_TRUE(dmrCallMsg_Decode(blockOf(named, named.size()), &request));
    EXPECT_EQ(request.items[0].address.value, 0xABCDEFu);
    EXPECT_TRUE(request.wideName);
    EXPECT_EQ(encoded(request), named);

    request.wideName = false;
    memset(request.name, 'x', 42);
    EXPECT_EQ(encoded(request, false).size(), 46u) << "more than four blocks hold";
}

TEST(DmrCallMsg, WhatDoesNotFitItsKindIsRefused) {
    huntScene_Start(SIM_DMR);
    const std::pair<const char*, TrunkDataBlock> cases[] = {
        {"nothing", blockOf({0x40}, 0)},
        {"a piece of an address", blockOf({0x60}, 5)},
        {"33 addresses", blockOf({0x40}, 100)},
        {"half an address before a name", blockOf({0x70}, 4)},
        {"42 letters", blockOf({0x70}, 47)},
        {"half a wide letter", blockOf({0x70, 0, 0, 0, 0x08}, 8)},
        {"no such kind", blockOf({0x50}, 4)},
    };
    GasRequest request;
    for (const auto& [what, block] : cases)
        EXPECT_FALSE(dmrCallMsg_Decode(block, &request)) << what;
}
