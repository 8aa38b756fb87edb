#include "pers/channel/channelUsers.h"

#include <algorithm>
#include <utility>

#include "cp/transmit/txRequest.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/requestTx.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/messages/alertSend.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"

namespace {

static_assert(CHANNEL_USERS <= REQUESTER_KEY_GENERIC);  // which is nobody's of PERS

constexpr ptrdiff_t MOST_AT_ONCE = 5;
constexpr uint32_t CANCEL_GUARD_MS = 70'000;  // longer than the longest tail, of 65,535 ms
constexpr uint32_t LONGEST_KEPT_MS = 2000;
constexpr uint32_t LONGEST_END_MS = 1000;  // of speech, until it has left the air
constexpr uint32_t NOT_ON_CHANNEL = 0x100;

struct ChannelUser {
    const ChannelUserOps* ops;  // null: free
    uintptr_t owner;
    TxCancel cancel;
    TxRequestHead* queued;  // null: it has been sent
    SoftTimer* timer;
    bool cancelled;
    bool answered;
    bool kept;  // refused, until what stood in its way is gone
};

constinit struct {
    ChannelUser users[CHANNEL_USERS];
    ChannelHooks hooks;
    GateState gate;
    bool hasOnlyReported;
    uint8_t nextUser;                       // in turn: a late answer mustn't find somebody else
    uint8_t serialKey = CHANNEL_USER_NONE;  // who talks for the serial port
    bool serialKeyIsKept;                   // like a user's key, until the radio is on his channel
    uint64_t serialTalkEndedMs;
} self{};

bool isTaken(const ChannelUser& user) { return user.ops != nullptr; }

// The answers of the CP task name a user that may have gone.
ChannelUser* find(uint8_t key) {
    return key < CHANNEL_USERS && isTaken(self.users[key]) ? &self.users[key] : nullptr;
}

// Tells the owner. False: he has given the user back, perhaps to somebody else.
template <class... Reasons>
bool tell(ChannelUser& user, void (*ChannelUserOps::*event)(uint8_t, uintptr_t, Reasons...),
          std::type_identity_t<Reasons>... reasons) {
    user.answered = true;
    if (auto function = user.ops->*event) {
        function(static_cast<uint8_t>(&user - self.users), user.owner, reasons...);
    }
    return isTaken(user) && user.answered;
}

template <class... Reasons>
void tellAndRemove(uint8_t key, void (*ChannelUserOps::*event)(uint8_t, uintptr_t, Reasons...),
                   std::type_identity_t<Reasons>... reasons) {
    ChannelUser* user = find(key);
    if (user && tell(*user, event, reasons...)) pers_ChanUserRemove(key);
}

void releaseKept(uint8_t key) {
    if (self.users[key].kept) tellAndRemove(key, &ChannelUserOps::released);
}

void onTimer(uint8_t key) {
    const ChannelUser* user = find(key);
    if (!user || osTimer_IsRunning(user->timer)) return;
    if (user->kept) return releaseKept(key);
    if (user->cancelled) sysErr_FatalStop(key, user->cancel.txKind);
}
void postTimer(const uintptr_t* key) {
    osMsg_Call<onTimer>(TASK_ID_PERS, static_cast<uint8_t>(*key));
}

void startTimer(uint8_t key, uint32_t ms) {
    ChannelUser& user = self.users[key];
    if (!user.timer) user.timer = osTimer_CreateCallbackArg(postTimer, key);
    osTimer_Start(user.timer, ms);
}

void onRefused(uint8_t key, bool report, uint32_t reasons) {
    ChannelUser* user = find(key);
    if (!user || !tell(*user, &ChannelUserOps::refused, reasons)) return;
    if (!report || !(reasons & TX_REFUSED_PATH_IN_USE)) return pers_ChanUserRemove(key);
    user->kept = true;
    startTimer(key, LONGEST_KEPT_MS);
}

void refuseQueued(uint8_t key) {
    osHeap_Free(std::exchange(self.users[key].queued, nullptr));
    osMsg_Send(TASK_ID_PERS, QueuedTxRefused{.key = key, .reasons = NOT_ON_CHANNEL});
}

bool isOneTooMany(const TxRequestHead& request) {
    return !(request.flags & TX_REQUEST_EMERGENCY) &&
           std::ranges::count_if(self.users, isTaken) > MOST_AT_ONCE;
}

// While a user's talk key is down, its release tells the end.
void tellTalkEnded() {
    if (!linkSlot_AnyBusy()) osMsg_SendEvent(TASK_ID_PERS, NOTICE_TALK_ENDED);
}

void forgetSerialKey(uint8_t user, uintptr_t) {
    if (self.serialKey != user) return;
    self.serialKey = CHANNEL_USER_NONE;
    tellTalkEnded();
}
void tellTalkRefused() { pers_Post(TalkKeyNotice{.source = TALK_KEY_NONE, .value = KEY_REFUSED}); }

void sendIdentity(bool behindSpeech) {
    uint8_t user;
    alertReq_Send(TALK_KEY_ACCESSORY, behindSpeech, &user, linkSlot_TalkChannel());
}

// Receivers that wait for a tone burst hear nobody without it, and others show who talks.
void beginSpeech(uint8_t, uintptr_t) {
    rxCall_OnSpeech();
    uint8_t user;
    if (cpSvcLink_IsKeyRecord(1) || cpSvcLink_IsKeyRecord(2)) {
        cpSvcLink_Transmit(false, SIBT_BEFORE_SPEECH, &user);
    } else {
        sendIdentity(false);
    }
}
constexpr ChannelUserOps serialKeyOps = {
    .accepted = beginSpeech,
    .refused =
        [](uint8_t user, uintptr_t owner, uint32_t) {
            tellTalkRefused();
            forgetSerialKey(user, owner);
        },
    .ended = forgetSerialKey,
    .aborted = [](uint8_t user, uintptr_t owner, uint32_t) { forgetSerialKey(user, owner); },
};

}  // namespace

