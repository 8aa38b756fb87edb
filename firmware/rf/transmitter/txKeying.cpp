#include "rf/transmitter/txKeying.h"

#include <optional>

#include "platform/BaseLibrary/slotPool.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txHardware.h"
#include "rf/transmitter/txSupervision.h"

namespace {

constexpr uint32_t INHIBIT_CLIENTS = 32;
constexpr uint32_t POWER_CHANGE_MS = 30'000;

enum RequestKind : uint32_t {
    REQUEST_STOP,
    REQUEST_NONE,
    REQUEST_PREPARE_MODE_0,
    REQUEST_PREPARE,
    REQUEST_KEY,
};

enum TxState : uint32_t {
    TX_OFF,
    TX_REFUSED,
    TX_PREPARED_MODE_0,
    TX_PREPARED,
    TX_KEYED,
};

struct Request {
    RequestKind kind = REQUEST_NONE;
    TxConfigObject* object;
    TxCallback callback;
};

constinit struct {
    bool ready;
    TxState state;
    bool busy;  // with the active request, until the sequencer reports
    Request active;
    Request queued;
    Request last;  // that was accepted
    bool keyed;
    uint32_t keyedAtMs;
    SlotPool inhibit;

    bool rekeys;
    SoftTimer* powerChange;  // a timed limit of the power
    bool powerChangeEnds;    // as soon as the transmitter is off
} self{};

bool isStart(RequestKind kind) { return kind >= REQUEST_PREPARE_MODE_0; }

void answer(const Request& request, TxResult result, TxReason reason) {
    if (request.callback == nullptr || !rf_IsTxObject(request.object)) return;
    request.callback({request.object, result, reason});
}

// With the transmitter still inhibited nothing changes, and the sequencer has nothing to report.
bool keyPrepared() {
    if (!rf_TxReleasePrepared()) return false;
    if (rf_ReadBasebandField(BB_TX_RELEASE) == 0) osMsg_Call<rf_OnTxPrepared>(TASK_ID_IO_HI);
    return true;
}

bool begin(const Request& request) {
    switch (request.kind) {
        case REQUEST_STOP:
            return rf_TxStop();
        case REQUEST_PREPARE_MODE_0:
            return rf_ApplyTxObject(request.object) && rf_TxStart(false, false);
        case REQUEST_PREPARE:
            return rf_ApplyTxObject(request.object) && rf_TxStart(true, false);
        case REQUEST_KEY: {
            const bool prepared = self.state == TX_PREPARED && !request.object->changed &&
                                  request.object == rf_CurrentTxObject();
            if (prepared) return keyPrepared();
            return rf_ApplyTxObject(request.object) && rf_TxStart(true, true);
        }
        case REQUEST_NONE:
            break;
    }
    sysErr_Record(380, request.kind);
    return false;
}

// The sequencer will report nothing: either the DSP has the transmitter, and the request is as good
// as done, or it couldn't start.
TxResult resultAtOnce(RequestKind kind) {
    if (kind == REQUEST_STOP) return TX_RESULT_OFF;
    if (rf_GetTxPathMode() == TX_PATH_NORMAL) return TX_RESULT_ENDED;
    return kind == REQUEST_KEY ? TX_RESULT_KEYED : TX_RESULT_PREPARED;
}

void finish(TxResult result, TxReason reason);

void run(const Request& request) {
    self.active = request;
    self.busy = true;
    if (begin(request)) return;
    if (rf_GetTxPathMode() == TX_PATH_NORMAL) sysErr_Record(391, request.kind);
    finish(resultAtOnce(request.kind), TX_REASON_NONE);
}

void finish(TxResult result, TxReason reason) {
    const Request done = self.active;
    self.active.callback = nullptr;
    self.busy = false;
    answer(done, result, reason);
    const Request next = self.queued;
    self.queued = {};
    if (next.kind != REQUEST_NONE) run(next);
}

void submit(const Request& request) {
    self.last = request;
    const bool keys = request.kind == REQUEST_KEY;
    if (!self.busy) {
        run(request);
    } else if (self.queued.kind != REQUEST_NONE) {
        const Request replaced = self.queued;
        self.queued = request;
        if (keys && replaced.kind == REQUEST_PREPARE) {
            answer(replaced, TX_RESULT_SUPERSEDED, TX_REASON_NONE);
        } else {
            answer(replaced, TX_RESULT_REPLACED, TX_REASON_OTHER_OBJECT);
        }
    } else if (keys && self.active.kind == REQUEST_PREPARE && !request.object->changed &&
               rf_TxReleasePrepared()) {
        const Request superseded = self.active;
        self.active = request;
        answer(superseded, TX_RESULT_SUPERSEDED, TX_REASON_NONE);
    } else {
        self.queued = request;
    }
}

struct Refusal {
    TxResult result;
    TxReason reason;
};

std::optional<Refusal> refusalOf(const Request& request) {
    const bool started = isStart(self.last.kind);
    if (!rf_IsTxObject(request.object)) return Refusal{TX_RESULT_INVALID, TX_REASON_NO_OBJECT};
    if (request.kind == REQUEST_STOP && !started) {
        return Refusal{TX_RESULT_NOT_STARTED, TX_REASON_NOT_STARTED};
    }
    if (started && request.object != self.last.object) {
        return Refusal{TX_RESULT_OTHER_OBJECT, TX_REASON_OTHER_OBJECT};
    }
    if (request.kind == REQUEST_STOP) return {};
    if (!self.ready) return Refusal{TX_RESULT_OFF, TX_REASON_NOT_READY};
    if (request.object->key.frequency != 0) return {};
    return Refusal{TX_RESULT_INVALID, TX_REASON_NO_FREQUENCY};
}

void onRequest(Request request) {
    if (request.kind == REQUEST_STOP) {
        self.rekeys = false;
    } else if (request.kind != REQUEST_PREPARE_MODE_0) {
        self.keyed = false;
    }
    const std::optional<Refusal> refusal = refusalOf(request);
    if (!refusal) {
        submit(request);
    } else if (request.callback != nullptr) {
        request.callback({request.object, refusal->result, refusal->reason});
    }
}

void post(RequestKind kind, TxConfigObject* object, TxCallback callback) {
    osMsg_Call<onRequest>(TASK_ID_IO_HI, Request{kind, object, callback});
}

void answerChange(TxConfigObject* object, TxCallback callback, bool done) {
    if (callback == nullptr) return;
    callback(
        {object, done ? TX_RESULT_CONFIGURED : TX_RESULT_NOT_CONFIGURED, TX_REASON_OTHER_OBJECT});
}

void onConfigure(TxConfigObject* object, TxCallback callback, TxKey key) {
    answerChange(object, callback, rf_ConfigureTxObject(object, key));
}

void onPowerRow(TxConfigObject* object, TxCallback callback, uint32_t row) {
    const bool valid = rf_IsTxObject(object);
    if (valid) object->key.powerRow = row;
    if (valid && object != rf_CurrentTxObject()) {
        object->changed = true;
    } else if (valid && rf_SetTxPowerRow(rf_TxPowerRowLimit(), object)) {
        rf_TxStrobePowerUpdate();
    }
    answerChange(object, callback, valid);
}

void holdForLock() { rf_TxHold(TX_HOLD_INHIBITED); }
void releaseForLock() { rf_TxRelease(TX_HOLD_INHIBITED); }

// The second half of a re-key: the transmitter is prepared with its new power.
void keyAgain(TxReason reason) {
    const bool wanted = self.rekeys && reason == TX_REASON_NONE && self.state == TX_PREPARED &&
                        self.last.kind == REQUEST_PREPARE;
    self.rekeys = false;
    if (wanted) submit({REQUEST_KEY, self.last.object, nullptr});
}

void onPreparedAgain(const TxCompletion& completion) {
    osMsg_Call<keyAgain>(TASK_ID_IO_HI, completion.reason);
}

void forgetPowerChange() {
    if (self.powerChange != nullptr) osTimer_Delete(&self.powerChange);
    self.powerChangeEnds = false;
}

void onPowerChangeOver() {
    if (self.powerChange == nullptr) return;  // ended while this was on its way
    osTimer_Delete(&self.powerChange);
    self.powerChangeEnds = true;
    if (self.state == TX_OFF) rf_EndPowerChange();
}

void postPowerChangeOver() { osMsg_Call<onPowerChangeOver>(TASK_ID_IO_HI); }

}  // namespace

