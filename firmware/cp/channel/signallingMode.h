// Which signalling the channel has, and the way from what belongs to signalling as such to the
// module that knows it. In the CP task.
#pragma once
#include "platform/osMsg.h"

enum SignallingMode : uint32_t {
    SIGNALLING_MODE_NONE,
    SIGNALLING_MODE_SELCALL,
    SIGNALLING_MODE_TONES,
    SIGNALLING_MODE_TONE_SEQUENCE,
    SIGNALLING_MODE_MDC1200,
    SIGNALLING_MODE_DMR = 6,
    SIGNALLING_MODE_NO_CHANNEL,
};
void convSig_ResetMode();
void convSig_SetMode(SignallingMode mode);
SignallingMode convSig_Mode();

constexpr uint16_t PROFILE_NONE = 0xFFFF;
void convSig_SetRecord(bool valid, uint16_t profile);
bool convSig_Record(uint16_t* profile);  // false: no channel; then PROFILE_NONE

void convSig_StartMode(uint16_t channel);
void convSig_StopPrevious();
void convSig_SetCapability();
void convSig_Suspend();
void convSig_Resume();
void convSig_SetRouting();
void convSig_ClearRouting();
void convSig_SignalHook(bool on);
void convSig_SetMode6Handler(void (*handler)(const TaskMessageBody& request));

void convSig_AddDigit(uint8_t digit);
void convSig_DigitEndMarker();

// How much the user wants to hear: 0, only what is meant for him, to 3, everything.
constexpr uint32_t CHANNEL_LEVEL_MONITOR = 3;
void convSig_SetPersValue(uint32_t level);  // any task
uint32_t convSig_PersValue();
void convSig_SetPersEnable(bool on);

bool signallingMode_HandleMessage(const TaskMessageBody& body);
