#include "cp/transmit/txRequest.h"

#include <algorithm>
#include <utility>

#include "cp/channel/contextSwitch.h"
#include "cp/signalling/toneBurst.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/ctcssDcs.h"
#include "rf/transmitter/txSupervision.h"
#include "settings/channels.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t SLOTS = 10;
constexpr uint32_t LASTING = TX_REFUSED_OUT_OF_LOCK | TX_REFUSED_BLOCKED | TX_REFUSED_INHIBITED;

struct RequesterSlot {
    bool used;
    uint8_t key;
    const TransmitRequesterOps* ops;
};

struct Waiting {
    TransmitRequest request;
    TransmitAnswer answer;
    bool needsDetection;
};

enum Check : uint8_t {
    CHECK_NOTHING,
    CHECK_RUNS,
    CHECK_AWAITS_VETO,
};

constinit struct {
    RequesterSlot requesters[SLOTS];

    Check check;
    uint32_t checkNumber;  // tells a late veto from that of the present check
    Waiting current;

    Waiting queue[PATH_COUNT];  // no two on one path
    size_t queued;

    uint32_t reasons;
    bool userPasses;
    void (*observer)(const TransmitRequest& request, uint32_t reasons);
} self{};

// --- Those who hear of their requests

RequesterSlot* requesterOf(uint8_t slot, int missingCode) {
    if (slot < SLOTS) return &self.requesters[slot];
    sysErr_Record(missingCode, slot);
    return nullptr;
}

RequesterSlot release(uint8_t slot, int missingCode) {
    RequesterSlot* requester = requesterOf(slot, missingCode);
    return requester ? std::exchange(*requester, {}) : RequesterSlot{};
}

void notifyAccepted(const TransmitRequest& request) {
    const RequesterSlot* requester = requesterOf(request.slot, 326);
    if (requester && requester->ops && requester->ops->accepted) {
        requester->ops->accepted(request, requester->key);
    }
}

uint8_t findSlot(uint8_t key) {
    for (uint8_t slot = 0; slot < SLOTS; slot++) {
        if (self.requesters[slot].used && self.requesters[slot].key == key) return slot;
    }
    return REQUESTER_NONE;
}

// --- The check

uint32_t objectionTo(const TransmitRequest& request) {
    if (!cp_MayTransmitFor(request.txKind)) return TX_REFUSED_DISABLED;
    if (!cp_IsPathFree(request.path)) return TX_REFUSED_PATH_IN_USE;
    if (!ctxSw_IsActive()) return TX_REFUSED_NO_CHANNEL;
    if (!ctxParam_HasTxFrequency()) return TX_REFUSED_NO_FREQUENCY;
    if (!ctxParam_TxPossible()) return TX_REFUSED_OUT_OF_BAND;
    if (txSup_GetBlock() & TX_BLOCK_HOT) return TX_REFUSED_BLOCKED;
    return self.reasons & LASTING;
}

uint32_t objectionOf(VetoAnswer answer) {
    switch (answer) {
        case VETO_BUSY:
            return TX_REFUSED_BUSY;
        case VETO_FOREIGN_SIGNAL:
            return TX_REFUSED_FOREIGN_SIGNAL;
        case VETO_OWN_SIGNAL:
            return TX_REFUSED_OWN_SIGNAL;
        case VETO_OTHER:
            return TX_REFUSED_OTHER;
        case VETO_UNDECIDED_IN_TIME:
            self.reasons |= TX_NOT_CHECKED;
            break;
        case VETO_NONE:
        case VETO_LATER:
            break;
    }
    return 0;
}

VetoAnswer askChannel(const Waiting& waiting) {
    const VetoHook veto = ctxParam_VetoHook();
    if (!veto || cp_IsTransmitBusy()) return VETO_NONE;
    const TransmitRequest& request = waiting.request;
    const bool passes = request.emergency || (request.txKind == TX_KIND_USER && self.userPasses);
    const uint32_t lockout =
        request.waitsElsewhere ? CHANNEL_BUSY_LOCKOUT_BUSY : ctxParam_ChannelValue();
    return veto({.lockout = lockout,
                 .txKind = request.txKind,
                 .needsDetection = waiting.needsDetection,
                 .enabled = !passes,
                 .waitsElsewhere = request.waitsElsewhere});
}

