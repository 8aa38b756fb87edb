#include "dmr/conventional/dmrConvAlarm.h"

#include <algorithm>
#include <utility>

#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvExchange.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvTx.h"
#include "dmr/conventional/dmrMessages.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"

namespace {

// From the acknowledgement to the open microphone. Whose alarm has met this one calls again then.
constexpr uint32_t ACK_NOTICE_MS = 400;
constexpr uint32_t LONGEST_WAIT_MS = 5000;  // for others, who perhaps never end
constexpr uint32_t OTHERS_FIRST_MS = 1200;  // from the last sign of others in need to speech
constexpr uint32_t NOTICE_MS = 100;         // who is noticed then has begun during the alarm
constexpr uint32_t LATE_ENTRY_MS = 450;     // speech that goes on behind it is noticed by then
constexpr uint32_t ANSWER_MS = 250;         // behind the turn of the last one who answers
constexpr uint32_t ANSWERS_MS = 200;        // from one answer to all others of the same radio
// Between two who have waited for the same end, and notice each other only some 80 ms later.
constexpr uint32_t SPREAD_MS = 300;
constexpr uint32_t SHORT_SPREAD_MS = 100;  // before the one who was answered speaks

bool sendAlarm();
void onAlarmEnded(DmrOutcome outcome);
void onAlarmSent();
void tellAck(TimeoutHolder*);
void acknowledge(TimeoutHolder*);

constinit struct {
    DmrExchange exchange{{}, sendAlarm, onAlarmEnded, onAlarmSent};
    bool isCovered;  // others transmit, too
    bool speechWaits;
    DmrTrackedCall ack;
    uint64_t startMs;
    uint64_t ackMs;           // when it came
    uint64_t othersInNeedMs;  // their latest sign
    TimeoutHolder ackNotice{.callback = tellAck};

    BoundedList<uint32_t, 4> inNeed;  // colleagues whose alarms are to be acknowledged
    TimeoutHolder turn{.callback = acknowledge};
} self{};

uint32_t answerSpreadMs() { return std::max(dmrConv_GetConfig().responseTimeoutMs / 2, 1u); }
uint32_t longestAnswerMs() { return answerSpreadMs() + ANSWER_MS; }

// Nobody can confirm an alarm then, and perhaps nobody hears it.
bool doOthersTalk() {
    const DmrConvActivity activity = dmrConv_Activity();
    return dmrConv_VoiceActivity() &&
           (activity == DMR_ACTIVITY_OURS || activity == DMR_ACTIVITY_OTHERS);
}

bool isTakenByOthers() { return dmrConv_Activity() > DMR_ACTIVITY_IDLE && !dmrConv_IsFreeForUs(); }
bool isTakenBySignalling() { return isTakenByOthers() && !dmrConv_VoiceActivity(); }

void beginAnew() {
    self.startMs = osClock_Milliseconds();
    self.exchange.attempts = 0;
}

// Who calls for help has left his call, though somebody may still talk in it.
bool sendAlarm() {
    self.isCovered = doOthersTalk() || dmrMac_LinkMode() == DMR_LINK_SPEECH;
    if (self.isCovered) beginAnew();  // it is repeated until they have ended
    const uint32_t group = dmrConv_GetConfig().txDestination;
    const DmrBlock alarm =
        dmrConv_Build(DMR_EMERGENCY_ALARM,
                      DmrEmergencyAlarm{dmrConv_AddressedTo(group), dmrConv_EmergencySequence()});
    dmrConv_MakeWay();
    return dmrConv_Transmit({.flags = DMR_DATA_RATE_1_2 | DMR_DATA_CONFIRMED | DMR_DATA_GROUP,
                             .destination = group,
                             .pdu = baseLib_BufChainNewCopy(alarm.data(), alarm.size()),
                             .force = true,
                             .exchange = &self.exchange});
}

// They may have ended meanwhile.
void onAlarmSent() {
    if (self.isCovered && !doOthersTalk())
        dmrExchange_Await(self.exchange, LATE_ENTRY_MS + baseLib_Random(SPREAD_MS));
}

// An alarm that has met another one doesn't count, but there may be no radio that answers.
void repeatWithin(uint32_t ms, uint32_t spreadMs = SPREAD_MS) {
    const uint64_t nowMs = osClock_Milliseconds();
    if (nowMs - self.startMs < LONGEST_WAIT_MS) self.exchange.attempts = 0;
    const uint32_t waitMs = ms + baseLib_Random(spreadMs);
    if (nowMs + waitMs < self.exchange.dueMs) dmrExchange_Await(self.exchange, waitMs);
}

// Of alarms that have met, perhaps one was received. The others follow before anybody talks.
void noteOthersInNeed(uint32_t answeredInMs, uint32_t spreadMs) {
    self.othersInNeedMs = osClock_Milliseconds();
    if (self.exchange.awaitsAnswer && !doOthersTalk()) repeatWithin(answeredInMs, spreadMs);
}

void speakAmidOthers() {
    if (self.speechWaits && self.exchange.awaitsAnswer && doOthersTalk())
        dmrExchange_End(self.exchange, DMR_NOT_ANSWERED);
}
// Who talks on behind it was talking before: the radio notices that only now. In a lively
// conversation the pauses are short.
void onActivity() {
    speakAmidOthers();
    if (!self.exchange.awaitsAnswer) return;
    if (doOthersTalk()) {
        self.isCovered = true;
        beginAnew();
        dmrExchange_Await(self.exchange, dmrConv_GetConfig().responseTimeoutMs);
    } else if (isTakenByOthers()) {
        self.isCovered |= osClock_Milliseconds() - self.exchange.sentMs < NOTICE_MS;
    } else if (std::exchange(self.isCovered, false)) {
        repeatWithin(0);
    }
}
// The speech behind it is marked as an emergency, too.
void noteSpeech(bool waits) {
    self.speechWaits = waits;
    dmrExchange_Hurry(self.exchange, waits ? longestAnswerMs() : 0);
    speakAmidOthers();
}

void onAlarmEnded(DmrOutcome outcome) {
    self.speechWaits = false;
    dmrConv_ServiceFinished(outcome == DMR_NO_REPEATER ? TX_FAILED_NO_REPEATER : TX_NO_OBJECTION);
}

// The microphone that opens then would cover the alarms of others in need, and the answers to them.
// To a radio that no longer calls for help it would look like a call.
void tellAck(TimeoutHolder*) {
    const uint64_t nowMs = osClock_Milliseconds();
    const bool isOthersTurn = !self.inNeed.empty() || isTakenBySignalling() ||
                              nowMs - self.othersInNeedMs < OTHERS_FIRST_MS;
    if (isOthersTurn && nowMs - self.ackMs < LONGEST_WAIT_MS) {
        return baseLib_TimeoutArm(&self.ackNotice, ACK_NOTICE_MS);
    }
    if (dmrConv_IsEmergency()) dmrConv_SendCallNotice(DMR_NOTICE_ALARM_ACKNOWLEDGED, self.ack);
}

// --- Another's

// The whole group hears an alarm at once, and answers that go out together reach nobody. So each
// radio waits a moment of its own, within the time in which one is awaited.
void awaitTurn() { baseLib_TimeoutArm(&self.turn, std::max(baseLib_Random(answerSpreadMs()), 1u)); }
void forget(uint32_t inNeed) {
    self.inNeed.count =
        static_cast<size_t>(std::ranges::remove(self.inNeed, inNeed).begin() - self.inNeed.begin());
    if (self.inNeed.empty()) baseLib_TimeoutCancel(&self.turn);
}
void remember(uint32_t inNeed) {
    forget(inNeed);
    if (self.inNeed.empty()) awaitTurn();
    self.inNeed.add(inNeed);
}

// All at once: who is left out then knows that nobody has received him. The end of an alarm may be
// the middle of another one.
void acknowledge(TimeoutHolder*) {
    const bool isDue = osClock_Milliseconds() - self.othersInNeedMs > longestAnswerMs();
    if (isTakenBySignalling() && !isDue)
        return baseLib_TimeoutArm(&self.turn, 1 + baseLib_Random(2 * NOTICE_MS));
    const bool isTalking = dmrConv_IsInCall() && dmrConv_VoiceActivity();
    for (const uint32_t inNeed : std::exchange(self.inNeed, {})) {
        if (!isTalking) dmrConv_SendAck(inNeed, DMR_OPCODE_EMERGENCY_ALARM);
    }
}

}  // namespace

