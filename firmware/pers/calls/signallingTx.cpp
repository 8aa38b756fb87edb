#include "pers/calls/signallingTx.h"

#include <algorithm>
#include <utility>

#include "cp/transmit/txRequest.h"
#include "pers/calls/callers.h"
#include "pers/calls/txTurns.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/callMessages.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t SHORTEST_RETRY_MS = 500, LONGEST_RETRY_MS = 5000;
constexpr uint32_t ANSWER_MS = 3000, SPREAD_MS = 2000;
constexpr uint32_t MOST_POLITE_MS = 40'000;
constexpr uint32_t LONGEST_CALL_MS = 3000;

enum SigTxState : uint8_t {
    SIGTX_IDLE,
    SIGTX_SENT,
    SIGTX_ACCEPTED,  // refused for now, as somebody transmits
    SIGTX_RETRY_WAIT,
    SIGTX_CANCELLING,
};

void sigTx_Send();
void onRetryDue(TimeoutHolder*);
void onHoldOver(TimeoutHolder*);

constinit struct {
    SigTxState state;
    SignallingItem item;
    bool immediate;
    const SigTxOps* ops;
    uint8_t user;
    bool keepsUser;  // after a refusal, to be told when our own transmission is over
    TimeoutHolder retry{nullptr, onRetryDue};
    TimeoutHolder hold{nullptr, onHoldOver};
    bool holds;
    uint64_t politeUntilMs;
    bool isOverCall;  // of somebody else, which may take the answer
    bool hasWaited;   // for as long as it may: this is the last try
} self{};

void tell(void (*SigTxOps::*event)()) {
    if (self.ops && self.ops->*event) (self.ops->*event)();
}

void giveUserBack() {
    if (std::exchange(self.keepsUser, false)) pers_ChanUserRemove(self.user);
}

void sigTx_Finish(CallOutcome outcome, CallFailure reason = CALL_NO_REASON) {
    self.state = SIGTX_IDLE;
    self.holds = self.hasWaited = false;
    giveUserBack();
    baseLib_TimeoutCancel(&self.retry);
    baseLib_TimeoutCancel(&self.hold);
    txArb_PostOutcome(outcome, reason);
    if (self.item.itemKind == SIGNALLING_ITEM_REPLY) persRxOverride_Reapply();
    tell(&SigTxOps::finished);
}

// --- What the CP task answers

void awaitChannel() {
    if (self.hasWaited) return sigTx_Finish(CALL_CANCELLED);
    self.state = SIGTX_ACCEPTED;
    uint16_t profile;
    if (!std::exchange(self.holds, true) && pers_GetSelectedItem(&profile)) {
        const uint32_t longestMs = paramDb_ReadField(profile_longestWaitSeconds, profile) * 1000;
        const uint32_t politeMs = longestMs == 0 ? MOST_POLITE_MS : longestMs / 2;
        self.politeUntilMs = osClock_Milliseconds() + std::min(politeMs, MOST_POLITE_MS);
        baseLib_TimeoutArm(&self.hold, longestMs);
    }
    pers_PostResultNotice({.result = {JOB_CLEARED, JOB_WAITS_FOR_CHANNEL}});
}

bool isAsked(uint8_t user) {
    return user == self.user && (self.state == SIGTX_SENT || self.state == SIGTX_CANCELLING);
}

void onRefused(uint8_t user, uintptr_t, uint32_t reasons) {
    constexpr uint32_t PASSING = TX_REFUSED_PATH_IN_USE | TX_REFUSED_BUSY |
                                 TX_REFUSED_FOREIGN_SIGNAL | TX_REFUSED_OWN_SIGNAL;
    if (!isAsked(user)) return;
    self.keepsUser = !self.immediate && (reasons & TX_REFUSED_PATH_IN_USE);
    if (self.state == SIGTX_CANCELLING) return sigTx_Finish(CALL_CANCELLED);
    if (self.immediate || !(reasons & PASSING))
        return sigTx_Finish(CALL_FAILED, sigTx_FailureOf(reasons & ~TX_NOT_CHECKED));
    awaitChannel();
}

constexpr ChannelUserOps userOps = {
    .accepted =
        [](uint8_t user, uintptr_t) {
            if (!isAsked(user)) return;
            baseLib_TimeoutCancel(&self.hold);
            // Of one that is being withdrawn its user has heard that it is over.
            const bool isOn = self.state == SIGTX_SENT;
            if (isOn && self.item.itemKind != SIGNALLING_ITEM_REPLY) callSess_OnRequestProgress();
            tell(&SigTxOps::started);
        },
    .refused = onRefused,
    .ended =
        [](uint8_t user, uintptr_t) {
            if (isAsked(user)) sigTx_Finish(self.state == SIGTX_SENT ? CALL_DONE : CALL_CANCELLED);
        },
    .aborted =
        [](uint8_t user, uintptr_t, uint32_t reasons) {
            if (!isAsked(user)) return;
            if (self.state == SIGTX_CANCELLING) return sigTx_Finish(CALL_CANCELLED);
            sigTx_Finish(CALL_FAILED, sigTx_FailureOf(reasons & ~TX_NOT_CHECKED));
        },
    .released =
        [](uint8_t user, uintptr_t) {
            if (user != self.user || !std::exchange(self.keepsUser, false)) return;
            sigTx_Retry(true);
        },
};

