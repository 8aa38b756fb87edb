#include "cp/channel/channelBusy.h"

#include <algorithm>
#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/scan/freqSampler.h"
#include "cp/signalling/selcall.h"
#include "cp/signalling/toneBurst.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioChan.h"
#include "cp/speaker/outputProfile.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rxLevel.h"
#include "settings/board.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t LISTENERS = 7;
constexpr size_t HOOKS = 2;
constexpr uint32_t PRESET_OF_SCANNER = 3;
constexpr uint32_t PULSED_AUDIO_CHANNEL = 4;
constexpr uint32_t LEAST_DIGITAL_HANG_MS = 50;

enum DetectorSource : uint8_t { FROM_RECEIVER = 1, FROM_OUTSIDE = 2 };

enum Detection : uint8_t { DETECTED_NOTHING, DETECTED_BUSY, DETECTION_HANGS, DETECTED_FREE };

enum Override : uint8_t {
    OVERRIDE_NONE,
    OVERRIDE_FIXED,
    OVERRIDE_FORCED,  // until something is detected
};

enum Notice : uint8_t { TOLD_NOTHING, TOLD_BUSY, TOLD_FREE };

constinit struct {
    ChannelCallConfig config;
    bool active;   // the detectors work
    bool running;  // and what they say counts
    BusyState detected;
    Override override;
    BusyState overrideValue;
    uint8_t sources;
    Detection detection;
    uint32_t hangMs;
    SoftTimer* hangTimer;

    Notice told;  // to PERS
    bool toldFree;
    bool hooksCalled;
    bool latched;

    ListenerList<LISTENERS, BusyState> listeners;
    ListenerList<HOOKS> hooks;

    uint64_t busySinceMs;
    bool holdArmed;
    bool inhibits;
    SoftTimer* holdTimer;
    SoftTimer* eventTimer;
} self{};

// --- Keeping audio back

void disarmHold() { self.holdArmed = false; }

void armHold(uint32_t ms) {
    self.holdArmed = true;
    if (ms != 0) osTimer_Start(self.holdTimer, ms);
}

// --- Telling of it

void tellPers(Notice notice) {
    self.told = notice;
    osMsg_SendEvent(TASK_ID_PERS, notice == TOLD_BUSY ? CP_CHANNEL_BUSY : CP_CHANNEL_FREE);
}

void callHooks() {
    if (std::exchange(self.hooksCalled, true)) return;
    listenerList_Call(self.hooks);
}

void chanStat_SetBusyState(BusyState state) {
    UnmuteEvent unmute = UNMUTE_CHANNEL_UNKNOWN;
    switch (state) {
        case BUSY_UNKNOWN:
            if (self.told != TOLD_FREE) tellPers(TOLD_FREE);
            break;
        case BUSY_BUSY:
            unmute = UNMUTE_CHANNEL_BUSY;
            if (self.config.pulse) audioChan_RequestTimedIfReady(PULSED_AUDIO_CHANNEL);
            if (self.told != TOLD_BUSY) self.busySinceMs = osClock_Milliseconds();  // for the hooks
            callHooks();
            if (self.told != TOLD_BUSY) {
                tellPers(TOLD_BUSY);
                armHold(selcall_BusyValue());
            }
            break;
        case BUSY_FREE:
            unmute = UNMUTE_CHANNEL_FREE;
            callHooks();
            if (self.told != TOLD_FREE) {
                disarmHold();
                tellPers(TOLD_FREE);
            } else if (!self.toldFree) {
                tellPers(TOLD_FREE);  // so far PERS has only heard that nothing is known
            }
            self.toldFree = true;
            break;
    }
    rxUnmute_Evaluate(unmute);
    listenerList_Call(self.listeners, state);
    radioSvc_Reevaluate();
}

// --- Detecting it

void report(BusyState detected) {
    if (!self.running) return;
    self.detected = detected;
    if (self.override == OVERRIDE_FORCED) self.override = OVERRIDE_NONE;
    if (self.override == OVERRIDE_NONE) chanStat_SetBusyState(detected);
}

