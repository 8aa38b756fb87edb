#include "trunking/groups/groupReport.h"

#include <cstring>
#include <optional>
#include <utility>

#include "cp/task/stunKill.h"
#include "pers/interface/networkMessages.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/hunting/huntController.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint32_t SOON_MS = 1000;
constexpr uint32_t AFTER_CHANGE_MS = 2000;
constexpr uint32_t RETRY_MS = 5000;
constexpr uint8_t MOST_FAILURES = 5;  // not every site knows the request
constexpr uint32_t STOP_MS = 3000;
constexpr uint32_t FAREWELL_RETRY_MS = 100;

constexpr TrunkAddress MPT_GROUP_REGISTRY = {TRUNK_SCHEME_MPT, 8136};
constexpr uint8_t STANDARD_MOST_GROUPS = 7;  // in the standard's form
constexpr uint32_t SERVICE_ONE_GROUP = 5, SERVICE_SEVERAL_GROUPS = 6;

void gas_OnRetryTimer(TimeoutHolder*);

constinit struct {
    ActivityClient* client;
    TimeoutHolder retryTimer{.callback = gas_OnRetryTimer};
    TimeoutHolder stopTimer{.callback = [](TimeoutHolder*) { callMgr_StopService(); }};

    bool requested;        // since the radio has come to this site
    bool pending;          // the system doesn't have the list
    bool suspended;        // the user is editing it
    bool compareWithLast;  // the next one isn't sent if it is the same
    bool notRequired;      // and so it was
    uint8_t failures;      // in a row, since there was last a reason to send it
    // None: no site has registered the radio since its start.
    std::optional<GasRequest> lastSent;

    TrunkAddressBlock requester;  // these two: what waits for its turn, other than the own list
    GasRequest answer;
    uint8_t lastReplaced;  // the place in a full set
    bool saysFarewell;     // what has its turn takes the groups back
} self{};

bool isMpt() { return tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT; }

void trace(const char* text) {
    HuntGasTrace line{};
    line.length = baseLib_StrlcpyUtf8(line.text, text, sizeof line.text);
    hunt_PostGasTrace(line);
}

void sendResultNotice(uint32_t bearer, bool failed) {
    pers_PostRequest1c86(NetworkState{
        .bearer = bearer, .state = failed ? NETWORK_GROUPS_FAILED : NETWORK_GROUPS_ATTACHED});
}

// --- Lists

std::span<const GasItem> itemsOf(const GasRequest& request) {
    return {request.items, std::min<size_t>(request.count, GAS_MOST_GROUPS)};
}

void addOnce(GasRequest& request, GasItem item) {
    if (item.address.value == 0 || request.count == GAS_MOST_GROUPS) return;
    if (std::ranges::count(itemsOf(request), item.address, &GasItem::address) != 0) return;
    request.items[request.count++] = item;
}

// Where not all are told, it also counts which one comes first.
bool gas_ListsEqual(const GasRequest& a, const GasRequest& b) {
    if (a.count > STANDARD_MOST_GROUPS && a.items[0].address != b.items[0].address) return false;
    return std::ranges::is_permutation(itemsOf(a), itemsOf(b), {}, &GasItem::address,
                                       &GasItem::address);
}

TrunkAddress addressOf(const SelectionAddressRecord& record) {
    return {record.scheme, record.address};
}

GasRequest followedGroups() {
    SelectionList list = selList_Build(false);
    const HuntAddressList groups = selList_ExpandAll(list, tcfg_Read(numbering_groupsAfterAll));
    const SelectionAddressRecord current =
        list.overrideActive ? selList_GetOverrideRecord(list) : selList_GetCurrentRecord(list);
    selList_Free(list);
    GasRequest request{.gasKind = GAS_GROUP_LIST};
    const auto add = [&](const SelectionAddressRecord& group) {
        if (group.flag) addOnce(request, {addressOf(group), GAS_NO_TAG});
    };
    add(current);
    for (const SelectionAddressRecord& group : std::span(groups.entries, groups.count)) add(group);
    if (groups.entries) osHeap_Free(groups.entries);
    return request;
}

