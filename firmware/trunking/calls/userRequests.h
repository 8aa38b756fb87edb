// What the user asks of a trunked system.
#pragma once
#include "platform/osMsg.h"

void trkUi_ResetFlags();
bool trkUi_OnRequest(const TaskMessageBody& body);  // true: taken
bool trkUi_OnNotice(const TaskMessageBody& body);
