// A request of this radio on a DMR control channel (dmrOutgoing_), from its C_RAND to the site's
// last word: acknowledgements, questions for appended data, and the grant. In the CP task.
#pragma once
#include <optional>

#include "dmr/calls/dmrAppended.h"
#include "dmr/calls/dmrCallListeners.h"

enum DmrOutgoingItem : uint8_t {
    DMR_ITEM_PARTY,  // digits, or where calls are diverted to
    DMR_ITEM_POSITION,
    DMR_ITEM_DATA,
    DMR_ITEM_GROUPS,
    DMR_ITEM_STATUS,
    DMR_ITEM_IP_ADDRESS,
    DMR_ITEMS,
};
struct DmrOutgoingRequest {
    DmrRandRequest request;
    std::optional<DmrUdt> items[DMR_ITEMS];  // sent each time that the site asks for them
    uint32_t divertedTo;
    uint32_t groups[DMR_MOST_ATTACHED_GROUPS];  // that the site is to attach
    uint8_t groupCount;
};
void dmrOutgoing_Submit(const DmrOutgoingRequest& outgoing);
bool dmrOutgoing_IsIdle();
bool dmrOutgoing_AsksForDataOf(uint32_t party);  // and not only whether a message is taken
bool dmrOutgoing_IsGroupTarget(uint32_t group);  // of the call that is being set up

void dmrOutgoing_OnNewSite();
void dmrOutgoing_OnFadeOver();
void dmrOutgoing_Cancel();
void dmrOutgoing_OnGuardExpiry();
void dmrOutgoing_Stop(bool isMadeAgain);  // by the call manager, at a site of the other protocol
void dmrOutgoing_Reset();

void dmrOutgoing_OnVoiceGrant(const DmrGrant& grant);
void dmrOutgoing_OnDataGrant(const DmrGrant& grant);
void dmrOutgoing_OnUdt(const DmrUdt& udt);
void dmrOutgoing_OnAhoy(const DmrAhoy& ahoy);
void dmrOutgoing_OnAck(const DmrAck& ack);

bool dmrOutgoing_AcceptOffer(DmrOfferKind kind);
void dmrOutgoing_AnswerOffer(DmrOfferKind kind, DmrReason reason);
