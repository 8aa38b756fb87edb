#include "trunking/calls/callRetry.h"

#include <utility>

#include "cp/task/stunKill.h"
#include "pers/core/callArbiter.h"
#include "pers/interface/callMessages.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/hunting/huntController.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/terminalEvents.h"

struct ActivityClient {
    SlotClient slot;
    void (*notify)(TrunkActivityResult result);
    ActivityPurpose purpose;
    bool deleteWhenReleased;
    ActivityClient* next;

    bool active;  // it has a request:
    TrunkPriority priority;
    uint16_t attempts;
    uint16_t retryIntervalSeconds;
    bool allowWhenBarred;
    bool (*start)();
    uint64_t waitsToMs;  // behind the end of a call for help; 0: for as long as it takes
};

namespace {

// For the signalling to say that it has begun. On DMR that waits for a message that is on the air.
constexpr uint32_t SETUP_MS = 500;
constexpr uint32_t CLEARING_MS = 4000;
constexpr uint32_t CANCEL_MS = 5000;  // for others to be told that a call for help is over
constexpr uint8_t MOST_DIVERSIONS = 5;

enum : int {
    ERROR_NO_NOTIFY = 90,
    ERROR_NO_START = 152,
    ERROR_EVENT = 162,
    ERROR_SECOND_GRANT = 285,
    ERROR_START_WHILE_RUNNING = 325,
    ERROR_RELEASE_WHILE_IDLE = 344,
};

enum RetryState : uint8_t {
    RETRY_IDLE,
    RETRY_ATTEMPT,
    RETRY_IN_PROGRESS,
    RETRY_WAIT,
    RETRY_ENDING,
    RETRY_DONE,
    RETRY_MOVES,  // to the next signalling
    RETRY_STATES,
};
enum RetryEvent : uint8_t {
    ON_START,
    ON_RELEASE,
    ON_SUCCESS,
    ON_SETUP,
    ON_FAILURE,
    ON_REFUSAL,
    ON_CANCEL,
    ON_TIMER,
    ON_RESET,
    ON_MOVE,
    RETRY_EVENTS,
};

constinit struct {
    ActivityClient* clients;
    ActivityClient* current;
    ActivityClient* pending;  // has the radio, and waits for service
    ActivityClient* awaited;  // the user is told that it waits for a less urgent one to end

    Machine machine;
    SoftTimer* timer;
    uint32_t timerRun;  // an expiry may have been overtaken
    uint16_t attemptsLeft;
    TrunkActivityResult result;
    bool isAnswered;   // the signalling has told something of this attempt
    bool hasGivenWay;  // to a more urgent one
    bool asksAgain;    // a call for help that gave way to a call that came just then
    uint8_t diversions;
} self{};

// --- Clients

ActivityClient* clientOf(const uintptr_t* argument) {
    return reinterpret_cast<ActivityClient*>(*argument);
}

void announce(ActivityClient* client) {
    const bool waited = std::exchange(self.awaited, client) != nullptr;
    const bool waits = client != nullptr;
    if (waits != waited) pers_Post(PreemptNotice{.begins = waits});
}

void deleteClient(ActivityClient* client) {
    ActivityClient** link = &self.clients;
    while (*link != client) link = &(*link)->next;
    *link = client->next;
    if (self.pending == client) self.pending = nullptr;
    if (self.awaited == client) announce(nullptr);
    pers_PostSlotUnregister(&client->slot,
                            [](const uintptr_t* argument) { osHeap_Free(clientOf(argument)); });
}

// The module may ask again as soon as it is told.
void endRequest(ActivityClient* client, TrunkActivityResult result) {
    const auto notify = client->notify;
    client->active = false;
    if (self.pending == client) self.pending = nullptr;
    pers_PostSlotRelease(&client->slot);
    if (client->deleteWhenReleased) deleteClient(client);
    notify(result);
    if (self.awaited == client && !callMgr_HasRequest(client)) announce(nullptr);
}

void callMgr_EndActivity(TrunkActivityResult result) {
    announce(nullptr);
    if (ActivityClient* client = std::exchange(self.current, nullptr)) endRequest(client, result);
}

bool waitsForService() { return !sigRec_IsActiveInService() && callMgr_IsUnseenActivity(); }

// --- The machine

void step(RetryEvent event) { machine_Step(self.machine, event); }

void finish(RetryEvent event, TrunkActivityResult result) {
    self.result = result;
    step(event);
}

void stopTimer() {
    self.timerRun++;
    osTimer_Stop(self.timer);
}

// No signalling knows of the request any more, and could say so.
void tellEnd(TrunkEvent event, TermClearReason reason) {
    callMgr_TermPostProgressA({trunkAddr_Join(tcfg_GetOwnAddressParts()), reason});
    callMgr_OnEvent(event);
}

bool endMoving(TrunkEvent event, TermClearReason reason) {
    if (!callMgr_IsActivityMoving()) return false;
    tellEnd(event, reason);
    return true;
}

void onTimer(uint32_t run) {
    if (run != self.timerRun || endMoving(TRUNK_EVENT_NO_SERVICE, TERM_CLEAR_NO_SERVICE)) return;
    step(ON_TIMER);
}

void rest() {
    stopTimer();
    self.result = TRUNK_ACTIVITY_FAILED;
}

void attempt() {
    stopTimer();
    self.isAnswered = false;
    self.attemptsLeft--;
    self.result = TRUNK_ACTIVITY_FAILED;
    if (sigRec_GetActiveIndication() && !self.current->allowWhenBarred) {
        return finish(ON_REFUSAL, TRUNK_ACTIVITY_REFUSED);
    }
    // The next signalling is just starting. An emergency asks it by itself.
    const bool hasSignalling = callMgr_IsRunning() || callMgr_IsStopPending();
    const bool mayWait = self.current->priority != TRUNK_PRIORITY_EMERGENCY_CALL;
    if (!hasSignalling && mayWait) return step(ON_MOVE);
    if (waitsForService() || !self.current->start()) return step(ON_FAILURE);
    osTimer_Start(self.timer, SETUP_MS);
}

void waitForNext() {
    stopTimer();
    // The last signalling had begun it, and this one doesn't know it.
    const bool isForgotten = !self.isAnswered && tcfg_GetCallPhase() == CALL_PHASE_OUTGOING;
    if (isForgotten) tellEnd(TRUNK_EVENT_FAILED, TERM_CLEAR_UNSPECIFIED);
    if (self.attemptsLeft == 0) return finish(ON_REFUSAL, TRUNK_ACTIVITY_FAILED);
    osTimer_Start(self.timer, self.current->retryIntervalSeconds * 1000);
}

bool isInAnothersCall() { return callMgr_HasCall() && !tcfg_IsOutgoingPhase(); }

// A call that came before the signalling had this request isn't declined, or left. The request may
// have led into another one, though, and the end of an emergency ends any call for the user.
bool leavesCallAlone() {
    const bool isEmergency = self.current->priority == TRUNK_PRIORITY_EMERGENCY_CALL;
    return isInAnothersCall() && !self.isAnswered && !isEmergency;
}

void clearDown() {
    stopTimer();
    if (leavesCallAlone()) return step(ON_TIMER);
    osTimer_Start(self.timer, CLEARING_MS);
    callMgr_OpClear();
}

// Whoever is told of it doesn't wait for service forever.
void move() {
    stopTimer();
    self.attemptsLeft++;  // the one that was under way doesn't count
    if (!callMgr_IsUnseenActivity()) osTimer_Start(self.timer, hunt_TimeLeft());
}

void done() {
    const TrunkActivityResult result = self.result;
    step(ON_RESET);
    if (std::exchange(self.asksAgain, false)) {
        return pers_PostSlotStepAside(&std::exchange(self.current, nullptr)->slot);
    }
    callMgr_EndActivity(result);
}

constexpr uint8_t IGNORE = MACHINE_IGNORE, ERROR = MACHINE_ERROR, FATAL = MACHINE_FATAL;
// clang-format off
constexpr uint8_t next[RETRY_STATES][RETRY_EVENTS] = {
    // start, release, success, set-up, failure, refusal, cancel, timer, reset, move
    {RETRY_ATTEMPT, IGNORE, IGNORE, IGNORE, IGNORE, IGNORE, IGNORE, ERROR, FATAL, IGNORE},  // idle
    {ERROR, RETRY_ENDING, RETRY_DONE, RETRY_IN_PROGRESS, RETRY_WAIT, RETRY_DONE, IGNORE,
     RETRY_WAIT, FATAL, RETRY_MOVES},  // attempt
    {ERROR, RETRY_ENDING, RETRY_DONE, IGNORE, RETRY_WAIT, RETRY_DONE, RETRY_DONE, ERROR,
     FATAL, RETRY_MOVES},  // in progress
    {ERROR, RETRY_DONE, RETRY_DONE, ERROR, IGNORE, RETRY_DONE, IGNORE, RETRY_ATTEMPT,
     FATAL, RETRY_MOVES},  // wait
    {ERROR, IGNORE, RETRY_DONE, RETRY_ENDING, RETRY_DONE, RETRY_DONE, RETRY_DONE, RETRY_DONE,
     FATAL, IGNORE},  // ending
    {FATAL, FATAL, FATAL, FATAL, FATAL, FATAL, FATAL, FATAL, RETRY_IDLE, FATAL},  // done
    {RETRY_ATTEMPT, ERROR, RETRY_DONE, IGNORE, RETRY_DONE, RETRY_DONE, RETRY_DONE, ERROR,
     FATAL, IGNORE},  // moves
};
// clang-format on
constexpr MachineAction entered[] = {rest, attempt, stopTimer, waitForNext, clearDown, done, move};
constexpr MachineTable retry = machine_Table(next, entered, ERROR_EVENT);

bool isRunning() { return self.machine.table && self.machine.state != RETRY_IDLE; }

// --- What the arbiter says

bool needsNoAir(TrunkPriority priority) {
    return priority == TRUNK_PRIORITY_HOME_ASSIGNMENT ||
           priority == TRUNK_PRIORITY_IDLE_BEARER_SWITCH;
}

void begin(ActivityClient* client) {
    self.current = client;
    if (needsNoAir(client->priority) || client->priority == TRUNK_PRIORITY_BEARER_SWITCH) {
        client->start();
        return callMgr_EndActivity(TRUNK_ACTIVITY_DONE);
    }
    if (isRunning()) {
        sysErr_Record(ERROR_START_WHILE_RUNNING, self.machine.state, true);
        return;
    }
    self.attemptsLeft = client->attempts;
    self.hasGivenWay = self.asksAgain = false;
    self.diversions = 0;
    step(ON_START);
}

// A client that has been deleted may still be called, until the arbiter has heard of it.
ActivityClient* askingClient(const uintptr_t* argument) {
    ActivityClient* client = clientOf(argument);
    return callMgr_IsClientValid(client) && client->active ? client : nullptr;
}

void onGrant(const uintptr_t* argument) {
    ActivityClient* client = askingClient(argument);
    if (!client) return;
    // It has withdrawn a request and made another in a moment. The first grant has begun that one.
    if (client == self.current && isRunning()) return;
    // A site out of reach has kept it waiting. By now its user doesn't expect to be put through.
    if (client->waitsToMs != 0 && osClock_Milliseconds() > client->waitsToMs)
        return endRequest(client, TRUNK_ACTIVITY_NO_TURN);
    if (self.current) sysErr_Record(ERROR_SECOND_GRANT, self.current->priority, client->priority);
    if (!waitsForService()) return begin(client);
    self.pending = client;
}

void onPreempt(const uintptr_t* argument) {
    ActivityClient* client = askingClient(argument);
    if (!client) return;
    if (client == self.pending) {  // nothing has become of it yet, so it waits on
        self.pending = nullptr;
        return pers_PostSlotStepAside(&client->slot);
    }
    const bool isCurrent = client == self.current;
    if (isCurrent) self.hasGivenWay = true;
    const bool isLost = isCurrent && client->priority == TRUNK_PRIORITY_EMERGENCY_CALL &&
                        isInAnothersCall() && !self.isAnswered;
    callMgr_ReleaseActivity(client);
    self.asksAgain = isLost && self.current == client;
}

void onQueued(const uintptr_t* argument) {
    ActivityClient* client = askingClient(argument);
    if (!client || needsNoAir(client->priority)) return;
    // To tell others that a call for help is over takes a moment.
    const bool isMomentary =
        callMgr_HeldPriority() == TRUNK_PRIORITY_EMERGENCY_STATUS && !emerg_IsActive();
    if (!isMomentary) return endRequest(client, TRUNK_ACTIVITY_NO_TURN);
    if (client->priority == TRUNK_PRIORITY_CALL && client->waitsToMs == 0)
        client->waitsToMs = osClock_Milliseconds() + CANCEL_MS;
}

void onService(bool inService) {
    if (!inService) return;
    if (self.current) return callMgr_ResumeActivity();
    if (self.pending) begin(std::exchange(self.pending, nullptr));
}

}  // namespace

