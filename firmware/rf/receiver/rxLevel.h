// RSSI: the received level, and up to five detectors for it, which the DSP compares with thresholds
// that depend on the band. Listeners are called in IO_HI.
#pragma once
#include <cstdint>

enum RxDetector : uint32_t {
    RX_DETECTOR_INDEXED,  // one of four levels
    RX_DETECTOR_CHANNEL,  // the squelch of many channels
    RX_DETECTOR_THRESHOLD,
    RX_DETECTOR_STRONG = 4,
    RX_DETECTOR_NONE = 5,
    RX_DETECTOR_CHANNEL_TOO = 6,  // another name of the channel's, for listeners
};
enum RxDetectorState : uint32_t { RX_DETECTOR_ABSENT, RX_DETECTOR_CLOSED, RX_DETECTOR_OPEN };

struct LevelDetectorConfig {
    bool channelDetector;
    uint32_t channelKind;  // 0 to 2
    bool indexedDetector;
    bool thresholdDetector;
    bool useBandLevels;
    int16_t level;  // dBm, when not those of the band
};
void rx_ApplyDetectorConfig(const LevelDetectorConfig& config, uint32_t frequency);
void rx_SelectThresholdIndex(uint32_t index, uint32_t frequency);  // 0 to 3; the lowest level stays
void rx_ResetThresholdIndex(uint32_t frequency);
void rx_SetChannelLevelOverride(int16_t level, uint16_t hysteresis, uint32_t frequency);  // once
int16_t rx_GetChannelOpenLevel(uint32_t frequency);                                       // 0.1 dBm
bool rx_IsAtOpenLevel(uint32_t frequency);  // somebody transmits there, whatever it is

void rx_RestartLevelMonitor();
void rx_StopLevelMonitor();
void rx_PostClearLevelOutput();

constexpr int16_t RX_NO_LEVEL = -1300;
int16_t rx_ReadDspLevel();  // 0.1 dBm; waits for the DSP
int16_t rx_GetLastLevel();  // RX_NO_LEVEL: no report yet

// Called with each report; only for a frequency, or for all with 0. Always: also while the monitor
// is stopped.
using RxLevelListener = void (*)(int16_t level, uint32_t frequency, RxDetector detector,
                                 RxDetectorState state);
void rx_AddLevelListener(RxLevelListener listener, uint32_t frequency, RxDetector detector,
                         bool always);
void rx_RemoveLevelListener(RxLevelListener listener);

// Called when a detector opens or closes.
using RxDetectorListener = void (*)(int16_t level, uint32_t frequency, bool open);
void rf_AddKeyedPair(RxDetector detector, RxDetectorListener listener);
void rf_RemoveKeyedPair(RxDetector detector, RxDetectorListener listener);

// False: the frequency has no band.
[[nodiscard]] bool rx_SetGainTable(const uint16_t (&millivolts)[5], const uint16_t (&gains)[5],
                                   uint32_t frequency);

// While it answers true, the last level stays as it is.
void rx_SetHoldQuery(bool (*isHeld)());

void rx_LoadBandLevels();
void rx_LoadGainTables();
