#include "pers/talk/transmitting.h"

#include <utility>

#include "pers/calls/requestTx.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/lowPower.h"
#include "pers/channel/scanControl.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/talkKeys.h"
#include "platform/osTimer.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t HOLD_MS = 50;
constexpr uint32_t LOCK_SETTLES_MS = 50;

constinit struct {
    bool transmits;
    bool pending;  // it is about to
    uint8_t value;
    SoftTimer* hold;

    bool locked = true;
    SoftTimer* lockReport;
} self{};

void tellTransmit(TransmitState state, uint8_t profile) {
    pers_PostRequest1c72(REQUESTER_UI,
                         TransmitNotice{.profile = profile, .on = state, .value = self.value});
}

// --- The end of a transmission, which many wait for

void persAct_OnActivityEnded() {
    self.value = 0;
    chanLevel_Resume();
    reqTx_OnOffAir();
    emergencyChannel_OnHostReady();
    emergency_OnNoTransmitter();
    persRxOverride_Resend();
    pers_RunPendingRelease();
    pers_RetryAbortedActivity();
    persScan_OnTransmitterFree();
    pers_RaiseIndication(INDICATION_TX_OFF);
    svc_OnTransmitterFree();
    tellTransmit(TRANSMIT_OFF, limitMode_IsOn());
}

// --- About to transmit

void persAct_OnHoldTimer() {
    if (!std::exchange(self.pending, false)) return;
    osTimer_Delete(&self.hold);
    if (!self.transmits) persAct_OnActivityEnded();
}
void postHoldTimer() { osMsg_Call<persAct_OnHoldTimer>(TASK_ID_PERS); }

void persAct_OnRequestPending(uint8_t profile) {
    if (self.transmits) return;
    if (!self.hold) self.hold = osTimer_CreateFunction(postHoldTimer);
    osTimer_Start(self.hold, HOLD_MS);
    self.value = 0;
    self.pending = true;
    tellTransmit(TRANSMIT_ON, profile);
}

// --- The synthesizer's lock

void diag_ReportCondition() {
    if (!self.lockReport) return;
    osTimer_Delete(&self.lockReport);
    diag_Report(self.locked);
}
void diag_PostConditionReport() { osMsg_Call<diag_ReportCondition>(TASK_ID_PERS); }

}  // namespace

void persAct_Reset() {
    self.transmits = self.pending = false;
    self.value = 0;
}
bool pers_IsChannelActivityOn() { return self.transmits || self.pending; }
void persAct_PostRequestPending(uint8_t profile) {
    osMsg_Call<persAct_OnRequestPending>(TASK_ID_PERS, profile);
}

void persAct_OnEvent0c00() {
    if (linkSlot_AnyBusy()) tellTransmit(TRANSMIT_TIME_NEARLY_OVER, 0);
}
void persAct_OnEvent0c02() { linkSlot_CutOff(); }
void persAct_OnEvent0c03(const TxLockout& event) {
    switch (event.phase) {
        case TX_LOCKOUT_BEGINS:
            return linkSlot_BlockClasses(KEY_CLASS_LOCKOUT);
        case TX_LOCKOUT_ENDS:
            return linkSlot_UnblockClasses(KEY_CLASS_LOCKOUT);
    }
    sysErr_FatalStop(event.phase);
}

void persAct_OnActivityStarted(const TxOn& event) {
    const uint8_t profile = limitMode_IsOn() ? 1 : event.atConfiguredPower;
    self.transmits = true;
    self.value = event.value;
    persAct_OnHoldTimer();
    chanLevel_Suspend();
    emergRepeat_Pause();
    tellTransmit(TRANSMIT_ON, profile);
}
void persAct_OnActivityStopped() {
    self.transmits = false;
    if (!self.pending) persAct_OnActivityEnded();
}

void diag_Report(bool locked) {
    pers_PostRequest1c86(
        NetworkState{.state = locked ? NETWORK_SYNTH_LOCKED : NETWORK_SYNTH_OUT_OF_LOCK});
    smlog_WriteDiagnostics(locked ? DIAGNOSTICS_LOCKED : DIAGNOSTICS_OUT_OF_LOCK);
}

void diag_OnConditionEvent(bool locked) {
    if (std::exchange(self.locked, locked) == locked) return;
    if (self.lockReport) return osTimer_Delete(&self.lockReport);  // it didn't last
    self.lockReport = osTimer_CreateFunction(diag_PostConditionReport);
    osTimer_Start(self.lockReport, LOCK_SETTLES_MS);
}
