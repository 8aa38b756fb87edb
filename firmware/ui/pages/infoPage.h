// The details of a contact (infoPage_).
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/directoryMessages.h"
#include "ui/screens/screen.h"

bool infoPage_IsFlagged();                                    // it is one of the user's own
void uiState_OnMessage1D2B(const DirectoryDetails& details);  // opens its menu, or the editor
// A stored call needs a level: the user is asked.
void infoPage_OpenList64(const ListItemDetail& call);
