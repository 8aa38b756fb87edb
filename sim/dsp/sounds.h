// What the DSP plays and sends: alert tones, voice slots, sequences of tones, signals under speech.
#pragma once

struct DspCommand;

void sounds_Play(DspCommand& command);
void sounds_StopPlaying(DspCommand& command);
bool sounds_ArePlaying();  // an alert tone or a voice slot, in the place of what is received
void sounds_StartGenerator(DspCommand& command);
void sounds_PlayCode(DspCommand& command);
void sounds_StopGenerator(DspCommand& command);
void sounds_StartSelcall(DspCommand& command);
void sounds_StopSelcall(DspCommand& command);
void sounds_RoutesChanged();
void sounds_StartTone(DspCommand& command);  // under the speech
void sounds_StopTone(DspCommand& command);
void sounds_StartCode(DspCommand& command);
void sounds_StopCode(DspCommand& command);
