#include "cp/scan/scanList.h"

#include <gtest/gtest.h>

#include "pers/interface/scanMessages.h"
#include "settings/scanning.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/paramEdit.h"

namespace {

uint32_t edit(uint32_t operation, ChannelEntry channel) {
    static uint32_t answer;
    answer = ~0u;
    convScanList_PostEdit(
        {LIST_SCAN, channel, operation, [](uint32_t result) { answer = result; }});
    sim_RunFor(3000);
    return answer;
}

// As a scan would take them: the priority channels first.
std::string members() {
    std::string text;
    convScanList_Build(LIST_SCAN, SIMPLEX);
    for (auto entry = convScanList_FirstEntry(); entry.exists(); entry = convScanList_NextEntry()) {
        text += std::to_string(entry.channel);
    }
    return text;
}

}  // namespace

TEST(ScanList, KeepsTheUsersChangesAndWhatThePersonalityProtects) {
    Personality pages = pages_Default();
    pages.set(scanList_regionSize, LIST_SCAN, 0, 4);
    pages.set(scanList_talkOn, LIST_SCAN, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        const struct {
            uint32_t operation;
            ChannelEntry channel;
            ScanEditResult result;
            const char* members;
        } steps[] = {
            {SCAN_EDIT_TOGGLE, 4, SCAN_EDIT_ADDED, "1234"},
            {SCAN_EDIT_ADD, 5, SCAN_EDIT_FULL, "1234"},
            {SCAN_EDIT_REMOVE, 5, SCAN_EDIT_NO_MEMBER, "1234"},
            {SCAN_EDIT_TOGGLE, 1, SCAN_EDIT_REMOVED, "234"},
            {SCAN_EDIT_ADD, 5, SCAN_EDIT_ADDED, "2345"},
            {SCAN_EDIT_SET_PRIORITY_1, 4, SCAN_EDIT_PRIORITY_1_SET, "42345"},
            {SCAN_EDIT_SET_PRIORITY_2, 3, SCAN_EDIT_PRIORITY_2_SET, "432345"},
            {SCAN_EDIT_SET_TALK_CHANNEL, 2, SCAN_EDIT_TALK_CHANNEL_SET, "432345"},
            {SCAN_EDIT_TOGGLE, 4, SCAN_EDIT_IS_PRIORITY_1, "432345"},
            {SCAN_EDIT_TOGGLE, 3, SCAN_EDIT_NOT_REMOVABLE, "432345"},
            {SCAN_EDIT_TOGGLE, 2, SCAN_EDIT_IS_TALK_CHANNEL, "432345"},
            {SCAN_EDIT_REMOVE, 3, SCAN_EDIT_REMOVED, "4245"},
            {SCAN_EDIT_REMOVE, 5, SCAN_EDIT_REMOVED, "424"},
            {SCAN_EDIT_REMOVE, 2, SCAN_EDIT_TOO_SHORT, "424"},
            {SCAN_EDIT_ADD, 999, SCAN_EDIT_FAILED, "424"},
            {6, 1, SCAN_EDIT_FAILED, "424"},
        };
        for (const auto& step : steps) {
            SCOPED_TRACE(&step - steps);
            EXPECT_EQ(edit(step.operation, step.channel), step.result);
            EXPECT_EQ(members(), step.members);
        }

        ParamDbEditSession* programmer;
        ASSERT_TRUE(paramDb_BeginEdit(1, &programmer, true));
        EXPECT_EQ(edit(SCAN_EDIT_ADD, 5), SCAN_EDIT_FAILED);
        paramDb_CloseEdit(&programmer);
    }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_EQ(members(), "424"); }));
}

TEST(ScanList, KeepsAMemberThatIsProtectedByItself) {
    Personality pages = pages_Default();
    const uint16_t first = scene_SetMembers(pages, LIST_SCAN, {SIMPLEX, REPEATER, WITH_CTCSS});
    pages.set(scanMember_removable, first + 1, 0, 0);
    pages.set(scanList_priority2Removable, LIST_SCAN, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        EXPECT_EQ(edit(SCAN_EDIT_TOGGLE, REPEATER), SCAN_EDIT_NOT_REMOVABLE);
        EXPECT_EQ(members(), "123");
        EXPECT_EQ(edit(SCAN_EDIT_SET_PRIORITY_2, WITH_CTCSS), SCAN_EDIT_PRIORITY_2_SET);
        EXPECT_EQ(edit(SCAN_EDIT_TOGGLE, WITH_CTCSS), SCAN_EDIT_REMOVED);
        EXPECT_EQ(members(), "12");
    }));
}
