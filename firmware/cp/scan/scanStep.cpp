#include "cp/scan/scanStep.h"

#include <algorithm>
#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/channel/convChan.h"
#include "cp/channel/ctxKind.h"
#include "cp/scan/convScan.h"
#include "cp/scan/eventTimer.h"
#include "cp/scan/scanCheck.h"
#include "cp/scan/scanTrace.h"
#include "cp/scan/voteList.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/rxUnmute.h"
#include "rf/receiver/rxLevel.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t NOT_ENTERED_MS = 100;
constexpr uint32_t QUALIFYING_MS = 750;
constexpr uint32_t SHORTEST_RESUME_MS = 500;

enum State : uint8_t {
    CREATED = 1,
    SEARCHING,  // the check machine works
    INTERRUPTING,
    TUNING,
    ON_CHANNEL,
    VOTING_AGAIN,
    LEAVING,
    PAUSING,
    PAUSED,
    NOT_ENTERED,
    FAILED,
    QUALIFYING,
    TRYING_NEXT,
};

struct Hold {
    bool held;
    bool holdChanged;  // while it was suspended
    bool callActive;
    bool afterTalk;
    bool afterReport;  // of its position, which nobody answers
    bool blocked;
    bool armed;  // the time between two votes is over
};

constinit struct {
    State state;
    uint16_t current;
    bool onChannel;
    ChannelEntry lastStood;
    uint16_t pending;
    uint16_t selected;
    bool qualifies;  // else any channel will do: somebody wants to talk
    ScanTimer<CP_MSG_VOTE_STEP_TIMER> timer;

    Hold hold;
    ScanTimer<CP_MSG_SCAN_RESUME_TIMER> resumeTimer;
    ScanTimer<CP_MSG_VOTE_HOLD_TIMER> holdTimer;
} self{};

uint32_t setting(ParamField field) { return paramDb_ReadField(field, scanVote_List()); }

// --- When to leave

bool scanHold_CanLeave() {
    if (ctxKind_IsBusy()) convAdapt_AskAgainAfterTransmission();
    return self.onChannel && !scanVote_IsSuspended() && !self.hold.held && !scanHold_CallActive();
}

// A call keeps the radio on its channel, but on no DMR repeater that it has lost: the others of the
// list carry the call, too.
bool scanHold_ResumeAllowed() {
    const bool isDmr = convChan_CurrentKind() == SIGNALLING_MODE_DMR;
    const bool isDmrBusy = isDmr && chanStat_BusyBySource() == BUSY_BUSY;
    const bool isKept = self.hold.blocked && (!isDmr || scanVote_IsWithinScan());
    return scanHold_CanLeave() && rxUnmute_IsMuted() && !isDmrBusy && !isKept;
}

uint32_t resumeDelayMs() {
    const uint32_t ms =
        setting(self.hold.afterTalk ? scanList_resumeAfterTalkMs : scanList_resumeMs);
    return scanVote_ChecksSignal() ? ms : std::max(ms, SHORTEST_RESUME_MS);
}

void scanHold_TryResume(bool atOnce = false) {
    if (!scanHold_ResumeAllowed()) return scanTimer_Stop(self.resumeTimer);
    if (atOnce || self.hold.afterReport || resumeDelayMs() == 0)
        return scanVote_PushRing(STEP_EV_LEAVE);
    scanTimer_Start(self.resumeTimer, resumeDelayMs());
}

// Somebody talks for long, and the radio may have moved: it votes again unless he is strong enough.
// False: this is not the time for it.
bool scanHold_CheckHold() {
    const bool isDue = setting(scanList_holdSeconds) != 0 && self.hold.armed;
    if (!isDue || rxUnmute_IsMuted() || !scanHold_CanLeave()) return false;
    if (scanCheck_IsEnough(rx_ReadDspLevel()) || convScan_IsMessageArriving()) {
        scanHold_StartHoldTimer();
    } else {
        scanVote_PushRing(STEP_EV_HOLD_OVER);
    }
    return true;
}

// --- What the states do

