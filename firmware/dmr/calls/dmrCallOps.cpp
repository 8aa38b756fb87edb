#include "dmr/calls/dmrCallOps.h"

#include <algorithm>

#include "dmr/calls/dmrCallListeners.h"
#include "dmr/calls/dmrIncoming.h"
#include "dmr/calls/dmrOutgoing.h"
#include "dmr/calls/dmrOutgoingStart.h"
#include "dmr/calls/dmrRejoin.h"
#include "dmr/calls/dmrTraffic.h"
#include "dmr/calls/dmrTrafficEvents.h"
#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/data/dmrShortData.h"
#include "pers/interface/keyMessages.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constinit struct {
    bool tonesJoinOver;  // PTT has begun it, and only PTT ends it
} self{};

// A slot of the table that queues its body, with a copy of the arguments.
template <DmrProcKind Kind, auto Body, class... Arguments>
void queued(Arguments... arguments) {
    if (!dmrCall_IsStopped()) dmrProc_Submit<Body>(Kind, hunt_GetCurrentChannel(), arguments...);
}

// --- Requests

bool begin() {
    if (!dmrCall_CanStartProcedure()) {
        dmrCall_NotifyState(DMR_PHASE_NOT_STARTED);
        return false;
    }
    dmrCall_SetPhase(DMR_CALL_OUTGOING);
    return true;
}

template <class Request, void (*Start)(const Request&)>
void startRequest(const Request& request) {
    if (begin()) Start(request);
}
template <DmrProcKind Kind, auto Start, class Request>
void queuedRequest(const Request& request) {
    queued<Kind, startRequest<Request, Start>>(request);
}

void startVoiceCall(const CallSetupRequest& request) {
    // Who calls for help without his key speaks without encryption.
    if (dmrConv_PrivacyKeyMissing() && !(request.callFlags & TRUNK_FLAG_EMERGENCY)) {
        dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
        dmrCall_NotifyState(DMR_PHASE_NOT_STARTED);
        return pers_PostRequest1c70(
            REQUESTER_UI,
            TransmitKeyState{.value = KEY_REFUSED, .flag = 1, .state = KEY_NOT_GRANTED});
    }
    if (!begin()) return;
    dmrCall_SetOptionByte(request.displayFlagsA);
    dmrOutgoing_StartVoiceCall(request);
}

void cancelDiversion(uint8_t options) {
    if (begin()) dmrOutgoing_StartDiversionCancel(options);
}

void sendData(const TerminalDataRequest& request) {
    if (dmrCall_IsStopped()) return osHeap_Free(request.data);
    const bool isQueued =
        dmrProc_Submit<dmrSd_SendRequest>(DMR_PROC_SEND_DATA, hunt_GetCurrentChannel(), request);
    if (!isQueued) osMsg_Call<dmrSd_Refuse>(TASK_ID_CP, request, DMR_SD_FAILED);
}

void answer(bool declines) {
    if (dmrCall_GetPhase() == DMR_CALL_INCOMING) dmrIncoming_AnswerFromCallManager(declines);
}

void release() {
    switch (dmrCall_GetPhase()) {
        case DMR_CALL_INACTIVE:
            dmrCall_SendCleared(TERM_CLEAR_BY_RADIO);
            hunt_SendCallMgrEvent(TRUNK_EVENT_CANCELLED);
            return dmrCall_NotifyState(DMR_PHASE_FAILED);
        case DMR_CALL_OUTGOING:
            return dmrOutgoing_Cancel();
        case DMR_CALL_INCOMING:
            return dmrIncoming_AnswerFromCallManager(true);
        case DMR_CALL_PAYLOAD:
        case DMR_CALL_TX_INTERRUPT:
            dmrCall_ClearPendingIndication();
            return dmrTch_Release();
        case DMR_CALL_STOPPED:
            return;
    }
}

void releaseAtTimeLimit() {
    if (dmrTch_EndsAtTimeLimit()) release();
}

// --- What the radio answers by itself

void setServiceFlags(bool on, uint8_t bits) { hunt_UpdateStatusBits({on, bits}); }
void setModeFlag(uint32_t flag) {
    hunt_SetTrunkWordB(flag);
    hunt_SetTrunkWordA(flag);
}

// --- PTT

// False: a press is refused. A release counts on whichever channel the call has led the radio.
bool operatePtt(DmrPtt ptt) {
    const DmrCallPhase phase = dmrCall_GetPhase();
    if (phase == DMR_CALL_OUTGOING || phase == DMR_CALL_STOPPED) return true;
    const bool isInCall = phase == DMR_CALL_PAYLOAD || phase == DMR_CALL_TX_INTERRUPT;
    const DmrSlotRole role = dmrCtl_CurrentSlotStatus();
    const bool hasChannel =
        role == DMR_ROLE_PAYLOAD || (role == DMR_ROLE_CONTROL && phase == DMR_CALL_TX_INTERRUPT);
    if (dmrTch_IsPress(ptt) && !hasChannel && !dmrTch_CallEnds()) {
        hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
        return false;
    }
    if (!isInCall) return true;
    dmrCall_ClearPendingIndication();
    return dmrTch_PttRequest(ptt);
}
void onKey(TrunkKey key) {
    if (key == TRUNK_KEY_DOWN) self.tonesJoinOver = true;  // he talks on behind them
    operatePtt(key == TRUNK_KEY_DOWN ? DMR_PTT_PRESS : DMR_PTT_RELEASE);
}

