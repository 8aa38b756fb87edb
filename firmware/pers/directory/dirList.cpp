#include "pers/directory/dirList.h"

#include <strings.h>

#include <algorithm>
#include <bitset>
#include <cstring>

#include "pers/core/modes.h"
#include "pers/lists/dbList.h"
#include "pers/lists/listSel.h"
#include "pers/lists/listSvc.h"
#include "platform/osHeap.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr unsigned ENTRIES_PER_TURN = 200;

const DbListCursor& cursorOf(const ListProviderState& state) {
    return static_cast<const DbListCursor&>(state);
}

// --- Which entries are shown

uint32_t dirList_PruneFlags(const DirContext& context) {
    const auto unless = [](bool isOfUse, uint32_t flags) { return isOfUse ? 0 : flags; };
    if (!context.isDmr) {
        return context.flags &
               ~(DIR_SHOW_UNITS | DIR_SHOW_GROUPS | DIR_SHOW_SHORT_NAMES | DIR_SHOW_STATUSES |
                 unless(dirRec_NetworkOption(context.profile),
                        DIR_SHOW_CODES | DIR_SHOW_FUNCTIONS));
    }
    return context.flags &
           ~(DIR_SHOW_CODES | unless(context.contactList != 0, DIR_SHOW_UNITS) |
             unless(context.shortNameList != 0, DIR_SHOW_SHORT_NAMES) |
             unless(paramDb_ReadOr(profile_statusAllowed, context.profile), DIR_SHOW_STATUSES) |
             unless(paramDb_ReadOr(profile_textAllowed, context.profile), DIR_SHOW_FUNCTIONS));
}

bool bindingServes(DirectoryCallType type, const DirBinding& binding) {
    if (binding.kind == ENTRY_TRUNK_KIND_NONE) return false;
    const auto isOneOf = [&](auto... types) { return ((type == types) || ...); };
    if (isOneOf(DIR_CALL_DEFAULT, DIR_CALL_CHOSEN, DIR_CALL_NONE_18, DIR_CALL_NONE_19)) return true;
    if (isOneOf(DIR_CALL_TEXT, DIR_CALL_STATUS, DIR_CALL_PRIORITY, DIR_CALL_EMERGENCY)) {
        return binding.kind != ENTRY_TRUNK_KIND_TEXT;
    }
    if (isOneOf(DIR_CALL_BROADCAST, DIR_CALL_CONFERENCE)) {
        return binding.kind == ENTRY_TRUNK_KIND_GROUP;
    }
    sysErr_Record(728, type);
    return false;
}

// One whose place has gone is shown, so that the user can change or delete it.
bool placeIsShown(const DirContext& context, const DirAddress& address) {
    if (!address.isPlace() || !(context.flags & DIR_SHOW_CHANNELS)) return false;
    const uint16_t place = dirRec_AddressRef(address);
    return context.flags & DIR_SHOW_OTHER_ZONES || place == NONE ||
           dirRec_ZoneOf(address.kind == ENTRY_ADDRESS_KIND_SCAN_LIST, place) == context.zone;
}

bool partyIsKnown(const DirContext& context, const DirAddress& address, DirParty party) {
    switch (party) {
        case DIR_PARTY_ALL:
            return true;
        case DIR_PARTY_GROUP:
            return dirRec_Kind3Value(address) == context.groupList;
        case DIR_PARTY_UNIT:
            return dirRec_Kind4Value(address) == context.contactList;
    }
    return false;
}

bool dmrAddressIsShown(const DirContext& context, const DirAddress& address) {
    switch (address.kind) {
        case ENTRY_ADDRESS_KIND_NONE:
            break;
        case ENTRY_ADDRESS_KIND_CHANNEL:
        case ENTRY_ADDRESS_KIND_SCAN_LIST:
            return placeIsShown(context, address);
        case ENTRY_ADDRESS_KIND_GROUP:
            return context.flags & DIR_SHOW_GROUPS &&
                   partyIsKnown(context, address, DIR_PARTY_GROUP);
        case ENTRY_ADDRESS_KIND_UNIT:
            return context.flags & DIR_SHOW_UNITS && partyIsKnown(context, address, DIR_PARTY_UNIT);
        case ENTRY_ADDRESS_KIND_SHORT_NAME:
            return context.flags & DIR_SHOW_SHORT_NAMES &&
                   dirRec_Kind5Value(address) == context.shortNameList;
        case ENTRY_ADDRESS_KIND_STATUS:
            return context.flags & DIR_SHOW_STATUSES && context.statusList != 0 &&
                   dirRec_Kind6Key(address) == context.statusList &&
                   partyIsKnown(context, address, dirRec_Kind6Selector(address));
        case ENTRY_ADDRESS_KIND_FUNCTION:
            return context.flags & DIR_SHOW_FUNCTIONS && context.functionList != 0 &&
                   dirRec_Kind7Key(address) == context.functionList &&
                   partyIsKnown(context, address, dirRec_Kind7Selector(address));
    }
    return false;
}

