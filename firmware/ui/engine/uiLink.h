// Bluetooth as the screens know it (uiLink_, uiDev_): what the link is at, and the answers to its
// questions.
#pragma once
#include <cstddef>

#include "platform/osMsg.h"
#include "ui/screens/screenIds.h"

bool uiLink_HandleMessage(const TaskMessageBody& body);  // opens the dialogs

bool uiLink_OffersScreen(ScreenId screen);
bool uiLink_StateIs2();       // a device is connected
bool uiLink_StateIs11Or12();  // a device wants a PIN
void uiLink_GetPeerName(char* buffer, size_t size);

// No and yes to a device that asks.
void uiLink_SendAnswer7();
void uiLink_SendAnswer8();
void uiLink_ScreenAction(ScreenId screen);
void uiLink_PostRecheck();  // a question that had to wait, or was left, is asked now

void uiDev_Refresh();    // the title's mark
bool uiDev_Indicator();  // it is busy
