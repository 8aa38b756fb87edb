// The programmed directory: what is shown where, and what calling and writing ask of the radio.
#include "pers/directory/dirReq.h"

#include <gtest/gtest.h>

#include "pers/core/persEvents.h"
#include "pers/directory/dirLookup.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/listSel.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/zones.h"
#include "sim/testing/simLists.h"

namespace {

enum : uint16_t { BASE, WORKSHOP, HOME };  // the default entries
constexpr uint16_t DMR_PROFILE = 3;

ListOpenRequest directory(ChannelEntry channel, uint32_t options = dirList_Options()) {
    return {.type = LIST_DIRECTORY, .option = options, .channel = channel};
}

uint16_t addEntry(Personality& radio, const char* name, uint8_t team = 0) {
    const auto entry = static_cast<uint16_t>(radio.records.at(table_entry).size());
    radio.set(entry_name, entry, 0, sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {name}));
    radio.set(entry_team, entry, 0, team);
    return entry;
}

// Behind all others in the order of the table.
uint16_t addAddress(Personality& radio, uint16_t entry, ParamEntryAddressKind kind) {
    const auto address = static_cast<uint16_t>(radio.records.at(table_entryAddress).size());
    radio.set(entryAddress_kind, address, 0, kind);
    radio.set(entryAddress_entry, address, 0, entry);
    radio.set(entryAddress_contactList, address, 0, 1);
    radio.set(entryAddress_unit, address, 0, 3000 + address);
    radio.set(entry_address, entry, 0, address);
    return address;
}

DirectoryDetails detailsOf(SimLists& lists, uint16_t entry, ChannelEntry channel) {
    lists.ask(DirectoryEntryQuery{.options = dirList_Options(),
                                  .entry = entry,
                                  .channel = channel,
                                  .subject = DIR_QUERY_DETAILS});
    return lists.take<DirectoryDetails>().value();
}

DirectoryCallRequest callOf(uint16_t entry, DirectoryCallType type = DIR_CALL_DEFAULT,
                            DirectoryAddressing addressing = DIR_BY_ADDRESS) {
    return {.callType = type,
            .list = LIST_DIRECTORY,
            .entry = entry,
            .addressing = addressing,
            .channel = SIM_CHANNEL_DMR,
            .reportsFailure = true};
}

}  // namespace

TEST(Directory, ShowsWhatCanBeReachedFromTheChannel) {
    Personality radio = pages_Default();
    radio.set(entry_hidden, addEntry(radio, "Secret"), 0, 1);
    radio.set(entryAddress_contactList,
              addAddress(radio, addEntry(radio, "Foreign"), ENTRY_ADDRESS_KIND_UNIT), 0, 2);
    SimLists lists(radio);
    const uint32_t ownZone = dirList_Options(DIR_SHOW_ALL & ~DIR_SHOW_OTHER_ZONES);
    const struct {
        ListOpenRequest list;
        std::string items;
    } cases[] = {
        {directory(SIM_CHANNEL_ANALOG), "[Home/Team]"},
        {directory(SIM_CHANNEL_DMR), "[Base/Team], Workshop/Team, Home/Team"},
        {directory(SIM_CHANNEL_DMR, ownZone), "[Base/Team], Workshop/Team"},
        {directory(SIM_CHANNEL_DMR, dirList_Options(DIR_SHOW_GROUPS, DIR_CALL_DEFAULT, 1)),
         "[Workshop]"},
        {directory(SIM_CHANNEL_DMR, 0), ""},
    };
    for (const auto& row : cases) EXPECT_EQ(lists.items(row.list), row.items);
}

TEST(Directory, TeamsWithoutAnEntryToShowAreLeftOutAlsoAfterALongScan) {
    Personality radio = pages_Default();
    for (const uint8_t id : {2, 3}) {
        radio.set(team_id, id - 1, 0, id * 10);
        radio.set(team_name, id - 1, 0,
                  sim_AddRing(radio, LIST_ITEM_KIND_TEXT, {id == 2 ? "Far" : "Late"}));
    }
    radio.set(entry_team, 449, 0, 30);
    radio.set(entry_address, 449, 0, 0);
    radio.set(entry_team, 300, 0, 20);
    radio.set(entry_hidden, 300, 0, 1);
    SimLists lists(radio);
    {
        const SchedulerLock lock;
        lists.post(ListOpenRequest{
            .type = LIST_DIRECTORY_TEAMS, .option = dirList_Options(), .channel = 1});
        lists.post(ListOpenRequest{.type = LIST_DIRECTORY_TEAMS, .channel = 1});
    }
    sim_RunFor(100);
    EXPECT_TRUE(lists.take<ListPendingNotice>());
    const uint8_t first = lists.take<ListOpenAnswer>().value().slot;
    const uint8_t second = lists.take<ListOpenAnswer>().value().slot;
    EXPECT_EQ(lists.items(std::min(first, second)), "[All], Team, Late");
    EXPECT_EQ(lists.items(std::max(first, second)), "[All]");
    lists.ask(ListCommandRequest{.slot = std::min(first, second), .move = 2});
    EXPECT_EQ(lists.take<DirectoryDetails>().value().team, 30);
}

