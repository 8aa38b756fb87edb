#include "cp/transmit/txCheck.h"

#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelParams.h"
#include "cp/channel/presentChannel.h"
#include "cp/channel/signallingMode.h"
#include "cp/scan/convScan.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/mdc1200.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/toneBurst.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/baseband.h"
#include "settings/channels.h"
#include "storage/config/dbGet.h"
#include "trunking/codewords/mptModemClients.h"

namespace {

constexpr uint32_t DECODERS_LINGER_MS = 40;
constexpr uint32_t LONGEST_CHECK_MS = 500;
constexpr uint32_t LONGEST_SYNC_MS = 200;
constexpr uint32_t LONGEST_PACKET_MS = 1000, LONGEST_LEAD_IN_MS = 600;
constexpr uint32_t LONGEST_REPEATED_MS = 2000;  // a repeater's carrier outlasts what it has sent
constexpr uint32_t LONGEST_IDENTITY_MS = 2000;

enum Verdict : uint8_t { VERDICT_NONE, QUALIFIED, NOT_QUALIFIED };

constinit struct {
    bool active;
    bool reported;
    Verdict verdict;
    ChannelUsageRecord usage;

    bool decoding;
    bool carrier;
    bool indexed;  // the more sensitive level detector
    bool lingers;
    SoftTimer* lingerTimer;

    bool checking;
    uint32_t packetMs;  // so long takes what it waits for; 0: that is no packet
    bool isRestOfSpeech;
    uint64_t askedMs;
    uint64_t turnMs;  // when it may begin behind that; 0: that isn't over
    uint64_t lastMs;  // when it gives up
    uint32_t waitedMs;
    VetoQuestion question;
    SoftTimer* checkTimer;
} self{};

// --- The decoders

void startDecoders() {
    self.decoding = true;
    if (subSig_DecoderActive()) subSig_DecoderStart();
    mpt_InvokeClientSlot7();
    if (sibt_IsDecodeRequired()) sibt_StartDecoder();
    convSig_SetRouting();
}
void stopDecoders() {
    self.decoding = false;
    subSig_DecoderStop();
    convSig_ClearRouting();
    mpt_InvokeClientSlot8();
}

void updateGate() {
    if (self.carrier || self.indexed || self.lingers) {
        if (!self.decoding && rx_IsSequencerOn() && rf_IsHwRequestIdle()) startDecoders();
    } else if (self.decoding) {
        self.lingers = true;
        osTimer_Start(self.lingerTimer, DECODERS_LINGER_MS);
    }
}

void onLingerOver() {
    self.lingers = false;
    if (self.decoding && !self.carrier && !self.indexed) stopDecoders();
}

// --- The verdict

template <class Message>
void send() {
    Message message{};
    message.busy = chanStat_BusyState();
    message.signal = subSig_DecoderResult();
    osMsg_Send(TASK_ID_CP, message);
}
void sendVerdict(Verdict verdict) {
    verdict == QUALIFIED ? send<ChannelQualified>() : send<ChannelNotQualified>();
}

void onBusyState(BusyState) { qualMon_Evaluate(); }
void onSignal(SubSigResult) { qualMon_Evaluate(); }
void postThreshold(int16_t, uint32_t, bool open);

constexpr DigitalWatch digitalWatch{
    .level = postThreshold,
    .changed = [] { qualMon_Evaluate(); },
    .ended = [] { qualMon_Evaluate(true); },
};

void stopListening() {
    chanStat_RemoveListener(onBusyState);
    subSig_RemoveListener(onSignal);
    rf_RemoveKeyedPair(RX_DETECTOR_THRESHOLD, postThreshold);
    if (const DigitalChannelOps* digital = chanMode_DigitalOps()) digital->setWatch(nullptr);
    convSig_SetPersEnable(false);
}

void give(Verdict verdict) {
    if (self.reported && verdict == self.verdict) return;
    self.verdict = verdict;
    if (!std::exchange(self.reported, true)) stopListening();
    sendVerdict(verdict);
}

// While a scanner samples the channel.
void onThreshold(bool open) {
    if (!self.active || self.usage.usage != CHANNEL_IS_SAMPLED) return;
    if (!open) {
        give(NOT_QUALIFIED);
        convScan_RememberChecked();
    } else if (chanMode_Get() == CHANNEL_MODE_DIGITAL) {
        qualMon_Evaluate();
    }
}
void postThreshold(int16_t, uint32_t, bool open) { osMsg_Call<onThreshold>(TASK_ID_CP, open); }

Verdict judgeAnalogSample() {
    switch (chanStat_BusyState()) {
        case BUSY_UNKNOWN:
            return VERDICT_NONE;
        case BUSY_FREE:
            return NOT_QUALIFIED;
        case BUSY_BUSY:
            break;
    }
    const bool needsSignal = self.usage.needsSignal && subSig_DecoderActive() &&
                             convSig_PersValue() < CHANNEL_LEVEL_OPEN;
    if (!needsSignal) return QUALIFIED;
    switch (subSig_DecoderResult()) {
        case SUB_SIG_PRESENT:
            return QUALIFIED;
        case SUB_SIG_ABSENT:
            return NOT_QUALIFIED;
        case SUB_SIG_RESULT_NONE:
            break;
    }
    return VERDICT_NONE;
}

Verdict judgeDigitalSample(bool last) {
    const DigitalChannelOps& digital = *chanMode_DigitalOps();
    const BusyState bySource = chanStat_BusyBySource();
    if (self.usage.digital && bySource == BUSY_BUSY && digital.hasSignal()) {
        const DigitalActivity activity = digital.activity();
        const bool isVote = !convScan_IsNotIdle();
        if (isVote && activity != DIGITAL_ACTIVITY_UNDECIDED) return QUALIFIED;
        if (activity == DIGITAL_ACTIVITY_OURS) return QUALIFIED;
        if (activity == DIGITAL_ACTIVITY_NONE) return NOT_QUALIFIED;
    }
    const bool isFree = self.usage.noSignalNeeded && chanStat_BusyState() == BUSY_FREE;
    return isFree || (last && bySource == BUSY_FREE) ? NOT_QUALIFIED : VERDICT_NONE;
}

VetoQuestion questionOfScanner() {
    return {.lockout = ctxParam_ChannelValue(),
            .txKind = TX_KIND_NONE,
            .enabled = true,
            .atOnce = true};
}

Verdict judgeLanding() {
    const VetoAnswer answer = busyChk_Check(questionOfScanner());
    if (answer == VETO_LATER) return VERDICT_NONE;
    return answer == VETO_NONE ? QUALIFIED : NOT_QUALIFIED;
}

Verdict judge(bool last) {
    switch (self.usage.usage) {
        case CHANNEL_IS_NOT_SCANNED:
            return VERDICT_NONE;
        case CHANNEL_IS_SELECTED: {
            const BusyState state = chanStat_BusyState();
            if (state == BUSY_UNKNOWN) return VERDICT_NONE;
            return state == BUSY_BUSY ? QUALIFIED : NOT_QUALIFIED;
        }
        case CHANNEL_IS_LANDED_ON:
            return judgeLanding();
        case CHANNEL_IS_SAMPLED:
            break;
    }
    return chanMode_Get() == CHANNEL_MODE_DIGITAL ? judgeDigitalSample(last) : judgeAnalogSample();
}

// The scan wants a report each time that it has waited long enough.
void onDwellOver() {
    if (!self.active) return sendVerdict(NOT_QUALIFIED);
    const Verdict before = self.verdict;
    qualMon_Evaluate();
    if (self.verdict == before) sendVerdict(before);
}

// --- What opens the decoders

void setCarrier(bool open) {
    if (!self.active) return;  // it comes from the channel before
    self.carrier = open;
    updateGate();
}
void setIndexed(bool open) {
    if (!self.active) return;
    self.indexed = open;
    updateGate();
}
void postCarrier(int16_t, uint32_t, bool open) { osMsg_Call<setCarrier>(TASK_ID_CP, open); }
void postIndexed(int16_t, uint32_t, bool open) { osMsg_Call<setIndexed>(TASK_ID_CP, open); }

// --- May the radio transmit?

VetoAnswer judgeBySignal(ParamChannelBusyLockout lockout) {
    const bool active = subSig_DecoderActive();
    const SubSigResult signal = subSig_DecoderResult();
    if (active && signal == SUB_SIG_RESULT_NONE) return VETO_LATER;
    if (lockout == CHANNEL_BUSY_LOCKOUT_OWN_SIGNAL) {
        return active && signal == SUB_SIG_ABSENT ? VETO_NONE : VETO_OWN_SIGNAL;
    }
    return active && signal == SUB_SIG_ABSENT ? VETO_FOREIGN_SIGNAL : VETO_NONE;
}

VetoAnswer judgeAnalog(const VetoQuestion& question) {
    const BusyState state = chanStat_BusyState();
    if (question.needsDetection && state == BUSY_UNKNOWN) return VETO_LATER;
    const auto lockout = static_cast<ParamChannelBusyLockout>(question.lockout);
    const bool counts =
        lockout >= CHANNEL_BUSY_LOCKOUT_BUSY && lockout <= CHANNEL_BUSY_LOCKOUT_OWN_SIGNAL;
    if (!question.enabled || !counts || state == BUSY_FREE) return VETO_NONE;
    if (state == BUSY_UNKNOWN) return VETO_LATER;
    if (lockout == CHANNEL_BUSY_LOCKOUT_BUSY) return VETO_BUSY;
    const bool hearsAll = convSig_PersValue() >= CHANNEL_LEVEL_OPEN;
    return lockout == CHANNEL_BUSY_LOCKOUT_FOREIGN_SIGNAL && hearsAll ? VETO_NONE
                                                                      : judgeBySignal(lockout);
}

VetoAnswer judgeDigital(const VetoQuestion& question) {
    if (!question.enabled || question.lockout == CHANNEL_BUSY_LOCKOUT_NEVER) return VETO_NONE;
    if (question.lockout != CHANNEL_BUSY_LOCKOUT_BUSY &&
        question.lockout != CHANNEL_BUSY_LOCKOUT_DIGITAL) {
        sysErr_Record(690, question.lockout);
        return VETO_NONE;
    }
    switch (chanStat_BusyBySource()) {
        case BUSY_BUSY:
            return chanMode_DigitalOps()->mayTransmit();
        case BUSY_FREE:  // a carrier may prove to be one of DMR
            if (!chanStat_IsBusy()) return VETO_NONE;
            return chanStat_BusyForMs() < LONGEST_SYNC_MS ? VETO_LATER : VETO_BUSY;
        case BUSY_UNKNOWN:
            break;
    }
    return VETO_LATER;
}

VetoAnswer judgeNow(const VetoQuestion& question) {
    return convSig_Mode() == SIGNALLING_MODE_DMR ? judgeDigital(question) : judgeAnalog(question);
}

// A reply waits for the end of the transmission that it replies to; so does a position, which may
// be one.
bool waitsForFreeChannel(const VetoQuestion& question) {
    return (question.txKind == TX_KIND_REPLY || question.txKind == TX_KIND_OWN_DATA) &&
           !question.waitsElsewhere && convSig_Mode() != SIGNALLING_MODE_DMR;
}
// Who answers at once finds the carrier, or the hang time, of somebody who has finished.
bool isTailOfSpeech(const VetoQuestion& question) {
    return !question.atOnce && (chanStat_IsEnding() || subSig_HasJustEnded() ||
                                mdc_HasOverJustEnded() || selcall_HasJustEnded());
}
bool isOfKey(const VetoQuestion& question) {  // each of the three has its own kind
    return !question.atOnce && question.txKind < TX_KIND_DATA;
}
// On DMR whoever has let go of his key is heard as a talker until his superframe is over.
bool mayBeRestOfSpeech(const VetoQuestion& question) {
    return isOfKey(question) && convSig_Mode() == SIGNALLING_MODE_DMR &&
           chanMode_DigitalOps()->isInCall();
}
// On a channel that has positions a carrier may be one at first: their lead-in is that long.
bool mayBePosition() {
    const uint16_t profile = dbGet_ProfileOfEntry(radioSvc_QueryProviderValue16());
    return chanStat_BusyForMs() < LONGEST_LEAD_IN_MS && dbGet_LocationParameter(profile) != 0;
}
// PTT waits for the end of somebody's position, status or identity: its user would have to press
// again.
bool isAmidPacket(const VetoQuestion& question) {
    if (!isOfKey(question)) return false;
    if (convSig_Mode() == SIGNALLING_MODE_DMR) return chanMode_DigitalOps()->isSoonFree();
    return convData_IsReceiving() || selcall_HearsEndOfOver() || mayBePosition();
}
uint32_t packetMs() { return selcall_HearsEndOfOver() ? selcall_IdentityMs() : LONGEST_PACKET_MS; }
VetoAnswer judge(const VetoQuestion& question) {
    const VetoAnswer answer = judgeNow(question);
    if (answer == VETO_NONE) return answer;
    const bool waits = waitsForFreeChannel(question) || isTailOfSpeech(question) ||
                       mayBeRestOfSpeech(question) || isAmidPacket(question);
    return waits ? VETO_LATER : answer;
}

void answerWaiting(VetoAnswer answer) {
    self.waitedMs = static_cast<uint32_t>(osClock_Milliseconds() - self.askedMs);
    busyChk_Cancel();
    cp_PostVetoAnswer(answer);
}

// Several may have waited for the end of the same packet. They begin in the order in which they
// have pressed PTT, half as far apart, and the second hears the first. Behind DMR speech whoever it
// has answered begins at once, and the others LONGEST_CHECK_MS after they have pressed it.
bool isTooSoon() {
    if (self.isRestOfSpeech) return !chanMode_DigitalOps()->isAnswered();
    if (self.packetMs == 0) return false;
    const uint64_t nowMs = osClock_Milliseconds();
    if (self.turnMs == 0) self.turnMs = (nowMs + self.askedMs + self.packetMs) / 2;
    if (nowMs >= self.turnMs) return false;
    osTimer_Start(self.checkTimer, static_cast<uint32_t>(self.turnMs - nowMs));
    return true;
}

// Something that the answer may wait for is known now.
void checkAgain() {
    const VetoAnswer answer = judge(self.question);
    if (answer == VETO_LATER || (answer == VETO_NONE && isTooSoon())) return;
    answerWaiting(answer);
}

void onBusyChange(BusyState) {
    if (self.checking) checkAgain();
}

void wait(const VetoQuestion& question) {
    if (self.checking) {
        sysErr_Record(196);
        busyChk_Cancel();
    }
    self.question = question;
    self.checking = true;
    chanStat_SetHook(checkAgain);
    chanStat_AddListener(onBusyChange, 2);
    subSig_SetFirstDetectionListener(checkAgain);
    if (const DigitalChannelOps* digital = chanMode_DigitalOps()) {
        digital->setDecidedHook(checkAgain);
    }
    self.isRestOfSpeech = mayBeRestOfSpeech(question);
    self.packetMs = isAmidPacket(question) ? packetMs() : 0;
    self.askedMs = osClock_Milliseconds();
    self.turnMs = 0;
    const uint32_t longestMs = waitsForFreeChannel(question) ? LONGEST_REPEATED_MS
                               : selcall_HearsEndOfOver()    ? LONGEST_IDENTITY_MS
                               : self.packetMs != 0          ? self.packetMs
                                                             : LONGEST_CHECK_MS;
    self.lastMs = self.askedMs + longestMs;
    osTimer_Start(self.checkTimer, longestMs);
}

void onWaitOver() {
    if (!self.checking || osTimer_IsRunning(self.checkTimer)) return;  // of an earlier check
    const uint64_t nowMs = osClock_Milliseconds();
    // Before its turn the packet may have been acknowledged, or another one may have begun.
    if (nowMs < self.lastMs && judge(self.question) == VETO_LATER) {
        self.turnMs = 0;
        return osTimer_Start(self.checkTimer, static_cast<uint32_t>(self.lastMs - nowMs));
    }
    const VetoAnswer answer = judgeNow(self.question);
    answerWaiting(answer == VETO_LATER ? VETO_UNDECIDED_IN_TIME : answer);
}

constexpr MsgRow messages[] = {
    on<CP_MSG_GATE_STOP, onLingerOver>,
    on<CP_MSG_QUALIFY_WAIT_OVER, onWaitOver>,
    on<CP_MSG_SCAN_DWELL_TIMER, onDwellOver>,
};

}  // namespace

