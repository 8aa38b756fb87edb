#include "pers/emergency/emergencyCycle.h"

#include <algorithm>
#include <utility>

#include "cp/task/radioEvents.h"
#include "cp/transmit/txRequest.h"
#include "gps/reports/posReport.h"
#include "pers/calls/otherCalls.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/messages/alertSend.h"
#include "pers/talk/accessoryRoute.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/volumeLevel.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/calls.h"
#include "storage/config/dbGet.h"

namespace {

// Whoever has talked for that long before his microphone opens hears the answer first.
constexpr uint32_t SPEECH_MS = 1000, ANSWER_MS = 3000;

// Behind first words others in need come first, but nobody waits for an answer of his own.
constexpr uint32_t FIRST_PAUSE_MS = 1000;

// Behind an alarm alone, whose settings say nothing of cycles.
constexpr uint32_t LISTEN_WITHOUT_CYCLES_MS = 60'000;

enum CycleState : uint8_t {
    CYCLE_IDLE,
    CYCLE_STARTED,
    CYCLE_AWAITS_KEY,  // that was down before; its release must not end the cycles
    CYCLE_ASKS,        // for the transmitter; the steps follow in this order
    CYCLE_FIRST_BURST,
    CYCLE_IDENTITY,
    CYCLE_SECOND_BURST,
    CYCLE_START_TONE,
    CYCLE_MICROPHONE,
    CYCLE_POSITION,
    CYCLE_END_TONE,
    CYCLE_SENT,
    CYCLE_LISTENS,
    CYCLE_PAUSED,  // for PTT
    CYCLE_STOPS,
};

constinit struct {
    CycleState state;
    uint32_t cycles;
    bool isAmidTalk;                   // of others, who may not notice him
    uint8_t user = CHANNEL_USER_NONE;  // of the carrier
    uint8_t stepUser = CHANNEL_USER_NONE;
    bool keyTalks;
    bool hasTalkedLast;   // with a key, which has ended the cycles
    uint64_t beganMs;     // the latest cycle; 0: none has
    bool saysFirstWords;  // in place of a cycle
    bool isUnheard;       // when he presses a key: to touch it must not cost him the microphone
    uint64_t pressedMs;
    uint64_t talkedToMs;      // with a key
    bool hasTalkedAmidCalls;  // before the cycles
    void (*onStart)();
    SoftTimer* pauseTimer;
    SoftTimer* transmitTimer;
} self{};

bool isBetween(CycleState first, CycleState last) {
    return self.state >= first && self.state <= last;
}
bool opensMicrophone() { return emergency_Setting(emergency_cycles) != EMERGENCY_CYCLES_NONE; }
bool hasCyclesLeft() {
    if (self.hasTalkedLast) return false;
    if (!opensMicrophone()) return self.cycles == 0;
    return emergency_Setting(emergency_cycles) == EMERGENCY_CYCLES_ENDLESS ||
           self.cycles < emergency_Setting(emergency_cycleCount);
}
uint32_t listenMs() {
    if (!opensMicrophone()) return LISTEN_WITHOUT_CYCLES_MS;
    return emergency_Setting(emergency_listenSeconds) * 1000;
}

// Where the radio has gone to another channel for this, it goes back at the end, and whoever
// answers then talks to nobody.
bool leavesChannel() {
    return !emergency_IsSecret() && emergency_Record().channel != pers_GetLastUserTarget();
}

bool awaitsAnswerToTalk() {
    return self.hasTalkedAmidCalls && self.talkedToMs - self.pressedMs >= SPEECH_MS &&
           osClock_Milliseconds() - self.talkedToMs < ANSWER_MS;
}

void tell(EmergencyNoticeCode code) {
    emergency_SendNotice({.code = code, .highPower = emergency_Setting(emergency_highPower) != 0});
}

// --- The end of a transmission, and of all

// The carrier counts as in use until the CP task has answered.
void emergencyCycle_ReleaseLink() {
    const bool transmits = isBetween(CYCLE_ASKS, CYCLE_END_TONE);
    self.stepUser = CHANNEL_USER_NONE;
    osTimer_Stop(self.transmitTimer);
    if (!transmits) return;
    if (self.user != CHANNEL_USER_NONE) pers_ChanUserSendRequest(self.user);
    audioAcc_AnnounceFixedRoute();
}

// The teardown is told first, since the emergency may start the next one in its own step.
void rest() {
    self.state = CYCLE_IDLE;
    emergencyTeardown_Step(TEARDOWN_CYCLES_REST);
    emergency_Step(EMERGENCY_EV_CYCLES_DONE);
}

void emergencyCycle_Stop() {
    emergencyCycle_ReleaseLink();
    osTimer_Stop(self.pauseTimer);
    self.state = CYCLE_STOPS;
    if (self.user == CHANNEL_USER_NONE) rest();
}

void emergencyCycle_Finish() {
    radioSvc_BroadcastEvent(RADIO_EVENT_EMERGENCY_CYCLES_OVER);
    emergencyCycle_Stop();
}

void emergencyCycle_StartPause() {
    if (self.state != CYCLE_SENT) return;
    self.state = CYCLE_LISTENS;
    if (self.saysFirstWords)
        return osTimer_Start(self.pauseTimer, emergencyTurn_BeginPause(FIRST_PAUSE_MS));
    // Each of them has his turn before one's own next one.
    const uint32_t turns = std::max(emergencyTurn_OthersInNeed(), 1u);
    osTimer_Start(self.pauseTimer, emergencyTurn_BeginPause(listenMs() * turns, self.cycles != 0));
}

void emergencyCycle_EndTransmit(bool counts) {
    emergencyCycle_ReleaseLink();
    self.cycles += counts && !self.saysFirstWords;
    self.state = CYCLE_SENT;
    if (!emergency_Setting(emergency_loudBeforeListening)) return emergencyCycle_StartPause();
    pers_StartProbe(emergencyCycle_StartPause);
}

// --- The steps of a transmission

void emergencyCycle_Advance();

void emergencyCycle_OnPosition(bool) {
    if (self.state == CYCLE_POSITION) emergencyCycle_Advance();
}

bool sendsBurst(uint32_t key) {
    return emergency_Setting(emergency_sendsBurst) && cpSvcLink_IsKeyRecord(key) &&
           cpSvcLink_Transmit(true, SIBT_BEFORE_SPEECH, &self.stepUser);
}
bool sendsTone(SibtEncoderMode burst) {
    return emergency_Setting(emergency_sendsTones) &&
           cpSvcLink_Transmit(true, burst, &self.stepUser);
}
bool sendsIdentity() {
    const ChannelEntry channel = emergency_Record().channel;
    // Since he has been heard they are silent, and see now who it is.
    if (emergency_Record().isUnseen && self.cycles != 0)
        return alertReq_SendCallForHelp(&self.stepUser, channel);
    return emergency_Setting(emergency_sendsIdentity) && !dbGet_IsDmrChannel(channel) &&
           alertReq_Send(TALK_KEY_NONE, false, &self.stepUser, channel);
}

// False: this step has nothing to do.
bool beginStep() {
    if (self.state == CYCLE_FIRST_BURST) return sendsBurst(1);
    if (self.state == CYCLE_IDENTITY) return sendsIdentity();
    if (self.state == CYCLE_SECOND_BURST) return sendsBurst(2);
    if (self.state == CYCLE_START_TONE) return sendsTone(SIBT_EMERGENCY_CYCLE_BEGINS);
    if (self.state == CYCLE_MICROPHONE) return osTimer_IsRunning(self.transmitTimer);
    if (self.state == CYCLE_END_TONE) return sendsTone(SIBT_EMERGENCY_CYCLE_ENDS);
    if (!emergency_SendsPosition(false)) return false;
    posReport_Request(emergencyCycle_OnPosition, REPORT_IN_EMERGENCY, gps_UsesLongFrames());
    return true;
}

void emergencyCycle_Advance() {
    while (self.state != CYCLE_END_TONE) {
        self.state = static_cast<CycleState>(self.state + 1);
        if (beginStep()) return;
    }
    emergencyCycle_EndTransmit(true);
}

void onStepDone(uint8_t user) {
    if (user != self.stepUser) return;
    self.stepUser = CHANNEL_USER_NONE;
    emergencyCycle_Advance();
}

// --- What the CP task answers

void emergencyCycle_OnLinkGranted(uint8_t user, uintptr_t) {
    if (user == self.user && self.state == CYCLE_ASKS) emergencyCycle_Advance();
}

void onCarrierGone(uint8_t user, bool counts) {
    if (user != self.user) return;
    self.user = CHANNEL_USER_NONE;
    if (self.state == CYCLE_STOPS) return rest();
    if (isBetween(CYCLE_ASKS, CYCLE_END_TONE)) emergencyCycle_EndTransmit(counts);
}

// A refusal that may pass doesn't use a cycle up.
void emergencyCycle_OnLinkEnded(uint8_t user, uintptr_t, uint32_t reasons) {
    constexpr uint32_t OF_DMR = 0x400000;
    constexpr uint32_t LASTING = TX_REFUSED_OUT_OF_BAND | TX_REFUSED_NO_FREQUENCY | OF_DMR;
    onCarrierGone(user, self.state != CYCLE_ASKS || (reasons & LASTING));
}

constexpr ChannelUserOps userOps = {
    .accepted = emergencyCycle_OnLinkGranted,
    .refused = emergencyCycle_OnLinkEnded,
    .ended = [](uint8_t user, uintptr_t) { onCarrierGone(user, false); },
    .aborted = emergencyCycle_OnLinkEnded,
};

void emergencyCycle_BeginCycle() {
    if (!hasCyclesLeft()) {
        if (!leavesChannel() || !emergencyTurn_Converses(self.pauseTimer, listenMs()))
            return emergencyCycle_Finish();
        self.state = CYCLE_LISTENS;
        return;
    }
    const bool isFirst = self.beganMs == 0;
    self.beganMs = osClock_Milliseconds();
    if (!opensMicrophone()) return emergencyCycle_EndTransmit(true);
    tell(EMERGENCY_NOTICE_CYCLE);
    const uint32_t turnMs = emergency_Setting(emergency_openMicrophoneSeconds) * 1000;
    if (turnMs == 0) return emergencyCycle_EndTransmit(true);
    const uint32_t firstMs = isFirst ? emergencyTurn_FirstWordsMs() : 0;
    self.saysFirstWords = firstMs != 0 && firstMs < turnMs;
    self.state = CYCLE_ASKS;
    audioAcc_Select();
    if (self.onStart) self.onStart();
    self.user = cpReq_SendPlain(0, userOps, false, true, TX_KIND_EMERGENCY);
    osTimer_Start(self.transmitTimer, self.saysFirstWords ? firstMs : turnMs);
}

}  // namespace