void becomeFree() {
    sibt_ResetDecoder();
    self.detection = DETECTED_FREE;
    report(BUSY_FREE);
}

void endHang() {
    if (self.detection == DETECTION_HANGS && !osTimer_IsRunning(self.hangTimer)) becomeFree();
}
void postEndHang() { osMsg_Call<endHang>(TASK_ID_CP); }

void hang() {
    self.detection = DETECTION_HANGS;
    const bool digital = self.config.mode == BUSY_BY_DIGITAL;
    const uint32_t ms = digital ? std::max(self.hangMs, LEAST_DIGITAL_HANG_MS) : self.hangMs;
    if (ms == 0) return postEndHang();
    osTimer_Start(self.hangTimer, ms);
}

void onSignal() {
    switch (self.detection) {
        case DETECTED_NOTHING:
        case DETECTED_FREE:
            self.detection = DETECTED_BUSY;
            return report(BUSY_BUSY);
        case DETECTION_HANGS:
            osTimer_Stop(self.hangTimer);
            self.detection = DETECTED_BUSY;
            return;
        case DETECTED_BUSY:
            return;
    }
}
void onSilence() {
    if (self.detection == DETECTED_NOTHING) becomeFree();
    if (self.detection == DETECTED_BUSY) hang();
}

void chanStat_DetectorEvent(DetectorSource source, bool on) {
    self.sources =
        static_cast<uint8_t>(on ? self.sources | source : self.sources & ~unsigned{source});
    const ChannelMode mode = chanMode_Get();
    if (!self.running || mode == CHANNEL_MODE_NONE) return;
    const uint8_t counting = mode == CHANNEL_MODE_ANALOG ? FROM_RECEIVER : 0xFF;
    if (!(source & counting)) return;
    if (self.sources & counting) {
        onSignal();
    } else {
        onSilence();
    }
}

// A scan that looks at another channel meanwhile hears that one, and starts the squelch again.
void onSquelch(bool open) {
    if (!cp_SamplerBusy()) chanStat_DetectorEvent(FROM_RECEIVER, open);
}
void postLevelDetector(int16_t, uint32_t, bool open) {  // in IO_HI
    osMsg_Call<chanStat_DetectorEvent>(TASK_ID_CP, FROM_RECEIVER, open);
}

bool usesSquelch() {
    return self.config.mode == BUSY_BY_SQUELCH || self.config.mode == BUSY_BY_FIXED_SQUELCH;
}

// Behind all reports of the channel before.
void run() {
    if (!self.active) return;
    self.running = true;
    if (self.override != OVERRIDE_NONE) chanStat_SetBusyState(self.overrideValue);
}

// --- Setting the receiver up

void applyLevels(uint32_t frequency) {
    const ChannelCallConfig& config = self.config;
    const uint32_t preset = config.squelchPreset == PRESET_OF_SCANNER ? 0 : config.squelchPreset;
    const bool ownLevel = config.activity.threshold && !chanStat_NoThresholds();
    const bool bySync = config.mode == BUSY_BY_DIGITAL && config.sync;
    rx_ApplyDetectorConfig(
        {.channelDetector = config.mode == BUSY_BY_LEVEL || bySync,
         .channelKind = preset,
         .indexedDetector = config.detector,
         .thresholdDetector = config.activity.threshold,
         .useBandLevels = !ownLevel,
         .level = static_cast<int16_t>(ownLevel ? chanStat_Threshold(preset) / 10 : 0)},
        frequency);
}

void applySquelch(uint32_t frequency, uint32_t channelType) {
    const ChannelCallConfig& config = self.config;
    const bool fixed = config.mode == BUSY_BY_FIXED_SQUELCH;
    if (config.activity.altKind) {
        rx_ApplyNoiseSquelch({.frequency = frequency,
                              .channelKind = channelType,
                              .mode = fixed ? NOISE_SQUELCH_FIXED_OFFSET : NOISE_SQUELCH_EXPLICIT,
                              .setting = config.activity.altKindValue});
    } else {
        rx_ApplyNoiseSquelch({.frequency = frequency,
                              .channelKind = channelType,
                              .mode = fixed ? NOISE_SQUELCH_FIXED : NOISE_SQUELCH_PRESET,
                              .setting = config.squelchPreset});
    }
}