ActivityClient* callMgr_RegisterClient(void (*notify)(TrunkActivityResult result),
                                       ActivityPurpose purpose) {
    if (!notify) {
        sysErr_Record(ERROR_NO_NOTIFY);
        return nullptr;
    }
    auto* client = new (osHeap_Alloc(sizeof(ActivityClient)))
        ActivityClient{.notify = notify, .purpose = purpose, .next = self.clients};
    self.clients = client;
    pers_RegisterSlotClient(&client->slot, onGrant, onPreempt, onQueued,
                            reinterpret_cast<uintptr_t>(client));
    return client;
}

void callMgr_UnregisterClient(ActivityClient** handle) {
    ActivityClient* client = std::exchange(*handle, nullptr);
    if (!callMgr_IsClientValid(client)) return;
    if (client != self.current) return deleteClient(client);
    client->deleteWhenReleased = true;
    callMgr_ReleaseActivity(client);
}

bool callMgr_IsClientValid(const ActivityClient* client) {
    for (const ActivityClient* known = self.clients; known; known = known->next) {
        if (known == client) return true;
    }
    return false;
}

bool callMgr_HasRequest(const ActivityClient* client) {
    return callMgr_IsClientValid(client) && client->active;
}

bool callMgr_MayWork(const ActivityClient* client) {
    return (client && client->purpose == ACTIVITY_OF_RADIO) || !radioSvc_IsStunnedOrKilled();
}

