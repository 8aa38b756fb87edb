#include "storage/config/dbGet.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"

namespace {

// The channels of the default radio.
enum : uint16_t { SIMPLEX = 1, REPEATER, CTCSS, DCS, SELECTIVE, DMR_DIRECT, DMR_REPEATER };
constexpr uint16_t NO_SUCH_CHANNEL = 99;

void start(const Personality& radio) {
    sim_StartDatabases(radio);
    paramDb_MarkChecked();
    persStore_Load(false);
}

// As somebody programs the running radio.
void change(ParamField field, uint32_t value, uint16_t record = 0) {
    ParamDbEditSession* session;
    ASSERT_TRUE(paramDb_BeginEdit(1, &session, true));
    paramDb_WriteField(session, field, record, 0, value);
    EXPECT_EQ(paramDb_WaitEdit(session), 0);
    EXPECT_EQ(paramDb_CommitEdit(&session), 0);
}

}  // namespace

TEST(DbGet, SaysWhatAChannelCanDo) {
    Personality radio = pages_Default();
    radio.set(profile_textAllowed, 2, 0, 1);
    radio.set(profile_textKind, 2, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
    radio.set(dmrProfile_largestPacket, 1, 0, 2000);
    radio.set(dmrProfile_shortHeader, 1, 0, 0);
    start(radio);
    const struct {
        ChannelEntry channel;
        ChannelClass addresses;
        uint32_t ownNumber;
        uint8_t firstStatus, lastStatus;
        uint16_t longestText;
        std::string name;
    } channels[] = {
        {SIMPLEX, CHANNEL_CLASS_OTHER, 0, 255, 255, 0, "local-1"},
        {SELECTIVE, CHANNEL_CLASS_SELECTIVE_CALL, 0, 255, 255, 128, "local-0"},
        {DMR_DIRECT, CHANNEL_CLASS_DMR, 2001, 0, 99, 618, "local-0"},
        {CHANNEL_OF_SYSTEM, CHANNEL_CLASS_PLAIN, 2001, 0, 127, 0, "local-1"},
        {NO_SUCH_CHANNEL, CHANNEL_CLASS_OTHER, 0, 255, 255, 0, ""},
    };
    for (const auto& expected : channels) {
        SCOPED_TRACE(expected.channel);
        EXPECT_EQ(dbGet_ClassOfChannel(expected.channel), expected.addresses);
        EXPECT_EQ(dbGet_OwnNumber(expected.channel), expected.ownNumber);
        EXPECT_EQ(dbGet_FirstStatus(expected.channel), expected.firstStatus);
        EXPECT_EQ(dbGet_LastStatus(expected.channel), expected.lastStatus);
        EXPECT_EQ(dbGet_TextMode(expected.channel).longest, expected.longestText);
        char name[12];
        dbGet_LocalName(expected.channel, name, sizeof name);
        EXPECT_EQ(name, expected.name);
    }
    EXPECT_EQ(dbGet_KindOfEntry(SELECTIVE), PROFILE_KIND_SELECTIVE_CALL);
    dbGet_SetFlagA(true);
    EXPECT_EQ(dbGet_KindOfEntry(SELECTIVE), PROFILE_KIND_NONE);
    EXPECT_EQ(dbGet_KindOfChannel(SELECTIVE), PROFILE_KIND_SELECTIVE_CALL);
}

TEST(DbGet, FollowsTheSystemThatTheUserOrThePersonalityChooses) {
    constexpr uint8_t NOTHING = 0xFF;
    const struct {
        uint8_t stored;  // what the radio remembers
        uint32_t fixed;  // what the personality wants, + 1
        uint8_t inUse;
        uint8_t type;
        uint32_t ownAddress;
    } steps[] = {
        {NOTHING, 0, 0, SYSTEM_TYPE_DMR_TIER3, 2001}, {1, 0, 1, SYSTEM_TYPE_MPT1327, 1 << 13 | 200},
        {3, 0, 0, SYSTEM_TYPE_DMR_TIER3, 2001},       {3, 2, 1, SYSTEM_TYPE_MPT1327, 1 << 13 | 200},
        {0, 2, 0, SYSTEM_TYPE_DMR_TIER3, 2001},
    };
    start(pages_Default());
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        ASSERT_TRUE(persStore_BeginWrite());
        persStore_WriteItem(PERS_ITEM_SELECTED_SYSTEM, &step.stored, sizeof step.stored);
        persStore_EndWrite();
        change(radio_fixedSystem, step.fixed);
        EXPECT_EQ(dbGet_CurrentSelection(), step.inUse);
        EXPECT_EQ(dbGet_SystemType(), step.type);
        EXPECT_EQ(dbGet_OwnSystemAddress(), step.ownAddress);
    }
    change(ownUnit_unit, 2005);
    EXPECT_EQ(dbGet_OwnSystemAddress(), 2005);
}

