// The way back from an emergency to normal operation, a step at a time. In the task PERS.
#pragma once

void emergencyExit_Init();
void emergencyExit_Begin();

void emergencyExit_OnSessionEnded();  // a reset has been confirmed
void emergencyExit_OnTransmitterFree();

// The user has been told, and a last second runs. A cancel cuts it short.
bool emergencyExit_IsAnnounced();
void emergencyExit_OnCancel();
