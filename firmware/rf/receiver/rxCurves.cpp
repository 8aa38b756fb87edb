#include "rf/receiver/rxCurves.h"

#include <algorithm>
#include <iterator>

#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/lerpTable.h"
#include "platform/sysErr.h"
#include "rf/receiver/rxProfile.h"
#include "rf/synth/bands.h"
#include "rf/synth/refClock.h"
#include "rf/synth/sequencer.h"
#include "rf/synth/synthesizer.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t POINTS = 5;
constexpr size_t VCO_POINTS = 8;

struct BandCurves {
    LerpRow tuning[POINTS];
    int32_t offsetHz[POINTS];
    LerpRowSigned offset[POINTS];
    uint16_t fullScaleA;
    uint16_t fullScaleB;
};

constinit struct {
    BandCurves bands[MOST_BANDS];
    uint16_t levelOffset;
    LerpRow vcoGain[VCO_POINTS];
} self{};

BandCurves& bandOf(uint32_t frequency) {
    const uint16_t band = rf_FindCalBandIndex(frequency);
    return self.bands[band < MOST_BANDS ? band : 0];
}

[[nodiscard]] bool load(uint16_t record) {
    BandCurves& band = self.bands[record];
    uint32_t hz[POINTS], tuning[POINTS];
    int16_t stored[POINTS]{};
    const bool read = paramDb_FillArray(receiverBand_tuningHz, record, hz) &&
                      paramDb_FillArray(receiverBand_frontEndTuning, record, tuning) &&
                      paramDb_FillArray(receiverBand_correctionHz, record, band.offsetHz) &&
                      paramDb_FillArray(receiverBand_rssiOffset, record, stored);
    int32_t offset[POINTS];
    std::copy(std::begin(stored), std::end(stored), offset);
    band.fullScaleA = static_cast<uint16_t>(paramDb_ReadField(receiverBand_fullScaleA, record));
    band.fullScaleB = static_cast<uint16_t>(paramDb_ReadField(receiverBand_pinAgcFactor, record));
    return read && baseLib_LerpTableInit(POINTS, hz, tuning, band.tuning) &&
           baseLib_LerpTableInitSigned(POINTS, band.offsetHz, offset, band.offset);
}

void takeDefaults() {
    constexpr uint32_t hz[] = {400'000'000, 417'500'000, 435'000'000, 452'500'000, 470'000'000};
    constexpr uint32_t tuning[] = {0, 63, 126, 189, 252};
    constexpr int32_t offset[] = {0, 10, 20, 30, 40};
    BandCurves& band = self.bands[0];
    std::copy(std::begin(hz), std::end(hz), band.offsetHz);
    band.fullScaleA = 1570;
    band.fullScaleB = 220;
    if (!baseLib_LerpTableInit(POINTS, hz, tuning, band.tuning) ||
        !baseLib_LerpTableInitSigned(POINTS, band.offsetHz, offset, band.offset)) {
        sysErr_FatalStop();
    }
}

void sendLevels(const BandCurves& band) {
    dsp_Cmd45(static_cast<uint16_t>(-self.levelOffset - band.fullScaleA),
              static_cast<uint16_t>(band.fullScaleB - band.fullScaleA - self.levelOffset));
}

}  // namespace

bool rf_RxBlockInit() {
    rf_LoadRxGainTables();
    return rf_RxSlotsInit() && rf_SeqWriteBankField(0, IMAGE_RX_LEVEL, 0) &&
           rf_SeqWriteBankField(0, IMAGE_RX_SWITCH_1, 0);
}

void rf_LoadRxGainTables() {
    const uint16_t count = std::min(paramDb_RecordCount(table_receiverBand), MOST_BANDS);
    bool loaded = count != 0;
    for (uint16_t band = 0; band < count && loaded; band++) loaded = load(band);
    if (!loaded) takeDefaults();
}

void rf_FillRxPart(RxProfile* profile) {
    const uint32_t frequency = profile->params.frequency;
    const BandCurves& band = bandOf(frequency);
    profile->level = static_cast<uint8_t>(
        std::min<uint32_t>(baseLib_LerpTableEval(frequency, POINTS, band.tuning), UINT8_MAX));
    profile->levelOffset = static_cast<int16_t>(
        baseLib_LerpTableEvalSigned(static_cast<int32_t>(frequency), POINTS, band.offset));
    rf_BuildRxSynthRecord(frequency, &profile->record);
}

