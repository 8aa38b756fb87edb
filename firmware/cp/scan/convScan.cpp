#include "cp/scan/convScan.h"

#include <algorithm>
#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelParams.h"
#include "cp/channel/contextSwitch.h"
#include "cp/channel/convChan.h"
#include "cp/scan/convScanStates.h"
#include "cp/scan/scanRouting.h"
#include "cp/scan/scanStep.h"
#include "cp/scan/scanTimers.h"
#include "cp/scan/scanVote.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/transmit/txCheck.h"
#include "platform/osClock.h"
#include "rf/receiver/rxTiming.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t DWELL_MS = 420;
constexpr uint32_t DWELL_FOR_DCS_MS = 1000;
constexpr uint32_t DWELL_FOR_DMR_MS = 800;
constexpr uint32_t NOTICED_AFTER_MS = 400;
constexpr size_t MOST_DEFERRED = 8;

enum Verdict : uint8_t { VERDICT_NONE, VERDICT_QUALIFIED, VERDICT_NOT_QUALIFIED };

enum RadioUse : uint8_t {  // who has the radio
    USED_BY_SCAN,
    USED_AFTER_VOTE,  // by the scan, which goes on as soon as it stands again
    // The scan is halted.
    USED_BY_VOTE,  // a member is a voting list
    USED_BY_OTHERS,
    USED_WITH_SCAN,  // by others, who let it tune to where it has heard somebody
};

enum Talk : uint8_t {  // of this radio, since the scan stands
    TALK_NONE,
    TALK_NOW,
    TALK_OVER,
};

constinit struct {
    Machine machine;
    uint16_t list;
    ChannelEntry selected;  // the user's channel: at the start, or the one to be taken
    bool started;           // PERS has heard of it
    void (*ended)();

    ScanEntryRef current;  // being sampled, or stood on
    Verdict earlyVerdict;  // has come before the word that its channel is entered
    ScanEntryRef lastActive;
    ScanEntryRef activeBefore;  // lastActive again, if there was only a report
    ScanEntryRef lastChecked;

    struct {
        ScanEntryRef landing;   // where it has heard somebody
        ScanEntryRef before;    // where PTT went until then
        bool wasFound;          // so; else it has come there from talking
        ScanEntryRef talkBack;  // where it has gone for PTT; also counts as a landing
        bool isOnLanding;       // of the two, the present one
        bool wasHeard;          // somebody, or a message has come, since it stands there
        bool isForRequest;      // nobody: the radio has only answered a request
        uint64_t sinceMs;
        uint64_t untilMs;        // until then an answer to speech is awaited; 0: to none
        uint64_t untilBeforeMs;  // the same before this radio has transmitted, or was to
        uint64_t heardMs;        // when the present sound, or the last one, began
        uint64_t reportMs;       // a position, or a message for somebody else, which nobody answers
        uint32_t reportHz;       // where it came, or went
    } stand;
    ScanEntryRef next;  // the talk-back channel that is being tuned to
    ScanEntryRef requested;

    RadioUse use;
    Talk talk;
    Talk talkBefore;  // this radio has transmitted
    bool inCall;
    uint64_t ringsUntilMs;  // that call does, here or at whom the user has called
    bool held;              // by the user
    bool sticky;            // the user's channel doesn't let it go

    struct {
        bool isWalking;     // through the priority channels
        ScanEntryRef home;  // where it has begun
        bool wasHeard;      // when that began
        bool hasLooked;
        ConvScanEvent deferred[MOST_DEFERRED];  // until the receiver is back from it
        size_t deferredCount;
    } look;
} self{};

void convScan_PostEvent(ConvScanEvent event) { machine_Step(self.machine, event); }

bool isIn(ScanStateSet states) { return scanStates(self.machine.state) & states; }
bool isIdle() { return self.machine.state == SCAN_IDLE; }
bool isHalted() { return self.use >= USED_BY_VOTE; }
bool isScanning() { return !isIdle() && !isHalted(); }
bool isPinned() { return convScan_IsBusy() || self.use == USED_WITH_SCAN || self.sticky; }
bool hasPriorities() { return convScanList_PriorityCount() != 0; }
uint32_t setting(ParamField field) { return paramDb_ReadField(field, self.list); }

void tellPers(CpEvent event) { osMsg_SendEvent(TASK_ID_PERS, event); }

// --- Members

bool isPriority(const ScanEntryRef& entry) {
    const ScanRoles roles = convScanList_Classify(entry.channel);
    return roles.priority1 || roles.priority2;
}

bool needsSignal(const ScanEntryRef& entry) {
    return setting(isPriority(entry) ? scanList_checksPriorityTone : scanList_checksTone) != 0;
}

bool isSticky(const ScanEntryRef& entry) {
    const uint32_t mode = setting(scanList_mode);
    const bool followsUser =
        mode == SCAN_LIST_MODE_SCAN || mode == SCAN_LIST_MODE_WITH_CHANNEL_LIST;
    return followsUser && entry.exists() &&
           paramDb_ReadField(profile_scanSticky, dbGet_ProfileOfEntry(entry.channel)) != 0;
}

bool isTunedTo(const ScanEntryRef& entry) {
    uint16_t profile;
    return entry.exists() && ctxSw_IsActive() && convSig_Record(&profile) &&
           convChan_CurrentFreqRecord() == dbGet_ChannelOfEntry(entry.channel);
}

