// Calls and callers' names on the conventional home screen (homeAlt_). The handlers keep the texts,
// and the composer asks for the rows.
#pragma once
#include "ui/engine/uiState.h"

// Of the call in uiState_Call().
void homeAlt_OnCallRecord();  // it has come
void homeAlt_OnOwnCall();     // it has been made here, or is speech on a DMR channel
void homeAlt_OnUiMode();      // its caller is to be named anew
void homeAlt_OnCallInfo();    // it is over, and the user may want to know of it
void homeAlt_ShowCallPopup();
void homeAlt_EndCallPopup();  // that of an ordinary call
void homeAlt_PopupText35();   // a call waits for the channel
void homeAlt_OnTalker(const TalkerName& talker);

// A radio has sent its identity with its speech; with an alarm, that blinks.
void homeAlt_OnText(const CallPresentation& text);
void homeAlt_OnSignal();  // whoever talks is heard, and not the alert
void homeAlt_OnAlertTick();
void homeAlt_OnKey();
void homeAlt_StopAlert();
void homeAlt_EndText();  // at once
// For 20 s after the user has stopped an alarm, the next one doesn't blink.
void homeAlt_OnQuietEnd();
bool homeAlt_QuietTimerRunning();
void homeAlt_StopQuietTimer();

// How a call or a text went that was dialled.
void homeAlt_OnMessage1C17(const SendOutcome& outcome);
// The line is connected: shall it dial?
void homeAlt_OnMessage1C4C(const ToneSendNotice& question);
void homeAlt_OnMessage1C29(const ListItemDetail& storedCall);  // a stored call has been chosen

bool homeAlt_RowsActive();
bool homeAlt_Flag();  // the radio needs service; the trunked home screen shows that too
void homeAlt_SetFlag(bool on);

// Each fills rows and labels.
void homeAlt_RowsTextPair();   // who is talking, or his alarm
void homeAlt_RowsText115();    // a call is being placed
void homeAlt_RowsText();       // the call
void homeAlt_RowsCallInfo();   // who has called
void homeAlt_RowsCallInfo2();  // with a key to call back
void homeAlt_RowsText269();    // the radio needs service
