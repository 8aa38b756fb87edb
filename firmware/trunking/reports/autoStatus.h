// What the call manager does unasked: it holds the radio for a call that comes in (presence_), and
// sends the status of the personality until the system has taken it (autoStatus_). In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

void presence_Init();
void presence_Request(bool isDataCall);
void presence_OnEvent(TrunkEvent event);
void presence_Stop();

void autoStatus_Setup();  // at each start of a signalling
void autoStatus_Trigger();
void autoStatus_Stop();
