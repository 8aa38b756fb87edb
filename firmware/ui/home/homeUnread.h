// The newest item of the call log on the home screen (uiState_), until the user has seen to it.
#pragma once
#include <span>

#include "pers/interface/callLogMessages.h"

void uiState_OnMessage1C94(const CallLogSnapshot& log);  // the log has changed, or was moved in
bool uiState_ComposeRows();                              // false: there is none to show

void uiState_WriteSender(const CallLogSnapshot& log, std::span<char> text);  // a name, or "Phone"

bool uiState_ScrollsUnread();  // the scroll keys move through the log
void uiState_ScrollUp();
void uiState_ScrollDown();

bool uiState_CallListReady();  // its sender can be called
void uiState_OpenCallList();   // calls him
void uiState_OpenCallMenu();   // the call log
void uiState_CloseCallList();  // "Clear": it stays in the log
// Nobody has looked: what waited on the home screen gives way, unless somebody needs help.
void uiState_EndPending();
