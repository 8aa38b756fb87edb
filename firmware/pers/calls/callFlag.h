// Whether a conversation is under way. It opens the monitor and frees keys that need a call, and
// ends with the monitor's time. In the task PERS.
#pragma once

void callFlag_Set(bool opensMonitor);
bool callFlag_IsActive();
bool callFlag_OpensMonitor();
bool pers_IsInAnyCall();  // also one that rings, or by telephone

void callFlag_EndWithValue(bool byUser);
void callFlag_EndNow(bool evenIfRinging);  // else the user isn't told while a call is shown
void callFlag_EndIfSet();
