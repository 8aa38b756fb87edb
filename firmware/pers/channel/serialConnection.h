// The serial controller's data connection (serData_): one data-link port at a time, and the channel
// for it. Every outcome is a ConnectionNotice. In the task PERS.
#pragma once
#include "pers/core/persEvents.h"

void serData_Init();
void serData_OnOpenRequest(const SerialConnectionOpen& request);
void serData_OnDataRequest(const SerialConnectionData& request);
void serData_OnCloseRequest(const SerialConnectionClose& request);
void serData_CloseForEmergency();  // while a connection is open, the channel has no signalling
