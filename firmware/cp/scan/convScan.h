// The scan: it tunes to the members of a list in turn, stands where somebody is heard, and goes to
// a talk-back channel for PTT. Its events come through scanRouting. In the CP task.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

void convScan_Init();
void convScan_Start(bool held, uint16_t list, ChannelEntry selected, ChannelEntry talksOn);
void convScan_End(void (*ended)());  // null: PERS alone hears of it

// --- What PERS wants. A channel is a record of table channelEntry; 0xFFFF leaves it to the scan.

void convScan_TakeMember(ChannelEntry channel);  // the user has chosen it
void convScan_DeleteChannel();                   // nuisance delete: the one that it stands on
void convScan_Hold();
void convScan_Release(bool atOnce);
void convScan_Suspend();  // somebody else needs the radio
void convScan_Resume();
void convScan_Select(ChannelEntry channel);  // while it is suspended
void convScan_GoTo(ChannelEntry channel);    // to transmit there, until it is freed
void convScan_FreeChannel(bool hasTransmitted);
void convScan_ForgetReport();  // it goes back to whom it has heard before, or on
void convScan_OnCall(bool begins);
void convScan_OnRing(bool rings);  // that call, here or at whom the user has called

// --- What the channel tells

void convScan_OnChannelEntered();
void convScan_OnChannelUnusable();
void convScan_OnVerdict(bool qualified);
void convScan_OnAudio(bool heard);
void convScan_OnResumeTimer();
void convScan_OnPriorityTimer();
void convScan_ExtendDwell();      // a DMR burst has come, and more will tell whose it is
void convScan_OnReport();         // or a message for somebody else
void convScan_OnOwnAnswer();      // to a request of which its user knows nothing
void convScan_OnNews();           // its user may answer something there, or be answered
void convScan_OnMessage();        // a DMR one for this radio, often over before the level is known
void convScan_RememberChecked();  // the present channel is the last one examined

bool convScan_IsNotIdle();          // it has a list; else scan and vote may have one
bool convScan_IsEngaged();          // the channels that are selected are its own
bool convScan_IsBusy();             // the radio transmits, or is about to
bool convScan_IsHalted();           // it is suspended
bool convScan_IsMessageArriving();  // also in a vote: the radio stays for a moment
bool convScan_HasLanding();         // it stands on a channel
// Others talk where it stands, and its user hears nothing of it: PTT doesn't answer them.
bool convScan_StandsUnheard();
bool convScan_IsOnLook();               // from there, at its priority channels
bool convScan_IsSearching();            // on its way through the list
bool convScan_SignallingNotRequired();  // it stands on a member whose every call counts
ChannelEntry convScan_LastChecked();    // any task
