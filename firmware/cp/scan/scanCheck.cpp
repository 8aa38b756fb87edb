#include "cp/scan/scanCheck.h"

#include <utility>

#include "cp/scan/eventTimer.h"
#include "cp/scan/scanStep.h"
#include "cp/scan/scanTrace.h"
#include "cp/scan/voteList.h"
#include "rf/receiver/rxLevel.h"
#include "settings/scanning.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t QUALIFYING_MS = 750;
constexpr uint32_t RETRY_MS = 100;
constexpr int16_t IMPLAUSIBLY_STRONG_DBM = -49;

// Where the sweep can't start, the machine walks: it makes each member the radio's channel in turn.
enum State : uint8_t {
    CREATED = 1,
    GIVING_WAY,
    DONE,  // the step machine works
    HOLD_OVER,
    STARTING_PASS,
    WALK_TUNING,
    WALK_QUALIFYING,
    SWEEPING,
    DWELLING,  // other repeaters may take longer to come up
    STARTING_VOTE,
    WALK_VOTE_LISTENING,
    WALK_VOTE_HAS_SIGNAL,
    WALK_VOTE_HAS_LEVEL,
    WALK_VOTE_JUDGING,
    WALK_VOTE_TUNING,
    VOTING,
    DECIDING,
    PAUSING,
    PAUSED,
    NOT_ENTERED,
    VOTE_NOT_ENTERED,
    FAILED,
};

constinit struct {
    State state;
    uint16_t current;
    bool measured;  // the channel that the radio is on, with this level
    int16_t level;
    bool awaitsChannel;
    bool measuresAll;  // whoever was strong enough had the wrong tone
    bool hasMeasuredAll;
    bool knowsStrangers;  // all who were there had the wrong tone
    ScanTimer<CP_MSG_VOTE_CHECK_TIMER_A> dwellTimer;
    ScanTimer<CP_MSG_VOTE_CHECK_TIMER_B> timer;
} self{};

uint32_t setting(ParamField field) { return paramDb_ReadField(field, scanVote_List()); }

int16_t enoughDbm() {
    if (setting(scanList_voteByLevel) != 1 || self.measuresAll) return SWEEP_NO_LEVEL / 10;
    return paramDb_ReadField(scanList_enoughDbm, scanVote_List(), 0, PARAM_SIGNED);
}

void raise(VoteEvent event) {
    scanVote_PushRing(event);
    scanVote_RunEvents();
}

// --- What the sweep tells

bool scanCheck_OnChannelResult(uint16_t place) {
    const ScanMeasurement& result = scanVote_Measurement(place);
    constexpr BusyState detections[] = {BUSY_UNKNOWN, BUSY_BUSY, BUSY_FREE};
    scanVote_SetDetection(detections[result.squelchOpen]);
    if (self.state == SWEEPING) {
        scanTrace_CountChannel();
        scanTrace_ScanLine(place, result.signal);
    }
    if (self.state != STARTING_VOTE && self.state != VOTING) return false;
    scanVote_NoteLevel(place, result.signal == SWEEP_YES, result.level);
    scanTrace_VoteLine(place, result.signal, result.level);
    return place == scanStep_Current() && result.signal != SWEEP_YES;  // it may have faded only
}

void scanCheck_OnSignalFound(uint16_t place, int16_t) {
    if (self.state != SWEEPING) return;
    self.current = place;
    raise(CHECK_EV_SIGNAL);
}

void onQuietPass() {
    if (self.state == SWEEPING) scanVote_OnNobodyThere();
}
void scanCheck_OnPassEnded() { raise(CHECK_EV_GO_ON); }
void scanCheck_OnSweepStopped() { raise(CHECK_EV_SWEEP_OVER); }

constexpr SweepCallbacks searching = {
    .found = scanCheck_OnSignalFound, .ended = onQuietPass, .decided = scanCheck_OnChannelResult};
constexpr SweepCallbacks voting = {.ended = scanCheck_OnPassEnded,
                                   .decided = scanCheck_OnChannelResult};

// False: the radio can't be tuned just now.
bool sweep(const SweepParams& params, const SweepCallbacks& callbacks,
           uint16_t leftOut = VOTE_NO_PLACE) {
    const SweepRestart restart = {&params, &callbacks, true, SWEEP_AT_START_INDEX};
    const bool sweeps = chanSweep_IsStopped()
                            ? chanSweep_Restart(restart)
                            : scanVote_StartSweep(params, callbacks, leftOut) == 0;
    if (sweeps) {
        scanVote_RaiseInternal(CHECK_EV_SWEEPS);
    } else {
        scanTimer_Start(self.timer, RETRY_MS);
    }
    return sweeps;
}

