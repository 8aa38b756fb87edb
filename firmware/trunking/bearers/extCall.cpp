#include "trunking/bearers/extCall.h"

#include <optional>
#include <utility>

#include "cp/audio/alertTones.h"
#include "cp/speaker/accessoryAudio.h"
#include "pers/interface/audioMessages.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "settings/trunkOptions.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extBearer.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/bearers/extOffer.h"
#include "trunking/bearers/extQueue.h"
#include "trunking/bearers/extSession.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"
#include "trunking/system/silenceLimit.h"

namespace {

enum : int {
    ERROR_ENDED_WHILE_ASKING = 721,
    ERROR_TALKER_BEFORE_CONNECTED = 844,
    ERROR_TALKER_OUT_OF_TURN = 862,
    ERROR_END_WHILE_WAITING = 1388,
};

constexpr uint32_t DIAL_MS = 3000, MEMBERSHIP_MS = 4500, TALK_MS = 2000, LEAVE_MS = 1500;
constexpr uint32_t GRANT_KEPT_MS = 500;
constexpr uint32_t END_KNOWN_MS = 1500;       // after a refusal that the call's end explains
constexpr uint32_t NEWS_MS = 5000;            // for a bearer that is back to tell what has happened
constexpr uint32_t LONGEST_ANSWER_MS = 4000;  // the client takes none that comes later
constexpr uint32_t TALKER_WITHOUT_NUMBER = UINT32_MAX;  // at a telephone
constexpr uint64_t NOT_HEARD_YET = 0;                   // so nobody can have answered
constexpr uint16_t BROADCAST_FLAGS = TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST;

enum Origin : uint32_t { ORIGIN_NONE, ORIGIN_DIALLED, ORIGIN_OFFERED };

struct SessionEvent {
    uint32_t bearer;
    CallControlRecord record;
};

void onNoAnswer(TimeoutHolder*);
void onGrantUnused(TimeoutHolder*);

constinit struct {
    ExtCallState state;
    Origin origin;
    CallControlRecord current;
    uint32_t bearer = BEARER_NONE;
    ExtEndReason endReason = EXT_END_NORMAL;
    TracedCallPhase phase = TRACED_STOPPED;
    bool suspended = true;
    ExtCallState returnState;                  // when a talk request comes to nothing
    uint64_t refusedUntilMs;                   // though nobody talked: the call may have been over
    uint64_t newsUntilMs;                      // from a bearer that is back
    std::optional<uint64_t> unansweredFromMs;  // the end of the user's words; none: answered
    bool grantPending;  // the bearer has granted talk for the key that set the call up
    bool bearerTransmits;
    uint32_t talker;  // the number of his radio; 0: nobody
    uint32_t serviceOptions;
    TimeoutHolder noAnswerTimer = {.callback = onNoAnswer};
    TimeoutHolder grantTimer = {.callback = onGrantUnused};
} self{};

void extCall_GoToState(ExtCallState next);
void extCall_DispatchSessionEvent(uint32_t bearer, const CallControlRecord& record);

bool isTalking(ExtCallState state) {
    return state == EXT_CALL_TALK_GRANTED || state == EXT_CALL_TRANSMITTING;
}

bool isCurrent(const SessionEvent& event) {
    return self.origin != ORIGIN_NONE && event.bearer == self.bearer &&
           event.record.sessionId == self.current.sessionId;
}

void dispatchOwn(ExtCallEvent event) {
    CallControlRecord record = self.current;
    record.event = event;
    extCall_DispatchSessionEvent(self.bearer, record);
}

void withdrawTalkIntent() { api_VoiceBearerPostTalk(self.bearer, self.current.sessionId, true); }

void dropGrant() {
    self.grantPending = false;
    baseLib_TimeoutCancel(&self.grantTimer);
}

void tellEnd(TermClearReason reason, TrunkEvent event) {
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), reason);
    hunt_SendCallMgrEvent(event);
}

// --- Time-outs

// Somebody in need doesn't lose his call or his turn to a bearer that is only slow.
uint32_t patienceMs(uint32_t usualMs) {
    return self.current.emergency ? LONGEST_ANSWER_MS : usualMs;
}

void onNoAnswer(TimeoutHolder*) {
    extQueue_Post<[] {
        if (self.state == EXT_CALL_WAITING) extCall_End(EXT_END_NORMAL);
    }>(EXT_JOB_COUNTDOWN);
}

void onGrantUnused(TimeoutHolder*) { dispatchOwn(EXT_EVENT_GRANT_UNUSED); }

void onDialUnanswered() {
    CallControlRecord dialled = self.current;
    dialled.sessionId = extSession_NumberOfDialled(self.bearer, dialled);
    if (dialled.sessionId == 0) return dispatchOwn(EXT_EVENT_NOT_FOUND);
    dialled.event = EXT_EVENT_TRYING;
    api_VoiceBearerPostFollow(self.bearer, dialled.sessionId);
    extCall_DispatchSessionEvent(self.bearer, dialled);
}

