#include "pers/lists/rangeLists.h"

#include <algorithm>

#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/lists/chainLists.h"
#include "pers/lists/dbList.h"
#include "pers/lists/listSel.h"
#include "pers/lists/tableLists.h"
#include "platform/osHeap.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr uint32_t MOST_SCAN_LISTS = 300;

uint16_t positionOf(const ListProviderState& state) {
    return static_cast<const ListRangeState&>(state).position;
}

// --- Channels and scan lists as rows

struct NamedTable {
    ParamField name;
    ParamField zone;
    ParamField number;
};
constexpr NamedTable CHANNELS = {channelEntry_name, channelEntry_zone, channelEntry_number};
constexpr NamedTable SCAN_LISTS = {scanList_name, scanList_zone, scanList_number};

bool describe(const NamedTable& table, uint16_t record, std::span<char> text, ListItemInfo* info) {
    if (!paramDb_HasRecord(table.name, record)) return false;
    const uint16_t item = paramDb_ReadField(table.name, record);
    char name[sizeof ListRow::text.text];
    dbList_NameOf(item, name);
    listProv_PrefixText(name, paramDb_ReadField(table.zone, record), text);
    info->attribute = paramDb_ReadOr(listItem_kind, item);
    return true;
}

// --- Scan lists

bool listProv_Table10GetItem(const ListProviderState& state, std::span<char> text,
                             ListItemInfo* info) {
    return describe(SCAN_LISTS, positionOf(state), text, info);
}
uint32_t listProv_Table10Extra(const ListProviderState& state) {
    return paramDb_ReadOr(scanList_number, positionOf(state));
}
constexpr ListProviderOps scanListOps = {.getItem = listProv_Table10GetItem,
                                         .getItemExtra = listProv_Table10Extra};

bool scansInMode(const ListProviderState& state, ParamScanListMode mode) {
    return paramDb_ReadOr(scanList_kind, positionOf(state)) == SCAN_LIST_KIND_SCAN &&
           paramDb_ReadOr(scanList_mode, positionOf(state)) == mode;
}

// --- Members

struct Member {
    uint16_t entry;  // or a scan list within this one
    bool isList;
    uint16_t record;  // of table scanMember, where it stands first
    bool repeated;
};

struct MemberList : ListRangeState {
    uint16_t scanList;
    bool wraps;
    Member* members;  // null: none
    uint16_t memberCount;

    Member* find(uint16_t entry, bool isList) const {
        const std::span all(members, memberCount);
        const auto found = std::ranges::find_if(all, [&](const Member& member) {
            return member.entry == entry && member.isList == isList;
        });
        return found == all.end() ? nullptr : &*found;
    }
};

const MemberList& membersOf(const ListProviderState& state) {
    return static_cast<const MemberList&>(state);
}
const Member& memberAt(const ListProviderState& state) {
    return membersOf(state).members[positionOf(state)];
}

void listProv_CollectMembers(MemberList& list) {
    if (list.members) osHeap_Free(list.members);
    list.members = nullptr;
    list.memberCount = 0;

    // The ring is counted first; where it is broken, it ends.
    const uint16_t first = paramDb_ReadOr(scanList_firstMember, list.scanList);
    const uint16_t most = paramDb_RecordCount(table_scanMember);
    uint16_t records = 0;
    uint16_t record = first;
    while (record != 0 && record < most && records < most && (records == 0 || record != first)) {
        record = paramDb_ReadField(scanMember_next, record);
        records++;
    }
    if (records == 0 || record != first) sysErr_Record(records == 0 ? 333 : 345, list.scanList);
    if (records == 0) return;

    list.members = static_cast<Member*>(osHeap_Calloc(records, sizeof(Member)));
    for (record = first; records-- > 0; record = paramDb_ReadField(scanMember_next, record)) {
        const auto entry = static_cast<uint16_t>(paramDb_ReadField(scanMember_entry, record));
        const bool isList = paramDb_ReadField(scanMember_isList, record);
        if (Member* known = list.find(entry, isList)) {
            known->repeated |= known->record != record;
        } else {
            list.members[list.memberCount++] = {entry, isList, record};
        }
    }
}

