// Another unit or a gateway calls this radio on a DMR control channel (dmrIncoming_): from the
// site's C_AHOY over the user's answer to the grant. In the CP task.
#pragma once
#include "dmr/calls/dmrCallListeners.h"

void dmrIncoming_OnVoiceGrant(const DmrGrant& grant);
void dmrIncoming_OnDataGrant(const DmrGrant& grant);
void dmrIncoming_OnUdt(const DmrUdt& udt);
void dmrIncoming_OnAhoy(const DmrAhoy& ahoy);  // also the one that begins the exchange
void dmrIncoming_OnAck(const DmrAck& ack);

bool dmrIncoming_AcceptOffer(DmrOfferKind kind);
void dmrIncoming_AnswerOffer(DmrOfferKind kind, DmrReason reason);

// The radio's own call has given way to this one. Unless the site hears of that, it goes on calling
// that party, and connects it with nobody.
void dmrIncoming_WithdrawOwnCall(uint32_t called);

void dmrIncoming_AnswerFromCallManager(bool declines);
void dmrIncoming_OnNewSite();
void dmrIncoming_Stop();
