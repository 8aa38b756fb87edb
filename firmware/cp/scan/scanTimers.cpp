#include "cp/scan/scanTimers.h"

#include <algorithm>

#include "cp/channel/channelBusy.h"
#include "cp/channel/channelParams.h"
#include "cp/scan/eventTimer.h"
#include "cp/scan/freqSampler.h"
#include "cp/speaker/rxUnmute.h"
#include "hal/dsp/ctcssDcs.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "rf/receiver/rxLevel.h"
#include "settings/channels.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t SHORTEST_RESUME_MS = 100;
constexpr int16_t OVERLOADING_LEVEL = -469;  // 0.1 dBm; the noise squelch fails above it

template <CpMessage Message>
struct PausingTimer : ScanTimer<Message> {
    bool paused;
    uint32_t remainingMs;
    bool expired;

    void run(uint32_t ms) {
        paused = expired = false;
        scanTimer_Start(*this, ms);
    }
    void stop() {
        paused = expired = false;
        scanTimer_Stop(*this);
    }
    void pause() {
        if (!this->armed) return;
        remainingMs = osTimer_Remaining(this->timer);
        scanTimer_Stop(*this);
        paused = true;
    }
    bool expire() {
        if (!scanTimer_TakeExpiry(*this)) return false;
        expired = true;
        return true;
    }
};

constinit struct {
    uint16_t list;
    PausingTimer<CP_MSG_SCAN_RESUME_TIMER> resume;
    PausingTimer<CP_MSG_SCAN_PRIORITY_TIMER> priority;
    PriorityInterval interval;
    TimeoutHolder dwell;

    PriorityLook look;
    bool samples;
    bool hasBeenAway;
    bool isHomeBusy;   // as the look began; DMR needn't open the squelch of an analog channel
    uint64_t triedMs;  // the last visit to see whether who is heard at home has called there
} self{};

// The monitor of the channel gives its verdict then, whatever it knows.
void convScan_OnDwellExpiry(TimeoutHolder*) {
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_SCAN_DWELL_TIMER);
}

// --- The look

void thaw() {
    if (!self.samples) rxUnmute_Evaluate(UNMUTE_THAW);
}

// Whoever was heard as that visit began is still there, so it would end in the same way.
bool isTried() {
    constexpr uint64_t LONGEST_VISIT_MS = 500;
    const uint64_t beganMs = osClock_Milliseconds() - chanStat_BusyForMs();
    return beganMs < self.triedMs + LONGEST_VISIT_MS;
}

// Whoever was heard counts as still there until the detectors know better: that spares the
// listener a gap as long as they take.
void comeHome() {
    if (self.hasBeenAway && self.look.isHeard) {
        if (isTried()) self.triedMs = osClock_Milliseconds();  // his time begins anew
        chanStat_Restart(ctxParam_RxFrequency(), ctxParam_ChannelType());
        chanStat_Activate();
        chanStat_ForceBusy(BUSY_BUSY);
        if (self.look.needsSignal) subSig_DecoderStartOnce();
    }
    osMsg_Call<thaw>(TASK_ID_CP);  // behind the start of the detectors
    self.look.done({});
}

void onSampled(uint32_t member, uint32_t squelchPreset, bool open, int16_t level) {
    osMsg_Send(
        TASK_ID_CP,
        PrioritySample{
            .member = member, .squelchOpen = open, .level = level, .thresholdKey = squelchPreset});
}

bool agreesWithHome(ChannelEntry member, ParamField field) {
    return paramDb_ReadField(field, dbGet_ChannelOfEntry(self.look.home.channel)) ==
           paramDb_ReadField(field, dbGet_ChannelOfEntry(member));
}

// A repeater may have a channel for each of its groups, by tones or on DMR. While one talks, no
// other one can. Without a tone of its own an analog channel may be heard for any of them.
bool isTakenByHome(ChannelEntry member) {
    if (!self.look.isHeard || !agreesWithHome(member, channel_receiveHz)) return false;
    const bool isHomeDmr = dbGet_IsDmrChannel(self.look.home.channel);
    if (dbGet_IsDmrChannel(member) != isHomeDmr) return true;
    if (!isHomeDmr)
        return isTried() || (self.look.needsSignal && subSig_DecoderType() != SUB_SIG_OFF);
    return agreesWithHome(member, channel_timeslot2) && agreesWithHome(member, channel_colourCode);
}

// On its own frequency an analog channel shows whether it is worth going there.
bool isKnownAtHome(ChannelEntry member) {
    return !dbGet_IsDmrChannel(self.look.home.channel) && agreesWithHome(member, channel_receiveHz);
}