void search() {
    scanVote_PushRing(CHECK_EV_START);
    scanTimer_Stop(self.resumeTimer);
    scanStep_KeepQuiet(true);
}

ChannelUsageRecord scanStep_BuildRequest(uint16_t place) {
    const uint16_t kind = dbGet_KindOfEntry(scanVote_Entry(place).channel);
    const bool isDmr = kind == PROFILE_KIND_DMR_PROFILE;
    const ChannelUsage usage = scanVote_ChecksSignal() ? CHANNEL_IS_SAMPLED : CHANNEL_IS_SELECTED;
    return {.usage = self.qualifies ? usage : CHANNEL_IS_NOT_SCANNED,
            .needsSignal = true,
            .digital = isDmr,
            .noSignalNeeded = isDmr};
}

void tune() {
    scanTimer_Stop(self.timer);
    scanVote_SetNotifyHooks(true);
    const uint16_t selected = std::exchange(self.selected, VOTE_NO_PLACE);
    const uint16_t pending = std::exchange(self.pending, VOTE_NO_PLACE);
    self.qualifies = selected == VOTE_NO_PLACE && pending != VOTE_NO_PLACE;
    uint16_t place = self.qualifies ? pending : self.current;
    if (selected != VOTE_NO_PLACE) place = selected;
    if (!scanVote_TuneToEntry(place, scanStep_BuildRequest(place))) {
        scanVote_PushRing(STEP_EV_NOT_ENTERED);
    }
}

void stand() {
    scanTimer_Stop(self.timer);
    self.pending = self.selected = VOTE_NO_PLACE;
    if (scanVote_Entered() != self.current) scanStep_SetCurrent(scanVote_Entered());
    const bool isThere =
        chanMode_Get() != CHANNEL_MODE_DIGITAL || chanStat_BusyBySource() == BUSY_BUSY;
    osMsg_Send(TASK_ID_PERS,
               ScanStands{.channel = scanVote_Entry(self.current).channel, .value = isThere});
    self.onChannel = true;
    self.lastStood = scanVote_Entry(self.current).channel;
    if (!scanHold_CheckHold()) scanHold_TryResume();
    scanStep_KeepQuiet(false);
    scanTrace_Stands(self.current);
}

void leave() {
    osMsg_SendEvent(TASK_ID_PERS, CP_SCAN_GOES_ON);
    self.onChannel = false;
    scanTrace_Leaves();
    scanVote_RaiseInternal(STEP_EV_LEAVE);
}

void qualify() {
    scanTimer_Start(self.timer, QUALIFYING_MS);
    scanStep_KeepQuiet(false);
    scanTrace_Entered();
    if (!self.qualifies) scanVote_RaiseInternal(STEP_EV_QUALIFIED);
}

void tryNextRank() {
    scanTimer_Stop(self.timer);
    if (scanVote_Detection() == BUSY_FREE) return scanVote_RaiseInternal(STEP_EV_LEAVE);
    const uint16_t place = scanVote_Entered();
    if (scanVote_Detection() == BUSY_BUSY) scanVote_RaiseDetectSetting(place);
    self.pending = scanVote_FindRank(scanVote_Entry(place).voteRank + 1);
    if (self.pending == VOTE_NO_PLACE) scanCheck_OnNoWinner();
    scanVote_RaiseInternal(self.pending != VOTE_NO_PLACE ? STEP_EV_NOT_QUALIFIED : STEP_EV_LEAVE);
}

void scanStep_Enter(State state) {
    self.state = state;
    switch (state) {
        case CREATED:
        case PAUSING:
            return;
        case SEARCHING:
            return search();
        case INTERRUPTING:
            return scanVote_PushRing(CHECK_EV_GIVE_WAY);
        case TUNING:
            return tune();
        case ON_CHANNEL:
            return stand();
        case VOTING_AGAIN:
            scanVote_PushRing(CHECK_EV_HOLD_OVER);
            return scanVote_RaiseInternal(STEP_EV_LEAVE);
        case LEAVING:
            return leave();
        case PAUSED:
            self.onChannel = false;
            scanTimer_Stop(self.timer);
            scanStep_KeepQuiet(false);
            return scanVote_PushRing(CONTROL_EV_PAUSED);
        case NOT_ENTERED:
            return scanTimer_Start(self.timer, NOT_ENTERED_MS);
        case FAILED:
            return scanVote_PushRing(CONTROL_EV_END);
        case QUALIFYING:
            return qualify();
        case TRYING_NEXT:
            return tryNextRank();
    }
}

