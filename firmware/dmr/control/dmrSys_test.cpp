#include "dmr/control/dmrSys.h"

#include <gtest/gtest.h>

#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "settings/dmrSystems.h"
#include "sim/testing/huntScene.h"

TEST(DmrSys, EachModelDividesTheCodeInItsOwnWay) {
    const struct {
        uint16_t code, net, site, networkPart;
    } cases[] = {{0x1237, 145, 5, 0x1220},
                 {0x4ABC, 21, 15, 0x4A80},
                 {0x8DFD, 3, 127, 0x8C00},
                 {0xFFFF, 3, 1023, 0xF000}};
    for (const auto& [code, net, site, networkPart] : cases) {
        const DmrSystemCode decoded = dmrSys_DecodeSystemCode(code);
        EXPECT_EQ(decoded.net, net) << code;
        EXPECT_EQ(decoded.site, site) << code;
        EXPECT_EQ(dmrSys_NetworkPart(code, decoded.model), networkPart) << code;
    }
}

TEST(DmrSys, ASiteIsAcceptedAndRankedByTheListsOfItsNetwork) {
    huntScene_Start(SIM_DMR, [](Personality& pages) {
        pages.set(dmrNetwork_siteList, 0, 0, 7);
        pages.set(dmrNetwork_identityValue, 0, 0, 1);  // the sites 0 to 3 are area 0
        pages.set(dmrNetwork_partitions, 0, 0, 1);
        for (uint16_t record : {0, 1}) {
            pages.set(dmrSite_list, record, 0, 7);
            pages.set(dmrSitePriority_list, record, 0, 7);
        }
        pages.set(dmrSite_reduced, 0, 0, 1);
        pages.set(dmrSite_site, 1, 0, 5);
        pages.set(dmrSitePriority_bits, 0, 0, 1);
        pages.set(dmrSitePriority_priority, 0, 0, 2);
        pages.set(dmrSitePriority_bits, 1, 0, 3);
        pages.set(dmrSitePriority_site, 1, 0, 1);
        pages.set(dmrSitePriority_priority, 1, 0, 4);
    });
    dmrTrunkCfg_Load(SIM_DMR);
    const struct {
        const char* what;
        uint16_t code;
        bool accepted;
        uint8_t priority;
    } cases[] = {
        {"a listed site", 0x1237, true, 0},        {"one of a listed area", 0x122D, true, 2},
        {"in two ranks", 0x1227, true, 4},         {"not listed", 0x123B, false, 0},
        {"the other partition", 0x1236, false, 0}, {"another network", 0x1257, false, 0},
    };
    for (const auto& [what, code, accepted, priority] : cases) {
        const ChannelInfo info = dmrProtocolOps.getChannelInfo(code);
        EXPECT_EQ(info.accepted, accepted) << what;
        EXPECT_EQ(info.status, priority) << what;
    }
}
