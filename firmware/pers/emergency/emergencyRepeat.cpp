#include "pers/emergency/emergencyRepeat.h"

#include <cstring>
#include <optional>
#include <utility>

#include "gps/reports/posReport.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/requestTx.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "rf/transmitter/txSupervision.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"

namespace {

// Who is there so soon behind a call has begun during it: nobody answers that fast. Late entry into
// speech on DMR takes longer.
constexpr uint32_t LOOK_MS = 100, LOOK_ON_DMR_MS = 600, LOOK_SPREAD_MS = 50;

// Whoever calls within some 40 ms of another one doesn't notice him, and only one is received.
constexpr uint32_t START_SPREAD_MS = 400;

// Who transmits for no longer may be calling for help, too. So many let each other finish.
constexpr uint32_t LONGEST_CALL_MS = 2500, CALLS_OF_OTHERS = 4;

// Two who have waited for the same end may still begin at the same moment, and neither would know.
// Whoever has begun so soon behind others and then hears nobody for so long calls again soon. If he
// hears a colleague, that one has noticed him; another one in need has not.
constexpr uint32_t FOLLOWS_MS = 500, UNSURE_MS = 1500, UNSURE_SPREAD_MS = 2000;

// A call that others talk over is lost, but a carrier that never ends mustn't hold all calls up.
constexpr uint32_t LONGEST_OVER_MS = 20'000;

// An analog repeater's carrier stays behind each call, and no pause of a conversation shows. So
// whoever calls amid others or right behind them, and whose call is followed by a carrier for
// longer than most repeaters stay, calls again at any moment of it.
constexpr uint32_t TAIL_MS = 1200, AGAIN_SPREAD_MS = 800;
// Tones take two seconds, and would cover most of an answer. Two calls in a row make colleagues
// fall silent, who then have time to answer. If they talk on, his speech has to tell of him.
constexpr uint32_t ANSWER_MS = 3200;

// Whoever calls for help wants to be noticed at once, and from then on to talk with those who have
// noticed him. So calls over which others talk are repeated as soon as they have ended, until one
// has had the channel for itself, or so many have been made.
constexpr uint32_t MOST_IN_HASTE = 7;

// On a DMR channel an alarm goes out in each pause of others. Strangers talk on, over each answer,
// and then his speech has to tell of him. Several in need still call first: one's speech would keep
// the alarms of the others waiting.
constexpr uint32_t MOST_PAUSES = 3;

enum EmergRepeatState : uint8_t {
    ER_IDLE,
    ER_STARTS,
    ER_SENDING,
    ER_SENT,
    ER_LOOKS,  // for others who have talked, too
    ER_WAITING,
    ER_PAUSED,
    ER_ENDING,
};

constinit struct {
    EmergRepeatState state;
    uint64_t startMs;
    uint32_t calls;
    uint32_t overs;  // that have kept them waiting
    bool wasOnAir;
    uint32_t waitMs;      // that remain behind the timer
    bool isCovered;       // others have talked, too, while the latest call went out
    bool isUnsure;        // it has followed closely on others, and nobody has been heard since
    bool wasUnsure;       // until others have begun, who are still heard
    bool wasHeard;        // one had the channel for itself
    bool isAnswered;      // the latest alarm on a DMR channel
    bool isLost;          // it has reached nobody, and is repeated in its pause
    uint64_t countsAtMs;  // calls that reach nobody count once in each pause; 0: in none
    SoftTimer* timer;
} self{};

bool isOnDmr() { return dbGet_IsDmrChannel(emergency_Record().channel); }
bool isRepeated() { return emergencyTurn_IsBehindRepeater(); }
bool isRepeatedWithTones() {
    const ChannelEntry channel = emergency_Record().channel;
    return isRepeated() && dbGet_KindOfChannel(channel) != PROFILE_KIND_MDC_PROFILE;
}
bool isCounted() { return emergency_Setting(emergency_calls) == EMERGENCY_CALLS_COUNTED; }
bool isInHaste() { return self.isCovered && !self.wasHeard && self.calls < MOST_IN_HASTE; }
// Where only calls are heard, his speech tells nobody of him.
bool isSpeechNext() {
    return !emergencyTurn_AreOthersInNeed() &&
           dbGet_ProfileOf(emergency_Record().channel, profile_quietUntilCalled) == 0 &&
           emergency_Setting(emergency_cycles) != EMERGENCY_CYCLES_NONE &&
           emergency_Setting(emergency_openMicrophoneSeconds) != 0;
}
bool hasCallsLeft() {
    if (!isCounted() || self.calls < emergency_Setting(emergency_callCount)) return true;
    const bool outlastsThem = isRepeated() && !isSpeechNext();
    return isInHaste() && (outlastsThem || !emergencyTurn_DoOthersTalk());
}

bool hasTimeForOthers() {
    return osClock_Milliseconds() - self.startMs < CALLS_OF_OTHERS * LONGEST_CALL_MS;
}

bool wantsAnswer(ChannelEntry channel) {
    switch (dbGet_KindOfChannel(channel)) {
        case PROFILE_KIND_MDC_PROFILE:
            return dbGet_ProfileOf(channel, profile_mdcListens) != 0;
        case PROFILE_KIND_SELECTIVE_CALL:
            return dbGet_ProfileOf(channel, profile_waitForAnswer) != 0;
    }
    return false;
}

uint16_t storedCall() {
    return static_cast<uint16_t>(
        paramDb_ReadField(channel_emergencyCall, dbGet_ChannelOfEntry(emergency_Record().channel)));
}
bool callsGroup() {
    const char groupCode = dbGet_GroupCodeChar(dbGet_ProfileOfEntry(emergency_Record().channel));
    const char groupCodes[] = {'G', groupCode, '\0'};
    char call[64];
    dbGet_StoredCallText(storedCall(), call, sizeof call);
    return groupCode != '\0' && strpbrk(call, groupCodes) != nullptr;
}

void look() {
    if (isOnDmr() && !self.isAnswered) self.isCovered |= emergencyTurn_DoOthersTalk();
    self.wasHeard |= !self.isCovered && !self.isLost;
    self.isUnsure &= !self.isCovered;
}

void callSoonAgain() {
    self.isCovered = true;
    self.wasHeard = false;
}

// The teardown is told first, since the emergency may start the next one in its own step.
void emergRepeat_Reset() {
    emergRepeat_Clear();
    linkSlot_DeferForAlarm(false);
    emergencyTeardown_Step(TEARDOWN_CALLS_REST);
    emergency_Step(EMERGENCY_EV_CALLS_DONE);
}

void emergRepeat_Wait() {
    self.state = ER_PAUSED;
    self.wasOnAir = true;
    self.waitMs = emergencyTurn_BeginPause(emergency_Setting(emergency_callPauseMs));
    emergRepeat_Resume();
}

void onPosition(bool) {
    if (self.state == ER_SENT) emergRepeat_Wait();
}

// On a DMR channel an alarm that nobody acknowledges has met another one, or the speech of
// strangers with another colour code, of whom the radio hears nothing. They may also cover the
// requests that wake the repeater. So it is repeated all through its pause.
bool hasReachedNobody(CallOutcome outcome) {
    if (!isOnDmr() || self.isAnswered || self.calls >= MOST_IN_HASTE) return false;
    if (outcome != CALL_DONE) return true;
    const uint16_t settings = dbGet_SignallingOfChannel(emergency_Record().channel);
    return paramDb_ReadField(dmrProfile_emergencyAnswered, settings) != 0;
}

// Whoever is too hot to transmit hasn't called yet.
void countCall() {
    if (!isOnDmr() && txSup_IsBlocked()) return;
    const uint64_t nowMs = osClock_Milliseconds();
    if (self.isLost && self.countsAtMs == 0)
        self.countsAtMs = nowMs + emergency_Setting(emergency_callPauseMs);
    if (self.isLost && nowMs < self.countsAtMs) return;
    self.calls++;
    self.countsAtMs = 0;
}

// A call that has failed counts like any other, unless the channel has none: then the user talks.
void emergRepeat_OnSendResult(CallOutcome outcome, CallFailure reason) {
    if (self.state == ER_ENDING) return emergRepeat_Reset();
    if (self.state != ER_SENDING) {
        sysErr_Record(659, self.state);
        return;
    }
    if (outcome == CALL_FAILED && reason == CALL_NONE_TO_MAKE) {
        self.state = ER_WAITING;
        return emergRepeat_End(true);
    }
    self.isLost = hasReachedNobody(outcome);
    countCall();
    linkSlot_DeferForAlarm(false);
    if (outcome != CALL_DONE || !emergency_SendsPosition(false)) return emergRepeat_Wait();
    self.state = ER_SENT;
    posReport_Request(onPosition, REPORT_IN_EMERGENCY, gps_UsesLongFrames());
}
void postResult(CallOutcome outcome, CallFailure reason) {
    osMsg_Call<emergRepeat_OnSendResult>(TASK_ID_PERS, outcome, reason);
}

// The channel may be another one than that of the call before.
void emergRepeat_SendOne() {
    if (!hasCallsLeft()) return emergRepeat_End(false);
    EmergencyRecord& record = emergency_Record();
    record.wantsAnswer = wantsAnswer(record.channel);
    SignallingItem item{.itemKind = SIGNALLING_ITEM_EMERGENCY,
                        .record = storedCall(),
                        .options = emergency_SidetoneOption()};
    const LevelCheck levelCheck = persona_ResolveLevel(record.channel, CALL_LEVEL_NONE, &item);
    self.state = ER_SENDING;
    const bool followsOthers = dataMode_IsOn() ? isRepeated() : dataMode_SinceMs() < FOLLOWS_MS;
    const bool isKnown = isRepeated() ? self.wasHeard : emergencyTurn_AreOthersInNeed();
    self.isUnsure = followsOthers && !isOnDmr() && !isKnown;
    self.wasUnsure = false;
    const bool othersTalk = self.wasOnAir ? dataMode_IsOn() : dataMode_WasJustOn();
    // A DMR alarm outlasts them by itself, unless its user wants to talk.
    self.isCovered = othersTalk && !isOnDmr() && !isRepeated();
    self.isAnswered = false;
    linkSlot_DeferForAlarm(true);
    callReq_Kind30({record.requester, postResult}, record.channel, item, levelCheck);
}

}  // namespace