void tune(const ScanEntryRef& entry, ChannelUsage usage) {
    if (!entry.exists()) {
        sysErr_Record(3378, self.machine.state);
        return convScan_PostEvent(SCAN_EV_NO_CHANNEL);
    }
    const bool samples = usage == CHANNEL_IS_SAMPLED;
    const bool checks = needsSignal(entry) && !(samples && entry.votes);
    convUsage_Set({.scanning = samples,
                   .checked = true,
                   .usage = usage,
                   .needsSignal = checks,
                   .digital = samples && dbGet_IsDmrChannel(entry.channel),
                   .noSignalNeeded = !checks});
    convActivity_SetKind(samples);
    if (checks) {
        convForce_ClearAlways();
    } else {
        convForce_SetAlways(SUB_SIG_PRESENT);
    }
    convAdapt_Tune(entry.channel);
    // Behind the end of the detectors: after a look they tell of another frequency.
    if (samples) osMsg_Call<rxUnmute_Evaluate>(TASK_ID_CP, UNMUTE_THAW);
}
void convScan_SelectForSampling() { tune(self.current, CHANNEL_IS_SAMPLED); }
void convScan_SelectForLanding() { tune(self.next, CHANNEL_IS_LANDED_ON); }

void sample(const ScanEntryRef& entry) {
    self.current = entry;
    convScan_PostEvent(SCAN_EV_SAMPLE);
}

ScanEntryRef nextMember() {
    const ScanEntryRef member = convScanList_NextEntry();
    return member.exists() ? member : convScanList_FirstEntry();
}
ScanEntryRef presentMember() {
    const ScanEntryRef member = convScanList_EntryAt();
    return member.exists() ? member : nextMember();
}

// Where PTT goes while nobody is heard. A list may want a channel that it doesn't name.
ScanEntryRef talkChannel() {
    const auto named = [](ParamField field, const ScanEntryRef& otherwise) {
        const ScanEntryRef entry = convScanList_Entry(self.list, ChannelEntry(setting(field)));
        return entry.exists() ? entry : otherwise;
    };
    const ScanEntryRef designated = named(scanList_talkChannel, {});
    const auto ofPriority = [&](ParamField priorityKind, ParamField channel) {
        const bool isSelected = setting(priorityKind) == SCAN_LIST_PRIORITY1_SELECTED;
        if (isSelected) return convScanList_SelectedChannel();
        return designated.exists() ? designated : named(channel, self.lastActive);
    };
    switch (static_cast<ParamScanListTalkOn>(setting(scanList_talkOn))) {
        case SCAN_LIST_TALK_ON_TALK_CHANNEL:
            return designated.exists() ? designated : self.lastActive;
        case SCAN_LIST_TALK_ON_LAST_ACTIVE:
            return self.lastActive;
        case SCAN_LIST_TALK_ON_LAST_CHECKED:
            return self.lastChecked;
        case SCAN_LIST_TALK_ON_SELECTED:
            return convScanList_SelectedChannel();
        case SCAN_LIST_TALK_ON_PRIORITY1:
            return ofPriority(scanList_priority1, scanList_priorityChannel1);
        case SCAN_LIST_TALK_ON_PRIORITY2:
            return ofPriority(scanList_priority2, scanList_priorityChannel2);
    }
    sysErr_Record(2095, self.list);
    return {};
}

bool isQuietUntilCalled(const ScanEntryRef& entry) {
    return paramDb_ReadField(profile_quietUntilCalled, dbGet_ProfileOfEntry(entry.channel)) != 0;
}

ScanEntryRef talkBackChannel() {
    if (self.requested.exists()) return self.requested;
    // Whoever presses PTT so soon hasn't noticed anybody there.
    const bool isNew = osClock_Milliseconds() - self.stand.sinceMs < NOTICED_AFTER_MS;
    if (self.stand.before.exists() && (isNew || convScan_StandsUnheard())) return self.stand.before;
    if (self.stand.landing.exists() && !setting(scanList_leavesLanding)) return self.stand.landing;
    return self.stand.talkBack.exists() ? self.stand.talkBack : talkChannel();
}

// --- The landing

void tellStands(const ScanEntryRef& entry, bool hasFound) {
    const ScanRoles roles = convScanList_Classify(entry.channel);
    ScanMemberClass memberClass = SCAN_MEMBER_OTHER;
    if (roles.selected) memberClass = SCAN_MEMBER_SELECTED;
    if (roles.priority2) memberClass = SCAN_MEMBER_PRIORITY_2;
    if (roles.priority1) memberClass = SCAN_MEMBER_PRIORITY_1;
    osMsg_Send(
        TASK_ID_PERS,
        ScanStands{.channel = entry.channel, .memberClass = memberClass, .changed = hasFound});
}

void endTalk() {
    if (self.talk != TALK_NOW) return;
    self.talk = TALK_OVER;
    convScan_OnNews();  // he may be answered there
}

// A call that has held the scan there doesn't hold it elsewhere.
void leaveLanding() {
    self.inCall = false;
    self.ringsUntilMs = 0;
    tellPers(CP_SCAN_GOES_ON);
}

// PTT answers whoever was heard before the scan came here.
void answerAsBefore() {
    if (self.lastActive == self.activeBefore) return;
    self.lastActive = self.activeBefore;
    osMsg_Send(TASK_ID_PERS, ScanHeardBefore{.channel = self.lastActive.channel});
}

