// Audio from and to accessories (accPath_, accRoute_) and other sources outside. In the CP task,
// unless said.
#pragma once
#include "cp/speaker/outputProfile.h"

enum AccessoryNotice : uint32_t {
    ACCESSORY_GRANTED,
    ACCESSORY_STOPPED,
    ACCESSORY_ACTIVE,
    ACCESSORY_REFUSED,
    ACCESSORY_NOT_YOURS,
    ACCESSORY_CLOSED,
};
using AccessoryClient = void (*)(AccessoryNotice notice);

// One client at a time for each of the two. Who is refused by B gets it when its client leaves.
void accClientA_Register(uint32_t value, AccessoryClient client);
void accClientA_Unregister(AccessoryClient client);
uint32_t accClientA_Value();
void accClientA_PostRouteConfig(bool enable);  // any task
void accClientA_PostSetRoute(bool on);         // any task
void accClientB_Register(TalkAudio outputMode, bool altRoute, AccessoryClient client);
void accClientB_Unregister(AccessoryClient client);
void audioPathClient_Request(bool on);

// The accessory's microphone while nobody transmits.
void accPath_Engage();
void accPath_Disengage();
void accPath_PostDisengage();  // any task
void accPath_PostEngageCheck();

// What is transmitted comes from elsewhere than the microphone.
enum ExternalAudio : uint32_t {
    EXTERNAL_AUDIO_TONE_BURST,
    EXTERNAL_AUDIO_TONES,
    EXTERNAL_AUDIO_DATA,
    EXTERNAL_AUDIO_OTHER,
};
void accPath_SelectExternal(ExternalAudio source);
void accPath_ReleaseExternal();
void accPath_SetExternalFlag();
bool accPath_ExternalFlag();
void accPath_PostBlock();    // any task
void accPath_PostUnblock();  // any task

void accRoute_PostOn(TalkAudio outputMode);  // any task
void accRoute_PostOff();                     // any task
