#include "pers/talk/monitorLevel.h"

#include <algorithm>
#include <utility>

#include "cp/channel/signallingMode.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/powerDown.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/core/everyMode.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/talk/talkKeys.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

enum ChannelLevelState : uint8_t {
    STATE_IDLE,
    STATE_BY_PROFILE,
    STATE_TIMED,
    STATE_HELD,
    STATE_TIMED_BY_PROFILE,
    STATE_HELD_BY_PROFILE,
    LEVEL_STATES,
};

constexpr uint32_t LONGEST_DATA_MS = 3000;

// Whoever has called for help opens his microphone later, several times, and listens in between:
// for longer than others pause in a conversation. Strangers may talk on that channel all day.
constexpr uint32_t SHORTEST_FOR_HELP_MS = 60'000, LONGEST_FOR_HELP_MS = 600'000;

enum Hearing : uint8_t { HEARING_UNKNOWN, HEARING_ON, HEARING_OFF };

constinit struct {
    bool profileApplied;
    bool profileValid;
    uint16_t profile;

    ChannelLevelState state;
    uint32_t level;
    bool evaluated;
    bool wasOpen;          // in a call or by its user, until a restart
    bool scanGoesOn;       // then, and opens it once it begins
    uint8_t users;         // MonitorUser, added up
    uint64_t helpUntilMs;  // till then somebody may need it, and mustn't be missed
    Hearing hearing;

    SoftTimer* timer;
    bool timerRestarts;  // after an interruption; else it goes on
    bool isData;         // heard or sent last: behind it, and its answer, the timer only goes on
    uint64_t heardMs;    // since then somebody is heard
    uint64_t quietMs;    // or nobody
    uint32_t periodMs;   // 0: until somebody ends it
    uint32_t remainingMs;
} self{};

uint16_t chanLevel_CurrentPersonality() {
    if (self.profileValid) return self.profile;
    const ChannelEntry entry = pers_GetLastUserTarget();
    const bool isKnown = !persScan_IsActive() && entry != ACT_NO_TARGET;
    return isKnown ? dbGet_ProfileOfEntry(entry) : 0;
}

bool flag(ParamField field, uint16_t profile) { return paramDb_ReadField(field, profile) != 0; }

// --- The timer, which stands still while something is heard or sent

bool isTimed(ChannelLevelState state) {
    return state == STATE_TIMED || state == STATE_TIMED_BY_PROFILE;
}

void startTimer();

// The end of a conversation would also end the next call, which may still wait for the channel.
void chanLevel_OnTimer() {
    if (!self.timer || osTimer_IsRunning(self.timer) || self.remainingMs != 0) return;
    if (callSess_Current(SESSION_LOCAL)) return startTimer();
    chanLevel_Step(MONITOR_END_TIMED);
}
void chanLevel_OnTimerFn() { osMsg_Call<chanLevel_OnTimer>(TASK_ID_PERS); }

// Between the channels of a scan or vote, where there is no profile, those of the last one count.
void loadTimerSettings(uint16_t profile) {
    if (profile == 0) return;
    self.timerRestarts = flag(profile_monitorTimerRestarts, profile);
    self.periodMs = paramDb_ReadField(profile_monitorSeconds, profile) * 1000;
}

bool isForHelp() { return osClock_Milliseconds() < self.helpUntilMs; }
uint32_t periodMs() {
    const bool endsByUser = self.periodMs == 0 && callFlag_IsActive();
    if (!isForHelp() || endsByUser) return self.periodMs;
    return std::max(self.periodMs, SHORTEST_FOR_HELP_MS);
}

void stopTimer() {
    self.remainingMs = 0;
    if (self.timer) osTimer_Delete(&self.timer);
}
void startTimer() {
    const uint32_t ms = periodMs();
    if (ms == 0) return stopTimer();
    if (!self.timer) self.timer = osTimer_CreateFunction(chanLevel_OnTimerFn);
    self.remainingMs = 0;
    osTimer_Start(self.timer, ms);
    if (self.hearing == HEARING_ON || pers_IsChannelBusy()) chanLevel_Suspend();
}

// --- The level

uint32_t levelOf(ChannelLevelState state, uint16_t profile) {
    const bool opensFully = flag(profile_opensFully, profile);
    const bool heldOpensFully = flag(profile_heldOpensFully, profile);
    const auto openLevel = [](bool fully) { return fully ? 2u : 1u; };
    switch (state) {
        case STATE_IDLE:
            return 0;
        case STATE_BY_PROFILE:
            return openLevel(opensFully);
        case STATE_TIMED:
            return openLevel(heldOpensFully);
        case STATE_TIMED_BY_PROFILE:
            return openLevel(opensFully || heldOpensFully);
        case STATE_HELD:
        case STATE_HELD_BY_PROFILE:
        case LEVEL_STATES:
            break;
    }
    return CHANNEL_LEVEL_MONITOR;
}

