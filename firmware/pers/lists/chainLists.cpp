#include "pers/lists/chainLists.h"

#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/lists/dbList.h"
#include "pers/lists/listSel.h"
#include "pers/lists/listSvc.h"
#include "pers/lists/listTxt.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/channels.h"
#include "settings/dialling.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/systems.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr uint16_t ROOT_OF_CODES = 10;
constexpr uint16_t ROOT_OF_TONE_PRESETS = 23;
constexpr uint32_t MOST_SCAN_LISTS = 300;

struct RememberedItem {  // what the user has chosen last, for the channels that share the list
    uint16_t list;
    uint16_t position;

    uint16_t in(uint16_t wanted) const { return wanted == list ? position : 0; }
};

struct ListHooks {
    ListRecordHook current;
    ListRecordHook root;
};

constinit struct {
    uint16_t editedScanList = NONE;
    uint16_t editedZone;

    ChannelTonesNotice tones;
    bool tonesOfCurrentChannel;

    ListHooks groups;
    ListHooks statuses;
    RememberedItem contact;
    RememberedItem shortName;
} self{};

constexpr ListProviderOps plainOps = dbList_Ops({});

template <class State = DbListBase>
State* newChain(uint16_t first, uint16_t start = 0) {
    auto* list = osHeap_New<State>();
    dbList_Init(*list, first, start);
    return list;
}

uint16_t positionOf(const ListProviderState& state) {
    return static_cast<const DbListBase&>(state).position;
}

// The first item under the heading that a root record names.
uint16_t firstUnder(ParamField head, uint16_t root) {
    return dbList_ValueOf(paramDb_ReadOr(head, root, NONE));
}

uint16_t ask(ListRecordHook hook, ChannelEntry channel) { return hook ? hook(channel) : NONE; }

// --- Zones and channels

bool listProv_IsSelectedEntry(const ListProviderState& state) {
    return positionOf(state) == listSel_SelectedEntry();
}
bool listProv_IsTable10Current(const ListProviderState& state) {
    return positionOf(state) == self.editedZone;
}
constexpr ListProviderOps zoneOps = dbList_Ops({.isMarked = listProv_IsSelectedEntry});
constexpr ListProviderOps scanZoneOps = dbList_Ops({.isMarked = listProv_IsTable10Current});

uint16_t orElse(uint16_t record, uint16_t other) { return record != NONE ? record : other; }

// On what the user has chosen last, or else on what the radio has.
void initSelection(DbListBase& list) {
    const uint16_t entry = orElse(listSel_PendingChannel(), listSel_CurrentChannel());
    const uint16_t group = orElse(listSel_PendingGroup(), listSel_ActiveGroupRecord());
    const bool onGroup =
        listSel_SteppedOntoGroup() ||
        (!listSel_ScansOverChannel() && (listSel_GroupActive() || listSel_GroupChosen()));
    const uint16_t zone = listSel_SelectedEntry();
    const bool isInZone = zone == (onGroup ? paramDb_ReadOr(scanList_zone, group)
                                           : paramDb_ReadOr(channelEntry_zone, entry));
    const uint16_t item =
        onGroup ? paramDb_ReadOr(scanList_name, group) : paramDb_ReadOr(channelEntry_name, entry);
    dbList_Init(list, dbList_ValueOf(zone), isInZone ? item : 0);
}

ListNoticeResult listProv_OnSelectionNotice(const TaskMessageBody& notice,
                                            ListProviderState** state) {
    if (notice.id != PERS_ZONE_CHOSEN) return LIST_NOT_CONCERNED;
    initSelection(static_cast<DbListBase&>(**state));
    return LIST_CHANGED;
}

bool isChannel(const ListProviderState& state) {
    return dbList_GetAttribute(state) == LIST_ITEM_KIND_CHANNEL;
}

bool listProv_IsCurrentSelection(const ListProviderState& state) {
    const bool onGroup = listSel_GroupActive() && !listSel_ScansOverChannel();
    const uint16_t current = onGroup ? listSel_CurrentGroup() : listSel_CurrentChannel().record;
    return isChannel(state) != onGroup && list_GetItemDbValue(state) == current;
}