void onAwaitTimeout(ExtJobId awaited) {
    if (awaited == EXT_JOB_DIAL_ANSWER) onDialUnanswered();
    if (awaited == EXT_JOB_TALK_ANSWER) {
        withdrawTalkIntent();  // the bearer may have granted it all the same
        dispatchOwn(EXT_EVENT_TALK_DENIED);
    }
    if (awaited == EXT_JOB_LEFT) dispatchOwn(EXT_EVENT_LEFT);
    if (awaited == EXT_JOB_MEMBERSHIP) {
        dispatchOwn(self.state == EXT_CALL_ACCEPTING ? EXT_EVENT_NOT_JOINED
                                                     : EXT_EVENT_REFUSAL_TAKEN);
    }
    if (awaited == EXT_JOB_TALK_RELEASED) {
        extCall_OnBearerTransmits(false);
        dispatchOwn(EXT_EVENT_TALK_RELEASED);
    }
}

// --- Audio

void ignoreAudioNotice(AccessoryNotice) {}

void radioSvc_PostNotice1cc6(bool taken) { pers_Post(SpeakerTakenNotice{.taken = taken}); }

void onGoAhead() {
    if (self.state == EXT_CALL_TALK_GRANTED) extCall_GoToState(EXT_CALL_TRANSMITTING);
}

bool holdsAlertTones() {
    const bool isEmergency = self.current.emergency;
    if (extAddr_IsGroupLike(self.current.party.scheme)) {
        return self.serviceOptions & (isEmergency ? QUIET_GROUP_EMERGENCY : QUIET_GROUP_CALL);
    }
    return self.serviceOptions & (isEmergency ? QUIET_UNIT_EMERGENCY : QUIET_UNIT_CALL);
}

// --- States

void extCall_ClearCurrent() {
    if (self.current.originatedHere || self.current.connected) alertQ_SetFollowUpGate(false);
    api_VoiceBearerForget(self.bearer, self.current.sessionId);
    extCall_OnBearerTransmits(false);
    dropGrant();
    self.bearer = BEARER_NONE;
    self.current = {};
    self.origin = ORIGIN_NONE;
    self.talker = 0;
    self.unansweredFromMs = NOT_HEARD_YET;
    self.endReason = EXT_END_NORMAL;
}

void leaveState(ExtCallState next) {
    if (self.state == EXT_CALL_WAITING) baseLib_TimeoutCancel(&self.noAnswerTimer);
    if (self.state == EXT_CALL_RECEIVING) {
        hunt_SendCallMgrText({}, {hunt_GetNumberingScheme()}, 0, TALKER_NO_TEXT);
        osMsg_Call<accClientB_Unregister>(TASK_ID_CP, ignoreAudioNotice);
        hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
    }
    if (self.state == EXT_CALL_TRANSMITTING) radioSvc_PostNotice1cc6(true);
    if (isTalking(self.state) && !isTalking(next)) {
        withdrawTalkIntent();
        const bool isTakenAway = next != EXT_CALL_TALK_RELEASING && !self.current.autoAnswer;
        if (isTakenAway) hunt_SendCallMgrWordB(INTERRUPT_BY_OTHER);
    }
}

void setPhase(TracedCallPhase phase) {
    if (phase == self.phase) return;
    const bool isOwn = self.origin == ORIGIN_DIALLED;
    const TrunkAddress party =
        extAddr_NumberOrGateway(isOwn ? self.current.party : self.current.unit);
    if (phase == TRACED_PAYLOAD && party.value != 0) {
        callMgr_TermPostAddressNote(party, isOwn ? TERM_CONNECT_OWN_CALL : 0, false);
    }
    hunt_TraceCallPhase(phase, std::exchange(self.phase, phase));
}

// The user leaves it to call for help, or has done so in it and ends only that: it isn't his group
// that he doesn't want to hear.
bool isForOwnHelp() {
    constexpr uint8_t OWN_CALL = CALL_FOR_REPEATED_EMERGENCY | CALL_FOR_SINGLE_EMERGENCY;
    return extSession_WaitsForHelp() || tcfg_TestServiceFlags(OWN_CALL);
}