void qualMon_Init() {
    self.checking = false;
    if (self.lingerTimer) return;
    self.lingerTimer = osTimer_CreateEventForTask(CP_MSG_GATE_STOP, TASK_ID_CP);
    self.checkTimer = osTimer_CreateEventForTask(CP_MSG_QUALIFY_WAIT_OVER, TASK_ID_CP);
}

void qualMon_Reset(const ChannelUsageRecord& usage) {
    self.active = self.reported = false;
    self.verdict = VERDICT_NONE;
    self.usage = usage;
}

void qualMon_Start() {
    if (self.active) return;
    gate_Clear();
    self.active = true;
    convSig_SetPersEnable(true);
    chanStat_AddListener(onBusyState, 2);
    subSig_AddListener(onSignal, 1);
    if (chanMode_Get() != CHANNEL_MODE_DIGITAL) {
        rf_AddKeyedPair(RX_DETECTOR_INDEXED, postIndexed);
        rf_AddKeyedPair(RX_DETECTOR_CHANNEL, postCarrier);
        rf_AddKeyedPair(RX_DETECTOR_THRESHOLD, postThreshold);
    } else if (convAdapt_ScanInUse()) {
        chanMode_DigitalOps()->setWatch(&digitalWatch);
    }
    rx_AddSquelchListener(setCarrier);
    qualMon_Evaluate();
}

