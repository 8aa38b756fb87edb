// The pages of a trunked system's zones and groups (msgPage_).
#pragma once
#include "ui/popups/popupLayout.h"
#include "ui/screens/screen.h"

PwWindow* msgPage_OpenMessages(PwWindow* parent, uintptr_t mode, uint32_t unit);  // followed groups
PwWindow* msgPage_OpenStatus(PwWindow* parent, uintptr_t argument, uint32_t unit);  // zones
PwWindow* msgPage_OpenTexts(PwWindow* parent, uintptr_t argument, uint32_t unit);   // groups
bool msgPage_ActionAllowed(ScreenId screen);

// For the popups about one of the followed groups: its details, and whether to remove it.
PopupItems msgPage_LineTable();
void msgPage_ShowText(PwWindow* popup);
void msgPage_SendAgain();
