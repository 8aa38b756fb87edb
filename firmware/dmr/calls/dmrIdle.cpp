#include "dmr/calls/dmrIdle.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/task/stunKill.h"
#include "dmr/calls/dmrAppended.h"
#include "dmr/calls/dmrIdleData.h"
#include "dmr/calls/dmrOffer.h"
#include "dmr/calls/dmrRejoin.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/calls/dmrTraffic.h"
#include "dmr/calls/dmrTrafficEvents.h"
#include "dmr/control/dmrRx.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "trunking/hunting/huntController.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntReports.h"

namespace {

enum Error { ERROR_STATUS_ACTION = 1, ERROR_GROUP_LIST, ERROR_MAKER_FUNCTION };

// A site asks a called radio that hasn't answered again within that time.
constexpr uint32_t ASKS_AGAIN_MS = 500;
// Whoever needs help later than that behind the own call for it isn't of that call.
constexpr uint32_t OWN_HELP_MS = 60'000;
constexpr uint32_t LONGEST_OVER_MS = 60'000;  // nobody talks on for longer

void endLeftCall(TimeoutHolder* listening);

constinit struct {
    std::optional<DmrGrant> leftCall;
    uint64_t leftCallMs;  // when it was left, or last heard of
    TimeoutHolder listening{.callback = endLeftCall};
    bool wasInService;       // half a second ago
    uint32_t helpedGroup;    // whom this radio no longer calls for help; 0: none
    uint32_t withdrawn;      // whose call with this radio the site is to end; 0: nobody's
    uint64_t missedUntilMs;  // the site may not have heard the end of the call for help; 0: it has
} self{};

// --- Grants

bool mayJoin(const DmrGrant& grant) {
    return !radioSvc_IsStunnedOrKilled() && grant.isGroupCall && dmrReq_IsChannelUsable(grant);
}

void offer(const DmrGrant& grant) {
    DmrGrant outdated;
    static_cast<void>(dmrRx_TakeHandOver(&outdated));
    self.leftCall.reset();
    if (!grant.mayBeOver) hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    dmrCall_OfferGrant(grant, grant.source);
}

void tellOfCall(const DmrGrant& grant, bool joined) {
    dmrCall_ReportGrantedCall(grant, joined);
    hunt_SendCallMgrEvent(TRUNK_EVENT_CONNECTED);
    // Nobody is rung, but whoever comes back to his radio must still learn of a call for help.
    if (grant.emergency && grant.source != dmrCall_OwnUnit()) {
        dmrCall_SetPendingIndication(dmrCall_Address(grant.source), dmrReq_OptionsFromGrant(grant));
    }
}

void dmrIdle_TakeGrant(const DmrGrant& grant, bool joined) {
    if (!grant.mayBeOver) tellOfCall(grant, joined);
    dmrCall_Event(grant.isData ? DMR_PHASE_DATA_GRANT : DMR_PHASE_VOICE_GRANT, &grant);
}

void checkGrant(const DmrGrant& grant) {
    if (dmrCall_GetPhase() == DMR_CALL_INACTIVE && mayJoin(grant)) dmrIdle_TakeGrant(grant, true);
}

// --- Calls

void answer(const DmrAhoy& ahoy, DmrReason reason) {
    dmrRaReq_AnswerWithSystem(reason, ahoy.source);
}
void answerIfAlone(const DmrAhoy& ahoy, DmrReason reason) {
    if (!ahoy.isGroup && ahoy.target == dmrCall_OwnUnit()) answer(ahoy, reason);
}

void turnAway(const DmrAhoy& ahoy, DmrReason reason) {
    answer(ahoy, reason);
    hunt_SendCallMgrIndicationB(TERM_RECEIVE_CALL_BACK, dmrCall_Address(ahoy.source));
}

// Callers are queued to be called back, unless it is an emergency.
bool queuesCallers(const DmrAhoy& ahoy) {
    return hunt_IsServiceLevel1() && !(ahoy.serviceOptions & DMR_REQUEST_EMERGENCY);
}

void onVoiceRequest(const DmrAhoy& ahoy) {
    if (ahoy.ambientListening) {
        if (!dmrTrunkCfg_AnswersByItself()) return answer(ahoy, DMR_REASON_NOT_SUPPORTED);
        return dmrCall_OfferRequest(ahoy, false);
    }
    if (radioSvc_IsStunnedOrKilled()) return answer(ahoy, DMR_REASON_REFUSED);
    if (!dmrIdle_TurnsAway(ahoy)) dmrCall_OfferRequest(ahoy, false);
}

void onGroupVoiceRequest(const DmrAhoy& ahoy) {
    if (radioSvc_IsStunnedOrKilled()) return;
    answer(ahoy, hunt_GetStatusBit1() ? DMR_REASON_REFUSED : DMR_REASON_ACCEPTED);
}

void onDataRequest(const DmrAhoy& ahoy) {
    if (radioSvc_IsStunnedOrKilled() || hunt_BarsDataCalls()) {
        return answer(ahoy, DMR_REASON_REFUSED);
    }
    dmrCall_OfferRequest(ahoy, true);
}

void onDuplexRequest(const DmrAhoy& ahoy) { answer(ahoy, DMR_REASON_NO_DUPLEX); }

void onCancel(const DmrAhoy& ahoy) { answerIfAlone(ahoy, DMR_REASON_ACCEPTED); }

// --- Short data and statuses. A data terminal takes them where the radio has no room.

void onShortDataRequest(const DmrAhoy& ahoy) {
    dmrIdle_OnDataAnnounced();
    const bool hasTerminal = hunt_IsTraceEnabled();
    const bool takesNone = !hasTerminal && (hunt_GetServiceBit2() || hunt_IsServiceLevel2());
    if (radioSvc_IsStunnedOrKilled() || hunt_GetStatusBit0() || takesNone) {
        return answer(ahoy, DMR_REASON_REFUSED);
    }
    answer(ahoy, hunt_GetServiceBit1() && !hasTerminal ? DMR_REASON_BUSY : DMR_REASON_ACCEPTED);
}

void answerWithOwnStatus(const DmrAhoy& ahoy) {
    dmrRaReq_SendAckControl(DMR_REASON_POLLED_STATUS, ahoy.source, hunt_GetStatusSubState());
}

void sendPosition(const DmrAhoy& ahoy, DmrPosFormat format) {
    if (!dmrPos_IsAvailable()) return answer(ahoy, DMR_REASON_NOT_SUPPORTED);
    if (format == DMR_POS_NMEA && ahoy.appendedBlocks > 1) return answer(ahoy, DMR_REASON_REFUSED);
    dmrRaReq_SendUdtHeader(dmrItem_BuildPosition(dmrPos_BuildReport(format, false), ahoy.isGroup,
                                                 ahoy.source, ahoy.appendedBlocks != 0));
}

void sendIpAddress(const DmrAhoy& ahoy) {
    if (!dmrTrunkCfg_HasDataAddress()) return answer(ahoy, DMR_REASON_NOT_SUPPORTED);
    TrunkAddressBlock own{.form = TRUNK_FORM_IP};
    std::ranges::copy(dmrTrunkCfg_DataAddress(), own.ip.octets);
    DmrUdt item = dmrItem_BuildAddress(own, 0);
    item.destination = ahoy.source;
    dmrRaReq_SendUdtHeader(item);
}

uint8_t polledItem(const DmrAhoy& ahoy) { return ahoy.serviceOptions & 0x0F; }

void onPoll(const DmrAhoy& ahoy) {
    constexpr uint8_t STATUS = 10;
    switch (polledItem(ahoy)) {
        case DMR_UDT_POSITION:
            return sendPosition(ahoy, DMR_POS_NMEA);
        case DMR_UDT_OWN:
            return sendPosition(ahoy, DMR_POS_COARSE);
        case DMR_UDT_IP_ADDRESS:
            return sendIpAddress(ahoy);
        case STATUS:
            return answerWithOwnStatus(ahoy);
    }
    answer(ahoy, DMR_REASON_NOT_SUPPORTED);
}

struct Status {
    uint8_t number;
    TrunkAddress sender;
    uint16_t callFlags;
    TrunkAddress group;
};

DmrReason runAction(const StatusAction& action, const Status& status, DmrReason otherwise) {
    switch (action.actionClass) {
        case STATUS_ACTION_INDICATOR:
            hunt_RunIndicatorAction(status.number, action.actionIndex, status.sender);
            return DMR_REASON_ACCEPTED;
        case STATUS_ACTION_ALERT:
            return otherwise;
        case STATUS_ACTION_NOTICE:
            hunt_SendStatusNotice(action);
            return DMR_REASON_ACCEPTED;
        case STATUS_ACTION_TRUNKING_NOTICE:
            if (status.callFlags & TRUNK_FLAG_GROUP) return otherwise;
            if (hunt_SendTrunkingNotice(action, status.sender)) return DMR_REASON_ACCEPTED;
            break;
        case STATUS_ACTION_NONE:
            sysErr_Record(ERROR_STATUS_ACTION, status.number, action.actionIndex);
            break;
    }
    return DMR_REASON_NOT_SUPPORTED;
}

DmrReason takeUserStatus(const Status& status) {
    const StatusAction action = hunt_LookupStatusAction(status.number);
    if (!action.runAction && !action.passToCallManager) return DMR_REASON_NOT_SUPPORTED;
    if (hunt_GetStatusBit0()) return DMR_REASON_REFUSED;
    if (!hunt_IsTraceEnabled()) {
        if (hunt_GetServiceBit2()) return DMR_REASON_REFUSED;
        if (hunt_IsServiceLevel2()) return DMR_REASON_NOT_SUPPORTED;
        if (hunt_GetServiceBit0() && !(status.callFlags & TRUNK_FLAG_GROUP)) return DMR_REASON_BUSY;
    }
    DmrReason reason = DMR_REASON_REFUSED;
    if (action.passToCallManager) {
        uint16_t callFlags = status.callFlags;
        if (action.actionClass == STATUS_ACTION_ALERT) {
            callFlags |= hunt_StatusAlertCode(action.actionIndex);
        }
        hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_STATUS, {{status.number}}, callFlags,
                              status.sender, status.group);
        reason = DMR_REASON_ACCEPTED;
    }
    return action.runAction ? runAction(action, status, reason) : reason;
}

