// Selective calls: sequences of tones, each a digit. What a channel needs for them, and their life
// on it. In the CP task.
#pragma once
#include <cstdint>

struct SelcallChannelParams {
    uint16_t tonePlan;  // record of table tonePlan
    uint16_t toneMs;
    uint16_t gapMs;
    uint16_t leadMs;
    uint16_t tailMs;
    uint16_t firstToneFactor;
    uint8_t groupCode;
    uint8_t repeatCode;
    bool plainGroupTone;
    bool hasGroupTone;
    uint8_t groupTone;
    uint8_t singleTone;  // 22: none
    uint16_t singleToneMs;
    uint8_t innerGaps;  // the longest run of gaps inside a received call

    bool moreVariants;
    bool partialMatch;
    bool needsMark;
    bool otherResult;
    bool preambleOptional;

    bool externalAudio;
    bool countTones;
    uint8_t holdTones;
    uint16_t busyTime;
};
void selcall_LoadChannelParams(uint16_t channel, uint16_t profile, SelcallChannelParams* params);
void selcall_Configure(const SelcallChannelParams& params);

// From the first channel with selective calls to the last one in a row: the gate tells whether the
// channel's sub-audible signal is there, the hook, whether tones are being heard.
void selcall_Reset(bool (*gate)(), void (*signal)(bool on), bool (*isBusy)());
void selcall_Start(uint16_t channel, uint16_t profile);  // again on each channel
void selcall_Stop();

void selcall_MarkDecoderFeature();
void selcall_MarkEncoderFeature();
void selcall_RequestDecodeRoute();
void selcall_ReleaseDecodeRoute();

uint16_t selcall_DigitTime();  // ms
void selcall_SetTimes(uint16_t toneMs, uint16_t gapMs);
uint16_t selcall_BusyValue();  // for how long a busy channel keeps its audio back; ms