void setLevel(uint32_t level) {
    if (std::exchange(self.level, level) == level) return;
    convSig_SetPersValue(level);
    chanLevel_Report();
}

// --- What the user hears of it

void tellState(MonitorEvent event, bool indicate) {
    const uint8_t wish = indicate ? 2 : 0;
    switch (self.state) {
        case STATE_IDLE:
        case STATE_BY_PROFILE:
            if (event == MONITOR_TOGGLE_TIMED || event == MONITOR_END_TIMED) {
                pers_PostIndicationEvent(FUNCTION_MONITOR_TIMED, FUNCTION_IS_OFF, wish, 1);
            } else if (event == MONITOR_TOGGLE_HELD || event == MONITOR_END_HELD) {
                pers_PostIndicationEvent(FUNCTION_MONITOR_HELD, FUNCTION_IS_OFF, 0, 1);
            }
            return;
        case STATE_TIMED:
        case STATE_TIMED_BY_PROFILE:
            if (event != MONITOR_TOGGLE_TIMED && event != MONITOR_TIMED) return;
            pers_PostIndicationEvent(FUNCTION_MONITOR_HELD, FUNCTION_IS_OFF, 0, 0);
            pers_PostIndicationEvent(FUNCTION_MONITOR_TIMED, FUNCTION_IS_ON, wish, 1);
            return;
        case STATE_HELD:
        case STATE_HELD_BY_PROFILE:
            if (event == MONITOR_PROFILE_OPENS || event == MONITOR_PROFILE_CLOSES) return;
            pers_PostIndicationEvent(FUNCTION_MONITOR_TIMED, FUNCTION_IS_OFF, wish, 0);
            pers_PostIndicationEvent(FUNCTION_MONITOR_HELD, FUNCTION_IS_ON, 0, 1);
            return;
        case LEVEL_STATES:
            return;
    }
}

// --- States and events

enum TimerStep : uint8_t { TIMER_STAYS, TIMER_STARTS, TIMER_STOPS };
struct Cell {
    ChannelLevelState state;
    TimerStep timer;
};
constexpr Cell idle{STATE_IDLE}, byProfile{STATE_BY_PROFILE};
constexpr Cell timed{STATE_TIMED}, held{STATE_HELD};
constexpr Cell timedByProfile{STATE_TIMED_BY_PROFILE}, heldByProfile{STATE_HELD_BY_PROFILE};
constexpr Cell starts(Cell cell) { return {cell.state, TIMER_STARTS}; }
constexpr Cell stops(Cell cell) { return {cell.state, TIMER_STOPS}; }

// clang-format off
constexpr Cell next[LEVEL_STATES][MONITOR_EVENTS] = {
    {starts(timed), starts(timed), idle,
     held, held, idle, byProfile, idle},
    {starts(timedByProfile), starts(timedByProfile), byProfile,
     heldByProfile, heldByProfile, byProfile, byProfile, idle},
    {stops(idle), starts(timed), stops(idle),
     stops(held), stops(held), timed, timedByProfile, timed},
    {starts(timed), starts(timed), held,
     stops(idle), stops(held), stops(idle), heldByProfile, held},
    {stops(byProfile), starts(timedByProfile), stops(byProfile),
     stops(heldByProfile), stops(heldByProfile), timedByProfile, timedByProfile, timed},
    {starts(timedByProfile), starts(timedByProfile), stops(byProfile),
     stops(byProfile), stops(heldByProfile), stops(byProfile), heldByProfile, held},
};
// clang-format on

// --- A new profile

uint8_t& keptOpen() { return osTask_PersistRecord().opensSpeaker; }

// Whoever starts his engine amid a call on a quiet channel still hears his partner.
ChannelLevelState firstState(uint16_t profile) {
    const bool opens = flag(profile_opensSquelch, profile) && !linkSlot_IsModeFlagSet();
    self.wasOpen &= flag(profile_quietUntilCalled, profile);
    if (self.wasOpen || paramDb_ReadField(monitor_timed))
        return opens ? STATE_TIMED_BY_PROFILE : STATE_TIMED;
    return opens ? STATE_BY_PROFILE : STATE_IDLE;
}