void clearLanding() {
    if (!convScan_HasLanding()) return;
    if (self.stand.isForRequest || convScan_StandsUnheard()) answerAsBefore();
    self.activeBefore = self.lastActive;
    // A repeater may still be on air behind a report, wherever the scan has been since.
    self.stand = {.reportMs = self.stand.reportMs, .reportHz = self.stand.reportHz};
    if (self.talk == TALK_OVER) self.talk = TALK_NONE;
    convScan_ResumeTimerStop();
    leaveLanding();
}

void landOn(const ScanEntryRef& entry, const ScanEntryRef& before = {}) {
    self.stand.landing = entry;
    self.stand.before = before;
    self.stand.sinceMs = self.stand.heardMs = osClock_Milliseconds();
    self.stand.untilMs = 0;
    self.stand.wasFound = self.stand.isOnLanding = true;
    self.stand.wasHeard = !rxUnmute_IsMuted();
}

const ScanEntryRef& present() {
    return self.stand.isOnLanding ? self.stand.landing : self.stand.talkBack;
}

void updateLanding(const ScanEntryRef& before, bool isAnnounced) {
    if (convScan_HasLanding() && self.current == present()) {
        if (self.current != self.stand.landing) self.stand.wasFound = false;
        self.stand.landing = self.current;
        self.stand.isOnLanding = true;
        return;
    }
    if (convScan_HasLanding()) leaveLanding();
    landOn(self.current, before);
    if (isAnnounced) tellStands(self.stand.landing, true);
}

// Coming back to somebody who was heard, the receiver takes him for still there.
void markLanding() {
    if (self.look.wasHeard) {
        convActivity_SetMark(BUSY_BUSY);
        convForce_SetOnce(SUB_SIG_PRESENT);
        convPass_Set();
    } else {
        convActivity_ClearMark();
        convForce_ClearOnce();
    }
}

// --- Timers

bool isQuiet() {
    if (convChan_CurrentKind() != SIGNALLING_MODE_DMR) return rxUnmute_IsMuted();
    return chanMode_DigitalOps()->activity() != DIGITAL_ACTIVITY_OURS;
}

void noteReport() {
    self.stand.reportMs = osClock_Milliseconds();
    self.stand.reportHz = ctxParam_RxFrequency();
}

// Speech that comes before it takes longer, and speech behind it keeps the carrier up. A repeater
// also keeps it up, or is heard right behind the radio's own report.
bool hasHeardReport() {
    constexpr uint64_t LONGEST_REPORT_MS = 1000, LONGEST_TAIL_MS = 500, LONGEST_HANG_MS = 1500;
    const uint32_t hz = ctxParam_RxFrequency();
    const bool isRepeated = hz == self.stand.reportHz && hz != ctxParam_TxFrequency();
    return self.stand.reportMs < self.stand.heardMs + LONGEST_REPORT_MS &&
           osClock_Milliseconds() - self.stand.reportMs <
               LONGEST_TAIL_MS + (isRepeated ? LONGEST_HANG_MS : 0);
}

// The scan has come upon a repeater that is still on air behind a report. Whoever speaks there
// isn't answered so soon.
bool hasJustHeardReport() {
    constexpr uint64_t ANSWERED_AFTER_MS = 1000;
    return self.stand.sinceMs >= self.stand.reportMs && hasHeardReport() &&
           osClock_Milliseconds() - self.stand.reportMs < ANSWERED_AFTER_MS;
}

// It leaves a channel that is quiet until called as the report ends, and finds the carrier's tail
// there. No speaker closes behind that.
bool hasComeBackToReport() {
    return isQuietUntilCalled(self.current) && ctxParam_RxFrequency() == self.stand.reportHz &&
           hasHeardReport();
}

void convScan_DeferOrPost(ConvScanEvent event);

// Many may report behind a conversation. An answer is awaited there as if nobody had.
void waitAsBefore() {
    const uint64_t nowMs = osClock_Milliseconds();
    // Where he hears nobody, its user may still be called.
    if (self.stand.untilMs == 0 && !convScan_StandsUnheard()) answerAsBefore();
    const bool isOver = nowMs >= self.stand.untilMs;
    const bool isAboutToStand = self.machine.event != MACHINE_EVENT_NONE;  // and can't leave yet
    if (isOver && !isAboutToStand) return convScan_DeferOrPost(SCAN_EV_GO_ON);
    convScan_ResumeTimerRun(isOver ? 1 : static_cast<uint32_t>(self.stand.untilMs - nowMs));
}

void convScan_ResumeTimerEvaluate() {
    if (!isScanning() || !isIn(scanStates(SCAN_ON_CHANNEL, SCAN_ON_TALK_BACK))) return;
    if (ctxKind_IsBusy()) return convAdapt_AskAgainAfterTransmission();
    const bool stays = self.talk == TALK_NOW || self.look.isWalking || self.inCall;
    if (stays || !isQuiet()) return;
    const bool isUnanswered = self.stand.isForRequest || hasHeardReport();
    if (isUnanswered && !self.held) return waitAsBefore();
    const bool isOnLanding = self.machine.state == SCAN_ON_CHANNEL
                                 ? self.current == self.stand.landing
                                 : self.next == self.stand.talkBack;
    if (isOnLanding) {
        convScan_ResumeTimerContinue(self.talk != TALK_NONE);
    } else {
        convScan_ResumeTimerStart(self.talk != TALK_NONE);
    }
    self.stand.untilMs = osClock_Milliseconds() + convScan_ResumeTimerRemaining();
}

