#include "dmr/conventional/dmrConvAlarm.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelParams.h"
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
#include "rf/receiver/rxLevel.h"

namespace {

// From the acknowledgement to the open microphone. Others whose alarms have met this one, or have
// waited for the same moment, call again then.
constexpr uint32_t ACK_NOTICE_MS = 550, OTHERS_FIRST_MS = 1100;
constexpr uint32_t ANSWERS_MS = 50;           // from one answer to the next of the same radio
constexpr uint32_t LONGEST_WAIT_MS = 5000;    // for others, who perhaps never end
constexpr uint32_t ALARM_MS = 1000;           // others signal no longer than that, or
constexpr uint8_t MOST_WAITS = 4;             // not so often, unless they aren't in need
constexpr uint32_t NOTICE_MS = 100;           // who is noticed then has begun during the alarm
constexpr uint32_t LATE_ENTRY_MS = 450;       // speech that goes on behind it is noticed by then
constexpr uint32_t LONGEST_OVER_MS = 10'000;  // that the alarm waits for
constexpr uint32_t ANSWER_MS = 250;           // behind the turn of the last one who answers

bool sendAlarm();
void onAlarmEnded(DmrOutcome outcome);
void onAlarmSent();
void tellAck(TimeoutHolder*);
void acknowledge(TimeoutHolder*);

constinit struct {
    DmrExchange exchange{{}, sendAlarm, onAlarmEnded, onAlarmSent};
    bool isCovered;  // others transmit, too
    bool othersTalk;
    bool hasToldSpeech;
    bool hasPaused;  // they have, behind an over
    bool isLively;   // they answer each other within a moment,
    bool isInPause;  // which has to be enough for the alarm
    bool wasSecond;  // its turn in the pause before
    uint8_t tries;   // to send it
    uint8_t waits;   // for the signalling of others, since it was sent
    bool hasHaste;   // before the microphone of somebody else opens
    bool speechWaits;
    DmrTrackedCall ack;
    uint64_t ackMs;  // when it came
    uint64_t startMs;
    uint64_t othersInNeedMs;  // the latest alarm or answer beside the own one
    TimeoutHolder ackNotice{.callback = tellAck};

    BoundedList<uint32_t, 4> inNeed;  // colleagues whose alarms are to be acknowledged
    TimeoutHolder turn{.callback = acknowledge};
} self{};

void tellAnswered(uint32_t inNeed) {
    if (const auto tell = dmrConv_Client().alarmAnswered) tell(inNeed);
}

uint32_t answerSpreadMs() { return std::max(dmrConv_GetConfig().responseTimeoutMs / 2, 1u); }
uint32_t longestAnswerMs() { return answerSpreadMs() + ANSWER_MS; }

// Nobody can confirm an alarm then, and perhaps nobody hears it.
bool doOthersTalk() {
    const DmrConvActivity activity = dmrConv_Activity();
    return dmrConv_VoiceActivity() &&
           (activity == DMR_ACTIVITY_OURS || activity == DMR_ACTIVITY_OTHERS);
}

// Of several who have waited for the same moment, one begins, and the others notice that before it
// is their turn. The numbers of a fleet mostly follow each other, or are a round number apart.
// Where two have the same turn, chance helps them the next time.
uint32_t ownTurnMs() {
    constexpr uint32_t TURN_MS = 130;
    const uint32_t turns = self.hasHaste || self.isInPause ? 2 : 8;
    const bool isByNumber = self.tries % 2 == 1;
    const uint32_t number = dmrConv_GetConfig().ownAddress;
    const uint32_t turn = isByNumber ? (number + number / 8) % turns : baseLib_Random(turns);
    if (!self.isInPause) return TURN_MS * turn;
    // Many a pause has room for the first turn alone, so nobody has the second one twice running.
    const bool isFirst = std::exchange(self.wasSecond, turn != 0 && !self.wasSecond);
    return isFirst ? 0 : TURN_MS * turn;
}

bool isTakenByOthers() { return dmrConv_Activity() > DMR_ACTIVITY_IDLE && !dmrConv_IsFreeForUs(); }
bool isTakenBySignalling() { return isTakenByOthers() && !dmrConv_VoiceActivity(); }

// Of those who use another colour code only the carrier shows.
bool isTakenByStrangers() {
    return dmrConv_IsDirect() && dmrConv_Activity() == DMR_ACTIVITY_IDLE &&
           rx_IsAtOpenLevel(ctxParam_RxFrequency());
}

void tellSpeechOfOthers(bool talk) {
    if (std::exchange(self.hasToldSpeech, talk) == talk) return;
    if (const auto tell = dmrConv_Client().othersTalk) tell(talk);
}

// A carrier that stays holds up neither the first alarm nor the user's speech. Beside others in
// need it is mostly theirs.
bool isToAwaitStrangers() {
    const uint64_t nowMs = osClock_Milliseconds();
    const bool isRepeated = nowMs - self.exchange.sentMs < LONGEST_WAIT_MS;
    const bool isAlone = nowMs - self.othersInNeedMs >= LONGEST_WAIT_MS;
    return isRepeated && isAlone && !self.speechWaits && isTakenByStrangers();
}

// Colleagues who know of somebody in need no longer converse, unless they go on.
void noteOthersInNeed() {
    self.othersInNeedMs = osClock_Milliseconds();
    self.isLively = false;
}

void beginAnew() {
    self.startMs = osClock_Milliseconds();
    self.exchange.attempts = 0;
}

// It doesn't go out amid the alarm of somebody else, or nobody would receive either. Who calls for
// help has left his call, though somebody may still talk in it.
bool sendAlarm() {
    const bool awaitsStrangers = isToAwaitStrangers();
    if (dmrConv_Activity() == DMR_ACTIVITY_IDLE) tellSpeechOfOthers(awaitsStrangers);
    if (awaitsStrangers) {
        self.isInPause = self.exchange.isWaiting = true;
        dmrExchange_Await(self.exchange, 1 + baseLib_Random(NOTICE_MS));
        return true;
    }
    self.tries++;
    if (isTakenBySignalling() && self.waits < MOST_WAITS) {
        self.waits++;
        self.isCovered = self.exchange.isWaiting = true;
        self.exchange.sentMs = osClock_Milliseconds();
        dmrExchange_Await(self.exchange, ALARM_MS);
        return true;
    }
    self.waits = 0;
    self.isCovered = doOthersTalk() || dmrMac_LinkMode() == DMR_LINK_SPEECH;
    const uint32_t group = dmrConv_GroupForHelp();
    const DmrBlock alarm =
        dmrConv_Build(DMR_EMERGENCY_ALARM,
                      DmrEmergencyAlarm{dmrConv_AddressedTo(group), dmrConv_EmergencySequence()});
    dmrConv_MakeWay();
    return dmrConv_Transmit({.flags = DMR_DATA_RATE_1_2 | DMR_DATA_CONFIRMED | DMR_DATA_GROUP,
                             .destination = group,
                             .pdu = baseLib_BufChainNewCopy(alarm.data(), alarm.size()),
                             .force = true,
                             .preambles = self.isInPause ? DMR_PREAMBLES_NONE : DMR_PREAMBLES_USUAL,
                             .exchange = &self.exchange});
}

void speakAmidOthers() {
    if (self.speechWaits && self.exchange.isWaiting && doOthersTalk())
        dmrExchange_End(self.exchange, DMR_NOT_ANSWERED);
}

// Others may have begun or ended meanwhile.
void onAlarmSent() {
    self.hasHaste = self.isInPause = false;
    self.isCovered |= doOthersTalk();
    if (self.isCovered) beginAnew();  // it is repeated until they have ended
    if (self.exchange.hurryMs != 0) return speakAmidOthers();
    const bool haveEnded = self.isCovered && !doOthersTalk();
    const uint32_t waitMs = haveEnded ? LATE_ENTRY_MS : dmrConv_GetConfig().responseTimeoutMs;
    dmrExchange_Await(self.exchange, waitMs + ownTurnMs());
}

// An alarm that has met another one doesn't count, but there may be no radio that answers.
void forgiveMeeting() {
    if (osClock_Milliseconds() - self.startMs < LONGEST_WAIT_MS) self.exchange.attempts = 0;
}
void repeatWithin(uint32_t ms) {
    forgiveMeeting();
    const uint32_t waitMs = ms + ownTurnMs();
    if (osClock_Milliseconds() + waitMs < self.exchange.dueMs)
        dmrExchange_Await(self.exchange, waitMs);
}

// Speech that the radio notices soon behind its own alarm may have begun before that.
void noteSpeechOfOthers() {
    const bool wasPause = std::exchange(self.hasPaused, dmrConv_IsPause());
    const bool didTalk = std::exchange(self.othersTalk, doOthersTalk());
    if (!self.othersTalk || didTalk) return;
    const bool mayGoOn = osClock_Milliseconds() - self.exchange.sentMs < 2 * LATE_ENTRY_MS;
    self.isLively = wasPause || (self.isLively && mayGoOn);
}
// Who talks on behind it was talking before: the radio notices that only now. In a lively
// conversation the pauses are short.
void onActivity() {
    noteSpeechOfOthers();
    tellSpeechOfOthers(self.othersTalk && dmrConv_Talker() != dmrConv_GetConfig().ownAddress);
    speakAmidOthers();
    if (!self.exchange.isWaiting) return;
    if (self.othersTalk) {
        self.isCovered = true;
        self.isInPause = false;
        beginAnew();
        dmrExchange_Await(self.exchange, LONGEST_OVER_MS + ownTurnMs());
    } else if (isTakenByOthers() && !dmrConv_IsPause()) {
        self.isCovered |= osClock_Milliseconds() - self.exchange.sentMs < NOTICE_MS;
    } else if (std::exchange(self.isCovered, false)) {
        self.isInPause = dmrConv_IsPause() && self.isLively;
        repeatWithin(0);
    }
}
// The speech behind it is marked as an emergency, too. Where radios answer no alarms it waits for
// none.
void noteSpeech(bool waits) {
    self.speechWaits = waits;
    const uint32_t answerMs = dmrConv_GetConfig().emergencyAckEnabled ? longestAnswerMs() : 1;
    dmrExchange_Hurry(self.exchange, waits ? answerMs : 0);
    speakAmidOthers();
}

void onAlarmEnded(DmrOutcome outcome) {
    self.speechWaits = false;
    dmrConv_ServiceFinished(outcome == DMR_NO_REPEATER ? TX_FAILED_NO_REPEATER : TX_NO_OBJECTION);
}

// The microphone that opens then would cover the alarms of others in need, who may have met.
void tellAck(TimeoutHolder*) {
    if (isTakenBySignalling() && osClock_Milliseconds() - self.ackMs < LONGEST_WAIT_MS)
        return baseLib_TimeoutArm(&self.ackNotice, OTHERS_FIRST_MS);
    dmrConv_SendCallNotice(DMR_NOTICE_ALARM_ACKNOWLEDGED, self.ack);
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
    if ((isTakenBySignalling() || isTakenByStrangers()) && !isDue)
        return baseLib_TimeoutArm(&self.turn, 1 + baseLib_Random(2 * NOTICE_MS));
    const bool isTalking = dmrConv_IsInCall() && dmrConv_VoiceActivity();
    for (const uint32_t inNeed : std::exchange(self.inNeed, {})) {
        if (isTalking) continue;
        dmrConv_SendAck(inNeed, DMR_OPCODE_EMERGENCY_ALARM);
        tellAnswered(inNeed);
    }
}

}  // namespace

