#include "rf/synth/rfPath.h"

#include "platform/osMsg.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "rf/transmitter/txHardware.h"

namespace {

constinit struct { void (*synchronised)(); } self{};

bool isSpecial(TxPathMode mode) { return mode == TX_PATH_DSP || mode == TX_PATH_DSP_2; }

RfPathResult enter(TxPathMode mode, TxConfigObject* object, RxProfile* profile) {
    const uint32_t state = rf_TxHardwareState();
    if (state == 0 || state == RF_STATE_ON) return RF_PATH_FAILED;
    if (object != nullptr && !rf_ApplyTxObject(object)) return RF_PATH_FAILED;
    rx_ApplyProfile(profile);
    const bool set = rf_SetTxPathMode(mode);
    rx_PostClearLevelOutput();
    return set ? RF_PATH_DONE : RF_PATH_FAILED;
}

RfPathResult leave(bool flag, const RxProfile* profile) {
    if (flag && profile != nullptr) return RF_PATH_LEAVE_REFUSED;
    if (rf_GetTxPathMode() == TX_PATH_NORMAL) return RF_PATH_DONE;
    if (!rf_SetTxPathMode(TX_PATH_NORMAL) || !rx_SwitchOff()) return RF_PATH_FAILED;
    if (!rf_TxStop()) return RF_PATH_FAILED;
    rx_PostClearLevelOutput();
    return RF_PATH_DONE;
}

void answer(RfPathCallback done, RfPathResult result) {
    if (done != nullptr) done(result);
}

void onPathRequest(RfPathRequest request) {
    RfPathResult result = RF_PATH_UNKNOWN_MODE;
    if (isSpecial(request.mode)) {
        result = enter(request.mode, request.object, request.profile);
    } else if (request.mode == TX_PATH_NORMAL) {
        result = leave(request.leaveFlag, request.profile);
    }
    answer(request.done, result);
}

void onPathConfig(RfPathConfig config) {
    RfPathResult result = RF_PATH_FAILED;
    const bool configured = rx_SetProfileParams(config.profile, config.params) &&
                            rf_ConfigureTxObject(config.object, config.key);
    if (configured && isSpecial(config.mode)) {
        result = enter(config.mode, config.object, config.profile);
    } else if (configured && config.mode == TX_PATH_NORMAL) {
        result = leave(false, nullptr);
    }
    answer(config.done, result);
}

void onSynchronised() {
    void (*const callback)() = self.synchronised;
    self.synchronised = nullptr;
    if (callback != nullptr) callback();
}

void selectAllSegments() {
    for (uint16_t i = 0; i < rf_SegmentCount(); i++) rf_SetSegmentSelection(i, 1);
}

}  // namespace

void rf_PostPathRequest(const RfPathRequest& request) {
    osMsg_Call<onPathRequest>(TASK_ID_IO_HI, request);
}

void rf_PostPathConfig(const RfPathConfig& config) {
    osMsg_Call<onPathConfig>(TASK_ID_IO_HI, config);
}

void rf_SyncWithIoHi(void (*callback)()) {
    self.synchronised = callback;
    osMsg_Call<onSynchronised>(TASK_ID_IO_HI);
}

void rf_PostSelectAllSegments() { osMsg_Call<selectAllSegments>(TASK_ID_IO_HI); }

void rx_SetCurrentFilter(uint32_t filter) {
    if (RxProfile* profile = rx_CurrentProfile()) profile->params.filter = filter;
    rx_SetFilter(filter);
}

bool rx_SetCurrentFlagAFromRaster() {
    const RxProfile* profile = rx_CurrentProfile();
    if (profile == nullptr) return false;
    return rf_IsFrequencyOnRaster(profile->params.frequency) ? rx_SetCurrentFlagA()
                                                             : rx_ClearCurrentFlagA();
}

bool rx_SetCurrentSynthSetting(SynthSetting setting, uint32_t value) {
    RxProfile* profile = rx_CurrentProfile();
    return profile != nullptr && rf_SetSynthSetting(setting, false, value) &&
           rx_SetProfileParams(profile, profile->params);
}