void decide(uint32_t objection) {
    self.check = CHECK_RUNS;
    const Waiting decided = self.current;
    if (objection) {
        cp_BuildTransmitRequest(decided.request, objection);
    } else {
        if (decided.request.txKind == TX_KIND_USER && self.userPasses) txTimeout_Clear();
        notifyAccepted(decided.request);
        cp_KickTransmitEngine(decided.request);
    }
    if (decided.answer) decided.answer(objection == 0);
    self.current = {};
    self.check = CHECK_NOTHING;
}

void check(const Waiting& waiting) {
    self.check = CHECK_RUNS;
    self.checkNumber++;
    self.current = waiting;
    uint32_t objection = objectionTo(waiting.request);
    if (!objection) {
        const VetoAnswer answer = askChannel(waiting);
        if (answer == VETO_LATER) {
            self.check = CHECK_AWAITS_VETO;
            return;
        }
        objection = objectionOf(answer);
    }
    decide(objection);
}

// --- Those that wait

uint32_t pathsOf(const TransmitRequest& request) {
    return request.path == PATH_TIMED ? ~0u : 1u << request.path;
}

bool isPathAwaited(const TransmitRequest& request) {
    uint32_t awaited = self.check == CHECK_NOTHING ? 0 : pathsOf(self.current.request);
    for (size_t i = 0; i < self.queued; i++) awaited |= pathsOf(self.queue[i].request);
    return pathsOf(request) & awaited;
}

Waiting take(size_t place) {
    const Waiting taken = self.queue[place];
    self.queued--;
    std::copy(self.queue + place + 1, self.queue + self.queued + 1, self.queue + place);
    return taken;
}

void checkQueue() {
    while (self.queued > 0 && self.check == CHECK_NOTHING) check(take(0));
}

// A reply or a position may wait for seconds until others have finished.
bool letsOthersFirst() {
    const TransmitKind txKind = self.current.request.txKind;
    return self.check == CHECK_AWAITS_VETO &&
           (txKind == TX_KIND_REPLY || txKind == TX_KIND_OWN_DATA);
}
Waiting stopCheck() {
    if (void (*cancel)() = ctxParam_VetoCancel()) cancel();
    self.check = CHECK_NOTHING;
    return std::exchange(self.current, {});
}

void refuseWaiting(const Waiting& waiting) {
    cp_BuildTransmitRequest(waiting.request, TX_REFUSED_PATH_IN_USE);
    if (waiting.answer) waiting.answer(false);
}

void onVetoAnswer(VetoAnswer answer, uint32_t checkNumber) {
    if (self.check != CHECK_AWAITS_VETO || checkNumber != self.checkNumber) return;
    decide(objectionOf(answer));
    checkQueue();
}

void end(const Waiting& waiting, bool aborted) {
    notifyAccepted(waiting.request);
    if (aborted) {
        cp_NotifyAborted(waiting.request.slot);
    } else {
        cp_NotifyEnded(waiting.request);
    }
    if (waiting.answer) waiting.answer(false);
}

void abortQueue() {
    // Whoever asks again right away isn't ended with the others.
    for (size_t left = self.queued; left > 0 && self.queued > 0; left--) end(take(0), true);
}

void endCheck(bool aborted) {
    if (self.check != CHECK_AWAITS_VETO) return;
    end(stopCheck(), aborted);
    checkQueue();
}

bool endWaiting(uint8_t slot) {
    for (size_t i = 0; i < self.queued; i++) {
        if (self.queue[i].request.slot != slot) continue;
        end(take(i), false);
        return true;
    }
    if (self.check != CHECK_AWAITS_VETO || self.current.request.slot != slot) return false;
    endCheck(false);
    return true;
}

