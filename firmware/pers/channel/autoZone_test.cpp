// An outside controller says where the radio is.
#include "pers/channel/autoZone.h"

#include <gtest/gtest.h>

#include "cp/channel/presentChannel.h"
#include "pers/channel/zoneList.h"
#include "pers/core/persEvents.h"
#include "pers/interface/keyMessages.h"
#include "settings/radio.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simGroups.h"
#include "trunking/groups/groupLists.h"

namespace {

Personality automatic(Personality pages) {
    pages.set(options_autoZone, 0, 0, 1);
    pages.set(options_zonesMode, 0, 0, 1);
    pages.set(options_enableAgainSeconds, 0, 0, 20);
    pages.set(options_zoneHoldSeconds, 0, 0, 60);
    pages.set(options_startZoneValue, 0, 0, 1);
    return pages;
}

void report(ZoneReportKind kind, uint16_t value) {
    EXPECT_TRUE(zoneList_OnCallManagerReport(kind, value));
    sim_RunFor(2000);
}

TEST(AutoZone, GivesWayToTheUserForATime) {
    EXPECT_TRUE(sim_WithNewRadio(automatic(pages_Default()), [] {
        const uint16_t first = radioSvc_QueryProviderValue16();
        report(ZONE_REPORT_CHANNEL, 3);
        const uint16_t reported = radioSvc_QueryProviderValue16();
        EXPECT_NE(reported, first);

        simPanel_Press("down");
        sim_RunFor(3000);
        report(ZONE_REPORT_CHANNEL, 3);
        EXPECT_FALSE(fn20_GetState());
        pers_Post(SerialKey{.pressed = 1});  // he talks by his computer
        sim_RunFor(5000);
        pers_Post(SerialKey{.pressed = 0});
        sim_RunFor(17'000);
        EXPECT_NE(radioSvc_QueryProviderValue16(), reported);
        sim_RunFor(4000);
        EXPECT_EQ(radioSvc_QueryProviderValue16(), reported);

        pers_Post(CallControlBlock{.blocked = true});
        sim_RunFor(25'000);
        EXPECT_FALSE(fn20_GetState()) << "an application holds it";
        pers_Post(CallControlBlock{.blocked = false});
        sim_RunFor(25'000);
        EXPECT_FALSE(zoneList_GetState()) << "nobody has confirmed the place";
        EXPECT_EQ(radioSvc_QueryProviderValue16(), first);
    }));
}

TEST(AutoZone, AZoneLeadsIntoItsSystemAndAChannelOutOfIt) {
    ASSERT_TRUE(sim_WithNewRadio(automatic(sim_TrunkedPages(SIM_DMR)), [] {
        report(ZONE_REPORT_ZONE, 1);
        sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_GROUP_102});
        EXPECT_TRUE(fn20_GetState()) << "within the zone the user may choose";
        sim_Select({.operation = TRUNK_SELECT_ZONE, .zone = SIM_ZONE_COUNTRY});
        EXPECT_FALSE(fn20_GetState());
        sim_RunFor(21'000);
        EXPECT_EQ(trkScan_FirstLevel(0, true), SIM_ZONE_CITY);
    }));
    EXPECT_EQ(SIM_RESTARTED, sim_Boot(~0u, [] {
                  sim_StartRadio();
                  sim_RunFor(2000);
                  report(ZONE_REPORT_CHANNEL, 3);
                  sim_RunFor(10'000);
              }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_FALSE(trkDir_IsUsable()); }));
}

}  // namespace
