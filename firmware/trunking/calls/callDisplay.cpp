#include "trunking/calls/callDisplay.h"

#include <algorithm>

#include "pers/interface/callMessages.h"
#include "pers/records/radioStatus.h"
#include "settings/dmrSystems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramLinks.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/bearerSignal.h"

namespace {

constexpr uint32_t LOCK_OWNER = 0;
constexpr int ERROR_OUTGOING_LOCK = 313, ERROR_INCOMING_LOCK = 487, ERROR_CONNECTED_LOCK = 854;

constinit struct { bool isOpen; } self{};  // a record has been sent, and its call isn't over

// --- How a call goes

struct Step {
    uint32_t status;
    JobResult result;
    bool endsAlarm;  // if the call is one
};
constexpr Step outgoingSteps[] = {
    {TRUNK_OUT_STARTED, {JOB_CHANNEL_STATE}},
    {TRUNK_OUT_QUEUED, {JOB_CLEARED, TRUNK_JOB_QUEUED}},
    {TRUNK_OUT_RINGING, {JOB_PRESENTED}},
    {TRUNK_OUT_CANCELLING, {JOB_CLEARED, TRUNK_JOB_CANCELLING}},
    {TRUNK_OUT_DIVERTED, {JOB_CLEARED, TRUNK_JOB_DIVERTED}},
    {TRUNK_OUT_ABORTED, {JOB_FAILED, TRUNK_JOB_ABORTED}, true},
    {TRUNK_OUT_CLEARED, {JOB_CLEARED, TRUNK_JOB_CLEARED}},
    {TRUNK_OUT_CANCELLED, {JOB_CLEARED, TRUNK_JOB_CANCELLED}, true},
    {TRUNK_OUT_IN_PARTYS_QUEUE, {JOB_CLEARED, TRUNK_JOB_WILL_CALL_BACK}},
    {TRUNK_OUT_BUSY, {JOB_FAILED, TRUNK_JOB_PARTY_BUSY}, true},
    {TRUNK_OUT_FAILED, {JOB_FAILED, TRUNK_JOB_FAILED}, true},
    {TRUNK_OUT_UNAVAILABLE, {JOB_FAILED, TRUNK_JOB_SYSTEM_BUSY}, true},
    {TRUNK_OUT_UNOBTAINABLE, {JOB_FAILED, TRUNK_JOB_UNOBTAINABLE}, true},
    {TRUNK_OUT_NOT_SUPPORTED, {JOB_FAILED, TRUNK_JOB_NOT_SUPPORTED}, true},
    {TRUNK_OUT_DATA_SENT, {JOB_CLEARED, TRUNK_JOB_DATA_SENT}},
    {TRUNK_OUT_STATUS_SENT, {JOB_CLEARED, TRUNK_JOB_STATUS_SENT}},
    {TRUNK_OUT_WILL_CALL_BACK, {JOB_CLEARED, TRUNK_JOB_WILL_CALL_BACK}, true},
    {TRUNK_OUT_DIVERSION_SET, {JOB_CLEARED, TRUNK_JOB_DIVERSION_SET}},
    {TRUNK_OUT_DIVERSION_CANCELLED, {JOB_CLEARED, TRUNK_JOB_DIVERSION_CANCELLED}},
    {TRUNK_OUT_INCOMING_DIVERSIONS_CANCELLED,
     {JOB_CLEARED, TRUNK_JOB_INCOMING_DIVERSIONS_CANCELLED}},
    {TRUNK_OUT_NO_SERVICE, {JOB_FAILED, TRUNK_JOB_NO_SERVICE}, true},
};
constexpr Step incomingSteps[] = {
    {TRUNK_IN_RINGING, {JOB_PRESENTED}},
    {TRUNK_IN_ANNOUNCED, {JOB_CHANNEL_STATE}},
    {TRUNK_IN_UNAVAILABLE, {JOB_FAILED, TRUNK_JOB_SYSTEM_BUSY}},
    {TRUNK_IN_FAILED, {JOB_FAILED, TRUNK_JOB_FAILED}},
    {TRUNK_IN_CANCELLED, {JOB_CLEARED, TRUNK_JOB_CANCELLED}},
    {TRUNK_IN_ANSWERED, {JOB_CHANNEL_STATE, TRUNK_JOB_ANSWERED}},
    {TRUNK_IN_QUEUED, {JOB_CHANNEL_STATE, TRUNK_JOB_QUEUED}},
};
constexpr Step connectedSteps[] = {
    {TRUNK_UP_AT_ONCE, {JOB_CONNECTED}},
    {TRUNK_UP_AFTER_PROGRESS, {JOB_CONNECTED}},
    {TRUNK_UP_ENDED, {JOB_CLEARED, TRUNK_JOB_OVER}, true},
    {TRUNK_UP_OUTRANKED, {JOB_CLEARED, TRUNK_JOB_OUTRANKED}, true},
};

void tell(std::span<const Step> steps, uint32_t status, uint16_t flags) {
    const auto found = std::ranges::find(steps, status, &Step::status);
    const Step step = found != steps.end() ? *found : Step{.endsAlarm = status == 0};
    const bool endsAlarm = step.endsAlarm && (flags & TRUNK_CALL_EXTENDED);
    sysAux_OnModeEvent(step.result.jobClass, step.result.code);
    pers_PostResultNotice({.result = step.result, .value = endsAlarm});
}

// True: the call has no record yet.
bool open(int error) {
    if (self.isOpen && pers_HoldsRequestLock(LOCK_OWNER)) return false;
    uint8_t entry;
    self.isOpen = pers_TryTakeRequestLock(LOCK_OWNER, &entry);
    if (!self.isOpen) sysErr_Record(error);
    return self.isOpen;
}

// --- Its record

CallType typeOf(uint16_t flags) {
    const bool isGroup = flags & TRUNK_CALL_GROUP;
    if (flags & TRUNK_CALL_OPTION) {
        return (flags & TRUNK_CALL_PURPOSE) == TRUNK_CALL_FOR_POSITION ? CALL_TYPE_POSITION
                                                                       : CALL_TYPE_DATA;
    }
    if ((flags & TRUNK_CALL_EXTENDED) || trunkCall_KindOf(flags) == TRUNK_KIND_EMERGENCY) {
        return isGroup ? CALL_TYPE_GROUP_EMERGENCY : CALL_TYPE_EMERGENCY;
    }
    if (!isGroup) return flags & TRUNK_CALL_KIND ? CALL_TYPE_PRIORITY : CALL_TYPE_ORDINARY;
    return flags & TRUNK_CALL_BROADCAST ? CALL_TYPE_BROADCAST : CALL_TYPE_GROUP;
}

bool optionOf(CallType type) {
    if (type == CALL_TYPE_EMERGENCY || type == CALL_TYPE_GROUP_EMERGENCY)
        return callMgr_ListOption10();
    const bool isSpeech =
        type == CALL_TYPE_ORDINARY || type == CALL_TYPE_GROUP || type == CALL_TYPE_PRIORITY;
    return !isSpeech || callMgr_ListOption0F();
}

template <size_t Size>
void describe(const TrunkNameQuery& party, const char* dialled, TrunkChoice* choice,
              CountedText<99>& name, CountedText<Size>& number) {
    number.set(party.digits);
    trkName_ForAddress(party, dialled, choice, name.text);
    name.count();
}

template <size_t Size>
void describeOwn(CountedText<99>& name, CountedText<Size>& number) {
    char digits[Size];
    const TrunkAddressParts own = tcfg_GetOwnAddressParts();
    dialPlan_AddressDigits(own, true, digits);
    describe({.address = own, .digits = digits}, "", nullptr, name, number);
}

struct Party {  // whom the user would call back
    TrunkAddressParts address;
    TrunkChoice choice;
};

Party describeIncoming(const TrunkCallNotice& notice, CallRecord& call) {
    const uint16_t flags = notice.displayFlags;
    Party party{notice.address};
    describe({notice.address, static_cast<uint16_t>(flags & ~TRUNK_CALL_GROUP), notice.name.text},
             "", &party.choice, call.calling.name, call.calling.address);
    if (flags & TRUNK_CALL_GROUP) {
        party = {notice.secondAddress};
        describe({notice.secondAddress, flags, notice.secondName.text}, "", &party.choice,
                 call.called.name, call.called.address);
    } else {
        describeOwn(call.called.name, call.called.address);
    }
    if ((flags & TRUNK_CALL_GROUP) || (flags & TRUNK_CALL_ALL)) {
        describeOwn(call.own.name, call.own.shortName);
        if (call.own.name.length == 0) call.own.name.set(call.own.shortName.text);
    }
    return party;
}

Party describeOutgoing(const TrunkCallNotice& notice, CallRecord& call) {
    Party party{notice.address, notice.choice};
    describe({notice.address, notice.displayFlags, notice.name.text}, notice.text.text,
             &party.choice, call.called.name, call.called.address);
    call.called.longAddress.set(notice.text.text);
    describeOwn(call.calling.name, call.calling.address);
    return party;
}

void callDisplay_BuildRecord(const TrunkCallNotice& notice, bool isIncoming) {
    const CallType type = typeOf(notice.displayFlags);
    CallRecord call{.entryKind = notice.category,
                    .style = notice.style,
                    .callType = type,
                    .lineType = notice.partyKind,
                    .flags = notice.displayFlags,
                    .incoming = isIncoming,
                    .option = optionOf(type),
                    .channel = CHANNEL_OF_SYSTEM,
                    .bearer = sigRec_GetActiveIndex(),
                    .emergency = (notice.displayFlags & TRUNK_CALL_GUARDED) != 0};
    if (type == CALL_TYPE_BROADCAST && !isIncoming && tcfg_Read(permissions_keyedCalls))
        call.flags |= TRUNK_CALL_KEYED;
    const auto [address, choice] =
        isIncoming ? describeIncoming(notice, call) : describeOutgoing(notice, call);
    call.addressScheme = address.scheme;
    call.addressValue = uint32_t{address.prefix} << 16 | address.ident;
    call.addressNumbers[0] = choice.zone;
    call.addressNumbers[1] = choice.group;
    call.addressNumbers[2] = choice.positionWord;
    callMgr_ShowShortIncoming(address, choice, call.flags);
    pers_PostRequest1c13Own(call);
}

constexpr RequestCallbacks callbacks = {.first = [](uint32_t) { callMgr_BusyAndReset(); },
                                        .second = [](uint32_t) { callMgr_EndAndReset(); }};

}  // namespace