// --- Messages

void cp_OnTransmitRequestMsg(const TxRequest& message) {
    TransmitRequest request = cp_SignallingRequestOf(message);
    request.path = PATH_SPEECH;
    request.reason = TRANSMIT_SPEECH;
    cp_RequestTransmit(request);
}

// Whoever cancels waits for an answer, also when his request has ended by itself meanwhile.
void cp_OnCancelByKeyMsg(const TxCancel& message) {
    if (message.key == REQUESTER_KEY_GENERIC) sysErr_Record(2053);
    const uint8_t slot = findSlot(message.key);
    if (slot == REQUESTER_NONE) {
        osMsg_Send(TASK_ID_PERS, TxEnded{.key = message.key});
    } else {
        cp_CancelTransmitBySlot(slot);
    }
}

constexpr MsgRow messages[] = {
    on<TxRequest::ID, cp_OnTransmitRequestMsg>,
    on<TxCancel::ID, cp_OnCancelByKeyMsg>,
};

void requestTestTransmit(TransmitAnswer answer) {
    cp_RequestTransmit({.txKind = TX_KIND_TEST,
                        .slot = cp_AllocGenericRequesterSlot(&cp_PersRequesterOps),
                        .path = PATH_SIGNALLING,
                        .reason = TRANSMIT_TONE_BURST,
                        .startDelayMs = sibt_LeadMs()},
                       answer);
}

void setUserPasses(bool passes) {
    self.userPasses = passes;
    if (!passes) txTimeout_Restore();
}

}  // namespace

constexpr TransmitRequesterOps cp_PersRequesterOps{
    .refused =
        [](const TransmitRequest& request, uint8_t key, uint32_t reasons) {
            osMsg_Send(TASK_ID_PERS,
                       TxRefused{.key = key, .report = request.report, .reasons = reasons});
        },
    .accepted = [](const TransmitRequest&,
                   uint8_t key) { osMsg_Send(TASK_ID_PERS, TxAccepted{.key = key}); },
    .ended = [](const TransmitRequest&,
                uint8_t key) { osMsg_Send(TASK_ID_PERS, TxEnded{.key = key}); },
    .aborted =
        [](uint8_t key) {
            osMsg_Send(TASK_ID_PERS, TxAborted{.key = key, .reasons = cp_TakeRefusalBits()});
        },
};

void cp_RequestTransmit(const TransmitRequest& request, TransmitAnswer answer,
                        bool needsDetection) {
    const Waiting waiting{request, answer, needsDetection};
    if (request.path == PATH_SPEECH && letsOthersFirst() && !isPathAwaited(request)) {
        self.queue[self.queued++] = stopCheck();
        check(waiting);
        checkQueue();
    } else if (self.check == CHECK_NOTHING && self.queued == 0) {
        check(waiting);
        checkQueue();
    } else if (self.check == CHECK_RUNS || isPathAwaited(request)) {
        refuseWaiting(waiting);
    } else {
        self.queue[self.queued++] = waiting;
    }
}

uint8_t cp_AllocRequesterSlot(uint8_t key, const TransmitRequesterOps* ops) {
    for (uint8_t slot = 0; slot < SLOTS; slot++) {
        if (self.requesters[slot].used) continue;
        self.requesters[slot] = {.used = true, .key = key, .ops = ops};
        return slot;
    }
    sysErr_FatalStop(key, SLOTS);
}
uint8_t cp_AllocGenericRequesterSlot(const TransmitRequesterOps* ops) {
    return cp_AllocRequesterSlot(REQUESTER_KEY_GENERIC, ops);
}

TransmitRequest cp_SignallingRequestOf(const TxRequestHead& message) {
    return {.txKind = static_cast<TransmitKind>(message.txKind),
            .slot = cp_AllocRequesterSlot(message.key, &cp_PersRequesterOps),
            .path = PATH_SIGNALLING,
            .emergency = (message.flags & TX_REQUEST_EMERGENCY) != 0,
            .report = (message.flags & TX_REQUEST_REPORT) != 0};
}

