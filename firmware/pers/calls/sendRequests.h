// Where requests to call or to dial arrive: from the user interface, a preset or a serial port.
// Each becomes a call, or a job that sends DTMF, and is answered with SendOutcome. In the task
// PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"

void pers_OnSendRequest283e(const SendRequest& request);        // digits that are dialled
void pers_OnSendRequest1c16(const StoredSendRequest& request);  // a stored call or number
void sdl_OnCommand(const SerialDialRequest& request);

// The record is one of table callDefinition, or a target of table dtmfStatus, as the client's
// notice says; the rest as for callReq_Kind29. False: it says neither, and nothing is sent.
bool pers_SendStoredRequest(const CallClient& client, ChannelEntry channel, uint16_t record,
                            uint8_t level, uint32_t manner);
