// The voice scrambler of analog channels (pers_...Switch...). The user's choice outlives restarts;
// the radio itself switches it off while a channel or a scan has no use for it. In the task PERS.
#pragma once

void pers_SetSwitchOn(bool byUser);
void pers_SetSwitchOff(bool byUser);
void pers_ToggleSwitch();  // by the user
void pers_ApplySwitchAtStart();
bool pers_GetSwitch();  // the user's choice