void pers_ChanUserInit(const ChannelHooks& hooks) { self.hooks = hooks; }

uint8_t pers_ChanUserAlloc(uintptr_t owner, const ChannelUserOps& ops) {
    for (uint8_t i = 0; i < CHANNEL_USERS; i++) {
        const uint8_t key = self.nextUser;
        self.nextUser = (key + 1) % CHANNEL_USERS;
        ChannelUser& user = self.users[key];
        if (isTaken(user)) continue;
        user = {.ops = &ops, .owner = owner, .timer = user.timer};
        return key;
    }
    sysErr_FatalStop(owner, CHANNEL_USERS);
}

void pers_ChanUserSetRequest(uint8_t user, const TxRequestHead& request) {
    static_cast<TxRequestHead&>(self.users[user].cancel) = request;
    const bool isAlone = std::ranges::count_if(self.users, isTaken) == 1;
    self.hasOnlyReported = request.txKind == TX_KIND_OWN_DATA && (isAlone || self.hasOnlyReported);
}

void pers_ChanUserSendRequest(uint8_t user) {
    ChannelUser* entry = find(user);
    if (!entry) return;
    if (entry->queued || entry->kept) {  // the CP task knows nothing of it
        osHeap_Free(std::exchange(entry->queued, nullptr));
        return osMsg_Send(TASK_ID_PERS, TxEnded{.key = user});
    }
    entry->cancelled = true;
    startTimer(user, CANCEL_GUARD_MS);
    osMsg_Send(TASK_ID_CP, entry->cancel);
}

void pers_ChanUserRemove(uint8_t user) {
    ChannelUser* entry = find(user);
    if (!entry) return;
    if (entry->timer) osTimer_Stop(entry->timer);
    if (entry->queued) osHeap_Free(entry->queued);
    *entry = {.timer = entry->timer};
    if (pers_ChanUserAnyActive()) return;
    if (!self.hooks.isInUse()) self.hooks.cancel();
    emergency_OnNoTransmitter();
    osMsg_SendEvent(TASK_ID_PERS, PERS_CHANNEL_RELEASE);
}

bool pers_ChanUserAnyActive() { return std::ranges::any_of(self.users, isTaken); }
bool pers_ChanUserAnyBut(uint32_t txKind) {
    return std::ranges::any_of(self.users, [txKind](const ChannelUser& user) {
        return isTaken(user) && user.cancel.txKind != txKind;
    });
}

bool pers_ChanHasOnlyReported() { return self.hasOnlyReported; }