void leaveSession(ExtCallState former) {
    dropGrant();
    const bool isForced = self.endReason == EXT_END_NO_SERVICE ||
                          self.endReason == EXT_END_TALKED_TOO_LONG ||
                          self.endReason == EXT_END_PREEMPTED;
    const bool mayGoOn =
        (isForced || isForOwnHelp()) && extAddr_IsGroupLike(self.current.party.scheme);
    const bool comesBack = mayGoOn && !self.current.originatedHere;
    const bool staysMember = comesBack && isForced;
    if (former == EXT_CALL_OFFERED) {
        api_VoiceBearerPostSetMembership(self.bearer, self.current.sessionId, self.current.code,
                                         MEMBERSHIP_DECLINE);
    } else if (!staysMember) {
        // Back in a call that is only listened to, its caller couldn't talk.
        const bool callsAgain = (self.current.emergency && isForced) || self.current.receiveOnly;
        if (self.current.originatedHere)
            extSession_LeaveOwn(self.bearer, self.current, mayGoOn && !callsAgain);
        api_VoiceBearerPostLeave(self.bearer, self.current.sessionId);
    }
    // Into the group's call, as soon as there is service and nobody needs help here.
    if (comesBack) extSession_Reopen(self.bearer, self.current.sessionId, false);
    extQueue_Await(EXT_JOB_LEFT, LEAVE_MS, onAwaitTimeout);
    if (staysMember) dispatchOwn(EXT_EVENT_LEFT);
}

// His words, or somebody's behind them, have just ended. Also whoever talks over him has heard him.
// A call for help that only listens has nothing to say: it counts as heard once it is set up.
void noteSpeech(ExtCallState former) {
    const bool onlyListens = tcfg_Read(trunkEmergency_talkSeconds) == 0;
    if (former == EXT_CALL_TALK_RELEASING || isTalking(former)) {
        self.unansweredFromMs = osClock_Milliseconds();
    } else if (former == EXT_CALL_RECEIVING && self.unansweredFromMs != NOT_HEARD_YET) {
        self.unansweredFromMs.reset();
    } else if (former == EXT_CALL_WAITING && onlyListens) {
        self.unansweredFromMs = osClock_Milliseconds();
    }
}

void extCall_GoToState(ExtCallState next) {
    if (next != self.state) leaveState(next);
    const ExtCallState former = std::exchange(self.state, next);
    extCount_OnCallState(next, self.bearer);
    switch (next) {
        case EXT_CALL_STOPPED:
            extCall_ClearCurrent();
            return setPhase(TRACED_STOPPED);
        case EXT_CALL_IDLE:
            extCall_ClearCurrent();
            extOffer_OnIdle();
            return setPhase(TRACED_INACTIVE);
        case EXT_CALL_DIALLING:
            if (holdsAlertTones()) alertQ_SetFollowUpGate(true);
            hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
            extQueue_Await(EXT_JOB_DIAL_ANSWER, patienceMs(DIAL_MS), onAwaitTimeout);
            return setPhase(TRACED_OUTGOING);
        case EXT_CALL_WAITING:
            return baseLib_TimeoutArm(&self.noAnswerTimer, extCfg_SetupTimeMs());
        case EXT_CALL_OFFERED:
            return hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
        case EXT_CALL_ACCEPTING:
        case EXT_CALL_DECLINING:
            return extQueue_Await(EXT_JOB_MEMBERSHIP, MEMBERSHIP_MS, onAwaitTimeout);
        case EXT_CALL_CONNECTED:
            noteSpeech(former);
            return setPhase(TRACED_PAYLOAD);
        case EXT_CALL_RECEIVING:
            self.newsUntilMs = 0;  // he is in touch with them
            noteSpeech(former);
            hunt_SendCallActivityB(CALL_ACTIVITY_ON);
            osMsg_Call<accClientB_Register>(TASK_ID_CP, AUDIO_OF_ACCESSORY, false,
                                            ignoreAudioNotice);
            return;
        case EXT_CALL_TALK_GRANTED:
            if (!extCfg_GoAheadTone() || self.current.autoAnswer) return onGoAhead();
            return alertQ_ArmFollowUp([] { osMsg_Call<onGoAhead>(TASK_ID_PERS); });
        case EXT_CALL_TALK_REQUESTED:
            extQueue_Await(EXT_JOB_TALK_ANSWER, patienceMs(TALK_MS), onAwaitTimeout);
            return api_VoiceBearerPostTalk(self.bearer, self.current.sessionId, false);
        case EXT_CALL_TALK_RELEASING:
            return extQueue_Await(EXT_JOB_TALK_RELEASED, TALK_MS, onAwaitTimeout);
        case EXT_CALL_TRANSMITTING:
            return radioSvc_PostNotice1cc6(false);
        case EXT_CALL_RELEASING:
            return leaveSession(former);
    }
}

void release(ExtEndReason reason) {
    self.endReason = reason;
    extCall_GoToState(EXT_CALL_RELEASING);
}

// --- A call's set-up

void tellConnected() {
    hunt_SendCallMgrEvent(TRUNK_EVENT_CONNECTED);
    extCall_GoToState(EXT_CALL_CONNECTED);
    hunt_SendCallMgrEvent(TRUNK_EVENT_MAY_TALK);
    if (!self.grantPending) return;
    if (self.current.talkRequested) return baseLib_TimeoutArm(&self.grantTimer, GRANT_KEPT_MS);
    self.grantPending = false;
    withdrawTalkIntent();
}

