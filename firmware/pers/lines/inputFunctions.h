// What the radio's input lines do (inFn_): PTT, the emergency button, presence, channel choice and
// status bits. In the task PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/lineMessages.h"

void inFn_Init();
void inFn_Start();  // the radio has its channel
// False: what the line says when the radio starts is no wish of anybody's.
bool inFn_CountsAtStart(InputFunction function);
void inFn_Dispatch(const InputFunctionEvent& event);
bool inFn_RestartSelection();  // true: the lines have chosen the channel

// The emergency line. It is active from its request on, or from switch-on if it was held then.
bool inFn_HoldIsActive();
EmergencyRequestCode inFn_HoldState();  // what it asked for at switch-on; at rest a cancel
bool inFn_HelpGoesOn();                 // a restart has interrupted an emergency
bool inFn_HelpWasDirect();              // which was on talk-around
void inFn_HoldOverride();               // an emergency runs, whoever began it: a press cancels it
void inFn_HoldRelease();                // it ends
// It outlasts a restart, whatever the cause, unless the radio has been switched off.
void inFn_KeepEmergency(const TaskMessageBody& message);  // behind each message of PERS
void inFn_KeepForStart(const EmergencyRequest& request);  // while the radio starts
bool inFn_IsCalledLate();     // by a button pressed as the radio goes off, which keeps it on
void inFn_OnEmergencyOver();  // and none follows: a radio without its driver goes off

bool inFn_IsDriverPresent();  // INPUT_FN_PRESENCE_2 is active

// A radio that nobody has used for long warns, and goes off.
void inFn_ReminderLoad();
void inFn_ReminderArm();
void inFn_ReminderExpired();