void emergencyCycle_Reset() {
    self.state = CYCLE_IDLE;
    self.user = self.stepUser = CHANNEL_USER_NONE;
}

void emergencyCycle_SetStartCallback(void (*start)()) { self.onStart = start; }

void emergencyCycle_Start() {
    if (self.state != CYCLE_IDLE) {
        sysErr_Record(999, self.state);
        return;
    }
    if (!opensMicrophone() && !leavesChannel()) return rest();
    if (self.pauseTimer == nullptr) {
        self.pauseTimer = osTimer_CreateEventForTask(PERS_EMERGENCY_PAUSE_OVER, TASK_ID_PERS);
        self.transmitTimer = osTimer_CreateEventForTask(PERS_EMERGENCY_TX_OVER, TASK_ID_PERS);
    }
    self.state = CYCLE_STARTED;
    self.cycles = 0;
    self.beganMs = 0;
    self.saysFirstWords = self.hasTalkedLast = false;
    // On DMR channels all see his alarm.
    self.isAmidTalk =
        !dbGet_IsDmrChannel(emergency_Record().channel) && emergencyTurn_HaveOthersTalked();
    if (EmergencyRecord& record = emergency_Record(); record.wantsAnswer) {
        const bool wasAnswered = std::exchange(record.isAnswered, true);
        tell(wasAnswered ? EMERGENCY_NOTICE_ANSWERED : EMERGENCY_NOTICE_UNANSWERED);
    }
    if (!emergCall_OnEmergencyStep()) emergencyCycle_Continue();
}