bool targetIsShown(const DirContext& context, DirEntry entry) {
    const DirTarget target = dirRec_TargetOf(entry);
    const bool coded = dirRec_SendsToCode(entry, context.channel);
    if (target.kind == DIR_TARGET_NONE) return coded && context.flags & DIR_SHOW_CODES;
    if (target.type == DIR_SENDS_FUNCTION) {
        return coded && context.flags & DIR_SHOW_FUNCTIONS && context.functionList != 0 &&
               paramDb_ReadOr(remoteFunction_key, dirRec_TargetFunction(target)) ==
                   context.functionList;
    }
    if (context.flags == DIR_SHOW_CODES) return coded;
    if (target.kind == DIR_TARGET_OWN_CHANNEL && context.profile != NONE &&
        dirRec_TargetNetwork(target, context.channel) == context.profile) {
        return true;
    }
    if (!(context.flags & DIR_SHOW_CHANNELS)) {
        return target.place ==
               (listSel_GroupActive() ? listSel_CurrentGroup() : listSel_CurrentChannel().record);
    }
    return context.flags & DIR_SHOW_OTHER_ZONES ||
           dirRec_ZoneOf(target.kind == DIR_TARGET_SCAN_LIST, target.place) == context.zone;
}

// --- The programmed directory: a position is a record

bool getEntry(const ListProviderState& state, std::span<char> text, ListItemInfo*) {
    const bool withGroup = cursorOf(state).context.team == 0;
    return dirList_EntryText(dirList_RecordIndex(state), withGroup, text) != DIR_NO_NAME;
}
constexpr ListProviderOps programmedOps = {.getItem = getEntry};

// --- The user's directory: the records in the order of their names

struct UserList : DbListCursor {
    uint8_t records[DIR_MOST_USER_ENTRIES];
};

// The lists that the profiles have: an entry for any other one is of no use to this personality.
struct ProfileLists {
    std::bitset<100> contacts;
    std::bitset<26> groups;
    std::bitset<50> shortNames;
    bool sendsToCodes;
};

ProfileLists listsOfProfiles() {
    ProfileLists lists{};
    const auto note = [](auto& set, uint32_t list) {
        if (list < set.size()) set[list] = true;
    };
    for (uint16_t profile = 0; paramDb_HasRecord(table_profile, profile); profile++) {
        const uint16_t kind = dbGet_Kind(profile);
        if (kind != PROFILE_KIND_P25 && kind != PROFILE_KIND_DMR_PROFILE) {
            lists.sendsToCodes |= dirRec_NetworkOption(profile);
            continue;
        }
        if (paramDb_ReadField(profile_userEntries, profile) || dirRec_NetworkOption(profile)) {
            note(lists.contacts, paramDb_ReadField(profile_contactList, profile));
        }
        note(lists.groups, paramDb_ReadField(profile_groupList, profile));
        note(lists.shortNames, paramDb_ReadField(profile_shortNameList, profile));
    }
    lists.shortNames[0] = false;
    return lists;
}

bool isOfUse(DirEntry entry, const ProfileLists& lists) {
    if (const DirBinding binding = dirRec_FirstBinding(entry);
        binding.kind != ENTRY_TRUNK_KIND_NONE) {
        return dbGet_IsSystem(static_cast<uint8_t>(binding.read(DIR_BINDING_SYSTEM)));
    }
    const auto has = [&](const auto& set, uint16_t list, int error) {
        if (list >= set.size()) sysErr_Record(error, entry.record, list);
        return list < set.size() && set[list];
    };
    const DirAddress address = dirRec_AddressOf(entry);
    if (address.kind == ENTRY_ADDRESS_KIND_NONE)
        return lists.sendsToCodes && dirRec_CodeText(entry);
    if (address.kind == ENTRY_ADDRESS_KIND_UNIT) {
        return has(lists.contacts, dirRec_Kind4Value(address), 245);
    }
    if (address.kind == ENTRY_ADDRESS_KIND_GROUP) {
        return has(lists.groups, dirRec_Kind3Value(address), 257);
    }
    return address.kind != ENTRY_ADDRESS_KIND_SHORT_NAME ||
           has(lists.shortNames, dirRec_Kind5Value(address), 269);
}

