// The directories as lists: the programmed one, its teams, and the user's own one, sorted by name.
// A list is made for a channel, or for the trunked system in use, and shows the entries that can be
// reached from there. In the task PERS.
#pragma once
#include "pers/directory/dirRec.h"
#include "pers/lists/list.h"
#include "storage/config/channelNumbers.h"

struct DirContext {  // what a list is made for; on a trunked system only the first three count
    DirectoryCallType callType;
    uint32_t flags;  // DirectoryFlags, without those that the channel has no use for
    uint8_t team;    // 0: all

    ChannelEntry channel;
    uint16_t profile;  // PARAM_NO_RECORD: there is no such channel
    bool isDmr;
    uint16_t zone;
    uint32_t ownUnit;
    uint16_t groupList;
    uint16_t contactList;
    uint16_t shortNameList;
    uint16_t statusList;
    uint16_t functionList;
};
DirContext dirList_Init(uint32_t options, ChannelEntry channel);  // of dirList_Options()

enum DirVisibility : uint8_t {
    DIR_HIDDEN,
    DIR_SHOWN_BY_BINDING,
    DIR_SHOWN_BY_ADDRESS,
    DIR_SHOWN_BY_TARGET,
};
DirVisibility dirList_Classify(const DirContext& context, DirEntry entry);

// --- Lists

struct DbListCursor : ListRangeState {
    ListType list;
    DirContext context;
};

ListProvider dirList_Create(uint32_t options, ListType list, ChannelEntry channel);
bool dirList_IsShown(const ListProviderState& state);
DirEntry dirList_RecordIndex(const ListProviderState& state);  // PARAM_NO_RECORD in an empty list

// Position 0 is "All", any other the record before it of table team. While the list looks which
// teams have an entry to show, it is pending; listSvc_FinishOpen() is called afterwards.
ListProvider dirList_CreateGroups(const ListKey& key, uint32_t options, ChannelEntry channel,
                                  bool* pending);
bool dirList_GroupFilter(const ListProviderState& state);

// --- Names

enum DirTextResult : uint8_t { DIR_NO_NAME, DIR_NAME, DIR_NAME_AND_GROUP };
// The team's name follows on a second line, if it fits.
DirTextResult dirList_EntryText(DirEntry entry, bool withGroup, std::span<char> text);
uint8_t dirList_GroupPositionOf(uint8_t team);  // 0: there is none
bool dirList_GroupName(uint8_t position, std::span<char> text);
