// What the trunked home screen tells during a call (textStatus_): who is talking, the call's timer,
// and what the system says to the talk key.
#pragma once
#include "pers/interface/callMessages.h"

void textStatus_Show();
void textStatus_OnText(const CallPresentation& talker);
void textStatus_OnTimer(const CallTimer& timer);
void textStatus_OnProgress(const TalkProgress& progress);
void textStatus_OnTimeout();

bool textStatus_Holding();  // a talker's name stays, also when the call is over
void textStatus_Release();
bool textStatus_ShowsValue();  // the timer stands in row A
void textStatus_ClearFlags();  // the call is over