bool isTimedAs(PriorityInterval interval) {
    return convScan_PriorityTimerIsActive() && convScan_PriorityTimerInterval() == interval;
}

// True: a look has begun.
bool watchPriorities() {
    if (!hasPriorities()) return false;
    if (convScan_TakePriorityDue() || self.look.isWalking) {
        convScan_PostEvent(SCAN_EV_PRIORITY_DUE);
        return true;
    }
    if (!isTimedAs(PRIORITY_STANDING) && !isTimedAs(PRIORITY_BUSY)) {
        convScan_PriorityTimerStart(PRIORITY_STANDING);
    }
    return false;
}

// --- A look at the priority channels, and what waits for its end

void handle(ConvScanEvent event);

void convScan_DeferOrPost(ConvScanEvent event) {
    if (!convScan_IsSampling()) return handle(event);
    ConvScanEvent* const end =
        std::remove(self.look.deferred, self.look.deferred + self.look.deferredCount, event);
    self.look.deferredCount = end - self.look.deferred;
    if (self.look.deferredCount == MOST_DEFERRED) sysErr_FatalStop(event, MOST_DEFERRED);
    self.look.deferred[self.look.deferredCount++] = event;
}

void onLookOver(ScanEntryRef busy) {
    self.look.isWalking = busy.exists();
    if (busy.exists()) {
        convScan_ResumeTimerPause();
        return sample(busy);
    }
    ConvScanEvent waiting[MOST_DEFERRED];
    const size_t count = std::exchange(self.look.deferredCount, 0);
    std::copy_n(self.look.deferred, count, waiting);
    convScan_PostEvent(SCAN_EV_NO_PRIORITY);
    std::for_each_n(waiting, count, convScan_DeferOrPost);
}

void look() {
    self.look.home = self.machine.state == SCAN_LOOKING ? self.current : self.next;
    convScan_TakePriorityDue();
    self.look.wasHeard = !rxUnmute_IsMuted();
    self.look.hasLooked = true;
    ctxKind_Notify(LOOK_BEGINS);
    const bool rings = osClock_Milliseconds() < self.ringsUntilMs;
    if (self.sticky || rings || ctxKind_IsBusy() || convScan_IsMessageArriving())
        return onLookOver({});
    self.look.isWalking = true;
    convScan_PrioritySampleStep({.home = self.look.home,
                                 .looksAtAll = self.held && convScan_ResumeTimerExpired(),
                                 .isHeard = self.look.wasHeard,
                                 .needsSignal = needsSignal(self.look.home),
                                 .mustEnd = [] { return self.look.deferredCount != 0; },
                                 .done = onLookOver});
}

// A call goes on where the scan stands again. False: it has looked nowhere.
bool endLook(const ScanEntryRef& present) {
    if (!std::exchange(self.look.hasLooked, false)) return false;
    ctxKind_Notify(present == self.look.home ? LOOK_STAYED : LOOK_MOVED);
    return true;
}

// --- A voting list within the list

void onVoteOver(bool byRequest) {
    if (byRequest) return convScan_PostEvent(SCAN_EV_END);
    self.use = USED_AFTER_VOTE;
    const ScanEntryRef voted = convScanList_Find(scanStep_LastStood());
    if (voted.exists()) self.lastActive = self.activeBefore = voted;
    convScan_PostEvent(SCAN_EV_RESUME);
}

// Behind the user's words only once somebody replies: a vote that finds nobody would end there.
bool votesHere() {
    if (!self.current.votes || self.held || self.talk == TALK_NOW) return false;
    return self.talk == TALK_NONE || !isQuiet();
}

void handOver() {
    self.use = USED_BY_VOTE;
    convScan_PostEvent(SCAN_EV_SUSPEND);
    scanVote_StartWithinScan(self.current.list, onVoteOver);
}

// --- What the states do

void idle() {
    convAdapt_CancelTune();
    convScanList_Drop();
    convScan_ResetTimers();
    if (self.started) osMsg_Send(TASK_ID_PERS, ScanEnded{.list = self.list});
    clearLanding();
    convUsage_ResetIdle();
    const auto ended = self.ended;
    self = {.machine = self.machine};
    rxUnmute_Evaluate(UNMUTE_THAW);
    if (ended) ended();
}

void refuseStart(ScanRefusal reason, int errorCode) {
    osMsg_Send(TASK_ID_PERS, ScanRefused{.list = self.list, .reason = reason});
    sysErr_Record(errorCode, self.list);
    convScan_PostEvent(SCAN_EV_END);
}

void start() {
    if (self.list >= paramDb_RecordCount(table_scanList)) {
        return refuseStart(SCAN_REFUSED_NO_LIST, 951);
    }
    if (convScanList_Build(self.list, self.selected) < 2) {
        return refuseStart(SCAN_REFUSED_TOO_SHORT, 994);
    }
    rxTiming_ops.enable();
    convUsage_Reset();
    convScan_ResetTimers(self.list);
    self.started = true;
    self.current = self.next = self.lastChecked = convScanList_FirstEntry();
    self.lastActive = convScanList_Find(self.lastActive.channel);
    if (!self.lastActive.exists()) self.lastActive = self.current;
    self.activeBefore = self.lastActive;
    const ScanEntryRef talk = talkChannel();
    osMsg_Send(TASK_ID_PERS, ScanStarted{.list = self.list,
                                         .channel = (talk.exists() ? talk : self.current).channel,
                                         .startValue = self.selected});
    if (self.held) return convScan_PostEvent(SCAN_EV_HOLD);
    if (hasPriorities()) convScan_PriorityTimerStart(PRIORITY_SCANNING);
    self.sticky = isSticky(convScanList_SelectedChannel());
    if (self.sticky) self.requested = convScanList_SelectedChannel();  // there it is held
    convScan_PostEvent(self.sticky ? SCAN_EV_HOLD : SCAN_EV_STARTED);
}

