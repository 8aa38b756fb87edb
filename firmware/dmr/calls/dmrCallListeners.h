// Who hears how a trunked DMR call stands (dmrCall_), and who is offered the calls that come in. In
// the CP task, where the listeners run too; other tasks use the posts.
#pragma once
#include "dmr/calls/dmrCall.h"

enum DmrCallNotice : uint32_t {
    DMR_NOTICE_JOINED,
    DMR_NOTICE_ENDED,
    DMR_NOTICE_FAILED,
    DMR_NOTICE_NOT_STARTED,
};
// The call is over, one way or another.
inline bool dmrCall_IsOfferKindValid(DmrCallNotice notice) { return notice != DMR_NOTICE_JOINED; }
using DmrStateListener = void (*)(DmrCallNotice notice);
void dmrCall_AddStateListener(DmrStateListener listener);
void dmrCall_RemoveStateListener(DmrStateListener listener);
void dmrCall_NotifyState(DmrPhaseEvent event);

using DmrDataCallback = void (*)(uint32_t result);  // of a packet that was to be sent
void dmrCall_SetDataCallback(DmrDataCallback callback);
void dmrCall_ClearDataCallback();
void dmrCall_CallDataCallback(uint32_t result);

enum DmrOfferKind : uint32_t {
    DMR_OFFER_VOICE_REQUEST = 0,  // dmrCall_LastRequest has these two
    DMR_OFFER_DATA_REQUEST = 1,
    DMR_OFFER_VOICE_GRANT = 3,  // dmrCall_PendingCall these
    DMR_OFFER_DATA_GRANT = 4,
};
inline bool dmrCall_IsRequestOffer(DmrOfferKind kind) { return kind <= DMR_OFFER_DATA_REQUEST; }
enum DmrOfferedCall : uint32_t {
    DMR_OFFERS_VOICE,
    DMR_OFFERS_DATA,
    DMR_OFFERS_AMBIENT_LISTENING,
    DMR_OFFERS_WHAT_MAY_BE_OVER,  // a group's call; the user knows nothing of it
};
using DmrOfferListener = void (*)(DmrOfferedCall call, TrunkAddress party, uint32_t sequence);
void dmrCall_AddOfferListener(DmrOfferListener listener);
void dmrCall_RemoveOfferListener(DmrOfferListener listener);
void dmrCall_OfferCall(DmrOfferKind kind, DmrOfferedCall call, uint32_t party);
// These two also keep what they offer.
void dmrCall_OfferRequest(const DmrAhoy& request, bool isData);
void dmrCall_OfferGrant(const DmrGrant& grant, uint32_t party);

// Only the newest offer counts. An answer declines it: as refused, or as not supported.
bool dmrCall_AcceptOffer(uint32_t sequence);
void dmrCall_AnswerOffer(uint32_t sequence, bool refuse);

void dmrCall_ClearListeners();

// --- From any task

void dmrCall_PostAddStateListener(DmrStateListener listener);
void dmrCall_PostRemoveStateListener(DmrStateListener listener);
void dmrCall_PostAddOfferListener(DmrOfferListener listener);
void dmrCall_PostAnswerOffer(uint32_t sequence, bool refuse);
void dmrCall_PostSetDataCallback(DmrDataCallback callback);
void dmrCall_PostClearDataCallback();