void rf_RequestKey(TxConfigObject* object, TxCallback callback) {
    post(REQUEST_KEY, object, callback);
}
void rf_RequestPrepare(TxConfigObject* object, TxCallback callback) {
    post(REQUEST_PREPARE, object, callback);
}
void rf_RequestPrepareMode0(TxConfigObject* object, TxCallback callback) {
    post(REQUEST_PREPARE_MODE_0, object, callback);
}
void rf_RequestStop(TxConfigObject* object, TxCallback callback) {
    post(REQUEST_STOP, object, callback);
}

void rf_PostTxObjectConfigure(TxConfigObject* object, TxCallback callback, const TxKey& key) {
    osMsg_Call<onConfigure>(TASK_ID_IO_HI, object, callback, key);
}
void rf_PostTxObjectPowerRow(TxConfigObject* object, TxCallback callback, uint32_t row) {
    osMsg_Call<onPowerRow>(TASK_ID_IO_HI, object, callback, row);
}

uint32_t rf_TxKeyTime() { return self.keyed ? self.keyedAtMs : 0; }

uint8_t rf_ClaimTxInhibit(uint8_t* handle) {
    if (*handle != TX_INHIBIT_NONE) return *handle;
    const int slot = baseLib_SlotPoolAcquire(&self.inhibit);
    if (slot >= 0) *handle = static_cast<uint8_t>(slot);
    return *handle;
}