// With the first profile the radio has started.
void chanLevel_Evaluate(uint16_t profile) {
    self.evaluated = true;
    stopTimer();
    loadTimerSettings(profile);
    self.state = firstState(profile);
    self.level = levelOf(self.state, profile);
    if (isTimed(self.state)) {
        pers_PostIndicationEvent(FUNCTION_MONITOR_TIMED, FUNCTION_IS_ON, 1, 1);
        startTimer();
    }
    convSig_SetPersValue(self.level);
    chanLevel_Report();
    if (self.level == 0) osMsg_SendEvent(TASK_ID_PERS, PERS_MONITOR_OFF);
    pers_PostRequest1c9c(OutputRequest{.function = OUTPUT_FN_RADIO_ON, .active = 1});
    sysman_SendModeIndexNotice();
}

void chanLevel_Apply(uint16_t profile) {
    if (!self.evaluated) chanLevel_Evaluate(profile);
    loadTimerSettings(profile);
    if (isTimed(self.state)) startTimer();
    const bool opens = flag(profile_opensSquelch, profile) && !linkSlot_IsModeFlagSet();
    chanLevel_Step(opens ? MONITOR_PROFILE_OPENS : MONITOR_PROFILE_CLOSES);
}

void applyProfile() {
    chanLevel_Apply(self.profile);
    linkSlot_ApplyChannelRestrictions(self.profile);
    callSess_OnChannelChanged(self.profile);
}

void chanLevel_OnBlockChange(bool heard) {
    self.hearing = heard ? HEARING_ON : HEARING_OFF;
    if (heard) {
        self.isData = false;
        self.heardMs = osClock_Milliseconds();
    } else {  // data alone is over sooner than speech
        self.quietMs = osClock_Milliseconds();
        self.isData &= osClock_Milliseconds() - self.heardMs < LONGEST_DATA_MS;
    }
    self.hearing == HEARING_ON ? chanLevel_Suspend() : chanLevel_Resume();
    if (!heard) linkSlot_OnQuiet();
}
void postBlockChange(bool heard) { osMsg_Call<chanLevel_OnBlockChange>(TASK_ID_PERS, heard); }

}  // namespace

void chanSel_Reset() {
    self.profileApplied = self.profileValid = false;
    self.profile = 0;
}

void chanSel_Select(ChannelEntry entry, uint32_t flag) {
    const uint16_t profile = dbGet_ProfileOfEntry(entry);
    self.profileValid = true;
    const bool isFirst = !std::exchange(self.profileApplied, true);
    if (std::exchange(self.profile, profile) == profile && !isFirst) return;
    if (isFirst) return applyProfile();
    osMsg_Send(TASK_ID_PERS, ProfileChanged{.flag = flag});
}
void chanSel_Invalidate() { self.profileValid = false; }

void chanSel_OnChanged(const ProfileChanged& event) {
    if (paramDb_ReadField(monitor_endsWithProfile) && event.flag != 1) {
        chanLevel_Step(MONITOR_END_TIMED);
        chanLevel_Step(MONITOR_END_HELD);
    }
    applyProfile();
}

bool pers_GetSelectedItem(uint16_t* profile) {
    *profile = self.profileValid ? self.profile : 0;
    return self.profileValid;
}

void chanLevel_Step(MonitorEvent event, bool always, bool indicate) {
    const uint16_t profile = chanLevel_CurrentPersonality();
    loadTimerSettings(profile);
    const Cell& cell = next[self.state][event];
    if (cell.timer == TIMER_STARTS) startTimer();
    if (cell.timer == TIMER_STOPS) stopTimer();
    const bool isNew = self.state != cell.state;
    // What the channel's settings open stays so, but a conversation has its end there, too.
    const bool isTimeOver =
        event == MONITOR_END_TIMED && isTimed(self.state) && !isTimed(cell.state);
    self.state = cell.state;
    const uint32_t level = levelOf(self.state, profile);
    if (isNew || always) {
        if (level == 0 || isTimeOver) osMsg_SendEvent(TASK_ID_PERS, PERS_MONITOR_OFF);
        tellState(event, indicate);
    } else if (event == MONITOR_END_TIMED && indicate) {
        pers_PostIndicationEvent(FUNCTION_MONITOR_TIMED, FUNCTION_IS_OFF, 3, 1);
    }
    setLevel(level);
    if (!powerDown_IsUnderway()) keptOpen() = isTimed(self.state);
    if (event == MONITOR_END_TIMED) self.users = 0;
    if (!isTimed(self.state)) self.helpUntilMs = 0;
}

