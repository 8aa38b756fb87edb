#include "trunking/bearers/bearerSel.h"

#include <algorithm>
#include <utility>

#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "pers/interface/positionMessages.h"
#include "pers/lines/inputFunctions.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "trunking/bearers/beacon.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRecord.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr int ERROR_TOO_MANY_PREFERENCES = 97, ERROR_PREFERENCE_RESULT = 209;
constexpr uint32_t COLLECT_MS = 1000, STEP_MS = 4000, RETRY_MS = 2000;
constexpr uint32_t REGISTERS_MS = 10'000;  // until a site that is in reach takes calls
constexpr uint32_t STARTS_MS = 60'000;     // until a bearer's program is back behind a restart
constexpr uint8_t MOST_RESUME_TRIES = 30;

enum SwitchState : uint32_t {
    SWITCH_IDLE,
    SWITCH_COLLECTING,  // presses of the key
    SWITCH_SUSPENDING,
    SWITCH_LEAVING_AIR,
    SWITCH_RELEASING,
    SWITCH_TAKING,
    SWITCH_RETURNING_TO_AIR,
};

enum SwitchResult : uint32_t {
    RESULT_SWITCHED = 1,
    RESULT_ALREADY_ACTIVE,
    RESULT_BUSY,
    RESULT_BUSY_FOR_USER,
    RESULT_NO_OTHER,
    RESULT_NO_GATE,
    RESULT_UNDONE,
    RESULT_REFUSED,
    RESULT_NOT_RELEASED,
    RESULT_NOT_READY,
};

struct Client {
    Requester requester;
    void (*completion)(SwitchResult result, BearerChoice choice, Requester requester);

    void tell(SwitchResult result, BearerChoice choice) const {
        if (completion) completion(result, choice, requester);
    }
};

void onStepTimer(TimeoutHolder*);
void onWatchTimer(TimeoutHolder*);
void onResumeTimer(TimeoutHolder*);
void onPreferenceTimer(TimeoutHolder*);

constinit struct {
    BearerGate gate;
    bool autoAllowed = true;
    bool autoEnabled;

    SwitchState state;
    BearerChoice active = {BEARER_OWN, BEARER_BY_NOBODY};
    BearerChoice target;
    BearerChoice queued = {BEARER_NONE};
    uint32_t stepBearer;  // whose answer the step waits for
    bool restoring;
    Client user, zone, wisher;  // who waits for the switch
    TimeoutHolder stepTimer = {.callback = onStepTimer};
    TimeoutHolder watchTimer = {.callback = onWatchTimer};

    uint32_t wished = BEARER_NONE;

    ExtBearerSelection remembered;  // the user's choice, while that bearer is away
    bool waitsForHelp;              // and for that bearer's service
    bool wasCutOff;                 // by a restart amid an emergency, and not tried since
    uint8_t resumeTries;
    TimeoutHolder resumeTimer = {.callback = onResumeTimer};

    BoundedList<uint32_t, 10> preferences;  // kinds of networks
    size_t preference;
    bool leavesPlace;  // that has preferred a bearer
    void (*preferencesTaken)();
    TimeoutHolder preferenceTimer = {.callback = onPreferenceTimer};
} self{};

void bearerSel_Request(BearerChoice choice, Client client);
void bearerSel_Enter(SwitchState state);

bool isAutomaticUsable() { return self.autoAllowed || self.autoEnabled; }
bool isRemembering() { return self.remembered.choice.chooser == BEARER_BY_USER; }
bool isSuccess(SwitchResult result) { return result <= RESULT_ALREADY_ACTIVE; }

void sendNotice(SwitchResult result, BearerChoice choice, Requester requester) {
    if (isSuccess(result)) return extBearer_SendNotice(BEARER_IN_USE, 1, choice, requester);
    extBearer_SendNotice(BEARER_SWITCH_FAILED, result, choice, requester);
}