void dirList_Reload(UserList& list) {
    using Text = char[66];
    auto* texts = static_cast<Text*>(osHeap_Calloc(DIR_MOST_USER_ENTRIES, sizeof(Text)));
    const ProfileLists lists = listsOfProfiles();
    uint16_t count = 0;
    for (uint8_t record = 0; record < dirRec_UserCount(); record++) {
        const DirEntry entry{LIST_USER_DIRECTORY, record};
        if (!dirRec_Exists(entry)) continue;
        dirList_EntryText(entry, true, texts[record]);
        if (dirRec_IsShownName(texts[record]) && isOfUse(entry, lists))
            list.records[count++] = record;
    }
    std::sort(list.records, list.records + count, [&](uint8_t a, uint8_t b) {
        const int order = strcasecmp(texts[a], texts[b]);
        return order != 0 ? order < 0 : a < b;
    });
    osHeap_Free(texts);
    listRange_Set(list, 0, count);
}

ListNoticeResult onUserNotice(const TaskMessageBody& body, ListProviderState** state) {
    if (body.id != UserDirectoryNotice::ID) return LIST_NOT_CONCERNED;
    const auto& notice = static_cast<const UserDirectoryNotice&>(body);
    auto& list = static_cast<UserList&>(**state);
    dirList_Reload(list);
    if (notice.locate) {
        listRange_GotoFirst(list);
        while (dirList_RecordIndex(list).record != notice.item && listRange_StepForward(list)) {
        }
    }
    return LIST_CHANGED;
}

bool getUserEntry(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    if (dirList_Classify(cursorOf(state).context, dirList_RecordIndex(state)) != DIR_HIDDEN) {
        return getEntry(state, text, info);
    }
    baseLib_StrlcpyUtf8(text.data(), "(Empty)", text.size());
    info->value = 1;
    return true;
}

constexpr ListProviderOps userOps = {.onNotice = onUserNotice,
                                     .isEmpty = [](const ListProviderState&) { return false; },
                                     .getItem = getUserEntry};

// --- Teams

struct TeamList : DbListCursor {
    uint16_t scanned;                         // entries
    std::bitset<DIR_MOST_TEAMS + 1> settled;  // these two by position
    std::bitset<DIR_MOST_TEAMS + 1> available;
};

bool isTeamUsable(uint16_t record) {
    if (sysman_IsNormalOperation()) {
        return paramDb_ReadField(team_inNormalChannels, record) == 1 ||
               paramDb_ReadField(team_inChannels, record) == 1;
    }
    const uint16_t system = listSel_UnitSelector();
    return system < paramDb_ElementCount(nullptr, team_inSystem, record) &&
           paramDb_ReadField(team_inSystem, record, static_cast<uint8_t>(system)) == 1;
}

void scanEntry(TeamList& list, DirEntry entry) {
    const uint8_t position = dirList_GroupPositionOf(dirRec_GroupId(entry));
    if (list.settled[position] || dirRec_IsHidden(entry)) return;
    if (!isTeamUsable(position - 1)) {
        list.settled[position] = true;
    } else if (dirList_Classify(list.context, entry) != DIR_HIDDEN) {
        list.settled[position] = list.available[position] = true;
    }
}

uintptr_t resumeScan(uintptr_t kept);

// True: it goes on later.
bool dirList_GroupScanStart(const ListKey& key, TeamList& list) {
    while (list.scanned < dirRec_ProgrammedCount()) {
        scanEntry(list, {LIST_DIRECTORY, list.scanned++});
        if (list.scanned % ENTRIES_PER_TURN != 0) continue;
        auto* kept = osHeap_New<ListKey>();
        *kept = key;
        if (osTask_DeferUntilIdle(resumeScan, reinterpret_cast<uintptr_t>(kept))) return true;
        osHeap_Free(kept);
    }
    return false;
}

uintptr_t resumeScan(uintptr_t kept) {
    const ListKey key = *reinterpret_cast<ListKey*>(kept);
    osHeap_Free(reinterpret_cast<ListKey*>(kept));
    auto* list = static_cast<TeamList*>(list_RegistrationSlot(key));
    if (list && !dirList_GroupScanStart(key, *list)) listSvc_FinishOpen(key);
    return 0;
}

bool getTeam(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    const auto position = static_cast<uint8_t>(cursorOf(state).position);
    info->value = position;
    if (position != 0) return dirList_GroupName(position, text);
    baseLib_StrlcpyUtf8(text.data(), "All", text.size());
    return true;
}
constexpr ListProviderOps teamOps = {.getItem = getTeam};

uint16_t teamCount() { return std::min<uint16_t>(paramDb_RecordCount(table_team), DIR_MOST_TEAMS); }

template <class List>
List* newCursor(ListType type, uint32_t options, ChannelEntry channel) {
    auto* list = osHeap_New<List>();
    list->list = type;
    list->context = dirList_Init(options, channel);
    return list;
}

}  // namespace