uint32_t listProv_ItemNumber(const ListProviderState& state) {
    const ParamField number = isChannel(state) ? channelEntry_number : scanList_number;
    const uint16_t record = list_GetItemDbValue(state);
    if (!paramDb_HasRecord(number, record)) sysErr_Record(241, positionOf(state), record);
    return paramDb_ReadOr(number, record);
}

bool dbList_GetNumberItem(const ListProviderState& state, std::span<char> text,
                          ListItemInfo* info) {
    if (!dbList_GetItem(state, text, info)) return false;
    baseLib_U32ToDecimalString(listProv_ItemNumber(state), text.data(), text.size());
    return true;
}

constexpr ListProviderOps channelOps = dbList_Ops({.onNotice = listProv_OnSelectionNotice,
                                                   .isMarked = listProv_IsCurrentSelection,
                                                   .getItemExtra = listProv_ItemNumber});
constexpr ListProviderOps numberOps = dbList_Ops({.onNotice = listProv_OnSelectionNotice,
                                                  .getItem = dbList_GetNumberItem,
                                                  .isMarked = listProv_IsCurrentSelection});

// False: there is no such item, which is the answer then.
bool answerSelection(const ListAction& action) {
    const bool isDone = action.arrived && list_IsUnchanged(action.key);
    listSvc_SendOperationResult(action.key, 0, isDone ? LIST_DONE : LIST_FAILED,
                                action.arrived ? dbList_GetAttribute(action.state) : 0);
    return action.arrived;
}

void tellLists(PersEvent event) { list_NotifyAll({sizeof(TaskMessageBody), event}); }

uint32_t listProv_ItemValueExtra(const ListProviderState& state) {
    return list_GetItemDbValue(state);
}
constexpr ListProviderOps valueOps = dbList_Ops({.getItemExtra = listProv_ItemValueExtra});

// --- Status digits

struct CodeList : DbListBase {
    uint32_t option;
    ChannelEntry channel;
    bool plain;
    CodeSource source;
    CodeChoice choice;
};

CodeSource sourceOf(uint32_t option, ChannelEntry channel) {
    constexpr uint32_t OF_CHANNEL = 0x07FF;
    constexpr uint32_t OF_SCAN_LIST = 0x10FF;
    const uint32_t whose = option >> 16 & 0x7FFF;
    const auto record = static_cast<uint16_t>(option);
    if (whose == 0 && record == 0) {
        const uint16_t scanList = listSel_ActiveGroupRecord();
        return dbList_FindTable1dRecord(scanList == NONE ? channel : ENTRY_NONE, scanList);
    }
    return dbList_FindTable1dRecord(ChannelEntry{whose == OF_CHANNEL ? record : NONE},
                                    whose == OF_SCAN_LIST ? record : NONE);
}

void listProv_BuildRoot10(CodeList& list) {
    const bool sameFormat =
        dbGet_SignallingOfChannel(list.channel) == dbGet_SignallingOfChannel(listSel_UnitWordB());
    const uint16_t wanted = sameFormat ? listSel_UnitWordA() : uint16_t{CALL_LEVEL_NONE};
    dbList_Init(list, dbList_RootRecord(ROOT_OF_CODES), 0);
    while (!dbList_IsEmpty(list) && list_GetItemDbValue(list) != wanted) {
        if (dbList_StepForward(list)) continue;
        sysErr_Record(224, wanted);
        dbList_GotoFirst(list);
        break;
    }

    list.source = sourceOf(list.option, list.channel);
    const bool hasFormat = list.source.call != NONE;
    const uint8_t digits = hasFormat ? dbList_FillCodeItem(list.source, 0, false).digits : 2;
    list.choice = {
        .onlyNoCode = digits == 0,
        .twoDigits = digits == 2,
        .servicesWithOption = !list.plain,
        .servicesWithoutOption = !list.plain && hasFormat && list.option >> 31 == 0,
        .noCode = !list.plain,
        .unnamed = paramDb_ReadOr(selectiveCall_unnamedLevels, list.source.call, 1) == 1,
    };
}

