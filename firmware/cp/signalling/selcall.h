// Selective calls (five-tone selcall): sequences of tones, each a digit. What a channel needs for
// them, and their life on it. In the CP task.
#pragma once
#include <cstdint>
#include <optional>

#include "storage/config/channelNumbers.h"

enum SelcallCode : uint8_t {  // 0 to 15 are tones, written 0 to 9 and A to F
    SELCALL_GAP = 16,         // -
    SELCALL_GROUP,            // G: stands for the channel's group code
    SELCALL_NUMBER,           // V: a digit of the status; in an own address any digit
    SELCALL_ANY,              // Q and X: where a dialled text is free, and where it counts
    SELCALL_FROM_TEXT,
    SELCALL_NO_TONE = 22,
};
std::optional<uint8_t> selcall_CharToCode(char character);

constexpr uint8_t SELCALL_MOST_DIGITS = 12;  // of one string of tones

// The entries of a format to send, and of a pattern to receive.
enum SelcallEntry : uint8_t {
    SELCALL_ENTRY_CALLED,
    SELCALL_ENTRY_CALLER,
    SELCALL_ENTRY_STATUS,
    SELCALL_ENTRY_GAP,
    SELCALL_ENTRY_PREFIX,  // only sent
    SELCALL_ENTRY_MARK,    // only received: the tone C, which ends a call
};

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
    bool hasGroupTone;   // sounds from the carrier to the call
    uint8_t singleTone;  // or SELCALL_NO_TONE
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
void selcall_LoadChannelParams(RadioChannel channel, uint16_t profile,
                               SelcallChannelParams* params);
void selcall_Configure(const SelcallChannelParams& params);
const SelcallChannelParams& selcall_Config();  // of the channel in use

// From the first channel with selective calls to the last one in a row: the gate tells whether the
// channel's sub-audible signal is there, the hook, whether tones are being heard.
struct SelcallHooks {
    bool (*gate)();
    void (*signal)(bool on);
    bool (*wasBusy)();  // the channel, when the radio keyed up
};
void selcall_Reset(const SelcallHooks& hooks);
const SelcallHooks* selcall_Hooks();  // null: the channel has no selective calls
void selcall_Start(RadioChannel channel, uint16_t profile);  // again on each channel
void selcall_Stop();

void selcall_MarkDecoderFeature();
void selcall_MarkEncoderFeature();
void selcall_RequestDecodeRoute();
void selcall_ReleaseDecodeRoute();

uint16_t selcall_DigitTime();  // ms
void selcall_SetTimes(uint16_t toneMs, uint16_t gapMs);
uint16_t selcall_BusyValue();  // for how long a busy channel keeps its audio back; ms
