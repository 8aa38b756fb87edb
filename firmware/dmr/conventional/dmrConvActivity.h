// Activity and level (RSSI) of a conventional DMR channel's timeslot (dmrConv_): they decide
// whether the radio may transmit (busy lock-out), and whether a scan stays. In the CP task.
#pragma once
#include "cp/channel/analogDigital.h"

enum DmrConvActivity : uint8_t {
    DMR_ACTIVITY_UNDETERMINED,  // the channel has just started
    DMR_ACTIVITY_IDLE,
    DMR_ACTIVITY_OURS,  // to or from this radio
    DMR_ACTIVITY_OUR_HANG,
    DMR_ACTIVITY_OTHERS,
    DMR_ACTIVITY_OTHERS_HANG,
    DMR_ACTIVITY_REPORTED,  // by the repeater, which doesn't say for whom
};
enum DmrActivityKind : uint8_t { DMR_KIND_DATA, DMR_KIND_VOICE, DMR_KIND_SIGNALLING };

void dmrConv_ActivityStart();
void dmrConv_ActivityStop();

void dmrConv_SetActivity(DmrConvActivity activity, DmrActivityKind kind, bool replyAllowed = false);
DmrConvActivity dmrConv_Activity();
bool dmrConv_VoiceActivity();
bool dmrConv_IsSoonFree();    // others send data or a request, or have just done so
bool dmrConv_IsFreeForUs();   // nobody else has the channel, or he waits for this radio
bool dmrConv_IsPause();       // behind an over: somebody in need doesn't wait for the call's end
bool dmrConv_WasJustFreed();  // all who have waited for that know it at the same moment
VetoAnswer dmrConv_TransmitCheck(bool mayTalkOver);  // over the speech of a call for this radio

void dmrConv_AddActivityListener(void (*changed)());

// At once if the activity is known, else as soon as it is, or after a second.
void dmrConv_WhenChannelReady(void (*go)(bool ready));
bool dmrConv_StopAwaitingChannel(void (*go)(bool ready));  // false: it didn't wait

// From the MAC.
void dmrConv_OnSignalFound();
void dmrConv_OnSignalGone();

// --- For those who scan or check the channel

DigitalActivity dmrConv_Phase();
void dmrConv_SetDecidedHook(void (*decided)());

void dmrConv_ReportSignal(int16_t level, bool receiving);
bool dmrConv_SignalAboveThreshold();
void dmrConv_WatchSignal(const DigitalWatch* watch);  // null: no longer