ListNoticeResult listProv_OnRoot10Notice(const TaskMessageBody& notice, ListProviderState** state) {
    if (notice.id != CallLevelNotice::ID && notice.id != ScanBegins::ID) return LIST_NOT_CONCERNED;
    listProv_BuildRoot10(static_cast<CodeList&>(**state));
    return LIST_CHANGED;
}

CodeItem codeItemOf(const ListProviderState& state) {
    const auto code = static_cast<uint8_t>(list_GetItemDbValue(state));
    return dbList_FillCodeItem(static_cast<const CodeList&>(state).source, code, false);
}

// The item that stands for no digit keeps its own name, unless it is given one.
bool listProv_Root10GetItem(const ListProviderState& state, std::span<char> text,
                            ListItemInfo* info) {
    if (!dbList_GetItem(state, text, info)) return false;
    const CodeItem item = codeItemOf(state);
    if (item.code < CALL_LEVEL_NONE || item.name != NONE) dbList_CodeItemText(item, text);
    return true;
}

bool listProv_IsRoot10Current(const ListProviderState& state) {
    return list_GetItemDbValue(state) == listSel_UnitWordA();
}

constexpr ListProviderOps codeOps = dbList_Ops({.onNotice = listProv_OnRoot10Notice,
                                                .getItem = listProv_Root10GetItem,
                                                .isMarked = listProv_IsRoot10Current});

ListProvider newCodeList(uint32_t option, ChannelEntry channel, bool plain) {
    auto* list = osHeap_New<CodeList>();
    list->option = option;
    list->channel = channel;
    list->plain = plain;
    listProv_BuildRoot10(*list);
    return {list, &codeOps};
}

// --- Tone presets. The ring's first item stands for the channel's own tones: it is shown when they
// are no preset, or to go back to them.

struct PresetList : DbListBase {
    bool overridden;
    bool hidesHead;
};

void listProv_Root23GotoFirst(ListProviderState& state) {
    dbList_GotoFirst(state);
    if (static_cast<PresetList&>(state).hidesHead) dbList_StepForward(state);
}

bool listProv_Root23StepBack(ListProviderState& state) {
    const auto& list = static_cast<PresetList&>(state);
    if (list.hidesHead && dbList_PrevRecord(list.position) == list.first) return false;
    return dbList_StepBack(state);
}

bool listProv_Root23GetItem(const ListProviderState& state, std::span<char> text,
                            ListItemInfo* info) {
    constexpr uint8_t ITEM_KIND_TONE_PRESET = 23;
    const auto& list = static_cast<const PresetList&>(state);
    if (dbList_IsEmpty(list) || list.position != list.first)
        return dbList_GetItem(list, text, info);
    baseLib_StrlcpyUtf8(text.data(), list.overridden ? "Original" : "Unknown Pair", text.size());
    info->attribute = ITEM_KIND_TONE_PRESET;
    return true;
}

constexpr ListProviderOps presetOps = dbList_Ops({.gotoFirst = listProv_Root23GotoFirst,
                                                  .stepBack = listProv_Root23StepBack,
                                                  .getItem = listProv_Root23GetItem});

void askForTones(Requester requester, ChannelEntry entry, bool isCurrent) {
    self.tones.entry = entry;
    self.tonesOfCurrentChannel = isCurrent;
    pers_PostFor(requester, PresetQuery{.channel = entry});
}

// --- Contacts and statuses

struct ContactList : DbListBase {
    uint32_t ownUnit;
};

uint32_t unitOf(const ListProviderState& state) {
    return paramDb_ReadOr(contact_unit, list_GetItemDbValue(state));
}
bool isContactOrAll(const ListProviderState& state) {
    return dbList_IsExtraItem(state) || dbList_GetAttribute(state) == LIST_ITEM_KIND_CONTACT;
}

uint32_t symbolOf(const ListProviderState& state) {
    return paramDb_ReadOr(status_symbol, list_GetItemDbValue(state));
}

// The row's value says whom the status goes to.
bool listProv_Field5Class(const ListProviderState& state, std::span<char> text,
                          ListItemInfo* info) {
    constexpr uint8_t AS_THE_CHANNEL_SAYS = 7;
    constexpr uint8_t classes[] = {0, AS_THE_CHANNEL_SAYS, 1, 3, 6, 2};
    if (!dbList_GetItem(state, text, info)) return false;
    const uint32_t symbol = symbolOf(state);
    info->value = symbol < std::size(classes) ? classes[symbol] : AS_THE_CHANNEL_SAYS;
    return true;
}
constexpr ListProviderOps statusOps = dbList_Ops({.getItem = listProv_Field5Class});

}  // namespace

