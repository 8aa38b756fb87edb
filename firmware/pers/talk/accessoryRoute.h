// Which accessory the audio goes to and comes from (audioAcc_): microphone, speaker, Bluetooth
// headset. In the task PERS.
#pragma once

void audioAcc_Select();
void audioAcc_AnnounceFixedRoute();
