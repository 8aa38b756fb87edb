// A way of receiving: frequency, bandwidth, filter. Each user of the receiver has one of ten
// profiles, changes it when he needs to and asks rxSwitch to receive with it. In IO_HI.
#pragma once
#include <cstdint>

#include "rf/synth/sequencer.h"

struct RxProfileParams {
    uint32_t frequency;    // 0: can't be received with
    uint32_t channelType;  // 1: 20 kHz, 2: 25 kHz, others: 12.5 kHz
    uint32_t filter;       // of the DSP; from 9 on: the one before stays
    bool onRaster;         // the frequency lies on the synthesizer's; sets receiver switch two
    bool switchOne;        // of the receiver
};
constexpr uint32_t RX_FILTER_KEEP = 10;

constexpr uint32_t RX_PROFILE_TAG = 0x13578642;  // of a profile or transmit object in use

struct RxProfile {
    uint32_t tag;
    bool changed;
    RxProfileParams params;
    uint8_t level;
    int16_t levelOffset;
    SynthRecord record;
    ParamImage image;
};
RxProfile* rx_AllocProfile(const RxProfileParams& params);  // null: all are in use
void rx_ReleaseProfile(RxProfile* profile);
bool rx_IsProfile(const RxProfile* profile);  // in use

// What became of a request.
enum RxCompletionKind : uint32_t {
    RX_IS_OFF = 0,
    RX_IS_ON = 3,
    RX_REFUSED = 6,
    RX_REPLACED = 7,
    RX_UPDATED = 8,
    RX_REJECTED = 9,
};
enum RxCompletionResult : uint32_t {
    RX_RESULT_DONE = 0,
    RX_RESULT_INVALID_PROFILE = 1,
    RX_RESULT_NOTHING_TO_DO = 4,
    RX_RESULT_HELD_BY_PRIORITY = 5,
    RX_RESULT_NO_FREQUENCY = 7,
};
struct RxCompletion {
    RxProfile* profile;
    RxCompletionKind kind;
    RxCompletionResult result;
};
using RxCallback = void (*)(const RxCompletion& completion);  // in IO_HI

// From any task; counts from the next switching on.
void rx_UpdateProfile(RxProfile* profile, RxCallback callback, const RxProfileParams& params);

[[nodiscard]] bool rx_SetProfileParams(RxProfile* profile, const RxProfileParams& params);
void rx_ApplyProfile(RxProfile* profile);
void rx_ForgetCurrentProfile();                             // the next one counts as new
RxProfile* rx_CurrentProfile();                             // null: none has been used yet
uint32_t rx_GetProfileFrequency(const RxProfile* profile);  // null: of the one in use
int32_t rx_RefOffset(const RxProfile* profile);             // in use; 0: no such profile
uint32_t rx_CurrentFrequency();                             // for reports of the level

// On the profile in use, at once. False: there is none, or no bank.
void rx_SetCurrentProfileType(uint32_t channelType, uint32_t frequency);
[[nodiscard]] bool rx_SetCurrentFlagA();
[[nodiscard]] bool rx_ClearCurrentFlagA();
[[nodiscard]] bool rx_SetCurrentFlagB();
[[nodiscard]] bool rx_ClearCurrentFlagB();
[[nodiscard]] bool rx_SetCurrentLevelByte(uint8_t level);
uint8_t rx_GetCurrentLevelByte();
void rx_SetProfileSwitchAndRetune(RxProfile* profile, bool on);

// Bandwidth and filter in the DSP.
void rx_SelectBandwidth(uint32_t channelType, uint32_t filter, uint32_t frequency);
void rx_SelectBandwidthKeepFilter(uint32_t channelType, uint32_t frequency);
void rx_SetFilter(uint32_t filter);
void rx_SendTxDeviation(uint32_t bandwidthClass);  // 0 to 3
void rx_LoadDeviationSettings();