void connect(const SessionEvent& event) {
    if (!event.record.originatedHere) {  // the dial has led into a call that was under way
        CallControlRecord joined = event.record;
        joined.connected = true;
        joined.talkRequested = self.current.talkRequested;
        extOffer_Report(event.bearer, joined, true);
    }
    tellConnected();
}

void failSetUp(const CallControlRecord& record) {
    TrunkEvent event = TRUNK_EVENT_BUSY;
    TermResult result = TERM_RESULT_REJECTED;
    if (record.event >= EXT_EVENT_UNOBTAINABLE) {
        event = TRUNK_EVENT_UNOBTAINABLE;
        result = TERM_RESULT_UNREACHABLE;
    }
    const TrunkAddressBlock target = extAddr_ToTrunk(record.forwardedTo);
    const bool isDiverted = record.event == EXT_EVENT_DIVERTED && target.form != TRUNK_FORM_NONE;
    if (isDiverted) {
        event = TRUNK_EVENT_DIVERTED;
    } else {
        hunt_SendCallMgrIndicationC(TERM_CLASS_CALL, result, hunt_GetOwnTrunkAddress(),
                                    extAddr_NumberOrGateway(self.current.party));
    }
    hunt_SendCallMgrEvent(event);
    if (isDiverted) {
        hunt_SendCallMgrListEntry(1, target, extAddr_IsGroupLike(record.forwardedTo.scheme));
    }
    extCall_GoToState(EXT_CALL_IDLE);
}

bool ringsFirst(AddressScheme scheme) {
    return extAddr_IsUnitLike(scheme) ? hunt_RingsFirst() : !extAddr_IsGroupLike(scheme);
}

void onProgress(const SessionEvent& event) {
    const CallControlRecord& record = event.record;
    if (!isCurrent(event)) return;
    if (self.state == EXT_CALL_OFFERED && !record.originatedHere &&
        (record.event == EXT_EVENT_CONNECTED || record.autoAnswer)) {
        return extOffer_Respond(MEMBERSHIP_ACCEPT);
    }
    if (self.state != EXT_CALL_WAITING) return;
    if (record.event == EXT_EVENT_QUEUED) hunt_SendCallMgrEvent(TRUNK_EVENT_QUEUED);
    if (record.event == EXT_EVENT_RINGING && ringsFirst(self.current.party.scheme)) {
        hunt_SendCallMgrEvent(TRUNK_EVENT_RINGING);
    }
    if (record.event == EXT_EVENT_CONNECTED) connect(event);
    if (record.event > EXT_EVENT_CONNECTED) failSetUp(record);
}

void onDialAnswer(const SessionEvent&) { extCall_GoToState(EXT_CALL_WAITING); }

void onMembership(const SessionEvent& event) {
    if (!isCurrent(event)) return;
    if (self.state == EXT_CALL_ACCEPTING && event.record.event == EXT_EVENT_JOINED) {
        extCall_GoToState(EXT_CALL_CONNECTED);
        hunt_SendCallMgrEvent(TRUNK_EVENT_CONNECTED);
        if (extAddr_IsUnitLike(self.current.party.scheme) && hunt_RingsFirst()) {
            hunt_SendCallMgrEvent(TRUNK_EVENT_MAY_TALK);
        }
    } else if (self.state == EXT_CALL_ACCEPTING || self.state == EXT_CALL_DECLINING) {
        // Its caller isn't heard unless the radio asks again. Each attempt takes the display from
        // its user: one that will fail is worth that only for somebody in need.
        const bool asksAgain = self.current.emergency || !event.record.isBarred;
        if (self.state == EXT_CALL_ACCEPTING && asksAgain)
            extSession_Reopen(self.bearer, self.current.sessionId, true);
        tellEnd(TERM_CLEAR_NORMAL, TRUNK_EVENT_CLEARED);
        extCall_GoToState(EXT_CALL_IDLE);
    }
}

// --- Talking

void onTalkGranted() {
    if (self.state == EXT_CALL_TALK_REQUESTED) return extCall_GoToState(EXT_CALL_TALK_GRANTED);
    if (self.current.talkRequested) {
        self.grantPending = true;
    } else if (!isTalking(self.state)) {
        withdrawTalkIntent();
    }
}

void onTalkDenied(bool isRefused) {
    self.current.talkRequested = false;
    const bool hasAsked = self.state == EXT_CALL_TALK_REQUESTED;
    if (hasAsked) hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
    const bool wasFree = hasAsked && self.returnState == EXT_CALL_CONNECTED;
    if (wasFree) self.refusedUntilMs = osClock_Milliseconds() + END_KNOWN_MS;
    if (hasAsked || isTalking(self.state)) extCall_GoToState(self.returnState);
    // A word that the user had left the call before may have come late. Then his next PTT counts.
    if (wasFree && isRefused) extCall_TellMembership(self.bearer);
}

