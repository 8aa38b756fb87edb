#include "pers/lists/listSvc.h"

#include <algorithm>
#include <cstring>

#include "api/resources/apiLaunchers.h"
#include "pers/channel/channelJobs.h"
#include "pers/directory/dirEdit.h"
#include "pers/directory/dirList.h"
#include "pers/directory/dirReq.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/chainLists.h"
#include "pers/lists/listSel.h"
#include "pers/lists/rangeLists.h"
#include "pers/lists/tableLists.h"
#include "platform/osHeap.h"
#include "storage/config/dbGet.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/dialling/dialRecords.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/groups/groupLists.h"

namespace {

using Request = const ListOpenRequest&;

// --- Lists that are more than made

enum Opening : uint8_t { OPENING_READY, OPENING_PENDING, OPENING_REFUSED };

Opening openChannels(const ListKey& key, Request request) {
    if (pers_RefusesChannelChoice()) return OPENING_REFUSED;
    list_SetSlotProvider(key, request.wraps, listProv_CreateSelectionChain());
    return OPENING_READY;
}

Opening openContacts(const ListKey& key, Request request) {
    listProv_RegisterKeyedChain(key, request);
    return OPENING_READY;
}

Opening openShortNames(const ListKey& key, Request request) {
    listProv_RegisterRemembered(key, request);
    return OPENING_READY;
}

Opening openPeers(const ListKey& key, Request request) {
    return listProv_RegisterPeers(key, request.wraps) ? OPENING_READY : OPENING_REFUSED;
}

Opening openDevices(const ListKey& key, Request request) {
    listProv_RegisterDevices(key, request.wraps);
    return OPENING_READY;
}

Opening openTeams(const ListKey& key, Request request) {
    bool pending;
    list_SetSlotProvider(key, request.wraps,
                         dirList_CreateGroups(key, request.option, request.channel, &pending));
    return pending ? OPENING_PENDING : OPENING_READY;
}

Opening openUserDirectory(const ListKey& key, Request request) {
    list_SetSlotProvider(key, request.wraps,
                         dirList_Create(request.option, request.type, request.channel));
    list_SetAcceptAll(key);
    return OPENING_READY;
}

ListProvider createScanLists(Request) {
    return listProv_CreateTable10Range(listSel_CurrentGroup());
}

ListProvider createScanListsToStart(Request request) {
    const uint16_t announced = listSel_PendingGroupRecord();
    return listProv_CreateTable10Range(announced != PARAM_NO_RECORD ? announced : request.option);
}

template <uint32_t Role>
ListProvider createMembers(Request request) {
    return listProv_CreateMembers(request.wraps, request.option, Role);
}

// For the makers that ask for nothing, for the channel, or for the option word.
template <auto Create>
ListProvider plain(Request) {
    return Create();
}
template <auto Create>
ListProvider byChannel(Request request) {
    return Create(request.channel);
}
template <auto Create>
ListProvider byOption(Request request) {
    return Create(request.option);
}

// --- Commands that are answered with the item's text

template <ListTextKind Kind, void (*ReadText)(const ListProviderState&, std::span<char>)>
void sendText(const ListAction& action) {
    TextNotice notice{.textKind = Kind,
                      .word = action.command,
                      .option = action.key.slot,
                      .flag = action.arrived};
    if (list_HasItems(action.key)) {
        ReadText(action.state, std::span(notice.text.text));
        notice.text.length = static_cast<uint16_t>(strlen(notice.text.text));
        if (action.key.type == LIST_TRUNK_NUMBERS) notice.value = trkCodes_ItemNumber(action.state);
    }
    pers_PostTextRequest1c47(action.key.client, notice);
}

void browseSelection(const ListAction& action) {
    trkList_PostEntryDetail(action);
    callMgr_SaveItem117(trkList_EntryOf(action.state));
}

// --- The catalogue

struct ListActionRow {
    void (*run)(const ListAction& action);  // null: the list has no such action
    bool always;                            // also when the list hasn't the item that is asked for
};

struct ListClass {
    ListType type;
    ListProvider (*create)(Request request);
    Opening (*open)(const ListKey& key, Request request);  // in place of create
    ListItemFilter filters[4];
    ListActionRow select;
    ListActionRow command;
};

constexpr ListClass catalogue[] = {
    {.type = LIST_ZONES,
     .create = plain<listProv_CreateEntryChain>,
     .filters = {listFlt_EntryKind2or9},
     .select = {listProv_SelectZone, true}},
    {.type = LIST_CHANNELS, .open = openChannels, .select = {listProv_SelectSelectionItem, true}},
    {.type = LIST_CHANNEL_NUMBERS,
     .create = [](Request) { return listProv_CreateSelectionChain(true); },
     .select = {listProv_SelectSelectionItem, true}},
    {.type = LIST_CHANNEL_CALLS, .create = byChannel<listProv_CreateSubChain>},
    {.type = LIST_SIGNALLING_CALLS, .create = byChannel<listProv_CreateKindChain>},
    {.type = LIST_STORED_CALLS,
     .create = byChannel<listProv_CreateComposite>,
     .filters = {listFlt_CompositeFirstPart},
     .command = {listComp_SendDetail}},
    {.type = LIST_TRUNK_TARGETS,
     .create = [](Request) { return sysList_Create(0); },
     .filters = {sysList_IsAvailable},
     .select = {sysList_SendSelection}},
    {.type = LIST_TRUNK_SELECTION,
     .create = plain<trkList_NewScanGroupList>,
     .command = {trkList_PostEntryDetail}},
    {.type = LIST_TRUNK_SWITCHABLE,
     .create = plain<trkList_NewScanGroupList>,
     .filters = {trkList_IsSwitchable},
     .command = {trkList_PostEntryDetail}},
    {.type = LIST_CALL_LEVELS,
     .create = [](Request r) { return listProv_CreateRoot10Chain(r.option, r.channel); },
     .filters = {listFlt_Root10Allowed},
     .command = {listProv_SendItemValue, true}},
    {.type = LIST_PLAIN_CALL_LEVELS,
     .create = byChannel<listProv_CreateRoot10Plain>,
     .filters = {listFlt_Root10Allowed},
     .command = {listProv_SendItemValue, true}},
    {.type = LIST_TRUNK_NUMBERS,
     .create = [](Request r) { return trkCodes_CreateItemsList(r.option != 0); },
     .command = {sendText<LIST_TEXT_TO_DIAL, trkCodes_ItemName>, true}},
    {.type = LIST_TRUNK_STATUSES,
     .create = plain<callMgr_StatusModeCurrentItem>,
     .filters = {callMgr_StatusModeItemFlag},
     .command = {sendText<LIST_TEXT_STATUS, callMgr_StatusModeItemText>}},
    {.type = LIST_STORED_TEXTS,
     .create = byChannel<listProv_CreateModeChain>,
     .command = {sendText<LIST_TEXT_TO_SEND, listProv_ModeItemText>}},
    {.type = LIST_TONE_PRESETS,
     .create = plain<listProv_CreateRoot23Chain>,
     .command = {listProv_SendPairDetail}},
    {.type = LIST_PRESET_CHANNELS,
     .create = [](Request) { return listProv_CreateSelectionChain(); },
     .filters = {listFlt_Kind2Flagged},
     .command = {listProv_SendPairSelect}},
    {.type = LIST_SCAN_LISTS,
     .create = createScanLists,
     .filters = {listFlt_Table10NotKind1},
     .command = {listProv_AskScanListInfo}},
    {.type = LIST_SCAN_NON_MEMBERS,
     .create = [](Request r) { return listProv_CreateNonMembers(r.wraps, r.option); },
     .filters = {listFlt_NotAMember},
     .command = {listProv_SendNonMemberDetail}},
    {.type = LIST_SCAN_REMOVABLE,
     .create = createMembers<0>,
     .filters = {listFlt_MemberEnabled, listFlt_NotSpecial1, listFlt_Special2Allowed,
                 listFlt_NotSpecial3},
     .command = {listProv_SendMemberDetail}},
    {.type = LIST_SCAN_PRIORITY1,
     .create = createMembers<SCAN_ROLE_PRIORITY1>,
     .filters = {listFlt_MemberIsChannel},
     .command = {listProv_SendMemberDetail}},
    {.type = LIST_SCAN_PRIORITY2,
     .create = createMembers<SCAN_ROLE_PRIORITY2>,
     .filters = {listFlt_MemberIsChannel},
     .command = {listProv_SendMemberDetail}},
    {.type = LIST_SCAN_TALK_CHANNEL,
     .create = createMembers<SCAN_ROLE_TALK_CHANNEL>,
     .filters = {listFlt_MemberIsChannel},
     .command = {listProv_SendMemberDetail}},
    {.type = LIST_SCAN_MEMBERS, .create = createMembers<0>},
    {.type = LIST_SCAN_ZONES,
     .create = byOption<listProv_CreateTable10Chain>,
     .select = {listProv_SelectTable10Item}},
    {.type = LIST_SCAN_LISTS_TO_START,
     .create = createScanListsToStart,
     .filters = {listFlt_Table10NotKind1, listFlt_Table10NotAllZero, listFlt_Table10Selectable},
     .command = {listProv_SendTable10Detail}},
    {.type = LIST_SCAN_LISTS_TO_EDIT,
     .create = createScanLists,
     .filters = {listFlt_Table10NotKind1, listFlt_Table10Selectable, listFlt_Table10NotKind0Mode3},
     .command = {listProv_AskScanListInfo}},
    {.type = LIST_TRUNK_SYSTEMS,
     .create = plain<trkCodes_CreateCodesList>,
     .command = {sendText<LIST_TEXT_TO_DIAL, trkCodes_CodeText>}},
    {.type = LIST_GROUPS,
     .create = byChannel<listProv_CreateHookChainA>,
     .select = {listProv_SelectHookItem}},
    {.type = LIST_CONTACTS,
     .open = openContacts,
     .filters = {listFlt_KeyedValueDiffers},
     .select = {listProv_SelectKeyedItem},
     .command = {listProv_KeyedItemDetail}},
    {.type = LIST_STATUSES,
     .create = byChannel<listProv_CreateHookChainB>,
     .filters = {listFlt_Field5NonZero},
     .select = {listProv_SelectField5Item}},
    {.type = LIST_SHORT_NAMES, .open = openShortNames, .select = {listProv_SelectRememberedItem}},
    {.type = LIST_TRACKED_UNITS, .create = plain<listProv_CreateUnitsA>},
    {.type = LIST_BLUETOOTH_FOUND, .open = openPeers, .select = {listProv_SelectPeer, true}},
    {.type = LIST_BLUETOOTH_PAIRED, .open = openDevices, .command = {listProv_SendDeviceDetails}},
    {.type = LIST_TRUNK_ZONES,
     .create = byOption<trkList_NewDirListA>,
     .filters = {trkList_ShowsZone},
     .command = {trkList_OnEntryChosen, true}},
    {.type = LIST_TRUNK_GROUPS,
     .create = byOption<trkList_NewDirListB>,
     .filters = {trkList_ShowsGroup},
     .command = {trkList_OnEntryChosen, true}},
    {.type = LIST_DIRECTORY,
     .create = [](Request r) { return dirList_Create(r.option, r.type, r.channel); },
     .filters = {dirList_IsShown},
     .select = {dirEdit_OnListOperation, true},
     .command = {dirReq_OnDetails, true}},
    {.type = LIST_DIRECTORY_TEAMS,
     .open = openTeams,
     .filters = {dirList_GroupFilter},
     .command = {dirReq_OnDetails}},
    {.type = LIST_USER_DIRECTORY,
     .open = openUserDirectory,
     .filters = {dirList_IsShown},
     .select = {dirEdit_OnListOperation, true},
     .command = {dirReq_OnDetails, true}},
    {.type = LIST_UNTRACKED_UNITS, .create = plain<listProv_CreateUnitsB>},
    {.type = LIST_HEARD_UNITS, .create = plain<listProv_CreateUnitsC>},
    {.type = LIST_IO_LINES, .create = plain<listProv_CreateNamedTable>},
    {.type = LIST_TIME_ZONES,
     .create = plain<listProv_CreateTable5dTexts>,
     .select = {listProv_Table5dIndex}},
    {.type = LIST_TRUNK_BROWSE,
     .create = [](Request) { return sysList_Create(callMgr_LoadItem117()); },
     .filters = {sysList_IsUsable},
     .command = {browseSelection}},
    {.type = LIST_LAUNCHERS,
     .create = plain<launcherList_Open>,
     .select = {api_LauncherChoice, true}},
    {.type = LIST_NO_ITEMS, .create = plain<listProv_CreateEmptyChain>},
    {.type = LIST_NO_TEXTS, .create = plain<listProv_CreateNoTexts>},
};
static_assert(table_IsSortedBy(&ListClass::type, catalogue));

// Null: there is no such type.
const ListClass* classOf(ListType type) {
    const ListClass* row = std::ranges::find(catalogue, type, &ListClass::type);
    return row == std::end(catalogue) ? nullptr : row;
}

// --- Opening

Opening open(const ListClass& row, const ListKey& key, Request request) {
    if (row.open) return row.open(key, request);
    list_SetSlotProvider(key, request.wraps, row.create(request));
    return OPENING_READY;
}

void listSvc_OnBuilt(const ListKey& key, int16_t, uintptr_t) {
    if (!list_SlotExists(key)) return;
    ListOpenAnswer answer{.opened = true, .slot = key.slot, .type = key.type};
    if (key.type == LIST_STATUSES) {
        answer.listValue = listProv_HookFieldB(list_SlotParam(key));
        answer.currentIndex = list_CurrentIndex(key);
    }
    pers_PostFor(key.client, answer);
}

void build(const ListKey& key, const TaskMessageBody&) { listSvc_Prepare(key, {listSvc_OnBuilt}); }

void onRefreshed(const ListKey& key, int16_t, uintptr_t) {
    if (list_SlotExists(key)) pers_PostFor(key.client, ListChangedNotice{.slot = key.slot});
}

// --- Reading: search, move, read. The answer grows on the heap.

struct Fetch {
    ListReadAnswer answer;
    uint16_t rowsWanted;
};

void listSvc_PostFetchAnswer(const ListKey& key, int16_t rows, uintptr_t context) {
    auto* fetch = reinterpret_cast<Fetch*>(context);
    fetch->answer.rowCount = list_SlotExists(key) ? rows : 0;
    pers_PostFor(key.client, fetch->answer);
    osHeap_Free(fetch);
}

void onMoved(const ListKey& key, int16_t moved, uintptr_t context) {
    auto* fetch = reinterpret_cast<Fetch*>(context);
    fetch->answer.moved = moved;
    list_ReadPage(key, {fetch->answer.pageMode, {fetch->answer.rows, fetch->rowsWanted}},
                  {listSvc_PostFetchAnswer, context});
}

void onSearched(const ListKey& key, int16_t, uintptr_t context) {
    const ListReadAnswer& answer = reinterpret_cast<Fetch*>(context)->answer;
    list_MoveAsync(key, {answer.origin, answer.move}, {onMoved, context});
}

void fetch(const ListKey& key, const TaskMessageBody& message) {
    const auto& request = static_cast<const ListReadRequest&>(message);
    if (request.rows > LIST_MOST_ROWS) sysErr_Record(898, request.rows);
    auto* fetch = osHeap_New<Fetch>();
    fetch->rowsWanted = std::min(request.rows, LIST_MOST_ROWS);
    fetch->answer = {.slot = key.slot,
                     .feedback = request.feedback,
                     .origin = request.origin,
                     .move = request.move,
                     .pageMode = request.pageMode,
                     .restart = request.restart};
    char search[sizeof request.search.text + 1] = "";
    memcpy(search, request.search.text, std::min<size_t>(request.search.length, sizeof search - 1));
    list_SetUnchanged(key, !request.restart);
    list_SetSearchText(key, search, request.matchMode,
                       {onSearched, reinterpret_cast<uintptr_t>(fetch)});
}

// --- Acting on an item: there, act, and back

struct Visit {
    ListActionRow row;
    int16_t move;
    uint32_t command;
    uint32_t argument;
    ListPosition cursor;
};

void onArrived(const ListKey& key, int16_t moved, uintptr_t context) {
    const Visit visit = *reinterpret_cast<Visit*>(context);
    osHeap_Free(reinterpret_cast<Visit*>(context));
    ListProviderState* state = list_RegistrationSlot(key);
    if (!state) return;
    const bool arrived = moved == visit.move && list_HasItems(key);
    if (arrived || visit.row.always) {
        visit.row.run({key, *state, visit.move, arrived, visit.command, visit.argument});
    } else {
        sysErr_Record(1210, key.type, visit.move);
    }
    list_SetSlotPosition(key, visit.cursor);
}

void visitItem(const ListKey& key, Visit visit) {
    if (!visit.row.run) {
        sysErr_Record(1200, key.type);
        return;
    }
    visit.cursor = list_GetSlotPosition(key);
    auto* kept = osHeap_New<Visit>();
    *kept = visit;
    list_MoveAsync(key, {.count = visit.move}, {onArrived, reinterpret_cast<uintptr_t>(kept)});
}

void activate(const ListKey& key, const TaskMessageBody& message) {
    const auto& request = static_cast<const ListSelectRequest&>(message);
    visitItem(key, {classOf(key.type)->select, request.move, request.operation, request.argument});
}

void operate(const ListKey& key, const TaskMessageBody& message) {
    const auto& request = static_cast<const ListCommandRequest&>(message);
    visitItem(key, {classOf(key.type)->command, request.move, request.command});
}

template <class M>
void serve(const M& request, ListHandler handler) {
    ListKey key;
    if (list_CheckSlotOwner(request.slot, pers_RequesterOf(request), &key)) {
        list_InTurn(key, handler, request);
    }
}

}  // namespace

