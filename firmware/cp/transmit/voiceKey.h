// Hands-free keying: speech itself keys the transmitter. In the CP task, and half in PERS.
#pragma once
#include "pers/core/persEvents.h"

void dspDet_Init();
bool voiceKey_HandleMessage(const TaskMessageBody& body);

// In PERS.
void dspDet_ResetFlags();
void dspDet_RestoreAtStart();
void dspDet_Suspend();  // somebody talks with a key
void dspDet_Resume();
void dspDet_OnRepeatTimer(const TalkKeyEnded& ended);  // a voice that was refused asks again