void announceAutomatic() {
    if (!isAutomaticUsable()) self.active.chooser = BEARER_BY_USER;
    // What the user has chosen may not be there yet.
    const uint32_t bearer = isRemembering() ? self.remembered.choice.bearer : self.active.bearer;
    extBearer_SendNotice(isAutomaticUsable() ? BEARER_CHOICE_AUTOMATIC : BEARER_CHOICE_BY_USER, 1,
                         {bearer, self.active.chooser});
}

Client& clientOf(BearerChooser chooser) {
    if (chooser == BEARER_BY_USER) return self.user;
    return chooser == BEARER_BY_ZONE ? self.zone : self.wisher;
}

// --- The steps of a switch

void makeActive(BearerChoice choice) {
    constexpr uint32_t NO_TALK_KEY = 3;
    if (std::exchange(self.active, choice).bearer == choice.bearer) return;
    pers_SetActiveBearer(choice.bearer);
    osMsg_Send(TASK_ID_CP, TalkSourceInUse{.source = NO_TALK_KEY, .bearer = choice.bearer});
    if (bearer_IsOutside(choice.bearer)) {
        osMsg_Call<beacon_Start>(TASK_ID_CP);
    } else {
        osMsg_Call<beacon_Stop>(TASK_ID_CP);
    }
}

void leaveActive() {
    bearerSel_Enter(bearer_IsOutside(self.active.bearer) ? SWITCH_RELEASING : SWITCH_LEAVING_AIR);
}

void takeTarget() {
    bearerSel_Enter(self.target.bearer == BEARER_OWN ? SWITCH_RETURNING_TO_AIR : SWITCH_TAKING);
}

void finish(SwitchResult result, BearerChoice choice) {
    const Client clients[] = {std::exchange(self.user, {}), std::exchange(self.zone, {}),
                              std::exchange(self.wisher, {})};
    self.queued = {BEARER_NONE};
    bearerSel_Enter(SWITCH_IDLE);
    // Whoever has asked may have been told of a failure already; others must know where the radio
    // is.
    if (isSuccess(result) && !self.restoring &&
        std::ranges::none_of(clients, &Client::completion)) {
        sendNotice(result, choice, pers_OwnRequester());
    }
    for (const Client& client : clients) client.tell(result, choice);
}

void tellFailure(SwitchResult result) {
    if (self.target.chooser == BEARER_BY_ZONE || self.restoring) return;
    if (self.queued.bearer != BEARER_NONE && self.queued.chooser == self.target.chooser) return;
    std::exchange(clientOf(self.target.chooser), {}).tell(result, self.target);
}

void arrive() {
    if (self.target.bearer != self.active.bearer) self.restoring = false;
    makeActive(self.target);
    const BearerChoice queued = std::exchange(self.queued, {BEARER_NONE});
    if (queued.bearer == self.active.bearer) makeActive(queued);
    if (queued.bearer != self.active.bearer && extBearer_IsReady(queued.bearer)) {
        self.target = queued;
    } else if (!extBearer_IsReady(self.active.bearer)) {
        tellFailure(RESULT_NOT_READY);
        if (self.active.chooser == BEARER_BY_USER) self.remembered = bearerSel_GetLastingChoice();
        self.target.bearer = BEARER_OWN;
    } else {
        return finish(RESULT_SWITCHED, self.active);
    }
    self.restoring = false;
    leaveActive();
}

void undo() {
    const BearerChoice failed = self.target;
    tellFailure(RESULT_UNDONE);
    if (!std::exchange(self.restoring, true)) {
        self.target = self.active;
    } else if (failed.bearer != BEARER_OWN) {
        self.target.bearer = BEARER_OWN;
    } else {  // there is nothing else to try
        makeActive(failed);
        sendNotice(RESULT_SWITCHED, failed, pers_OwnRequester());
        return finish(RESULT_UNDONE, failed);
    }
    takeTarget();
}