void onTalk(const SessionEvent& event) {
    if (!isCurrent(event)) return;
    const ExtCallEvent what = event.record.event;
    if (what == EXT_EVENT_TALK_GRANTED) onTalkGranted();
    if (what == EXT_EVENT_TALK_DENIED) onTalkDenied(event.record.isBarred);
    if (what == EXT_EVENT_TALK_RELEASED && self.state == EXT_CALL_TALK_RELEASING) {
        extCall_GoToState(EXT_CALL_CONNECTED);
    }
    if (what == EXT_EVENT_GRANT_UNUSED && std::exchange(self.grantPending, false)) {
        withdrawTalkIntent();
    }
    // The key may be up again already.
    if (what == EXT_EVENT_GRANT_USED && self.grantPending) {
        dropGrant();
        extCall_GoToState(EXT_CALL_TALK_GRANTED);
        // A grant of the last call may have come late.
        api_VoiceBearerPostTalk(self.bearer, self.current.sessionId, false);
    }
}

void showTalker(const CallControlRecord& record) {
    if (!extAddr_IsTrunkUnit(record.unit.scheme)) {
        return hunt_SendCallMgrText(record.unit.text, {hunt_GetNumberingScheme()}, 0,
                                    TALKER_NO_TEXT);
    }
    uint16_t flags = record.priorityLevel;
    if (record.emergency) flags |= TRUNK_FLAG_EMERGENCY;
    if (record.receiveOnly) flags |= BROADCAST_FLAGS;
    char alias[sizeof(TalkerRecord::text)];
    baseLib_StrlcpyUtf8(alias, record.unit.text, sizeof alias);
    hunt_SendCallMgrText(alias, extAddr_Number(record.unit), flags, TALKER_TEXT_UTF8);
}

void onTalker(const SessionEvent& event) {
    const AddressRecord& talker = event.record.unit;
    if (!isCurrent(event) || self.state == EXT_CALL_OFFERED) return;
    if (event.record.event == EXT_EVENT_TALKER_ENDED) {
        if (self.state == EXT_CALL_RECEIVING) extCall_GoToState(EXT_CALL_CONNECTED);
        self.returnState = EXT_CALL_CONNECTED;
        self.talker = 0;
        return;
    }
    if (extAddr_IsTrunkUnit(talker.scheme) && talker.number == dbGet_OwnSystemAddress()) return;
    if (self.state == EXT_CALL_WAITING) {
        sysErr_Record(ERROR_TALKER_BEFORE_CONNECTED, talker.number);
        tellConnected();
    } else if (self.state != EXT_CALL_CONNECTED && self.state != EXT_CALL_RECEIVING &&
               !isTalking(self.state)) {
        sysErr_Record(ERROR_TALKER_OUT_OF_TURN, self.state);
        return;
    }
    // It is told again and again, and that may be older than this radio's own turn.
    const uint32_t number =
        extAddr_IsTrunkUnit(talker.scheme) ? talker.number : TALKER_WITHOUT_NUMBER;
    const bool isKnown = std::exchange(self.talker, number) == number;
    if (isKnown && self.state != EXT_CALL_CONNECTED) return;
    showTalker(event.record);
    extCall_GoToState(EXT_CALL_RECEIVING);
}

[[nodiscard]] bool requestTalk() {
    if (!self.current.originatedHere && self.current.receiveOnly) return false;
    const bool mayTalkOver =
        self.state == EXT_CALL_RECEIVING && extCfg_TalkOverAllowed(self.current);
    if (self.state != EXT_CALL_CONNECTED && !mayTalkOver) return false;
    self.current.talkRequested = false;
    self.returnState = self.state;
    if (self.grantPending) {
        baseLib_TimeoutCancel(&self.grantTimer);
        dispatchOwn(EXT_EVENT_GRANT_USED);
    } else {
        extCall_GoToState(EXT_CALL_TALK_REQUESTED);
    }
    return true;
}

// --- A call's end

// Its network may have missed the radio, and nobody has ended his call for help.
bool wasForAbsence() {
    const bool isBack = osClock_Milliseconds() < self.newsUntilMs;
    return self.current.emergency && self.current.originatedHere &&
           (isBack || !extCount_IsAvailable(self.bearer));
}

// A single call for help is over then, as at a site.
bool wasForSilence() {
    const bool isAnswered =
        self.state == EXT_CALL_RECEIVING && self.unansweredFromMs != NOT_HEARD_YET;
    return !isAnswered && tcfg_TestServiceFlags(CALL_FOR_REPEATED_EMERGENCY) &&
           silenceLimit_MayBeOver(self.unansweredFromMs);
}

