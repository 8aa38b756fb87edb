#include "pers/calls/persDmr.h"

#include <cstring>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/callers.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelSettings.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/shortData.h"
#include "pers/messages/statusSend.h"
#include "pers/records/inbox.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/talkKeys.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"

namespace {

constexpr uint32_t GUARD_MS = 10'000;

void dmrCall_OnGuardExpired(TimeoutHolder*);

constinit struct {
    bool placed;  // a unit is chosen, and nobody has talked yet
    bool othersTalk;
    TimeoutHolder guard{.callback = dmrCall_OnGuardExpired};
} self{};

void tell(JobClass jobClass, uint32_t code = 0) {
    pers_PostResultNotice({.result = {jobClass, code}});
}

// --- Names

// A vote may be between two channels, or on another one than that of the call.
CountedText<99> nameOf(ChannelEntry channel, uint32_t party, bool group) {
    CountedText<99> name{};
    uint16_t profile;
    if (!dbGet_FindProfile(channel, &profile)) return name;
    if (!group) return callPres_NameOfUnit(party, profile);
    profSet_GroupName(profile, party, &name);
    return name;
}

void persParty_FillFromIndex(ChannelEntry channel, PartyRecord* party) {
    party->number = dbGet_OwnNumber(channel);
    party->name = nameOf(channel, party->number, false);
    party->address.length = static_cast<uint8_t>(
        baseLib_U32ToDecimalString(party->number, party->address.text, sizeof party->address.text));
}

// False: somebody else shows a call.
bool showCall(ChannelEntry channel, const DmrCallInfo& call) {
    CallRecord record = dmrCall_NewRecord(channel);
    const bool hasLock = pers_TryTakeRequestLock(0, &record.holdsRequestLock);
    if (call.group) record.callType = CALL_TYPE_GROUP;
    record.flags = (call.group ? CALL_FLAG_GROUP : 0) | (call.priority << 1 & CALL_FLAG_PRIORITY);
    record.called = {.name = nameOf(channel, call.party, call.group), .number = call.party};
    callFlag_Set(false);
    pers_PostRequest1c13Own(record);
    return hasLock;
}

void showParty(const DmrCallInfo& call, const NameRecord& party) {
    pers_PostRequest1c21(TalkerName{.individual = !call.group, .talker = party});
}
NameRecord partyOf(const DmrCallInfo& call) {
    return {nameOf(radioSvc_EntryOf(call.channel), call.party, call.group), call.party};
}

// --- What the CP task tells

void dmrCall_OnIncomingCall(DmrCallInfo call) {
    if (linkCall_IsReleasing()) return;
    showCall(radioSvc_EntryOf(call.channel), call);
    tell(JOB_CONNECTED);
    showParty(call, partyOf(call));
    self.placed = false;
}

void dmrCall_OnTalkerUpdate(DmrCallInfo call) {
    NameRecord party = partyOf(call);
    linkCall_FillName(&party);
    callSess_DropMissedCandidate();
    // Whoever speaks with a unit needn't call it back.
    if (!call.group) recQueue_RemoveCallsOf(call.party, {});
    showParty(call, party);
}

void dmrCall_OnCallEnded(DmrCallState state) {
    const bool wasPlaced = std::exchange(self.placed, false);
    if (state.failed && !linkSlot_AnyBusy()) {
        tell(JOB_FAILED, JOB_CALL_NOT_REACHED);
    } else if (wasPlaced && (rxCall_IsInCall() || !callFlag_IsActive())) {  // else see below
        tell(JOB_CLEARED, JOB_CALL_OVER);
    }
    if (rxCall_NoAutoClose()) {
        // The speech that is over was before the alarm or alert.
        if (!rxCall_IsNotice()) tell(JOB_ANSWERED, JOB_STILL_RINGS);
        return;
    }
    if (state.ended) return callFlag_EndWithValue(true);
    callSess_StopAllQuiet();
}

void dmrCall_OnOthersTalk(bool talk) {
    self.othersTalk = talk;
    emergencyTurn_OnOthersTalk(talk);
}

void dmrCall_OnOverEnded() { pers_PostRequest1c2a(PowerIndication{}); }

void persRx_OnRecord(DmrShortText text) {
    const ChannelEntry channel = radioSvc_EntryOf(text.channel);
    uint16_t profile;
    if (!dbGet_FindProfile(channel, &profile)) return;
    persSdm_OnDmrMessage(
        {{text.frame, text.size}, text.source, text.destination, text.group, profile, channel});
}

template <auto Handler, class... Event>
void toPers(const Event&... event) {
    osMsg_Call<Handler>(TASK_ID_PERS, event...);
}

constexpr DmrClientOps clientOps{
    .callStarted = toPers<dmrCall_OnIncomingCall>,
    .talksInCall = toPers<dmrCall_OnTalkerUpdate>,
    .callState = toPers<dmrCall_OnCallEnded>,
    .event = sigCall_PostDmrEvent,
    .result = sigCall_PostDmrResultEvent,
    .alarmAnswered = [](uint32_t inNeed) { toPers<emergRepeat_OnAlarmAnswered>(inNeed); },
    .othersTalk = [](bool talk) { toPers<dmrCall_OnOthersTalk>(talk); },
    .overEnded = toPers<dmrCall_OnOverEnded>,
    .speechLost = toPers<emergencyTurn_OnSpeechLost>,
    .talkPermit = toPers<linkSlot_PlayGoAhead>,
};

// --- The service

const DmrCallRequest& requestOf(void* data) { return *static_cast<const DmrCallRequest*>(data); }

void dmrCall_OnServiceStart(void* data) {
    const DmrCallRequest request = requestOf(data);
    dmrConv_PostSelectPartner(request.unit, request.quiet);
    const bool isShown = showCall(request.channel, {.party = request.unit});
    if (!isShown) sysErr_Record(296);
    tell(JOB_CHANNEL_STATE);
    self.placed = true;
    baseLib_TimeoutArm(&self.guard, GUARD_MS);
    if (!request.started) return;
    if (isShown) return request.started(CALL_DONE, CALL_NO_REASON);
    request.started(CALL_FAILED, CALL_REFUSED);
}

void dmrCall_OnGuardExpired(TimeoutHolder* guard) {
    if (!self.placed) return;
    // Others may keep him from his PTT for longer.
    if (dmrConv_AwaitsPtt()) return baseLib_TimeoutArm(guard, GUARD_MS);
    dmrCall_EndNotice();
}

// The call ends for a newcomer, who waits for that. PTT that was pressed before it began is for it.
// An alert rings only behind it: PTT would go to the whole group.
ArbitrateAnswer dmrCall_Arbitrate(bool, ServiceKind newcomer, void*) {
    if (newcomer == SERVICE_TONES || newcomer == SERVICE_TALK_KEY) return ARBITRATE_NEST;
    if (newcomer == SERVICE_RECEIVED_LAST) return ARBITRATE_WAIT;
    return pers_QueryType6RequestLock() ? ARBITRATE_WAIT : ARBITRATE_YIELD;
}

// Whatever else ends, such as a check or a refused key, leaves a unit chosen.
IndicationAnswer filterIndication(Indication indication, void*) {
    const bool isOfCall = indication == INDICATION_DMR_CALL_OVER ||
                          indication == INDICATION_CALL_ENDED || indication == INDICATION_LOCK_FREE;
    return self.placed && !isOfCall ? INDICATION_IGNORED : INDICATION_ACCEPTED_BY_ALL;
}

constexpr ServiceHandlers callService{
    .start = dmrCall_OnServiceStart,
    .end = [](Requester, void*, uint32_t) { dmrCall_EndNotice(); },
    .filter = filterIndication,
    .arbitrate = dmrCall_Arbitrate,
    .onIndication =
        [](void* data) {
            if (const auto ended = requestOf(data).ended) ended();
        },
};

bool callNumber(Requester requester, ChannelEntry channel, const char* text) {
    uint32_t unit;
    if (text[0] == '\0' || !baseLib_ParseDecimal(&unit, strlen(text), text)) return false;
    if (unit > DMR_ALL_CALL) return false;
    dmrCall_StartService({.requester = requester, .channel = channel, .unit = unit});
    return true;
}

}  // namespace