bool callMgr_RequestActivity(TrunkPriority priority, ActivityClient* client, bool (*start)(),
                             uint16_t extraAttempts, uint16_t retryIntervalSeconds,
                             bool allowWhenBarred) {
    if (!start) {
        sysErr_Record(ERROR_NO_START, reinterpret_cast<uintptr_t>(client), priority);
        return false;
    }
    if (!callMgr_IsClientValid(client) || client->active || !callMgr_MayWork(client)) return false;
    client->active = true;
    client->priority = priority;
    client->attempts = retryIntervalSeconds == 0 ? 1 : extraAttempts + 1;
    client->retryIntervalSeconds = retryIntervalSeconds;
    client->allowWhenBarred = allowWhenBarred;
    client->start = start;
    client->waitsToMs = 0;
    const TrunkPriority held = callMgr_HeldPriority();
    const bool isSeen =
        priority > TRUNK_PRIORITY_LAST_UNSEEN && priority != TRUNK_PRIORITY_EMERGENCY_STATUS;
    if (held != TRUNK_PRIORITY_NONE && held < priority && isSeen) announce(client);
    pers_PostSlotRequest(&client->slot, priority);
    return true;
}

bool callMgr_ReleaseActivity(ActivityClient* client) {
    if (!callMgr_IsClientValid(client)) return false;
    if (client != self.current) {
        if (client->active) endRequest(client, TRUNK_ACTIVITY_CANCELLED);
        return false;
    }
    self.asksAgain = false;
    if (callMgr_EndMovingActivity()) return true;
    if (isRunning()) {
        finish(ON_RELEASE, TRUNK_ACTIVITY_CANCELLED);
    } else {
        sysErr_Record(ERROR_RELEASE_WHILE_IDLE, client->priority);
    }
    return true;
}

