// The signalling that trunked DMR receives: queued like any procedure, traced, parsed by the role
// of its timeslot, and handed to the control channel's modules and to the calls. In the CP task.
#pragma once
#include "dmr/formats/dmrCsbk.h"
#include "dmr/mac/dmrMacRx.h"

bool dmrRx_OnPdu(const DmrReceivedPdu& pdu);  // the MAC's service

DmrTiming dmrRx_LastReference(uint16_t framesLater);  // than the last message that was received

// A grant that came during a call, kept for the time when that call has been left.
void dmrRx_PutHandOver(const DmrGrant& grant);
void dmrRx_WantHandOver();
[[nodiscard]] bool dmrRx_TakeHandOver(DmrGrant* out);  // false unless it is there and wanted