bool cp_MayTransmitFor(TransmitKind txKind) {
    if (txKind > TX_KIND_LAST_OF_USER && txKind != TX_KIND_LINK_PORT) return true;
    if (txKind == TX_KIND_USER && self.userPasses) return true;
    return !radioSvc_IsStunnedOrKilled() && !dbGet_FlagB();
}

void cp_BuildTransmitRequest(const TransmitRequest& request, uint32_t reasons) {
    reasons |= cp_TakeRefusalBits();
    const RequesterSlot requester = release(request.slot, 368);
    if (requester.ops && requester.ops->refused) {
        requester.ops->refused(request, requester.key, reasons);
    }
    if (self.observer) self.observer(request, reasons);
}
void cp_NotifyEnded(const TransmitRequest& request) {
    const RequesterSlot requester = release(request.slot, 282);
    if (requester.ops && requester.ops->ended) requester.ops->ended(request, requester.key);
}
void cp_NotifyAborted(uint8_t slot) {
    const RequesterSlot requester = release(slot, 415);
    if (requester.ops && requester.ops->aborted) requester.ops->aborted(requester.key);
}

void cp_PostTestTransmit(TransmitAnswer answer) {
    osMsg_Call<requestTestTransmit>(TASK_ID_CP, answer);
}

void cp_RequestDspFunctionBTransmit() {
    cp_RequestTransmit(
        {.txKind = TX_KIND_SUB_AUDIBLE,
         .slot = cp_AllocGenericRequesterSlot(nullptr),
         .path = PATH_SUB_AUDIBLE,
         .reason = subSig_EncoderType() == SUB_SIG_CODE ? TRANSMIT_DCS : TRANSMIT_CTCSS,
         .holdMs = subSig_EncoderWord16()});
}

void cp_RequestPath2Transmit(uint16_t startDelayMs, uint16_t holdMs, TransmitKind txKind,
                             uint8_t slot, TransmitAnswer answer, bool emergency) {
    cp_RequestTransmit({.txKind = txKind,
                        .slot = slot,
                        .path = PATH_SIGNALLING,
                        .reason = TRANSMIT_MODEM_WORDS,
                        .startDelayMs = startDelayMs,
                        .holdMs = holdMs,
                        .emergency = emergency},
                       answer);
}

void cp_CancelTransmitBySlot(uint8_t slot) {
    if (endWaiting(slot) || cp_EndTransmission(slot)) return;
    cp_NotifyEnded({.slot = slot});
}

void cp_AbortAllTransmitRequests() {
    cp_AbortRequestsAndCurrent();
    if (cp_IsTransmitBusy()) {
        cp_StopEverything();
    } else {
        osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
        osMsg_SendEvent(TASK_ID_PERS, CP_NOTHING_TO_ABORT);
    }
}
void cp_AbortRequestsAndCurrent() {
    abortQueue();
    endCheck(true);
}
void cp_AbortQueuedRequests() { abortQueue(); }

void cp_SetRefusalBits(uint32_t bits) { self.reasons |= bits; }
void cp_ClearRefusalBits(uint32_t bits) { self.reasons &= ~bits; }
uint32_t cp_TakeRefusalBits() {
    const uint32_t reasons = self.reasons;
    self.reasons &= LASTING;
    return reasons;
}
bool cp_IsRefusalBitSet(uint32_t bit) { return self.reasons & bit; }

void cp_PostSetKind0Override() { osMsg_Call<setUserPasses>(TASK_ID_CP, true); }
void cp_PostClearKind0Override() { osMsg_Call<setUserPasses>(TASK_ID_CP, false); }
void cp_SetTransmitResultObserver(void (*observer)(const TransmitRequest& request,
                                                   uint32_t reasons)) {
    self.observer = observer;
}

void cp_PostVetoAnswer(VetoAnswer answer) {
    osMsg_Call<onVetoAnswer>(TASK_ID_CP, answer, self.checkNumber);
}

bool txRequest_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