void halt() {
    convScan_DwellTimerStop();
    convScan_ResumeTimerPause();
    rxUnmute_Evaluate(UNMUTE_THAW);
    if (self.use == USED_BY_VOTE) return;
    self.use = std::max(self.use, USED_BY_OTHERS);
    osMsg_Send(TASK_ID_PERS, ScanSuspended{.list = self.list});
}

void tuneToMember() {
    self.earlyVerdict = VERDICT_NONE;
    qualMon_Stop();
    convScan_SelectForSampling();
}

void dwell() {
    if (self.current == self.stand.landing) return convScan_PostEvent(SCAN_EV_QUALIFIED);
    const bool awaitsDcs = subSig_DecoderType() == SUB_SIG_CODE && needsSignal(self.current);
    convScan_DwellTimerStart(awaitsDcs ? DWELL_FOR_DCS_MS : DWELL_MS);
    if (self.earlyVerdict != VERDICT_NONE) {
        convScan_OnVerdict(self.earlyVerdict == VERDICT_QUALIFIED);
    }
}

void goOnUnlessTonesCome() {
    if (toneSeq_IsIdle()) return convScan_PostEvent(SCAN_EV_GO_ON);
    convScan_ResumeTimerEvaluate();
}

void standOnChannel() {
    rxTiming_ops.disable();
    convScan_DwellTimerStop();
    if (!isTunedTo(self.current)) return convScan_PostEvent(SCAN_EV_ELSEWHERE);
    if (isPriority(self.current)) self.look.isWalking = false;
    if (convScanList_Classify(self.current.channel).priority1) rxUnmute_Reevaluate();
    convScan_ResumeTimerEvaluate();
    endLook(self.current);
    const bool votes = votesHere();
    const ScanEntryRef before = talkBackChannel();
    // Behind a vote it is where that stood last. A channel where nobody has been heard yet may be
    // left again for the one before, which a look from there doesn't forget.
    const bool isBackInSilence =
        self.stand.isOnLanding && self.current == self.stand.landing && !self.stand.wasHeard;
    if (!votes && self.use != USED_AFTER_VOTE && !isBackInSilence)
        self.activeBefore = std::exchange(self.lastActive, self.current);
    updateLanding(before, !votes);
    if (self.use == USED_AFTER_VOTE) {
        self.use = USED_BY_SCAN;
        return goOnUnlessTonesCome();
    }
    if (votes) return handOver();
    if (hasComeBackToReport()) convScan_ResumeTimerEvaluate();
    if (convScan_TakeResumeExpired()) return goOnUnlessTonesCome();
    watchPriorities();
}

void leaveChannel() {
    rxTiming_ops.enable();
    rxUnmute_Evaluate(UNMUTE_THAW);
    clearLanding();
    convScan_PostEvent(SCAN_EV_LEFT);
}

void stepToNextMember() {
    if (hasPriorities() && !isTimedAs(PRIORITY_SCANNING)) {
        convScan_PriorityTimerStart(PRIORITY_SCANNING);
    }
    if (self.held) return convScan_PostEvent(SCAN_EV_HOLD);
    clearLanding();
    const ScanEntryRef member = nextMember();
    if (member.exists()) return sample(member);
    sysErr_Record(1578, self.list);
    convScan_PostEvent(SCAN_EV_END);
}

// Behind the last priority channel it goes back to its landing, or on with the list.
void stepToPriority(ScanEntryRef member) {
    self.look.isWalking = member.exists();
    const bool goesBack = !member.exists() || member == self.stand.landing;
    if (goesBack && !self.stand.landing.exists()) return stepToNextMember();
    const bool isBusy = chanStat_BusyState() == BUSY_BUSY;
    if (goesBack) markLanding();
    const bool isTimed = !member.exists() && convScan_PriorityTimerIsActive();
    if (!isTimed && (goesBack || isBusy)) {
        convScan_PriorityTimerStart(isBusy ? PRIORITY_BUSY : PRIORITY_STANDING);
    }
    sample(goesBack ? self.stand.landing : member);
}

void stepOn() {
    convScan_DwellTimerStop();
    if (convScan_IsBusy()) return convScan_PostEvent(SCAN_EV_BLOCKED);
    if (convScan_TakePriorityDue()) {
        convScan_ResumeTimerPause();
        self.look.wasHeard = !rxUnmute_IsMuted();
        return stepToPriority(convScanList_FirstPriority());
    }
    if (self.look.isWalking) return stepToPriority(convScanList_NextPriority());
    stepToNextMember();
}

void chooseTalkBack() {
    convScan_DwellTimerStop();
    self.look.isWalking = false;
    self.next = talkBackChannel();
    if (!isTunedTo(self.next)) return convScan_SelectForLanding();
    convAdapt_CancelTune();
    convScan_PostEvent(SCAN_EV_ON_TALK_BACK);
}

