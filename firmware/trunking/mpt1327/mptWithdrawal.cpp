#include "trunking/mpt1327/mptWithdrawal.h"

#include "trunking/codewords/mptParams.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptRequest.h"

namespace {

constexpr uint32_t MOST_SLOTS = 28;  // 3 s

constinit struct {
    MptParty group;  // whom the radio no longer calls for help; ident 0: none
    MptRequestRecord request;
    uint32_t slots;  // none passes while the radio looks for its site: it is told afterwards
} self{};

bool isUnderWay() {
    return self.request.state != MPT_REQUEST_CLOSED && self.request.state != MPT_REQUEST_GIVEN_UP;
}

// What requests and grants in this radio's name say of whom it calls: nothing of another prefix.
MptParty inOwnName(MptParty party) {
    const MptParty own = mpt_OwnParty();
    if (party.ident == 0 || party.prefix == own.prefix) return party;
    return {own.prefix, MPT_IDENT_OTHER_PREFIX};
}

void withdrawFrom(MptParty party) {
    const MptParty own = mpt_OwnParty();
    self.request = mpt_InitRequest(
        MPT_CLASS_CANCEL, mpt_GetRequestRepeats(), MPT_KIND_RQX,
        {.txPfix = own.prefix, .txIdent1 = inOwnName(party).ident, .txIdent2 = own.ident});
    self.slots = 0;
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
    if (inOwnName(self.group) != inOwnName(group)) return;
    mpt_CloseRequest(&self.request);
    self.group = {};
}

void mpt_WithdrawFromCallTo(MptParty called) { withdrawFrom(called); }
void mpt_WithdrawAnswer() { withdrawFrom({mpt_OwnParty().prefix, MPT_IDENT_SITE}); }

void mpt_OnWithdrawalSlot() {
    if (!isUnderWay()) return;
    const bool isAnswered = self.request.tries != 0 && isAnswer(mpt_Received());
    if (isAnswered || ++self.slots > MOST_SLOTS) return mpt_CloseRequest(&self.request);
    mpt_RequestSlotStep(&self.request);
}

bool mpt_IsInvitationValid(MptParty group, bool isInOwnName) {
    if (group != (isInOwnName ? inOwnName(self.group) : self.group)) return true;
    if (isInOwnName && !isUnderWay()) withdrawFrom(self.group);
    return !isUnderWay();
}
