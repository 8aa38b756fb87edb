#include "rf/receiver/rxSwitch.h"

#include <utility>

#include "platform/osMsg.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxTiming.h"
#include "rf/receiver/squelchResult.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txKeying.h"

namespace {

enum Target : uint8_t { TARGET_OFF, TARGET_NORMAL, TARGET_PRIORITY };
enum Wish : uint8_t { NORMAL_ON, NORMAL_OFF, PRIORITY_ON, PRIORITY_OFF };

constexpr RxCompletionResult OK = RX_RESULT_DONE;
constexpr RxCompletionResult IDLE = RX_RESULT_NOTHING_TO_DO;
constexpr RxCompletionResult HELD = RX_RESULT_HELD_BY_PRIORITY;
constexpr RxCompletionResult answers[][4] = {
    // normal on, off; priority on, off
    {OK, IDLE, OK, IDLE},  // off
    {OK, OK, OK, IDLE},    // on for the normal user
    {HELD, HELD, OK, OK},  // on for the priority user
};

struct User {
    bool on;
    RxProfile* profile;
};

struct Request {
    bool pending;  // its switching hasn't begun
    bool busy;     // nor ended
    Target target;
    RxProfile* profile;
    RxCallback callback;
};

constinit struct {
    User normal;
    User priority;
    Request active;
    Request queued;
    bool settling;  // the receiver has to be switched off before it is switched on
    RxCallback waiter;
    bool running;
    bool stopping;
} self{};

void tell(RxCallback callback, const RxCompletion& completion) {
    if (callback != nullptr) callback(completion);
}

void complete(RxCompletionKind kind) {
    const RxCallback callback = std::exchange(self.active.callback, nullptr);
    if (rx_IsProfile(self.active.profile)) tell(callback, {self.active.profile, kind, OK});
    self.active.busy = false;
}

// Gives the error code when the receiver isn't there.
int switchTo(Target target) {
    if (target == TARGET_OFF) return rx_SwitchOff() ? 0 : 440;
    const bool isNormal = target == TARGET_NORMAL;
    rx_ApplyProfile(isNormal ? self.normal.profile : self.priority.profile);
    if (rf_StartReceiver()) return 0;
    return isNormal ? 416 : 428;
}

void process() {
    if (!self.active.busy && self.queued.pending) {
        self.active = std::exchange(self.queued, {});
    }
    if (!self.active.pending) return;
    const int error = switchTo(self.active.target);
    if (error != 0 && !self.stopping) sysErr_Record(error);
    self.active.pending = false;
}

Target wantedTarget() {
    if (self.priority.on) return TARGET_PRIORITY;
    return self.normal.on ? TARGET_NORMAL : TARGET_OFF;
}

void submit(Wish wish, RxProfile* profile, RxCallback callback) {
    const Request& last = self.queued.busy ? self.queued : self.active;
    if (const RxCompletionResult refusal = answers[last.target][wish]; refusal != OK) {
        tell(callback, {profile, RX_REFUSED, refusal});
        return;
    }
    const Request request{true, true, wantedTarget(), profile, callback};
    if (self.active.busy) {
        const Request replaced = std::exchange(self.queued, request);
        if (replaced.busy) tell(replaced.callback, {replaced.profile, RX_REPLACED, HELD});
        return;
    }
    if (self.settling) {
        self.active = {.pending = true, .busy = true, .target = TARGET_OFF};
        self.queued = request;
    } else {
        self.active = request;
    }
    process();
}

bool isRejected(RxProfile* profile, RxCallback callback) {
    if (rx_IsProfile(profile)) return false;
    tell(callback, {profile, RX_REJECTED, RX_RESULT_INVALID_PROFILE});
    return true;
}

void onRxOn(RxProfile* profile, RxCallback callback) {
    rxTiming_Mark(RX_MILESTONE_ON);
    if (isRejected(profile, callback)) return;
    if (profile->params.frequency == 0) {
        tell(callback, {profile, RX_REJECTED, RX_RESULT_NO_FREQUENCY});
        return;
    }
    self.normal = {true, profile};
    submit(NORMAL_ON, profile, callback);
}

void onRxOff(RxProfile* profile, RxCallback callback) {
    if (isRejected(profile, callback)) return;
    self.normal = {false, profile};
    submit(NORMAL_OFF, profile, callback);
}

void onPriorityRxOn(RxProfile* profile, RxCallback callback) {
    rxTiming_Mark(RX_MILESTONE_ON);
    if (isRejected(profile, callback)) return;
    self.priority = {true, profile};
    submit(PRIORITY_ON, profile, callback);
}

void onPriorityRxOff(RxProfile* profile, RxCallback callback) {
    if (isRejected(profile, callback)) return;
    self.priority = {false, profile};
    submit(PRIORITY_OFF, profile, callback);
}

void onWaitRxOn(RxCallback callback) {
    if (self.waiter != nullptr) {
        sysErr_Record(1508);
    } else if (rx_IsSequencerOn()) {
        tell(callback, {nullptr, RX_IS_ON, OK});
    } else {
        self.waiter = callback;
    }
}

}  // namespace