// --- Zones and channels

ListProvider listProv_CreateEntryChain() {
    return {newChain(listSel_RootEntry(), listSel_SelectedEntry()), &zoneOps};
}

bool listFlt_EntryKind2or9(const ListProviderState& state) {
    const uint32_t kind = paramDb_ReadOr(listItem_kind, list_GetItemDbValue(state));
    return kind == LIST_ITEM_KIND_CHANNEL || kind == LIST_ITEM_KIND_SCAN_LIST;
}

void listProv_SelectZone(const ListAction& action) {
    if (action.arrived) listSel_SelectItem(positionOf(action.state), action.key.client);
    if (answerSelection(action)) tellLists(PERS_ZONE_CHOSEN);
}

ListProvider listProv_CreateSelectionChain(bool asNumbers) {
    DbListBase* list = dbList_Alloc();
    initSelection(*list);
    return {list, asNumbers ? &numberOps : &channelOps};
}

bool listFlt_Kind2Flagged(const ListProviderState& state) {
    const uint16_t channel = paramDb_ReadOr(channelEntry_channel, list_GetItemDbValue(state), NONE);
    return isChannel(state) && paramDb_ReadOr(channel_takesTonePreset, channel);
}

void listProv_SelectSelectionItem(const ListAction& action) {
    if (action.arrived) {
        listSel_SelectByKind(list_GetItemDbValue(action.state), dbList_GetAttribute(action.state),
                             action.key.client);
    }
    answerSelection(action);
}

ListProvider listProv_CreateTable10Chain(uint32_t scanList) {
    if (scanList >= MOST_SCAN_LISTS) sysErr_Record(90, scanList);
    self.editedZone = listProv_GroupOfList(static_cast<uint16_t>(scanList));
    self.editedScanList = static_cast<uint16_t>(scanList);
    return {newChain(listSel_RootEntry(), self.editedZone), &scanZoneOps};
}

void listProv_SelectTable10Item(const ListAction& action) {
    self.editedZone = positionOf(action.state);
    tellLists(PERS_SCAN_ZONE_CHOSEN);
}

uint16_t listProv_GroupOfList(uint16_t scanList) {
    if (scanList == self.editedScanList) return self.editedZone;
    self.editedScanList = NONE;
    return paramDb_ReadOr(scanList_zone, scanList);
}

// --- Stored calls and texts

ListProvider listProv_CreateSubChain(ChannelEntry channel) {
    ChannelEntry valid;
    const bool exists = dbGet_IsChannel(channel, &valid);
    return {newChain(exists ? paramDb_ReadField(channel_callRing, dbGet_ChannelOfEntry(valid)) : 0),
            &plainOps};
}

ListProvider listProv_CreateKindChain(ChannelEntry channel) {
    uint16_t first = 0;
    uint16_t profile;
    if (dbGet_FindProfile(channel, &profile)) {
        const uint16_t kind = dbGet_Kind(profile);
        const uint16_t signalling = dbGet_Signalling(profile);
        if (kind == PROFILE_KIND_SELECTIVE_CALL) {
            first = paramDb_ReadOr(selectiveCall_callRing, signalling);
        } else if (kind == PROFILE_KIND_TONE_SIGNALLING) {
            first = paramDb_ReadOr(toneSignalling_callRing, signalling);
        }
    }
    return {newChain(first), &plainOps};
}

ListProvider listProv_Create05Pair(ChannelEntry channel) {
    return {newChain(dbGet_ProfileOf(channel, profile_dtmfStatusRing)), &plainOps};
}

ListProvider listProv_CreateModeChain(ChannelEntry channel) {
    uint16_t first = 0;
    if (!sysman_IsNormalOperation()) {
        const uint16_t system = paramDb_FindFirst({{system_number, listSel_UnitSelector()}});
        first = paramDb_ReadOr(system_detailRing, system);
    } else if (dbGet_RemoteList(channel) != 0) {
        first = firstUnder(remoteRoot_head, dbGet_ProfileOf(channel, profile_remoteRoot));
    }
    return {newChain(first), &plainOps};
}