GasRequest givenGroups(bool withEmptyPlaces) {
    GasGroup groups[GAS_GROUPS];
    selList_GetGasGroups(groups);
    GasRequest request{.gasKind = GAS_GROUP_LIST};
    for (uint8_t i = 0; i < GAS_GROUPS; i++) {
        const GasItem item = {trunkAddr_Join(groups[i].address), i};
        if (withEmptyPlaces) {
            request.items[request.count++] = item;
        } else {
            addOnce(request, item);
        }
    }
    return request;
}

GasRequest registrationOf(TrunkAddress current, TrunkAddress override) {
    return {.gasKind = GAS_REGISTRATION_LIST,
            .count = 2,
            .items = {{current, 0}, {override != current ? override : TrunkAddress{}, 1}}};
}

GasRequest currentRegistration() {
    SelectionList list = selList_Build(false);
    const GasRequest request = registrationOf(addressOf(selList_GetCurrentRecord(list)),
                                              addressOf(selList_GetOverrideRecord(list)));
    selList_Free(list);
    return request;
}

void gas_SendListToBinding() {
    TrunkDataBlock encoded;
    if (callMgr_OpGasEncode(givenGroups(false), &encoded)) callMgr_OpGasList(encoded);
    hunt_ClearCallServiceSet();
}

// --- Sending

void gas_ScheduleRetry(bool onlyIfChanged, uint32_t ms) {
    if (!callMgr_IsRunning() || (isMpt() && !paramDb_ReadField(directoryUse_directory))) return;
    self.compareWithLast |= onlyIfChanged;
    baseLib_TimeoutArm(&self.retryTimer, ms);
}

void onFarewellResult(TrunkActivityResult result);

void gas_OnResult(TrunkActivityResult result) {
    constexpr const char* texts[] = {"GAS Success", "GAS Failure", "GAS Cancel", "GAS Unobtain",
                                     "GAS Link Unavail"};
    if (callMgr_IsStopPending()) return onFarewellResult(result);
    if (std::exchange(self.notRequired, false) && !self.pending) return trace("GAS Not Req");
    if (result >= std::size(texts)) return;
    trace(texts[result]);
    self.pending = result != TRUNK_ACTIVITY_DONE;
    if (self.pending) self.lastSent = GasRequest{};
    sendResultNotice(0, self.pending);
    if (!self.pending || result == TRUNK_ACTIVITY_REFUSED) return;
    if (result == TRUNK_ACTIVITY_FAILED && ++self.failures >= MOST_FAILURES) return;
    gas_ScheduleRetry(false, RETRY_MS);
}

bool requestSlot(bool (*start)()) {
    if (!callMgr_IsClientValid(self.client)) {
        self.client = callMgr_RegisterClient(gas_OnResult, ACTIVITY_OF_RADIO);
    }
    return callMgr_RequestActivity(TRUNK_PRIORITY_GROUP_LIST, self.client, start, 0, 0, true);
}

bool queueAnswer(const TrunkAddressBlock& requester, const GasRequest& answer) {
    if (!requestSlot([] { return gas_SubmitRequest(self.requester, self.answer); })) return false;
    self.requester = requester;
    self.answer = answer;
    return true;
}

// A call that the stop has ended still has the radio for a moment.
void sayFarewell() {
    self.saysFarewell = queueAnswer(trunkAddr_Block(MPT_GROUP_REGISTRY), registrationOf({}, {}));
    if (!self.saysFarewell) baseLib_TimeoutArm(&self.retryTimer, FAREWELL_RETRY_MS);
}

