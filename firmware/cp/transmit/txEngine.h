// Keys the transmitter for accepted requests: up to four at a time, one on each path. Each path's
// user starts when the carrier stands; the last one that ends lets it go. In the CP task.
#pragma once
#include "cp/channel/ctxKind.h"

// What a reason to transmit does; empty steps are skipped. Whoever sends something else than the
// microphone's audio selects it in run, with accPath_SelectExternal.
struct TransmitUser {
    void (*start)(const TransmitRequest& request);  // the carrier stands
    void (*run)(const TransmitRequest& request);    // and the start delay is over
    void (*stop)();
};
// Of PATH_SIGNALLING, from their modules.
extern const TransmitUser selcall_transmitUser;
extern const TransmitUser sibt_transmitUser;
extern const TransmitUser toneSigA_transmitUser;
extern const TransmitUser toneSigA_liveTransmitUser;
extern const TransmitUser toneSigB_transmitUser;
extern const TransmitUser toneSigB_liveTransmitUser;
extern const TransmitUser toneSig_singleTransmitUser;
extern const TransmitUser mdc_transmitUser;

void cp_InitTransmitEngine();
void cp_KickTransmitEngine(const TransmitRequest& request);

// Ends what was started for a reason: at once, or after its hold time. Nothing, when its path has
// another one by now.
void cp_ApplyTransmitReason(TransmitReason reason, bool immediate);
[[nodiscard]] bool cp_EndTransmission(uint8_t slot);  // false: the slot has nothing on air
void cp_StopEverything();  // at once; whose signalling is cut off hears that it was aborted
void cp_StopAllIfKeyed();  // as the last one, but all requesters hear so

bool cp_IsTransmitBusy();
bool cp_IsPathFree(TransmitPath path);
bool cp_AnyPathSetup();
bool cp_Path4OrAuxActive();
void cp_PostPath2AuxByte(bool active);  // any task: speech of a trunked call

void cp_StartSubAudibleEncoder();  // as it is set up now, under a carrier that stands

// From txSwitch.
void cp_OnKeyed();

void cp_SetKeyUpHook(void (*hook)());
void cp_SetDmrKeyHooks(void (*keyUp)(), void (*dekey)());
void cp_SetPath2Reason2Hooks(void (*keyed)(), void (*start)());
void cp_SetTransmitSettingAsync(void (*inhibited)());  // any task

// The state operation of the conventional context.
void cp_ConvKindStateHook(bool isCurrent, ContextSource source, bool troubled);

bool txEngine_HandleMessage(const TaskMessageBody& body);