uint32_t rolesOf(uint16_t scanList, const Member& member) {
    const auto read = [&](ParamField field) { return paramDb_ReadOr(field, scanList); };
    const auto isFixed = [&](ParamField priority) {
        return read(priority) == SCAN_LIST_PRIORITY1_FIXED ||
               read(priority) == SCAN_LIST_PRIORITY1_OTHER_FIXED;
    };
    const uint32_t talkOn = read(scanList_talkOn);
    const bool hasTalkChannel = talkOn == SCAN_LIST_TALK_ON_TALK_CHANNEL ||
                                talkOn == SCAN_LIST_TALK_ON_PRIORITY1 ||
                                talkOn == SCAN_LIST_TALK_ON_PRIORITY2;
    uint32_t roles = member.repeated ? SCAN_ROLE_REPEATED : 0u;
    if (member.isList) return roles;
    if (isFixed(scanList_priority1) && read(scanList_priorityChannel1) == member.entry) {
        roles |= SCAN_ROLE_PRIORITY1;
    }
    if (isFixed(scanList_priority2) && read(scanList_priorityChannel2) == member.entry) {
        roles |= SCAN_ROLE_PRIORITY2;
    }
    if (hasTalkChannel && read(scanList_talkChannel) == member.entry) {
        roles |= SCAN_ROLE_TALK_CHANNEL;
    }
    return roles;
}
uint32_t rolesAt(const ListProviderState& state) {
    return rolesOf(membersOf(state).scanList, memberAt(state));
}

void loadMembers(MemberList& list) {
    listProv_CollectMembers(list);
    listRange_Set(list, 0, list.memberCount);
}

void loadNonMembers(MemberList& list) {
    listProv_CollectMembers(list);
    ParamRun run{};
    if (list.members) {
        run = paramDb_FindRun({{channelEntry_zone, listProv_GroupOfList(list.scanList)}});
        if (run.first == run.end) sysErr_Record(208, list.scanList);
    }
    listRange_Set(list, run.first, run.end - run.first);
}

// After the user's edit the cursor stays; off the list's end it goes round, if the list wraps.
template <void (*Load)(MemberList&)>
ListNoticeResult listProv_OnMembersNotice(const TaskMessageBody& notice,
                                          ListProviderState** state) {
    if (notice.id != ScanMembersChanged::ID) return LIST_NOT_CONCERNED;
    auto& list = static_cast<MemberList&>(**state);
    const uint16_t before = list.position;
    Load(list);
    if (list.wraps && before > list.last) listRange_GotoFirst(list);
    if (list.wraps && before < list.first) listRange_GotoLast(list);
    return LIST_CHANGED;
}

void listProv_DestroyMembers(ListProviderState& state) {
    if (Member* members = membersOf(state).members) osHeap_Free(members);
    osHeap_Free(&state);
}

bool listProv_NonMembersGetItem(const ListProviderState& state, std::span<char> text,
                                ListItemInfo* info) {
    return describe(CHANNELS, positionOf(state), text, info);
}
uint32_t listProv_Table07Extra(const ListProviderState& state) {
    return paramDb_ReadOr(channelEntry_number, positionOf(state));
}

bool listProv_MembersGetItem(const ListProviderState& state, std::span<char> text,
                             ListItemInfo* info) {
    if (listRange_IsEmpty(state)) return false;
    const Member& member = memberAt(state);
    info->value = rolesAt(state);
    return describe(member.isList ? SCAN_LISTS : CHANNELS, member.entry, text, info);
}
uint32_t listProv_MemberExtra(const ListProviderState& state) {
    const Member& member = memberAt(state);
    return paramDb_ReadOr((member.isList ? SCAN_LISTS : CHANNELS).number, member.entry);
}

constexpr ListProviderOps nonMemberOps = {.onNotice = listProv_OnMembersNotice<loadNonMembers>,
                                          .getItem = listProv_NonMembersGetItem,
                                          .getItemExtra = listProv_Table07Extra,
                                          .destroy = listProv_DestroyMembers};
constexpr ListProviderOps memberOps = {.onNotice = listProv_OnMembersNotice<loadMembers>,
                                       .getItem = listProv_MembersGetItem,
                                       .getItemExtra = listProv_MemberExtra,
                                       .destroy = listProv_DestroyMembers};

MemberList* newMemberList(bool wraps, uint32_t scanList) {
    auto* list = osHeap_New<MemberList>();
    list->wraps = wraps;
    list->scanList = static_cast<uint16_t>(std::min<uint32_t>(scanList, NONE));
    return list;
}

