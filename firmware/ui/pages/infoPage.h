// What is known of the contact that the user has chosen (infoPage_), and the lines that say it
// (infoLine_).
#pragma once
#include "pers/interface/directoryMessages.h"
#include "ui/popups/popupLayout.h"

void infoPage_Store(const DirectoryDetails& details);
void infoPage_Clear();  // nobody is chosen
const DirectoryDetails& infoPage_Data();
bool infoPage_IsFlagged();         // somebody is
bool infoPage_IsBrief();           // his number is of a trunked system
bool infoPage_IsKind2or3();        // a unit or a group, with a number
PopupItems infoPage_BuildLines();  // until the next call