DmrReason takeSystemStatus(const Status& status) {
    if (status.number == DMR_STATUS_ALARM_OVER) {
        hunt_SendCallMgrIndicationF(false, status.sender, status.callFlags);
    } else if (status.number != DMR_STATUS_ALARM) {
        return DMR_REASON_NOT_SUPPORTED;
    } else if (hunt_GetStatusBit1()) {
        return DMR_REASON_REFUSED;
    } else {
        hunt_SendCallMgrIndicationF(true, status.sender, status.callFlags | TRUNK_FLAG_EMERGENCY);
    }
    return DMR_REASON_ACCEPTED;
}

bool keepsCallBacks() { return hunt_IsTrunkWordBZero(); }

// "Call me back", and its withdrawal.
DmrReason takeCallBackStatus(const Status& status) {
    const bool withdraws = status.number != dmrTrunkCfg_StatusA();
    if (!keepsCallBacks()) return DMR_REASON_NOT_SUPPORTED;
    if (hunt_GetStatusBit1()) return DMR_REASON_REFUSED;
    if (hunt_GetServiceBit0() && !withdraws) return DMR_REASON_BUSY;
    hunt_SendCallMgrBlock(withdraws ? INBOX_WITHDRAWS : INBOX_ADDS, RECEIVED_CALL_BACK,
                          {{status.number}}, status.callFlags, status.sender, status.group);
    return DMR_REASON_ACCEPTED;
}

