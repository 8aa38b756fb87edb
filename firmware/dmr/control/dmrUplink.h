// What the calls of trunked DMR send (dmrRaReq_): one request by random access and one direct
// message at a time. A second one isn't queued: its completion hears that the uplink is busy. In
// the CP task.
#pragma once
#include "dmr/control/dmrSig.h"
#include "dmr/formats/dmrCodes.h"
#include "dmr/formats/dmrCsbk.h"

void dmrRaReq_Open();
void dmrRaReq_Close();

// A request that can't start has its done called at once.
void dmrRaReq_Submit(const DmrRandRequest& request, DmrSigDone done);
bool dmrRaReq_IsUnsent();       // whatever the site answers now is still for an earlier request
void dmrRaReq_ValidResponse();  // done is called with DMR_SIG_DONE, unless it is unsent
void dmrRaReq_Cancel();         // done isn't called

// --- Direct messages. A null done: nobody waits for it.

// C_ACKU, in the burst that follows the last received one.
void dmrRaReq_SendAckControl(uint8_t reason, uint32_t address, uint8_t responseInfo);
void dmrRaReq_AnswerWithSystem(uint8_t reason, uint32_t address, DmrSigDone done = nullptr);
void dmrRaReq_AnswerOnChannel(uint8_t reason, uint32_t address, uint16_t channelWord);
DmrAck dmrRaReq_Answer(uint8_t reason, uint32_t address);  // what these two send

void dmrRaReq_SendUdtHeader(const DmrUdt& item);
void dmrRaReq_SendKind45(const DmrUsbd& data, uint16_t channelWord);

// On a payload channel: P_ACKU, and P_MAINT.
void dmrRaReq_SendAck(uint8_t reason, uint32_t address);
void dmrRaReq_SendDisconnect(bool isOwnCall, DmrSigDone done);
