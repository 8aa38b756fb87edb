#include "trunking/bearers/extTrunk.h"

#include <utility>

#include "cp/transmit/voiceKey.h"
#include "pers/core/callArbiter.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/privacyMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/talk/scrambler.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extBearer.h"
#include "trunking/bearers/extCall.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/bearers/extData.h"
#include "trunking/bearers/extGroups.h"
#include "trunking/bearers/extMessages.h"
#include "trunking/bearers/extOffer.h"
#include "trunking/bearers/extQueue.h"
#include "trunking/bearers/extSel.h"
#include "trunking/bearers/extSession.h"
#include "trunking/bearers/extStatus.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr int ERROR_UNASKED_GRANT = 256, ERROR_NO_STEP = 330;

struct BearerChange {
    GateStep step;
    BearerChooser chooser;
    GateCompletion completion;
};

constinit struct {
    BearerChange change;
    bool isSwitching;  // from the first step of a change to its last
    SlotClient slot;
} self{};

// --- Operations

template <auto Handler, ExtJobId Job, class... Payload>
void queued(Payload... payload) {
    extQueue_Post<Handler>(Job, payload...);
}

template <auto Handler, ExtJobId Job, class... Payload>
void gated(Payload... payload) {
    if (!extCall_IsStopped()) extQueue_Post<Handler>(Job, payload...);
}

void extTrunk_Release() {
    if (extMsgTx_Cancel()) return;
    if (!extCall_IsActive()) extStatus_Cancel();  // or the call is to end, not what goes beside it
    extDivert_Abandon();
    extData_Abandon();
    extCall_PostEnd(EXT_END_BY_RADIO);
}

// The group may talk on without its caller, and takes him in again.
void endAtTimeLimit() {
    const CallControlRecord* call = extCall_GetCurrent();
    const bool isOfGroup = call && extAddr_IsGroupLike(call->party.scheme);
    if (!isOfGroup || call->emergency) return extTrunk_Release();
    extCall_PostEnd(EXT_END_TALKED_TOO_LONG);
}

void answer(bool declines) { extOffer_Respond(declines ? MEMBERSHIP_DECLINE : MEMBERSHIP_ACCEPT); }

// At once: a job would take the place of the one for the other bit.
void changeOptionBits(bool on, uint8_t bits) {
    hunt_UpdateStatusBits({on, bits});
    gated<extSession_SelectPending, EXT_JOB_OPTION_BITS>();
}

void setCallFlags(uint32_t flags) {
    hunt_SetTrunkWordA(flags);
    hunt_SetTrunkWordB(flags);
}

constexpr SignallingOps ops = {
    .call = gated<extCall_SetUp, EXT_JOB_SET_UP>,
    .incomingBusy = gated<answer, EXT_JOB_ANSWER>,
    .clear = extTrunk_Release,
    .shortData = queued<extMsgTx_Send, EXT_JOB_MESSAGE>,
    .status = extStatus_SendStatus,
    .storedAddress = extStatus_SendCallBack,
    .serviceRequest = queued<extDivert_Request, EXT_JOB_DIVERSION>,
    .serviceOptions = [](uint8_t) { queued<extDivert_CancelIncoming, EXT_JOB_DIVERSION>(); },
    .serviceFlag = changeOptionBits,
    .serviceMode = gated<hunt_SetServiceLevel, EXT_JOB_CALL_MODE>,
    .indicationFlags = gated<hunt_SetServiceBits, EXT_JOB_CALL_OPTIONS>,
    .modeFlag = gated<setCallFlags, EXT_JOB_CALL_FLAGS>,
    .key = gated<extCall_OnPtt, EXT_JOB_KEY>,
    .clearOther = endAtTimeLimit,
    .dtmfKeyDown = queued<extDtmf_Digit, EXT_JOB_DTMF>,
    .dtmfKeyUp = queued<extDtmf_End, EXT_JOB_DTMF_END>,
    .reportValue = extCfg_SetAlias,
    .gasRequest = extData_Send,
    .groupChosen = extSession_OnGroupChosen,
};
constexpr SignallingGasOps gasOps = {.capacity = []() -> uint8_t { return TRUNK_GROUP_SET_SIZE; }};

// --- Start and stop

void extTrunk_Suspend() {
    extCall_SetSuspended(true);
    extMsgRx_Unfollow();
    extStatus_Unfollow();
    extGroups_Suspend();
}

