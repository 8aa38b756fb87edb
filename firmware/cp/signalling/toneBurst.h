// A tone burst that opens the receivers of a channel (SIBT); its sender is sibt_transmitUser. In
// the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

struct SibtConfig {
    bool required;    // the channel's receivers wait for the burst
    uint16_t sendHz;  // all 0.1 Hz
    uint16_t lowestHz;
    uint16_t highestHz;
    uint16_t mixingHz;
    uint16_t wide;  // 0 or 1
    uint16_t toneConfidenceMs = 30;
    uint16_t gapConfidenceMs = 80;
    uint16_t sendMs;
    uint16_t holdMs;  // for so long it must be heard
    uint16_t leadMs;
    uint16_t secondMs;
    bool opensAtOnce;  // a scanner has heard it already
};
void sibt_LoadChannelConfig(RadioChannel channel, uint16_t profile, SibtConfig* config);
void sibt_ApplyConfig(const SibtConfig& config);
void sibt_StageConfig(const SibtConfig& config);  // the DSP hears of it when it is next set up
const SibtConfig& sibt_Config();
void sibt_SetDecoderTag(RadioChannel channel, bool required);

enum SibtEncoderMode : uint32_t {  // which burst; all others are the channel's own
    SIBT_BEFORE_SPEECH = 1,        // the channel's own, and the carrier stays a while
    SIBT_END_OF_OVER,
    SIBT_EMERGENCY_CYCLE_BEGINS,
    SIBT_EMERGENCY_CYCLE_ENDS,
};
// The same among the options of a SignallingItem.
constexpr uint16_t sibt_OptionOf(SibtEncoderMode mode) { return mode * 0x0200; }
constexpr uint32_t sibt_ModeOf(uint16_t options) {
    return (options & SIGNALLING_TONE_BURST) / 0x0200;
}
void sibt_SetEncoderMode(uint32_t mode);

void sibt_MarkDecoderFeature();
void sibt_StartDecoder();
void sibt_StopDecoder();
void sibt_ResetDecoder();
bool sibt_IsDecodeRequired();
bool sibt_IsDecodeOpen();  // the burst has been heard

uint16_t sibt_LeadMs();  // from the carrier to the burst
void sibt_OnToneDetected();
void sibt_OnToneLost();
bool toneBurst_HandleMessage(const TaskMessageBody& body);
