#include "trunking/mpt1327/mptRequest.h"

#include <utility>

#include "platform/BaseLibrary/numbers.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/system/huntRecord.h"

namespace {

enum BlockMode : uint8_t { BLOCKS_NOTHING, BLOCKS_PARTY, BLOCKS_ALL };

constinit struct {
    BlockMode blockMode;
    MptRequestParties blocked;
} self{};

void block(BlockMode mode) {
    if (self.blockMode != BLOCKS_ALL) self.blockMode = mode;
    mpt_StartTimerSeconds(MPT_TIMER_BLOCK, hunt_BlockedSeconds());
}

bool isBlocked(const MptRequestRecord& request) {
    return self.blockMode == BLOCKS_ALL ||
           (self.blockMode == BLOCKS_PARTY && request.parties == self.blocked);
}

bool maySend(const MptRequestRecord& request, const MptAlohaFrame& frame) {
    if (frame.frameLength == 0 || !mpt_IsChannelConfirmed() || mpt_IsSiteInDoubt()) return false;
    const bool isEmergency = request.requestClass == MPT_CLASS_EMERGENCY;
    if (!isEmergency && (!frame.addressesRadio || isBlocked(request))) return false;
    return !frame.ackPending && (request.requestClass & frame.inviteMask);
}

// True: this slot is the request's.
bool advance(MptRequestRecord* request, const MptAlohaFrame& frame) {
    switch (request->state) {
        case MPT_REQUEST_CLOSED:
        case MPT_REQUEST_GIVEN_UP:
            return false;
        case MPT_REQUEST_NEW:
            request->state = MPT_REQUEST_AWAITS_SLOT;
            return true;
        case MPT_REQUEST_AWAITS_ANSWER:
            if (++request->waitCount <= frame.waitSlots) return false;
            if (request->tries >= request->maxTries) {
                request->state = MPT_REQUEST_GIVEN_UP;
                return false;
            }
            request->state = MPT_REQUEST_AWAITS_SLOT;
            break;
        case MPT_REQUEST_AWAITS_SLOT:
            break;
    }
    if (frame.frameSlot == 1 && frame.frameLength != 0) {
        request->chosenSlot = static_cast<uint8_t>(baseLib_RandomRange(1, frame.frameLength));
    }
    if (request->chosenSlot != frame.frameSlot) return false;
    request->chosenSlot = 0;
    return true;
}

}  // namespace

MptRequestRecord mpt_InitRequest(MptRequestClass requestClass, uint8_t maxTries,
                                 MptMessageKind message, const MptFields& fields) {
    return {.state = MPT_REQUEST_NEW,
            .requestClass = requestClass,
            .requestCodeword = mpt_BuildCodeword(message, fields),
            .parties = {fields.txPfix, fields.txIdent1, fields.txIdent2},
            .maxTries = maxTries};
}

bool mpt_RequestSlotStep(MptRequestRecord* request) {
    const MptAlohaFrame& frame = mpt_AlohaFrame();
    if (!advance(request, frame) || !maySend(*request, frame)) return false;
    mpt_QueueCodeword(request->requestCodeword);
    mpt_TransmitQueued(MPT_TX_CONTROL);
    request->state = MPT_REQUEST_AWAITS_ANSWER;
    request->waitCount = 0;
    request->tries++;
    mpt_AfterAnswer();
    return true;
}

void mpt_BlockCalledParty(const MptRequestParties& parties) {
    self.blocked = parties;
    block(BLOCKS_PARTY);
}
void mpt_BlockAllRequests() { block(BLOCKS_ALL); }
void mpt_EndRequestBlock() { self = {}; }
