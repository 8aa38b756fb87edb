#include "rf/receiver/rxProfile.h"

#include <iterator>

#include "hal/dsp/dspCommands.h"
#include "platform/osMsg.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t PROFILES = 10;
constexpr uint32_t DSP_FILTERS = 9;
constexpr uint16_t FILTERED_DEVIATION = 10'085;  // of the DSP's filters but the first

enum Bandwidth : uint32_t { NARROW, MIDDLE, WIDE, SPLIT_BAND_MIDDLE, BANDWIDTHS };
constexpr uint16_t dspModes[] = {1, 2, 4, 3};
static_assert(std::size(dspModes) == BANDWIDTHS);

constinit struct {
    RxProfile pool[PROFILES];
    RxProfile* current;
    uint32_t frequency;
    Bandwidth bandwidth;
    uint32_t filter;
    uint16_t rxDeviation[BANDWIDTHS];
    uint16_t txDeviation[BANDWIDTHS];
} self{};

Bandwidth bandwidthOf(uint32_t channelType, uint32_t frequency) {
    switch (channelType) {
        case 1: {
            uint32_t band = rf_BoardBand();
            if (band == BOARD_BAND_N) band = rf_BandOfFrequency(frequency);
            return band == SPLIT_BAND ? SPLIT_BAND_MIDDLE : MIDDLE;
        }
        case 2:
            return WIDE;
    }
    return NARROW;
}

void sendBandwidth() {
    if (self.filter >= DSP_FILTERS) return;
    dsp_Cmd127(dspModes[self.bandwidth], static_cast<uint16_t>(self.filter));
    dsp_Cmd8(self.filter != 0 ? FILTERED_DEVIATION : self.rxDeviation[self.bandwidth]);
}

void onUpdate(RxProfile* profile, RxCallback callback, RxProfileParams params) {
    const bool done = rx_SetProfileParams(profile, params);
    if (callback == nullptr) return;
    callback({profile, RX_UPDATED, done ? RX_RESULT_DONE : RX_RESULT_INVALID_PROFILE});
}

// Has the hardware take over what was written into the bank in use.
bool strobe(bool written) {
    rf_WriteBasebandRegMasked(BB_RX_UPDATE, 1);
    return written;
}

bool setFlag(bool RxProfileParams::*flag, bool (*write)(RxProfile* profile, bool on), bool on) {
    if (self.current == nullptr) return false;
    self.current->params.*flag = on;
    return strobe(write(self.current, on));
}

}  // namespace

RxProfile* rx_AllocProfile(const RxProfileParams& params) {
    for (RxProfile& profile : self.pool) {
        if (rx_IsProfile(&profile)) continue;
        profile.tag = RX_PROFILE_TAG;
        profile.changed = true;
        profile.params = params;
        return &profile;
    }
    return nullptr;
}

void rx_ReleaseProfile(RxProfile* profile) {
    if (rx_IsProfile(profile)) profile->tag = 0;
}

bool rx_IsProfile(const RxProfile* profile) {
    return profile != nullptr && profile->tag == RX_PROFILE_TAG;
}

void rx_UpdateProfile(RxProfile* profile, RxCallback callback, const RxProfileParams& params) {
    osMsg_Call<onUpdate>(TASK_ID_IO_HI, profile, callback, params);
}

bool rx_SetProfileParams(RxProfile* profile, const RxProfileParams& params) {
    if (!rx_IsProfile(profile)) return false;
    profile->params = params;
    rf_BuildRxImage(profile);
    profile->changed = true;
    return true;
}

void rx_ApplyProfile(RxProfile* profile) {
    if (!rx_IsProfile(profile) || (profile == self.current && !profile->changed)) return;
    if (!rf_ApplyRxObject(profile)) return;  // the RF section is off: it counts as not applied
    const RxProfileParams& params = profile->params;
    self.frequency = params.frequency;
    if (params.filter < DSP_FILTERS) self.filter = params.filter;
    rx_SelectBandwidthKeepFilter(params.channelType, params.frequency);
    profile->changed = false;
    self.current = profile;
}

void rx_ForgetCurrentProfile() { self.current = nullptr; }
RxProfile* rx_CurrentProfile() { return self.current; }

uint32_t rx_GetProfileFrequency(const RxProfile* profile) {
    if (rx_IsProfile(profile)) return profile->params.frequency;
    return self.current != nullptr ? self.current->params.frequency : 0;
}

int32_t rx_RefOffset(const RxProfile* profile) {
    return rx_IsProfile(profile) ? profile->record.reference.offset : 0;
}

uint32_t rx_CurrentFrequency() { return self.frequency; }

void rx_SetCurrentProfileType(uint32_t channelType, uint32_t frequency) {
    if (self.current == nullptr) return;
    self.current->params.channelType = channelType;
    rx_SelectBandwidthKeepFilter(channelType, frequency);
}

bool rx_SetCurrentFlagA() { return setFlag(&RxProfileParams::onRaster, rf_SetRxSwitchTwo, true); }
bool rx_ClearCurrentFlagA() {
    return setFlag(&RxProfileParams::onRaster, rf_SetRxSwitchTwo, false);
}
bool rx_SetCurrentFlagB() { return setFlag(&RxProfileParams::switchOne, rf_SetRxSwitchOne, true); }
bool rx_ClearCurrentFlagB() {
    return setFlag(&RxProfileParams::switchOne, rf_SetRxSwitchOne, false);
}

bool rx_SetCurrentLevelByte(uint8_t level) {
    if (self.current == nullptr) return false;
    self.current->level = level;
    return strobe(rf_SetRxLevelByte(self.current, level));
}

uint8_t rx_GetCurrentLevelByte() { return self.current != nullptr ? self.current->level : 0; }

void rx_SetProfileSwitchAndRetune(RxProfile* profile, bool on) {
    if (!rx_IsProfile(profile)) return;
    rf_SetRxSwitchThree(profile, on);
    profile->changed = true;
    rx_RequestRxOn(profile, nullptr);
}

void rx_SelectBandwidth(uint32_t channelType, uint32_t filter, uint32_t frequency) {
    self.filter = filter;
    rx_SelectBandwidthKeepFilter(channelType, frequency);
}

void rx_SelectBandwidthKeepFilter(uint32_t channelType, uint32_t frequency) {
    self.bandwidth = bandwidthOf(channelType, frequency);
    sendBandwidth();
}

void rx_SetFilter(uint32_t filter) {
    self.filter = filter;
    sendBandwidth();
}

void rx_SendTxDeviation(uint32_t bandwidthClass) {
    dsp_Cmd9(self.txDeviation[bandwidthClass < BANDWIDTHS ? bandwidthClass : NARROW]);
}

void rx_LoadDeviationSettings() {
    struct {
        uint32_t txHz;
        uint32_t rxHz;
    } settings[BANDWIDTHS] = {{2500, 2500}, {4000, 4000}, {5000, 5000}, {4000, 4000}};
    if (paramDb_IsLoaded(0)) {
        for (uint16_t i = NARROW; i <= WIDE; i++) {
            settings[i] = {paramDb_ReadField(deviation_transmitHz, i),
                           paramDb_ReadField(deviation_receiveHz, i)};
        }
    }
    for (size_t i = 0; i < BANDWIDTHS; i++) {
        const uint32_t rxHz = settings[i].rxHz;
        self.txDeviation[i] = static_cast<uint16_t>(settings[i].txHz * 42'000 / 10'000);
        self.rxDeviation[i] = static_cast<uint16_t>(rxHz != 0 ? 32'575'000 / rxHz : 0);
    }
}
