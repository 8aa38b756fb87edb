// What each type of list holds, and what acting on its items asks of the radio.
#include "pers/lists/listSvc.h"

#include <gtest/gtest.h>

#include "bluetooth/devices/btDeviceList.h"
#include "gps/reports/remoteUnits.h"
#include "pers/channel/channelSettings.h"
#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/chainLists.h"
#include "pers/lists/listSel.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/zones.h"
#include "sim/testing/simLists.h"

namespace {

enum : uint16_t { SCAN, VOTING };  // the default scan lists

// Opens the list, acts on the item so far from its cursor, and gives the message that follows.
template <class Result, class Request>
Result act(SimLists& lists, ListOpenRequest list, Request request) {
    request.slot = lists.open(list);
    lists.ask(request);
    const std::optional<Result> result = lists.take<Result>();
    EXPECT_TRUE(result) << "list " << list.type;
    lists.ask(ListCloseRequest{.slot = request.slot});
    return result.value_or(Result{});
}

void hearUnit(uint32_t unit) { gps_StoreUnitText(unit, "", "$GPRMC"); }

}  // namespace

TEST(ListTypes, ZonesAndChannelsFollowWhatIsSelected) {
    SimLists lists(pages_Default());
    const uint8_t zones = lists.open({.type = LIST_ZONES});
    const uint8_t channels = lists.open({.type = LIST_CHANNELS});
    EXPECT_EQ(lists.read({.slot = zones, .rows = 3}), "Local*, Digital, Region");
    EXPECT_EQ(lists.items(channels), "[Simplex*], Repeater, CTCSS, DCS, Selective, Scan");

    lists.ask(ListSelectRequest{.slot = channels, .move = 9});
    EXPECT_EQ(lists.take<ListSelectAnswer>().value().result, LIST_FAILED);
    EXPECT_FALSE(lists.take<ChannelRequest>());
    lists.ask(ListSelectRequest{.slot = channels, .move = 2});
    EXPECT_TRUE(lists.take<ListSelectAnswer>().value().done);
    sim_RunFor(500);
    EXPECT_EQ(lists.read({.slot = channels, .rows = 3}), "Simplex, Repeater, CTCSS*");
    EXPECT_EQ(lists.items({.type = LIST_CHANNEL_NUMBERS}), "1, 2, [3*], 4, 5, 11");

    lists.ask(ChannelDial{.zone = 1, .channel = 4});  // by somebody else
    sim_RunFor(500);
    EXPECT_EQ(lists.items({.type = LIST_CHANNEL_NUMBERS}), "1, 2, 3, [4*], 5, 11");

    lists.ask(ListSelectRequest{.slot = zones, .move = 2});
    EXPECT_EQ(lists.take<ListChangedNotice>().value().slot, channels);
    sim_RunFor(500);
    EXPECT_EQ(lists.items(channels), "[Region A*], Region B, Region C, Voting");
}

TEST(ListTypes, AListToVoteOverIsSelectedInPlaceOfAChannelAndAScanOnTopOfOne) {
    SimLists lists(pages_Default());
    lists.ask(ScanBegins{.list = VOTING, .entry = PARAM_NO_RECORD, .scanEntry = PARAM_NO_RECORD});
    EXPECT_EQ(lists.items({.type = LIST_CHANNELS}), "Region A, Region B, Region C, [Voting*]");
    lists.ask(ScanBegins{.list = SCAN, .entry = 2, .scanEntry = 2});
    EXPECT_EQ(lists.items({.type = LIST_CHANNEL_NUMBERS}), "1, [2*], 3, 4, 5, 11");
}

TEST(ListTypes, ZonesAreSteppedThroughUpToTheirEnd) {
    SimLists lists(pages_Default());
    EXPECT_FALSE(listSel_StepEntry(lists.client, false));
    EXPECT_TRUE(listSel_StepEntry(lists.client, true));
    sim_RunFor(500);
    EXPECT_EQ(lists.take<ChannelRequest>().value().entry, SIM_CHANNEL_DMR);
}