void rf_ReleaseTxInhibit(uint8_t* handle, bool hold) {
    if (*handle == TX_INHIBIT_NONE) return;
    if (hold) rf_TxHoldAfterLock();
    baseLib_SlotPoolRelease(&self.inhibit, *handle);
    *handle = TX_INHIBIT_NONE;
}

void rf_TxMachineInit() {
    rf_ForgetCurrentTxObject();
    const uint32_t clients =
        baseLib_SlotPoolInit(&self.inhibit, INHIBIT_CLIENTS, holdForLock, releaseForLock);
    if (clients != INHIBIT_CLIENTS) sysErr_Record(512, clients, INHIBIT_CLIENTS);
    self.ready = true;
    self.state = TX_OFF;
    self.busy = false;
    self.active = self.queued = self.last = {};
    if (rf_BoardHasDac()) {
        rf_SetLevelRaw(RF_LEVEL_DAC_B, 0);
        rf_SetLevelRaw(RF_LEVEL_DAC_A, 0);
    }
}

void rf_TxMachineStop() {
    baseLib_SlotPoolClose(&self.inhibit);
    self.ready = false;
}

void rf_OnTxKeyed() {
    if (!self.busy && self.state == TX_KEYED) return;  // nothing new
    self.keyedAtMs = static_cast<uint32_t>(osClock_Milliseconds());
    self.keyed = true;
    self.state = TX_KEYED;
    rfMon_StartTx();
    txSup_ScheduleTransmitCheck();
    if (!self.busy) return;
    if (self.active.kind == REQUEST_KEY) {
        finish(TX_RESULT_KEYED, TX_REASON_NONE);
    } else if (self.active.kind != REQUEST_PREPARE) {
        self.rekeys = false;
    }
}

void rf_OnTxPrepared() {
    rfMon_StartTx();
    const RequestKind kind = self.active.kind;
    self.state = kind == REQUEST_PREPARE_MODE_0 ? TX_PREPARED_MODE_0 : TX_PREPARED;
    if (!self.busy || !isStart(kind)) return;
    if (kind == REQUEST_KEY) {
        if (rf_ReadBasebandField(BB_TX_RELEASE) != 0) return;  // it goes on to full power
        rf_TxHold(TX_HOLD_PREPARED);  // nobody expects a carrier when the inhibit ends
        finish(TX_RESULT_PREPARED, TX_REASON_NOT_KEYED);
    } else {
        finish(TX_RESULT_PREPARED, TX_REASON_NONE);
    }
}

void rf_OnTxRefused() {
    rfMon_StartTx();
    self.state = TX_REFUSED;
    if (self.busy && isStart(self.active.kind)) finish(TX_RESULT_ENDED, TX_REASON_NONE);
}

void rf_OnTxOff() {
    self.state = TX_OFF;
    self.keyed = false;
    rf_EndPowerChange();
    if (self.busy && self.active.kind == REQUEST_STOP) finish(TX_RESULT_OFF, TX_REASON_NONE);
}

void rf_OnTxFoundOff() {
    const bool starting = self.busy && isStart(self.active.kind);
    rf_OnTxOff();
    if (starting) finish(TX_RESULT_ENDED, TX_REASON_NONE);
}

void rf_SetTxPowerRowTimed(uint32_t row, bool timed) {
    if (rf_SetTxPowerRow(row, rf_CurrentTxObject())) rf_TxStrobePowerUpdate();
    if (!timed) {
        forgetPowerChange();
        return;
    }
    if (self.powerChange == nullptr) {
        self.powerChange = osTimer_CreateFunction(postPowerChangeOver);
    }
    osTimer_Start(self.powerChange, POWER_CHANGE_MS);
    self.powerChangeEnds = false;
}

void rf_EndPowerChange() {
    if (self.powerChangeEnds) rf_SetTxPowerRowTimed(FULL_POWER_ROW, false);
}

void rf_RekeyForPowerChange() {
    if (self.last.kind != REQUEST_KEY || self.state != TX_KEYED) return;
    self.rekeys = true;
    submit({REQUEST_PREPARE, self.last.object, onPreparedAgain});
}
