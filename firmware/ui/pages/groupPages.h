// The pages of a trunked system's zones and groups (msgPage_): to choose one, and to change which
// groups the radio follows.
#pragma once
#include "ui/popups/popupLayout.h"
#include "ui/screens/screen.h"

// The followed groups; mode 1: what the user switches takes effect at once.
PwWindow* msgPage_OpenMessages(PwWindow* parent, uintptr_t mode, uint32_t unit);
// The zones, and the groups, to choose one. Their argument is a ListOption word.
PwWindow* msgPage_OpenStatus(PwWindow* parent, uintptr_t argument, uint32_t unit);
PwWindow* msgPage_OpenTexts(PwWindow* parent, uintptr_t argument, uint32_t unit);
bool msgPage_ActionAllowed(ScreenId screen);  // in the menu of a followed group

// For the popups about one of the followed groups: its details, and whether to remove it.
PopupItems msgPage_LineTable();          // the lines of its details
void msgPage_ShowText(PwWindow* popup);  // the question
void msgPage_SendAgain();                // "yes": removes it
