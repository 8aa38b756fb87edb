#include "dmr/conventional/dmrConvActivity.h"

#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/channelParams.h"
#include "cp/scan/convScan.h"
#include "cp/scan/scanRouting.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrMessages.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "rf/receiver/rxLevel.h"

namespace {

constexpr uint32_t READY_WAIT_MS = 1000;
constexpr uint32_t PHASE_WAIT_MS = 100;
constexpr uint32_t JUST_FREED_MS = 300;
constexpr uint32_t WATCH_DIRECT_MS = 60, WATCH_REPEATER_MS = 20;
constexpr uint32_t WATCH_SUPERFRAME_MS = 370;  // once there is a carrier

void onReadyWaitOver(TimeoutHolder*);
void onPhaseWaitOver(TimeoutHolder*);
void onWatchOver(TimeoutHolder*);

constinit struct {
    DmrConvActivity activity;
    DmrActivityKind kind;
    bool replyAllowed;
    uint64_t freedMs;  // when the latest call, or whatever else there was, ended
    ListenerList<3> listeners;

    // The MAC takes no jobs before. A call goes on sooner behind a scan's look at another channel.
    bool macReports;
    bool readyDecided;
    ListenerList<3, bool> waiters;  // speech, a service, data
    TimeoutHolder readyWait{.callback = onReadyWaitOver};

    DigitalActivity phase;
    bool toldFree;
    TimeoutHolder phaseWait{.callback = onPhaseWaitOver};
    void (*decided)();

    int16_t level = RX_NO_LEVEL;
    bool isLevelOld;  // from before the signal that is there now
    void (*signalListener)(int16_t level, bool receiving);
    const DigitalWatch* watch;
    int16_t threshold;
    TimeoutHolder watchTime{.callback = onWatchOver};
} self{};

void call(void (*hook)()) {
    if (hook) hook();
}

// --- Readiness

void tellWaiters(bool ready) {
    baseLib_TimeoutCancel(&self.readyWait);
    listenerList_Call(std::exchange(self.waiters, {}), ready);
}

bool isReady() { return self.macReports && self.activity != DMR_ACTIVITY_UNDETERMINED; }

void noteReport() {
    if (!std::exchange(self.macReports, true) && isReady()) tellWaiters(true);
}

void onReadyWaitOver(TimeoutHolder*) {
    self.readyDecided = ctxParam_ChannelValue() == 0;
    tellWaiters(self.readyDecided);
}

// --- The phase

void dmrConv_SetPhase(bool isOurCall) {
    self.phase = isOurCall ? DIGITAL_ACTIVITY_OURS : DIGITAL_ACTIVITY_NONE;
    if (!std::exchange(self.toldFree, !isOurCall) && !isOurCall) convAdapt_OnDigitalCallOver();
    call(self.decided);
    if (self.watch) call(self.watch->changed);
}

void onPhaseWaitOver(TimeoutHolder*) {
    if (self.phase == DIGITAL_ACTIVITY_UNKNOWN) chanStat_PostExternalDetector(false);
}

// Nothing after that time counts as a free channel.
void dmrConv_StartPhaseWait() {
    if (self.phase == DIGITAL_ACTIVITY_UNKNOWN) baseLib_TimeoutArm(&self.phaseWait, PHASE_WAIT_MS);
}

// --- The level

void tellLevel(bool open) {
    if (self.watch && self.watch->level)
        self.watch->level(self.level, ctxParam_RxFrequency(), open);
}
void onWatchOver(TimeoutHolder*) {
    if (self.isLevelOld) return baseLib_TimeoutArm(&self.watchTime, WATCH_SUPERFRAME_MS);
    tellLevel(dmrConv_SignalAboveThreshold());
}

void postRfPair(int16_t, uint32_t frequency, bool open);
void dmrConv_OnRfPair(uint32_t frequency, bool open) {
    if (!self.watch || !open || frequency != ctxParam_RxFrequency()) return;
    baseLib_TimeoutArm(&self.watchTime, WATCH_SUPERFRAME_MS);
    rf_RemoveKeyedPair(RX_DETECTOR_THRESHOLD, postRfPair);
}
void postRfPair(int16_t, uint32_t frequency, bool open) {
    osMsg_Call<dmrConv_OnRfPair>(TASK_ID_CP, frequency, open);
}

int16_t thresholdOfChannel() { return chanStat_ThresholdForChannel(dmrConv_GetConfig().channel); }

}  // namespace

void dmrConv_ActivityStart() {
    self.activity = DMR_ACTIVITY_UNDETERMINED;
    self.kind = DMR_KIND_SIGNALLING;
    self.phase = DIGITAL_ACTIVITY_UNKNOWN;
    self.macReports = self.readyDecided = false;
    self.threshold = thresholdOfChannel();
}

void dmrConv_ActivityStop() {
    self.listeners = {};
    baseLib_TimeoutCancel(&self.phaseWait);
    tellWaiters(false);
}

void dmrConv_SetActivity(DmrConvActivity activity, DmrActivityKind kind, bool replyAllowed) {
    const bool wasSpeech = dmrConv_VoiceActivity();
    self.kind = kind;
    const DmrConvActivity former = std::exchange(self.activity, activity);
    const bool changes = former != activity;
    const bool isOther = changes || wasSpeech != dmrConv_VoiceActivity();
    if (activity == DMR_ACTIVITY_IDLE && former > activity) self.freedMs = osClock_Milliseconds();
    if (isOther) self.replyAllowed = replyAllowed;
    const bool settles = changes || self.phase == DIGITAL_ACTIVITY_UNDECIDED;
    if (settles && activity != DMR_ACTIVITY_REPORTED) {
        dmrConv_SetPhase(activity == DMR_ACTIVITY_OURS || activity == DMR_ACTIVITY_OUR_HANG);
    }
    if (!isOther) return;
    if (isReady()) tellWaiters(true);
    listenerList_Call(self.listeners);
}