DirContext dirList_Init(uint32_t options, ChannelEntry channel) {
    DirContext context{.callType = static_cast<DirectoryCallType>(options & 0xFF),
                       .flags = options >> 8 & 0xFFFF,
                       .team = static_cast<uint8_t>(options >> 24),
                       .channel = channel,
                       .profile = NONE};
    if (!sysman_IsNormalOperation()) return context;
    if (dbGet_FindProfile(channel, &context.profile)) {
        context.isDmr = dbGet_IsDmrChannel(channel);
        context.zone = dirRec_ZoneOf(false, channel);
        context.ownUnit = dbGet_OwnNumber(channel);
        context.groupList = paramDb_ReadField(profile_groupList, context.profile);
        context.contactList = dbGet_ContactList(channel);
        context.shortNameList = dbGet_ShortNameList(channel);
        context.statusList = dbGet_StatusList(channel);
        context.functionList = dbGet_RemoteList(channel);
    }
    context.isDmr |= (context.flags & DIR_SHOW_AS_ON_DMR) != 0;
    context.flags = dirList_PruneFlags(context);
    return context;
}

DirVisibility dirList_Classify(const DirContext& context, DirEntry entry) {
    if (!dirRec_Exists(entry) || dirRec_IsHidden(entry)) return DIR_HIDDEN;
    if (context.team != 0 && dirRec_GroupId(entry) != context.team) return DIR_HIDDEN;
    if (!sysman_IsNormalOperation()) {
        return bindingServes(context.callType, dirRec_BindingOf(entry)) ? DIR_SHOWN_BY_BINDING
                                                                        : DIR_HIDDEN;
    }
    const DirAddress address = dirRec_AddressOf(entry);
    if (context.isDmr && dmrAddressIsShown(context, address)) return DIR_SHOWN_BY_ADDRESS;
    if (targetIsShown(context, entry)) return DIR_SHOWN_BY_TARGET;
    return placeIsShown(context, address) ? DIR_SHOWN_BY_ADDRESS : DIR_HIDDEN;
}

ListProvider dirList_Create(uint32_t options, ListType type, ChannelEntry channel) {
    if (type == LIST_USER_DIRECTORY) {
        auto* list = newCursor<UserList>(type, options, channel);
        dirList_Reload(*list);
        return {list, &userOps};
    }
    auto* list = newCursor<DbListCursor>(LIST_DIRECTORY, options, channel);
    listRange_Set(*list, 0, dirRec_ProgrammedCount());
    return {list, &programmedOps};
}

// The user's directory shows that it is empty.
bool dirList_IsShown(const ListProviderState& state) {
    const DbListCursor& cursor = cursorOf(state);
    if (listRange_IsEmpty(cursor)) return cursor.list == LIST_USER_DIRECTORY;
    return dirList_Classify(cursor.context, dirList_RecordIndex(cursor)) != DIR_HIDDEN;
}

DirEntry dirList_RecordIndex(const ListProviderState& state) {
    const DbListCursor& cursor = cursorOf(state);
    if (listRange_IsEmpty(cursor)) return {cursor.list, NONE};
    if (cursor.list != LIST_USER_DIRECTORY) return {cursor.list, cursor.position};
    return {cursor.list, static_cast<const UserList&>(cursor).records[cursor.position]};
}

ListProvider dirList_CreateGroups(const ListKey& key, uint32_t options, ChannelEntry channel,
                                  bool* pending) {
    auto* list = newCursor<TeamList>(LIST_DIRECTORY_TEAMS, options, channel);
    list->context.team = 0;
    list->settled[0] = list->available[0] = true;
    listRange_Set(*list, 0, teamCount() + 1);
    *pending = dirList_GroupScanStart(key, *list);
    return {list, &teamOps};
}

bool dirList_GroupFilter(const ListProviderState& state) {
    return static_cast<const TeamList&>(state).available[cursorOf(state).position];
}

DirTextResult dirList_EntryText(DirEntry entry, bool withGroup, std::span<char> text) {
    if (!dirRec_Name(entry, text)) return DIR_NO_NAME;
    const uint8_t position = withGroup ? dirList_GroupPositionOf(dirRec_GroupId(entry)) : 0;
    char team[33];
    if (position == 0 || !dirList_GroupName(position, team)) return DIR_NAME;
    if (strlen(text.data()) + strlen(team) + 2 > text.size()) return DIR_NAME;
    strcat(strcat(text.data(), "\n"), team);
    return DIR_NAME_AND_GROUP;
}

uint8_t dirList_GroupPositionOf(uint8_t team) {
    if (team == 0) return 0;
    const uint16_t record = paramDb_FindUnsorted({{team_id, team}});
    if (record == NONE) return 0;
    if (team <= DIR_MOST_TEAMS && record < DIR_MOST_TEAMS) return static_cast<uint8_t>(record + 1);
    sysErr_Record(290, team, record);
    return 0;
}

bool dirList_GroupName(uint8_t position, std::span<char> text) {
    dbList_NameOf(position == 0 ? 0 : paramDb_ReadOr(team_name, position - 1), text);
    return position <= teamCount();
}
