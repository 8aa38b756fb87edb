// Packets in a trunked DMR data call (dmrSd_): IP, short data and statuses go out one at a time,
// each with one result; short data that come in go to the call manager. In the CP task.
#pragma once
#include "dmr/mac/dmrMacRx.h"
#include "trunking/system/signallingOps.h"

enum DmrSdForm : uint32_t {
    DMR_SD_SHORT_DATA,
    DMR_SD_DEFINED_DATA,
    DMR_SD_STATUS,
    DMR_SD_IP_PACKET
};
enum DmrSdOptions : uint8_t {  // a request's sizeClass: a rate, and the others added to it
    DMR_SD_RATE_1_2 = 0,
    DMR_SD_RATE_3_4 = 1,
    DMR_SD_RATE_1 = 2,
    DMR_SD_RATE = 3,
    DMR_SD_CONFIRMED = 4,
    DMR_SD_COMPRESSED = 8,
};
enum DmrSdResult : uint32_t {
    DMR_SD_SENT = 0,
    DMR_SD_NOT_CONFIRMED = 1,
    DMR_SD_NOTHING_TO_SEND = 3,
    DMR_SD_FAILED = 4,
    DMR_SD_CANCELLED = 5,
    DMR_SD_WITHDRAWN = 6,
};

void dmrSd_Start();  // the radio joins a data call
void dmrSd_Stop();

// Frees the data. The result goes to the call manager, and to the calls' data callback.
void dmrSd_SendRequest(const TerminalDataRequest& request);
void dmrSd_Refuse(const TerminalDataRequest& request, DmrSdResult refusal);

bool dmrSd_OnSlotReceive(const DmrReceivedPdu& pdu);  // the MAC's service
void dmrSd_ClearChannelBusy();  // signalling has come: nobody's packet is on the air
