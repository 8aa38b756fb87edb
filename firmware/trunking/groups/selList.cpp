#include "trunking/groups/selList.h"

#include <cstring>
#include <utility>

#include "pers/core/everyMode.h"
#include "pers/interface/functionMessages.h"
#include "pers/lines/functionSwitch.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "settings/dmrSystems.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "storage/config/persStore.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupReport.h"
#include "trunking/groups/selEntries.h"
#include "trunking/groups/selListEdit.h"
#include "trunking/groups/selListItems.h"
#include "trunking/reports/map27Requests.h"

namespace {

constexpr uint32_t SAVE_AFTER_MS = 1000;
constexpr size_t LONGEST_LABEL = 14;
constexpr uint32_t ANNOUNCE_IF_IT_FITS = SEL_COMMIT_ANNOUNCES | SEL_COMMIT_MUST_FIT;

constinit struct {
    bool started;
    uint8_t system;
    SelectionItems items;
    GasGroupSet givenByBearer;  // an outside one; they stand in place of those of the items
    uint8_t storedCount;
    SelectionEntry entry0Shadow;  // the last home entry whose pair was one of this system

    uint8_t requestedPosition;
    uint8_t currentIndex;
    bool overrideActive;
    bool allEntriesActive = true;
    SelectionReserve reserve;

    TimeoutHolder saveTimer;
    bool saveArmed;
    TimeoutHolder pendingTimer;
    TrkPairInfo pending;  // leads out of the system

    void (*ownListListener)(const HuntAddressList& groups);
} self{};

struct WorkingList : SelectionList {
    explicit WorkingList(bool withSpare = false) : SelectionList(selList_Build(withSpare)) {}
    WorkingList(const WorkingList&) = delete;
    ~WorkingList() { selList_Free(*this); }
};

const GasGroupSet& givenSet() {
    const bool isByBearer = self.givenByBearer.source == GAS_SOURCE_BEARER;
    return isByBearer ? self.givenByBearer : self.items.gasSet;
}

// --- Saving. A bearer gives its groups anew behind each start.

void selList_Save() {
    self.saveArmed = false;
    baseLib_TimeoutCancel(&self.saveTimer);
    const SelectionEntry& home = self.items.entries[SELECTION_HOME];
    const bool isValid = trkDir_IsDialablePair(home.dirA, home.dirB, true);
    if (isValid || self.entry0Shadow.dirA == 0) self.entry0Shadow = home;
    selList_WriteItems(self.system, self.items, self.entry0Shadow);
}

// --- Telling others

void selList_Publish(const SelectionList& list) {
    const HuntAddressList groups = selList_ExpandAll(list, true);
    std::ranges::sort(std::span(groups.entries, groups.count), {}, &HuntListedAddress::address);
    if (self.ownListListener) self.ownListListener(groups);
    hunt_RequestAddressList(groups);
}

void reportFreeCount(const SelectionList& list) {
    hunt_RequestSelectionFreeCount(selList_CheckCapacity(list, self.reserve).free);
}

void selList_PublishGasAddresses() {
    GroupSetAddresses addresses{};
    for (size_t i = 0; givenSet().source == GAS_SOURCE_DMR && i < GAS_GROUPS; i++) {
        addresses.values[i] = trunkAddr_Join(givenSet().groups[i].address).value;
    }
    callMgr_OpNotice(addresses);
}

void makeLabel(const TrkAddresses& addresses, SelectionEntry& entry) {
    DialDigits digits{};
    if (!addresses.empty()) {
        digits = dialPlan_AddressDigits(addresses[0].address, addresses[0].individual,
                                        {entry.label, LONGEST_LABEL + 1});
    }
    entry.kind &= ~SEL_NO_LABEL;
    if (!digits.found || digits.count > LONGEST_LABEL) entry.kind |= SEL_NO_LABEL;
}

void selList_Notify(const SelectionList& list, bool announces, bool noSave, uint8_t position) {
    auto* entries =
        static_cast<SelectionEntry*>(osHeap_Calloc(list.capacity, sizeof *list.entries));
    for (uint8_t i = 0; i < list.count; i++) {
        entries[i] = list.entries[i];
        makeLabel(selList_EntryAddresses(list, i, false), entries[i]);
    }
    osMsg_Send(TASK_ID_PERS,
               SelectionListNotice{.count = list.count,
                                   .storedCount = list.storedCount,
                                   .entries = entries,
                                   .groups = givenSet().groups,
                                   .announces = announces,
                                   .overrideActive = list.overrideActive,
                                   .noSave = noSave,
                                   .full = list.storedCount == SELECTION_MOST_STORED,
                                   .options = {tcfg_Read(ownUnit_mayEditGroups) != 0,
                                               tcfg_Read(ownUnit_maySwitchGroups) != 0,
                                               tcfg_Read(ownUnit_mayPrioritise) != 0,
                                               tcfg_Read(ownUnit_keepsZone) != 0},
                                   .position = position,
                                   .currentIndex = list.currentIndex});
}

void selList_Reply(SelectionOp op, SelResult result, uint8_t index) {
    osMsg_Send(TASK_ID_PERS, SelectionReply{.op = op, .result = result, .index = index});
}

template <class Notice>
SelResult noticeDialled(TrunkAddressParts address, bool individual) {
    Notice notice{};
    notice.prefix = address.prefix;
    notice.ident = address.ident;
    notice.individual = individual;
    pers_PostFor(REQUESTER_UI, notice);
    return SEL_DONE;
}

// --- The working list becomes the real one

SelResult selList_Commit(const SelectionList& list, uint32_t commitFlags, bool noSave,
                         uint8_t position) {
    if (!self.started) return SEL_REFUSED;
    const SelectionRoom room = selList_CheckCapacity(list, self.reserve);
    if (commitFlags & SEL_COMMIT_MUST_FIT && !room.fits) return SEL_FULL;

    std::ranges::fill(self.items.entries, SelectionEntry{});
    std::ranges::copy(selList_Stored(list), self.items.entries);
    self.storedCount = list.storedCount;
    self.requestedPosition = list.requestedPosition;
    self.currentIndex = list.currentIndex;
    self.overrideActive = list.overrideActive;
    if (!noSave) selList_ArmSave();

    trkDir_SetSelection(selList_HomeZone(list));
    selList_Publish(list);
    hunt_RequestSelectionFreeCount(room.free);
    selList_Notify(list, commitFlags & SEL_COMMIT_ANNOUNCES, noSave, position);
    return SEL_DONE;
}

SelResult selList_CommitAndPublish(const SelectionList& list, uint32_t commitFlags, bool noSave,
                                   uint8_t position) {
    const SelResult result = selList_Commit(list, commitFlags, noSave, position);
    if (result == SEL_DONE) gas_OnListCommitted();
    return result;
}

// What the system has given counts even where the list is too long for it by now.
void selList_Rebuild() {
    WorkingList list;
    selList_Resolve(list);
    selList_Commit(list, SEL_COMMIT_ANNOUNCES, false, SELECTION_POSITION_NONE);
    selList_PublishGasAddresses();
    gas_OnListRebuilt();
}

// --- A pair that leads to another system, or to a conventional channel

void selList_PostPending(bool byUser) {
    const TrkPairInfo& pair = self.pending;
    selList_SaveNow();
    if (pair.kind == TRK_PAIR_REDIRECT) {
        selList_SetStoredHomePair(pair.targetSystem, {pair.targetZone, pair.target});
        return pers_PostRequest1d38(START_MODE_TRUNKED_OTHER, pair.targetSystem, byUser);
    }
    const bool isChannel = pair.kind == TRK_PAIR_CHANNEL;
    pers_PostRequest1d38(isChannel ? START_MODE_CHANNEL : START_MODE_CHANNEL_HELD, pair.target,
                         byUser);
}

bool mustStay() { return callMgr_IsBusy() || sysman_IsInEmergency(); }

// A call or an emergency that has begun meanwhile goes first.
void onPendingTimer(TimeoutHolder* timer) {
    constexpr uint32_t LATER_MS = 2000;
    if (mustStay()) return baseLib_TimeoutArm(timer, LATER_MS);
    selList_PostPending(true);
}

void armPending(const TrkPairInfo& pair, uint32_t delayKind) {
    constexpr uint32_t delaysMs[] = {0, 0, 2000, 4000, 10'000};
    self.pending = pair;
    const uint32_t ms = delayKind < std::size(delaysMs) ? delaysMs[delayKind] : 0;
    if (ms == 0) return selList_PostPending(delayKind != SEL_DELAY_NOT_BY_USER);
    baseLib_TimeoutArm(&self.pendingTimer, ms);
}

TrkRangeInfo effectiveAddress() {
    const WorkingList list;
    const TrkAddresses addresses =
        selList_EntryAddresses(list, selList_EffectiveIndex(list), false);
    return addresses.empty() ? TrkRangeInfo{} : addresses[0];
}

SelResult commitEdit(const SelectionList& list, const SelectionEdit& request,
                     const SelectionOutcome& outcome) {
    TrkPairInfo pair{};
    if (outcome.isEffective) {
        baseLib_TimeoutCancel(&self.pendingTimer);
        trkDir_GetPairInfo(request.dirValue, request.dirB, &pair);
    }
    const bool leaves = pair.leavesSystem();
    if (leaves && mustStay()) return SEL_CHANGE_PENDING;

    const SelResult result =
        selList_CommitAndPublish(list, request.commitFlags, leaves, outcome.position);
    if (result != SEL_DONE) return result;
    osMsg_Call<callMgr_TermListPosition>(TASK_ID_PERS);
    const TrkRangeInfo chosen = effectiveAddress();
    if (outcome.isEffective && !chosen.individual) {
        callMgr_OpGroupChosen(trunkAddr_Join(chosen.address));
    }
    if (!leaves) return SEL_DONE;
    armPending(pair, request.delayKind);
    return SEL_CHANGE_PENDING;
}

// --- Groups that the system gives

void appendGiven(SelectionList& list, TrunkAddressParts address, bool counts) {
    list.entries[list.count++] = {.address = address,
                                  .flags = SEL_CHOSEN,
                                  .kind = SEL_KIND_ADDRESS,
                                  .optionA = tcfg_Read(dmrCalls_mayInterrupt) != 0,
                                  .optionB = tcfg_Read(dmrCalls_givesWay) != 0,
                                  .countFlag = counts};
}

bool isGiven(const SelectionList& list, TrunkAddressParts address) {
    return std::any_of(
        list.entries + list.storedCount, list.entries + list.count,
        [&](const SelectionEntry& entry) { return entry.address.isSameParty(address); });
}

void selList_OnSignalledAddress(TrunkAddress address) {
    self.items.signalled = trunkAddr_Split(address);
    selList_Rebuild();
}

void selList_OnGasResult(const GasResultRecord& record) {
    GasGroupSet set{.selectedGroup = GAS_NO_GROUP};
    if (self.items.gasSet.source == GAS_SOURCE_DMR) set = self.items.gasSet;
    if (record.mode == GAS_RESULT_GROUPS) {
        gas_MergeGroupValues(record, set.groups);
        if (record.select) set.selectedGroup = 0;
    } else if (gas_MergeNamedGroup(record, set.groups) && record.select) {
        set.selectedGroup = GAS_GROUPS - 1;
    }
    selList_SetGasSet(set.groups, GAS_SOURCE_DMR, set.selectedGroup);
}

void selList_OnGasTable(const GasTableRecord& table) {
    GasGroupSet set{.selectedGroup = GAS_NO_GROUP};
    for (uint8_t i = 0; i < GAS_GROUPS; i++) {
        const GasTableRecord::Group& given = table.groups[i];
        if (given.address == 0) continue;
        set.groups[i].address = trunkAddr_Split({tcfg_GetNumberingScheme(), given.address});
        baseLib_CopyPadUtf8(set.groups[i].name, given.name, strnlen(given.name, sizeof given.name),
                            sizeof given.name);
        if (given.selected) set.selectedGroup = i;
    }
    selList_SetGasSet(set.groups, GAS_SOURCE_BEARER, set.selectedGroup);
}

}  // namespace

// --- The start

SelectionItems& selList_ItemsToLoad() { return self.items; }

void selList_Begin(uint8_t storedCount) {
    if (!self.started) {
        baseLib_TimeoutInit(&self.saveTimer, [](TimeoutHolder*) { selList_Save(); });
        baseLib_TimeoutInit(&self.pendingTimer, onPendingTimer);
    }
    self.started = true;
    self.system = dbGet_CurrentSelection();
    self.storedCount = storedCount;
    self.overrideActive = false;
    self.entry0Shadow = self.items.entries[SELECTION_HOME];
    self.givenByBearer = {};
    // Older software has stored those, too.
    if (self.items.gasSet.source == GAS_SOURCE_BEARER)
        std::swap(self.givenByBearer, self.items.gasSet);

    const WorkingList list;
    trkDir_SetSelection(selList_HomeZone(list));
    selList_Notify(list, false, false, SELECTION_POSITION_NONE);
    selList_Refresh();
}

void selList_Refresh() {
    const WorkingList list;
    selList_Publish(list);
    selList_PublishGasAddresses();
    reportFreeCount(list);
}

void selList_ArmSave() {
    self.saveArmed = true;
    baseLib_TimeoutArm(&self.saveTimer, SAVE_AFTER_MS);
}

void selList_SaveNow() {
    if (self.saveArmed) selList_Save();
}

void selList_SetOwnListListener(void (*listener)(const HuntAddressList& groups)) {
    self.ownListListener = listener;
}

// --- The working list

SelectionList selList_Build(bool withSpare) {
    const SelectionItems& items = self.items;
    const GasGroupSet& set = givenSet();
    SelectionList list{.count = self.storedCount,
                       .storedCount = self.storedCount,
                       .overrideActive = self.overrideActive,
                       .requestedPosition = self.requestedPosition,
                       .currentIndex = self.currentIndex};
    auto isUsed = [](const GasGroup& group) { return group.address.ident != 0; };
    list.capacity = self.storedCount + SELECTION_FIRST_FREE + withSpare +
                    std::ranges::count_if(set.groups, isUsed) + (items.signalled.ident != 0);
    list.entries = static_cast<SelectionEntry*>(osHeap_Calloc(list.capacity, sizeof *list.entries));

    std::copy_n(items.entries, self.storedCount, list.entries);
    for (const GasGroup& group : set.groups) {
        if (isUsed(group) && !isGiven(list, group.address))
            appendGiven(list, group.address, tcfg_Read(numbering_countsDerived));
    }
    if (items.signalled.ident != 0) appendGiven(list, items.signalled, true);
    return list;
}

void selList_Free(SelectionList& list) {
    osHeap_Free(list.entries);
    list = {};
}

// --- Requests. Menus leave out what the user may not do; keys, codes and applications ask.

void selList_OnEditRequest(const SelectionEdit& request) {
    const bool changesEntries = request.op == SEL_OP_ADD || request.op == SEL_OP_REMOVE ||
                                request.op == SEL_OP_REMOVE_CATEGORY;
    if (changesEntries && !tcfg_Read(ownUnit_mayEditGroups)) {
        return selList_Reply(request.op, SEL_REFUSED, request.index);
    }
    WorkingList list(true);
    const SelectionOutcome outcome = selList_ApplyEdit(list, request);
    SelResult result = outcome.result;
    if (result == SEL_DONE) {
        selList_Resolve(list);
        result = commitEdit(list, request, outcome);
    }
    selList_Reply(request.op, result, request.index);
}

void selList_OnChooseRequest(const SelectionChoose& request) {
    WorkingList list;
    SelResult result = SEL_REFUSED;
    if (tcfg_Read(ownUnit_maySwitchGroups)) {
        result = selList_Select(list, request.index, request.set, SEL_CHOSEN,
                                request.exclusive == SEL_EXCLUSIVE);
    }
    if (result == SEL_DONE)
        result = selList_CommitAndPublish(list, request.commitFlags, false, request.index);
    selList_Reply(request.set ? SEL_OP_ENTRY_ON : SEL_OP_ENTRY_OFF, result, request.index);
}

void selList_OnChooseCategory(const SelectionChooseCategory& request) {
    if (!tcfg_Read(ownUnit_maySwitchGroups)) {
        const SelectionOp op = request.set ? SEL_OP_CATEGORY_ON : SEL_OP_CATEGORY_OFF;
        return selList_Reply(op, SEL_REFUSED, request.category);
    }
    WorkingList list;
    if (request.exclusive == SEL_EXCLUSIVE) selList_MarkSelectable(list, false, SEL_CHOSEN);
    SelResult result = SEL_NO_SUCH_CATEGORY;
    for (uint8_t i = 0; request.category != 0 && i < list.storedCount; i++) {
        if (list.entries[i].category() != request.category) continue;
        selList_Mark(list, i, request.set, SEL_CHOSEN);
        result = SEL_DONE;
    }
    if (result == SEL_DONE) {
        result =
            selList_CommitAndPublish(list, ANNOUNCE_IF_IT_FITS, false, SELECTION_POSITION_CATEGORY);
    }
    selList_Reply(request.set ? SEL_OP_CATEGORY_ON : SEL_OP_CATEGORY_OFF, result, request.category);
}

void selList_OnChooseAll(const SelectionChooseAll& request) {
    selList_ChooseAll(request.set, true);
}

void selList_OnCallRequest(const SelectionCall& request) {
    const Requester requester = pers_RequesterOf(request);
    const TrunkCallRecord record =
        callMgr_NewCall(request.address, request.flags, {request.zone, request.group}, requester);
    const TrunkOutcome outcome = record.callFlags & TRUNK_FLAG_EMERGENCY
                                     ? callMgr_RequestEmergencyCall(record, false)
                                     : callMgr_RequestNormalCall(record, false);
    callMgr_AnswerUnlessAccepted(requester, outcome);
}

void selList_OnEventNotice(uint8_t argument) {
    (argument != 0 ? self.reserve.eventAdded : self.reserve.eventNone) = true;
    char text[32];
    if (argument != 0 && callMgr_ShortCodeText(callMgr_LoadItem119(), text))
        selList_OnDialledEvent(text);
    reportFreeCount(WorkingList());
}

// --- For dialled codes

SelResult selList_ChooseAll(bool set, bool reply) {
    WorkingList list;
    SelResult result = tcfg_Read(ownUnit_maySwitchGroups)
                           ? selList_MarkSelectable(list, set, SEL_CHOSEN)
                           : SEL_REFUSED;
    if (result == SEL_DONE) {
        result =
            selList_CommitAndPublish(list, ANNOUNCE_IF_IT_FITS, false, SELECTION_POSITION_NONE);
    }
    if (reply) selList_Reply(set ? SEL_OP_ALL_ON : SEL_OP_ALL_OFF, result, 0);
    return result;
}

SelResult selList_ChooseAddress(TrunkAddressParts address, bool set, bool reply) {
    WorkingList list;
    uint8_t index;
    const uint8_t from = selList_HomeZone(list) != 0 ? SELECTION_OVERRIDE : SELECTION_HOME;
    if (!tcfg_Read(ownUnit_maySwitchGroups) || !selList_FindAddress(list, address, from, &index))
        return SEL_REFUSED;
    SelResult result = selList_Select(list, index, set, SEL_CHOSEN, false);
    if (list.changed) result = selList_CommitAndPublish(list, ANNOUNCE_IF_IT_FITS, false, index);
    if (reply) selList_Reply(set ? SEL_OP_ENTRY_ON : SEL_OP_ENTRY_OFF, result, index);
    return result;
}

SelResult selList_NoticeChosen(TrunkAddressParts address, bool individual) {
    return noticeDialled<OverrideDialled>(address, individual);
}
SelResult selList_NoticeUnchosen(TrunkAddressParts address, bool individual) {
    return noticeDialled<HomeDialled>(address, individual);
}

void selList_SelectAddress(TrunkAddressParts address, SelectionFlags bit) {
    WorkingList list;
    uint8_t index;
    if (!selList_FindAddress(list, address, SELECTION_HOME, &index))
        return selList_ClearBitAll(bit);
    selList_Select(list, index, true, bit, true);
    if (list.changed) selList_CommitAndPublish(list, SEL_COMMIT_ANNOUNCES, false, index);
}

void selList_ClearBitAll(SelectionFlags bit) {
    WorkingList list;
    selList_MarkSelectable(list, false, bit);
    if (list.changed)
        selList_CommitAndPublish(list, SEL_COMMIT_ANNOUNCES, false, SELECTION_POSITION_NONE);
}

void selList_OnDialledEvent(const char* text) {
    if (!self.reserve.eventAdded) return;
    DialledAddress dialled;
    if (callMgr_ParseDialledAddress(text, &dialled) != DIALLED_ADDRESS ||
        !(dialled.flags & TRUNK_CALL_GROUP)) {
        return selList_ClearBitAll(SEL_EVENT);
    }
    selList_SelectAddress({tcfg_GetNumberingScheme(), dialled.prefix, dialled.ident}, SEL_EVENT);
}

bool selList_GetAllEntriesActive() { return self.allEntriesActive; }

void selList_SetAllEntriesActive(bool on, uint8_t isToBeShown, bool republish) {
    self.allEntriesActive = on;
    const uint8_t stored = on;
    persStore_SaveItem(PERS_ITEM_GROUPS_ON, &stored, sizeof stored);
    pers_PostIndicationEvent(FUNCTION_ALL_GROUPS, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0,
                             isToBeShown);
    if (!republish || !self.started) return;
    selList_Refresh();
    gas_OnAllEntriesActive();
}

// --- Asking

TrunkAddressParts selList_GetEffectiveAddress() { return effectiveAddress().address; }

bool selList_EffectiveEntryOpen() {
    const TrkRangeInfo effective = effectiveAddress();
    return effective.address.ident != 0 && !effective.individual;
}

bool selList_FindStoredOptions(TrunkAddressParts address, bool* optionA, bool* optionB) {
    *optionA = *optionB = false;
    for (const SelectionEntry& entry : std::span(self.items.entries, self.storedCount)) {
        if (entry.address.prefix != address.prefix || entry.address.ident != address.ident)
            continue;
        if (entry.sysLinkMode) continue;
        *optionA = entry.optionA;
        *optionB = entry.optionB;
        return true;
    }
    return false;
}

uint16_t selList_GetHomeDirRelative() {
    const uint16_t zone = self.items.entries[SELECTION_HOME].dirA;
    return zone != 0 ? zone - trkDir_FirstA() + 1 : 0;
}

// --- Groups that the system gives

void selList_SetGasSet(std::span<const GasGroup> groups, GasSource source, uint8_t selected) {
    self.givenByBearer = {};
    GasGroupSet& set = source == GAS_SOURCE_BEARER ? self.givenByBearer : self.items.gasSet;
    set = {.source = source, .selectedGroup = selected < GAS_GROUPS ? selected : GAS_NO_GROUP};
    std::copy_n(groups.begin(), std::min<size_t>(groups.size(), GAS_GROUPS), set.groups);
    selList_Rebuild();
}

void selList_LeaveBearersGroups() {
    if (givenSet().source != GAS_SOURCE_BEARER) return;
    self.givenByBearer = {};
    selList_Rebuild();
}

void selList_GetGasGroups(GasGroups groups) {
    std::ranges::copy(givenSet().groups, groups.begin());
}
GasSource selList_GetGasSource() { return givenSet().source; }

void selList_PostSignalledAddress(TrunkAddress address) {
    osMsg_Call<selList_OnSignalledAddress>(TASK_ID_PERS, address);
}
void selList_PostGasResult(const GasResultRecord& record) {
    osMsg_Call<selList_OnGasResult>(TASK_ID_PERS, record);
}
void selList_PostGasTable(const GasTableRecord& table) {
    osMsg_Call<selList_OnGasTable>(TASK_ID_PERS, table);
}
