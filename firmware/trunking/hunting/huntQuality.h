// How good the current channel is (hunt_): its mean level (RSSI) in 0.1 dBm, and the share of its
// frames that arrive, in 0.01 %. The protocols feed both, from their own tasks.
#pragma once
#include <cstdint>
#include <span>

constexpr int16_t HUNT_NO_SIGNAL = -1400;
constexpr uint16_t HUNT_NO_FIGURE = 0xF0FF;
constexpr uint16_t HUNT_NO_SAMPLES = 0xB0FF;  // of hunt_AverageA

// --- The level

void hunt_ResetSignalAverage();
void hunt_AddSignalSamples(std::span<const int16_t> samples);  // of one frame; 0: not measured
void hunt_AddSignalSample(int16_t level);
void hunt_AddFrameLevel(int16_t level, uint32_t frameType);  // if that type of frame tells it
int16_t hunt_GetSignalLevel();                               // without samples the raw one
int16_t hunt_GetRawLevel();
// The last level on a traffic channel; gives its age in seconds, 65535 without one.
uint16_t hunt_GetTrafficSnapshot(int16_t* level, uint16_t* key);

enum HuntThreshold : uint32_t { HUNT_THRESHOLD_L0 = 1, HUNT_THRESHOLD_L2 = 2 };
bool hunt_IsAboveThreshold(int16_t level, HuntThreshold which);

// --- The last 32 frames of the control channel. One that stays away counts as bad.

void hunt_StartErrorRate();
void hunt_StopErrorRate();
void hunt_RecordFrame(bool ok);
void hunt_RestartFrameTimer();  // none is expected for now
void hunt_StartFrameTimer();
bool hunt_HasJustFaded();      // the last three frames or more are lost
uint16_t hunt_GetErrorRate();  // 10000: none was bad

// --- The last 32 of two figures of DMR, each up to 10000

void hunt_AddSampleA(uint16_t sample);
uint16_t hunt_AverageA();
void hunt_AddSampleB(uint16_t sample);  // of a payload channel; a pause of a second begins anew
uint16_t hunt_AverageB();
uint16_t hunt_GetRecentB();
uint16_t hunt_GetAverageB(uint32_t oldestSeconds);  // 0: of any age

// True when the figure has fallen below its limit, and when it is back.
bool hunt_WatchControlQuality(uint16_t figure);
bool hunt_WatchPayloadQuality(uint16_t figure);

// --- For the protocols

void hunt_ResetPersistProtocol();  // the radio is registered nowhere

enum HuntSpeakerMode : uint32_t {
    HUNT_SPEAKER_MUTED_IN_CALL,
    HUNT_SPEAKER_IDLE,  // muted too
    HUNT_SPEAKER_FREE,
};
void hunt_PostServiceIndication(HuntSpeakerMode mode);
