// Mute and unmute: may received audio be heard? Whoever knows of a change says which, and one rule
// decides anew. In the CP task.
#pragma once
#include <cstdint>

enum UnmuteEvent : uint32_t {
    UNMUTE_CHANNEL_BUSY,
    UNMUTE_CHANNEL_FREE,
    UNMUTE_CHANNEL_UNKNOWN,
    UNMUTE_SIGNAL_PRESENT,
    UNMUTE_SIGNAL_ABSENT,
    UNMUTE_SIGNAL_UNKNOWN,
    UNMUTE_TONE_BURST_OPENS,
    UNMUTE_TONE_BURST_CLOSES,
    UNMUTE_SETTING_CHANGED,
    UNMUTE_FORCE_OPEN,
    UNMUTE_FORCE_END,
    UNMUTE_RECEIVES,
    UNMUTE_TRANSMITS,
    UNMUTE_HUNT_HOLD,
    UNMUTE_DMR_ON,
    UNMUTE_DMR_OFF,
    UNMUTE_AGAIN,
    UNMUTE_FREEZE,
    UNMUTE_THAW,
    UNMUTE_EVENTS,
};
void rxUnmute_Init();
void rxUnmute_Evaluate(UnmuteEvent event);
void rxUnmute_Reevaluate();

void rxUnmute_SetCallFlag(bool on);
void rxUnmute_ClearCallFlag();
void rxUnmute_SetDmrPair(bool emergency, bool isEmergencyShown);
enum UnmuteOverride : uint32_t { UNMUTE_AUTOMATIC, UNMUTE_FORCED_MUTE, UNMUTE_FORCED_OPEN };
void rxUnmute_SetOverride(UnmuteOverride override);
enum HuntHold : uint32_t {  // a trunked radio is quiet on the control channel
    HUNT_HOLD_NONE,
    HUNT_HOLD_IN_CALL,  // and in calls without speech
    HUNT_HOLD_IDLE,
};
void rxUnmute_PostHuntHold(HuntHold hold);  // any task

bool rxUnmute_IsMuted();
HuntHold rxUnmute_HuntHold();

using UnmuteListener = void (*)(bool heard);
void rxUnmute_AddListener(UnmuteListener listener);     // any task
void rxUnmute_RemoveListener(UnmuteListener listener);  // any task
void rxUnmute_TestReportListener(bool heard);           // tells the test console
