#include "rf/receiver/rxLevel.h"

#include <algorithm>
#include <iterator>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspCommands.h"
#include "platform/kernel.h"
#include "rf/receiver/rxProfile.h"
#include "rf/receiver/rxTiming.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t DETECTORS = 5;
constexpr size_t LEVEL_LISTENERS = 5;
constexpr size_t DETECTOR_LISTENERS = 8;
constexpr size_t CHANNEL_KINDS = 3;
constexpr size_t INDEXED_LEVELS = 4;
constexpr size_t GAIN_POINTS = 5;
constexpr uint32_t NO_INDEX = 5;

struct Threshold {  // dBm and dB
    int16_t open;
    uint16_t hysteresis;
};

struct BandLevels {
    Threshold channel[CHANNEL_KINDS];
    Threshold indexed[INDEXED_LEVELS];
    Threshold threshold;
    Threshold strong;
    bool strongDetectorOn;
    uint32_t index;
    bool isOverridden;
    Threshold override;  // for the channel's detector, once
    uint16_t gainMillivolts[GAIN_POINTS];
    uint16_t gains[GAIN_POINTS];  // dB
};

struct DetectorSet {
    struct Pair {  // 0.1 dBm
        Be16 close;
        Be16 open;
    };
    size_t count;
    RxDetector kinds[DETECTORS];
    Pair pairs[DETECTORS];
};

struct LevelListener {
    RxLevelListener function;  // null: free
    uint32_t frequency;
    RxDetector detector;
    bool always;
};
struct DetectorListener {
    RxDetectorListener function;
    RxDetector detector;
};

constinit struct {
    BandLevels bands[MOST_BANDS];
    DetectorSet set;
    uint16_t reported;  // a bit for each detector, from the first report after arming on
    uint16_t lastBits;
    bool armed;
    RxDetectorState states[RX_DETECTOR_NONE + 1];  // by kind
    uint32_t channelKind;
    int16_t lastLevel = RX_NO_LEVEL;
    uint32_t frequency;  // of the last report
    LevelListener levelListeners[LEVEL_LISTENERS];
    DetectorListener detectorListeners[DETECTOR_LISTENERS];
    bool (*isHeld)();
} self{};

BandLevels& bandOf(uint32_t frequency) {
    const uint16_t band = rf_FindCalBandIndex(frequency);
    return self.bands[band < MOST_BANDS ? band : 0];
}

// --- The personality's levels

Threshold thresholdOf(uint32_t level, uint32_t hysteresis) {  // the level is stored without sign
    return {static_cast<int16_t>(-static_cast<int32_t>(level)), static_cast<uint16_t>(hysteresis)};
}
Threshold readThreshold(ParamField level, ParamField hysteresis, uint16_t record) {
    return thresholdOf(paramDb_ReadField(level, record), paramDb_ReadField(hysteresis, record));
}

bool loadLevels(uint16_t record) {
    uint16_t levels[CHANNEL_KINDS], hysteresis[CHANNEL_KINDS];
    if (!paramDb_FillArray(receiverBand_channelOpenLevel, record, levels) ||
        !paramDb_FillArray(receiverBand_channelHysteresis, record, hysteresis)) {
        return false;
    }
    BandLevels& band = self.bands[record];
    for (size_t i = 0; i < CHANNEL_KINDS; i++) {
        band.channel[i] = thresholdOf(levels[i], hysteresis[i]);
    }
    constexpr struct {
        ParamField level;
        ParamField hysteresis;
    } indexed[] = {
        {receiverBand_indexedLevel0, receiverBand_indexedHysteresis0},
        {receiverBand_indexedLevel1, receiverBand_indexedHysteresis1},
        {receiverBand_indexedLevel2, receiverBand_indexedHysteresis2},
        {receiverBand_indexedLevel3, receiverBand_indexedHysteresis3},
    };
    static_assert(std::size(indexed) == INDEXED_LEVELS);
    for (size_t i = 0; i < INDEXED_LEVELS; i++) {
        band.indexed[i] = readThreshold(indexed[i].level, indexed[i].hysteresis, record);
    }
    band.threshold =
        readThreshold(receiverBand_thresholdLevel, receiverBand_thresholdHysteresis, record);
    band.strong = readThreshold(receiverBand_strongLevel, receiverBand_strongHysteresis, record);
    band.strongDetectorOn = rf_ReadBandField(band_strongDetectorOn, record, 0) != 0;
    band.isOverridden = false;
    return true;
}

