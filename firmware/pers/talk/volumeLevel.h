// The speaker's volume on its way to the CP task: the user's, or that of a remote control which has
// taken it over. In the task PERS, unless said.
#pragma once
#include "cp/task/cpMessages.h"
#include "pers/core/persEvents.h"
#include "pers/interface/audioMessages.h"

void pers_SelectUnitAll(uint8_t level, SpeakerLevelKind levelKind);
void pers_RestoreSelectedUnit();
uint8_t pers_GetSelectedUnit();
void pers_OnUnitNotice(const RemoteVolume& notice);
void pers_ClearPendingUnit();
void pers_OnUnitSelect(const VolumeRequest& request);

// As loud as it goes: for a moment, until somebody chooses a volume, or until it is switched off.
void pers_StartProbe(void (*done)());  // any task
bool pers_IsProbing();
void pers_BeLoudestUntilTurned();
void pers_SetProbeMode(bool on);