bool emergRepeat_HasCall(ChannelEntry channel) {
    switch (dbGet_KindOfChannel(channel)) {
        case PROFILE_KIND_MDC_PROFILE:
        case PROFILE_KIND_DMR_PROFILE:
            return true;
        case PROFILE_KIND_SELECTIVE_CALL:
        case PROFILE_KIND_TONE_SIGNALLING:
            return paramDb_ReadField(channel_emergencyCall, dbGet_ChannelOfEntry(channel)) != 0;
    }
    return false;
}

void emergRepeat_Clear() {
    if (self.timer) osTimer_Delete(&self.timer);
    self = {};
}

void emergRepeat_Start() {
    if (self.state != ER_IDLE) {
        sysErr_Record(659, self.state);
        return;
    }
    self = {.state = ER_STARTS,
            .startMs = osClock_Milliseconds(),
            .timer = osTimer_CreateEventForTask(PERS_EMERGENCY_REPEAT, TASK_ID_PERS)};
    const bool calls = emergency_Setting(emergency_calls) != EMERGENCY_CALLS_NONE;
    if (!calls || !emergRepeat_HasCall(emergency_Record().channel)) return emergRepeat_End(true);
    if (isOnDmr()) return emergRepeat_SendOne();
    osTimer_Start(self.timer, 1 + baseLib_Random(START_SPREAD_MS));
}