void emergencyCycle_Continue() {
    if (self.state != CYCLE_STARTED) return;
    if (self.keyTalks) {
        self.state = CYCLE_AWAITS_KEY;
        self.isUnheard = true;
        self.pressedMs = osClock_Milliseconds();
    } else if (awaitsAnswerToTalk()) {
        self.state = CYCLE_LISTENS;
        osTimer_Start(self.pauseTimer, emergencyTurn_BeginPause(ANSWER_MS));
    } else if (emergencyTurn_IsLater(self.pauseTimer)) {
        self.state = CYCLE_LISTENS;
    } else {
        emergencyCycle_BeginCycle();
    }
}

void emergencyCycle_Close() {
    if (self.state == CYCLE_IDLE) return rest();
    if (self.state != CYCLE_STOPS) emergencyCycle_Stop();
}

void emergencyCycle_RequestPause(bool forgetsUser) {
    self.keyTalks = true;
    self.pressedMs = osClock_Milliseconds();
    self.hasTalkedAmidCalls = emergRepeat_AwaitsAnswer();
    if (!isBetween(CYCLE_ASKS, CYCLE_LISTENS)) return;
    const bool isNew = self.pressedMs - self.beganMs < SPEECH_MS;
    self.isUnheard = self.beganMs == 0 || (isNew && self.state <= CYCLE_END_TONE);
    self.saysFirstWords = false;  // the key does
    if (forgetsUser) self.user = CHANNEL_USER_NONE;
    emergencyCycle_ReleaseLink();
    osTimer_Stop(self.pauseTimer);
    self.state = CYCLE_PAUSED;
}

