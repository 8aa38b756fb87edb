// The settings of the trunked system that the radio works on. In the CP task.
#pragma once
#include "trunking/system/trunkAddress.h"

TrunkAddress hunt_GetOwnTrunkAddress();
TrunkScheme hunt_GetNumberingScheme();
// On systems that allow it, the radio takes another address of its own block; gives the argument.
uint32_t hunt_SetOwnAddressValue(uint32_t value);
bool hunt_GetSysParam017D0D();  // the system wants positions
