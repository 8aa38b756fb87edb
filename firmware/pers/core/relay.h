// Stands between PERS's router and the modes: copies what concerns the user to the user interface,
// makes notifications of the modules' notices, and serves what holds whatever the mode.
#pragma once
#include "platform/osMsg.h"

void avail_Init();
void avail_HandleMessage(const TaskMessageBody& body);

// Test replies and requests of an accessory or of the position service; also in UILOW.
void avail_RouteTaps(const TaskMessageBody& body);
// In UILOW: hands a request of a control head to the task that serves it.
void avail_ForwardUiRequest(const TaskMessageBody& body);