void emergencyCycle_Resume() {
    if (std::exchange(self.keyTalks, false)) {
        self.talkedToMs = osClock_Milliseconds();
        emergencyTurn_OnSpeechEnded(true);
    }
    if (self.state != CYCLE_AWAITS_KEY && self.state != CYCLE_PAUSED) return;
    if (self.isUnheard && osClock_Milliseconds() - self.pressedMs < SPEECH_MS) {
        self.state = CYCLE_STARTED;
        return emergencyCycle_Continue();
    }
    if (self.state == CYCLE_AWAITS_KEY) {
        self.state = CYCLE_LISTENS;
        return osTimer_Start(self.pauseTimer, emergencyTurn_BeginPause(ANSWER_MS));
    }
    self.hasTalkedLast = emergency_Setting(emergency_endsAfterTalk) != 0;
    if (self.hasTalkedLast && !leavesChannel()) return emergencyCycle_Finish();
    if (self.cycles == 0 && std::exchange(self.isAmidTalk, false)) {  // he may have been covered
        self.state = CYCLE_LISTENS;
        return osTimer_Start(self.pauseTimer, emergencyTurn_BeginPause(ANSWER_MS, false));
    }
    emergencyCycle_EndTransmit(false);
}

// Without a repeater, others who are heard right behind his speech have talked over it. So he waits
// for no answer.
void emergencyCycle_OnChannelBusy() {
    constexpr uint32_t NO_ANSWER_MS = 250;
    const ChannelEntry channel = emergency_Record().channel;
    const bool isCovered = osClock_Milliseconds() - self.talkedToMs < NO_ANSWER_MS;
    if (self.state != CYCLE_LISTENS || !isCovered) return;
    if (!dbGet_IsDmrChannel(channel) && !emergencyTurn_IsBehindRepeater()) {
        emergencyTurn_IsLater(self.pauseTimer);
    }
}

void emergencyCycle_OnStepDoneA(uint8_t user) { onStepDone(user); }
void emergencyCycle_OnStepDoneB(uint8_t user) { onStepDone(user); }

void emergencyCycle_OnPauseTimer() {
    if (self.state != CYCLE_LISTENS || osTimer_IsRunning(self.pauseTimer)) return;
    const uint32_t turnMs = emergency_Setting(emergency_openMicrophoneSeconds) * 1000;
    if (!emergencyTurn_GivesWayWithSpeech(self.pauseTimer, turnMs)) emergencyCycle_BeginCycle();
}

// Steps that take longer than the time for the microphone aren't cut short.
void emergencyCycle_OnTransmitTimer() {
    if (self.state == CYCLE_MICROPHONE && !osTimer_IsRunning(self.transmitTimer)) {
        emergencyCycle_Advance();
    }
}
