#include "pers/lists/list.h"

#include <gtest/gtest.h>

#include <random>

#include "pers/core/persNotices.h"
#include "pers/directory/dirRec.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/lists/tableLists.h"
#include "platform/osHeap.h"
#include "settings/channels.h"
#include "settings/position.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "sim/testing/simLists.h"

namespace {

// Time zones: a list that asks for nothing else.
Personality withNames(const std::vector<std::string>& names) {
    Personality radio = pages_Default();
    const uint16_t first = sim_AddRing(radio, LIST_ITEM_KIND_TEXT, names);
    for (uint16_t i = 0; i < names.size(); i++) radio.set(timeZone_name, i, 0, first + i);
    return radio;
}

unsigned slotsInUse() {
    unsigned count = 0;
    for (uint8_t slot = 0; slot < LIST_SLOTS; slot++) count += list_SlotValue(slot) != LIST_NONE;
    return count;
}

// All of them wait in the mailbox before PERS takes the first one.
void atOnce(const std::function<void()>& posts) {
    {
        const SchedulerLock lock;
        posts();
    }
    sim_RunFor(500);
}

}  // namespace

TEST(Lists, MoveAndReadAroundTheCursor) {
    SimLists lists(withNames({"A", "B", "C"}));
    const uint8_t plain = lists.open({.type = LIST_TIME_ZONES});
    const uint8_t round = lists.open({.type = LIST_TIME_ZONES, .wraps = true});
    const struct {
        ListReadRequest request;
        std::string rows;
    } steps[] = {
        {{.slot = plain, .rows = 5}, "A, B, C"},
        {{.slot = plain, .move = 1, .rows = 1}, "+1: B"},
        {{.slot = plain, .move = 9, .rows = 5}, "+1: C"},
        {{.slot = plain, .pageMode = LIST_ROWS_UP_TO_CURSOR, .rows = 2}, "B, C"},
        {{.slot = plain, .move = INT16_MIN, .rows = 0}, "-2: "},
        {{.slot = plain, .origin = LIST_FROM_LAST, .move = -1, .rows = 60'000}, "-1: B, C"},
        {{.slot = plain, .origin = static_cast<ListOrigin>(3), .move = 1, .rows = 1}, "0: B"},
        {{.slot = round, .move = -1, .rows = 5}, "-1: C, A, B"},
        {{.slot = round, .pageMode = LIST_ROWS_UP_TO_CURSOR, .rows = 5}, "A, B, C"},
        {{.slot = round, .move = 8, .pageMode = LIST_ROWS_UP_TO_CURSOR, .rows = 5}, "+8: C, A, B"},
        {{.slot = round, .rows = 1}, "B"},
    };
    for (const auto& step : steps) EXPECT_EQ(lists.read(step.request), step.rows);
}

TEST(Lists, SearchByLettersOrByKeys) {
    SimLists lists(withNames({"Alpha", "Bravo", "bridge 7", "Cäsar", "Delta", "B"}));
    const uint8_t slot = lists.open({.type = LIST_TIME_ZONES});
    const struct {
        const char* text;
        ListMatchMode mode;
        std::string rows;
    } steps[] = {
        {"b", LIST_MATCH_TEXT, "Bravo, bridge 7, B"},
        {"bR", LIST_MATCH_TEXT, "Bravo, bridge 7"},
        {"bRx", LIST_MATCH_TEXT, ""},
        {"bRi", LIST_MATCH_TEXT, "bridge 7"},
        {"", LIST_MATCH_TEXT, "bridge 7, Cäsar, Delta, B"},  // the cursor stays
        {"27434307", LIST_MATCH_KEYPAD, "bridge 7"},
        {"22", LIST_MATCH_KEYPAD, "Cäsar"},
        {"2", LIST_MATCH_TEXT, ""},
        {"25", LIST_MATCH_KEYPAD, "Alpha"},  // longer, but no narrower
        {"2", LIST_MATCH_KEYPAD, "Alpha, Bravo, bridge 7, Cäsar, B"},
    };
    for (const auto& step : steps) {
        EXPECT_EQ(lists.search(slot, step.text, step.mode), step.rows) << step.text;
    }
}

TEST(Lists, SlotsAreRefusedWhenTakenAndKeptFromOthers) {
    SimLists lists(pages_Default());
    for (const uint32_t type : {5, 48, 63, 255}) {
        EXPECT_EQ(lists.open({.type = static_cast<ListType>(type)}), LIST_NO_SLOT) << type;
    }
    while (slotsInUse() < LIST_SLOTS) ASSERT_NE(lists.open({.type = LIST_ZONES}), LIST_NO_SLOT);
    lists.ask(ListOpenRequest{.type = LIST_ZONES});
    EXPECT_FALSE(lists.take<ListOpenAnswer>().value().opened);

    lists.ask(ListCloseRequest{.slot = 7});
    const int32_t records = sysErr_LogRecordCount();
    EXPECT_EQ(lists.read({.slot = 7, .rows = 1}), "no answer");
    EXPECT_EQ(lists.read({.slot = 20, .rows = 1}), "no answer");
    lists.client.host++;
    EXPECT_EQ(lists.read({.slot = 8, .rows = 1}), "no answer");
    lists.ask(ListCloseRequest{.slot = 8});
    EXPECT_GT(sysErr_LogRecordCount(), records);
    EXPECT_EQ(slotsInUse(), LIST_SLOTS - 1);
    EXPECT_EQ(lists.open({.type = LIST_ZONES}), 7);
}

TEST(Lists, ALongSearchLetsOthersThroughAndKeepsItsOwnRequestsInOrder) {
    SimLists lists(sim_RadioWithChannels(1000));
    const uint8_t slot = lists.open({.type = LIST_CHANNELS});
    const uint8_t other = lists.open({.type = LIST_ZONES});
    ListReadRequest search{.slot = slot, .rows = 5, .matchMode = LIST_MATCH_TEXT};
    search.search.set("Channel 999");
    lists.forget();
    atOnce([&] {
        lists.post(search);
        lists.post(ListSelectRequest{.slot = slot});
        lists.post(ListReadRequest{.slot = other, .rows = 1});
    });
    EXPECT_EQ(lists.take<ListReadAnswer>().value().slot, other);
    EXPECT_STREQ(lists.take<ListReadAnswer>().value().rows[0].text.text, "Channel 999");
    EXPECT_EQ(lists.take<ChannelName>().value().entry, 999);
}

TEST(Lists, OneThatIsClosedOrChangedInTheMiddleOfItsWorkEndsCleanly) {
    SimLists lists(sim_RadioWithChannels(300));
    const uint8_t zones = lists.open({.type = LIST_ZONES});
    sim_RunUntil(4000);  // the first fix makes timers
    const uint32_t blocks = osHeap_statistics.blocks;
    ListReadRequest search{.rows = 5, .matchMode = LIST_MATCH_TEXT};
    search.search.set("Channel 29");
    for (ListReadRequest work : {search, ListReadRequest{.move = 299, .rows = 5}}) {
        work.slot = lists.open({.type = LIST_CHANNELS});
        lists.forget();
        atOnce([&] {
            lists.post(work);
            lists.post(work);
            lists.post(ListCloseRequest{.slot = work.slot});
            lists.post(ListOpenRequest{.type = LIST_SCAN_LISTS});  // in the same slot
        });
        EXPECT_EQ(lists.take<ListReadAnswer>().value().rowCount, 0);
        EXPECT_FALSE(lists.take<ListReadAnswer>());
        EXPECT_EQ(lists.read({.slot = work.slot, .rows = 1}), "Scan");
        lists.ask(ListCloseRequest{.slot = work.slot});
        EXPECT_EQ(osHeap_statistics.blocks, blocks);
    }

    search.slot = lists.open({.type = LIST_CHANNELS});
    lists.forget();
    atOnce([&] {
        lists.post(search);
        lists.post(ListSelectRequest{.slot = zones});
    });
    EXPECT_EQ(lists.take<ListReadAnswer>().value().rowCount, 5);
    EXPECT_EQ(lists.take<ListChangedNotice>().value().slot, search.slot);
    EXPECT_EQ(lists.read({.slot = search.slot, .rows = 2}), "Channel 1*, Channel 2");
}

TEST(Lists, ABrokenRingEndsWhereItBreaks) {
    Personality radio = pages_Default();
    const struct {
        ParamField link;
        uint16_t from;
        int to;  // as the item before; -1: nowhere
        std::string items;
    } breaks[] = {
        {listItem_next, 2, 1, "[A], B, C"},
        {listItem_next, 1, -1, "[A], B"},
        {listItem_next, 1, 0, "[A], B"},
        {listItem_previous, 2, 2, "[A], B"},
        {listItem_previous, 0, -1, "[A], B, C, D"},
    };
    uint16_t channel = 1;
    for (const auto& broken : breaks) {
        const uint16_t first = sim_AddRing(radio, 3, {"A", "B", "C", "D"});
        radio.set(broken.link, first + broken.from, 0, broken.to < 0 ? 0 : first + broken.to);
        radio.set(channel_callRing, channel++, 0, first);
    }
    radio.set(scanMember_next, 3, 0, 2);  // the default scan list's third member
    SimLists lists(radio);
    channel = 1;
    for (const auto& broken : breaks) {
        EXPECT_EQ(lists.items({.type = LIST_CHANNEL_CALLS, .channel = ChannelEntry{channel++}}),
                  broken.items);
    }
    EXPECT_EQ(lists.items({.type = LIST_SCAN_MEMBERS}), "[Simplex], Repeater, CTCSS");
}

TEST(Lists, ARadioWithoutAChannelHasNoStoredCallsAndRecordsNoError) {
    SimLists lists(pages_Default());
    const int32_t records = sysErr_LogRecordCount();
    for (const ChannelEntry channel : {ENTRY_NONE, CHANNEL_OF_SYSTEM}) {
        EXPECT_EQ(lists.items({.type = LIST_CHANNEL_CALLS, .channel = channel}), "");
        EXPECT_EQ(lists.items({.type = LIST_STORED_CALLS, .channel = channel}), "");
        EXPECT_EQ(dirRec_TargetNetwork({.kind = DIR_TARGET_NONE}, channel), PARAM_NO_RECORD);
    }
    EXPECT_EQ(sysErr_LogRecordCount(), records);
}

TEST(Lists, RandomRequestsLeaveHeapAndSlotsAsTheyWere) {
    SimLists lists(pages_Default());
    const unsigned slotsBefore = slotsInUse();
    std::mt19937 chance(16);
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(chance() % limit); };
    const auto any = [&](uint32_t usual) { return below(8) == 0 ? chance() : below(usual); };
    const auto anySlot = [&] { return static_cast<uint8_t>(any(LIST_SLOTS)); };
    const auto anyMove = [&] { return static_cast<int16_t>(below(2) ? 0 : below(200) - 100); };
    const auto anyRecord = [&] { return static_cast<uint16_t>(any(8)); };
    const auto anyList = [&] {
        return static_cast<ListType>(below(9) ? 49 + 3 * below(2) : any(64));
    };

    const auto postOne = [&] {
        switch (below(12)) {
            case 0:
                return lists.post(ListOpenRequest{.type = static_cast<ListType>(any(64)),
                                                  .wraps = below(2) == 0,
                                                  .option = static_cast<uint32_t>(any(7)),
                                                  .channel = ChannelEntry{anyRecord()}});
            case 1:
                return lists.post(ListOpenRequest{.type = anyList(),
                                                  .option = dirList_Options(),
                                                  .channel = ChannelEntry{anyRecord()}});
            case 2:
            case 3:
                return lists.post(ListCloseRequest{.slot = anySlot()});
            case 4:
            case 5:
                return lists.post(
                    ListReadRequest{.slot = anySlot(),
                                    .origin = static_cast<ListOrigin>(any(3)),
                                    .move = anyMove(),
                                    .pageMode = static_cast<ListPageMode>(any(2)),
                                    .rows = anyRecord(),
                                    .search = {static_cast<uint8_t>(any(2)), {char(any(64)), '7'}},
                                    .matchMode = static_cast<ListMatchMode>(any(2))});
            case 6:
                return lists.post(
                    ListSelectRequest{.slot = anySlot(), .move = anyMove(), .operation = below(8)});
            case 7:
                return lists.post(
                    ListCommandRequest{.slot = anySlot(), .move = anyMove(), .command = below(3)});
            case 8:
                return lists.post(DirectoryStoreRequest{
                    .entry = anyRecord(),
                    .team = static_cast<uint8_t>(any(2)),
                    .operation = static_cast<DirectoryStoreOperation>(below(9)),
                    .name = {char(any(128))},
                    .address = {char('0' + any(10))},
                    .addressForm = static_cast<DirectoryItemClass>(below(9)),
                    .slot = anySlot()});
            case 9:
                return lists.post(
                    DirectoryCallRequest{.callType = static_cast<DirectoryCallType>(any(21)),
                                         .list = anyList(),
                                         .entry = anyRecord(),
                                         .addressing = static_cast<DirectoryAddressing>(any(3)),
                                         .channel = ChannelEntry{anyRecord()}});
            case 10:
                lists.post(DirectoryEntryQuery{.options = static_cast<uint32_t>(chance()),
                                               .entry = anyRecord(),
                                               .channel = ChannelEntry{anyRecord()},
                                               .subject = DIR_QUERY_DETAILS});
                return lists.post(DirectoryTextRequest{.entry = anyRecord(),
                                                       .list = anyList(),
                                                       .channel = ChannelEntry{anyRecord()},
                                                       .text = {static_cast<uint16_t>(any(160))}});
        }
        osMsg_Send(TASK_ID_PERS, UserDirectoryNotice{{.locate = true, .item = anyRecord()}});
        osMsg_Send(TASK_ID_PERS, PeerSearchNotice{.found = anySlot(), .searching = below(2) == 0});
        lists.post(ScanMembersChanged{});
    };
    // What the selections have begun ends on the first channel.
    const auto settle = [&] {
        for (uint8_t slot = 0; slot < LIST_SLOTS; slot++) lists.ask(ListCloseRequest{.slot = slot});
        lists.ask(ChannelDial{.zone = 1, .channel = 1});
        sim_RunFor(120'000);
        return osHeap_statistics.blocks;
    };
    const auto play = [&](int rounds) {
        while (rounds-- > 0) {
            {
                const SchedulerLock lock;
                for (uint32_t count = 1 + below(4); count > 0; count--) postOne();
            }
            sim_RunFor(below(4) * 10);
            lists.forget();
        }
        return settle();
    };
    const uint32_t blocks = play(1500);  // modules make their timers when they are first used
    EXPECT_EQ(play(1500), blocks);
    EXPECT_EQ(slotsInUse(), slotsBefore);
}

TEST(Lists, WithoutAPersonalityAllAreEmpty) {
    SimLists lists;
    for (uint32_t type = 0; type < 63; type++) {
        if (type == LIST_DIRECTORY_TEAMS || type == LIST_USER_DIRECTORY) continue;
        const std::string items = lists.items({.type = static_cast<ListType>(type)});
        EXPECT_TRUE(items == "" || items == "refused") << type << ": " << items;
    }
    EXPECT_EQ(lists.items({.type = LIST_USER_DIRECTORY}), "[(Empty)]");
}

TEST(Lists, NamesHaveTheirZonesLettersWhenChannelsHaveSeveralPositions) {
    Personality radio = pages_Default();
    radio.set(channelPosition_spokenName, 1, 0, 0);
    sim_StartDatabases(radio);
    const struct {
        uint16_t zone;
        const char* text;
    } cases[] = {{0, "?: X"}, {1, "A: X"}, {26, "Z: X"}, {27, "AA: X"}, {52, "AZ: X"}};
    for (const auto& row : cases) {
        char text[8];
        listProv_PrefixText("X", row.zone, text);
        EXPECT_STREQ(text, row.text);
    }
}