void rx_RequestRxOn(RxProfile* profile, RxCallback callback) {
    osMsg_Call<onRxOn>(TASK_ID_IO_HI, profile, callback);
}
void rx_RequestRxOff(RxProfile* profile, RxCallback callback) {
    osMsg_Call<onRxOff>(TASK_ID_IO_HI, profile, callback);
}
void rx_RequestPriorityRxOn(RxProfile* profile, RxCallback callback) {
    osMsg_Call<onPriorityRxOn>(TASK_ID_IO_HI, profile, callback);
}
void rx_RequestPriorityRxOff(RxProfile* profile, RxCallback callback) {
    osMsg_Call<onPriorityRxOff>(TASK_ID_IO_HI, profile, callback);
}
void rx_WaitRxOn(RxCallback callback) { osMsg_Call<onWaitRxOn>(TASK_ID_IO_HI, callback); }

bool rx_SwitchOff() {
    const bool runs = rf_ReadBasebandField(BB_RX_RUN) != 0;
    if (!rf_StopReceiver()) return false;
    if (!runs && rx_IsSequencerOff()) osMsg_Call<rx_OnSequencerOff>(TASK_ID_IO_HI);
    return true;
}

bool rx_IsSequencerOn() { return rf_ReadBasebandField(BB_RX_STATE) == RF_STATE_ON; }
bool rx_IsSequencerOff() { return rf_ReadBasebandField(BB_RX_STATE) == RF_STATE_OFF; }

void rx_OnSequencerOn() {
    rfMon_StartRx();
    self.settling = false;
    complete(RX_IS_ON);
    tell(std::exchange(self.waiter, nullptr), {nullptr, RX_IS_ON, OK});
    process();
}

void rx_OnSequencerOff() {
    self.settling = false;
    complete(RX_IS_OFF);
    process();
}

void rx_OnSequencerSettling() { self.settling = true; }

void rf_StartLayer() {
    rf_BasebandPowerUp();
    rx_LoadDeviationSettings();
    rx_StartDrivers();
    rf_TxMachineInit();
}

void rf_StopLayer() {
    rf_TxMachineStop();
    rx_StopDrivers();
    rf_BasebandPowerDown();
}

void rx_StartDrivers() {
    rf_StartSquelchResult();
    rx_LoadBandLevels();
    rx_LoadNoiseSquelchTables();
    rx_LoadGainTables();
    self = {};
    rx_ForgetCurrentProfile();
    rf_WriteBasebandRegMasked(BB_RX_BIT_1, 0);
    rxTiming_ops.create();
    self.running = true;
}

void rx_StopDrivers() {
    self.stopping = std::exchange(self.running, false);
    rxTiming_ops.destroy();
}