void onFarewellResult(TrunkActivityResult result) {
    const bool isAnswered = result == TRUNK_ACTIVITY_DONE || result == TRUNK_ACTIVITY_REFUSED;
    if (std::exchange(self.saysFarewell, false) && isAnswered) {
        return osMsg_Call<callMgr_StopService>(TASK_ID_PERS);
    }
    baseLib_TimeoutArm(&self.retryTimer, FAREWELL_RETRY_MS);
}

bool gas_OnSlotGranted() {
    const bool compares = std::exchange(self.compareWithLast, false);
    const GasRequest request = isMpt() ? currentRegistration() : followedGroups();
    // The standard's form can't say that there is none.
    const bool isUnsayable = request.count == 0 && hunt_IsGroupsFormOne();
    if (!isMpt() && (isUnsayable || !callMgr_GasAllowed())) {
        self.notRequired = true;
        self.pending = false;
        return false;
    }
    self.notRequired = compares && gas_ListsEqual(request, self.lastSent.value_or(GasRequest{}));
    if (self.notRequired) return false;
    self.lastSent = request;
    if (isMpt()) return gas_SubmitRequest(trunkAddr_Block(MPT_GROUP_REGISTRY), request);
    trace("GAS Start Call");
    return gas_SubmitRequest(trunkAddr_Block({tcfg_GetNumberingScheme(), 0}), request);
}

void gas_OnRetryTimer(TimeoutHolder*) {
    if (callMgr_IsStopPending()) return sayFarewell();
    if (radioSvc_IsStunnedOrKilled()) return gas_OnResult(TRUNK_ACTIVITY_REFUSED);
    if (self.suspended || !sigRec_IsActiveInService())
        return baseLib_TimeoutArm(&self.retryTimer, RETRY_MS);
    trace("GAS Add to Q");
    if (!requestSlot(gas_OnSlotGranted)) gas_OnResult(TRUNK_ACTIVITY_FAILED);
}

void onListChanged(bool sends, bool onlyIfChanged, uint32_t ms) {
    if (!callMgr_IsRunning()) return;  // a signalling gets the list when it starts
    gas_SendListToBinding();
    self.failures = 0;
    if (sends) gas_ScheduleRetry(onlyIfChanged, ms);
}

// --- What the system sends

// Where a group goes that names no place: its own, else an empty one, else each in turn.
GasGroup* findPlace(TrunkAddressParts address, GasGroups groups) {
    GasGroup* place = nullptr;
    for (GasGroup& group : groups) {
        if (!group.address.isSameParty(address)) continue;
        group = {};
        if (!place) place = &group;
    }
    for (GasGroup& group : groups) {
        if (!place && group.address.ident == 0) place = &group;
    }
    if (!place) place = &groups[(self.lastReplaced + 1) % GAS_GROUPS];
    self.lastReplaced = place - groups.data();
    return place;
}

// Null: it is ignored.
GasGroup* gas_InsertGroup(const GasItem& item, GasGroups groups) {
    const TrunkAddressParts address = trunkAddr_Split(item.address);
    GasGroup* place = item.tag < GAS_GROUPS ? &groups[item.tag] : nullptr;
    if (item.tag == GAS_NO_TAG && item.address.value != 0) place = findPlace(address, groups);
    if (place) *place = {address};
    return place;
}

void gas_InsertNamedGroup(GasRequest reply, GasGroups groups) {
    GasGroup* group = gas_InsertGroup(reply.items[0], groups);
    if (!group) return;
    std::fill_n(std::end(reply.name) - 2, 2, 0);
    const TextStatus status = baseLib_TextConvertFill(
        {group->name, sizeof group->name},
        reply.wideName ? TEXT_CODEC_UTF16BE : TEXT_CODEC_CODEPAGE, TEXT_CODEC_UTF8, reply.name);
    if (status != TEXT_OK) sysErr_Record(reply.wideName ? 355 : 362, status);
}