void dmrConv_AlarmInit() { dmrConv_AddActivityListener(onActivity); }

bool dmrConv_StartEmergencyAlarm() {
    baseLib_TimeoutCancel(&self.ackNotice);  // of the one before it
    self.tries = self.waits = 0;
    self.hasHaste = self.isInPause = false;
    beginAnew();
    const bool begins = dmrExchange_Start(self.exchange);
    noteSpeech(self.speechWaits);
    return begins;
}

void dmrConv_AlarmStop() {
    tellSpeechOfOthers(false);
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
    noteOthersInNeed();
    if (self.exchange.isWaiting && !doOthersTalk()) repeatWithin(longestAnswerMs());
    if (dmrConv_GetConfig().emergencyAckEnabled) remember(alarm.source);
    dmrConv_SendCallNotice(DMR_NOTICE_ALARM, {true, alarm.target, alarm.source});
}

void dmrConv_OnAckOfOthers(const DmrAckRsp& ack) {
    if (ack.ackedOpcode != DMR_OPCODE_EMERGENCY_ALARM) return;
    tellAnswered(ack.target);
    forget(ack.target);
    noteOthersInNeed();
    if (!self.exchange.isWaiting || doOthersTalk()) return;
    self.hasHaste = true;
    forgiveMeeting();
    dmrExchange_Await(self.exchange, ANSWERS_MS + ownTurnMs());
}

// Others in need count their turns from each answer, also from a second one.
void dmrConv_OnAlarmAck(const DmrAckRsp& ack) {
    if (dmrConv_IsEmergency()) tellAnswered(ack.target);
    if (!self.exchange.active) return;
    self.ack = {false, ack.target, ack.source};
    self.ackMs = osClock_Milliseconds();
    dmrExchange_End(self.exchange, DMR_ANSWERED);
    baseLib_TimeoutArm(&self.ackNotice, self.tries > 1 ? OTHERS_FIRST_MS : ACK_NOTICE_MS);
}

bool dmrConv_IsToAcknowledge() { return !self.inNeed.empty(); }

void dmrConv_PostSpeechWaits(bool waits) { osMsg_Call<noteSpeech>(TASK_ID_CP, waits); }
