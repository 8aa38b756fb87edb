// Hands the transmitter to the DSP and back, and sets receiver and transmitter up together. From
// any task; it happens in IO_HI, where the callbacks run too.
#pragma once
#include "rf/receiver/rxProfile.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txKeying.h"

enum RfPathResult : uint32_t {
    RF_PATH_DONE,
    RF_PATH_UNKNOWN_MODE,
    RF_PATH_LEAVE_REFUSED,  // with both a flag and a profile
    RF_PATH_FAILED,
};
using RfPathCallback = void (*)(RfPathResult result);

struct RfPathRequest {
    TxPathMode mode;
    TxConfigObject* object;  // for the DSP; may be null, as may the profile
    bool leaveFlag;          // back to normal
    RxProfile* profile;
    RfPathCallback done;
};
void rf_PostPathRequest(const RfPathRequest& request);

struct RfPathConfig {
    RxProfile* profile;
    RxProfileParams params;
    TxConfigObject* object;
    TxKey key;
    TxPathMode mode;
    RfPathCallback done;
};
void rf_PostPathConfig(const RfPathConfig& config);

// Runs the callback in IO_HI after all that has been asked before. One at a time: a second one
// replaces the first.
void rf_SyncWithIoHi(void (*callback)());

void rf_PostSelectAllSegments();  // from then on frequencies are found to be in range

// On the profile that is in use, if any.
void rx_SetCurrentFilter(uint32_t filter);
[[nodiscard]] bool rx_SetCurrentFlagAFromRaster();
[[nodiscard]] bool rx_SetCurrentSynthSetting(SynthSetting setting, uint32_t value);
