// The background hunt (BH): in short windows, while the radio has service, it samples the listed
// channels, and moves to a better one after a whole pass. In the CP task.
#pragma once
#include "trunking/hunting/huntController.h"

bool hunt_BackgroundHuntAllowed();  // any task may ask

// The protocol says when the radio is idle in service, and when no longer.
void hunt_ResumeBackgroundHunt();
void hunt_SuspendBackgroundHunt();

void hunt_StartBackgroundPreHunt();
void hunt_OnBackgroundReport(const HuntReport& report);
void hunt_StopBackgroundHunt();  // the report that it waits for will not come
void hunt_ResetBackgroundContext();
