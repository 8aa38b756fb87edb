#include "pers/calls/txTurns.h"

#include <utility>

#include "pers/calls/replyTx.h"
#include "pers/calls/requestTx.h"
#include "pers/calls/txSequence.h"

namespace {

constinit struct {
    SessionKind waiting;
    SignallingItem item;  // of a request
    const SigTxOps* ops;
} self{};

void txArb_OnTxFinished() {
    if (self.waiting == SESSION_OF_NOBODY || !txArb_IsIdle()) return;
    const SessionKind sessionKind = std::exchange(self.waiting, SESSION_OF_NOBODY);
    if (sessionKind == SESSION_LOCAL) return reqTx_Start(self.item, self.ops);
    replyTx_Start(sessionKind);
}

void dropWaiting() {
    const SessionKind dropped = std::exchange(self.waiting, SESSION_OF_NOBODY);
    if (dropped == SESSION_OF_NOBODY) return;
    osMsg_Send(TASK_ID_PERS, SessionTxCancelled{.session = dropped});
}

void txArb_Try(SessionKind sessionKind) {
    dropWaiting();
    self.waiting = sessionKind;
    if (!txSeq_Abort()) txArb_OnTxFinished();
}

}  // namespace

void txArb_StartRequest(const SignallingItem& item, const SigTxOps* ops) {
    self.item = item;
    self.ops = ops;
    txArb_Try(SESSION_LOCAL);
}
void txArb_StartReply(SessionKind sessionKind) { txArb_Try(sessionKind); }

bool txArb_IsBusyFor(SessionKind sessionKind) {
    return self.waiting == sessionKind || txSeq_Session() == sessionKind;
}
bool txArb_Abort(SessionKind sessionKind) {
    if (self.waiting != sessionKind) return txSeq_Session() == sessionKind && txSeq_Abort();
    dropWaiting();
    return true;
}
bool txArb_IsIdle() { return txSeq_Session() == SESSION_OF_NOBODY; }
void txArb_ClearAnswerWait() {
    if (txSeq_Session() == SESSION_LOCAL) reqTx_ClearAnswerWait();
}

void txArb_PostOutcome(CallOutcome outcome, CallFailure reason) {
    osMsg_Call<txSeq_OnTransmitted>(TASK_ID_PERS, outcome, reason);
}
void txArb_PostTxFinished() { osMsg_Call<txArb_OnTxFinished>(TASK_ID_PERS); }