void listSvc_Open(const ListOpenRequest& request) {
    const Requester client = pers_RequesterOf(request);
    const ListClass* row = classOf(request.type);
    ListKey key{.slot = LIST_NO_SLOT};
    const bool hasSlot = row && list_RegisterSlot(request.channel, request.type, client, &key);
    switch (hasSlot ? open(*row, key, request) : OPENING_REFUSED) {
        case OPENING_READY:
            return listSvc_FinishOpen(key);
        case OPENING_PENDING:
            return pers_PostFor(client, ListPendingNotice{});
        case OPENING_REFUSED:
            list_ReleaseSlot(key);
            return pers_PostFor(client, ListOpenAnswer{.slot = LIST_NO_SLOT, .type = request.type});
    }
}

void listSvc_FinishOpen(const ListKey& key) { list_InTurn(key, build, {sizeof(TaskMessageBody)}); }

void listSvc_OnFetch(const ListReadRequest& request) { serve(request, fetch); }
void listSvc_OnActivate(const ListSelectRequest& request) { serve(request, activate); }
void listSvc_OnOperate(const ListCommandRequest& request) { serve(request, operate); }

void listSvc_OnClose(const ListCloseRequest& request) {
    ListKey key;
    if (list_CheckSlotOwner(request.slot, {request.receiverUnit, request.receiverHost}, &key)) {
        list_CloseSlot(key);
    }
}

void listSvc_Prepare(const ListKey& key, ListDone done) {
    list_AddSearchFilter(key);
    for (const ListItemFilter filter : classOf(key.type)->filters) {
        if (filter) list_AddFilter(key, filter);
    }
    list_Evaluate(key, done);
}

void listSvc_Refresh(const ListKey& key) { listSvc_Prepare(key, {onRefreshed}); }

void listSvc_SendOperationResult(const ListKey& key, uint32_t operation, ListResult result,
                                 uint8_t attribute) {
    pers_PostFor(key.client, ListSelectAnswer{.slot = key.slot,
                                              .done = result == LIST_DONE,
                                              .attribute = attribute,
                                              .type = key.type,
                                              .operation = operation,
                                              .result = result});
}
