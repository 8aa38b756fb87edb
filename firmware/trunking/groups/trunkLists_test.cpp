#include "settings/dialling.h"
#include "settings/trunkGroups.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simLists.h"
#include "trunking/dialling/keptCalls.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/groups/selList.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint32_t OF_CURRENT_ZONE = 0x100, TO_CALL = 32;

TEST(TrunkLists, ShowWhatTheSystemInUseHas) {
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(trunkGroup_hidden, SIM_UNIT_2003, 0, 1);
    pages.set(trunkGroup_notDialled, SIM_GROUP_103, 0, 1);
    SimLists lists(pages);
    sim_RunFor(2000);
    selList_PostGasResult({.mode = GAS_RESULT_NAMED_GROUP, .addresses = {555}, .name = "Fire"});
    sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_GROUP_102});
    sim_Select({.operation = TRUNK_ENTRY_OFF, .entry = 4, .entryFlags = TRK_ROW_SWITCHABLE});
    const struct {
        ListType type;
        uint32_t option;
        const char* items;
    } cases[] = {
        {LIST_TRUNK_ZONES, 0, "[City]"},
        {LIST_TRUNK_GROUPS, OF_CURRENT_ZONE, "Group 101, [Group 102], Group 103, Unit 2002"},
        {LIST_TRUNK_GROUPS, OF_CURRENT_ZONE | TO_CALL, "Group 101, [Group 102], Unit 2002"},
        {LIST_TRUNK_SELECTION, 0,
         "[Group 102*], , Group 101*, Group 102*, Group 103, Fire*, DMR groups"},
        {LIST_TRUNK_BROWSE, 0, "[Group 101*], Group 102*, Group 103"},
        {LIST_TRUNK_NUMBERS, 1, "[Base]"},
        {LIST_TRUNK_SYSTEMS, 0, "[DMR], MPT1327"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(lists.items({.type = row.type, .option = row.option}), row.items) << row.type;
}

TEST(TrunkLists, FollowTheRadioToAnotherZone) {
    constexpr uint16_t OTHER_ZONE = SIM_ZONE_COUNTRY, PAIR_OF_103 = 2;
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(trunkZone_system, OTHER_ZONE, 0, SIM_DMR);
    pages.set(trunkZone_system, OTHER_ZONE + 1, 0, SIM_MPT);
    pages.set(trunkPair_zone, PAIR_OF_103, 0, OTHER_ZONE);
    SimLists lists(pages);
    sim_RunFor(2000);
    const uint8_t slot = lists.open({.type = LIST_TRUNK_GROUPS, .option = OF_CURRENT_ZONE});
    EXPECT_EQ(lists.items(slot), "[Group 101], Group 102, Unit 2002, Unit 2003");
    sim_Select({.operation = TRUNK_SELECT_PAIR, .zone = OTHER_ZONE, .group = SIM_GROUP_103});
    EXPECT_EQ(lists.items(slot), "[Group 103]");
}

// The dispatcher takes one of his groups back, and gives it again.
TEST(TrunkLists, StayOnTheGroupThatIsLookedAt) {
    SimLists lists(sim_TrunkedPages(SIM_DMR));
    sim_RunFor(2000);
    const auto itemsWith = [&](uint8_t slot, GasResultRecord groups) {
        selList_PostGasResult(groups);
        sim_RunFor(50);
        const std::string items = lists.items(slot);
        return items.substr(items.find("103*, ") + 6);
    };
    const uint8_t slot = lists.open({.type = LIST_TRUNK_SELECTION});
    itemsWith(slot, {.addresses = {555, 556, 557}});
    lists.ask(ListReadRequest{.slot = slot, .origin = LIST_FROM_LAST, .move = -2, .rows = 1});
    EXPECT_EQ(itemsWith(slot, {.addresses = {556, 557}}), "[556*], 557*, DMR groups*");
    EXPECT_EQ(itemsWith(slot, {.addresses = {555, 556, 557}}), "555*, [556*], 557*, DMR groups*");
    EXPECT_EQ(itemsWith(slot, {.addresses = {555, 557}}), "555*, [557*], DMR groups*");
}

TEST(TrunkLists, APartyHasTheNameThatIsNearestToTheUser) {
    Personality pages = sim_TrunkedPages(SIM_MPT);
    pages.set(storedNumber_number, 1, "201209041");
    SimLists lists(pages);
    sim_RunFor(2000);
    const struct {
        uint16_t ident;
        uint16_t flags;
        const char* digits;
        const char* name;
    } cases[] = {
        {201, 0, "41", "Base"},  // stored with prefix and fleet
        {202, 0, "42", "Unit 202"},
        {6001, TRUNK_CALL_GROUP, "91", "Group 6001"},
        {210, 0, "50", "201-2090-50"},
    };
    for (const auto& row : cases) {
        char name[40];
        trkName_ForAddressDefault({{TRUNK_SCHEME_MPT, 1, row.ident}, row.flags, row.digits},
                                  nullptr, name);
        EXPECT_STREQ(name, row.name);
    }
}

TEST(TrunkLists, TheLastCallIsKeptUnlessItMakesNoSense) {
    SimLists lists(sim_TrunkedPages(SIM_DMR));
    CallRecord call{.state = 3, .addressValue = 2002, .callClass = 5};
    call.calling.name.set("Base");
    callMgr_SaveItem116(call);
    EXPECT_EQ(callMgr_LoadItem116().addressValue, 2002u);
    EXPECT_STREQ(callMgr_LoadItem116().calling.name.text, "Base");
    call.calling.name.length = 0;
    callMgr_SaveItem116(call);
    EXPECT_EQ(callMgr_LoadItem116().addressValue, 0u);
}

}  // namespace