void standOnTalkBack() {
    if (!isTunedTo(self.next)) return convScan_PostEvent(SCAN_EV_ELSEWHERE);
    self.requested = {};
    convScan_ResumeTimerEvaluate();
    if (!endLook(self.next)) rxUnmute_Evaluate(UNMUTE_THAW);
    if (!convScan_HasLanding()) {
        self.stand.wasFound = false;
    } else if (self.next != present()) {
        tellPers(CP_SCAN_GOES_ON);
    }
    self.stand.isOnLanding = false;
    self.stand.talkBack = self.next;
    tellStands(self.next, false);
    if (isPinned() || watchPriorities()) return;
    if (!self.held && !isHalted()) convScan_PostEvent(SCAN_EV_GO_ON);
}

void leaveTalkBack() {
    if (isPinned()) return convScan_PostEvent(SCAN_EV_BLOCKED);
    clearLanding();
    convScan_PostEvent(SCAN_EV_LEFT);
}

void returnToListening() {
    if (isPinned()) return convScan_PostEvent(SCAN_EV_BLOCKED);
    if (!convScan_HasLanding()) return sample(presentMember());
    self.current = self.stand.talkBack.exists() ? self.stand.talkBack : self.stand.landing;
    if (!isTunedTo(self.current)) return convScan_SelectForSampling();
    convAdapt_CancelTune();
    convScan_PostEvent(SCAN_EV_ON_LANDING);
}

void resume() {
    if (ctxKind_IsBusy()) return convScan_PostEvent(SCAN_EV_BLOCKED);
    if (isPinned()) return convScan_PostEvent(SCAN_EV_HOLD);
    if (convScan_PriorityIsDue()) return convScan_PostEvent(SCAN_EV_PRIORITY_DUE);
    if (self.look.isWalking) return sample(self.current);
    if (convScan_HasLanding() && self.stand.isOnLanding) return sample(self.stand.landing);
    if (convScan_HasLanding()) {
        self.next = self.stand.talkBack;
        return convScan_PostEvent(SCAN_EV_TUNE_TALK_BACK);
    }
    if (self.held) return convScan_PostEvent(SCAN_EV_HOLD);
    sample(presentMember());
}

void makeSelected() {
    convScanList_SetSelected(self.selected);
    osMsg_Send(TASK_ID_PERS, ScanMemberTaken{.channel = self.selected});
}

void takeMember() {
    if (!convScan_IsBusy()) clearLanding();
    self.look.isWalking = false;
    makeSelected();
    const ScanEntryRef member = convScanList_SelectedChannel();
    const bool wasSticky = std::exchange(self.sticky, isSticky(member));
    if (self.sticky) {
        self.stand.talkBack = {};
    } else if (wasSticky) {
        clearLanding();
    }
    if (member.exists() && convScanList_Contains(member.channel)) {
        landOn(member);
        self.stand.wasHeard = true;  // PTT belongs there, as if somebody were
        tellStands(member, true);
    }
    convScan_PostEvent(SCAN_EV_RESUME);
}

void refuseDelete(ScanDeleteRefusal reason) {
    osMsg_Send(TASK_ID_PERS, ScanDeleteRefused{.reason = reason});
}

bool isDeletable(ScanDeleteRefusal* reason) {
    const ScanRoles roles = convScanList_Classify(self.stand.landing.channel);
    if (self.stand.landing.votes) {
        *reason = SCAN_KEEPS_NO_MEMBER;
    } else if (roles.selected) {
        *reason = SCAN_KEEPS_SELECTED;
    } else if ((roles.priority1 && !setting(scanList_deletesPriority1)) ||
               (roles.priority2 && !setting(scanList_deletesPriority2))) {
        *reason = SCAN_KEEPS_PRIORITY_MEMBER;
    } else {
        *reason = SCAN_KEEPS_LAST_MEMBER;
        return convScanList_DistinctCount() > 1;
    }
    return false;
}

void deleteLanding() {
    if (!self.stand.wasFound) {
        refuseDelete(SCAN_KEEPS_AS_NOT_STOPPED);
        return convScan_PostEvent(SCAN_EV_DELETED);
    }
    ScanDeleteRefusal reason;
    if (isDeletable(&reason)) {
        if (convScanList_Remove(self.stand.landing.channel) != 0) {
            tellPers(CP_SCAN_CHANNEL_DELETED);
            return convScan_PostEvent(SCAN_EV_DELETED);
        }
        sysErr_Record(3190, self.stand.landing.channel);
    }
    refuseDelete(reason);
    self.current = present();
    convScan_PostEvent(SCAN_EV_KEPT);
}

void awaitChannel() {}

constexpr MachineAction entered[] = {
    idle,
    start,
    halt,
    tuneToMember,
    dwell,
    standOnChannel,
    leaveChannel,
    stepOn,
    chooseTalkBack,
    convScan_SelectForLanding,
    standOnTalkBack,
    leaveTalkBack,
    returnToListening,
    look,
    look,
    resume,
    awaitChannel,
    awaitChannel,
    takeMember,
    deleteLanding,
};

struct Cells {
    uint8_t next[SCAN_STATES][SCAN_EVENTS];
};
constexpr Cells cells = [] {
    Cells filled{};
    for (uint8_t state = 0; state < SCAN_STATES; state++) {
        std::ranges::fill(filled.next[state], MACHINE_FATAL);
        for (const ConvScanRule& rule : convScan_rules) {
            if (rule.from & scanStates(state)) filled.next[state][rule.event] = rule.to;
        }
    }
    return filled;
}();
constexpr MachineTable table = machine_Table(cells.next, entered, 626);