void tellMember(const ListAction& action, ChannelEntry member) {
    pers_PostFor(action.key.client,
                 ScanMemberNotice{.member = member, .list = membersOf(action.state).scanList});
}

// --- Stored calls of a DMR channel: entries of the directory, by the channel or by its name list

struct StepList : ListRangeState {
    ParamField link;
};

uint16_t entryOfStep(const ListProviderState& state) {
    return paramDb_ReadOr(static_cast<const StepList&>(state).link, positionOf(state), NONE);
}

bool getStep(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    const uint16_t item = paramDb_ReadOr(entry_name, entryOfStep(state));
    dbList_NameOf(item, text);
    info->attribute = paramDb_ReadOr(listItem_kind, item);
    return item != 0;
}
constexpr ListProviderOps stepOps = {.getItem = getStep};

ListProvider newStepList(ParamKey key, ParamField link) {
    const ParamRun run = paramDb_FindRun({key});
    auto* list = osHeap_New<StepList>();
    listRange_Set(*list, run.first, run.end - run.first);
    list->link = link;
    return {list, &stepOps};
}

ListProvider listProv_CreateRangeMembers57(ChannelEntry channel) {
    return newStepList({channelCall_channel, dbGet_ChannelOfEntry(channel)}, channelCall_entry);
}
ListProvider listProv_CreateRangeMembers58(ChannelEntry channel) {
    return newStepList({listCall_list, dbGet_NameListNumber(channel)}, listCall_entry);
}

// --- Several lists in a row

constexpr unsigned PART_SHIFT = 24;  // in a position, above that of the part

struct CompositeList : ListProviderState {
    ChannelEntry channel;
    ListProvider parts[3];  // none of them empty
    uint8_t partCount;
    uint8_t current;
};

CompositeList& compositeOf(ListProviderState& state) { return static_cast<CompositeList&>(state); }
const CompositeList& compositeOf(const ListProviderState& state) {
    return static_cast<const CompositeList&>(state);
}
const ListProvider& partOf(const ListProviderState& state) {
    return compositeOf(state).parts[compositeOf(state).current];
}

bool listComp_IsEmpty(const ListProviderState& state) { return compositeOf(state).partCount == 0; }

ListPosition listComp_GetPosition(const ListProviderState& state) {
    if (listComp_IsEmpty(state)) return 0;
    const ListProvider& part = partOf(state);
    return compositeOf(state).current << PART_SHIFT | part.ops->getPosition(*part.state);
}

void listComp_SetPosition(ListProviderState& state, ListPosition position) {
    if (listComp_IsEmpty(state)) return;
    compositeOf(state).current = position >> PART_SHIFT;
    partOf(state).ops->setPosition(*partOf(state).state, position & ((1u << PART_SHIFT) - 1));
}

void enterPart(ListProviderState& state, unsigned index, bool atFirst) {
    compositeOf(state).current = static_cast<uint8_t>(index);
    const ListProvider& part = partOf(state);
    if (atFirst) {
        part.ops->gotoFirst(*part.state);
    } else {
        part.ops->gotoLast(*part.state);
    }
}

void listComp_GotoFirst(ListProviderState& state) { enterPart(state, 0, true); }
void listComp_GotoLast(ListProviderState& state) {
    enterPart(state, compositeOf(state).partCount - 1, false);
}

bool listComp_StepBack(ListProviderState& state) {
    if (partOf(state).ops->stepBack(*partOf(state).state)) return true;
    if (compositeOf(state).current == 0) return false;
    enterPart(state, compositeOf(state).current - 1, false);
    return true;
}

bool listComp_StepForward(ListProviderState& state) {
    if (partOf(state).ops->stepForward(*partOf(state).state)) return true;
    if (compositeOf(state).current + 1 == compositeOf(state).partCount) return false;
    enterPart(state, compositeOf(state).current + 1, true);
    return true;
}

bool listComp_GetItem(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    return partOf(state).ops->getItem(*partOf(state).state, text, info);
}

void listComp_Destroy(ListProviderState& state) {
    const CompositeList& list = compositeOf(state);
    for (const ListProvider& part : std::span(list.parts, list.partCount)) {
        part.ops->destroy(*part.state);
    }
    osHeap_Free(&state);
}