void dmrCall_Init() { dmrConv_SetClientOps(clientOps); }
void dmrCall_PostDmrResume() { dmrConv_PostEndCall(); }
void dmrCall_RegisterAlertReport() { dmrConv_SetTextReceiver(toPers<persRx_OnRecord>); }

void dmrCall_StartService(const DmrCallRequest& request) {
    if (!pers_IsProfileType6(request.channel)) {
        if (request.started) request.started(CALL_FAILED, CALL_REFUSED);
        return tell(JOB_FAILED, JOB_NOT_ALLOWED);
    }
    auto* kept = osHeap_New<DmrCallRequest>();
    *kept = request;
    pers_StartService(request.channel, request.serviceKind, request.requester, kept, callService);
}

void dmrCall_EndNotice() {
    dmrConv_PostSelectPartner(0, false);
    if (std::exchange(self.placed, false)) {
        if (callFlag_IsActive()) {
            callFlag_EndNow(true);
        } else {
            tell(JOB_CLEARED, JOB_CALL_OVER);
        }
    }
    pers_RaiseIndication(INDICATION_DMR_CALL_OVER);
}
bool dmrCall_DoOthersTalk() { return self.othersTalk; }

bool dmrCall_StartFromDigits(Requester requester, const char* text) {
    return callNumber(requester, radioSvc_QueryProviderValue16(), text);
}

bool dmrCall_OnDigitsRequest(Requester requester, ChannelEntry channel, uint32_t service,
                             const char* text) {
    if (!pers_IsProfileType6(channel)) return false;
    if (service == DIAL_PHONE) linkCall_Request(channel, text);
    return service == DIAL_PHONE ||
           (service == DIAL_ADDRESS && callNumber(requester, channel, text));
}

CallRecord dmrCall_NewRecord(ChannelEntry channel) {
    CallRecord record{
        .callType = CALL_TYPE_INDIVIDUAL, .channel = channel, .callClass = CALL_BY_DMR};
    persParty_FillFromIndex(channel, &record.calling);
    return record;
}