void tellEndByReason() {
    // Nobody has ended an emergency that lacks service or has talked too long, so it will go on.
    const TrunkEvent limited = self.current.emergency ? TRUNK_EVENT_FAILED : TRUNK_EVENT_CLEARED;
    switch (self.endReason) {
        case EXT_END_TOLD:
            return;
        case EXT_END_BY_RADIO:
            return tellEnd(TERM_CLEAR_BY_RADIO, TRUNK_EVENT_CLEARED);
        case EXT_END_DECLINED:
        case EXT_END_PREEMPTED:
            return tellEnd(TERM_CLEAR_NORMAL, TRUNK_EVENT_CLEARED);
        case EXT_END_TALKED_TOO_LONG:
            return tellEnd(TERM_CLEAR_TOO_LONG, limited);
        case EXT_END_NO_SERVICE:
            return tellEnd(TERM_CLEAR_NO_SERVICE, limited);
        case EXT_END_NORMAL:
        case EXT_END_NOT_JOINED:
            return tellEnd(TERM_CLEAR_NORMAL, wasForSilence() || wasForAbsence()
                                                  ? TRUNK_EVENT_FAILED
                                                  : TRUNK_EVENT_CANCELLED);
    }
}

void onEnded(const SessionEvent& event) {
    const ExtCallEvent what = event.record.event;
    const bool isReleasing = self.state == EXT_CALL_RELEASING;
    const bool isConfirmed = what == EXT_EVENT_LEFT || what == EXT_EVENT_REFUSAL_TAKEN;
    if (!isCurrent(event) || (isConfirmed && !isReleasing)) return;
    const bool wasRefused = osClock_Milliseconds() < std::exchange(self.refusedUntilMs, 0);
    if (self.state == EXT_CALL_TALK_REQUESTED || (wasRefused && what == EXT_EVENT_ENDED))
        hunt_SendCallActivity(CALL_ACTIVITY_TOO_LATE);
    if (self.state == EXT_CALL_TALK_RELEASING) {
        sysErr_Record(ERROR_ENDED_WHILE_ASKING, self.state);
    }
    extOffer_RemindIfPending();
    if (isConfirmed || what == EXT_EVENT_ENDED || self.endReason == EXT_END_TOLD) {
        if (!isReleasing) self.endReason = EXT_END_NORMAL;
        tellEndByReason();
        return extCall_GoToState(EXT_CALL_IDLE);
    }
    const bool isRefused = what == EXT_EVENT_FORBIDDEN || what == EXT_EVENT_NOT_ACCEPTABLE;
    const bool isUnanswered = self.state == EXT_CALL_DIALLING && what == EXT_EVENT_NOT_FOUND;
    TrunkEvent told = TRUNK_EVENT_FAILED;  // somebody in need calls again, also if he is refused
    if (isRefused && !self.current.emergency) told = TRUNK_EVENT_NOT_SUPPORTED;
    if (isUnanswered && self.current.emergency) told = TRUNK_EVENT_NO_SERVICE;
    tellEnd(TERM_CLEAR_BY_OTHER, told);
    if (self.current.sessionId != 0 && !isReleasing) return release(EXT_END_TOLD);
    extCall_GoToState(EXT_CALL_IDLE);
}

// --- What the bearer reports

// Only what concerns the current call becomes a job: another one would end the wait for its answer.
void extCall_DispatchSessionEvent(uint32_t bearer, const CallControlRecord& record) {
    const SessionEvent event = {bearer, record};
    const ExtCallEvent what = record.event;
    if (extQueue_IsAwaiting(EXT_JOB_DIAL_ANSWER) && bearer == self.bearer) {
        if (what == EXT_EVENT_TRYING) {
            self.current.sessionId = record.sessionId;
            extQueue_Post<onDialAnswer>(EXT_JOB_DIAL_ANSWER, event);
        } else if (record.sessionId == 0) {
            extQueue_Post<onEnded>(EXT_JOB_DIAL_ANSWER, event);
        }
        return;
    }
    if (!isCurrent(event)) {
        const bool hasJoined = what == EXT_EVENT_JOINED || what == EXT_EVENT_TRYING;
        if (hasJoined) api_VoiceBearerPostLeave(bearer, record.sessionId);
        return;
    }
    const bool isLeaving = extQueue_IsAwaiting(EXT_JOB_LEFT);
    switch (what) {
        case EXT_EVENT_NONE:
            return;
        case EXT_EVENT_QUEUED:
        case EXT_EVENT_TRYING:
        case EXT_EVENT_RINGING:
        case EXT_EVENT_CONNECTED:
        case EXT_EVENT_BUSY:
        case EXT_EVENT_DECLINED:
        case EXT_EVENT_UNOBTAINABLE:
        case EXT_EVENT_DIVERTED:
            return extQueue_Post<onProgress>(EXT_JOB_PROGRESS, event);
        case EXT_EVENT_REFUSAL_TAKEN:
            if (isLeaving) return extQueue_Post<onEnded>(EXT_JOB_LEFT, event);
            [[fallthrough]];
        case EXT_EVENT_JOINED:
        case EXT_EVENT_NOT_JOINED:
            return extQueue_Post<onMembership>(EXT_JOB_MEMBERSHIP, event);
        case EXT_EVENT_TALK_GRANTED:
        case EXT_EVENT_TALK_DENIED:
            return extQueue_Post<onTalk>(EXT_JOB_TALK_ANSWER, event);
        case EXT_EVENT_TALK_RELEASED:
            if (self.state != EXT_CALL_TALK_RELEASING) return;
            return extQueue_Post<onTalk>(EXT_JOB_TALK_RELEASED, event);
        case EXT_EVENT_GRANT_UNUSED:
        case EXT_EVENT_GRANT_USED:
            return extQueue_Post<onTalk>(EXT_JOB_GRANT, event);
        case EXT_EVENT_TALKER:
        case EXT_EVENT_TALKER_ENDED:
            return extQueue_Post<onTalker>(EXT_JOB_TALKER, event);
        case EXT_EVENT_UNEXPECTED:
        case EXT_EVENT_NOT_FOUND:
        case EXT_EVENT_FORBIDDEN:
        case EXT_EVENT_NOT_ACCEPTABLE:
        case EXT_EVENT_NO_SERVICE:
        case EXT_EVENT_ENDED:
        case EXT_EVENT_LEFT:  // a call that is refused ends in any case
            if (self.state == EXT_CALL_DECLINING)
                return extQueue_Post<onMembership>(EXT_JOB_MEMBERSHIP, event);
            // Nobody answers a wish to talk in a call that is over.
            if (what == EXT_EVENT_ENDED && extQueue_IsAwaiting(EXT_JOB_TALK_ANSWER))
                return extQueue_Post<onEnded>(EXT_JOB_TALK_ANSWER, event);
            return extQueue_Post<onEnded>(isLeaving ? EXT_JOB_LEFT : EXT_JOB_ENDED, event);
    }
}

