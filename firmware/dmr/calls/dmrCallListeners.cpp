#include "dmr/calls/dmrCallListeners.h"

#include "cp/task/stunKill.h"
#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrIncoming.h"
#include "dmr/calls/dmrOutgoing.h"
#include "dmr/calls/dmrTraffic.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/osMsg.h"

namespace {

constinit struct {
    ListenerList<3, DmrCallNotice> stateListeners;
    ListenerList<10, DmrOfferedCall, TrunkAddress, uint32_t> offerListeners;
    DmrDataCallback dataCallback;
    DmrOfferKind offerKind;
    uint32_t sequence;  // of the newest offer; never 0
} self{};

}  // namespace

void dmrCall_AddStateListener(DmrStateListener listener) {
    listenerList_Add(self.stateListeners, listener);
}
void dmrCall_RemoveStateListener(DmrStateListener listener) {
    listenerList_Remove(self.stateListeners, listener);
}

void dmrCall_NotifyState(DmrPhaseEvent event) {
    switch (event) {
        case DMR_PHASE_FAILED:
            return listenerList_Call(self.stateListeners, DMR_NOTICE_FAILED);
        case DMR_PHASE_DONE:
        case DMR_PHASE_LEFT_FOR_OFFER:
            return listenerList_Call(self.stateListeners, DMR_NOTICE_ENDED);
        case DMR_PHASE_JOINED:
            return listenerList_Call(self.stateListeners, DMR_NOTICE_JOINED);
        case DMR_PHASE_NOT_STARTED:
            return listenerList_Call(self.stateListeners, DMR_NOTICE_NOT_STARTED);
        case DMR_PHASE_VOICE_REQUEST:
        case DMR_PHASE_DATA_REQUEST:
        case DMR_PHASE_VOICE_GRANT:
        case DMR_PHASE_DATA_GRANT:
        case DMR_PHASE_GROUP_TALKS:
        case DMR_PHASE_INTERRUPTS:
            return;
    }
}

void dmrCall_SetDataCallback(DmrDataCallback callback) {
    if (self.dataCallback) sysErr_Record(310);
    self.dataCallback = callback;
}
void dmrCall_ClearDataCallback() { self.dataCallback = nullptr; }
void dmrCall_CallDataCallback(uint32_t result) {
    if (self.dataCallback) self.dataCallback(result);
}

void dmrCall_AddOfferListener(DmrOfferListener listener) {
    listenerList_Add(self.offerListeners, listener);
}
void dmrCall_RemoveOfferListener(DmrOfferListener listener) {
    listenerList_Remove(self.offerListeners, listener);
}

void dmrCall_OfferCall(DmrOfferKind kind, DmrOfferedCall call, uint32_t party) {
    self.offerKind = kind;
    if (++self.sequence == 0) self.sequence = 1;
    // Also one that was disabled while it asked for a call of its own, and still waits for its end.
    const bool isBarred = call != DMR_OFFERS_AMBIENT_LISTENING && radioSvc_IsStunnedOrKilled();
    if (isBarred) return dmrCall_AnswerOffer(self.sequence, true);
    listenerList_Call(self.offerListeners, call, dmrCall_Address(party), self.sequence);
}

void dmrCall_OfferRequest(const DmrAhoy& request, bool isData) {
    dmrCall_SetLastRequest(request);
    if (isData) return dmrCall_OfferCall(DMR_OFFER_DATA_REQUEST, DMR_OFFERS_DATA, request.source);
    dmrCall_OfferCall(DMR_OFFER_VOICE_REQUEST,
                      request.ambientListening ? DMR_OFFERS_AMBIENT_LISTENING : DMR_OFFERS_VOICE,
                      request.source);
}

void dmrCall_OfferGrant(const DmrGrant& grant, uint32_t party) {
    dmrCall_SetPendingCall(grant);
    if (grant.isData) return dmrCall_OfferCall(DMR_OFFER_DATA_GRANT, DMR_OFFERS_DATA, party);
    dmrCall_OfferCall(DMR_OFFER_VOICE_GRANT,
                      grant.mayBeOver ? DMR_OFFERS_WHAT_MAY_BE_OVER : DMR_OFFERS_VOICE, party);
}

bool dmrCall_AcceptOffer(uint32_t sequence) {
    if (sequence != self.sequence) return false;
    const DmrCallPhase phase = dmrCall_GetPhase();
    if (phase == DMR_CALL_INACTIVE) return dmrIdle_AcceptOffer(self.offerKind);
    if (phase == DMR_CALL_OUTGOING) return dmrOutgoing_AcceptOffer(self.offerKind);
    if (phase == DMR_CALL_INCOMING) return dmrIncoming_AcceptOffer(self.offerKind);
    sysErr_Record(153, phase, sequence);
    dmrTch_SetOffered(false);
    return false;
}

void dmrCall_AnswerOffer(uint32_t sequence, bool refuse) {
    if (sequence != self.sequence) return;
    const DmrReason reason = refuse ? DMR_REASON_REFUSED : DMR_REASON_NOT_SUPPORTED;
    switch (dmrCall_GetPhase()) {
        case DMR_CALL_INACTIVE:
            return dmrIdle_AnswerOffer(self.offerKind, reason);
        case DMR_CALL_OUTGOING:
            return dmrOutgoing_AnswerOffer(self.offerKind, reason);
        case DMR_CALL_INCOMING:
            return dmrIncoming_AnswerOffer(self.offerKind, reason);
        case DMR_CALL_PAYLOAD:
        case DMR_CALL_TX_INTERRUPT:
            return dmrTch_SetOffered(false);
        case DMR_CALL_STOPPED:
            sysErr_Record(186, DMR_CALL_STOPPED, sequence);
            return;
    }
}

void dmrCall_ClearListeners() {
    self.stateListeners = {};
    self.offerListeners = {};
    self.dataCallback = nullptr;
}

void dmrCall_PostAddStateListener(DmrStateListener listener) {
    osMsg_Call<dmrCall_AddStateListener>(TASK_ID_CP, listener);
}
void dmrCall_PostRemoveStateListener(DmrStateListener listener) {
    osMsg_Call<dmrCall_RemoveStateListener>(TASK_ID_CP, listener);
}
void dmrCall_PostAddOfferListener(DmrOfferListener listener) {
    osMsg_Call<dmrCall_AddOfferListener>(TASK_ID_CP, listener);
}
void dmrCall_PostAnswerOffer(uint32_t sequence, bool refuse) {
    osMsg_Call<dmrCall_AnswerOffer>(TASK_ID_CP, sequence, refuse);
}
void dmrCall_PostSetDataCallback(DmrDataCallback callback) {
    osMsg_Call<dmrCall_SetDataCallback>(TASK_ID_CP, callback);
}
void dmrCall_PostClearDataCallback() { osMsg_Call<dmrCall_ClearDataCallback>(TASK_ID_CP); }
