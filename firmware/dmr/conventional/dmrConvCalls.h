// Who calls whom on a conventional DMR channel (dmrConv_): opens the speaker for the calls of this
// radio, tells PERS of them, and keeps the hang time, in which PTT replies. In the CP task.
#pragma once
#include "cp/channel/ctxKind.h"

struct DmrTrackedCall {
    bool group;
    uint32_t destination;  // 0: there is no call
    uint32_t source;
    uint32_t priority;
};

void dmrConv_CallTrackingInit();
void dmrConv_CallTrackingStop();

// Keeps the call while a scan looks at another channel.
void dmrConv_SaveRestoreCall(LookNotice notice);

bool dmrConv_IsInCall();    // somebody talks in a call of this radio
bool dmrConv_HasCall();     // or it is that call's hang time
uint32_t dmrConv_Talker();  // 0: nobody does
bool dmrConv_IsAnswered();  // he, or who has just talked, answers this radio
bool dmrConv_IsWithGateway();
void dmrConv_NoteAlarm(uint32_t inNeed);  // PERS knows of it: his speech isn't another one
void dmrConv_OnAlarmShown();

// --- The own speech

DmrTrackedCall dmrConv_ReplyDestination();  // whom PTT calls now
void dmrConv_SelectPartner(uint32_t unit, bool held);
bool dmrConv_IsSelectionHeld();
void dmrConv_OnIncomingSetup();
void dmrConv_OnOwnCallStarted();
void dmrConv_OnOwnCallFailed(bool tellsClient);

// --- The end

// Begins the hang time of a direct channel. That of a repeater is the repeater's, unless forced.
void dmrConv_HangStep(bool force);
void dmrConv_OnOwnSpeechOver();
void dmrConv_StopHangTimer();
void dmrConv_OnCallSignalGone();
void dmrConv_OnRepeaterIdle();      // its hang time is over
void dmrConv_EndCall(bool notify);  // notify: also when there is none
void dmrConv_Resume();              // PTT calls the channel's group again
void dmrConv_OnGroupChosen();       // the same, also right behind a call

// --- For PERS

enum DmrNoticeKind : uint32_t {
    DMR_NOTICE_TALKER = 0,
    DMR_NOTICE_ALARM_ACKNOWLEDGED = 1,
    DMR_NOTICE_NEW_CALL = 2,
    DMR_NOTICE_CALL_ALERT = 4,
    DMR_NOTICE_ALARM = 5,
};
void dmrConv_SendCallNotice(DmrNoticeKind kind, const DmrTrackedCall& call);