TEST(Directory, EachKindOfAddressHasItsDetailsAndItsCall) {
    Personality radio = pages_Default();
    const uint16_t status = addEntry(radio, "Report");
    uint16_t address = addAddress(radio, status, ENTRY_ADDRESS_KIND_STATUS);
    radio.set(entryAddress_statusList, address, 0, 1);
    radio.set(entryAddress_status, address, 0, 2);
    radio.set(entryAddress_statusTo, address, 0, DIR_PARTY_GROUP);
    radio.set(entryAddress_groupList, address, 0, 1);
    radio.set(entryAddress_number, address, 0, 102);
    const uint16_t function = addEntry(radio, "Gate");
    address = addAddress(radio, function, ENTRY_ADDRESS_KIND_FUNCTION);
    radio.set(entryAddress_functionTo, address, 0, DIR_PARTY_UNIT);
    radio.set(remoteFunction_key, 0, 0, 1);
    radio.set(remoteFunction_text, 0, "Open");
    radio.set(profile_remoteList, DMR_PROFILE, 0, 1);
    SimLists lists(radio);

    DirectoryDetails details = detailsOf(lists, BASE, SIM_CHANNEL_DMR);
    EXPECT_TRUE(details.complete && details.itemClass == DIR_ITEM_UNIT);
    EXPECT_EQ(std::string(details.addressText.text, details.addressText.length), "2002");
    EXPECT_STREQ(details.teamName.text, "Team");
    EXPECT_STREQ(detailsOf(lists, BASE, SIM_CHANNEL_ANALOG).name.text, "");
    EXPECT_EQ(detailsOf(lists, WORKSHOP, SIM_CHANNEL_DMR).number, 101u);
    EXPECT_EQ(detailsOf(lists, HOME, SIM_CHANNEL_DMR).receiveHz, 440'100'000u);
    details = detailsOf(lists, status, SIM_CHANNEL_DMR);
    EXPECT_EQ(std::string(details.statusName.text) + " to " + details.partyName.text,
              "Busy to Group 102");

    lists.ask(callOf(BASE, DIR_CALL_CHECK));
    const auto start = lists.take<CallTypeStart>().value();
    EXPECT_EQ(std::pair(start.callType, start.value), std::pair(3u, 2002u));
    lists.ask(callOf(WORKSHOP));
    EXPECT_EQ(lists.take<ChannelValue>().value().value, 1);
    lists.ask(callOf(status));
    const auto sent = lists.take<CallTypeRequest>().value();
    EXPECT_TRUE(sent.group && sent.number == 102 && sent.status == 2);
    lists.ask(callOf(function));
    const auto text = lists.take<TextSendRequest>().value();
    EXPECT_EQ(std::string(text.text.text, text.text.length), "Open");
    EXPECT_EQ(text.number, 3000u + address);
    lists.ask(callOf(HOME));
    EXPECT_EQ(lists.take<ChannelRequest>().value().entry, 1u);

    for (const auto& refused : {callOf(BASE, DIR_CALL_NONE_17), callOf(BASE, DIR_CALL_BROADCAST),
                                callOf(99), callOf(BASE, DIR_CALL_DEFAULT, DIR_BY_PRESET)}) {
        lists.ask(refused);
        EXPECT_FALSE(lists.take<CallTypeStart>());
        EXPECT_EQ(lists.take<SendOutcome>().value().value, CALL_TO_NOBODY);
    }
}

TEST(Directory, APttKeyCallsTheEntryThatItsChannelNames) {
    Personality radio = pages_Default();
    radio.set(channel_talkKeyTarget, SIM_CHANNEL_DMR, 0, BASE);
    radio.set(channel_talkKeyTarget, SIM_CHANNEL_DMR + 1, 0, WORKSHOP);
    radio.set(channel_talkKeyTarget, SIM_CHANNEL_ANALOG, 0, 99);
    SimLists lists(radio);
    static int mayTalk;
    const CallCompletion done = [](CallOutcome, CallFailure) { mayTalk++; };
    EXPECT_FALSE(dirReq_CallProgrammedEntry(SIM_CHANNEL_ANALOG, done));
    EXPECT_TRUE(dirReq_CallProgrammedEntry(SIM_CHANNEL_DMR + 1, done));
    EXPECT_EQ(mayTalk, 1);  // a group needs no call
    EXPECT_TRUE(dirReq_CallProgrammedEntry(SIM_CHANNEL_DMR, done));
    EXPECT_EQ(lists.take<CallTypeStart>().value().done, done);
}

