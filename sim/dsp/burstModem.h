// The DSP's modem for DMR: two timeslots of 30 ms, six frames of both make a superframe of speech.
#pragma once
#include "sim/dsp/earAndMouth.h"

struct DspCommand;

void burstModem_Hear(const AirBurst& burst);  // from who simulates the receiver, at its end
bool burstModem_IsOpen();
bool burstModem_HasSpeechKey();  // or the latest speech needs none

void burstModem_Open(DspCommand& command);
void burstModem_Close(DspCommand& command);
void burstModem_StartSlot(DspCommand& command);
void burstModem_StopSlot(DspCommand& command);
void burstModem_StartVoice(DspCommand& command);
void burstModem_StopVoice(DspCommand& command);
void burstModem_Send(DspCommand& command);
void burstModem_Embed(DspCommand& command);
