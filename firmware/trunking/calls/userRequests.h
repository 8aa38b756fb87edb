// Between the call manager of a trunked system and the user interface or the API (trkUi_): their
// requests become the call manager's, its notices theirs. In the task PERS.
#pragma once
#include "platform/osMsg.h"

void trkUi_ResetFlags();
bool trkUi_OnRequest(const TaskMessageBody& body);  // true: taken
bool trkUi_OnNotice(const TaskMessageBody& body);