TEST(DbGet, WithoutTrunkedSystemsNothingIsChosen) {
    Personality radio = pages_Default();
    for (const ParamField table : {table_system, table_numbering, table_permissions}) {
        radio.records[table].clear();
    }
    start(radio);
    dbGet_SetTrunkedTest([] { return true; });
    EXPECT_EQ(dbGet_CurrentSelection(), SYSTEM_NONE);
    EXPECT_EQ(dbGet_SystemType(), SYSTEM_TYPE_NONE);
    EXPECT_EQ(dbGet_OwnNumber(CHANNEL_OF_SYSTEM), 0);
    EXPECT_EQ(dbGet_LastStatus(CHANNEL_OF_SYSTEM), 255);
    EXPECT_FALSE(dbGet_AllowsOutsideBearers());
    EXPECT_TRUE(sim_StopOf([] { dbGet_SetCurrentSelection(0); }).stopped);
}

TEST(DbGet, FindsItsWayThroughZonesAndLists) {
    start(pages_Default());
    char text[20];
    uint32_t zone;
    EXPECT_EQ(dbGet_ZoneNameOfEntry(DMR_DIRECT, text, sizeof text, &zone), 7);
    EXPECT_STREQ(text, "Digital");
    EXPECT_EQ(zone, 1);
    EXPECT_EQ(dbGet_FindEntry(dbGet_ZoneOfEntry(DMR_DIRECT), 2, true), DMR_REPEATER);
    uint16_t list;
    ASSERT_TRUE(dbGet_FindScanListOfEntry(SIMPLEX, &list));
    EXPECT_EQ(dbGet_MemberCount(list), 3);
    EXPECT_TRUE(dbGet_IsMember(list, CTCSS));
    EXPECT_FALSE(dbGet_IsMember(list, DCS));
    // A member that is a list itself, and a ring that doesn't close.
    uint16_t member;
    ASSERT_TRUE(dbGet_IsMember(list, CTCSS, &member));
    change(scanMember_isList, 1, member);
    change(scanMember_entry, list, member);
    EXPECT_EQ(dbGet_MemberCountWithInner(list), 2 + 3);
    change(scanMember_next, member, member);
    EXPECT_FALSE(dbGet_IsMember(list, DCS));
}

TEST(DbGet, WritesCodesAsText) {
    Personality radio = pages_Default();
    for (uint32_t i = 0; const uint32_t code : {1, 16, 10, 25, 20}) {
        radio.set(storedCall_digitsA, 0, i++, code);
    }
    radio.set(storedCall_gapA, 0, 0, 2);
    radio.set(storedCall_number, 0, 0, 7);
    radio.set(callDefinition_status, 1, 0, 1);  // next to the called one
    start(radio);
    char text[40];
    EXPECT_EQ(dbGet_StoredCallText(0, text, sizeof text), 7);
    EXPECT_STREQ(text, "1-AX--7");
    EXPECT_EQ(dbGet_StoredCallText(0, text, 5), 4);
    EXPECT_STREQ(text, "1-AX");
    dbGet_CallDefinitionText(1, text, sizeof text);
    EXPECT_STREQ(text, "11345-12345-11345");

    const struct {
        uint8_t codes[2];
        uint8_t digits;
        uint8_t level;
    } levels[] = {
        {{15}, 1, 15},
        {{16}, 1, CALL_LEVEL_NONE},
        {{4, 2}, 2, 42},
        {{4, 10}, 2, CALL_LEVEL_NONE},
        {{18}, 1, CALL_LEVEL_STORED},
        {{19}, 1, CALL_LEVEL_OF_CALLER},
        {{}, 0, CALL_LEVEL_NONE},
    };
    for (const auto& expected : levels) {
        uint8_t level;
        EXPECT_EQ(dbGet_MapCode(&level, expected.codes, expected.digits),
                  expected.level != CALL_LEVEL_NONE);
        EXPECT_EQ(level, expected.level);
    }
}