// PERS waits for an answer to some requests, also when they come too late.
void handle(ConvScanEvent event) {
    const bool isOver = isIn(scanStates(SCAN_IDLE, SCAN_ENDING));
    if (event == SCAN_EV_DELETE && (!isIn(SCAN_STANDS | SCAN_TALKS_BACK) || isHalted())) {
        return refuseDelete(isOver ? SCAN_KEEPS_AS_INACTIVE : SCAN_KEEPS_AS_NOT_STOPPED);
    }
    if (event == SCAN_EV_TAKE_MEMBER && isOver) {
        return osMsg_Send(TASK_ID_PERS,
                          ScanCallProgress{.channel = self.selected, .reason = SCAN_REFUSED_BUSY});
    }
    if (isIdle()) return;
    if (event == SCAN_EV_TAKE_MEMBER && isHalted()) return makeSelected();
    // Where it had tuned to for somebody, others may have the radio now.
    if (event != SCAN_EV_END && isHalted()) return;
    convScan_PostEvent(event);
}

}  // namespace

void convScan_Init() { machine_Start(self.machine, table); }

void convScan_Start(bool held, uint16_t list, ChannelEntry selected, ChannelEntry talksOn) {
    if (!self.machine.table || !isIdle()) {
        sysErr_Record(799, list);
        return osMsg_Send(TASK_ID_PERS, ScanRefused{.list = list, .reason = SCAN_REFUSED_RUNNING});
    }
    self = {.machine = self.machine,
            .list = list,
            .selected = selected,
            .lastActive = {.channel = talksOn},
            .held = held};
    convScan_PostEvent(SCAN_EV_START);
}

void convScan_End(void (*ended)()) {
    if (isIdle()) {
        if (ended) ended();
        return;
    }
    self.ended = ended;
    rxTiming_ops.disable();
    convScan_DeferOrPost(SCAN_EV_END);
}

void convScan_TakeMember(ChannelEntry channel) {
    if (channel == SCAN_NO_CHANNEL) {
        sysErr_Record(3539);
        return;
    }
    self.selected = channel;
    convScan_DeferOrPost(SCAN_EV_TAKE_MEMBER);
}

void convScan_DeleteChannel() { convScan_DeferOrPost(SCAN_EV_DELETE); }

void convScan_Hold() {
    self.held = true;
    convScan_DeferOrPost(SCAN_EV_HOLD);
}

void convScan_Release(bool atOnce) {
    self.held = false;
    if (!isScanning()) return;
    const bool isOver = convScan_TakeResumeExpired();
    if (atOnce || isOver || !self.stand.landing.exists() || setting(scanList_resumeByUser)) {
        convScan_DeferOrPost(SCAN_EV_GO_ON);
    }
}

void convScan_Suspend() { convScan_DeferOrPost(SCAN_EV_SUSPEND); }

void convScan_Resume() {
    self.use = USED_BY_SCAN;
    endTalk();
    convScan_PriorityTimerResume();
    osMsg_Send(TASK_ID_PERS, ScanResumed{.list = self.list});
    convScan_PostEvent(SCAN_EV_RESUME);
}

void convScan_Select(ChannelEntry channel) {
    if (isIn(scanStates(SCAN_HALTED, SCAN_ON_TALK_BACK))) {
        self.use = USED_WITH_SCAN;
        self.requested = convScanList_Find(channel);
    }
    convScan_PostEvent(SCAN_EV_SELECT);
}

void convScan_GoTo(ChannelEntry channel) {
    if (isIdle()) return;
    // Whoever has asked for a channel transmits there, not where somebody was heard before.
    const bool isThere = self.talk == TALK_NOW && channel == SCAN_NO_CHANNEL;
    if (self.talk != TALK_NOW) {
        self.talkBefore = std::exchange(self.talk, TALK_NOW);
        self.stand.untilBeforeMs = self.stand.untilMs;
    }
    self.requested = isThere ? self.stand.talkBack : convScanList_Find(channel);
    // The user's own one needn't be scanned.
    const ScanEntryRef selected = convScanList_SelectedChannel();
    if (!self.requested.exists() && channel == selected.channel) self.requested = selected;
    const bool isAnswer = channel == SCAN_NO_CHANNEL && !isThere;
    if (isAnswer && hasJustHeardReport()) self.requested = self.stand.before;
    self.stand.reportMs = 0;  // he may be answered
    convScan_ResumeTimerStop();
    convScan_PriorityTimerPause();
    convScan_DeferOrPost(SCAN_EV_GO_TO);
}

void convScan_FreeChannel(bool hasTransmitted) {
    endTalk();
    convScan_PriorityTimerResume();
    convScan_DeferOrPost(hasTransmitted ? SCAN_EV_FREED : SCAN_EV_TX_REFUSED);
}

void convScan_ForgetReport() {
    if (isHalted()) return;
    if (self.talk != TALK_NONE) self.talk = self.talkBefore;
    if (!self.stand.landing.exists()) {
        clearLanding();
    } else if (self.stand.talkBack == self.stand.landing) {
        self.stand.isOnLanding = true;  // whoever is heard there goes on
    }
    self.stand.talkBack = {};
    noteReport();
    self.stand.heardMs = self.stand.reportMs;
    // One that others keep from the air has counted as speech until now.
    self.stand.untilMs = self.stand.untilBeforeMs;
    if (self.machine.state == SCAN_ON_CHANNEL) convScan_ResumeTimerEvaluate();
}