void chanLevel_Open(MonitorUser user) {
    self.users |= user;
    const bool isQuiet = flag(profile_quietUntilCalled, chanLevel_CurrentPersonality());
    const bool isAnyInNeed = pers_AreBothFlagsSet() || emergencyTurn_AreOthersInNeed();
    if (user == MONITOR_FOR_CALL && isQuiet && isAnyInNeed)
        self.helpUntilMs = osClock_Milliseconds() + LONGEST_FOR_HELP_MS;
    chanLevel_Step(MONITOR_TIMED);
}
void chanLevel_OpenForHelp(uint16_t profile) {
    if (!flag(profile_quietUntilCalled, profile)) return;
    self.helpUntilMs = osClock_Milliseconds() + LONGEST_FOR_HELP_MS;
    chanLevel_Open(MONITOR_FOR_CALL);
}
void chanLevel_CloseForHelp() {
    if (std::exchange(self.helpUntilMs, 0) != 0) chanLevel_Close(MONITOR_FOR_CALL);
}
void chanLevel_Close(MonitorUser user, bool indicate) {
    self.users &= ~user;
    if (self.users != 0) return;
    if (isForHelp()) return startTimer();  // he talks on, whatever has become of his call
    if (user == MONITOR_FOR_CALL) chanLevel_Step(MONITOR_END_HELD);
    chanLevel_Step(MONITOR_END_TIMED, false, indicate);
}
bool chanLevel_IsOpenFor(MonitorUser user) { return self.users & user; }
bool chanLevel_IsOpenForHelp() { return isForHelp(); }
bool chanLevel_OpenForTalkKey() {
    if (chanLevel_IsTimed()) return false;
    chanLevel_Open(MONITOR_FOR_CALL);
    return true;
}

void chanLevel_Init() {
    stopTimer();
    self.state = STATE_IDLE;
    self.level = 0;
    self.users = 0;
    self.evaluated = false;
    self.wasOpen = false;
    rxUnmute_AddListener(postBlockChange);
}

void chanLevel_StaysOpen() { keptOpen() = 1; }
void chanLevel_AfterStart(bool goesOn, bool scans) {
    self.wasOpen = std::exchange(keptOpen(), 0) != 0 && goesOn;
    self.scanGoesOn = scans;
}
// That ends all calls, also the one before the restart.
void chanLevel_OnScanBegins() {
    if (std::exchange(self.scanGoesOn, false) && self.wasOpen) chanLevel_Open(MONITOR_FOR_CALL);
}

uint32_t chanLevel_GetLevel() { return self.level; }
bool chanLevel_IsTimed() { return isTimed(self.state); }
bool chanLevel_IsHeld() { return self.state == STATE_HELD || self.state == STATE_HELD_BY_PROFILE; }
bool chanLevel_IsBlocked() { return self.hearing == HEARING_ON; }
uint64_t chanLevel_HeardMs() { return self.heardMs; }
uint64_t chanLevel_QuietForMs() {
    return self.hearing == HEARING_ON ? 0 : osClock_Milliseconds() - self.quietMs;
}

void chanLevel_Report() { pers_PostFor(REQUESTER_UI, MonitorLevelNotice{.level = self.level}); }

void chanLevel_Refresh() {
    const uint16_t profile = chanLevel_CurrentPersonality();
    if (!self.evaluated) chanLevel_Evaluate(profile);
    setLevel(levelOf(self.state, profile));
}
void chanLevel_EndModes() {
    chanLevel_Step(MONITOR_END_HELD);
    chanLevel_Step(MONITOR_END_TIMED);
}

void chanLevel_Suspend() {
    self.isData &= !pers_IsUserTalking();
    if (!self.timer || !osTimer_IsRunning(self.timer)) return;
    self.remainingMs = osTimer_Remaining(self.timer);
    osTimer_Stop(self.timer);
}
void chanLevel_Resume() {
    if (!self.timer || self.remainingMs == 0) return;
    if (self.hearing == HEARING_ON || pers_IsChannelBusy()) return;
    const uint32_t remainingMs = std::exchange(self.remainingMs, 0);
    const bool restarts = (self.timerRestarts || isForHelp()) && !self.isData;
    osTimer_Start(self.timer, restarts ? std::max(periodMs(), remainingMs) : remainingMs);
}
void chanLevel_OnData() { self.isData = !pers_IsUserTalking(); }

void chanLevel_OnChannelEntered() {
    chanLevel_Step(MONITOR_END_HELD);
    if (self.hearing == HEARING_OFF && chanLevel_IsTimed()) startTimer();
}