void listProv_ModeItemText(const ListProviderState& state, std::span<char> text) {
    const ParamField field = sysman_IsNormalOperation() ? remoteFunction_text : listText_text;
    paramDb_ReadTextOrNone(field, list_GetItemDbValue(state), text);
}

ListProvider listProv_CreateEmptyChain() { return {newChain(0), &valueOps}; }

// --- Status digits

ListProvider listProv_CreateRoot10Chain(uint32_t option, ChannelEntry channel) {
    return newCodeList(option, channel, false);
}
ListProvider listProv_CreateRoot10Plain(ChannelEntry channel) {
    return newCodeList(0, channel, true);
}

bool listFlt_Root10Allowed(const ListProviderState& state) {
    return dbList_CodeItemAccept(codeItemOf(state), static_cast<const CodeList&>(state).choice);
}

void listProv_SendItemValue(const ListAction& action) {
    if (!action.arrived) sysErr_Record(1676, action.key.type, action.move);
    const uint16_t code =
        list_HasItems(action.key) ? list_GetItemDbValue(action.state) : uint16_t{CALL_LEVEL_NONE};
    pers_PostFor(action.key.client,
                 ListValueAnswer{.slot = action.key.slot, .value = static_cast<uint8_t>(code)});
}

// --- Tone presets

void listProv_SendOwnPair(const PersMessage& request) {
    askForTones(pers_RequesterOf(request), listSel_CurrentChannel(), true);
}

void listProv_SendPairSelect(const ListAction& action) {
    askForTones(action.key.client, ChannelEntry{list_GetItemDbValue(action.state)}, false);
}

void listProv_StorePairRecord(const ChannelTonesNotice& notice) {
    self.tones = notice;
    const TonePresetStage stage = self.tonesOfCurrentChannel ? TONE_PRESET_FOR_CURRENT_CHANNEL
                                                             : TONE_PRESET_FOR_CHOSEN_CHANNEL;
    pers_PostFor(pers_RequesterOf(notice), TonePresetNotice{.stage = stage, .entry = notice.entry});
}

ListProvider listProv_CreateRoot23Chain() {
    const ChannelTonesNotice& tones = self.tones;
    const uint16_t preset = paramDb_FindUnsorted({{tonePreset_receiveTone, tones.receiveTone},
                                                  {tonePreset_receiveKind, tones.receiveKind},
                                                  {tonePreset_transmitTone, tones.transmitTone},
                                                  {tonePreset_transmitKind, tones.transmitKind}});
    auto* list = newChain<PresetList>(dbList_RootRecord(ROOT_OF_TONE_PRESETS));
    list->overridden = tones.overridden;
    list->hidesHead = !tones.overridden && preset != NONE;
    listProv_Root23GotoFirst(*list);
    for (uint16_t i = list->hidesHead; preset != NONE && i < preset; i++) dbList_StepForward(*list);
    return {list, &presetOps};
}

void listProv_SendPairDetail(const ListAction& action) {
    const ChannelEntry entry =
        self.tonesOfCurrentChannel ? self.tones.entry : ChannelEntry(action.command);
    pers_PostFor(action.key.client, TonePresetNotice{.stage = TONE_PRESET_CHOSEN,
                                                     .preset = list_GetItemDbValue(action.state),
                                                     .entry = entry});
}

// --- Groups

void listProv_SetHooksA(ListRecordHook group, ListRecordHook root) { self.groups = {group, root}; }

ListProvider listProv_CreateHookChainA(ChannelEntry channel) {
    const uint16_t first = firstUnder(groupRoot_head, ask(self.groups.root, channel));
    return {newChain(first, paramDb_ReadOr(group_item, ask(self.groups.current, channel))),
            &plainOps};
}

void listProv_SelectHookItem(const ListAction& action) {
    if (dbList_GetAttribute(action.state) != LIST_ITEM_KIND_GROUP) return;
    listProv_SendHookSelect(list_SlotParam(action.key), list_GetItemDbValue(action.state),
                            action.key.client);
}

