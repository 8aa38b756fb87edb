// What the user interface tells without words (uiEvt_): events that have a tone, and the marks of
// the status bar. Events may be posted from any task; all else belongs to UIMMI_ENGINE.
#pragma once
#include <cstdint>

#include "ui/engine/uiTexts.h"

enum MmiEvent : uint16_t {
    EVENT_KEY_USED = 5,
    EVENT_REFUSED = 6,
    EVENT_END_OF_LIST = 18,
    EVENT_WARNING = 56,
    EVENT_ENTRY_WRONG = 57,
    EVENT_LONE_WORKER = 58,  // rings
    EVENT_TEXT_ALERT = 69,   // rings
    EVENT_NOTICE = 80,       // something was sent, or has come
    EVENT_FAILED = 81,
    EVENT_NOT_NOW = 102,
    EVENT_OWN_NAME = 122,
    EVENT_SWITCHED_OFF = 132,
    EVENT_SWITCHED_ON = 133,
    EVENT_TALK_TIME_ENDS = 138,
    EVENT_CONNECTED = 147,
    EVENT_CONNECTED_AGAIN = 148,

    // Of the indications from here to 169 and from 189 to 200, one runs at a time.
    EVENT_CALL_COMES = 149,
    EVENT_RINGS = 150,
    EVENT_CALL_ENDS_SOON = 151,
    EVENT_QUEUED = 152,
    EVENT_CALLING = 153,
    EVENT_CALL_FAILED = 154,
    EVENT_SYSTEM_BUSY = 155,
    EVENT_CALL_CANCELLED = 156,
    EVENT_CALL_NOT_ALLOWED = 157,
    EVENT_UNREACHABLE = 159,
    EVENT_CALL_ENDED = 160,
    EVENT_RINGS_THERE = 161,
    EVENT_ACCEPTED = 162,
    EVENT_REQUEST_DONE = 163,
    EVENT_POWER_INDICATION = 165,
    EVENT_EMERGENCY = 168,  // this and the next one: only another indication ends them
    EVENT_EMERGENCY_OVER = 169,
    EVENT_DISMISSED = 171,
    EVENT_POSITION = 178,
    EVENT_EMERGENCY_COMES = 192,
    EVENT_EMERGENCY_RINGS = 193,
    EVENT_ATTENTION = 195,
    EVENT_EMERGENCY_GROUP_COMES = 196,
    EVENT_EMERGENCY_GROUP_RINGS = 197,
    EVENT_PRIORITY_GROUP_COMES = 198,
    EVENT_PRIORITY_CALL_COMES = 199,
    EVENT_PRIORITY_RINGS = 200,
    EVENT_GROUP_CALL_COMES = 201,
    EVENT_PLAIN_CALL_COMES = 202,
    EVENT_NONE = 205,  // never posted
};

enum EventClass : uint32_t { EVENT_STOP, EVENT_START };

void uiEvt_Start();

void uiEvt_Post(EventClass action, MmiEvent event, bool silent = false);
void uiEvt_PostEvent5();    // the key was used
void uiEvt_PostEvent6();    // it was refused
void uiEvt_RefuseToTalk();  // also with key tones off: else he would talk on to nobody
void uiEvt_PostEvent81();   // something that was asked for has failed
void uiEvt_PostEvent195();  // the user's attention is wanted
void uiEvt_PostSentNotice();
void uiEvt_AnswerKey(bool used);  // event 5 or 6

// Starting an indication stops the one that runs.
void uiEvt_PostLatched(EventClass action, MmiEvent event, bool silent = false);
void uiEvt_StopCurrent();
bool uiEvt_IsRepeating();  // its tone doesn't end by itself
void uiState_ShowPowerIndication();

// A tone and a popup.
void uiEvt_PopupWithEvent56(UiText text);
void uiEvt_RejectWithText(UiText text);
void uiEvt_RejectStartup();

enum UiIndicator : uint32_t {  // functions that screens switch on and off
    INDICATOR_POSITION = 30,
    INDICATOR_MY_GROUPS = 35,
    INDICATOR_HOME_GROUP = 37,
    INDICATOR_BEARER_CHOSEN = 52,
};
void uiKey_IndicateOn(UiIndicator indicator);
void uiKey_IndicateOnForUnit(UiIndicator indicator);
void uiKey_IndicateOffForUnit(UiIndicator indicator);
bool uiKey_IsIndicated(UiIndicator indicator);
void uiEvt_IndicatorOn(bool silent);  // of the position
void uiEvt_IndicatorOff(bool silent);
