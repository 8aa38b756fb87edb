// The audio link of a Bluetooth headset, opened as soon as anybody needs it, and the DSP's audio
// modes (audioMode_), one of which does. In IO_HI and the CP task.
#pragma once
#include <cstdint>

void btAudio_Init(void (*changed)());  // it can be heard, or can't; called in any task
// Whoever serves the headset tells how its audio link is opened; `opened` may come in any task.
void btAudio_SetConnector(void (*connect)(void (*opened)(bool success)));
void btAudio_SetConnected(uint8_t linkKind);  // 0: it carries no audio
void btAudio_SetDisconnected();
void btAudio_OnLinkEnded();  // by the headset, which stays connected; any task
void btAudio_RequestLink();  // somebody talks: what has ended or failed is tried again
// It is connected, and hasn't refused or ended its audio link.
bool btAudio_CanPlay();
void btAudio_SetVoiceWanted(bool on);

void audioMode_Set0();  // the radio's own microphone and loudspeaker
void audioMode_Set1();  // an accessory's
void audioMode_Set2();  // the headset's
void audioMode_Set3();  // others
