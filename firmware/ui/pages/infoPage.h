// The directories' pages, and the details of the contact that the user has chosen (infoPage_).
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/interface/directoryMessages.h"
#include "ui/screens/screen.h"

void uiState_OnMessage1D2B(const DirectoryDetails& details);  // opens its menu, or the editor
const DirectoryDetails& infoPage_Data();
bool infoPage_IsFlagged();                          // it is one of the user's own
void infoPage_BuildLines(char* text, size_t size);  // with a line feed between them
PwWindow* infoPage_Directory();  // the page that it was chosen on; null: that has closed

// A stored call needs a level: the user is asked.
void infoPage_OpenList64(const ListItemDetail& call);
void infoPage_OpenList65();  // the same for one that has been dialled