TEST(ListTypes, ScanListsAndTheirMembers) {
    Personality radio = pages_Default();
    radio.set(scanList_priority1, SCAN, 0, SCAN_LIST_PRIORITY1_FIXED);
    radio.set(scanList_priorityChannel1, SCAN, 0, 2);
    radio.set(scanList_talkOn, SCAN, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
    radio.set(scanList_talkChannel, SCAN, 0, 3);
    SimLists lists(radio);
    const struct {
        ListType type;
        std::string items;
    } cases[] = {
        {LIST_SCAN_LISTS_TO_START, "[Scan]"},
        {LIST_SCAN_MEMBERS, "[Simplex], Repeater, CTCSS"},
        {LIST_SCAN_PRIORITY1, "Simplex, [Repeater], CTCSS"},
        {LIST_SCAN_PRIORITY2, "[Simplex], Repeater, CTCSS"},
        {LIST_SCAN_TALK_CHANNEL, "Simplex, Repeater, [CTCSS]"},
        {LIST_SCAN_REMOVABLE, "[Simplex]"},
        {LIST_SCAN_NON_MEMBERS, "[DCS], Selective"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(lists.items({.type = row.type, .option = SCAN}), row.items);
    EXPECT_EQ(lists.items({.type = LIST_SCAN_MEMBERS, .option = 299}), "");

    EXPECT_EQ(act<ScanListQuery>(lists, {.type = LIST_SCAN_LISTS}, ListCommandRequest{}).list,
              SCAN);
    EXPECT_EQ(
        act<ScanMemberNotice>(lists, {.type = LIST_SCAN_PRIORITY1}, ListCommandRequest{.move = 1})
            .member,
        3);
    lists.ask(ListSelectRequest{.slot = lists.open({.type = LIST_SCAN_ZONES}), .move = 1});
    EXPECT_EQ(lists.items({.type = LIST_SCAN_NON_MEMBERS}), "[DMR direct], DMR repeater");
    EXPECT_EQ(
        act<ScanMemberNotice>(lists, {.type = LIST_SCAN_NON_MEMBERS}, ListCommandRequest{}).member,
        SIM_CHANNEL_DMR);
}

TEST(ListTypes, NobodyAddsAHiddenChannelToAScanListThatWouldNotLetHimRemoveIt) {
    constexpr uint16_t WITH_DCS = 4;
    Personality radio = pages_Default();
    radio.set(channel_hidden, WITH_DCS, 0, 1);
    SimLists lists(radio);
    EXPECT_EQ(lists.items({.type = LIST_SCAN_NON_MEMBERS, .option = SCAN}), "[Selective]");
}

TEST(ListTypes, GroupsContactsAndStatusesOfADmrChannel) {
    Personality radio = pages_Default(2);  // unit 2002, which is no contact of its own
    radio.set(status_symbol, 0, 0, 0);
    radio.set(contact_unit, 3, 0, 2004);
    radio.set(contact_list, 3, 0, 1);
    const uint16_t contacts = sim_AddRing(radio, LIST_ITEM_KIND_CONTACT, {"Self", "Ann", "Bob"}, 1);
    radio.set(contactRoot_head, 0, 0, sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {""}, contacts));
    SimLists lists(radio);
    osMsg_Call<profSet_ApplyChannel>(TASK_ID_PERS, SIM_CHANNEL_DMR);
    const auto on = [](ListType type, uint32_t option = 0) {
        return ListOpenRequest{.type = type, .option = option, .channel = SIM_CHANNEL_DMR};
    };

    EXPECT_EQ(act<ChannelValue>(lists, on(LIST_GROUPS), ListSelectRequest{.move = 2}).value, 3);
    EXPECT_EQ(lists.items(on(LIST_GROUPS)), "Group 101, Group 102, [Group 103]");

    EXPECT_EQ(lists.items({.type = LIST_CONTACTS, .channel = SIM_CHANNEL_ANALOG}), "");
    const ListOpenRequest withAll = on(LIST_CONTACTS, LIST_CONTACTS_WITH_ALL);
    EXPECT_EQ(lists.items(withAll), "[], Ann, Bob");
    EXPECT_EQ(act<ContactChosen>(lists, withAll, ListCommandRequest{.move = 1}).unit, 2003u);
    EXPECT_EQ(act<CallTypeStart>(lists, withAll, ListSelectRequest{}).value, 0u);
    EXPECT_EQ(act<CallTypeStart>(lists, withAll, ListSelectRequest{.move = 2}).value, 2004u);
    EXPECT_EQ(lists.items(on(LIST_CONTACTS)), "Ann, [Bob]");

    listProv_SetHooksB([](ChannelEntry) -> uint16_t { return 2; },
                       [](ChannelEntry) -> uint16_t { return 0; });
    EXPECT_EQ(lists.items(on(LIST_STATUSES)), "Busy, [Finished]");
    EXPECT_EQ(act<StatusChoice>(lists, on(LIST_STATUSES), ListSelectRequest{.move = -1}).entry, 1);
}

TEST(ListTypes, StoredCallsAreUpToThreeListsInARow) {
    Personality radio = pages_Default();
    radio.set(selectiveCall_callRing, 1, 0, sim_AddRing(radio, 6, {"S1", "S2"}));
    radio.set(channel_callRing, SIM_CHANNEL_SELECTIVE, 0, sim_AddRing(radio, 5, {"C1"}));
    radio.set(profile_dtmfStatusRing, 2, 0, sim_AddRing(radio, 14, {"P1"}, 7));
    radio.set(profile_dtmfStatusRing, 1, 0, sim_AddRing(radio, 14, {"no digits"}, 7));
    radio.set(channelCall_channel, 0, 0, SIM_CHANNEL_DMR);
    radio.set(listCall_entry, 0, 0, 1);
    radio.set(entry_preset, 1, 0, 8);
    radio.set(entry_preset, 0, 0, 9);
    SimLists lists(radio);
    const ListOpenRequest selective{.type = LIST_STORED_CALLS, .channel = SIM_CHANNEL_SELECTIVE};
    const ListOpenRequest dmr{.type = LIST_STORED_CALLS, .channel = SIM_CHANNEL_DMR};
    EXPECT_EQ(lists.items(selective), "[S1], S2, C1, P1");
    EXPECT_EQ(lists.items({.type = LIST_STORED_CALLS, .channel = SIM_CHANNEL_ANALOG}), "");
    EXPECT_EQ(lists.items(dmr), "[Workshop], Base");
    const struct {
        ListOpenRequest list;
        int16_t move;
        uint32_t source;
        uint16_t number;
    } cases[] = {{selective, 1, 1, 1},
                 {selective, 2, 0, 0},
                 {selective, 3, 2, 7},
                 {dmr, 0, 1, 8},
                 {dmr, 1, 0, 9}};
    for (const auto& row : cases) {
        const auto call =
            act<ListItemDetail>(lists, row.list, ListCommandRequest{.move = row.move});
        EXPECT_EQ(std::pair(call.detailKind, call.number), std::pair(row.source, row.number));
    }
}

TEST(ListTypes, TonePresetsShowTheChannelsOwnTonesOnlyWhereTheyAreNone) {
    Personality radio = pages_Default();
    radio.set(listRoot_first, 23, 0, sim_AddRing(radio, 23, {"", "Low", "High"}));
    radio.set(tonePreset_receiveTone, 1, 0, 1);
    radio.set(tonePreset_receiveTone, 2, 0, 2);
    SimLists lists(radio);
    const struct {
        ChannelTonesNotice tones;
        std::string items;
    } cases[] = {
        {{.receiveTone = 2}, "Low, [High]"},
        {{.receiveTone = 9}, "[Unknown Pair], Low, High"},
        {{.overridden = true, .receiveTone = 1}, "Original, [Low], High"},
    };
    for (const auto& row : cases) {
        lists.ask(row.tones);
        EXPECT_EQ(lists.items({.type = LIST_TONE_PRESETS}), row.items);
    }
    const auto chosen = act<TonePresetNotice>(lists, {.type = LIST_TONE_PRESETS},
                                              ListCommandRequest{.move = 1, .command = 4});
    EXPECT_EQ(chosen.preset, 2);
    EXPECT_EQ(chosen.entry, 4);
}

TEST(ListTypes, StatusDigitsAreThoseThatTheCallsCanCarry) {
    Personality radio = pages_Default();
    std::vector<std::string> codes(101, "None");
    radio.set(listRoot_first, 10, 0, sim_AddRing(radio, LIST_ITEM_KIND_TEXT, codes));
    radio.set(selectiveCall_showNames, 1, 0, 1);
    radio.set(selectiveCall_sendFormat, 1, 11, 2);  // one status digit
    radio.records.at(table_codeText).resize(2);
    radio.set(codeText_code, 0, 0, 3);
    radio.set(codeText_code, 1, 0, 33);
    radio.set(codeTemplate_text, 0, "Lunch (%0)");
    radio.records.at(table_callLevel).clear();
    SimLists lists(radio);
    ListOpenRequest list{.type = LIST_CALL_LEVELS, .channel = SIM_CHANNEL_SELECTIVE};
    EXPECT_EQ(lists.items(list), "Lunch (3), [None*]");
    EXPECT_EQ(act<ListValueAnswer>(lists, list, ListCommandRequest{.move = -1}).value, 3);
    list.type = LIST_PLAIN_CALL_LEVELS;
    EXPECT_EQ(lists.items(list), "[Lunch (3)]");

    list.type = LIST_CALL_LEVELS;
    const uint8_t shown = lists.open(list);
    lists.ask(CallLevelNotice{.level = 3, .channel = SIM_CHANNEL_SELECTIVE});
    EXPECT_EQ(lists.take<ListChangedNotice>().value().slot, shown);
    EXPECT_EQ(lists.items(shown), "[Lunch (3)*], None");
}

TEST(ListTypes, ShortTablesOfThePersonality) {
    Personality radio = pages_Default();
    const auto under = [&](uint16_t ring) {
        return sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {""}, ring);
    };
    const uint16_t dmr = 3;
    radio.set(profile_remoteList, dmr, 0, 1);
    radio.set(remoteRoot_head, 0, 0, under(sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {"Gate"})));
    radio.set(remoteFunction_text, 0, "Open the gate");
    radio.set(shortNameRoot_head, 0, 0,
              under(sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {"Desk", "Yard"})));
    radio.set(shortName_text, 1, "0815");
    const uint16_t zones = sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {"East", "West"});
    radio.set(timeZone_name, 0, 0, zones);
    radio.set(timeZone_name, 1, 0, zones + 1);
    radio.set(ioLine_function, 0, 0, 57);
    SimLists lists(radio);

    const auto text =
        act<TextNotice>(lists, {.type = LIST_STORED_TEXTS, .channel = SIM_CHANNEL_DMR},
                        ListCommandRequest{.command = 2});
    EXPECT_EQ(std::string(text.text.text, text.text.length), "Open the gate");
    const ListOpenRequest names{.type = LIST_SHORT_NAMES, .channel = SIM_CHANNEL_DMR};
    EXPECT_STREQ(act<LinkCallRequest>(lists, names, ListSelectRequest{.move = 1}).text, "0815");
    EXPECT_EQ(lists.items(names), "Desk, [Yard]");
    lists.ask(ListSelectRequest{.slot = lists.open({.type = LIST_TIME_ZONES}), .move = 1});
    EXPECT_EQ(lists.items({.type = LIST_TIME_ZONES}), "East, [West]");
    EXPECT_EQ(lists.items({.type = LIST_IO_LINES}), "[AUX_GPI1]");
}

