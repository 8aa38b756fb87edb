// What Bluetooth tells and asks the user (dlg_).
#pragma once
#include "pers/interface/bluetoothMessages.h"
#include "ui/popups/popup.h"

PwWindow* dlg_OpenLinkConfirm(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
void dlg_ShowLinkEvent(BtNews event, const char* peerName, uint32_t detail, BtLinkState linkState);
void dlg_RepeatPairQuestion();  // if the user has left it without an answer
void dlg_OnLinkRequest(BtReport request, const char* argument);
void dlg_EndLinkRequest();                                 // what was under way is over
void dlg_EnterLinkKey(uint32_t device, const char* name);  // the editor for its name