void endStep(bool isDone) {
    baseLib_TimeoutCancel(&self.stepTimer);
    switch (self.state) {
        case SWITCH_IDLE:
        case SWITCH_COLLECTING:
            return;
        case SWITCH_SUSPENDING:
            if (!isDone) return finish(RESULT_REFUSED, self.target);
            if (self.target.bearer != self.active.bearer) return leaveActive();
            makeActive(self.target);  // the place was passed meanwhile
            return finish(RESULT_ALREADY_ACTIVE, self.active);
        case SWITCH_LEAVING_AIR:
            return isDone ? takeTarget() : finish(RESULT_NOT_RELEASED, self.target);
        case SWITCH_RELEASING:
            return takeTarget();
        case SWITCH_TAKING:
        case SWITCH_RETURNING_TO_AIR:
            return isDone ? arrive() : undo();
    }
}

void onGateAnswer(GateStep step, bool isDone) {
    if ((step == GATE_SUSPEND && self.state == SWITCH_SUSPENDING) ||
        (step == GATE_TO_BEARER && self.state == SWITCH_LEAVING_AIR) ||
        (step == GATE_TO_AIR && self.state == SWITCH_RETURNING_TO_AIR)) {
        endStep(isDone);
    }
}

void bearerSel_Enter(SwitchState state) {
    self.state = state;
    const BearerChooser chooser = self.target.chooser;
    baseLib_TimeoutArm(&self.stepTimer, state == SWITCH_COLLECTING ? COLLECT_MS : STEP_MS);
    switch (state) {
        case SWITCH_IDLE:
            baseLib_TimeoutCancel(&self.stepTimer);
            bearerSel_WatchActive();
            return self.gate(GATE_RESUME, BEARER_BY_NONE_YET, nullptr);
        case SWITCH_COLLECTING:
            return;
        case SWITCH_SUSPENDING:
            self.restoring = false;
            if (chooser == BEARER_BY_ZONE) baseLib_TimeoutCancel(&self.stepTimer);
            return self.gate(GATE_SUSPEND, chooser, onGateAnswer);
        case SWITCH_LEAVING_AIR:
            return self.gate(GATE_TO_BEARER, chooser, onGateAnswer);
        case SWITCH_RELEASING:
            self.stepBearer = self.active.bearer;
            extBearer_SetState(self.stepBearer, BEARER_RELEASED);
            if (emerg_IsActive()) endStep(true);  // its answer may take seconds
            return;
        case SWITCH_TAKING:
            self.stepBearer = self.target.bearer;
            self.wasCutOff = false;
            return extBearer_SetState(self.stepBearer, BEARER_TAKEN);
        case SWITCH_RETURNING_TO_AIR:
            return self.gate(GATE_TO_AIR, chooser, onGateAnswer);
    }
}

// --- What zones prefer

uint32_t extBearer_FindForKind(uint32_t kind) {
    if (kind == BEARER_ANY && isAutomaticUsable()) return BEARER_ANY;
    const uint32_t foremost = extBearer_FindReady(NETWORK_KIND_FOREMOST);
    if (foremost != BEARER_NONE || kind == 0) return foremost;
    return extBearer_FindReady(kind);
}

void releaseZones() {
    if (const auto taken = std::exchange(self.preferencesTaken, nullptr)) taken();
}

void onPreferenceResult(SwitchResult result, BearerChoice choice, Requester requester) {
    switch (result) {
        case RESULT_SWITCHED:
        case RESULT_ALREADY_ACTIVE:
            if (std::exchange(self.leavesPlace, false))
                self.active.chooser = choice.chooser = BEARER_BY_NOBODY;
            sendNotice(result, choice, requester);
            return releaseZones();
        case RESULT_BUSY:
            return baseLib_TimeoutArm(&self.preferenceTimer, RETRY_MS);
        case RESULT_NO_GATE:
        case RESULT_REFUSED:
        case RESULT_NOT_RELEASED:
            self.preference++;
            return baseLib_TimeoutArm(&self.preferenceTimer, RETRY_MS);
        case RESULT_NO_OTHER:
        case RESULT_NOT_READY:
            sysErr_Record(ERROR_PREFERENCE_RESULT, result);
            return releaseZones();
        case RESULT_BUSY_FOR_USER:
        case RESULT_UNDONE:
            return releaseZones();
    }
}