TEST(Directory, APresetIsShownWithItsTonesAndRunByItsHook) {
    Personality radio = pages_Default();
    const uint16_t entry = addEntry(radio, "Pager");
    radio.set(entry_preset, entry, 0, 0);
    radio.set(preset_kind, 0, 0, DIR_TARGET_CHANNEL);
    radio.set(preset_channel, 0, 0, SIM_CHANNEL_SELECTIVE);
    radio.set(preset_sends, 0, 0, DIR_SENDS_SELECTIVE_CALL);
    radio.set(preset_operation, 0, 0, 1);
    SimLists lists(radio);
    for (const uint16_t channel : {SIM_CHANNEL_ANALOG, SIM_CHANNEL_DMR}) {
        const DirectoryDetails details = detailsOf(lists, entry, ChannelEntry{channel});
        EXPECT_TRUE(details.addressing == DIR_BY_PRESET && details.itemClass == DIR_ITEM_TONES);
        EXPECT_TRUE(std::string(details.addressText.text).starts_with("11345"));
        EXPECT_STREQ(details.referenceName.text, "Selective");
    }

    static int preset = -1;
    dirReq_SetTargetCallHook(
        [](ChannelEntry, uint16_t run, uint16_t, uint32_t, Requester) { preset = run; });
    lists.ask(callOf(entry, DIR_CALL_DEFAULT, DIR_BY_PRESET));
    EXPECT_EQ(preset, 0);
}

TEST(Directory, ATextGoesToTheEntrysAddressAndIsCutBetweenCharacters) {
    SimLists lists(pages_Default());
    DirectoryTextRequest request{
        .entry = WORKSHOP, .list = LIST_DIRECTORY, .channel = SIM_CHANNEL_DMR, .text = {200}};
    memset(request.text.text, 'x', sizeof request.text.text);
    request.text.text[159] = '\xC3';
    lists.ask(request);
    const auto send = lists.take<TextSendRequest>().value();
    EXPECT_TRUE(send.addressKind == TEXT_TO_GROUP && send.number == 101);
    EXPECT_EQ(send.text.length, 159);
    EXPECT_STREQ(lists.take<TextResult>().value().receiver.name.text, "Workshop\nTeam");

    request.entry = HOME;
    lists.ask(request);
    EXPECT_FALSE(lists.take<TextSendRequest>());
    EXPECT_EQ(lists.take<TextResult>().value().outcome, TEXT_REFUSED);
}

TEST(Directory, OnATrunkedSystemEntriesAreItsBindings) {
    Personality radio = pages_Default();
    radio.set(radio_startsTrunked, 0, 0, 1);
    // The user has the workshop's group as well: for emergencies.
    radio.set(userEntry_name, 4, "Alarm");
    radio.set(userTrunk_system, 4, 0, 1);
    radio.set(userTrunk_kind, 4, 0, ENTRY_TRUNK_KIND_GROUP);
    radio.set(userTrunk_prefix, 4, 0, 1);
    radio.set(userTrunk_unit, 4, 0, 6000);
    radio.set(userTrunk_callKind, 4, 0, TRUNK_KIND_EMERGENCY);
    SimLists lists(radio);
    osMsg_Call<listSel_SetUnitSelector>(TASK_ID_PERS, 1);
    EXPECT_EQ(lists.items(directory(0)), "[Base/Team], Workshop/Team");
    EXPECT_EQ(lists.items(directory(0, dirList_Options(0, DIR_CALL_BROADCAST))), "[Workshop/Team]");

    lists.ask(callOf(WORKSHOP, DIR_CALL_BROADCAST, DIR_BY_BINDING));
    const auto call = lists.take<TrunkCallRequest>().value();
    EXPECT_EQ(call.flags, TRUNK_CALL_GROUP | TRUNK_CALL_BROADCAST);
    EXPECT_TRUE(call.address.prefix == 1 && call.address.ident == 6000);
    lists.ask(DirectoryStatusRequest{.entry = BASE, .list = LIST_DIRECTORY, .status = 5});
    EXPECT_EQ(lists.take<TrunkStatusSend>().value().address.ident, 201);

    const struct {
        TrunkParty party;
        std::string name;
    } callers[] = {
        {{1, 201, true}, "Base"},
        {{1, 201, false}, ""},
        {{0, 2002, true}, ""},  // of the other system
        {{1, 6000, false, TRUNK_CALL_GROUP}, "Workshop"},
        {{1, 6000, false, TRUNK_CALL_GROUP | TRUNK_CALL_EMERGENCY}, "Alarm"},
    };
    for (const auto& row : callers) {
        char name[40];
        uint16_t position = 0;
        EXPECT_EQ(dirLookup_NameForAddress(row.party, {}, &position, name), !row.name.empty());
        EXPECT_EQ(name, row.name);
    }
}
