#include "pers/channel/scanListRequests.h"

#include <gtest/gtest.h>

#include "pers/interface/persMessage.h"
#include "settings/scanning.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/wholeRadio.h"

// Writing a list takes a while: another change meanwhile would be lost, and answered as the first.
TEST(ScanListRequests, OnlyOneChangeAtATimeIsAccepted) {
    Personality pages = pages_Default();
    pages.set(scanList_editable, LIST_SCAN, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        static std::string answers;
        sim_OverhearPers([](const TaskMessageBody& body) {
            const auto* change = sim_As<ScanMembersChanged>(body);
            if (change) answers += std::to_string(change->result) + " ";
        });
        const auto add = [](ChannelEntry channel) {
            pers_PostFor({3, 0},
                         ScanMembersRequest{
                             .list = LIST_SCAN, .channel = channel, .operation = SCAN_EDIT_ADD});
        };
        {
            const SchedulerLock lock;  // both arrive before the first is served
            add(REGION_A);
            add(REGION_B);
        }
        sim_RunFor(3000);
        EXPECT_EQ(answers, "8 0 ");
        add(REGION_B);
        sim_RunFor(3000);
        EXPECT_EQ(answers, "8 0 0 ");
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}