void takeGroups(const GasRequest& reply) {
    GasGroup groups[GAS_GROUPS] = {};
    if (!reply.flag && selList_GetGasSource() == GAS_SOURCE_LIST) selList_GetGasGroups(groups);
    if (reply.gasKind == GAS_NAMED_GROUP) {
        gas_InsertNamedGroup(reply, groups);
    } else {
        for (const GasItem& item : itemsOf(reply)) gas_InsertGroup(item, groups);
    }
    selList_SetGasSet(groups, GAS_SOURCE_LIST, GAS_NO_GROUP);
}

void answerQuestion(const TrunkAddressBlock& requester, const GasRequest& question) {
    const GasRequest all = givenGroups(true);
    const size_t start = std::min<size_t>(question.start, GAS_MOST_GROUPS);
    GasRequest answer{
        .gasKind = GAS_GROUP_LIST,
        .count = static_cast<uint8_t>(std::min<size_t>(question.count, GAS_MOST_GROUPS - start))};
    std::copy_n(all.items + start, answer.count, answer.items);
    if (!queueAnswer(requester, answer)) trace("GAS Link Unavail");
}

void tellTerminal(const TrunkAddressBlock& requester, const TrunkDataBlock& body,
                  const GasRequest& reply) {
    const ParamSystemType type = tcfg_GetOperatingKindCode();
    switch (type) {
        case SYSTEM_TYPE_DMR_TIER3:
            return callMgr_TermGasIndication(requester, reply);
        case SYSTEM_TYPE_MPT1327:
            return callMgr_TermDataIndication({.calledAddress = requester, .dataBlock = body});
        case SYSTEM_TYPE_BOTH:
            return callMgr_TermGasIndication2(requester, reply);
    }
    sysErr_Record(356, type);
}

void gas_OnNetworkReply(const TrunkAddressBlock& requester, const TrunkDataBlock& body) {
    GasRequest reply;
    if (!callMgr_OpGasDecode(body, &reply)) return;
    reply.count = itemsOf(reply).size();
    if (!radioSvc_IsStunnedOrKilled()) tellTerminal(requester, body, reply);
    if (reply.gasKind == GAS_SET_GROUPS || reply.gasKind == GAS_NAMED_GROUP) takeGroups(reply);
    if (reply.gasKind == GAS_ASKS_LIST) answerQuestion(requester, reply);
}

void gas_Reset() {
    self.compareWithLast = self.notRequired = self.requested = false;
    self.pending = hunt_SendsGroups() != GROUPS_NOT_TOLD;
    baseLib_TimeoutCancel(&self.retryTimer);
}

void gas_OnRegistration(bool carriedGroups) {
    const uint32_t sends = hunt_SendsGroups();
    const bool isDue = self.pending || sends == GROUPS_TOLD_AT_EACH_REGISTRATION ||
                       (sends != GROUPS_NOT_TOLD && !self.requested);
    self.requested |= carriedGroups || isDue;
    self.failures = 0;
    if (carriedGroups || isDue) self.lastSent = GasRequest{};  // the system begins anew
    if (carriedGroups) return gas_OnResult(TRUNK_ACTIVITY_DONE);
    if (isDue) gas_ScheduleRetry(false, SOON_MS);
}

void gas_OnChannelAdded(bool added) { self.pending |= added; }

void gas_OnChannelRecord(uint16_t channel) {
    if (!tcfg_Read(numbering_learnsChannels)) return;
    hunt_AddCallServiceChannel(
        channel, [](bool added) { osMsg_Call<gas_OnChannelAdded>(TASK_ID_PERS, added); });
}

TrunkAddressParts partsOf(uint32_t value) {
    return trunkAddr_Split({tcfg_GetNumberingScheme(), value});
}

}  // namespace

void gas_OnBindingStart() {
    self.pending = self.notRequired = self.requested = false;
    if (!callMgr_IsOverBearer()) selList_LeaveBearersGroups();
    gas_SendListToBinding();
    // Back from a bearer or a channel, the radio may still be registered, but with another group.
    if (self.lastSent && !callMgr_IsOverBearer() && tcfg_Read(numbering_groupsAfterChange)) {
        gas_ScheduleRetry(true, AFTER_CHANGE_MS);
    }
}