TEST(ListTypes, ASearchForDevicesStaysOnTheOneThatIsLookedAt) {
    SimLists lists(pages_Default());
    const uint8_t slot = lists.open({.type = LIST_BLUETOOTH_FOUND});
    EXPECT_EQ(lists.items(slot), "[s]");
    sim_RunFor(3000);  // until it has begun
    const struct {
        const char* seen;
        bool searching;
        std::string items;
    } steps[] = {{"Car", true, "[Car], s"},
                 {"Desk", true, "Desk, [Car], s"},
                 {"Desk", false, "Desk, [Car]"}};
    bt_DeviceAdd({.address = 1}, "Desk");  // from an earlier search
    for (const auto& step : steps) {
        bt_DeviceSeen(step.seen[0] == 'D' ? 1 : 2, step.seen);
        osMsg_Send(TASK_ID_PERS, PeerSearchNotice{.searching = step.searching});
        EXPECT_EQ(lists.items(slot), step.items);
    }
    for (BtDeviceRecord& device : bt_Devices()) device.visible = false;  // a search begins anew
    osMsg_Send(TASK_ID_PERS, PeerSearchNotice{});
    lists.ask(ListSelectRequest{.slot = slot});
    EXPECT_EQ(lists.items(slot), "");
}

TEST(ListTypes, HeardUnitsMoveButTheListStaysOnTheOneThatIsLookedAt) {
    SimLists lists(pages_Default());
    const auto itemsAfter = [&](uint8_t slot, std::initializer_list<uint32_t> heard) {
        for (const uint32_t unit : heard) {
            sim_RunFor(1000);
            osMsg_Call<hearUnit>(TASK_ID_PERS, unit);
        }
        sim_RunFor(50);
        return lists.items(slot);
    };
    const uint8_t slot = lists.open({.type = LIST_HEARD_UNITS});
    EXPECT_EQ(itemsAfter(slot, {2002, 2003}), "2003, [2002]");
    EXPECT_EQ(itemsAfter(slot, {2004}), "2004, 2003, [2002]");
    EXPECT_EQ(itemsAfter(slot, {2002}), "[2002], 2004, 2003");
    lists.ask(ListReadRequest{.slot = slot, .origin = LIST_FROM_LAST, .move = -1, .rows = 1});
    EXPECT_EQ(itemsAfter(slot, {}), "2002, [2004], 2003");
    lists.ask(PositionRequest{.subject = POSITION_FORGET, .value = 2004});
    EXPECT_EQ(lists.items(slot), "2002, [2003]");
}