// Told once more, it could come behind the user's next call into the same session.
void onBearerEvent(uint32_t bearer, const CallControlRecord& record) {
    if (record.event == EXT_EVENT_LEFT) extSession_SetLeft(bearer, record.sessionId);
    extCall_DispatchSessionEvent(bearer, record);
}

}  // namespace

void extCall_Start() {
    radioSvc_PostNotice1cc6(true);
    extCall_GoToState(EXT_CALL_IDLE);
    apiBearer_SetVoiceHook(onBearerEvent);
    self.serviceOptions = hunt_QuietCalls();
}

void extCall_StopTalking() {
    if (isTalking(self.state)) extCall_GoToState(EXT_CALL_TALK_RELEASING);
}

void extCall_StopCall() {
    if (extCall_IsActive()) release(EXT_END_BY_RADIO);
}

void extCall_Stop() {
    apiBearer_SetVoiceHook(nullptr);
    extCall_GoToState(EXT_CALL_STOPPED);
    radioSvc_PostNotice1cc6(false);  // the speaker is the receiver's again
}

void extCall_SetSuspended(bool suspended) { self.suspended = suspended; }
bool extCall_IsSuspended() { return self.suspended; }

void extCall_SetUp(const CallSetupRequest& request) {
    const uint32_t bearer = bearerSel_GetActive();
    const uint16_t flags = request.callFlags;
    // The caller has been told of a failure by now. An emergency goes out all the same.
    if (extCall_IsStopped() || (extQueue_IsOverdue() && !(flags & TRUNK_FLAG_EMERGENCY))) return;
    if (extCall_IsActive()) return hunt_PostTerminalRefusal();
    if (self.suspended) return tellEnd(TERM_CLEAR_BY_RADIO, TRUNK_EVENT_FAILED);
    if (!extBearer_CanDial(bearer)) return tellEnd(TERM_CLEAR_NO_SERVICE, TRUNK_EVENT_NO_SERVICE);
    const ApiAddress party = extAddr_FromTrunk(request.calledAddress, flags);
    if (party.scheme == SCHEME_NONE) {
        return tellEnd(TERM_CLEAR_CODING, TRUNK_EVENT_NOT_SUPPORTED);
    }

    self.current = {.party = {party},
                    .unit = {extAddr_Own()},
                    .originatedHere = true,
                    .emergency = (flags & TRUNK_FLAG_EMERGENCY) != 0,
                    .receiveOnly = (flags & BROADCAST_FLAGS) == BROADCAST_FLAGS,
                    .priorityLevel = static_cast<uint8_t>(flags & TRUNK_FLAG_PRIORITY),
                    .talkRequested = (flags & TRUNK_FLAG_KEYED) != 0};
    baseLib_StrlcpyUtf8(self.current.unit.text, extCfg_Alias(), sizeof self.current.unit.text);
    self.origin = ORIGIN_DIALLED;
    self.bearer = bearer;
    extCall_GoToState(EXT_CALL_DIALLING);
    api_VoiceBearerPostDial(bearer, self.current);
}

