// Which signalling the channel has (convSig_), and the way from what belongs to signalling as such
// to the module that knows it. In the CP task.
#pragma once
#include "cp/signalling/selcall.h"
#include "cp/signalling/toneSignalling.h"
#include "hal/dsp/toneSeq.h"
#include "storage/config/channelNumbers.h"

enum SignallingMode : uint32_t {  // as the channel's profile has it
    SIGNALLING_MODE_NONE,
    SIGNALLING_MODE_SELCALL,
    SIGNALLING_MODE_TONES,
    SIGNALLING_MODE_TONE_SEQUENCE,
    SIGNALLING_MODE_MDC1200,
    SIGNALLING_MODE_DMR = 6,
    SIGNALLING_MODE_OTHER,  // none that the radio serves; also while it has no channel
    SIGNALLING_MODES,
};
SignallingMode convSig_ReadMode(uint16_t profile);

// What a channel needs for its signalling.
struct SignallingParams {
    SignallingMode mode;
    union {
        SelcallChannelParams selcall;
        ToneSigConfig tones;
        ToneSeqProfile sequence;
    };
};
void convSig_LoadParams(RadioChannel channel, uint16_t profile, SignallingParams* params);

void convSig_ResetMode();
void convSig_SetMode(SignallingMode mode);
SignallingMode convSig_Mode();

constexpr uint16_t PROFILE_NONE = 0xFFFF;
void convSig_SetRecord(bool valid, uint16_t profile);
bool convSig_Record(uint16_t* profile);  // false: no channel; then PROFILE_NONE

// For a new channel, in this order.
void convSig_Configure(const SignallingParams& params);
void convSig_EnableDsp();
void convSig_StopPrevious();
void convSig_StartMode(RadioChannel channel);

// While a signal is received.
void convSig_SetRouting();
void convSig_ClearRouting();

void convSig_AddDigit(uint8_t digit);
void convSig_DigitEndMarker();
struct CollectedDigits {
    uint32_t count;
    uint8_t digits[13];
};
void convSig_PostDigitSink(void (*sink)(const CollectedDigits& digits));  // any task

// On channels with tone sequences the user may have calls reported or not.
enum CallFlagChange : uint32_t {
    CALL_FLAG_TOGGLE,
    CALL_FLAG_ON,
    CALL_FLAG_OFF,
    CALL_FLAG_ON_ANYWAY,  // whatever the channel
};
void convSig_PostCallFlag(CallFlagChange change);  // any task

// How much the user wants to hear: 0, only what is meant for him, to 3, everything.
constexpr uint32_t CHANNEL_LEVEL_OPEN = 2;
constexpr uint32_t CHANNEL_LEVEL_MONITOR = 3;
void convSig_SetPersValue(uint32_t level);  // any task
uint32_t convSig_PersValue();
void convSig_SetPersEnable(bool on);  // a change may decide whether the channel qualifies

bool signallingMode_HandleMessage(const TaskMessageBody& body);