BusyDetection detectionOf(uint16_t profile) {
    constexpr BusyDetection detections[] = {BUSY_BY_SQUELCH, BUSY_BY_LEVEL, BUSY_BY_DIGITAL};
    const uint32_t chosen = paramDb_ReadField(profile_busyDetection, profile);
    if (chosen < std::size(detections)) return detections[chosen];
    sysErr_Record(274, chosen, profile);
    return BUSY_BY_SQUELCH;
}

}  // namespace

void chanStat_Init() {
    if (!self.hangTimer) {
        self.hangTimer = osTimer_CreateFunction(postEndHang);
        self.holdTimer = osTimer_CreateFunction([] { osMsg_Call<disarmHold>(TASK_ID_CP); });
        self.eventTimer = osTimer_CreateEventForTask(CP_MSG_SELCALL_EVENT_TIMER, TASK_ID_CP);
    }
    self = {.hangMs = paramDb_ReadField(monitor_busyHangMs),
            .hangTimer = self.hangTimer,
            .holdTimer = self.holdTimer,
            .eventTimer = self.eventTimer};
}

void chanStat_ConfigFromDb(RadioChannel channel, uint16_t profile, ChannelCallConfig* config,
                           bool keepActivity) {
    if (!keepActivity) config->activity = {};
    const ChannelActivityRecord& activity = config->activity;
    config->mode = activity.altMode ? BUSY_BY_FIXED_SQUELCH : detectionOf(profile);
    config->squelchPreset =
        activity.altKind ? PRESET_OF_SCANNER : paramDb_ReadField(channel_squelchPreset, channel);
    config->detector = true;
    config->pulse = true;
    config->sync = false;
}

void chanStat_Start(const ChannelCallConfig& config, uint32_t frequency, uint32_t channelType) {
    chanStat_Stop(true);
    self.config = config;
    self.latched = false;
    self.hooksCalled = false;
    self.override = OVERRIDE_NONE;
    const ChannelActivityRecord& activity = self.config.activity;
    if (activity.fixed) {
        self.override = OVERRIDE_FIXED;
        self.overrideValue = activity.fixedValue == BUSY_BUSY ? BUSY_BUSY : BUSY_FREE;
    } else if (activity.forced) {
        chanStat_ForceBusy(activity.forcedValue);
    }
    if (frequency == 0) return;  // nothing is received
    applyLevels(frequency);
    if (usesSquelch()) applySquelch(frequency, channelType);
}
void chanStat_Restart(uint32_t frequency, uint32_t channelType) {
    chanStat_Start(ChannelCallConfig(self.config), frequency, channelType);
}

void chanStat_Activate() {
    self.active = true;
    self.running = false;
    self.detection = DETECTED_NOTHING;
    self.sources = 0;
    self.hooksCalled = false;  // also after a transmission the state is known anew
    osMsg_Call<run>(TASK_ID_CP);
    if (usesSquelch()) {
        rx_AddSquelchListener(onSquelch);
        rx_RestartNoiseSquelch();
    } else {
        rf_AddKeyedPair(RX_DETECTOR_CHANNEL, postLevelDetector);
    }
    rx_RestartLevelMonitor();
}

void chanStat_Stop(bool withLevels) {
    if (!self.active) return;
    self.active = false;
    self.running = false;
    self.detected = BUSY_UNKNOWN;
    self.sources = 0;
    self.detection = DETECTED_NOTHING;
    osTimer_Stop(self.hangTimer);
    rf_RemoveKeyedPair(RX_DETECTOR_CHANNEL, postLevelDetector);
    if (withLevels) rx_StopLevelMonitor();
    rx_RemoveSquelchListener(onSquelch);
    rx_StopNoiseSquelch();
    chanStat_SetBusyState(BUSY_UNKNOWN);
}