void requestForPlace(uint32_t bearer, bool leavesPlace) {
    self.leavesPlace = leavesPlace;
    bearerSel_Request({bearer, BEARER_BY_ZONE},
                      {{baseLib_OwnUnitAddress(), TRUNK_HOST_ZONES}, onPreferenceResult});
}

// False: none can be had.
bool requestPreferred() {
    baseLib_TimeoutCancel(&self.preferenceTimer);
    const bool mayChoose = dbGet_AllowsOutsideBearers() && self.active.chooser != BEARER_BY_USER;
    // A switch for a place waits for the end of a call, and may be on its way when that is passed.
    const bool isUnderWay = self.state != SWITCH_IDLE && self.target.chooser == BEARER_BY_ZONE;
    const bool isPlaces = self.active.chooser == BEARER_BY_ZONE || isUnderWay;
    for (; mayChoose && self.preference < self.preferences.size(); self.preference++) {
        const uint32_t bearer = extBearer_FindForKind(self.preferences[self.preference]);
        if (bearer == BEARER_NONE) continue;
        const bool leavesPlace = bearer == BEARER_ANY && isPlaces;
        const uint32_t elsewhere = extBearer_IsReady(self.wished) ? self.wished : BEARER_OWN;
        requestForPlace(leavesPlace ? elsewhere : bearer, leavesPlace);
        return true;
    }
    if (bearerSel_MustLeave()) {
        requestForPlace(BEARER_OWN, false);
        return true;
    }
    releaseZones();
    return false;
}

void onPreferenceTimer(TimeoutHolder*) { requestPreferred(); }

bool applyPreferences() {
    self.preference = 0;
    return requestPreferred();
}

// --- Requests

void applyWish() {
    const Client client = {pers_OwnRequester(), sendNotice};
    if (extBearer_IsReady(self.wished))
        return bearerSel_Request({self.wished, BEARER_BY_NOBODY}, client);
    self.wished = BEARER_NONE;
    if (!extBearer_IsReady(self.active.bearer))
        bearerSel_Request({BEARER_OWN, BEARER_BY_NOBODY}, client);
}

void chooseAutomatically(BearerChoice choice, Client client) {
    if (!isAutomaticUsable()) return client.tell(RESULT_REFUSED, choice);
    self.active.chooser = BEARER_BY_NOBODY;
    client.tell(RESULT_SWITCHED, {BEARER_ANY, BEARER_BY_NOBODY});
    self.gate(GATE_REMEMBER, choice.chooser, nullptr);
    if (choice.chooser == BEARER_BY_ZONE || !applyPreferences()) applyWish();
}

// Whom it replaces hears that the radio is busy with another request.
void waitAs(BearerChooser chooser, Client client) {
    const Client former = std::exchange(clientOf(chooser), client);
    const bool isSame =
        former.completion == client.completion && former.requester.host == client.requester.host;
    if (!isSame) former.tell(RESULT_BUSY, self.target);
}

void beginSwitch(BearerChoice choice, Client client, bool isAnnounced) {
    self.target = choice;
    waitAs(choice.chooser, client);
    if (choice.chooser == BEARER_BY_USER && !isAnnounced) {
        extBearer_SendNotice(BEARER_SWITCH_BEGINS, 1, choice, client.requester);
    }
    bearerSel_Enter(SWITCH_SUSPENDING);
}

