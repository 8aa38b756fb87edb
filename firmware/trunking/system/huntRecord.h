// The settings of the trunked system that the radio works on. In the CP task.
#pragma once
#include "storage/config/paramDb.h"
#include "trunking/system/trunkAddress.h"

TrunkAddress hunt_GetOwnTrunkAddress();
TrunkScheme hunt_GetNumberingScheme();
// On systems that allow it, the radio takes another address of its own block; gives the argument.
uint32_t hunt_SetOwnAddressValue(uint32_t value);
bool hunt_GetSysParam017D0D();  // the system wants positions

// The system's n-th record of the table that has this key. 0xFFFF: there is none.
uint16_t hunt_FindSystemTableRecord(ParamField key, uint16_t n);