constexpr VoteTransition<State> transitions[] = {
    {STEP_EV_JUMP, voteStates(CREATED, SEARCHING), INTERRUPTING},
    {STEP_EV_JUMP, voteStates(ON_CHANNEL), ON_CHANNEL},
    {STEP_EV_JUMP, voteStates(PAUSING, PAUSED, QUALIFYING), TUNING},
    {STEP_EV_LEAVE, voteStates(CREATED, LEAVING, PAUSED), SEARCHING},
    {STEP_EV_LEAVE, voteStates(ON_CHANNEL), LEAVING, scanTrace_StayEnds},
    {STEP_EV_LEAVE, voteStates(VOTING_AGAIN, TRYING_NEXT), LEAVING},
    {STEP_EV_PAUSE, voteStates(INTERRUPTING, TUNING, NOT_ENTERED), PAUSING},
    {STEP_EV_PAUSE, voteStates(FAILED, QUALIFYING), PAUSED},
    {STEP_EV_PAUSE, voteStates(ON_CHANNEL), PAUSED, scanTrace_StayEnds},
    {STEP_EV_RESUME, voteStates(ON_CHANNEL, PAUSED), TUNING},
    {STEP_EV_HOLD_OVER, voteStates(ON_CHANNEL), VOTING_AGAIN, scanTrace_StayEnds},
    {STEP_EV_HOLD_OVER, voteStates(TRYING_NEXT), VOTING_AGAIN},
    {STEP_EV_CANDIDATE, voteStates(SEARCHING, INTERRUPTING), TUNING},
    {STEP_EV_CANDIDATE, voteStates(PAUSING), PAUSED},
    {STEP_EV_ENTERED, voteStates(PAUSING), PAUSED},
    {STEP_EV_ENTERED, voteStates(NOT_ENTERED), TUNING},
    {STEP_EV_ENTERED, voteStates(TUNING), QUALIFYING},
    {STEP_EV_NOT_ENTERED, voteStates(TUNING), NOT_ENTERED},
    {STEP_EV_NOT_ENTERED, voteStates(PAUSING), PAUSED},
    {STEP_EV_QUALIFIED, voteStates(QUALIFYING), ON_CHANNEL},
    {STEP_EV_NOT_QUALIFIED, voteStates(QUALIFYING), TRYING_NEXT},
    {STEP_EV_NOT_QUALIFIED, voteStates(TRYING_NEXT), TUNING},
    {STEP_EV_TIMER, voteStates(NOT_ENTERED), FAILED},
    {STEP_EV_TIMER, voteStates(QUALIFYING), ON_CHANNEL},
    {STEP_EV_TIMER, voteStates(PAUSING), PAUSED},
};

}  // namespace

void scanStep_Create(ChannelEntry talksOn) {
    const uint16_t first = scanWalk_Restart(), place = scanVote_FindChannel(talksOn);
    self.current = place == VOTE_NO_PLACE ? first : place;
    self.onChannel = false;
    self.lastStood = SCAN_NO_CHANNEL;
    self.pending = self.selected = VOTE_NO_PLACE;
    scanStep_Enter(CREATED);
}

void scanStep_Destroy() {
    self.onChannel = false;
    scanStep_KeepQuiet(false);
    scanTimer_Stop(self.timer);
}

void scanStep_OnEvent(VoteEvent event) {
    if (event == STEP_EV_JUMP) {
        self.pending = VOTE_NO_PLACE;
        self.qualifies = false;
    }
    const auto* transition = scanVote_Transition(transitions, self.state, event);
    if (!transition) return;
    if (transition->before) transition->before();
    scanStep_Enter(transition->to);
}