void emergRepeat_End(bool answered) {
    if (self.state == ER_ENDING) return;
    EmergencyRecord& record = emergency_Record();
    if (self.state != ER_IDLE) record.isAnswered = answered || !record.wantsAnswer;
    record.isUnseen = !answered && isRepeatedWithTones() && self.calls != 0 && !self.wasHeard;
    if (self.state != ER_SENDING) return emergRepeat_Reset();
    self.state = ER_ENDING;
    if (!reqTx_Abort()) pers_EndDisplaceableServices();  // the call hasn't had its turn yet
}

void emergRepeat_OnTimerMessage() {
    if (osTimer_IsRunning(self.timer)) return;
    if (self.state == ER_STARTS) {
        const uint64_t sinceMs = dataMode_SinceMs();
        if (!dataMode_IsOn() || sinceMs >= LONGEST_CALL_MS || !hasTimeForOthers())
            return emergRepeat_SendOne();
        const auto restMs = static_cast<uint32_t>(LONGEST_CALL_MS - sinceMs);
        return osTimer_Start(self.timer, restMs + emergencyTurn_YieldMs(self.overs++, false));
    }
    if (self.state == ER_LOOKS) {
        look();
        self.state = ER_WAITING;
        const bool hasTones = isRepeatedWithTones();
        if (self.isUnsure && hasTones && self.calls % 2 != 0 && self.calls < MOST_IN_HASTE) {
            callSoonAgain();
            return emergRepeat_SendOne();
        }
        const uint32_t tailMs = hasTones ? ANSWER_MS : TAIL_MS;
        if (self.isUnsure) return osTimer_Start(self.timer, isRepeated() ? tailMs : UNSURE_MS);
        if (!isInHaste() && !self.isLost)
            return osTimer_Start(self.timer, std::exchange(self.waitMs, 0));
    }
    if (self.state != ER_WAITING) return;
    if (std::exchange(self.isUnsure, false)) {
        self.waitMs = 0;
        callSoonAgain();
        if (isRepeated() && dataMode_IsOn()) {
            if (isRepeatedWithTones() && isCounted() && isSpeechNext())
                return emergRepeat_End(false);
            return osTimer_Start(self.timer, 1 + baseLib_Random(AGAIN_SPREAD_MS));
        }
        self.calls--;  // it may not have been heard
        return osTimer_Start(self.timer, 1 + baseLib_Random(UNSURE_SPREAD_MS));
    }
    // A DMR alarm outlasts colleagues by itself, but mustn't cover somebody in need.
    const bool outlastsThem = isOnDmr() && !emergencyTurn_AreOthersInNeed();
    const bool interruptsThem = isRepeated() && dataMode_SinceMs() > TAIL_MS;
    const bool isPolite = !isInHaste() || !(outlastsThem || interruptsThem);
    if (!isInHaste() && emergencyTurn_LeavesTimeToAnswer(self.timer)) return;
    if (isPolite && emergencyTurn_GivesWay(self.timer, LONGEST_OVER_MS)) return;
    emergRepeat_SendOne();
}

