// Ambient listening: after a call that asks for it, the radio keys its own transmitter for a time.
// In PERS.
#pragma once
#include "trunking/system/huntCallEvents.h"

void txHold_Arm();
void txHold_OnEvent(TrunkEvent event);
void txHold_OnHoldChange(CallActivity transmitting);