void joinSwitch(BearerChoice choice, Client client) {
    const BearerChooser running = self.target.chooser;
    const bool mayTakeOver =
        choice.chooser == BEARER_BY_USER && self.state != SWITCH_SUSPENDING;  // for a moment only
    if (running == BEARER_BY_NOBODY && !mayTakeOver) return client.tell(RESULT_BUSY, choice);
    if (running == BEARER_BY_USER && choice.chooser != running) {
        return client.tell(RESULT_BUSY_FOR_USER, choice);
    }
    if (self.state == SWITCH_SUSPENDING && choice.chooser != running) {
        if (choice.chooser != BEARER_BY_USER) return client.tell(RESULT_BUSY, choice);
        return beginSwitch(choice, client, false);  // a zone would wait for the end of a call
    }
    waitAs(choice.chooser, client);
    const bool isTooLate = self.state == SWITCH_TAKING || self.state == SWITCH_RETURNING_TO_AIR;
    (isTooLate ? self.queued : self.target) = choice;
    if (choice.chooser == BEARER_BY_USER) {
        extBearer_SendNotice(BEARER_SWITCH_BEGINS, 1, self.target, client.requester);
    }
}

void bearerSel_Request(BearerChoice choice, Client client) {
    if (choice.chooser == BEARER_BY_RESUMING) choice.chooser = BEARER_BY_USER;
    const bool isBarred = !dbGet_AllowsOutsideBearers() || radioSvc_IsStunnedOrKilled();
    if (isBarred && choice.bearer != BEARER_OWN) {
        return client.tell(RESULT_REFUSED, {BEARER_NONE});
    }
    if (!self.gate) return client.tell(RESULT_NO_GATE, {BEARER_NONE});
    const bool isCollected = self.state == SWITCH_COLLECTING;
    if (isCollected) {
        self.state = SWITCH_IDLE;
        self.user = {};
        baseLib_TimeoutCancel(&self.stepTimer);
    }
    if (choice.bearer == BEARER_ANY) return chooseAutomatically(choice, client);
    if (choice.bearer >= BEARER_PLACES) return client.tell(RESULT_NOT_READY, {BEARER_NONE});
    if (self.state != SWITCH_IDLE) return joinSwitch(choice, client);
    if (choice.bearer != self.active.bearer) return beginSwitch(choice, client, isCollected);
    self.active.chooser = choice.chooser;
    client.tell(RESULT_ALREADY_ACTIVE, choice);
    self.gate(GATE_REMEMBER, choice.chooser, nullptr);
}

void requestForUser(uint32_t bearer, Requester requester) {
    self.remembered = {};
    self.waitsForHelp = false;
    bearerSel_Request({bearer, BEARER_BY_USER}, {requester, sendNotice});
}

void onStepTimer(TimeoutHolder*) {
    if (self.state != SWITCH_COLLECTING) return endStep(false);
    requestForUser(self.target.bearer, self.user.requester);
}

// --- Bearers that go and come back

void onWatchTimer(TimeoutHolder*) {
    if (!extBearer_IsReady(self.active.bearer)) bearerSel_OnBearerGone(self.active.bearer);
}

void onResumeResult(SwitchResult result, BearerChoice choice, Requester requester) {
    if (!isSuccess(result) && ++self.resumeTries < MOST_RESUME_TRIES) {
        self.waitsForHelp |= emerg_IsActive();
        return baseLib_TimeoutArm(&self.resumeTimer, RETRY_MS);
    }
    self.remembered = {};
    sendNotice(result, choice, requester);
}

bool isInNeedHere() { return emerg_IsActive() && !sigRec_HasNoService(); }

// Those who know of his emergency are with the bearer, as long as nobody here has answered.
bool isAloneInNeed() {
    const bool maySoonGoBack = self.wasCutOff && osClock_Milliseconds() < STARTS_MS;
    return isInNeedHere() && maySoonGoBack && !callMgr_IsAnswered();
}

// An emergency that is heard stays where it is.
bool isHelped() { return isInNeedHere() && !isAloneInNeed(); }

