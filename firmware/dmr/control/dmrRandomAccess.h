// Random access (dmrRa_) on a tier III control channel, ETSI TS 102 361-4: a C_RAND goes out in a
// slot that C_ALOHA has opened, and again after a random wait until it is answered. In the CP task.
#pragma once
#include "dmr/control/dmrSig.h"
#include "dmr/formats/dmrCsbk.h"

enum DmrRaContext : uint8_t { DMR_RA_REGISTRATION, DMR_RA_CALLS };  // each has a request of its own

void dmrRa_Open(DmrRaContext context);
void dmrRa_Close(DmrRaContext context);

// DMR_RA_STARTED: done is called once, unless the request is aborted. Else it isn't.
[[nodiscard]] DmrSigResult dmrRa_Start(const DmrRandRequest& request, DmrSigDone done,
                                       DmrRaContext context);
void dmrRa_OnValidResponse(DmrRaContext context);  // done is called with DMR_SIG_DONE
void dmrRa_EndTime(DmrRaContext context);          // no further attempt; an answer still counts
bool dmrRa_Abort(DmrRaContext context);            // true: a request was under way
bool dmrRa_IsActive(DmrRaContext context);
bool dmrRa_HasNotBegun(DmrRaContext context);  // active, but the site can't know of it
bool dmrRa_IsUnsent(DmrRaContext context);     // nor, while it is on the air, have answered it
bool dmrRa_IsAnswerDue(DmrRaContext context);  // it is on the air, or has just been

void dmrRa_OnAloha(const DmrMsg& aloha, uint16_t channelWord);
void dmrRa_OnControlPdu();  // each one counts as a slot
void dmrRa_SetBackoffIndex(uint8_t index);
void dmrRa_ResetAlohaParams();
void dmrRa_ResetAll();
uint32_t dmrRa_ResponseWaitMs();  // as the site has announced it
