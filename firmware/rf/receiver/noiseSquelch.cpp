#include "rf/receiver/noiseSquelch.h"

#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/lerpTable.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/kernel.h"
#include "rf/receiver/squelchResult.h"
#include "rf/synth/bands.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t CHANNEL_KINDS = 3;
constexpr size_t PRESETS = 3;
constexpr size_t LISTENERS = 4;
constexpr uint32_t LOWEST_SETTING = 8, HIGHEST_SETTING = 20;
constexpr uint8_t LOWEST_PRESET = 4, HIGHEST_PRESET = 24;
constexpr uint16_t NO_UPPER_THRESHOLD = 32'767;

// Between its two calibrated points the split band follows a parabola.
struct Parabola {
    int32_t square;
    int32_t linear;
};
constexpr Parabola splitBand[CHANNEL_KINDS] = {{343, 19'500}, {958, 43'670}, {1568, 60'610}};

struct CalibratedPoints {  // for each kind of channel the first and the last one
    uint16_t settings[2 * CHANNEL_KINDS];
    uint16_t thresholds[2 * CHANNEL_KINDS];
};
constexpr CalibratedPoints defaultPoints = {{8, 20, 8, 20, 8, 20},
                                            {2583, 555, 3713, 1536, 5801, 2400}};
constexpr uint8_t defaultPresets[PRESETS] = {8, 12, 20};

struct Pair {
    uint16_t upper;
    uint16_t lower;
};

struct Band {
    uint8_t setting;  // the one evaluated last
    uint8_t presets[PRESETS];
    CalibratedPoints points;
    LerpRow thresholds[CHANNEL_KINDS][2];
    LerpRow hysteresis[CHANNEL_KINDS][3];
    Pair presetPairs[PRESETS][CHANNEL_KINDS];
    uint16_t fixed[CHANNEL_KINDS];
};

constinit struct {
    Band bands[MOST_BANDS];
    uint16_t fixedCount;  // 0: only the default ones of the first band
    bool usesDefaults;
    NoiseSquelchConfig config;
    Pair test;  // for the next loading only
    bool hasTest;
    ListenerList<LISTENERS, bool> listeners;
} self{};

Band& bandOf(uint32_t frequency) {
    const uint16_t band = rf_FindCalBandIndex(frequency);
    return self.bands[band < MOST_BANDS ? band : 0];
}

// --- From a setting to thresholds

uint16_t thresholdAt(const Band& band, uint32_t setting, uint32_t kind) {
    if (rf_SegmentBand(static_cast<uint16_t>(&band - self.bands)) != SPLIT_BAND) {
        return static_cast<uint16_t>(baseLib_LerpTableEval(setting, 2, band.thresholds[kind]));
    }
    const auto s = static_cast<int32_t>(setting);
    const int32_t first = band.points.settings[2 * kind];
    const int32_t threshold = band.points.thresholds[2 * kind];
    if (s == first) return band.points.thresholds[2 * kind];
    if (s == band.points.settings[2 * kind + 1]) return band.points.thresholds[2 * kind + 1];
    const Parabola& curve = splitBand[kind];
    return static_cast<uint16_t>(
        (100 * threshold + curve.square * (s * s - first * first) - curve.linear * (s - first)) /
        100);
}

Pair pairAt(const Band& band, uint32_t setting, uint32_t kind) {
    const uint16_t lower = thresholdAt(band, setting, kind);
    const uint32_t above = baseLib_LerpTableEval(setting, 3, band.hysteresis[kind]);
    return {static_cast<uint16_t>(lower + above), lower};
}

void computePresets(Band& band) {
    for (size_t preset = 0; preset < PRESETS; preset++) {
        for (uint32_t kind = 0; kind < CHANNEL_KINDS; kind++) {
            band.presetPairs[preset][kind] = pairAt(band, band.presets[preset], kind);
        }
    }
    band.setting = 0;
}

Pair select(Band& band, uint32_t setting, uint32_t kind) {
    if (setting < LOWEST_SETTING || setting > HIGHEST_SETTING) sysErr_FatalStop(setting, kind);
    if (self.hasTest) return self.test;
    band.setting = static_cast<uint8_t>(setting);
    return pairAt(band, setting, kind);
}

Pair selectPreset(Band& band, uint32_t preset, uint32_t kind) {
    if (preset >= PRESETS) sysErr_FatalStop(preset, PRESETS);
    if (self.hasTest) return self.test;
    band.setting = band.presets[preset];
    return band.presetPairs[preset][kind];
}

// --- The personality's points

bool buildThresholds(Band& band) {
    for (size_t kind = 0; kind < CHANNEL_KINDS; kind++) {
        const uint32_t x[] = {band.points.settings[2 * kind], band.points.settings[2 * kind + 1]};
        const uint32_t y[] = {band.points.thresholds[2 * kind],
                              band.points.thresholds[2 * kind + 1]};
        const bool isGood = x[0] < x[1] && y[0] > y[1] && y[1] >= 1;
        if (!isGood || !baseLib_LerpTableInit(2, x, y, band.thresholds[kind])) return false;
    }
    return true;
}

bool loadHysteresis(uint16_t record, Band& band) {
    constexpr ParamField fields[] = {receiverBand_narrowHysteresis, receiverBand_middleHysteresis,
                                     receiverBand_wideHysteresis};
    constexpr uint32_t settings[] = {8, 12, 20};
    for (size_t kind = 0; kind < CHANNEL_KINDS; kind++) {
        uint32_t values[3];
        if (!paramDb_FillArray(fields[kind], record, values) ||
            !baseLib_LerpTableInit(3, settings, values, band.hysteresis[kind])) {
            return false;
        }
    }
    return true;
}

bool loadPresets(uint16_t record, Band& band) {
    return paramDb_FillArray(receiverBand_squelchPreset, record, band.presets) &&
           std::all_of(std::begin(band.presets), std::end(band.presets), [](uint8_t preset) {
               return preset >= LOWEST_PRESET && preset <= HIGHEST_PRESET;
           });
}

bool readPoints(ParamField field, uint16_t record, uint16_t (&points)[2 * CHANNEL_KINDS],
                int error) {
    if (paramDb_FillArray(field, record, points)) return true;
    sysErr_Record(error, record);
    return false;
}

bool loadBand(uint16_t record) {
    Band band{};
    if (!readPoints(receiverBand_squelchSetting, record, band.points.settings, 889) ||
        !readPoints(receiverBand_squelchPoint, record, band.points.thresholds, 901) ||
        !buildThresholds(band) || !loadHysteresis(record, band) || !loadPresets(record, band)) {
        return false;
    }
    self.bands[record] = band;
    computePresets(self.bands[record]);
    return true;
}

void takeDefaults() {
    Band& band = self.bands[0];
    band.points = defaultPoints;
    std::copy(std::begin(defaultPresets), std::end(defaultPresets), band.presets);
    if (!buildThresholds(band)) sysErr_FatalStop();
    computePresets(band);
    self.usesDefaults = true;
}

void loadFixedThresholds() {
    constexpr uint16_t defaults[CHANNEL_KINDS] = {2750, 4750, 7000};
    self.fixedCount = std::min(paramDb_RecordCount(table_band), MOST_BANDS);
    std::copy(std::begin(defaults), std::end(defaults), self.bands[0].fixed);
    for (uint16_t i = 0; i < self.fixedCount; i++) {
        if (!paramDb_FillArray(receiverBand_fixedThreshold, i, self.bands[i].fixed)) {
            sysErr_FatalStop(i, CHANNEL_KINDS);
        }
    }
}

// --- To the DSP

void sendCalibrated(uint32_t kind, Pair pair) {
    self.hasTest = false;
    rf_RestartSquelch({static_cast<uint16_t>(kind), pair.lower, pair.upper, 30'867, 38});
}

void sendFixed(uint32_t kind, uint16_t threshold) {
    rf_RestartSquelch({static_cast<uint16_t>(kind), threshold, NO_UPPER_THRESHOLD, 26'029, 10});
}

uint16_t withOffset(uint16_t threshold, uint32_t setting) {
    if (setting > HIGHEST_SETTING) sysErr_FatalStop(setting, HIGHEST_SETTING);
    const int32_t moved = threshold - (500 * static_cast<int32_t>(setting) - 5000);
    return static_cast<uint16_t>(std::max(moved, 0));
}

Band& configuredBand(uint32_t frequency) {
    if (self.fixedCount == 0) return self.bands[0];
    const uint16_t band = rf_FindCalBandIndex(frequency);
    if (band >= self.fixedCount) sysErr_FatalStop(frequency, self.fixedCount);
    return self.bands[band];
}

}  // namespace

void rx_ApplyNoiseSquelch(const NoiseSquelchConfig& config) {
    Band& band = configuredBand(config.frequency);
    const uint32_t kind = config.channelKind;
    if (kind >= CHANNEL_KINDS) sysErr_FatalStop(kind, CHANNEL_KINDS);
    self.config = config;
    switch (config.mode) {
        case NOISE_SQUELCH_PRESET:
            sendCalibrated(kind, selectPreset(band, config.setting, kind));
            return;
        case NOISE_SQUELCH_EXPLICIT:
            sendCalibrated(kind, select(band, config.setting, kind));
            return;
        case NOISE_SQUELCH_FIXED:
            sendFixed(kind, band.fixed[kind]);
            return;
        case NOISE_SQUELCH_FIXED_OFFSET:
            sendFixed(kind, withOffset(band.fixed[kind], config.setting));
            return;
    }
    sysErr_FatalStop(config.mode);
}

NoiseSquelchConfig rx_GetNoiseSquelchConfig() { return self.config; }

void rx_RestartNoiseSquelch() {
    rf_RestartSquelch();
    rf_ClearSquelchAndRoute();
}
void rx_StopNoiseSquelch() { rf_ClearSquelchAndUnroute(); }

void rx_AddSquelchListener(SquelchListener listener) {
    const SchedulerLock lock;
    listenerList_Add(self.listeners, listener);
}

void rx_RemoveSquelchListener(SquelchListener listener) {
    const SchedulerLock lock;
    listenerList_Remove(self.listeners, listener);
}

void rx_NotifySquelchListeners(bool open) {
    const auto listeners = [] {
        const SchedulerLock lock;
        return self.listeners;
    }();
    listenerList_Call(listeners, open);
}

uint8_t rx_GetNoiseSetting(uint32_t frequency) { return bandOf(frequency).setting; }

void rx_SetNoiseSettingOnce(uint32_t setting, uint32_t channelKind, uint32_t frequency) {
    if (channelKind >= CHANNEL_KINDS) sysErr_FatalStop(channelKind, CHANNEL_KINDS);
    self.hasTest = false;
    self.test = select(bandOf(frequency), setting, channelKind);
    self.hasTest = true;
}

bool rx_NoiseSquelchUsesDefaults() { return self.usesDefaults; }

void rx_LoadNoiseSquelchTables() {
    self.usesDefaults = false;
    const uint16_t count = std::min(paramDb_RecordCount(table_receiverBand), MOST_BANDS);
    bool loaded = count != 0;
    for (uint16_t band = 0; band < count && loaded; band++) loaded = loadBand(band);
    if (!loaded) takeDefaults();
    rf_ClearSquelchResult();
    loadFixedThresholds();
    self.hasTest = false;
    self.config = {};
}