bool mayBeginDtmfBurst() {
    self.tonesJoinOver = dmrTch_State() >= TCH_TX_START && dmrTch_State() <= TCH_TX_ACTIVE;
    return operatePtt(DMR_PTT_DTMF_BEGINS);
}

// Further keys now wait for the end of the tones' over. PTT or the site may have ended it already.
void onDtmfBurstEnded() {
    if (!self.tonesJoinOver) operatePtt(DMR_PTT_DTMF_ENDS);
    if (self.tonesJoinOver || dmrTch_State() == TCH_LISTEN) dtmf_PostResume();
}

void dtmfKeyDown(uint8_t character) {
    osMsg_Send(TASK_ID_CP, DtmfKeyDown{.key = static_cast<char>(character),
                                       .mayBegin = mayBeginDtmfBurst,
                                       .burstEnded = onDtmfBurstEnded});
}

void interruptTalker() {
    if (dmrCall_GetPhase() != DMR_CALL_PAYLOAD || dmrTch_TxRequestPending()) {
        return hunt_SendCallMgrWordB(INTERRUPT_NOT_NOW);
    }
    if (dmrSys_ProtocolLevel() <= 2) return hunt_SendCallMgrWordB(INTERRUPT_NOT_SUPPORTED);
    dmrTch_InterruptRequest();
}

void setGroupSet(const GroupSetAddresses& groups) {
    DmrPosAddresses list;
    std::ranges::copy(groups.values, list.addresses);
    dmrPos_PostAddressList(list);
}

}  // namespace

constexpr SignallingOps dmrCall_ops{
    .call = queued<DMR_PROC_VOICE_CALL, startVoiceCall>,
    .callWithOption = queuedRequest<DMR_PROC_DATA_CALL, dmrOutgoing_StartPacketData>,
    .incomingBusy = queued<DMR_PROC_ANSWER, answer>,
    .clear = dmrCall_Release,
    .terminalData = sendData,
    .shortData = queuedRequest<DMR_PROC_SHORT_DATA, dmrOutgoing_StartShortData>,
    .twoPartyCall = queuedRequest<DMR_PROC_SHORT_DATA, dmrOutgoing_StartStatusData>,
    .addressedData = queuedRequest<DMR_PROC_POLL, dmrOutgoing_StartPolling>,
    .status = queuedRequest<DMR_PROC_STATUS, dmrOutgoing_StartStatusTransport>,
    .storedAddress = queuedRequest<DMR_PROC_RESERVED_STATUS, dmrOutgoing_StartConfiguredStatus>,
    .dataWithValue = queuedRequest<DMR_PROC_SUPPLEMENTARY, dmrOutgoing_StartSupplementary>,
    .serviceRequest = queuedRequest<DMR_PROC_DIVERT, dmrOutgoing_StartDiversion>,
    .serviceOptions = queued<DMR_PROC_CANCEL_DIVERSION, cancelDiversion>,
    .setting = dmrHunt_SearchResult,
    .serviceFlag = queued<DMR_PROC_CALL_OPTIONS, setServiceFlags>,
    .serviceMode = queued<DMR_PROC_CALL_MODE, hunt_SetServiceLevel>,
    .indicationFlags = queued<DMR_PROC_CALL_OPTIONS_B, hunt_SetServiceBits>,
    .modeFlag = queued<DMR_PROC_CALL_FLAGS, setModeFlag>,
    .key = queued<DMR_PROC_PTT, onKey>,
    .clearOther = queued<DMR_PROC_RELEASE, releaseAtTimeLimit>,
    .dtmfKeyDown = dtmfKeyDown,
    .dtmfKeyUp = [] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_DTMF_KEY_UP); },
    .reportValue = dmrTrunkCfg_SetAlias,
    .gasRequest = queuedRequest<DMR_PROC_APPENDED_DATA, dmrOutgoing_StartAppendedData>,
    .blockRequest = queuedRequest<DMR_PROC_SYSTEM_REQUEST, dmrOutgoing_StartSystemRequest>,
    .query = [] { osMsg_Call<interruptTalker>(TASK_ID_CP); },
    .pair = dmrTch_SetInterruptOptions,
    .checkAddress = dmrPos_LevelAbove2AndOver99,
    .notice = setGroupSet,
    .groupChosen =
        [](TrunkAddress group) { osMsg_Call<dmrRejoin_OnGroupChosen>(TASK_ID_CP, group); },
};

void dmrCall_Release() { queued<DMR_PROC_RELEASE, release>(); }