void dmrConv_AlarmInit() { dmrConv_AddActivityListener(onActivity); }

bool dmrConv_StartEmergencyAlarm() {
    baseLib_TimeoutCancel(&self.ackNotice);  // of the one before it
    beginAnew();
    const bool begins = dmrExchange_Start(self.exchange);
    noteSpeech(self.speechWaits);
    return begins;
}

void dmrConv_AlarmStop() {
    self.inNeed = {};
    baseLib_TimeoutCancel(&self.turn);
    dmrExchange_End(self.exchange, DMR_CANCELLED);
}

void dmrConv_OnEmergencyAlarm(const DmrEmergencyAlarm& alarm) {
    if (radioSvc_IsStunnedOrKilled()) return;
    dmrConv_TellEvent({.source = alarm.source,
                       .target = alarm.target,
                       .group = true,
                       .type = DMR_SERVICE_EMERGENCY_ALARM});
    dmrConv_NoteAlarm(alarm.source);
    noteOthersInNeed(longestAnswerMs(), SPREAD_MS);
    if (dmrConv_GetConfig().emergencyAckEnabled) remember(alarm.source);
    dmrConv_SendCallNotice(DMR_NOTICE_ALARM, {true, alarm.target, alarm.source});
}

void dmrConv_OnAckOfOthers(const DmrAckRsp& ack) {
    if (ack.ackedOpcode != DMR_OPCODE_EMERGENCY_ALARM) return;
    forget(ack.target);
    noteOthersInNeed(ANSWERS_MS, SHORT_SPREAD_MS);
}

void dmrConv_OnAlarmAck(const DmrAckRsp& ack) {
    if (!self.exchange.active) return;
    self.ack = {false, ack.target, ack.source};
    self.ackMs = osClock_Milliseconds();
    dmrExchange_End(self.exchange, DMR_ANSWERED);
    baseLib_TimeoutArm(&self.ackNotice, ACK_NOTICE_MS);
}

void dmrConv_PostSpeechWaits(bool waits) { osMsg_Call<noteSpeech>(TASK_ID_CP, waits); }