void takeDefaultLevels() {
    BandLevels& band = self.bands[0];
    std::fill(std::begin(band.channel), std::end(band.channel), Threshold{-110, 4});
    std::fill(std::begin(band.indexed), std::end(band.indexed), Threshold{-115, 4});
    band.threshold = {-120, 4};
    band.strong = {-30, 20};
    band.strongDetectorOn = false;
    band.index = NO_INDEX;
    band.isOverridden = false;
}

// Gives the error code.
int loadGains(uint16_t record) {
    BandLevels& band = self.bands[record];
    if (!paramDb_FillArray(receiverBand_gainMillivolt, record, band.gainMillivolts)) return 170;
    return paramDb_FillArray(receiverBand_gainDb, record, band.gains) ? 0 : 181;
}

void takeDefaultGains() {
    constexpr uint16_t millivolts[] = {1000, 1400, 1495, 1565, 1812};
    constexpr uint16_t gains[] = {43, 12, 6, 3, 0};
    std::copy(std::begin(millivolts), std::end(millivolts), self.bands[0].gainMillivolts);
    std::copy(std::begin(gains), std::end(gains), self.bands[0].gains);
}

uint16_t bandCount() { return std::min(paramDb_RecordCount(table_receiverBand), MOST_BANDS); }

// --- The DSP's detectors

void sendGains(const BandLevels& band) {
    Be16 gains[GAIN_POINTS], levels[GAIN_POINTS];
    for (size_t i = 0; i < GAIN_POINTS; i++) {
        gains[i] = static_cast<uint16_t>(-band.gains[i]);
        levels[i] =
            static_cast<uint16_t>(rf_LevelMillivoltsToRaw(RF_LEVEL_GAIN, band.gainMillivolts[i]));
    }
    dsp_Cmd44(gains, levels);
}

void add(DetectorSet& set, RxDetector kind, Threshold threshold) {
    set.kinds[set.count] = kind;
    set.pairs[set.count++] = {
        static_cast<uint16_t>(10 * (threshold.open - threshold.hysteresis)),
        static_cast<uint16_t>(10 * threshold.open),
    };
}

Threshold takeChannelThreshold(BandLevels& band, const LevelDetectorConfig& config) {
    if (band.isOverridden) {
        band.isOverridden = false;
        return band.override;
    }
    const Threshold& own = band.channel[config.channelKind];
    return config.useBandLevels ? own : Threshold{config.level, own.hysteresis};
}

DetectorSet choose(BandLevels& band, const LevelDetectorConfig& config) {
    constexpr Threshold WITHOUT_INDEX{-115, 4};
    DetectorSet set{};
    if (config.indexedDetector) {
        add(set, RX_DETECTOR_INDEXED,
            band.index < INDEXED_LEVELS ? band.indexed[band.index] : WITHOUT_INDEX);
    }
    if (config.channelDetector) {
        add(set, RX_DETECTOR_CHANNEL, takeChannelThreshold(band, config));
    }
    if (config.thresholdDetector) {
        const int16_t level = config.useBandLevels ? band.threshold.open : config.level;
        add(set, RX_DETECTOR_THRESHOLD, {level, band.threshold.hysteresis});
    }
    if (band.strongDetectorOn) add(set, RX_DETECTOR_STRONG, band.strong);
    return set;
}

void load(BandLevels& band, const LevelDetectorConfig& config) {
    if (config.channelKind >= CHANNEL_KINDS) sysErr_FatalStop(config.channelKind, CHANNEL_KINDS);
    const DetectorSet set = choose(band, config);
    sendGains(band);
    dsp_Cmd42();
    {
        const SchedulerLock lock;  // IO_HI may be at work on a report
        self.channelKind = config.channelKind;
        self.set = set;
        self.reported = self.lastBits = 0;
    }
    constexpr Be16 times[5]{};
    dsp_Cmd46(1, set.pairs, times, static_cast<uint16_t>(set.count));
    self.lastLevel = RX_NO_LEVEL;
}

// --- Its reports, in IO_HI

struct LevelReport {
    Be16 bits;
    Be16 level;
};

void storeLevel(int16_t level, bool alsoWithDsp) {
    if (self.isHeld != nullptr && self.isHeld()) return;
    self.lastLevel = level;
    if (!alsoWithDsp && rf_GetTxPathMode() == TX_PATH_DSP) return;
    rf_SetLevelRaw(RF_LEVEL_SIGNAL,
                   static_cast<uint32_t>(std::clamp((850 * level + 1'225'000) / 1000, 0, 1023)));
}

