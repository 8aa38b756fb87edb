// Runs the hunts that the machine asks for (hunt_): starts one, hands it the protocol's reports,
// and knows which one follows when it has failed. In the CP task.
#pragma once
#include <cstdint>

#include "trunking/hunting/huntOps.h"

enum HuntKind : uint32_t {  // a hunt that runs, and the request for it
    HUNT_KIND_NONE,
    HUNT_KIND_IN_CALL,   // back to the control channel for a moment, during a call
    HUNT_KIND_RESUMING,  // and after it
    HUNT_KIND_SINGLE,
    HUNT_KIND_ADJACENT,
    HUNT_KIND_PREFERRED,
    HUNT_KIND_PREFERRED_BETWEEN,  // two series of the comprehensive hunt
    HUNT_KIND_COMPREHENSIVE,
    HUNT_KIND_BACKGROUND,
    HUNT_KIND_VOTE,
    HUNT_KIND_SITE,      // the user's choice
    HUNT_KIND_RESTART,   // only a request: forget site and registration
    HUNT_KIND_CONTINUE,  // only a request: the channel that was found is of no use
    HUNT_KIND_MOVE,
};

enum HuntPhase : uint32_t { HUNT_PHASE_IDLE, HUNT_PHASE_SEARCHING, HUNT_PHASE_IN_SERVICE };

enum HuntOutcome : uint32_t {
    HUNT_OUTCOME_FOUND = 1,
    HUNT_OUTCOME_NOTHING_BETTER,
    HUNT_OUTCOME_SITE_FAILED,
    HUNT_OUTCOME_REFUSED,  // another hunt runs
    HUNT_OUTCOME_CHANNEL_NOTED,
    HUNT_OUTCOME_STOPPED,
    HUNT_OUTCOME_NOT_FOUND,
};

enum HuntVerdict : uint32_t { HUNT_VERDICT_NONE, HUNT_VERDICT_ACCEPTED, HUNT_VERDICT_REFUSED };
struct HuntReport {          // the protocol's answer to a try
    uint16_t protocolValue;  // the identity that it heard
    bool signalPresent;      // and it is one of this system
    uint8_t status;          // its priority; 0: none
    HuntVerdict result;      // of a probe
    uint32_t detail;         // a ChannelResultCode
    int16_t level;           // 0.1 dBm
};
void hunt_PostResult(const HuntReport& report);

// --- For the protocols

// From any task. With forget the last control channel and the user's choice of a site go too.
void hunt_ResetController(bool forget);
bool hunt_RequestStop();  // true: no hunt runs. Else it ends at its next step.

uint32_t hunt_TimeLeft();  // ms that a request may still wait for service; 0 after a long search
void hunt_SetHuntExpired(bool expired);
void hunt_StopHuntTimer();

HuntKind hunt_GetKind();
inline HuntKind hunt_GetKindForDmr() { return hunt_GetKind(); }
HuntKind hunt_GetLastKind();  // that wasn't none
HuntPhase hunt_GetPhase();
bool hunt_IsBackgroundPhase();

void hunt_SetLastTriedChannel(uint16_t key);
uint16_t hunt_GetLastTriedChannel();

// --- Control channels whose sites lack some of the radio's groups; they rank behind all others

void hunt_AddCallServiceChannel(uint16_t key, void (*answer)(bool added));  // posted; answers in CP
void hunt_ClearCallServiceSet();                                            // posted
bool hunt_IsCallServiceChannel(uint16_t key);
void hunt_InitCallServiceSet();
void hunt_DeleteCallServiceSet();

// --- For the machine

void hunt_HandleCommand(HuntKind command, uint16_t key = 0, uint16_t value = 0);
void hunt_EndHunt();

// --- For the hunts

void hunt_SetKind(HuntKind kind);
void hunt_SetPhase(HuntPhase phase);
bool hunt_RunPendingCommand();  // true: it has ended the caller's hunt
void hunt_OnHuntFinished(HuntOutcome outcome, uint16_t key, TrunkMode mode, HuntKind kind);

// The step timer keeps tries apart by the step time.
void hunt_StartStepTimer(void (*next)());
void hunt_StopStepTimer();
bool hunt_IsStepTimerRunning();
void hunt_SetStepTime(uint32_t ms);