// --- The channel that the radio is on

// True: none has been stronger.
bool scanCheck_Measure() {
    self.measured = true;
    self.level = rx_ReadDspLevel();
    return scanVote_IsBest(self.level);
}

void walkTo(uint16_t place) {
    constexpr ChannelUsageRecord ANY_CARRIER = {
        .usage = CHANNEL_IS_SAMPLED, .digital = true, .noSignalNeeded = true};
    self.current = place;
    self.measured = false;
    self.level = SWEEP_NO_LEVEL;
    self.awaitsChannel = scanVote_TuneToEntry(place, ANY_CARRIER);
    if (!self.awaitsChannel) scanVote_PushRing(CHECK_EV_NOT_ENTERED);
}

template <SweepResult Signal>
void traceScan() {
    scanTrace_ScanLine(self.current, Signal);
}
template <SweepResult Signal>
void traceVote() {
    scanTrace_VoteLine(self.current, Signal, self.level);
}

// --- What the states do

void stopWork() {
    scanTimer_Stop(self.dwellTimer);
    if (chanSweep_IsRunning()) return chanSweep_FinishWith(scanCheck_OnSweepStopped);
    if (!self.awaitsChannel) scanVote_RaiseInternal(CHECK_EV_SWEEP_OVER);
}

void startPass() {
    scanTimer_Stop(self.timer);
    scanHold_OnPassStart();
    scanWalk_ClearVisited();
    scanVote_SetNotifyHooks(false);
    scanStep_KeepQuiet(true);
    if (std::exchange(self.knowsStrangers, false) && scanVote_IsWithinScan()) {
        osMsg_Call<onQuietPass>(TASK_ID_CP);
        return scanVote_RaiseInternal(CHECK_EV_SWEEPS);
    }
    const uint16_t passes = scanVote_IsWithinScan() ? 1 : 0;
    if (sweep({.passes = passes, .useSquelch = true}, searching)) {
        osMsg_SendEvent(TASK_ID_PERS, CP_VOTE_PASS);
    }
}

void dwell() {
    constexpr uint32_t DWELL_UNIT_MS = 10;
    scanTrace_VoteBegins();
    scanTimer_Stop(self.timer);
    if (const uint32_t units = setting(scanList_dwell)) {
        scanTimer_Start(self.dwellTimer, units * DWELL_UNIT_MS);
    } else {
        scanVote_PushRing(CHECK_EV_DWELL_OVER);
    }
}

void startVote() {
    scanTrace_VoteBegins();
    scanTimer_Stop(self.timer);
    scanVote_ForgetLevels();
    scanWalk_BeginVote(scanStep_Current());
    scanVote_SetNotifyHooks(false);
    const SweepParams params = {.passes = 1,
                                .useLevel = true,
                                .useSquelch = true,
                                .enoughDbm = enoughDbm(),
                                .startIndex = scanStep_Current()};
    if (!chanSweep_IsStopped()) {
        scanCheck_Measure();
        const bool isThere = chanStat_BusyState() == BUSY_BUSY;
        scanVote_NoteLevel(self.current, isThere, self.level);
        scanTrace_VoteLine(self.current, isThere ? SWEEP_YES : SWEEP_NO, self.level);
        if (scanCheck_IsEnough(self.level)) return scanVote_RaiseInternal(CHECK_EV_GO_ON);
    }
    sweep(params, voting, self.current);
}

void walkToNextCandidate() {
    scanTimer_Stop(self.timer);
    scanVote_NoteLevel(self.current, self.measured, self.level);
    const uint16_t place = scanWalk_NextVote();
    if (place == VOTE_NO_PLACE || (self.measured && scanCheck_IsEnough(self.level))) {
        return scanVote_RaiseInternal(CHECK_EV_GO_ON);
    }
    scanVote_SetNotifyHooks(true);
    walkTo(place);
}

void decide() {
    self.hasMeasuredAll = enoughDbm() == SWEEP_NO_LEVEL / 10;
    self.measuresAll = false;
    scanTrace_VoteEnds();
    scanHold_StartHoldTimer();
    scanVote_Rank();
    scanTrace_Decided();
    const uint16_t best = scanVote_FindRank(1);
    scanStep_SetPending(best);
    const bool hasChannel = best != VOTE_NO_PLACE || scanHold_IsHeld();
    scanVote_RaiseInternal(hasChannel ? CHECK_EV_GO_ON : CHECK_EV_NO_CANDIDATE);
}