void convScan_OnCall(bool begins) {
    if (isIdle()) return;
    self.inCall = begins;
    if (begins) {
        convScan_OnNews();
        convScan_ResumeTimerPause();
    } else {
        self.ringsUntilMs = 0;
        convScan_ResumeTimerEvaluate();
    }
}

// Whoever is there has answered by then. Somebody may need help on a priority channel.
void convScan_OnRing(bool rings) {
    constexpr uint32_t ANSWERED_WITHIN_MS = 20'000;
    self.ringsUntilMs = rings && !isIdle() ? osClock_Milliseconds() + ANSWERED_WITHIN_MS : 0;
}

void convScan_OnChannelEntered() { convScan_PostEvent(SCAN_EV_ENTERED); }
void convScan_OnChannelUnusable() { convScan_PostEvent(SCAN_EV_NO_CHANNEL); }

void convScan_OnVerdict(bool qualified) {
    if (self.machine.state == SCAN_TUNING) {
        self.earlyVerdict = qualified ? VERDICT_QUALIFIED : VERDICT_NOT_QUALIFIED;
    } else {
        convScan_PostEvent(qualified ? SCAN_EV_QUALIFIED : SCAN_EV_NOT_QUALIFIED);
    }
}

void convScan_OnAudio(bool heard) {
    if (!heard) return convScan_ResumeTimerEvaluate();
    if (!isScanning()) return;
    self.stand.heardMs = osClock_Milliseconds();
    convScan_OnNews();
    convScan_ResumeTimerStop();
    if (self.machine.state == SCAN_ON_CHANNEL && votesHere()) handOver();
}

void convScan_OnResumeTimer() {
    if (!convScan_OnResumeExpiry() || isHalted() || self.held) return;
    convScan_TakeResumeExpired();
    if (convScan_IsMessageArriving()) {
        constexpr uint32_t AGAIN_MS = 50;
        if (hasComeBackToReport()) return convScan_ResumeTimerRun(AGAIN_MS);
        return convScan_ResumeTimerStart(false);
    }
    convScan_DeferOrPost(SCAN_EV_GO_ON);
}

void convScan_OnPriorityTimer() {
    if (!convScan_OnPriorityExpiry() || isHalted() || self.talk == TALK_NOW) return;
    convScan_PostEvent(SCAN_EV_PRIORITY_DUE);
}

void convScan_ExtendDwell() {
    if (self.machine.state == SCAN_DWELLING && qualMon_IsDigital()) {
        convScan_DwellTimerStart(DWELL_FOR_DMR_MS);
    }
}

void convScan_OnMessage() {
    if (self.machine.state == SCAN_DWELLING) convScan_PostEvent(SCAN_EV_QUALIFIED);
}

void convScan_OnNews() {
    // PTT answers there from now on.
    if (convScan_StandsUnheard()) tellStands(self.stand.landing, true);
    self.stand.wasHeard = true;
    self.stand.isForRequest = false;
}

void convScan_OnOwnAnswer() {
    constexpr uint64_t LONGEST_REQUEST_MS = 3000;
    constexpr uint64_t TAIL_MS = 600;  // of a repeater, which would stop the scan again
    const uint64_t nowMs = osClock_Milliseconds();
    const bool isRecent = nowMs - self.stand.sinceMs < LONGEST_REQUEST_MS;
    if (!self.stand.landing.exists() || self.stand.wasHeard || !isRecent) return;
    self.stand.isForRequest = true;
    self.stand.untilMs = nowMs + TAIL_MS;
    convScan_ResumeTimerEvaluate();
}

void convScan_OnReport() {
    if (self.machine.state != SCAN_ON_CHANNEL) return;
    noteReport();
    convScan_ResumeTimerEvaluate();
}

// The receiver would lose a part of it, and with that the whole message.
bool convScan_IsMessageArriving() {
    const DigitalChannelOps* digital = chanMode_DigitalOps();
    return convData_IsReceiving() || selcall_IsReceiving() || !toneSeq_IsIdle() ||
           (digital && digital->receivesPacket());
}

void convScan_RememberChecked() {
    if (isScanning() && isTunedTo(self.current)) self.lastChecked = self.current;
}

bool convScan_IsNotIdle() { return !isIdle(); }
bool convScan_IsEngaged() {
    if (self.machine.state == SCAN_ON_TALK_BACK) return !isHalted();
    return !isIn(scanStates(SCAN_IDLE, SCAN_HALTED));
}
bool convScan_IsBusy() { return self.talk == TALK_NOW || ctxKind_IsBusy(); }
bool convScan_IsHalted() { return isHalted(); }
bool convScan_HasLanding() { return self.stand.landing.exists() || self.stand.talkBack.exists(); }
bool convScan_StandsUnheard() {
    return self.stand.isOnLanding && !self.stand.wasHeard && isQuietUntilCalled(self.stand.landing);
}
bool convScan_IsOnLook() { return isScanning() && self.look.hasLooked; }
bool convScan_IsSearching() { return isScanning() && isIn(scanStates(SCAN_TUNING, SCAN_DWELLING)); }
bool convScan_SignallingNotRequired() {
    return isIn(scanStates(SCAN_DWELLING, SCAN_ON_CHANNEL)) && !needsSignal(self.current);
}
ChannelEntry convScan_LastChecked() { return self.lastChecked.channel; }