constexpr ListProviderOps compositeOps = {.isEmpty = listComp_IsEmpty,
                                          .getPosition = listComp_GetPosition,
                                          .setPosition = listComp_SetPosition,
                                          .gotoFirst = listComp_GotoFirst,
                                          .gotoLast = listComp_GotoLast,
                                          .stepBack = listComp_StepBack,
                                          .stepForward = listComp_StepForward,
                                          .getItem = listComp_GetItem,
                                          .destroy = listComp_Destroy};

void describeStep(const ListProviderState& step, ListItemDetail& detail) {
    const bool ofChannel = static_cast<const StepList&>(step).link == channelCall_entry;
    detail.detailKind = ofChannel ? CALL_OF_CHANNEL : CALL_OF_SIGNALLING;
    detail.number = paramDb_ReadOr(entry_preset, entryOfStep(step), NONE);
}

void describeCall(const ListProviderState& ring, uint32_t command, ListItemDetail& detail) {
    constexpr uint32_t HAS_OWN_LEVEL = 1u << 31;
    const uint8_t kind = dbList_GetAttribute(ring);
    const uint16_t record = list_GetItemDbValue(ring);
    detail.flags[0] = 1;
    detail.word = command;
    if (kind == LIST_ITEM_KIND_CHANNEL_CALL || kind == LIST_ITEM_KIND_SIGNALLING_CALL) {
        detail.options[1] = kind == LIST_ITEM_KIND_CHANNEL_CALL ? dbList_MapCode4c03(record)
                                                                : dbList_MapCode310a(record);
        detail.word |= HAS_OWN_LEVEL;
    }
    if (kind >= LIST_ITEM_KIND_CHANNEL_CALL && kind <= LIST_ITEM_KIND_SIGNALLING_DIGITS) {
        const bool ofChannel =
            kind == LIST_ITEM_KIND_CHANNEL_CALL || kind == LIST_ITEM_KIND_CHANNEL_DIGITS;
        detail.detailKind = ofChannel ? CALL_OF_CHANNEL : CALL_OF_SIGNALLING;
        detail.number = dbList_IndexFromFirst(ring);
    } else if (kind == LIST_ITEM_KIND_DTMF_STATUS) {
        detail.detailKind = CALL_OF_PROFILE;
        detail.number = record;
    } else {
        detail.detailKind = CALL_OF_NOTHING;
        detail.result = 0;
    }
}

void sendDetail(const ListProviderState& state, uint8_t slot, uint32_t command, Requester client) {
    ListItemDetail detail{.channel = compositeOf(state).channel,
                          .slot = slot,
                          .flags = {0, 1},
                          .options = {0, CALL_LEVEL_NONE},
                          .result = 1};
    const ListProvider& part = partOf(state);
    if (part.ops == &stepOps) {
        describeStep(*part.state, detail);
    } else {
        describeCall(*part.state, command, detail);
    }
    pers_PostRequest1c29(client, detail);
}

}  // namespace

// --- Scan lists

ListProvider listProv_CreateTable10Range(uint16_t start) {
    auto* list = osHeap_New<ListRangeState>();
    if (paramDb_HasRecord(table_scanList, start)) list->position = start;
    listRange_Set(*list, 0, paramDb_RecordCount(table_scanList));
    return {list, &scanListOps};
}

bool listFlt_Table10NotKind1(const ListProviderState& state) {
    return paramDb_ReadOr(scanList_kind, positionOf(state)) != SCAN_LIST_KIND_VOTE;
}
bool listFlt_Table10NotAllZero(const ListProviderState& state) {
    return !scansInMode(state, SCAN_LIST_MODE_BY_NOBODY);
}
bool listFlt_Table10Selectable(const ListProviderState& state) {
    return !scansInMode(state, SCAN_LIST_MODE_WITH_CHANNEL_LIST) ||
           paramDb_ReadOr(scanList_zone, positionOf(state)) == listSel_SelectedEntry();
}
bool listFlt_Table10NotKind0Mode3(const ListProviderState& state) {
    return !scansInMode(state, SCAN_LIST_MODE_HELD);
}

void listProv_AskScanListInfo(const ListAction& action) {
    pers_PostFor(action.key.client, ScanListQuery{.list = positionOf(action.state),
                                                  .value = static_cast<uint8_t>(action.command)});
}

void listProv_SendTable10Detail(const ListAction& action) {
    pers_PostFor(action.key.client, ScanListChosen{.list = positionOf(action.state)});
}