uint8_t statusNumber(const DmrAhoy& ahoy) {
    if (dmrSys_ProtocolLevel() == 0) return ahoy.serviceOptions;
    return (ahoy.serviceOptions << 2 & 0x7C) | ahoy.appendedBlocks;
}
bool isReserved(uint8_t number) {
    const bool isOne = number == dmrTrunkCfg_StatusA() || number == dmrTrunkCfg_StatusB();
    return isOne && !hunt_ReservedAreOrdinary();
}

DmrReason take(const Status& status) {
    if (isReserved(status.number)) return takeCallBackStatus(status);
    if (dmrPos_LevelAbove2AndOver99(status.number)) return takeSystemStatus(status);
    return takeUserStatus(status);
}

void onStatus(const DmrAhoy& ahoy) {
    if (ahoy.source == dmrCall_OwnUnit()) return;
    if (radioSvc_IsStunnedOrKilled()) return answerIfAlone(ahoy, DMR_REASON_REFUSED);
    const uint32_t level = dmrSys_ProtocolLevel();
    Status status{statusNumber(ahoy), dmrCall_Address(ahoy.source)};
    if (ahoy.isGroup) {
        status.callFlags = TRUNK_FLAG_GROUP;
        status.group = dmrCall_Address(ahoy.target);
    }

    const bool isPoll = status.number == DMR_STATUS_POLL && level > 0 && !ahoy.isGroup;
    if (isPoll && !isReserved(status.number)) {
        // Anybody can poll: he gets the position as well only where reports on request are allowed.
        hunt_SendCallMgrIndicationE(status.sender, !hunt_WantsPositions(), DMR_STATUS_POLL);
        return answerWithOwnStatus(ahoy);
    }
    if (ahoy.isGroup) return static_cast<void>(take(status));
    const bool isRepeated = hunt_IsStatusRepeated(status.number, status.sender);
    const DmrReason reason = isRepeated ? DMR_REASON_ACCEPTED : take(status);
    if (reason == DMR_REASON_ACCEPTED) hunt_NoteTakenStatus(status.number, status.sender);
    answerIfAlone(ahoy, reason);
}