void rf_BuildRxImage(RxProfile* profile) {
    rf_FillRxPart(profile);
    ParamImage* image = &profile->image;
    *image = {};
    rf_BuildSynthImage(profile->record, image);
    rf_ImageWriteField(image, IMAGE_RX_SWITCH_2, profile->params.onRaster);
    rf_ImageWriteField(image, IMAGE_RX_SWITCH_1, profile->params.switchOne);
    rf_ImageWriteField(image, IMAGE_RX_LEVEL, profile->level);
    uint32_t common;
    if (!rf_SeqReadBankField(0, IMAGE_RX_LEVEL, &common)) sysErr_FatalStop();
    rf_ImageWriteField(image, IMAGE_RX_COMMON, common);
    rf_ImageWriteField(image, IMAGE_STATE, IMAGE_IN_WORK);
    rf_ImageWriteField(image, IMAGE_KIND, IMAGE_RECEIVE);
}

bool rf_ApplyRxObject(RxProfile* profile) {
    const bool applied = rf_RxImageApply(profile->image);
    rf_SetRxLevelOffset(profile->params.frequency, static_cast<uint16_t>(profile->levelOffset));
    return applied;
}

void rf_SetRxV2(uint32_t frequency, uint16_t value) {
    BandCurves& band = bandOf(frequency);
    band.fullScaleB = value;
    sendLevels(band);
}

void rf_ClearRxV2() {
    for (BandCurves& band : self.bands) band.fullScaleB = 0;
    sendLevels(self.bands[0]);
}

void rf_SetRxLevelOffset(uint32_t frequency, uint16_t value) {
    self.levelOffset = value;
    sendLevels(bandOf(frequency));
}

uint16_t rf_GetRxLevelOffset() { return self.levelOffset; }

void rf_RebuildRxCurveB() {
    constexpr int32_t flat[POINTS]{};
    for (BandCurves& band : self.bands) {
        if (!baseLib_LerpTableInitSigned(POINTS, band.offsetHz, flat, band.offset)) {
            sysErr_FatalStop();
        }
    }
    self.levelOffset = 0;
    sendLevels(self.bands[0]);
}

bool rf_SetRxLevelByte(RxProfile* profile, uint8_t level) {
    return rf_RxImageWriteLive(&profile->image, IMAGE_RX_LEVEL, level);
}
bool rf_SetRxSwitchOne(RxProfile* profile, bool on) {
    return rf_RxImageWriteLive(&profile->image, IMAGE_RX_SWITCH_1, on);
}
bool rf_SetRxSwitchTwo(RxProfile* profile, bool on) {
    return rf_RxImageWriteLive(&profile->image, IMAGE_RX_SWITCH_2, on);
}
void rf_SetRxSwitchThree(RxProfile* profile, bool on) {
    rf_ImageWriteField(&profile->image, IMAGE_RX_SWITCH_3, on);
}

int32_t rf_RxFrequencyCorrection(const RxProfile& profile) {
    // Twice the sum of 500 readings of the DSP when the carrier is right: its second oscillator
    // can't be set more exactly.
    const int32_t exact = rf_SegmentIfCode(0) != IF_21_4_MHZ ? 96'955 : 98'375;
    const int32_t factor = rf_ReferenceKind() == REFERENCE_BY_SYNTHESIZER ? 34'062 : 0;
    return (profile.record.highSide ? exact : -exact) -
           (rf_SynthScaledRatio(factor, false, profile.record) >> 8);
}

void rf_SetVcoGainTable(const uint32_t (&frequencies)[8], const uint16_t (&gains)[8]) {
    uint32_t values[VCO_POINTS];
    std::copy(std::begin(gains), std::end(gains), values);
    LerpRow rows[VCO_POINTS];
    if (baseLib_LerpTableInit(VCO_POINTS, frequencies, values, rows)) {
        std::copy(std::begin(rows), std::end(rows), self.vcoGain);
    }
}

uint16_t rf_VcoGain(uint32_t frequency) {
    return static_cast<uint16_t>(baseLib_LerpTableEval(frequency, VCO_POINTS, self.vcoGain));
}

void rf_GetVcoGains(uint16_t (&gains)[8]) {
    for (size_t i = 0; i < VCO_POINTS; i++) gains[i] = static_cast<uint16_t>(self.vcoGain[i].y);
}