void scanStep_OnTimer() {
    if (scanTimer_TakeExpiry(self.timer)) scanVote_PushRing(STEP_EV_TIMER);
}

uint16_t scanStep_Current() { return self.current; }
bool scanStep_OnChannel() { return self.onChannel; }
ChannelEntry scanStep_LastStood() { return self.lastStood; }
void scanStep_SetCurrent(uint16_t place) {
    self.current = place;
    osMsg_Send(TASK_ID_PERS, VoteChannel{.channel = scanVote_Entry(place).channel});
}
void scanStep_SetPending(uint16_t place) { self.pending = place; }
void scanStep_Select(uint16_t place) { self.selected = place; }
void scanStep_KeepQuiet(bool quiet) { audioArb_SetInhibit(AUDIO_VOTE_SILENCE, quiet); }

void scanHold_Create() { self.hold = {.armed = true}; }
void scanHold_Destroy() {
    scanTimer_Stop(self.resumeTimer);
    scanTimer_Stop(self.holdTimer);
}

void scanHold_HoldNow() {
    self.hold.held = true;
    self.hold.holdChanged = scanVote_IsSuspended();
    if (!self.hold.holdChanged) scanVote_PushRing(STEP_EV_JUMP);
    scanTimer_Stop(self.resumeTimer);
}

void scanHold_Release() {
    self.hold.held = false;
    scanHold_TryResume(setting(scanList_resumeByUser) != 0);
    scanHold_CheckHold();
}
bool scanHold_IsHeld() { return self.hold.held; }

void scanHold_GoToChannel() {
    self.hold.callActive = self.hold.afterTalk = true;
    self.hold.afterReport = false;
    scanTimer_Stop(self.resumeTimer);
}

// Within a scan a vote that finds nobody would end.
void scanHold_ForgetReport() {
    self.hold.afterReport = !scanVote_IsWithinScan();
    scanHold_TryResume();
}

void scanHold_CallEnded(bool hasTransmitted) {
    if (!std::exchange(self.hold.callActive, false) || !scanHold_CanLeave()) return;
    if (hasTransmitted && setting(scanList_votesAfterTalk)) self.hold.armed = true;
    // Within a scan it waits for the reply: a vote that finds nobody would end there.
    if (self.hold.armed && !scanVote_IsWithinScan()) {
        scanVote_PushRing(STEP_EV_HOLD_OVER);
    } else {
        scanHold_TryResume();
    }
}
bool scanHold_CallActive() { return self.hold.callActive || ctxKind_IsBusy(); }

void scanHold_OnCall(bool begins) {
    self.hold.blocked = begins;
    scanHold_TryResume();
}

void scanHold_OnAudio(bool heard) {
    if (!heard) return scanHold_TryResume();
    self.hold.afterReport = false;
    scanTimer_Stop(self.resumeTimer);
    scanHold_CheckHold();
}

void scanHold_OnPassStart() { self.hold.afterTalk = self.hold.afterReport = false; }

void scanHold_StartHoldTimer() {
    self.hold.armed = false;
    if (const uint32_t seconds = setting(scanList_holdSeconds)) {
        scanTimer_Start(self.holdTimer, seconds * 1000);
    }
}

// The step machine tunes anew, and finds out there whether it may leave.
void scanHold_AfterResume() {
    self.hold.callActive = false;
    if (std::exchange(self.hold.holdChanged, false) && self.hold.held) scanHold_HoldNow();
}

void scanHold_ResumeAfterDelete() {
    self.hold.armed = true;
    scanVote_PushRing(STEP_EV_LEAVE);
}

void scanHold_ResumeCheck() {
    if (self.onChannel) scanHold_TryResume();
}

void scanHold_OnResumeTimer() {
    if (scanTimer_TakeExpiry(self.resumeTimer)) scanHold_TryResume(!convScan_IsMessageArriving());
}

void scanHold_OnHoldTimer() {
    if (!scanTimer_TakeExpiry(self.holdTimer)) return;
    self.hold.armed = true;
    scanHold_CheckHold();
}