// Whoever has found somebody on another network meanwhile isn't cut off.
void resume(uint32_t bearer) {
    const bool isAlone = callMgr_HasFoundNobody() || isAloneInNeed();
    const bool isElsewhere = callMgr_HasCall() && !isAlone;
    if (isElsewhere && !bearerSel_IsActive(bearer) && !sigRec_HasNoService())
        return baseLib_TimeoutArm(&self.resumeTimer, RETRY_MS);
    bearerSel_Request({bearer, BEARER_BY_RESUMING}, {pers_OwnRequester(), onResumeResult});
}

void onResumeTimer(TimeoutHolder*) {
    if (!isRemembering()) return;
    const uint32_t bearer = extBearer_FindByName(self.remembered.name);
    if (self.waitsForHelp && (isHelped() || !extBearer_CanDial(bearer)))
        return baseLib_TimeoutArm(&self.resumeTimer, RETRY_MS);
    self.waitsForHelp = false;
    if (bearer != BEARER_NONE) resume(bearer);
}

// The switch was as urgent as one of the user, who hasn't chosen it.
void onLeftForHelp(SwitchResult result, BearerChoice choice, Requester requester) {
    if (isSuccess(result)) {
        choice.chooser = self.active.chooser = BEARER_BY_NOBODY;
        self.gate(GATE_REMEMBER, choice.chooser, nullptr);
    }
    sendNotice(result, choice, requester);
}

uint32_t bearerAfter(uint32_t from) {
    if (from == BEARER_ANY) return BEARER_OWN;
    for (uint32_t bearer = from + 1; bearer < BEARER_PLACES; bearer++) {
        if (extBearer_IsReady(bearer) || bearerSel_IsActive(bearer)) return bearer;
    }
    return isAutomaticUsable() ? BEARER_ANY : BEARER_OWN;
}

}  // namespace

void bearerSel_Reset() {
    extBearer_Reset();
    extTrunk_Offer();
}

void bearerSel_Init(BearerGate gate, bool autoAllowed, const ExtBearerSelection& remembered) {
    self.gate = gate;
    self.autoAllowed = autoAllowed;
    self.remembered = remembered;
    self.wasCutOff = isRemembering() && inFn_HelpGoesOn();
    if (isRemembering()) self.active.chooser = BEARER_BY_USER;
    if (autoAllowed) announceAutomatic();
    if (extBearer_FindByName(remembered.name) != BEARER_NONE)  // it was here first
        baseLib_TimeoutArm(&self.resumeTimer, RETRY_MS);
}

uint32_t bearerSel_GetActive() { return self.active.bearer; }
BearerChoice bearerSel_GetActivePair() { return self.active; }
bool bearerSel_IsActive(uint32_t bearer) { return bearer == self.active.bearer; }
bool bearerSel_MustLeave() {
    return self.active.chooser == BEARER_BY_ZONE && !extBearer_IsOfUse(self.active.bearer);
}
bool bearerSel_IsSwitching() { return self.state > SWITCH_SUSPENDING; }

ExtBearerSelection bearerSel_GetLastingChoice() {
    return isRemembering() ? self.remembered : extBearer_GetSelection(self.active);
}

void bearerSel_Apply(uint32_t bearer, Requester requester) {
    const BearerChoice choice = {std::min(bearer, BEARER_NONE), BEARER_BY_NOBODY};
    self.wished = choice.bearer;
    if (self.autoAllowed && self.active.chooser == BEARER_BY_NOBODY && extBearer_IsReady(bearer)) {
        return bearerSel_Request(choice, {requester, sendNotice});
    }
    self.wished = BEARER_NONE;
    sendNotice(RESULT_REFUSED, choice, requester);
}

void bearerSel_Select(uint32_t bearer, Requester requester) { requestForUser(bearer, requester); }