DmrConvActivity dmrConv_Activity() { return self.activity; }
bool dmrConv_VoiceActivity() {
    return self.activity > DMR_ACTIVITY_IDLE && self.kind == DMR_KIND_VOICE;
}

bool dmrConv_IsSoonFree() {
    return self.activity > DMR_ACTIVITY_IDLE && self.activity < DMR_ACTIVITY_REPORTED &&
           self.kind != DMR_KIND_VOICE;
}

bool dmrConv_IsFreeForUs() {
    if (self.activity == DMR_ACTIVITY_OURS) return self.replyAllowed;
    return self.activity < DMR_ACTIVITY_OTHERS;
}

// Whoever's group it is.
bool dmrConv_IsPause() {
    return dmrConv_VoiceActivity() &&
           (self.activity == DMR_ACTIVITY_OUR_HANG || self.activity == DMR_ACTIVITY_OTHERS_HANG);
}

bool dmrConv_WasJustFreed() {
    return self.activity == DMR_ACTIVITY_IDLE && self.freedMs != 0 &&
           osClock_Milliseconds() - self.freedMs < JUST_FREED_MS;
}

VetoAnswer dmrConv_TransmitCheck(bool mayTalkOver) {
    if (self.phase == DIGITAL_ACTIVITY_UNDECIDED) return VETO_LATER;
    switch (self.activity) {
        case DMR_ACTIVITY_UNDETERMINED:
            return VETO_LATER;
        case DMR_ACTIVITY_IDLE:
        case DMR_ACTIVITY_OUR_HANG:
            return VETO_NONE;
        case DMR_ACTIVITY_OURS:  // of data, the radio's own may just come back from the repeater
            if (self.kind != DMR_KIND_VOICE) mayTalkOver = self.replyAllowed;
            return mayTalkOver ? VETO_NONE : VETO_BUSY;
        case DMR_ACTIVITY_OTHERS:
        case DMR_ACTIVITY_OTHERS_HANG:
        case DMR_ACTIVITY_REPORTED:
            break;
    }
    return VETO_BUSY;
}

void dmrConv_AddActivityListener(void (*changed)()) { listenerList_Add(self.listeners, changed); }

void dmrConv_WhenChannelReady(void (*go)(bool ready)) {
    if (isReady() || self.readyDecided) return go(true);
    listenerList_Add(self.waiters, go);
    baseLib_TimeoutArm(&self.readyWait, READY_WAIT_MS);
}
bool dmrConv_StopAwaitingChannel(void (*go)(bool ready)) {
    return listenerList_Remove(self.waiters, go);
}

void dmrConv_OnSignalFound() {
    noteReport();
    if (self.phase == DIGITAL_ACTIVITY_UNKNOWN) {
        self.phase = DIGITAL_ACTIVITY_UNDECIDED;
        self.isLevelOld = true;
        convScan_ExtendDwell();
    }
    chanStat_PostExternalDetector(true);
}

void dmrConv_OnSignalGone() {
    noteReport();
    chanStat_PostExternalDetector(false);
    dmrConv_ReportSignal(RX_NO_LEVEL, true);
    if (self.phase == DIGITAL_ACTIVITY_OURS) dmrConv_SetPhase(false);
    self.phase = DIGITAL_ACTIVITY_UNKNOWN;
    osMsg_PostCall(TASK_ID_CP, convAdapt_OnDigitalCallOver);  // a vote waits for the free channel
    if (self.watch) call(self.watch->changed);
    if (self.watch) call(self.watch->ended);
}

DigitalActivity dmrConv_Phase() { return self.phase; }
void dmrConv_SetDecidedHook(void (*decided)()) {
    self.decided = decided;
    if (decided) dmrConv_StartPhaseWait();
}

void dmrConv_ReportSignal(int16_t level, bool receiving) {
    self.level = level;
    self.isLevelOld = false;
    if (level <= RX_NO_LEVEL) rx_PostClearLevelOutput();
    if (self.signalListener) self.signalListener(level, receiving);
    if (!receiving) {
        tellLevel(false);
        dmrConv_WatchSignal(nullptr);
    } else if (self.watch && dmrConv_SignalAboveThreshold()) {
        baseLib_TimeoutCancel(&self.watchTime);
        tellLevel(true);
    }
}
bool dmrConv_SignalAboveThreshold() { return self.level > self.threshold; }

void dmrConv_WatchSignal(const DigitalWatch* watch) {
    self.watch = watch;
    if (watch) {
        rf_AddKeyedPair(RX_DETECTOR_THRESHOLD, postRfPair);
        baseLib_TimeoutArm(&self.watchTime,
                           dmrConv_IsDirect() ? WATCH_DIRECT_MS : WATCH_REPEATER_MS);
    } else {
        rf_RemoveKeyedPair(RX_DETECTOR_THRESHOLD, postRfPair);
        baseLib_TimeoutCancel(&self.watchTime);
    }
}

void dmrConv_SetSignalListener(void (*listener)(int16_t level, bool receiving)) {
    self.signalListener = listener;
}