void callMgr_WithdrawAwaited() {
    if (self.awaited != self.current) callMgr_ReleaseActivity(self.awaited);
}

bool callMgr_IsActivityAnswered() { return self.isAnswered; }
bool callMgr_HasGivenWay() { return self.hasGivenWay; }

bool callMgr_FollowDiversion() {
    if (!isRunning()) return false;
    const bool isEnding = self.machine.state == RETRY_ENDING;
    if (!isEnding && self.diversions++ < MOST_DIVERSIONS) return true;
    self.isAnswered = false;
    finish(ON_REFUSAL, isEnding ? TRUNK_ACTIVITY_CANCELLED : TRUNK_ACTIVITY_REFUSED);
    return false;
}

TrunkPriority callMgr_HeldPriority() {
    return static_cast<TrunkPriority>(pers_GetSlotHolderPriority());
}

bool callMgr_IsUnseenActivity() {
    const TrunkPriority held = callMgr_HeldPriority();
    return held != TRUNK_PRIORITY_NONE && held <= TRUNK_PRIORITY_LAST_UNSEEN;
}

void callMgr_InitActivity() {
    callMgr_StopActivity();
    self.timer = osTimer_CreateFunction([] { osMsg_Call<onTimer>(TASK_ID_PERS, self.timerRun); });
    machine_Start(self.machine, retry, RETRY_IDLE);
    sigRec_RegisterServiceListener(onService);
}