void scanCheck_Enter(State state) {
    self.state = state;
    switch (state) {
        case CREATED:
        case WALK_VOTE_HAS_SIGNAL:
            return;
        case GIVING_WAY:
        case PAUSING:
            return stopWork();
        case DONE:
            scanTimer_Stop(self.timer);
            return scanVote_PushRing(STEP_EV_CANDIDATE);
        case HOLD_OVER:
            self.current = scanVote_Entered();
            return;
        case STARTING_PASS:
            return startPass();
        case WALK_TUNING:
            scanStep_KeepQuiet(true);
            scanTimer_Stop(self.timer);
            return walkTo(scanWalk_Next());
        case WALK_QUALIFYING:
            scanTrace_CountChannel();
            return scanTimer_Start(self.timer, QUALIFYING_MS);
        case SWEEPING:
        case VOTING:
            return scanVote_NoteLeft();
        case DWELLING:
            return dwell();
        case STARTING_VOTE:
            return startVote();
        case WALK_VOTE_LISTENING:
            return scanTimer_Start(self.timer, QUALIFYING_MS);
        case WALK_VOTE_HAS_LEVEL:
            self.level = rx_ReadDspLevel();
            return;
        case WALK_VOTE_JUDGING:
            return scanVote_RaiseInternal(scanCheck_Measure() ? CHECK_EV_SIGNAL
                                                              : CHECK_EV_NOT_BEST);
        case WALK_VOTE_TUNING:
            return walkToNextCandidate();
        case DECIDING:
            return decide();
        case PAUSED:
            scanTimer_Stop(self.timer);
            scanStep_KeepQuiet(false);
            return scanVote_PushRing(CONTROL_EV_PAUSED);
        case NOT_ENTERED:
        case VOTE_NOT_ENTERED:
            return scanTimer_Start(self.timer, RETRY_MS);
        case FAILED:
            return scanVote_PushRing(CONTROL_EV_END);
    }
}

constexpr uint32_t LISTENS =
    voteStates(WALK_QUALIFYING, WALK_VOTE_LISTENING, WALK_VOTE_HAS_SIGNAL, WALK_VOTE_HAS_LEVEL);
constexpr uint32_t MAY_BE_TUNING =
    voteStates(STARTING_PASS, WALK_TUNING, SWEEPING, DWELLING, STARTING_VOTE, WALK_VOTE_TUNING,
               VOTING, NOT_ENTERED, VOTE_NOT_ENTERED);

