// Finds a control channel, checks whose it is, registers, and stays on it (hunt_), for MPT1327 and
// DMR alike. In the CP task: DMR calls the handlers, the MPT task has the posts.
#pragma once
#include "platform/osMsg.h"
#include "trunking/hunting/huntController.h"
#include "trunking/hunting/huntOps.h"

enum HuntState : uint32_t {
    HUNT_STOPPING,
    HUNT_STOPPED,
    HUNT_INIT,
    HUNT_HUNTING,
    HUNT_CHANNEL_SELECTED,
    HUNT_CHANNEL_RESELECTED,  // back from a look at others
    HUNT_VERIFIES_SYSTEM,
    HUNT_REGISTERS,
    HUNT_DEREGISTERS,
    HUNT_IN_SERVICE,
    HUNT_SERVICE_POSSIBLE,  // without registration
    HUNT_BACKGROUND,
    HUNT_VOTES,
};
HuntState hunt_GetState();
bool hunt_IsUnregisteredService();
bool hunt_IsRegRequired();
uint16_t hunt_GetServiceChannel();  // where the radio last had service

// --- Requests

void hunt_Start();
void hunt_PostStart();
void hunt_Stop(void (*stopped)(), bool deregister);  // from any task; it calls back in the CP task

void hunt_SubmitHuntRequest(HuntKind kind, uint16_t key = 0, uint16_t value = 0);
void hunt_PostHuntRequest(HuntKind kind, uint16_t key = 0, uint16_t value = 0);
// During a call, back to the control channel; done says whether there is service on it.
void hunt_RequestInCallHunt(void (*done)(bool inService));
void hunt_RequestResumeHunt();

// --- What the protocol tells

void hunt_OnCall();
void hunt_OnPayloadCall();
void hunt_OnCallEnd(uint16_t controlChannel);  // that the site has named, or 0
void hunt_OnForceReg(uint16_t system, RegistrationKind kind);
void hunt_OnRegRequired();
void hunt_OnRegNotRequired();
void hunt_OnActiveConnection(bool active);
void hunt_OnChannelResult(ChannelResult result);  // from any task

void hunt_PostCall();
void hunt_PostPayloadCall();
void hunt_PostCallEnd(uint16_t controlChannel);
void hunt_PostForceReg(uint16_t system, RegistrationKind kind);
void hunt_PostRegRequired();
void hunt_PostRegNotRequired();

// --- For the controller and its hunts

void hunt_EnterHunting(HuntKind kind, uint16_t key);
void hunt_OnHuntResult(HuntOutcome outcome, uint16_t key, TrunkMode mode, HuntKind kind);
// True: the protocol has a channel to close first, and the function runs when it has.
bool hunt_SetTunedCallback(void (*closed)());

bool huntMachine_HandleMessage(const TaskMessageBody& body);