void stopOffering() {
    extTrunk_Suspend();
    extCount_Off();
    extOffer_ReleaseSlot();
    extSession_Stop();
    osMsg_Call<hunt_FreeHeldBuffer>(TASK_ID_CP);
    extCall_StopTalking();
}

void finishStop() {
    extCall_Stop();
    extDivert_Stop();
    extMsgTx_Stop();
    extMsgRx_Stop();
    hunt_PostSignallingOwner(SIGNALLING_OWNER_NONE);
    callMgr_PostStopConfirm();
}

void extTrunk_Stop(SignallingStop) {
    extMsgTx_Cancel();
    extQueue_Post<stopOffering>(EXT_JOB_STOP_TALKING);
    extQueue_Post<extCall_StopCall>(EXT_JOB_STOP_CALL);
    extQueue_Post<finishStop>(EXT_JOB_STOP);
}

CallMgrStartRecord startRecord() {
    CallMgrStartRecord record = {
        .statusCallBack = hunt_ReservedAreOrdinary(),
        .dialServiceB1 = hunt_DtmfOn(),
        .dialServiceB2 = hunt_DtmfWhileDialling(),
        .optionCalls = true,
        .rawDataLimit = 1600,
        .dataLimit = 100,
        .dataCoding = LIMIT_IN_CHARACTERS,
        .maxStatus = dbGet_LastStatus(CHANNEL_OF_SYSTEM),
        .reservedStatusA = extCfg_ReservedStatusA(),
        .reservedStatusB = extCfg_ReservedStatusB(),
        .diversionOptions = DIVERT_SPEECH,
        .callControlCapable = true,
        .missingServices = MISSING_SERVICE_1 | MISSING_SERVICE_2 | MISSING_SERVICE_3,
        .opsA = &ops,
        .opsC = &gasOps,
        .notifier = extTrunk_Stop};
    callMgr_SetOptionWord(&record, hunt_GetSystemOptionMask());
    return record;
}

void extTrunk_Start(const SignallingStartParams& params) {
    hunt_PostSignallingOwner(SIGNALLING_OWNER_CALL_CONTROL);
    hunt_SetTrunkMode(params.signalling == TRUNK_SIGNALLING_MPT ? TRUNK_MODE_MPT : TRUNK_MODE_DMR);
    if (dspDet_IsEnabled()) dspDet_Disable();
    pers_ApplySwitchAtStart();
    extTrunk_Suspend();
    hunt_SetStatusBits(params.huntBits);
    hunt_SetServiceBits(params.huntFlags);
    hunt_SetServiceLevel(params.huntMode);
    extCount_On();
    extCall_Start();
    extSession_Start();
    extOffer_RequestSlot();
    extDivert_Start();
    extMsgTx_Start();
    extMsgRx_Start();

    // A bearer has no speech privacy.
    pers_PostFor(REQUESTER_UI, PrivacyOfChannel{});
    pers_PostFor(REQUESTER_UI, PrivacyIndication{.channel = PARAM_NO_RECORD});
    pers_PostIndicationEvent(FUNCTION_PRIVACY, FUNCTION_IS_OFF, 0, 0);
    callMgr_PostStartRecord(startRecord());
}

// --- The gate

void complete(bool isDone) {
    const BearerChange change = std::exchange(self.change, {});
    if (change.completion) change.completion(change.step, isDone);
}

void resume() {
    sigRec_Redisplay();
    if (!callMgr_IsOverBearer()) return;
    extCall_SetSuspended(false);
    extBearer_Repeat(bearerSel_GetActive());
    hunt_SetTrunkWordA(!hunt_IsTrunkWordBZero());
    extSession_SelectPending();
    extMsgRx_Follow();
    extStatus_Follow();
    extGroups_Resume();
}

// Brings the call manager to the side that is wanted now. A hand-over can't be taken back, and may
// end after the step that asked for it has been given up.
void settle() {
    const GateStep step = self.change.step;
    const bool isAsked = step == GATE_TO_AIR || step == GATE_TO_BEARER;
    if (!callMgr_IsRunning() || (self.isSwitching && !isAsked)) return;
    const bool wantsBearer =
        isAsked ? step == GATE_TO_BEARER : bearer_IsOutside(bearerSel_GetActive());
    if (callMgr_IsOverBearer() != wantsBearer) {
        if (!callMgr_HandoverToCallControl(settle)) complete(false);
    } else if (isAsked) {
        complete(true);
    } else {
        resume();
    }
}

