// What the engine tells the user on whatever screen (uiNotice_): the popups and tones of refusals,
// warnings, functions that he has switched, and things that have come.
#pragma once
#include "platform/osMsg.h"

void uiNotice_OnScreensClosed();  // a tone ends with the popup that explains it
void uiNotice_OnOperating(bool afterWelcome);
// A battery that was low already is told of then, when an emergency that goes on is known.
void uiNotice_OnWelcomeRead();
void uiNotice_Announce(const TaskMessageBody& body);  // after the record has taken it
void uiNotice_AskIfWell();  // again, if the radio still waits for an answer

// The user has asked for it: its new state is worth a popup.
void uiNotice_ExpectFunction(uint32_t function);
void uiNotice_ExpectScan();

// How a call that he has asked for has ended.
void uiState_ShowNotice(uint32_t failure);  // a CallFailure
void uiState_ShowNoticeDefault();           // well