void listProv_SendHookSelect(ChannelEntry channel, uint16_t group, Requester requester) {
    pers_PostFor(requester, ChannelValue{.value = group, .channel = channel});
}

// --- Contacts

void listProv_RegisterKeyedChain(const ListKey& key, const ListOpenRequest& request) {
    const uint16_t contacts = dbGet_ContactList(request.channel);
    const uint16_t root = contacts ? dbGet_ProfileOf(request.channel, profile_contactRoot) : NONE;
    auto* list =
        newChain<ContactList>(firstUnder(contactRoot_head, root), self.contact.in(contacts));
    const uint16_t contact = list->position;
    const bool beginsOnContact = request.option == LIST_CONTACTS_BEHIND_ALL;
    if (beginsOnContact || request.option == LIST_CONTACTS_WITH_ALL) dbList_AddExtraItem(*list, 1);
    if (beginsOnContact && contact != 0) list->position = contact;
    if (contacts != 0) list->ownUnit = dbGet_OwnNumber(request.channel);
    list_SetSlotProvider(key, request.wraps, {list, &plainOps});
}

bool listFlt_KeyedValueDiffers(const ListProviderState& state) {
    return dbList_IsExtraItem(state) ||
           unitOf(state) != static_cast<const ContactList&>(state).ownUnit;
}

void listProv_SelectKeyedItem(const ListAction& action) {
    if (!isContactOrAll(action.state)) return;
    const ChannelEntry channel = list_SlotParam(action.key);
    if (!dbList_IsExtraItem(action.state)) {
        self.contact = {dbGet_ContactList(channel), positionOf(action.state)};
    }
    listProv_SendKeyedSelect(0, unitOf(action.state), channel, action.key.client);
}

void listProv_KeyedItemDetail(const ListAction& action) {
    if (!isContactOrAll(action.state)) return;
    pers_PostFor(action.key.client, ContactChosen{.channel = list_SlotParam(action.key),
                                                  .unit = unitOf(action.state)});
}

void listProv_SendKeyedSelect(uint32_t callType, uint32_t unit, ChannelEntry channel,
                              Requester requester, CallCompletion done) {
    pers_PostFor(
        requester,
        CallTypeStart{.callType = callType, .value = unit, .channel = channel, .done = done});
}

// --- Statuses

void listProv_SetHooksB(ListRecordHook status, ListRecordHook root) {
    self.statuses = {status, root};
}

ListProvider listProv_CreateHookChainB(ChannelEntry channel) {
    const uint16_t first = firstUnder(statusRoot_head, ask(self.statuses.root, channel));
    return {newChain(first, paramDb_ReadOr(status_item, ask(self.statuses.current, channel))),
            &statusOps};
}

uint16_t listProv_HookFieldB(ChannelEntry channel) {
    return paramDb_ReadOr(statusRoot_statusesInRound, ask(self.statuses.root, channel));
}

bool listFlt_Field5NonZero(const ListProviderState& state) { return symbolOf(state) != 0; }

void listProv_SelectField5Item(const ListAction& action) {
    if (dbList_GetAttribute(action.state) != LIST_ITEM_KIND_STATUS) return;
    pers_PostFor(action.key.client, StatusChoice{.entry = list_GetItemDbValue(action.state),
                                                 .channel = list_SlotParam(action.key)});
}

// --- Short names

void listProv_RegisterRemembered(const ListKey& key, const ListOpenRequest& request) {
    const uint16_t root = dbGet_ProfileOf(request.channel, profile_shortNameRoot, NONE);
    DbListBase* list = newChain(firstUnder(shortNameRoot_head, root),
                                self.shortName.in(dbGet_ShortNameList(request.channel)));
    if (request.option != 0) dbList_AddExtraItem(*list, 1);
    list_SetSlotProvider(key, request.wraps, {list, &plainOps});
}

void listProv_SelectRememberedItem(const ListAction& action) {
    if (dbList_IsExtraItem(action.state)) return;
    const ChannelEntry channel = list_SlotParam(action.key);
    listTxt_SendEbText(channel, list_GetItemDbValue(action.state));
    self.shortName = {dbGet_ShortNameList(channel), positionOf(action.state)};
}