// --- The maker's own services

void sendIdentity(const DmrAhoy& ahoy, TrunkDataType first, TrunkDataType last) {
    const auto what = static_cast<TrunkDataType>(first + polledItem(ahoy));
    if (what > last) return answerIfAlone(ahoy, DMR_REASON_REFUSED);
    dmrRaReq_SendUdtHeader(dmrItem_BuildIdentity(what, ahoy.source, ahoy.isGroup));
}

void onGatewayQuery(const DmrAhoy& ahoy) {
    switch (ahoy.source) {
        case DMR_GATEWAY_IDENTITY:
            return sendIdentity(ahoy, TRUNK_DATA_BOARD_NAME, TRUNK_DATA_VERSION);
        case DMR_GATEWAY_RF_STATUS:
            return sendIdentity(ahoy, TRUNK_DATA_RF_STATUS, TRUNK_DATA_RF_STATUS);
        case DMR_GATEWAY_POSITION:
            if (polledItem(ahoy) > 1 || !dmrPos_IsAvailable()) {
                return answerIfAlone(ahoy, DMR_REASON_NOT_SUPPORTED);
            }
            return sendPosition(ahoy, polledItem(ahoy) == 0 ? DMR_POS_ALTITUDE : DMR_POS_FINE);
    }
}

void sendGroupList(const DmrAhoy& ahoy) {
    const TrunkDataBlock list = dmrPos_CopyBlock208();
    if (list.dataType != TRUNK_DATA_GROUP_LIST) sysErr_Record(ERROR_GROUP_LIST, list.dataType);
    dmrRaReq_SendUdtHeader(dmrItem_BuildSupplementary(list, ahoy.source));
}

void onMakerFunction(const DmrAhoy& ahoy) {
    if (hunt_TakesGroupLists() != 1) return answerIfAlone(ahoy, DMR_REASON_NOT_SUPPORTED);
    const uint8_t function = dmrReq_MakerFunction(ahoy.serviceOptions);
    if (function == DMR_MAKER_ASKS_GROUPS) return sendGroupList(ahoy);
    if (function != DMR_MAKER_TELLS_GROUPS) sysErr_Record(ERROR_MAKER_FUNCTION, function);
    const bool takes =
        function == DMR_MAKER_TELLS_GROUPS && keepsCallBacks() && hunt_IsTraceEnabled();
    answerIfAlone(ahoy, takes ? DMR_REASON_ACCEPTED : DMR_REASON_NOT_SUPPORTED);
}