void callMgr_StopActivity() {
    while (self.clients) deleteClient(self.clients);
    self.current = nullptr;
    self.machine = {};
    if (self.timer) osTimer_Delete(&self.timer);
    sigRec_RemoveServiceListener();
}

template <class Which>
void releaseActivities(Which which) {
    for (ActivityClient* client = self.clients; client;) {
        ActivityClient* following = client->next;
        if (which(client)) callMgr_ReleaseActivity(client);
        client = callMgr_IsClientValid(following) ? following : nullptr;
    }
}

void callMgr_ReleaseAllActivities() {
    releaseActivities([](const ActivityClient*) { return true; });
}

void callMgr_MoveActivities() {
    if (!callPhase_IsConnected(tcfg_GetCallPhase())) {
        const bool isEnding = isRunning() && self.machine.state == RETRY_ENDING;
        if (isEnding) tellEnd(TRUNK_EVENT_CANCELLED, TERM_CLEAR_BY_RADIO);
        step(ON_MOVE);
    }
    releaseActivities([](const ActivityClient* client) {
        const bool isOver = client == self.current && !callMgr_IsActivityMoving();
        return isOver || client->purpose != ACTIVITY_FOR_USERS;
    });
}

bool callMgr_IsActivityMoving() { return isRunning() && self.machine.state == RETRY_MOVES; }

void callMgr_ResumeActivity() {
    if (callMgr_IsActivityMoving() && callMgr_IsRunning() && sigRec_IsActiveInService()) {
        step(ON_START);
    }
}

bool callMgr_EndMovingActivity() { return endMoving(TRUNK_EVENT_CANCELLED, TERM_CLEAR_BY_RADIO); }

void callMgr_OnCallEventForRetry(TrunkEvent event) {
    if (!isRunning()) return;
    if (event != TRUNK_EVENT_INCOMING && !isInAnothersCall()) self.isAnswered = true;
    switch (event) {
        case TRUNK_EVENT_SETUP:
            return step(ON_SETUP);
        case TRUNK_EVENT_CLEARED:
        case TRUNK_EVENT_DATA_SENT:
        case TRUNK_EVENT_STATUS_SENT:
        case TRUNK_EVENT_WILL_CALL_BACK:
        case TRUNK_EVENT_DIVERSION_SET:
        case TRUNK_EVENT_DIVERSION_CANCELLED:
        case TRUNK_EVENT_INCOMING_DIVERSIONS_CANCELLED:
            return finish(ON_SUCCESS, TRUNK_ACTIVITY_DONE);
        case TRUNK_EVENT_FAILED:
        case TRUNK_EVENT_BUSY:
        case TRUNK_EVENT_UNAVAILABLE:
        case TRUNK_EVENT_OUTRANKED:
        case TRUNK_EVENT_NO_SERVICE:
            return finish(ON_FAILURE, TRUNK_ACTIVITY_FAILED);
        case TRUNK_EVENT_UNOBTAINABLE:
        case TRUNK_EVENT_NOT_SUPPORTED:
            return finish(ON_REFUSAL, TRUNK_ACTIVITY_REFUSED);
        case TRUNK_EVENT_CANCELLED:
            return finish(ON_CANCEL, TRUNK_ACTIVITY_CANCELLED);
        case TRUNK_EVENT_INCOMING:
        case TRUNK_EVENT_QUEUED:
        case TRUNK_EVENT_RINGING:
        case TRUNK_EVENT_CONNECTED:
        case TRUNK_EVENT_CHANNEL_CHANGED:
        case TRUNK_EVENT_ON_CHANNEL:
        case TRUNK_EVENT_MAY_TALK:
        case TRUNK_EVENT_DIVERTED:
        case TRUNK_EVENT_EMERGENCY_OVER:
            return;
    }
}
