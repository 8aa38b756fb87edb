#include "trunking/groups/groupReport.h"

#include "settings/systems.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simSignalling.h"

namespace {

GasRequest fromSystem;
std::string encoded;  // the last list

// The system's lists arrive as they are, and the radio's are noted in words.
constexpr SignallingGasOps gasOps = {
    .decode =
        [](const TrunkDataBlock&, GasRequest* out) {
            *out = fromSystem;
            return true;
        },
    .encode =
        [](const GasRequest& list, TrunkDataBlock*) {
            encoded.clear();
            for (const GasItem& item : std::span(list.items, list.count))
                encoded += std::to_string(item.address.value) + " ";
            return true;
        },
    .capacity = []() -> uint8_t { return 16; },
    .gasAllowed = true};

void run(const std::function<void()>& test) {
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(numbering_sendsGroups, 0, 0, 1);
    pages.set(numbering_groupsAfterChange, 0, 0, 1);
    simSignalling_Install(SIM_DMR);
    simSignalling().record.opsC = &gasOps;
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        sim_NewErrors();
        test();
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

// The list that goes out meanwhile, and how the system answers it.
std::string sentWithin(uint32_t ms, TrunkEvent answer = TRUNK_EVENT_DATA_SENT) {
    sim_RunFor(ms);
    if (simSignalling_Asked() != "groups ") return "nothing";
    simSignalling_Say({answer});
    return encoded;
}

void switchEntry(uint8_t entry) {
    sim_Select({.operation = TRUNK_ENTRY_OFF, .entry = entry, .entryFlags = TRK_ROW_SWITCHABLE});
}

void receive(GasRequest list) {
    fromSystem = list;
    gas_PostNetworkReply(trunkAddr_Block({TRUNK_SCHEME_LONG, 2000}), {});
    sim_RunFor(20);
}
GasItem group(uint32_t value, uint8_t place = GAS_NO_TAG) {
    return {{TRUNK_SCHEME_LONG, value}, place};
}

TEST(GroupReport, TheSystemIsToldUntilItKnows) {
    run([] {
        gas_PostRegistration(0);
        EXPECT_EQ(sentWithin(1100, TRUNK_EVENT_FAILED), "101 102 103 ");
        EXPECT_EQ(sentWithin(5100), "101 102 103 ");
        gas_PostRegistration(0);
        EXPECT_EQ(sentWithin(10'000), "nothing");

        switchEntry(4);
        EXPECT_EQ(sentWithin(2100), "101 102 ");
        switchEntry(4);
        EXPECT_EQ(sentWithin(10'000), "nothing") << "it is the same list";

        ListProvider list = trkList_NewScanGroupList();
        switchEntry(3);
        EXPECT_EQ(sentWithin(10'000), "nothing") << "the user is still at it";
        list.ops->destroy(*list.state);
        EXPECT_EQ(sentWithin(5100), "101 ");
    });
}

TEST(GroupReport, TheCurrentGroupComesFirstSinceTheStandardsFormHasRoomForSeven) {
    run([] {
        sim_Select({.operation = TRUNK_CLEAR_CHOICES, .entry = 4});
        EXPECT_EQ(sentWithin(2100), "103 101 102 ");
    });
}

TEST(GroupReport, GivenGroupsAreFollowedAndToldBackWithinTheirBounds) {
    run([] {
        receive({.gasKind = GAS_SET_GROUPS,
                 .flag = true,
                 .count = 3,
                 .items = {group(500, 3), group(501, 16), group(502)}});
        receive({.gasKind = GAS_NAMED_GROUP, .items = {group(500)}, .name = "Fire"});
        EXPECT_EQ(sim_Followed(), "101 102 103 500 502");
        char name[20];
        EXPECT_TRUE(trkScan_CachedName({TRUNK_SCHEME_LONG, 0, 500}, name));
        EXPECT_STREQ(name, "Fire");

        receive({.gasKind = GAS_ASKS_LIST, .count = 4});
        EXPECT_EQ(sentWithin(100), "502 0 0 500 ");
        receive({.gasKind = GAS_ASKS_LIST, .count = 255, .start = 30});
        EXPECT_EQ(sentWithin(100), "0 0 ");
        receive({.gasKind = GAS_SET_GROUPS, .flag = true, .count = 255});
        EXPECT_EQ(sim_Followed(), "101 102 103");
        sim_NewErrors();  // too many for a data terminal
    });
}

}  // namespace