constexpr struct {
    uint8_t fid;
    DmrServiceKind kind;
    void (*handle)(const DmrAhoy& ahoy);
} services[] = {
    {0, DMR_SERVICE_VOICE, onVoiceRequest},
    {0, DMR_SERVICE_GROUP_VOICE, onGroupVoiceRequest},
    {0, DMR_SERVICE_DATA, onDataRequest},
    {0, DMR_SERVICE_SHORT_DATA, onShortDataRequest},
    {0, DMR_SERVICE_POLL, onPoll},
    {0, DMR_SERVICE_STATUS, onStatus},
    {0, DMR_SERVICE_DUPLEX_VOICE, onDuplexRequest},
    {0, DMR_SERVICE_DUPLEX_DATA, onDuplexRequest},
    {0, DMR_SERVICE_CANCEL, onCancel},
    {DMR_MAKER_FID, DMR_SERVICE_POLL, onGatewayQuery},
    {DMR_MAKER_FID, DMR_SERVICE_MAKER, onMakerFunction},
};

// --- The own call for help that is over

bool isOwnHelpOver(const DmrGrant& grant) {
    if (!grant.emergency || grant.target != self.helpedGroup || self.helpedGroup == 0) return false;
    const bool mayHaveMissedEnd = osClock_Milliseconds() < std::exchange(self.missedUntilMs, 0);
    const bool meansOldCall = mayHaveMissedEnd && grant.lateEntry;
    return meansOldCall || self.withdrawn == self.helpedGroup || grant.source == dmrCall_OwnUnit();
}

void withdraw(uint32_t party, const DmrRandRequest& request) {
    if (self.withdrawn == party) return;
    dmrIdle_Leave();
    self.withdrawn = party;
    dmrRaReq_Submit(request, [](DmrSigResult) { self.withdrawn = 0; });
}

// The other one may have hung up as well, and call anew: the site would take this for a refusal.
void endLeftCall(TimeoutHolder* listening) {
    const bool hasListened = std::exchange(self.wasInService, hunt_IsInService());
    if (hasListened && self.wasInService) {
        withdraw(dmrTch_OtherParty(), dmrTch_EndRequest());
    } else if (hunt_TimeLeft() != 0) {
        baseLib_TimeoutArm(listening, ASKS_AGAIN_MS);
    }
}

}  // namespace

void dmrIdle_OnVoiceGrant(const DmrGrant& grant) {
    if (!mayJoin(grant)) return;
    if (isOwnHelpOver(grant)) {
        return withdraw(self.helpedGroup, dmrReq_BuildCancel(self.helpedGroup));
    }
    if (hunt_GetStatusBit1()) return;
    if (!dmrIdle_StaysOutOf(grant)) offer(grant);
}

void dmrIdle_OnDataGrant(const DmrGrant& grant) {
    if (mayJoin(grant)) offer(grant);
}

bool dmrIdle_TurnsAway(const DmrAhoy& ahoy) {
    if (hunt_GetStatusBit1()) {
        turnAway(ahoy, DMR_REASON_REFUSED);
    } else if (!queuesCallers(ahoy)) {
        return false;
    } else if (hunt_GetServiceBit0() || !dmrAddr_IsPlainAddress(ahoy.source)) {
        turnAway(ahoy, DMR_REASON_BUSY);
    } else {
        turnAway(ahoy, DMR_REASON_CALL_BACK);
        dmrCall_SendMissedCall(dmrCall_Address(ahoy.source), dmrReq_OptionsFromAhoy(ahoy));
    }
    return true;
}

bool dmrIdle_IsUnwanted(const DmrGrant& grant) {
    return hunt_GetStatusBit1() && !grant.isData && !grant.emergency;
}

bool dmrIdle_NeedsNoCall(const DmrAhoy& ahoy) {
    const uint8_t kind = ahoy.serviceKind;
    if (kind == DMR_SERVICE_SHORT_DATA || kind == DMR_SERVICE_POLL) return true;
    const uint8_t number = statusNumber(ahoy);
    if (kind != DMR_SERVICE_STATUS || isReserved(number)) return false;
    const bool isKnown =
        number == DMR_STATUS_ALARM || number == DMR_STATUS_ALARM_OVER || number == DMR_STATUS_POLL;
    return isKnown || !dmrPos_LevelAbove2AndOver99(number);
}