void sample(ScanEntryRef member) {
    const ChannelEntry home = self.look.home.channel;
    const auto isSkipped = [&] {
        if (member.channel == home) return self.look.looksAtAll;
        return isTakenByHome(member.channel) || (isKnownAtHome(member.channel) && !self.isHomeBusy);
    };
    while (member.exists() && isSkipped()) member = convScanList_NextPriority();
    if (!member.exists() || member.channel == home) return comeHome();
    if (isKnownAtHome(member.channel)) {
        self.triedMs = osClock_Milliseconds();
        return self.look.done(convScanList_Find(member.channel));
    }
    const RadioChannel channel = dbGet_ChannelOfEntry(member.channel);
    rxUnmute_Evaluate(UNMUTE_FREEZE);
    self.samples = self.hasBeenAway = true;
    cp_QueueSample({.frequency = paramDb_ReadField(channel_receiveHz, channel),
                    .channelType = paramDb_ReadField(channel_bandwidth, channel),
                    .squelchMode = NOISE_SQUELCH_FIXED,
                    .squelchSetting = paramDb_ReadField(channel_squelchPreset, channel),
                    .withSquelch = true,
                    .asksDsp = true,
                    .key = member.channel,
                    .done = onSampled});
}

// From a DMR channel nothing can be measured elsewhere: the scan has to go and see. DMR signals
// needn't open the squelch.
bool showsActivity(const PrioritySample& sample) {
    if (dbGet_IsDmrChannel(self.look.home.channel)) return true;
    const bool isDmr = dbGet_IsDmrChannel(ChannelEntry{sample.member});
    if (isDmr || sample.squelchOpen) return sample.level > chanStat_Threshold(sample.thresholdKey);
    return sample.level >= OVERLOADING_LEVEL;
}

}  // namespace

void convScan_ResetTimers(uint16_t list) {
    self.list = list;
    self.resume.stop();
    self.priority.stop();
    convScan_DwellTimerStop();
}

void convScan_ResumeTimerStart(bool afterTalk) {
    const ParamField time = afterTalk ? scanList_resumeAfterTalkMs : scanList_resumeMs;
    self.resume.run(std::max(paramDb_ReadField(time, self.list), SHORTEST_RESUME_MS));
}
void convScan_ResumeTimerContinue(bool afterTalk) {
    if (self.resume.paused) return self.resume.run(self.resume.remainingMs);
    if (!self.resume.armed) convScan_ResumeTimerStart(afterTalk);
}
void convScan_ResumeTimerRun(uint32_t ms) { self.resume.run(ms); }
uint32_t convScan_ResumeTimerRemaining() { return osTimer_Remaining(self.resume.timer); }
void convScan_ResumeTimerStop() { self.resume.stop(); }
void convScan_ResumeTimerPause() { self.resume.pause(); }
bool convScan_ResumeTimerExpired() { return self.resume.expired; }
bool convScan_TakeResumeExpired() { return std::exchange(self.resume.expired, false); }
bool convScan_OnResumeExpiry() { return self.resume.expire(); }

void convScan_PriorityTimerStart(PriorityInterval interval) {
    constexpr ParamField times[] = {scanList_priorityScanningMs, scanList_priorityStandingMs,
                                    scanList_priorityBusyMs};
    self.interval = interval;
    self.priority.expired = false;
    self.priority.remainingMs = paramDb_ReadField(times[interval], self.list);
    if (!self.priority.paused) self.priority.run(self.priority.remainingMs);
}
bool convScan_PriorityTimerIsActive() { return self.priority.armed || self.priority.paused; }
PriorityInterval convScan_PriorityTimerInterval() { return self.interval; }
void convScan_PriorityTimerPause() { self.priority.pause(); }
void convScan_PriorityTimerResume() {
    if (self.priority.paused) self.priority.run(self.priority.remainingMs);
}
bool convScan_PriorityIsDue() { return self.priority.expired; }
bool convScan_TakePriorityDue() { return std::exchange(self.priority.expired, false); }
bool convScan_OnPriorityExpiry() { return self.priority.expire(); }

void convScan_DwellTimerStart(uint32_t ms) {
    if (!self.dwell.callback) baseLib_TimeoutInit(&self.dwell, convScan_OnDwellExpiry);
    baseLib_TimeoutArm(&self.dwell, ms);
}
void convScan_DwellTimerStop() {
    if (self.dwell.callback) baseLib_TimeoutDisable(&self.dwell);
}

void convScan_PrioritySampleStep(const PriorityLook& look) {
    self.look = look;
    self.hasBeenAway = false;
    self.isHomeBusy = chanStat_IsBusy() || rx_IsAtOpenLevel(ctxParam_RxFrequency());
    sample(convScanList_FirstPriority());
}

void convScan_OnPrioritySample(const PrioritySample& result) {
    if (!std::exchange(self.samples, false)) return;
    if (self.look.mustEnd()) return comeHome();
    if (!showsActivity(result)) return sample(convScanList_NextPriority());
    self.look.done(convScanList_Find(ChannelEntry{result.member}));
}

bool convScan_IsSampling() { return self.samples; }
