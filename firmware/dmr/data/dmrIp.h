// The radio as a host on a tier III system (dmrData_): an IP interface whose packets go to the
// system's gateway, in a data call that is made when there is something to send. In the network
// task; these operations post to it.
#pragma once
#include "dmr/data/dataBearer.h"
#include "dmr/mac/dmrMacRx.h"

extern const DataBearerOps dmrData_BearerOps;

void dmrData_ResetConnSlot();  // the manager of the data call has forgotten its clients
void dmrData_OfferHandle(uint32_t sequence);       // the gateway calls
bool dmrData_OnPacket(const DmrReceivedPdu& pdu);  // the MAC's service
