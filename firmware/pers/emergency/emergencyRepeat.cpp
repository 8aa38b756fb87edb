#include "pers/emergency/emergencyRepeat.h"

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
#include "platform/osTimer.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/profiles.h"

namespace {

// Behind each transmission the radio needs a moment to notice that others talk.
constexpr uint32_t LOOK_MS = 600;
constexpr uint32_t LOOK_SPREAD_MS = 300;
// Between two who have waited for the same end: they notice each other only after some 50 ms.
constexpr uint32_t SPREAD_MS = 800;

// Whoever calls for help wants to be noticed at once, and from then on to talk with those who have
// noticed him. So calls over which others talk are repeated as soon as they have ended, until one
// has had the channel for itself, or so many have been made.
constexpr uint32_t MOST_IN_HASTE = 7;

enum EmergRepeatState : uint8_t { ER_IDLE, ER_SENDING, ER_SENT, ER_WAITING, ER_PAUSED, ER_ENDING };

// Have others talked, too, while the latest call went out? Whoever is heard only behind it has
// perhaps begun there.
enum CallCover : uint8_t { COVER_NONE, COVER_DOUBTFUL, COVER_SURE };

constinit struct {
    EmergRepeatState state;
    uint32_t calls;
    bool wasOnAir;
    uint32_t waitMs;  // that remain behind the timer
    CallCover cover;
    bool wasHeard;  // one had the channel for itself
    SoftTimer* timer;
} self{};

bool isCounted() { return emergency_Setting(emergency_calls) == EMERGENCY_CALLS_COUNTED; }
bool isInHaste() {
    return self.cover != COVER_NONE && !self.wasHeard && self.calls < MOST_IN_HASTE;
}
bool hasCallsLeft() {
    if (!isCounted() || self.calls < emergency_Setting(emergency_callCount)) return true;
    return isInHaste() && !emergencyTurn_DoOthersTalk();
}

bool hasSignalling(ChannelEntry channel) {
    const uint16_t kind = dbGet_KindOfChannel(channel);
    return kind == PROFILE_KIND_SELECTIVE_CALL || kind == PROFILE_KIND_TONE_SIGNALLING ||
           kind == PROFILE_KIND_MDC_PROFILE || kind == PROFILE_KIND_DMR_PROFILE;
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

void look() {
    if (self.cover == COVER_NONE && emergencyTurn_DoOthersTalk()) self.cover = COVER_DOUBTFUL;
    self.wasHeard |= self.cover == COVER_NONE;
}

// The teardown is told first, since the emergency may start the next one in its own step.
void emergRepeat_Reset() {
    emergRepeat_Clear();
    linkSlot_DeferDmr(false);
    emergencyTeardown_Step(TEARDOWN_CALLS_REST);
    emergency_Step(EMERGENCY_EV_CALLS_DONE);
}

void emergRepeat_Wait() {
    self.state = ER_PAUSED;
    self.wasOnAir = true;
    self.waitMs = emergencyTurn_BeginPause(emergency_Setting(emergency_callPauseMs));
    linkSlot_DeferDmr(false);
    emergRepeat_Resume();
}

void onPosition(bool) {
    if (self.state == ER_SENT) emergRepeat_Wait();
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
    self.calls++;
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
                        .record = static_cast<uint16_t>(paramDb_ReadField(
                            channel_emergencyCall, dbGet_ChannelOfEntry(record.channel)))};
    if (!emergency_Setting(emergency_sidetone, emergency_silentSidetone)) {
        item.options = SIGNALLING_WITHOUT_AUDIO_PATH;
    }
    const LevelCheck levelCheck = persona_ResolveLevel(record.channel, CALL_LEVEL_NONE, &item);
    self.state = ER_SENDING;
    const bool othersTalk = self.wasOnAir ? dataMode_IsOn() : dataMode_WasJustOn();
    // A DMR alarm outlasts them by itself, unless its user wants to talk.
    const bool isCovered = othersTalk && !dbGet_IsDmrChannel(record.channel);
    self.cover = isCovered ? COVER_SURE : COVER_NONE;
    linkSlot_DeferDmr(true);
    callReq_Kind30({record.requester, postResult}, record.channel, item, levelCheck);
}

}  // namespace

void emergRepeat_Clear() {
    if (self.timer) osTimer_Delete(&self.timer);
    self = {};
}

void emergRepeat_Start() {
    if (self.state != ER_IDLE) {
        sysErr_Record(659, self.state);
        return;
    }
    self = {.state = ER_WAITING,
            .timer = osTimer_CreateEventForTask(PERS_EMERGENCY_REPEAT, TASK_ID_PERS)};
    const bool calls = emergency_Setting(emergency_calls) != EMERGENCY_CALLS_NONE;
    if (!calls || !hasSignalling(emergency_Record().channel)) return emergRepeat_End(true);
    emergRepeat_SendOne();
}

void emergRepeat_End(bool answered) {
    if (self.state == ER_ENDING) return;
    EmergencyRecord& record = emergency_Record();
    if (self.state != ER_IDLE) record.isAnswered = answered || !record.wantsAnswer;
    if (self.state != ER_SENDING) return emergRepeat_Reset();
    self.state = ER_ENDING;
    if (!reqTx_Abort()) pers_EndDisplaceableServices();  // the call hasn't had its turn yet
}

void emergRepeat_OnTimerMessage() {
    if (self.state != ER_WAITING || osTimer_IsRunning(self.timer)) return;
    if (self.waitMs != 0) {
        look();
        if (!isInHaste()) return osTimer_Start(self.timer, std::exchange(self.waitMs, 0));
    }
    const uint32_t pauseMs = emergency_Setting(emergency_callPauseMs);
    if (emergencyTurn_GivesWay(self.timer, self.waitMs + pauseMs)) return;
    emergRepeat_SendOne();
}

// In a lively conversation the pauses are short.
void emergRepeat_OnChannelFree() {
    if (self.cover == COVER_DOUBTFUL) self.cover = COVER_SURE;
    if (self.state != ER_WAITING || !isInHaste()) return;
    osTimer_Start(self.timer, 1 + baseLib_Random(SPREAD_MS));
}

void emergRepeat_OnSpeech() { look(); }

// What is received whole has begun behind this radio's call. Two in need would else go on calling
// behind each other, and nobody could answer them.
void emergRepeat_OnOthersCall() { self.wasHeard |= self.cover == COVER_DOUBTFUL; }

void emergRepeat_Pause() {
    if (self.state != ER_WAITING) return;
    self.state = ER_PAUSED;
    if (osTimer_IsRunning(self.timer)) self.waitMs += osTimer_Remaining(self.timer);
    osTimer_Stop(self.timer);
}

void emergRepeat_Resume() {
    if (self.state != ER_PAUSED || pers_IsChannelActivityOn() || pers_ChanUserAnyActive()) return;
    self.state = ER_WAITING;
    osTimer_Start(self.timer, LOOK_MS + baseLib_Random(LOOK_SPREAD_MS));
}

bool emergRepeat_IsRunning() {
    return self.state != ER_IDLE && self.state != ER_ENDING && hasCallsLeft();
}
bool emergRepeat_AwaitsAnswer() { return self.wasOnAir; }