void chanStat_PostExternalDetector(bool on) {
    osMsg_Call<chanStat_DetectorEvent>(TASK_ID_CP, FROM_OUTSIDE, on);
}

void chanStat_ForceBusy(BusyState state) {
    self.override = OVERRIDE_FORCED;
    self.overrideValue = state;
}
void chanStat_SetKind(uint32_t squelchPreset) {
    self.config.squelchPreset = squelchPreset;
    self.config.activity.altKind = squelchPreset == PRESET_OF_SCANNER;
}
void chanStat_SetMode(BusyDetection mode) { self.config.mode = mode; }
void chanStat_SetAltKind(uint32_t value) { self.config.activity.altKindValue = value; }

BusyState chanStat_BusyState() {
    if (!self.running) return BUSY_UNKNOWN;
    return self.override == OVERRIDE_NONE ? self.detected : self.overrideValue;
}
BusyState chanStat_BusyBySource() {
    if (!self.running) return BUSY_UNKNOWN;
    if (self.override != OVERRIDE_NONE) return self.overrideValue;
    return self.sources & FROM_OUTSIDE ? BUSY_BUSY : BUSY_FREE;
}
bool chanStat_IsRunning() { return self.running; }
uint64_t chanStat_BusyForMs() { return osClock_Milliseconds() - self.busySinceMs; }
bool chanStat_IsBusy() { return chanStat_BusyState() == BUSY_BUSY; }
bool chanStat_IsEnding() { return self.detection == DETECTION_HANGS; }
BusyDetection chanStat_Mode() { return self.config.mode; }
uint32_t chanStat_Kind() { return self.config.squelchPreset; }
bool chanStat_Latched() { return self.latched; }
void chanStat_LatchBusy() {
    if (const BusyState state = chanStat_BusyState()) self.latched = state == BUSY_BUSY;
}

void chanStat_AddListener(void (*listener)(BusyState state), uint8_t rank) {
    listenerList_Add(self.listeners, listener, rank);
}
void chanStat_RemoveListener(void (*listener)(BusyState state)) {
    listenerList_Remove(self.listeners, listener);
}
void chanStat_SetHook(void (*started)()) { listenerList_Add(self.hooks, started); }
void chanStat_ClearHook(void (*started)()) { listenerList_Remove(self.hooks, started); }

int16_t chanStat_Threshold(uint32_t squelchPreset) {
    constexpr ParamField levels[] = {busyLevel_levelPreset0Dbm, busyLevel_levelPreset1Dbm,
                                     busyLevel_levelPreset2Dbm};
    if (squelchPreset >= std::size(levels)) {
        sysErr_Record(123, squelchPreset);
        squelchPreset = 0;
    }
    if (chanStat_NoThresholds()) {
        return static_cast<int16_t>(
            -10 * static_cast<int>(paramDb_ReadField(receiverBand_thresholdLevel)));
    }
    const uint32_t dbm = paramDb_ReadField(levels[squelchPreset], 0, 0, PARAM_SIGNED);
    return static_cast<int16_t>(10 * static_cast<int32_t>(dbm));
}
int16_t chanStat_ThresholdForChannel(RadioChannel channel) {
    return chanStat_Threshold(paramDb_ReadField(channel_squelchPreset, channel));
}
bool chanStat_NoThresholds() { return !paramDb_ReadField(busyLevel_ownLevels); }

void busyHold_Take() {
    if (std::exchange(self.holdArmed, false)) busyHold_SetInhibit();
}
void busyHold_SetInhibit() {
    if (!std::exchange(self.inhibits, true)) audioArb_SetInhibit(AUDIO_SIGNALLING_SILENCE, true);
}
void busyHold_ClearInhibit() {
    if (std::exchange(self.inhibits, false)) audioArb_SetInhibit(AUDIO_SIGNALLING_SILENCE, false);
}

void eventTimer_Start(uint32_t ms) { osTimer_Start(self.eventTimer, ms); }
void eventTimer_Stop() { osTimer_Stop(self.eventTimer); }
