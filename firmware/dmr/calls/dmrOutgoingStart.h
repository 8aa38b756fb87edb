// The twelve requests that the call manager can make of a DMR site (dmrOutgoing_): each becomes a
// C_RAND, with the data that the site will ask for. In the CP task, in the outgoing phase.
#pragma once
#include "trunking/system/signallingOps.h"

void dmrOutgoing_StartVoiceCall(const CallSetupRequest& call);
void dmrOutgoing_StartPacketData(const CallSetupRequest& call);
void dmrOutgoing_StartDiversion(const ServiceRequest& diversion);
void dmrOutgoing_StartDiversionCancel(uint8_t diversionOptions);
void dmrOutgoing_StartShortData(const ShortDataRequest& message);
void dmrOutgoing_StartStatusData(const TwoPartyRequest& message);
void dmrOutgoing_StartPolling(const AddressedDataRequest& poll);
void dmrOutgoing_StartStatusTransport(const StatusRequest& status);
void dmrOutgoing_StartConfiguredStatus(const StoredAddressRequest& callBack);
void dmrOutgoing_StartSupplementary(const ValueDataRequest& groups);
void dmrOutgoing_StartAppendedData(const GasCallRequest& report);
void dmrOutgoing_StartSystemRequest(const BlockRequest& binding);