constexpr VoteTransition<State> transitions[] = {
    {CHECK_EV_START, voteStates(CREATED, DONE), STARTING_PASS},
    {CHECK_EV_START, voteStates(HOLD_OVER), STARTING_VOTE},
    {CHECK_EV_START, voteStates(PAUSING), PAUSED},
    {CHECK_EV_GIVE_WAY, LISTENS | voteStates(CREATED, DONE, HOLD_OVER, PAUSED), DONE},
    {CHECK_EV_GIVE_WAY, MAY_BE_TUNING, GIVING_WAY},
    {CHECK_EV_SWEEPS, voteStates(STARTING_PASS), SWEEPING},
    {CHECK_EV_SWEEPS, voteStates(STARTING_VOTE), VOTING},
    {CHECK_EV_SWEEP_OVER, voteStates(GIVING_WAY), DONE},
    {CHECK_EV_SWEEP_OVER, voteStates(PAUSING), PAUSED},
    {CHECK_EV_ENTERED, voteStates(GIVING_WAY), DONE},
    {CHECK_EV_ENTERED, voteStates(STARTING_PASS, NOT_ENTERED), WALK_TUNING},
    {CHECK_EV_ENTERED, voteStates(WALK_TUNING), WALK_QUALIFYING},
    {CHECK_EV_ENTERED, voteStates(STARTING_VOTE, WALK_VOTE_TUNING), WALK_VOTE_LISTENING},
    {CHECK_EV_ENTERED, voteStates(PAUSING), PAUSED},
    {CHECK_EV_ENTERED, voteStates(VOTE_NOT_ENTERED), STARTING_VOTE},
    {CHECK_EV_NOT_ENTERED, voteStates(GIVING_WAY), DONE},
    {CHECK_EV_NOT_ENTERED, voteStates(STARTING_PASS, WALK_TUNING), NOT_ENTERED},
    {CHECK_EV_NOT_ENTERED, voteStates(STARTING_VOTE, WALK_VOTE_TUNING), VOTE_NOT_ENTERED},
    {CHECK_EV_NOT_ENTERED, voteStates(PAUSING), PAUSED},
    {CHECK_EV_SIGNAL, voteStates(WALK_QUALIFYING), DWELLING, traceScan<SWEEP_YES>},
    {CHECK_EV_SIGNAL, voteStates(SWEEPING), DWELLING},
    {CHECK_EV_SIGNAL, voteStates(WALK_VOTE_HAS_LEVEL), WALK_VOTE_JUDGING},
    {CHECK_EV_SIGNAL, voteStates(WALK_VOTE_LISTENING), WALK_VOTE_HAS_SIGNAL},
    {CHECK_EV_SIGNAL, voteStates(WALK_VOTE_JUDGING), WALK_VOTE_TUNING, traceVote<SWEEP_YES>},
    {CHECK_EV_NO_SIGNAL, voteStates(WALK_QUALIFYING), WALK_TUNING, traceScan<SWEEP_NO>},
    {CHECK_EV_NO_SIGNAL, voteStates(WALK_VOTE_LISTENING, WALK_VOTE_HAS_LEVEL), WALK_VOTE_TUNING,
     traceVote<SWEEP_NO>},
    {CHECK_EV_LEVEL, voteStates(WALK_VOTE_LISTENING), WALK_VOTE_HAS_LEVEL},
    {CHECK_EV_LEVEL, voteStates(WALK_VOTE_HAS_SIGNAL), WALK_VOTE_JUDGING},
    {CHECK_EV_NOT_BEST, voteStates(WALK_VOTE_JUDGING), WALK_VOTE_TUNING, traceVote<SWEEP_YES>},
    {CHECK_EV_PAUSE, MAY_BE_TUNING, PAUSING},
    {CHECK_EV_PAUSE, LISTENS | voteStates(FAILED), PAUSED},
    {CHECK_EV_RESUME, voteStates(PAUSING, PAUSED), STARTING_PASS},
    {CHECK_EV_GO_ON, voteStates(DWELLING, STARTING_VOTE, WALK_VOTE_TUNING, VOTING), DECIDING},
    {CHECK_EV_GO_ON, voteStates(DECIDING), DONE},
    {CHECK_EV_NO_CANDIDATE, voteStates(WALK_VOTE_TUNING, DECIDING), STARTING_PASS},
    {CHECK_EV_DWELL_OVER, voteStates(DWELLING), STARTING_VOTE},
    {CHECK_EV_HOLD_OVER, voteStates(DONE), HOLD_OVER},
    {CHECK_EV_TIMER, voteStates(STARTING_PASS), STARTING_PASS},
    {CHECK_EV_TIMER, voteStates(STARTING_VOTE), STARTING_VOTE},
    {CHECK_EV_TIMER, voteStates(WALK_QUALIFYING), WALK_TUNING},
    {CHECK_EV_TIMER, LISTENS, WALK_VOTE_TUNING},
    {CHECK_EV_TIMER, voteStates(NOT_ENTERED, VOTE_NOT_ENTERED), FAILED},
};

}  // namespace

void scanCheck_Create() {
    self.awaitsChannel = self.measuresAll = self.knowsStrangers = false;
    if (enoughDbm() >= IMPLAUSIBLY_STRONG_DBM) sysErr_Record(3385, scanVote_List());
    scanCheck_Enter(CREATED);
}

void scanCheck_Destroy() {
    scanTimer_Stop(self.dwellTimer);
    scanTimer_Stop(self.timer);
    self.state = CREATED;
}

void scanCheck_OnEvent(VoteEvent event) {
    if (event == CHECK_EV_ENTERED || event == CHECK_EV_NOT_ENTERED) self.awaitsChannel = false;
    const auto* transition = scanVote_Transition(transitions, self.state, event);
    if (!transition) return;
    if (transition->before) transition->before();
    scanCheck_Enter(transition->to);
}

void scanCheck_OnDwellTimer() {
    if (scanTimer_TakeExpiry(self.dwellTimer)) scanVote_PushRing(CHECK_EV_DWELL_OVER);
}
void scanCheck_OnTimer() {
    if (scanTimer_TakeExpiry(self.timer)) scanVote_PushRing(CHECK_EV_TIMER);
}

void scanCheck_OnNoWinner() {
    self.measuresAll = true;
    self.knowsStrangers = self.hasMeasuredAll;
}

bool scanCheck_IsEnough(int16_t level) {
    const int16_t enough = static_cast<int16_t>(10 * enoughDbm());
    return enough != SWEEP_NO_LEVEL && level > enough;
}