void pers_ChanSendOrQueue(uint8_t user, TxRequestHead* request) {
    if (request->kind != MSG_KIND_HEAP_BODY) sysErr_Record(871, request->id, request->kind);
    ChannelAnswer answer = CHANNEL_DENIED;
    if (!isOneTooMany(*request)) {
        answer = self.gate == GATE_HELD ? CHANNEL_COMES : self.hooks.request();
    }
    if (answer == CHANNEL_IS_THERE) return osMsg_SendHeap(TASK_ID_CP, request->id, request);
    self.users[user].queued = request;
    if (answer == CHANNEL_DENIED) return refuseQueued(user);
    self.gate = GATE_HELD;
}

void pers_ChanGateFlush() {
    self.gate = GATE_OPEN;
    for (ChannelUser& user : self.users) {
        TxRequestHead* request = std::exchange(user.queued, nullptr);
        if (request) osMsg_SendHeap(TASK_ID_CP, request->id, request);
    }
}

void pers_ChanGateRelease() {
    self.gate = GATE_OPEN;
    for (uint8_t key = 0; key < CHANNEL_USERS; key++) {
        if (self.users[key].queued) refuseQueued(key);
    }
}

void pers_ChanGateReset() {
    pers_ChanGateRelease();
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
}

GateState pers_ChanGateState() { return self.gate; }

void pers_OnTxAccepted(const TxAccepted& answer) {
    ChannelUser* user = find(answer.key);
    if (user && tell(*user, &ChannelUserOps::accepted)) user->answered = false;  // it goes on
}
void pers_OnTxRefused(const TxRefused& answer) {
    onRefused(answer.key, answer.report != 0, answer.reasons);
}
void pers_OnQueuedTxRefused(const QueuedTxRefused& answer) {
    onRefused(answer.key, false, answer.reasons);
}
void pers_OnTxEnded(const TxEnded& answer) { tellAndRemove(answer.key, &ChannelUserOps::ended); }
void pers_OnTxAborted(const TxAborted& answer) {
    tellAndRemove(answer.key, &ChannelUserOps::aborted, answer.reasons);
}
void pers_OnTxReleased(const TxReleased& answer) {
    tellAndRemove(answer.key, &ChannelUserOps::released);
}

void pers_ChanUserOnScan() {
    for (uint8_t key = 0; key < CHANNEL_USERS; key++) releaseKept(key);
    if (!pers_ChanUserAnyActive()) self.hooks.cancelAndConfirm();
}

void pers_OnTalkPermitNotice(const SerialKey& key) {
    self.serialKeyIsKept = false;
    if (key.pressed == 1 && self.serialKey == CHANNEL_USER_NONE) {
        if (linkSlot_AreAllBlocked()) return tellTalkRefused();
        self.serialKeyIsKept = pers_MakesTalkWait();
        if (self.serialKeyIsKept) return;
        if (emergency_GetKind() == EMERGENCY_KIND_NONE) rxCall_OnLinkSlot();
        reqTx_OnTalkKey();
        self.serialKey = cpReq_SendPlain(0, serialKeyOps, false, false, TX_KIND_USER);
        if (dbGet_IsDmrChannel(linkSlot_TalkChannel())) dmrConv_PostGiveWayToSpeech();
        osMsg_SendEvent(TASK_ID_PERS, NOTICE_TALK_PERMITTED);
        callSess_DropMissedCandidate();
    } else if (key.pressed == 0) {
        if (self.serialKey == CHANNEL_USER_NONE) return tellTalkEnded();
        if (pers_IsChannelActivityOn() && !linkSlot_AnyBusy()) sendIdentity(true);
        pers_EndSerialTalk();
    }
}

void pers_ReplaySerialTalk() {
    if (self.serialKeyIsKept) pers_OnTalkPermitNotice({.pressed = 1});
}

void pers_EndSerialTalk() {
    self.serialKeyIsKept = false;
    const uint8_t user = std::exchange(self.serialKey, CHANNEL_USER_NONE);
    if (user == CHANNEL_USER_NONE) return;
    pers_ChanUserSendRequest(user);
    self.serialTalkEndedMs = osClock_Milliseconds();
    tellTalkEnded();
}

bool pers_IsSerialTalkOn() { return self.serialKey != CHANNEL_USER_NONE; }
bool pers_IsSerialTalkEnding() {
    const bool isNew = osClock_Milliseconds() - self.serialTalkEndedMs < LONGEST_END_MS;
    return isNew && !pers_IsUserTalking() && pers_IsChannelBusy();
}
bool pers_IsUserTalking() { return linkSlot_AnyBusy() || pers_IsSerialTalkOn(); }