void dmrIdle_OnAhoy(const DmrAhoy& ahoy) {
    for (const auto& service : services) {
        if (service.fid == ahoy.fid && service.kind == ahoy.serviceKind)
            return service.handle(ahoy);
    }
}

bool dmrIdle_AcceptOffer(DmrOfferKind kind) {
    if (!hunt_IsInService() && hunt_GetKind() != HUNT_KIND_RESUMING) return false;
    if (dmrCall_IsRequestOffer(kind)) {
        hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
        dmrCall_Event(kind == DMR_OFFER_DATA_REQUEST ? DMR_PHASE_DATA_REQUEST
                                                     : DMR_PHASE_VOICE_REQUEST);
        return true;
    }
    DmrGrant grant;
    if (!dmrRx_TakeHandOver(&grant)) grant = dmrCall_PendingCall();
    dmrIdle_TakeGrant(grant, false);
    return true;
}

void dmrIdle_AnswerOffer(DmrOfferKind kind, DmrReason reason) {
    if (dmrCall_IsRequestOffer(kind)) answer(dmrCall_LastRequest(), reason);
}

void dmrIdle_OnAck(const DmrAck& ack) {
    const bool isAnswer = ack.source == self.withdrawn || ack.source == DMR_GATEWAY_SITE;
    if (self.withdrawn != 0 && isAnswer) dmrRaReq_ValidResponse();
}

void dmrIdle_Leave() {
    baseLib_TimeoutCancel(&self.listening);
    if (std::exchange(self.withdrawn, 0) != 0) dmrRaReq_Cancel();
}
void dmrIdle_Stop() {
    self.leftCall.reset();
    dmrIdle_Leave();
}

void dmrIdle_NoteOwnHelpOver(uint32_t group, bool isSiteTold) {
    self.helpedGroup = group;
    self.missedUntilMs = isSiteTold ? 0 : osClock_Milliseconds() + OWN_HELP_MS;
}
void dmrIdle_ForgetOwnHelp() { self.helpedGroup = 0; }
void dmrIdle_EndLeftCall() {
    self.wasInService = false;
    baseLib_TimeoutArm(&self.listening, ASKS_AGAIN_MS);
}

void dmrIdle_PostGrantCheck(const DmrGrant& grant) { osMsg_Call<checkGrant>(TASK_ID_CP, grant); }

void dmrIdle_RememberGroupCall(const DmrGrant& grant) {
    if (!grant.isGroupCall) return;
    dmrRejoin_NoteCall(grant);
    if (hunt_LeftGroupSeconds() == 0) return;
    self.leftCall = grant;
    self.leftCallMs = osClock_Milliseconds();
}

void dmrIdle_TellThatCallGoesOn(const DmrGrant& grant) {
    dmrOffer_HoldForSpeech();
    hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    tellOfCall(grant, false);
}

void dmrIdle_ForgetLeftCallOf(uint32_t group) {
    if (self.leftCall && self.leftCall->target == group) self.leftCall.reset();
}
void dmrIdle_ForgetLeftHelp() {
    if (self.leftCall && self.leftCall->emergency) self.leftCall.reset();
}

// From protocol level 4 on a site marks its repeats: without the mark it is a new call. So is one
// for help by the same talker. Amid another call the radio is told who needs help between two overs
// alone.
bool dmrIdle_StaysOutOf(const DmrGrant& grant) {
    const bool isRepeat =
        self.leftCall && grant.isGroupCall && self.leftCall->source == grant.source &&
        self.leftCall->target == grant.target && (self.leftCall->emergency || !grant.emergency) &&
        (grant.lateEntry || dmrSys_ProtocolLevel() <= 3);
    const bool isInCall = dmrCall_GetPhase() == DMR_CALL_PAYLOAD;
    const uint32_t silentMs = isInCall ? LONGEST_OVER_MS : hunt_LeftGroupSeconds() * 1000u;
    const uint64_t now = osClock_Milliseconds();
    if (!isRepeat || now - self.leftCallMs >= silentMs) return false;
    self.leftCallMs = now;
    return true;
}
