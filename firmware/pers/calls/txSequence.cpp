#include "pers/calls/txSequence.h"

#include <optional>
#include <utility>

#include "pers/calls/txTurns.h"
#include "pers/channel/activityRequests.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint32_t ACTIVITY_PRIORITY = 8;

enum Phase : uint8_t {
    PHASE_NONE,
    PHASE_TAKES_CHANNEL,
    PHASE_TRANSMITS,
    PHASE_WAITS,
    PHASE_RELEASES,
};

struct Ending {
    CallOutcome outcome;
    CallFailure reason;
    std::optional<CallAnswer> answer;
};

void goOn();

constinit struct {
    SessionKind session;
    const TxSequenceEvents* events;
    Phase phase;
    TxStep next;
    std::optional<Ending> ending;  // once it is known, no further step runs
    uint8_t slot;
    bool hasActivity;
    TimeoutHolder wait{nullptr, [](TimeoutHolder*) { goOn(); }};
} self{};

void post(PersEvent event) { osMsg_SendEvent(TASK_ID_PERS, event); }

// Its slot may be somebody else's before the event arrives.
void postLoss(PersEvent event) {
    if (std::exchange(self.hasActivity, false)) post(event);
}
constexpr ActivityOps activityOps = {
    .active = [](uint8_t, Requester) { post(self.events->active); },
    .aborted = [](uint8_t, uint32_t, Requester) { postLoss(self.events->refused); },
    .finished = [](uint8_t, Requester, Requester) { postLoss(self.events->finished); },
};

// Always by an event, which stands behind all others of this activity.
void release() {
    self.phase = PHASE_RELEASES;
    baseLib_TimeoutCancel(&self.wait);
    constexpr ReleaseCallback callback{
        [](uint8_t, Requester, uintptr_t) { post(self.events->released); }};
    if (std::exchange(self.hasActivity, false)) {
        if (pers_EndChannelActivity(self.slot, REQUESTER_UI, callback)) return;
        sysErr_Record(self.session == SESSION_LOCAL ? 2624 : 879, self.slot);
    }
    post(self.events->released);
}

// A transmission has to end first.
void end(const Ending& ending) {
    if (self.ending) return;
    self.ending = ending;
    if (self.phase == PHASE_TRANSMITS) {
        sigTx_Abort();
    } else if (self.phase != PHASE_RELEASES) {
        release();
    }
}

void report() {
    const uint32_t session = std::exchange(self.session, SESSION_OF_NOBODY);
    const Ending ending = *self.ending;
    txArb_PostTxFinished();
    switch (ending.outcome) {
        case CALL_DONE:
            return osMsg_Send(TASK_ID_PERS,
                              SessionTxDone{.session = session,
                                            .answered = ending.answer.has_value(),
                                            .answer = ending.answer.value_or(CallAnswer{})});
        case CALL_CANCELLED:
            return osMsg_Send(TASK_ID_PERS, SessionTxCancelled{.session = session});
        case CALL_FAILED:
            return osMsg_Send(TASK_ID_PERS,
                              SessionTxFailed{.session = session, .reason = ending.reason});
    }
}

void enter(Phase phase, TxStep next) {
    self.phase = phase;
    self.next = next;
}
void goOn() {
    self.phase = PHASE_NONE;
    self.next();
}

void onActive() {
    if (self.phase == PHASE_TAKES_CHANNEL) goOn();
}
void onLost() {
    if (self.session != SESSION_OF_NOBODY) txSeq_Fail(CALL_NO_CHANNEL);
}
void onReleased() {
    if (self.phase != PHASE_RELEASES) {
        sysErr_Record(1415, self.phase);
        return;
    }
    if (!self.ending) return goOn();
    self.phase = PHASE_NONE;
    report();
}

constexpr MsgRow messages[] = {
    on<PERS_REPLY_ACTIVE, onActive>,   on<PERS_REPLY_REFUSED, onLost>,
    on<PERS_REPLY_FINISHED, onLost>,   on<PERS_REPLY_RELEASED, onReleased>,
    on<PERS_REQUEST_ACTIVE, onActive>, on<PERS_REQUEST_REFUSED, onLost>,
    on<PERS_REQUEST_FINISHED, onLost>, on<PERS_REQUEST_RELEASED, onReleased>,
};

}  // namespace

void txSeq_Begin(SessionKind sessionKind, const TxSequenceEvents& events) {
    if (self.session != SESSION_OF_NOBODY) sysErr_FatalStop(sessionKind, self.session);
    self.session = sessionKind;
    self.events = &events;
    self.ending.reset();
}
SessionKind txSeq_Session() { return self.session; }

bool txSeq_Abort() {
    if (self.session == SESSION_OF_NOBODY) return false;
    end({CALL_CANCELLED});
    return true;
}

void txSeq_TakeChannel(ChannelEntry entry, TxStep next) {
    constexpr BackgroundActivity activity{ACTIVITY_PRIORITY, REQUESTER_UI, true, &activityOps};
    enter(PHASE_TAKES_CHANNEL, next);
    self.hasActivity = true;
    const SubmitResult result = entry == ACT_NO_TARGET
                                    ? pers_SubmitFollowActivity(activity, &self.slot)
                                    : pers_SubmitChannelActivity(activity, entry, &self.slot);
    if (result >= SUBMIT_REFUSED) postLoss(self.events->refused);
}

void txSeq_Transmit(const SignallingItem& item, bool immediate, const SigTxOps* ops, TxStep next) {
    if (!sigTx_Start(item, immediate, ops)) return txSeq_Fail(CALL_SENDER_BUSY);
    enter(PHASE_TRANSMITS, next);
}

void txSeq_Wait(uint32_t ms, TxStep next) {
    enter(PHASE_WAITS, next);
    if (ms == 0) return goOn();
    baseLib_TimeoutArm(&self.wait, ms);
}

void txSeq_ReleaseChannel(TxStep next) {
    self.next = next;
    release();
}

void txSeq_Succeed(const CallAnswer* answer) {
    Ending ending{CALL_DONE};
    if (answer) ending.answer = *answer;
    end(ending);
}
void txSeq_Fail(CallFailure reason) { end({CALL_FAILED, reason}); }

bool txSeq_WaitsFor(TxStep next) { return self.phase == PHASE_WAITS && self.next == next; }

// One that has given up waiting for a free channel has failed.
void txSeq_OnTransmitted(CallOutcome outcome, CallFailure reason) {
    if (self.phase != PHASE_TRANSMITS) return;
    if (!self.ending && outcome == CALL_DONE) return goOn();
    if (!self.ending) self.ending = Ending{CALL_FAILED, reason};
    release();
}

bool txSequence_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