// An analog repeater's carrier is there behind each call.
void emergRepeat_OnChannelBusy() {
    if (self.state == ER_WAITING && !isRepeated() && std::exchange(self.isUnsure, false)) {
        self.wasUnsure = true;
        osTimer_Start(self.timer, std::exchange(self.waitMs, 0));
    }
    if (self.state != ER_SENDING && self.state != ER_LOOKS) return;
    if (!isOnDmr() && !isRepeated()) self.isCovered = true;
}

// In a lively conversation the pauses are short.
void emergRepeat_OnChannelFree() {
    const bool waits = self.state == ER_WAITING || self.state == ER_LOOKS;
    if (std::exchange(self.wasUnsure, false) && emergencyTurn_AreOthersInNeed()) callSoonAgain();
    const bool starts = self.state == ER_STARTS && hasTimeForOthers();
    if (!starts && !(waits && isInHaste())) return;
    if (waits) self.state = ER_WAITING;
    osTimer_Start(self.timer, emergencyTurn_YieldMs(self.overs++, self.calls > 1));
}

void emergRepeat_OnSpeechEnded(bool isPause) {
    if (!isOnDmr()) return;
    const bool wasInVain = isPause && self.state == ER_SENDING && ++self.overs >= MOST_PAUSES;
    if (wasInVain && isSpeechNext()) return emergRepeat_End(false);
    emergRepeat_OnChannelFree();
}

// On an analog channel others may still be talking into the call.
void emergRepeat_OnTalkKey() {
    if (isOnDmr()) look();
}

// Whoever answers him must not meet the next alarm. Without a repeater, those who transmit as he
// ends have talked over him.
void emergRepeat_OnSpeechSent() {
    self.isLost = self.isLost && dataMode_IsCarrierOn(emergency_Record().channel);
}

void emergRepeat_OnAlarmAnswered(uint32_t caller) {
    if (self.state == ER_SENDING)
        self.isAnswered |= caller == dbGet_OwnNumber(emergency_Record().channel);
    emergencyTurn_OnAlarmAnswered(caller);
}

void emergRepeat_Pause() {
    if (self.state != ER_WAITING && self.state != ER_LOOKS) return;
    const bool waits = std::exchange(self.state, ER_PAUSED) == ER_WAITING;
    self.isUnsure &= isRepeated();  // his own speech tells of him
    self.wasUnsure = false;
    if (waits && osTimer_IsRunning(self.timer)) self.waitMs += osTimer_Remaining(self.timer);
    osTimer_Stop(self.timer);
}

void emergRepeat_Resume() {
    if (self.state != ER_PAUSED || pers_IsChannelActivityOn() || pers_ChanUserAnyActive()) return;
    self.state = ER_LOOKS;
    const uint32_t lookMs = isOnDmr() ? LOOK_ON_DMR_MS : LOOK_MS;
    osTimer_Start(self.timer, lookMs + baseLib_Random(LOOK_SPREAD_MS));
}

bool emergRepeat_IsRunning() {
    return self.state != ER_IDLE && self.state != ER_ENDING && hasCallsLeft();
}
bool emergRepeat_AwaitsAnswer() { return self.wasOnAir; }
bool emergRepeat_IsAnsweredByCall() { return !self.isCovered || !callsGroup(); }
