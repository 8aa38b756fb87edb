// The pages of both directories: the programmed one and the user's own. Choosing a contact there
// gives infoPage_Data().
#pragma once
#include "pers/interface/directoryMessages.h"
#include "ui/screens/screen.h"

void uiState_OnMessage1D2B(const DirectoryDetails& details);  // opens its menu, or the editor
void infoPage_CallContact();
PwWindow* infoPage_Directory();  // the page that it was chosen on; null: that has closed