void gas_SetSuspended(bool suspended) { self.suspended = suspended; }

bool gas_DeregisterAndStop() {
    if (!isMpt() || !sigRec_IsActiveInService()) return false;
    self.compareWithLast = false;
    baseLib_TimeoutCancel(&self.retryTimer);
    baseLib_TimeoutArm(&self.stopTimer, STOP_MS);
    sayFarewell();
    return true;
}

void gas_Release() {
    callMgr_UnregisterClient(&self.client);
    baseLib_TimeoutCancel(&self.retryTimer);
    baseLib_TimeoutCancel(&self.stopTimer);
}

void gas_OnListRebuilt() { onListChanged(tcfg_Read(numbering_groupsAfterRebuild), false, SOON_MS); }
void gas_OnListCommitted() {
    onListChanged(tcfg_Read(numbering_groupsAfterChange), !self.pending, AFTER_CHANGE_MS);
}
void gas_OnAllEntriesActive() {
    onListChanged(tcfg_Read(numbering_groupsAfterAll), !self.pending, AFTER_CHANGE_MS);
}
void gas_OnRevived() { onListChanged(tcfg_AnySpecialMode(), false, AFTER_CHANGE_MS); }

void gas_PostReset() { osMsg_Call<gas_Reset>(TASK_ID_PERS); }
void gas_PostRegistration(uint8_t carriedGroups) {
    osMsg_Call<gas_OnRegistration>(TASK_ID_PERS, carriedGroups != 0);
}
void gas_PostNetworkReply(const TrunkAddressBlock& requester, const TrunkDataBlock& reply) {
    osMsg_Call<gas_OnNetworkReply>(TASK_ID_PERS, requester, reply);
}
void gas_PostChannelRecord(const GasChannelRecord& record) {
    osMsg_Call<gas_OnChannelRecord>(TASK_ID_PERS, record.channel);
}
void gas_PostResultNotice(uint32_t bearer, bool failed) {
    osMsg_Call<sendResultNotice>(TASK_ID_PERS, bearer, failed);
}

bool gas_SubmitRequest(const TrunkAddressBlock& requester, const GasRequest& request) {
    TrunkCallRecord record{
        .kind = TRUNK_REQUEST_GAS, .calledAddress = requester, .dataWord = request.gasKind};
    if (!callMgr_OpGasEncode(request, &record.dataBlock)) return false;
    if (hunt_IsGroupsFormOne())
        record.dataWord = request.count > 1 ? SERVICE_SEVERAL_GROUPS : SERVICE_ONE_GROUP;
    return callMgr_SendValueData(record);
}

bool gas_SendFromAlternate(const TrunkAddressBlock& requester) {
    if (!callMgr_GasAllowed()) return false;
    self.lastSent = followedGroups();
    return gas_SubmitRequest(requester, *self.lastSent);
}

bool gas_MergeGroupValues(const GasResultRecord& record, GasGroups groups) {
    bool changed = false;
    for (size_t i = 0; i < std::size(record.addresses); i++) {
        const TrunkAddressParts address = partsOf(record.addresses[i]);
        if (address.isSameParty(groups[i].address)) continue;
        groups[i] = {address};
        changed = true;
    }
    return changed;
}

bool gas_MergeNamedGroup(const GasResultRecord& record, GasGroups groups) {
    GasGroup given{partsOf(record.addresses[0])};
    if (record.addresses[0] == 0) return std::exchange(groups.back(), {}).address.ident != 0;
    baseLib_CopyPadUtf8(given.name, record.name, strnlen(record.name, sizeof record.name),
                        sizeof record.name);

    bool isKnown = false;
    for (GasGroup& group : groups) {
        if (!group.address.isSameParty(given.address)) continue;
        group = given;
        isKnown = true;
    }
    if (!isKnown) groups.back() = given;
    return !isKnown;
}
