// Where the radio plays: its own speaker, an accessory or a headset. In the CP task, unless said.
#pragma once
#include <cstdint>

void audioOut_Init();  // in IO_HI
void audioOut_SetForceInternal(bool on);
void audioOut_PostBtConnected(uint8_t linkKind);    // any task
void audioOut_PostBtDisconnected();                 // any task
void audioOut_SetBtAudioWantedPosted(bool wanted);  // any task
void audioOut_AccessoryChanged();

enum SpeakerSelection : uint32_t { SPEAKER_SELECT_IDLE, SPEAKER_SELECT_READY, SPEAKER_SELECT_ON };
void audioOut_SetSpeakerSelection(SpeakerSelection selection);
void audioOut_SetToneActive(bool on);
void audioOut_SetBoostOverride(int16_t value);
bool audioOut_IsAccessoryRoute();
void audioOut_PostTestSetting(uint32_t mode, uint32_t action);  // any task
