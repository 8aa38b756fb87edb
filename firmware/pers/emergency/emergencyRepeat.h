// Sends an emergency call again and again. In the task PERS.
#pragma once

void emergRepeat_Pause();  // the radio transmits
void emergRepeat_Resume();

bool emergRepeat_AwaitsAnswer();  // its call has been on air
void emergRepeat_End(bool answered);