void qualMon_Stop() {
    self.active = false;
    self.verdict = VERDICT_NONE;
    stopListening();
    rf_RemoveKeyedPair(RX_DETECTOR_INDEXED, postIndexed);
    rf_RemoveKeyedPair(RX_DETECTOR_CHANNEL, postCarrier);
    rx_RemoveSquelchListener(setCarrier);
}

void qualMon_Evaluate(bool last) {
    if (!self.active) return;
    if (self.usage.checked && busyChk_Check(questionOfScanner()) == VETO_NONE) {
        convScan_RememberChecked();
    }
    const Verdict verdict = judge(last);
    if (verdict != VERDICT_NONE) give(verdict);
}

bool qualMon_IsDigital() { return self.usage.digital; }

void gate_Clear() {
    osTimer_Stop(self.lingerTimer);
    self.decoding = self.carrier = self.indexed = self.lingers = false;
}
void gate_StopNow() {
    if (self.decoding) stopDecoders();
    gate_Clear();
}

VetoAnswer busyChk_Check(const VetoQuestion& question) {
    const VetoAnswer answer = judge(question);
    if (question.atOnce) return answer;
    self.waitedMs = 0;
    if (answer == VETO_LATER) wait(question);
    return answer;
}
uint32_t busyChk_WaitedMs() { return self.waitedMs; }

void busyChk_Cancel() {
    if (!std::exchange(self.checking, false)) return;
    osTimer_Stop(self.checkTimer);
    chanStat_ClearHook(checkAgain);
    chanStat_RemoveListener(onBusyChange);
    subSig_ClearFirstDetectionListener(checkAgain);
    if (const DigitalChannelOps* digital = chanMode_DigitalOps()) digital->setDecidedHook(nullptr);
}

bool txCheck_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
