// The volume on its way to the CP task, and the voice scrambler. In the task PERS, unless said.
#pragma once
#include "cp/task/cpMessages.h"
#include "pers/core/persEvents.h"
#include "pers/interface/audioMessages.h"
#include "storage/config/paramDb.h"

// --- Volume: the user's, or that of a remote control which has taken it over

void pers_SelectUnitAll(uint8_t level, SpeakerLevelKind levelKind);
void pers_RestoreSelectedUnit();
uint8_t pers_GetSelectedUnit();
void pers_OnUnitNotice(const RemoteVolume& notice);
void pers_ClearPendingUnit();
void pers_OnUnitSelect(const VolumeRequest& request);

// As loud as it goes, for a moment or until it is switched off.
void pers_StartProbe(void (*done)());  // any task
bool pers_IsProbing();
void pers_SetProbeMode(bool on);

// --- The scrambler: the user's choice outlives restarts

void pers_SetSwitchOn(bool stored, uint8_t first, uint8_t second);
void pers_SetSwitchOff(bool stored, uint8_t first, uint8_t second);
void pers_ToggleSwitch();
void pers_ApplySwitchAtStart();
bool pers_GetSwitch();

// --- Small answers

bool pers_IsTrunkedMonitorBit();  // the selected channel has positions

// How the user hears of a refusal.
constexpr uint32_t pers_TypeClass(uint32_t reason) {
    if (reason == 0) return 0;
    return reason == 2 || reason == 6 || reason == 13 ? 2 : 1;
}
// Where a transmit key's audio comes from.
inline uint32_t pers_LookupField13B01(uint16_t transmitKey) {
    const uint32_t path = paramDb_ReadField(transmitKey_audio, transmitKey);
    return paramDb_ReadField(audioPath_talkAudio, static_cast<uint16_t>(path));
}
