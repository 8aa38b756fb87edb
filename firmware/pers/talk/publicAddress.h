// Public address: for a while the transmit keys reach a loudspeaker outside instead of the air, one
// at a time. In the task PERS.
#pragma once
#include <cstdint>

bool linkSlot_StartExclusive();  // false: not now
void linkSlot_EndExclusive(bool notify);
void linkSlot_ToggleExclusive();
void linkSlot_EndExclusiveIfIdle();  // or as soon as nobody speaks
bool linkSlot_IsExclusive();
void linkSlot_OnExclusiveTimer();

// For talkKeys. False: the key is one for the air.
bool linkSlot_PressPublic(uint32_t key);
bool linkSlot_ReleasePublic(uint32_t key);