// --- Members

ListProvider listProv_CreateNonMembers(bool wraps, uint32_t scanList) {
    if (scanList > MOST_SCAN_LISTS) sysErr_Record(171, scanList);
    MemberList* list = newMemberList(wraps, scanList);
    loadNonMembers(*list);
    return {list, &nonMemberOps};
}

// A hidden channel couldn't be removed again.
bool listFlt_NotAMember(const ListProviderState& state) {
    const uint16_t entry = positionOf(state);
    return !dbGet_IsEntryHidden(ChannelEntry{entry}) && !membersOf(state).find(entry, false);
}

void listProv_SendNonMemberDetail(const ListAction& action) {
    tellMember(action, ChannelEntry{positionOf(action.state)});
}

ListProvider listProv_CreateMembers(bool wraps, uint32_t scanList, uint32_t role) {
    if (scanList >= MOST_SCAN_LISTS) sysErr_Record(189, scanList);
    MemberList* list = newMemberList(wraps, scanList);
    loadMembers(*list);
    for (uint16_t i = 0; role != 0 && i < list->memberCount; i++) {
        if (rolesOf(list->scanList, list->members[i]) & role) list->position = i;
    }
    return {list, &memberOps};
}

bool listFlt_MemberIsChannel(const ListProviderState& state) { return !memberAt(state).isList; }
bool listFlt_MemberEnabled(const ListProviderState& state) {
    const Member& member = memberAt(state);
    const uint16_t channel = paramDb_ReadOr(channelEntry_channel, member.entry, NONE);
    return !member.isList && paramDb_ReadOr(scanMember_removable, member.record) &&
           !paramDb_ReadOr(channel_hidden, channel);
}
bool listFlt_NotSpecial1(const ListProviderState& state) {
    return !(rolesAt(state) & SCAN_ROLE_PRIORITY1);
}
bool listFlt_Special2Allowed(const ListProviderState& state) {
    return !(rolesAt(state) & SCAN_ROLE_PRIORITY2) ||
           paramDb_ReadOr(scanList_priority2Removable, membersOf(state).scanList);
}
bool listFlt_NotSpecial3(const ListProviderState& state) {
    return !(rolesAt(state) & SCAN_ROLE_TALK_CHANNEL);
}

void listProv_SendMemberDetail(const ListAction& action) {
    tellMember(action, ChannelEntry{memberAt(action.state).entry});
}

// --- Stored calls

ListProvider listProv_CreateComposite(ChannelEntry channel) {
    const bool isDmr = dbGet_IsDmrChannel(channel);
    const ListProvider parts[] = {
        isDmr ? listProv_CreateRangeMembers58(channel) : listProv_CreateKindChain(channel),
        isDmr ? listProv_CreateRangeMembers57(channel) : listProv_CreateSubChain(channel),
        listProv_Create05Pair(channel),
    };
    auto* list = osHeap_New<CompositeList>();
    list->channel = channel;
    for (const ListProvider& part : parts) {
        if (part.ops->isEmpty(*part.state)) {
            part.ops->destroy(*part.state);
        } else {
            list->parts[list->partCount++] = part;
        }
    }
    return {list, &compositeOps};
}

// A DTMF status without digits on this channel is left out.
bool listFlt_CompositeFirstPart(const ListProviderState& state) {
    const ListProvider& part = partOf(state);
    if (compositeOf(state).current != 0 || part.ops == &stepOps) return true;
    return dbList_GetAttribute(*part.state) != LIST_ITEM_KIND_DTMF_STATUS ||
           dbGet_HasStatusDigits(compositeOf(state).channel, list_GetItemDbValue(*part.state));
}

void listComp_SendDetail(const ListAction& action) {
    sendDetail(action.state, action.key.slot, action.command, action.key.client);
}

bool listComp_SendStoredCall(ChannelEntry channel, uint16_t number, Requester client) {
    const ListProvider list = listProv_CreateComposite(channel);
    bool found = !listComp_IsEmpty(*list.state);
    if (found) listComp_GotoFirst(*list.state);
    for (uint16_t place = 1; found && place < number; place++)
        found = listComp_StepForward(*list.state);
    if (found) sendDetail(*list.state, LIST_NO_SLOT, 0, client);
    listComp_Destroy(*list.state);
    return found;
}