void bearerSel_Next(Requester requester) {
    const bool goesOn = self.state == SWITCH_COLLECTING ||
                        (self.state == SWITCH_SUSPENDING && self.target.chooser == BEARER_BY_ZONE);
    const uint32_t from = goesOn ? self.target.bearer : self.active.bearer;
    const BearerChoice next = {bearerAfter(from), BEARER_BY_USER};
    if (next.bearer == from) return sendNotice(RESULT_NO_OTHER, next, requester);
    if (self.state > SWITCH_COLLECTING) return requestForUser(next.bearer, requester);
    self.target = next;
    self.user = {requester};
    bearerSel_Enter(SWITCH_COLLECTING);
    extBearer_SendNotice(BEARER_SWITCH_BEGINS, 1, next, requester);
}

bool bearerSel_LeaveForHelp() {
    const HuntState site = hunt_GetState();
    const bool isOfOtherProtocol = site == HUNT_STOPPED;  // it waits for the calls to come back
    const bool isInReach =
        site == HUNT_IN_SERVICE || site == HUNT_SERVICE_POSSIBLE || isOfOtherProtocol;
    if (self.state != SWITCH_IDLE || self.active.bearer == BEARER_OWN || !isInReach) return false;
    const bool isUsers = self.active.chooser == BEARER_BY_USER;
    if (isUsers) {
        self.remembered = bearerSel_GetLastingChoice();
        self.waitsForHelp = true;
        self.resumeTries = 0;
        baseLib_TimeoutArm(&self.resumeTimer, REGISTERS_MS);
    }
    bearerSel_Request({BEARER_OWN, BEARER_BY_RESUMING},
                      {pers_OwnRequester(), isUsers ? sendNotice : onLeftForHelp});
    return true;
}

void bearerSel_SetPreferences(const ZoneBearers& preferred) {
    const size_t count = std::min<size_t>(preferred.count, std::size(preferred.bearers));
    if (count < preferred.count) sysErr_Record(ERROR_TOO_MANY_PREFERENCES, preferred.count);
    self.preferences = {};
    for (size_t i = 0; i < count; i++) self.preferences.add(preferred.bearers[i].code);
    self.preferencesTaken = preferred.done;
    applyPreferences();
}

void bearerSel_SetAutoEnabled(bool zonesHaveBearers) {
    self.autoEnabled = zonesHaveBearers;
    announceAutomatic();
}

void bearerSel_ApplyPreferences() { applyPreferences(); }

void bearerSel_OnBearerReady(uint32_t bearer, const char* name) {
    if (!isRemembering() || strcmp(self.remembered.name, name) != 0) return;
    self.resumeTries = 0;
    self.waitsForHelp |= isInNeedHere();
    if (self.waitsForHelp) return baseLib_TimeoutArm(&self.resumeTimer, RETRY_MS);
    resume(bearer);
}

void bearerSel_OnBearerGone(uint32_t bearer) {
    if (!bearerSel_IsActive(bearer)) return;
    if (self.active.chooser == BEARER_BY_USER) self.remembered = bearerSel_GetLastingChoice();
    bearerSel_WatchActive();  // a call may be in the way yet
    if (self.state != SWITCH_IDLE) return;
    self.active.chooser = BEARER_BY_NOBODY;
    if (applyPreferences()) return;
    if (isAutomaticUsable()) return applyWish();
    bearerSel_Request({BEARER_OWN, BEARER_BY_RESUMING}, {pers_OwnRequester(), sendNotice});
}

void bearerSel_WatchActive() {
    if (!extBearer_IsReady(self.active.bearer)) baseLib_TimeoutArm(&self.watchTimer, STEP_MS);
}

void bearerSel_OnStateAnswer(uint32_t bearer, bool accepted, BearerGrant grant) {
    const SwitchState asking = grant == BEARER_TAKEN ? SWITCH_TAKING : SWITCH_RELEASING;
    if (self.state == asking && bearer == self.stepBearer) return endStep(accepted);
    // It has agreed too late, and mustn't believe that it has the radio.
    if (accepted && grant == BEARER_TAKEN && !bearerSel_IsActive(bearer)) {
        extBearer_SetState(bearer, BEARER_RELEASED);
    }
}