uint16_t allDetectors() { return static_cast<uint16_t>((1u << self.set.count) - 1); }

bool isOpen(uint16_t bits, size_t detector) { return bits >> detector & 1; }

void updateStates(uint16_t bits, uint16_t which) {
    for (size_t i = 0; i < self.set.count; i++) {
        if (which >> i & 1) {
            self.states[self.set.kinds[i]] =
                isOpen(bits, i) ? RX_DETECTOR_OPEN : RX_DETECTOR_CLOSED;
        }
    }
}

void tellLevel(int16_t level) {
    for (const LevelListener& listener : self.levelListeners) {
        const bool wanted = listener.frequency == 0 || listener.frequency == self.frequency;
        if (listener.function == nullptr || !wanted || !(self.armed || listener.always)) continue;
        listener.function(level, self.frequency, listener.detector, self.states[listener.detector]);
    }
}

void tellChanges(int16_t level, uint16_t changed, uint16_t bits) {
    updateStates(bits, changed);
    for (size_t i = 0; i < self.set.count; i++) {
        const RxDetector kind = self.set.kinds[i];
        const bool alsoWithDsp = kind != RX_DETECTOR_INDEXED && kind != RX_DETECTOR_STRONG;
        if (!(changed >> i & 1) || !(alsoWithDsp || rf_GetTxPathMode() != TX_PATH_DSP)) continue;
        for (const DetectorListener& listener : self.detectorListeners) {
            if (listener.function != nullptr && listener.detector == kind) {
                listener.function(level, self.frequency, isOpen(bits, i));
            }
        }
    }
}

void onFirstReport(const LevelReport& report) {
    const auto level = static_cast<int16_t>(uint16_t{report.level});
    self.frequency = rx_CurrentFrequency();
    rxTiming_Mark(RX_MILESTONE_RSSI);
    std::fill(std::begin(self.states), std::end(self.states), RX_DETECTOR_ABSENT);
    updateStates(report.bits, allDetectors());
    tellLevel(level);
    if (self.armed && (self.reported & allDetectors()) == 0 && self.set.count != 0) {
        self.reported = allDetectors();
        self.lastBits = report.bits & self.reported;
        tellChanges(level, self.reported, self.lastBits);
    }
    storeLevel(level, false);
}

void takeChanges(const LevelReport& report) {
    if (!self.armed) return;
    const uint16_t bits = report.bits & self.reported;
    const uint16_t changed = bits ^ self.lastBits;
    self.lastBits = bits;
    if (changed != 0) {
        tellChanges(static_cast<int16_t>(uint16_t{report.level}), changed, bits);
    }
}

void onChange(const LevelReport& report) {
    takeChanges(report);
    storeLevel(static_cast<int16_t>(uint16_t{report.level}), false);
}

void onPeriodicReport(const LevelReport& report) {
    takeChanges(report);
    storeLevel(static_cast<int16_t>(uint16_t{report.level}), true);
}

constexpr DspEventRow dspEvents[] = {
    dsp_EventFor<1, TASK_ID_IO_HI, onFirstReport>,
    dsp_EventFor<2, TASK_ID_IO_HI, onChange>,
    dsp_EventFor<3, TASK_ID_IO_HI, onChange>,
    dsp_EventFor<4, TASK_ID_IO_HI, onPeriodicReport>,
};

void clearLevelOutput() { rf_SetLevelRaw(RF_LEVEL_SIGNAL, 0); }

void arm(bool on) {
    self.armed = on;
    if (on) {
        audioRoute_Row50On();
    } else {
        audioRoute_Row50Off();
    }
    audioRoute_RefreshReceive();
}

// The entry that holds the function, or a free one.
template <class Listener, size_t Count, class IsSame>
Listener& placeFor(Listener (&table)[Count], IsSame isSame) {
    Listener* place = nullptr;
    for (Listener& entry : table) {
        if (entry.function != nullptr && isSame(entry)) return entry;
        if (entry.function == nullptr && place == nullptr) place = &entry;
    }
    if (place == nullptr) sysErr_FatalStop(Count, Count);
    return *place;
}

}  // namespace

void rx_ApplyDetectorConfig(const LevelDetectorConfig& config, uint32_t frequency) {
    load(bandOf(frequency), config);
}

void rx_SelectThresholdIndex(uint32_t index, uint32_t frequency) {
    if (index >= INDEXED_LEVELS) {
        sysErr_Record(945, index, INDEXED_LEVELS);
        sysErr_FatalStop(index, INDEXED_LEVELS);
    }
    BandLevels& band = bandOf(frequency);
    if (band.index >= INDEXED_LEVELS || band.indexed[index].open < band.indexed[band.index].open) {
        band.index = index;
    }
}