void callDisplay_Register() { pers_RegisterRequestCallbacks(&callbacks); }

void callDisplay_Notify(const TrunkOutgoingNotice& notice) {
    if (open(ERROR_OUTGOING_LOCK)) {
        callDisplay_BuildRecord(notice, false);
        sysAux_SetByte(0);
    }
    tell(outgoingSteps, notice.status, notice.displayFlags);
    if (notice.status == TRUNK_OUT_CLEARED) pers_ReleaseRequestLock();
}

void callDisplay_NotifyEnd(const TrunkIncomingNotice& notice) {
    const bool isNew = notice.status == TRUNK_IN_RINGING || notice.status == TRUNK_IN_ANNOUNCED;
    if (isNew && self.isOpen && pers_HoldsRequestLock(LOCK_OWNER)) {
        pers_PostResultNotice(
            {.result = {JOB_CLEARED, notice.lastByte ? TRUNK_JOB_REPLACED : TRUNK_JOB_OVER}});
        self.isOpen = false;
    }
    if (open(ERROR_INCOMING_LOCK)) callDisplay_BuildRecord(notice, true);
    tell(incomingSteps, notice.status, 0);
}

void callDisplay_NotifyOther(const TrunkConnectedNotice& notice) {
    open(ERROR_CONNECTED_LOCK);
    if (notice.status == TRUNK_UP_CHANNEL_CHANGED) return;
    tell(connectedSteps, notice.status, notice.displayFlags);
    if (notice.status == TRUNK_UP_OUTRANKED) pers_ReleaseRequestLock();
}

void callMgr_ShowShortIncoming(TrunkAddressParts address, TrunkChoice choice,
                               uint16_t displayFlags) {
    const bool isGroup = displayFlags & TRUNK_CALL_GROUP;
    uint16_t record = choice.group;
    if (choice.zone == 0 || record == 0) {
        record = trkScan_PairForAddress(address.prefix, address.ident, !isGroup).group;
    }
    bool first = tcfg_Read(dmrCalls_mayInterrupt);
    bool second = tcfg_Read(dmrCalls_givesWay);
    if (record != 0 && paramDb_HasRecord(table_trunkGroup, record)) {
        first = paramDb_ReadField(trunkGroup_mayInterrupt, record);
        second = paramDb_ReadField(trunkGroup_givesWay, record);
    } else if (bool a, b; isGroup && selList_FindStoredOptions(address, &a, &b)) {
        first = a;
        second = b;
    }
    callMgr_OpPair(first, second);
}
