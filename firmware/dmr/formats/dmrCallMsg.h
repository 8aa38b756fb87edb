// Lists of talk groups, and a group with its name, as the data of a DMR supplementary service: what
// the radio tells its system, and what the system assigns to it. Any task.
#pragma once
#include "trunking/system/signallingOps.h"

// False: the other record holds what there was before the fault.
bool dmrCallMsg_Encode(const GasRequest& request, TrunkDataBlock* block);
bool dmrCallMsg_Decode(const TrunkDataBlock& block, GasRequest* request);
