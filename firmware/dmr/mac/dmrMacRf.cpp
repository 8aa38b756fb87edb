#include "dmr/mac/dmrMacRf.h"

#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrMacTest.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "platform/osMsg.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/transmitter/txKeying.h"

namespace {

constexpr uint32_t FILTER_ANALOG = 0, FILTER_DMR = 5;
constexpr uint32_t AUDIO_PATH_ANALOG = 0, AUDIO_PATH_DMR = 1;

constinit struct {
    uint16_t channelWord;
    RxProfileParams rx;
    bool staysTuned;
    RxProfile* profile;  // both are kept from the first set-up on
    TxConfigObject* object;
} self{};

void recordFailure(int code, uint32_t kind, uint32_t status) {
    sysErr_Record(code, self.channelWord);
    sysErr_Record(code + 1, kind, status);
}

// --- The set-up's steps, from the last to the first

void onReceiverOn(RxCompletionKind kind, RxCompletionResult result) {
    const bool on = (kind == RX_IS_OFF || kind == RX_IS_ON) && result == RX_RESULT_DONE;
    if (!on && result != RX_RESULT_NO_FREQUENCY) recordFailure(293, kind, result);
    if (on && self.staysTuned)
        rx_RestartLevelMonitor();  // only a receiver that starts tells its level unasked
    dmrTrace_Text(on ? "Rx" : "Fail");
    dmrMacCh_OnAcquisition(!on);
}

// A transmitter that isn't off in time leaves the receiver with the DSP.
void onPathNormal(RfPathResult result) {
    if (result != RF_PATH_DONE) return dmrMacCh_OnAcquisition(true);
    dsp_Cmd4();
    dsp_Cmd6();
    dsp_Cmd5();
    dsp_Cmd7();
    dsp_Cmd35Value0();
    rx_SetCurrentFilter(FILTER_ANALOG);
    audioRoute_SetPathMode(AUDIO_PATH_DMR);
    audioRoute_SelectReceive();
    dsp_Cmd98(1, 0);
    rx_RequestRxOn(self.profile, [](const RxCompletion& done) {
        osMsg_Call<onReceiverOn>(TASK_ID_CP, done.kind, done.result);
    });
}

void onReceiverTuned(RxCompletionKind kind, RxCompletionResult result) {
    if (kind != RX_UPDATED || result != RX_RESULT_DONE) {
        recordFailure(175, kind, result);
        return dmrMacCh_OnAcquisition(true);
    }
    dmrMacRf_ReleaseRequest([](RfPathResult path) { osMsg_Call<onPathNormal>(TASK_ID_CP, path); });
}

void onTransmitterTuned(TxResult result, TxReason reason) {
    if (result != TX_RESULT_CONFIGURED) {
        recordFailure(153, reason, result);
        return dmrMacCh_OnAcquisition(true);
    }
    const RxCallback tuned = [](const RxCompletion& done) {
        osMsg_Call<onReceiverTuned>(TASK_ID_CP, done.kind, done.result);
    };
    rx_UpdateProfile(self.profile, tuned, self.rx);
}

}  // namespace

void dmrMacRf_SetUp(const DmrChannelParams& params) {
    self.channelWord = params.channelWord;
    self.staysTuned = rx_IsSequencerOn() && rx_CurrentFrequency() == params.rxFrequency;
    dsp_Cmd35Value0();
    dsp_Cmd98(0, 0);
    self.rx = {.frequency = params.rxFrequency,
               .channelType = params.bandwidth,
               .filter = RX_FILTER_KEEP,
               .onRaster = params.onRaster,
               .switchOne = params.rasterOverride};
    const TxKey tx{.frequency = params.txFrequency,
                   .bandwidthClass = params.bandwidth,
                   .powerRow = params.powerRow};
    if (!self.profile) self.profile = rx_AllocProfile(self.rx);
    if (!self.object) self.object = rf_AllocTxObject(tx);
    const TxCallback tuned = [](const TxCompletion& done) {
        osMsg_Call<onTransmitterTuned>(TASK_ID_CP, done.result, done.reason);
    };
    rf_PostTxObjectConfigure(self.object, tuned, tx);
}

void dmrMacRf_SetPowerRow(uint32_t row) { rf_PostTxObjectPowerRow(self.object, nullptr, row); }

void dmrMacRf_Prepare() {
    dsp_Cmd35Value0();
    rx_SetCurrentFilter(FILTER_DMR);
    audioRoute_SetPathMode(AUDIO_PATH_DMR);
    audioRoute_SelectReceive();
    dsp_Cmd98(1, 1);
}

void dmrMacRf_OpenRequest(RfPathCallback done) {
    rf_PostPathRequest(
        {.mode = TX_PATH_DSP, .object = self.object, .profile = self.profile, .done = done});
}
void dmrMacRf_ReleaseRequest(RfPathCallback done) {
    rf_PostPathRequest({.mode = TX_PATH_NORMAL, .done = done});
}

void dmrMacRf_Release() {
    dsp_Cmd98(0, 0);
    rx_SetCurrentFilter(FILTER_ANALOG);
    audioRoute_SetPathMode(AUDIO_PATH_ANALOG);
    dsp_Cmd35Value0();
    audioRoute_SelectReceive();
}