// --- The request

TransmitKind txKindOf(SignallingItemKind itemKind) {
    if (itemKind == SIGNALLING_ITEM_REPLY) return TX_KIND_REPLY;
    return itemKind == SIGNALLING_ITEM_EMERGENCY ? TX_KIND_EMERGENCY : TX_KIND_AUTOMATIC;
}

void sigTx_Send() {
    giveUserBack();
    self.state = SIGTX_SENT;
    self.isOverCall = dataMode_IsOn() && dataMode_SinceMs() < LONGEST_CALL_MS;
    tell(&SigTxOps::sending);
    const bool isReply = self.item.itemKind == SIGNALLING_ITEM_REPLY;
    if (isReply) persRxOverride_Reapply();
    self.user = cpReq_SendBlock24(0, userOps, !self.immediate, self.item,
                                  txKindOf(self.item.itemKind), pers_AreBothFlagsSet());
    if (!isReply) callPres_ShowOutgoing(self.item);
}

bool isForHelp() {
    uint16_t profile;
    if (self.item.number >= CALL_LEVEL_NONE || !pers_GetSelectedItem(&profile)) return false;
    return dbGet_CallLevel(dbGet_Signalling(profile), self.item.number).service ==
           SERVICE_WORD_EMERGENCY;
}

// Between two overs a call would cover the beginning of the answer. Where the channel is never
// silent for longer, it goes out in such a pause before it has waited in vain.
void onRetryDue(TimeoutHolder*) {
    const uint64_t nowMs = osClock_Milliseconds();
    const uint64_t answeredMs = dataMode_TalkedMs() + ANSWER_MS;
    if (nowMs >= answeredMs || nowMs >= self.politeUntilMs || isForHelp()) return sigTx_Send();
    baseLib_TimeoutArm(&self.retry,
                       static_cast<uint32_t>(answeredMs - nowMs) + baseLib_Random(SPREAD_MS));
}

// Only the wait is limited: what goes out by now goes out whole. So does what awaits its turn on a
// free channel.
void onHoldOver(TimeoutHolder*) {
    if (self.state == SIGTX_SENT || self.state == SIGTX_RETRY_WAIT) {
        self.hasWaited = true;
    } else {
        sigTx_Abort();
    }
}

}  // namespace

CallFailure sigTx_FailureOf(uint32_t reasons) {
    switch (reasons) {
        case TX_REFUSED_OUT_OF_LOCK:
        case TX_REFUSED_BLOCKED:
        case TX_REFUSED_OUT_OF_BAND:
        case TX_REFUSED_FOREIGN_SIGNAL:
        case TX_REFUSED_OWN_SIGNAL:
        case TX_REFUSED_BUSY:
        case TX_REFUSED_PATH_IN_USE:
        case TX_REFUSED_DISABLED:
        case TX_REFUSED_SENDER_BUSY:
            return CALL_MAY_NOT_TRANSMIT;
        case TX_REFUSED_NO_CHANNEL:
        case TX_REFUSED_BY_DMR:
            return CALL_NO_CHANNEL;
        case TX_REFUSED_NO_SIGNALLING:
        case TX_REFUSED_BAD_NUMBER:
        case TX_REFUSED_EMPTY:
            return CALL_NONE_TO_MAKE;
    }
    return CALL_NO_REASON;
}

bool sigTx_Start(const SignallingItem& item, bool immediate, const SigTxOps* ops) {
    if (sigTx_IsBusy()) return false;
    self.item = item;
    self.immediate = immediate;
    self.ops = ops;
    sigTx_Send();
    return true;
}

bool sigTx_Abort() {
    switch (self.state) {
        case SIGTX_IDLE:
            return false;
        case SIGTX_SENT:
            self.state = SIGTX_CANCELLING;
            tell(&SigTxOps::cancelling);
            pers_ChanUserSendRequest(self.user);
            break;
        case SIGTX_ACCEPTED:
        case SIGTX_RETRY_WAIT:
            sigTx_Finish(CALL_CANCELLED);
            break;
        case SIGTX_CANCELLING:
            break;
    }
    return true;
}

bool sigTx_IsBusy() { return self.state != SIGTX_IDLE; }
bool sigTx_WasOverCall() { return self.isOverCall; }

// All who have waited for the channel would else begin at the same moment.
void sigTx_Retry(bool atOnce) {
    if (self.state != SIGTX_ACCEPTED) return;
    if (atOnce) return sigTx_Send();
    self.state = SIGTX_RETRY_WAIT;
    baseLib_TimeoutArm(&self.retry, std::max(baseLib_Random(LONGEST_RETRY_MS), SHORTEST_RETRY_MS));
}
