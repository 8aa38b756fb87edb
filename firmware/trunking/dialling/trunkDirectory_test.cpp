#include "trunking/dialling/trunkDirectory.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/sim.h"
#include "storage/config/dbGet.h"

namespace {

// Zones 2 to 4 across, groups 1 to 5 down; a digit is a TrkPairKind. A pair's ident is its zone and
// its group: 23. Group 4 is hidden.
constexpr const char* grid[] = {"45.", "5..", ".15", "555", "5.5"};

void loadGrid() {
    Personality pages = pages_Default();
    for (const char* table : {"trunkZone", "trunkGroup", "trunkPair", "selection"}) {
        pages.of(*pages.schema->find(table)).clear();
    }
    pages.set(trunkZone_system, 4, 0, 0);
    pages.set(trunkGroup_system, 5, 0, 0);
    pages.set(trunkGroup_hidden, 4, 0, 1);
    uint16_t record = 0;
    for (uint16_t group = 1; group <= 5; group++) {
        for (uint16_t zone = 2; zone <= 4; zone++) {
            const char kind = grid[group - 1][zone - 2];
            if (kind == '.') continue;
            pages.set(trunkPair_system, record, 0, 0);
            pages.set(trunkPair_group, record, 0, group);
            pages.set(trunkPair_zone, record, 0, zone);
            pages.set(trunkPair_kind, record, 0, kind - '0');
            pages.set(trunkPair_address, record, 0, record);
            pages.set(trunkAddress_unit, record++, 0, zone * 10 + group);
        }
    }
    pages.set(numbering_emergencyToCurrent, 0, 0, 1);
    pages.set(dataOptions_reportGroup, 0, 0, 3);
    pages.set(dataOptions_reportZone, 0, 0, TRK_ZONE_ANY);
    sim_StartDatabases(pages);
    trkDir_Load(0);
}

std::string identsOf(uint16_t zone, uint16_t group, bool groupsOnly) {
    std::string text;
    for (const TrkRangeInfo& range : trkDir_ExpandPair(zone, group, groupsOnly)) {
        text += std::to_string(range.address.ident) + " ";
    }
    return text;
}

TEST(TrunkDirectory, FindsTheNearestPairThatCanBeUsed) {
    loadGrid();
    EXPECT_EQ(trkDir_DefaultA(), 2);
    EXPECT_EQ(trkDir_DefaultB(), 2) << "the first pair leads to a channel";
    EXPECT_EQ(trkDir_NearestDialableB(2, 4, true), 5) << "past the hidden one";
    EXPECT_EQ(trkDir_NearestDialableB(3, 2, true), 3) << "upwards first";
    EXPECT_EQ(trkDir_NearestDialableB(2, 1, false), 1);
    EXPECT_EQ(trkDir_NextDialableA(3, 5, true), 4);
    EXPECT_EQ(trkDir_NextDialableA(4, 2, true), 2) << "then downwards";
    EXPECT_EQ(trkDir_NextDialableA(3, 4, true), 3) << "there is none";

    uint16_t partner = 0;
    EXPECT_TRUE(trkDir_FindBByA(2, 3, &partner));
    EXPECT_EQ(partner, 5);
    EXPECT_TRUE(trkDir_FindAByB(3, 9, &partner));
    EXPECT_EQ(partner, 4) << "beyond the last place";
}

TEST(TrunkDirectory, OpenZonesFollowTheHomeOrThePreferredOnes) {
    loadGrid();
    trkDir_SetSelection(4);
    trkDir_SetFilterList({{2, 3, 4}, 3});
    EXPECT_EQ(identsOf(TRK_ZONE_HOME, 5, true), "45 ");
    EXPECT_EQ(identsOf(TRK_ZONE_ANY, 3, false), "33 43 ");
    EXPECT_EQ(identsOf(TRK_ZONE_ANY, 3, true), "43 ");

    TrunkTarget target;
    ASSERT_TRUE(trkDir_ResolveByTable73(4, {}, 5, &target));
    EXPECT_EQ(target.address.ident, 45);
    ASSERT_TRUE(trkDir_ResolveByTable73(4, {}, 2, &target));
    EXPECT_EQ(target.address.ident, 43) << "any of the zone, rather than nobody";
    ASSERT_TRUE(trkDir_ResolveByTable7d(4, {{2, 3}, 2}, &target));
    EXPECT_EQ(target.address.ident, 33);
    EXPECT_FALSE(target.isGroup);
}

}  // namespace