void extTrunk_OnSlotGranted(const uintptr_t*) {
    if (self.change.step != GATE_SUSPEND) {
        if (!self.isSwitching) sysErr_Record(ERROR_UNASKED_GRANT, self.change.step);
        return;
    }
    extTrunk_Suspend();
    complete(true);
}

void extTrunk_OnSlotLost(const uintptr_t*) {
    complete(false);  // releases the slot where that ends the change
    pers_PostSlotStepAside(&self.slot);
}

void extTrunk_OnSlotDenied(const uintptr_t*) {
    if (self.change.step == GATE_SUSPEND && self.change.chooser != BEARER_BY_ZONE) complete(false);
}

// The user's choice ends a call, and a zone waits for its end. A passing wish is refused during
// one, but ends what only waits for a site.
void requestSlot(BearerChooser chooser) {
    const bool isUsers = chooser == BEARER_BY_USER || chooser == BEARER_BY_RESUMING;
    const bool isWish = chooser == BEARER_BY_NOBODY;
    const bool hasCall = callMgr_HasCall();
    const bool waitsForSite = hasCall && !callMgr_IsOverBearer() && sigRec_HasNoService() &&
                              !callPhase_IsConnected(tcfg_GetCallPhase());
    const bool endsCall = isUsers || (isWish && waitsForSite);
    const bool isFree = isWish && !hasCall;
    if (!endsCall && !isFree && chooser != BEARER_BY_ZONE) return complete(false);
    self.isSwitching = true;
    osMsg_Call<pers_SlotRequest>(
        TASK_ID_PERS, &self.slot,
        endsCall ? TRUNK_PRIORITY_BEARER_SWITCH : TRUNK_PRIORITY_IDLE_BEARER_SWITCH,
        TRUNK_PRIORITY_BEARER_SWITCH, false, 0u);
}

// --- For the call manager

void onBearerSignal(uint32_t bearer, const BearerSignal& signal) {
    sigRec_SetBearerLevel(
        bearer, {signal.rssi, signal.label, signal.percent, signal.quality, signal.transmitting});
    if (bearerSel_IsActive(bearer))
        extCall_OnBearerTransmits(signal.transmitting && extCall_IsActive());
}

void extTrunk_Register(const char* ownName) {
    extBearer_SetInfoCallback(onBearerSignal);
    extBearer_SetStateCallback(sigRec_SetBearerState);
    extBearer_SetOwnName(ownName);
    extGroups_Init();
    selList_SetOwnListListener(extGroups_SetOwnList);
    extData_SetResultCallback(alarmRpt_OnBearerResult);
    extCfg_Load();
    pers_RegisterSlotClient(&self.slot, extTrunk_OnSlotGranted, extTrunk_OnSlotLost,
                            extTrunk_OnSlotDenied, 0);
    extQueue_Init();
    bearerSel_Init(extTrunk_OnBearerChange, dbGet_ChoosesBearerItself(), extSel_Load());
}

constexpr BearerLayer layer = {.open = extTrunk_Register,
                               .start = extTrunk_Start,
                               .activeBearer = bearerSel_GetActive,
                               .setUsable = extCount_OnBearerAvailability,
                               .next = bearerSel_Next,
                               .leaveForHelp = bearerSel_LeaveForHelp};

}  // namespace

void extTrunk_Offer() { callMgr_SetBearerLayer(&layer); }

void extTrunk_OnBearerChange(GateStep step, BearerChooser chooser, GateCompletion completion) {
    const bool overtakes =
        step == GATE_SUSPEND && chooser == BEARER_BY_USER && self.change.chooser == BEARER_BY_ZONE;
    if (self.change.step == GATE_SUSPEND && !overtakes && step != GATE_RESUME) {
        if (completion) completion(step, false);
        return;
    }
    if (step != GATE_REMEMBER) self.change = {step, chooser, completion};
    switch (step) {
        case GATE_NONE:
            sysErr_Record(ERROR_NO_STEP);
            return complete(true);
        case GATE_SUSPEND:
            return requestSlot(chooser);
        case GATE_TO_AIR:
        case GATE_TO_BEARER:
            return pers_IsSlotHolder(&self.slot) ? settle() : complete(false);
        case GATE_RESUME:
            pers_PostSlotRelease(&self.slot);
            self.isSwitching = false;
            complete(true);
            extSel_Remember();
            return settle();
        case GATE_REMEMBER:
            extSel_Remember();
            if (completion) completion(step, true);
            return;
    }
}
