// What the DSP is told when the radio turns to receiving or transmitting. Each of the three link
// operations belongs inside a request for RF power. In the CP task.
#pragma once

#include "hal/dsp/dspFunctions.h"

void rf_AudioLevelsInit();
void rf_SendAudioLevels();

void rf_LinkActivate();  // to receive, with all functions that it takes
void rf_LinkHandOver();  // to transmit
void rf_LinkRestore();   // to receive, as before