void rx_ResetThresholdIndex(uint32_t frequency) { bandOf(frequency).index = NO_INDEX; }

void rx_SetChannelLevelOverride(int16_t level, uint16_t hysteresis, uint32_t frequency) {
    BandLevels& band = bandOf(frequency);
    band.override = {level, hysteresis};
    band.isOverridden = true;
}

int16_t rx_GetChannelOpenLevel(uint32_t frequency) {
    return static_cast<int16_t>(10 * bandOf(frequency).channel[self.channelKind].open);
}
bool rx_IsAtOpenLevel(uint32_t frequency) {
    return rx_GetLastLevel() >= rx_GetChannelOpenLevel(frequency);
}

void rx_RestartLevelMonitor() {
    dsp_Cmd42();
    self.lastLevel = RX_NO_LEVEL;
    self.reported = self.lastBits = 0;
    clearLevelOutput();
    arm(true);
}

void rx_StopLevelMonitor() {
    clearLevelOutput();
    arm(false);
}

void rx_PostClearLevelOutput() { osMsg_Call<clearLevelOutput>(TASK_ID_IO_HI); }

int16_t rx_ReadDspLevel() {
    uint16_t level = 0;
    dsp_Cmd40Read(&level);
    return static_cast<int16_t>(level);
}

int16_t rx_GetLastLevel() { return self.lastLevel; }

void rx_AddLevelListener(RxLevelListener listener, uint32_t frequency, RxDetector detector,
                         bool always) {
    if (detector == RX_DETECTOR_CHANNEL_TOO) detector = RX_DETECTOR_CHANNEL;
    if (detector > RX_DETECTOR_NONE) sysErr_FatalStop(detector, RX_DETECTOR_NONE);
    const SchedulerLock lock;
    placeFor(self.levelListeners, [listener](const LevelListener& entry) {
        return entry.function == listener;
    }) = {listener, frequency, detector, always};
}

void rx_RemoveLevelListener(RxLevelListener listener) {
    const SchedulerLock lock;
    for (LevelListener& entry : self.levelListeners) {
        if (entry.function == listener) entry = {};
    }
}

void rf_AddKeyedPair(RxDetector detector, RxDetectorListener listener) {
    const SchedulerLock lock;
    placeFor(self.detectorListeners, [detector, listener](const DetectorListener& entry) {
        return entry.function == listener && entry.detector == detector;
    }) = {listener, detector};
}

void rf_RemoveKeyedPair(RxDetector detector, RxDetectorListener listener) {
    const SchedulerLock lock;
    for (DetectorListener& entry : self.detectorListeners) {
        if (entry.function == listener && entry.detector == detector) entry = {};
    }
}

bool rx_SetGainTable(const uint16_t (&millivolts)[5], const uint16_t (&gains)[5],
                     uint32_t frequency) {
    const uint16_t index = rf_FindCalBandIndex(frequency);
    if (index >= MOST_BANDS) return false;
    BandLevels& band = self.bands[index];
    std::copy(std::begin(millivolts), std::end(millivolts), band.gainMillivolts);
    std::copy(std::begin(gains), std::end(gains), band.gains);
    const bool wasArmed = self.armed;
    if (wasArmed) arm(false);
    sendGains(band);
    if (wasArmed) arm(true);
    return true;
}

void rx_SetHoldQuery(bool (*isHeld)()) { self.isHeld = isHeld; }

void rx_LoadBandLevels() {
    dsp_AddEvents(dspEvents);
    self.armed = false;
    {
        const SchedulerLock lock;
        std::fill(std::begin(self.levelListeners), std::end(self.levelListeners), LevelListener{});
        std::fill(std::begin(self.detectorListeners), std::end(self.detectorListeners),
                  DetectorListener{});
    }
    const uint16_t count = bandCount();
    bool loaded = count != 0;
    for (uint16_t band = 0; band < count && loaded; band++) loaded = loadLevels(band);
    if (!loaded) takeDefaultLevels();
    load(self.bands[0], {.useBandLevels = true});
}

void rx_LoadGainTables() {
    const uint16_t count = bandCount();
    int error = count == 0 ? 170 : 0;
    for (uint16_t band = 0; band < count && error == 0; band++) error = loadGains(band);
    if (error != 0) {
        sysErr_Record(error);
        takeDefaultGains();
    }
    sendGains(self.bands[0]);
}