void extCall_OnPtt(TrunkKey key) {
    if (key == TRUNK_KEY_DOWN) {
        if (isTalking(self.state) || self.state == EXT_CALL_TALK_REQUESTED) return;
        if (!self.suspended && requestTalk()) return;
        const bool isOver = self.state == EXT_CALL_IDLE && !self.suspended;
        hunt_SendCallActivity(isOver ? CALL_ACTIVITY_TOO_LATE : CALL_ACTIVITY_REFUSED);
    } else if (isTalking(self.state)) {
        extCall_GoToState(EXT_CALL_TALK_RELEASING);
    } else if (self.current.talkRequested || self.grantPending) {
        self.current.talkRequested = false;
        dropGrant();
        withdrawTalkIntent();
    }
}

void extCall_End(ExtEndReason reason) {
    switch (self.state) {
        case EXT_CALL_STOPPED:
        case EXT_CALL_IDLE:
            return;
        case EXT_CALL_WAITING:
            return release(reason == EXT_END_BY_RADIO ? EXT_END_NORMAL : reason);
        case EXT_CALL_OFFERED:
            self.endReason = reason;
            return extOffer_Cancel();
        case EXT_CALL_CONNECTED:
        case EXT_CALL_RECEIVING:
            return release(reason);
        case EXT_CALL_TALK_GRANTED:
        case EXT_CALL_TRANSMITTING:
            extQueue_Post<extCall_OnPtt>(EXT_JOB_OWN_KEY, TRUNK_KEY_UP);
            return extQueue_Post<extCall_End>(EXT_JOB_END_AGAIN, reason);
        case EXT_CALL_DIALLING:
        case EXT_CALL_ACCEPTING:
        case EXT_CALL_DECLINING:
        case EXT_CALL_TALK_REQUESTED:
        case EXT_CALL_TALK_RELEASING:
        case EXT_CALL_RELEASING:
            sysErr_Record(ERROR_END_WHILE_WAITING, reason, self.state);
            return release(reason);
    }
}

void extCall_PostEnd(ExtEndReason reason) {
    if (extCall_IsStopped()) return;
    // Whoever leaves a call doesn't wait for leave to talk in it.
    if (reason == EXT_END_BY_RADIO && extQueue_IsAwaiting(EXT_JOB_TALK_ANSWER))
        onAwaitTimeout(EXT_JOB_TALK_ANSWER);
    extQueue_Post<extCall_End>(EXT_JOB_END, reason);
}

// The own call of a radio whose bearer was away is over, and an emergency calls again. In any other
// it stays if the bearer still knows of that.
void extCall_OnBearerBack(uint32_t bearer, bool wasAway) {
    if (bearer != self.bearer || !extCall_GetCurrent()) return;
    self.newsUntilMs = osClock_Milliseconds() + NEWS_MS;
    if (self.current.originatedHere && wasAway) return extCall_PostEnd(EXT_END_NO_SERVICE);
    extCall_TellMembership(bearer);
}

void extCall_TellMembership(uint32_t bearer) {
    if (bearer != self.bearer || !extCall_GetCurrent()) return;
    if (self.state == EXT_CALL_WAITING || self.state == EXT_CALL_DECLINING ||
        self.state == EXT_CALL_RELEASING) {
        return;
    }
    api_VoiceBearerPostSetMembership(
        bearer, self.current.sessionId, self.current.code,
        self.state == EXT_CALL_OFFERED ? MEMBERSHIP_RINGING : MEMBERSHIP_ACCEPT);
    if (isTalking(self.state)) api_VoiceBearerPostTalk(bearer, self.current.sessionId, false);
}

void extCall_AdoptOffered(const CallControlRecord& record, uint32_t bearer) {
    self.origin = ORIGIN_OFFERED;
    self.current = record;
    self.bearer = bearer;
    extCall_GoToState(EXT_CALL_OFFERED);
}

void extCall_Respond(Membership membership) {
    if (self.endReason == EXT_END_PREEMPTED) return extCall_GoToState(EXT_CALL_RELEASING);
    api_VoiceBearerPostSetMembership(self.bearer, self.current.sessionId, self.current.code,
                                     membership);
    extCall_GoToState(membership == MEMBERSHIP_ACCEPT ? EXT_CALL_ACCEPTING : EXT_CALL_DECLINING);
}

const CallControlRecord* extCall_GetCurrent() {
    return self.current.sessionId != 0 ? &self.current : nullptr;
}
uint32_t extCall_Bearer() { return self.bearer; }
bool extCall_IsStopped() { return self.state == EXT_CALL_STOPPED; }
bool extCall_IsActive() { return self.state > EXT_CALL_IDLE; }
bool extCall_IsOffered() { return self.state == EXT_CALL_OFFERED; }
bool extCall_IsTalking() { return isTalking(self.state); }

void extCall_OnBearerTransmits(bool transmits) {
    if (std::exchange(self.bearerTransmits, transmits) == transmits) return;
    hunt_SendCallActivity(transmits ? CALL_ACTIVITY_ON : CALL_ACTIVITY_OFF);
}
