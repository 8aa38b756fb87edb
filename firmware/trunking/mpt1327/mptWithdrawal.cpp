#include "trunking/mpt1327/mptWithdrawal.h"

#include "trunking/codewords/mptParams.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptRequest.h"
#include "trunking/mpt1327/mptTimers.h"

namespace {

constexpr uint32_t MOST_MS = 3000;  // also for the way to the control channel

constinit struct {
    MptParty group;  // whom the radio no longer calls for help; ident 0: none
    MptRequestRecord request;
} self{};

bool isUnderWay() {
    return self.request.state != MPT_REQUEST_CLOSED && self.request.state != MPT_REQUEST_GIVEN_UP;
}

void withdrawFrom(MptParty party) {
    const MptParty own = mpt_OwnParty();
    const bool isNear = party.prefix == own.prefix;
    self.request = mpt_InitRequest(MPT_CLASS_CANCEL, mpt_GetRequestRepeats(), MPT_KIND_RQX,
                                   {.txPfix = own.prefix,
                                    .txIdent1 = isNear ? party.ident : MPT_IDENT_OTHER_PREFIX,
                                    .txIdent2 = own.ident});
    mpt_StartTimer(MPT_TIMER_WITHDRAWAL, MOST_MS);
}

bool isAnswer(const MptReceived& message) {
    return message.isComplete() && message.rxKind == MPT_KIND_ACK &&
           (message.addrMatch & MPT_MATCH_CALLER) &&
           message.fields.ident1 == self.request.parties.ident1;
}

}  // namespace

void mpt_InitWithdrawal() { self = {}; }

void mpt_NoteHelpOver(MptParty group, bool isSiteTold) {
    self.group = group;
    if (!isSiteTold) withdrawFrom(group);
}

void mpt_ForgetHelp(MptParty group) {
    if (self.group != group) return;
    mpt_EndWithdrawal();
    self.group = {};
}

void mpt_WithdrawFromCallTo(MptParty called) { withdrawFrom(called); }
void mpt_WithdrawAnswer() { withdrawFrom({mpt_OwnParty().prefix, MPT_IDENT_SITE}); }

void mpt_OnWithdrawalSlot() {
    if (!isUnderWay()) return;
    if (self.request.tries != 0 && isAnswer(mpt_Received())) return mpt_EndWithdrawal();
    mpt_RequestSlotStep(&self.request);
}

void mpt_EndWithdrawal() {
    mpt_StopTimer(MPT_TIMER_WITHDRAWAL);
    mpt_CloseRequest(&self.request);
}

bool mpt_IsInvitationValid(MptParty group, bool isInOwnName) {
    if (self.group != group) return true;
    if (isInOwnName && !isUnderWay()) withdrawFrom(group);
    return !isUnderWay();
}
