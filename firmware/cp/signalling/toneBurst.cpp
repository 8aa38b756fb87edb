#include "cp/signalling/toneBurst.h"

#include <algorithm>

#include "cp/channel/signallingMode.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/power/boardStart.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/board.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t DROP_OUT_MS = 100;  // shorter ones are bridged
constexpr uint32_t NO_TAG = 0xFFFF;

struct DecoderBlock {
    Be16 toneConfidenceMs;
    Be16 gapConfidenceMs;
    Be16 mixingHz;
    Be16 wide;
    Be16 highestStep;
    Be16 highestScale = 0x8000;
    Be16 lowestStep;
    Be16 lowestScale = 0x8000;
};
static_assert(sizeof(DecoderBlock) == 16);

struct Burst {
    uint16_t hz;  // 0.1 Hz
    uint16_t ms;
};

enum SibtState : uint8_t {
    SibtIdle_St,
    SibtQualify_St,
    SibtQualifyGap_St,
    SibtOpen_St,
    SibtOpenGap_St,
    SibtClosed_St,  // until the channel has been free
};

constinit struct {
    SibtConfig config;

    uint32_t encoderMode;
    uint16_t burstMs;
    bool sends;
    SoftTimer* burstTimer;

    SibtState state;
    uint64_t qualifiesAtMs;
    SoftTimer* decoderTimer;
    uint32_t tag = NO_TAG;
    bool required;
    bool open;
} self{};

void start(SoftTimer** timer, CpMessage event, uint32_t ms) {
    if (!*timer) *timer = osTimer_CreateEventForTask(event, TASK_ID_CP);
    osTimer_Start(*timer, ms);
}
void stop(SoftTimer* timer) {
    if (timer) osTimer_Stop(timer);
}
bool runs(const SoftTimer* timer) { return timer && osTimer_IsRunning(timer); }

// --- The encoder

Burst emergencyBurst(uint16_t profile, ParamField hz, ParamField ms) {
    const uint16_t emergency = paramDb_ReadField(profile_emergency, profile);
    return {static_cast<uint16_t>(paramDb_ReadField(hz, emergency)),
            static_cast<uint16_t>(paramDb_ReadField(ms, emergency))};
}

Burst chooseBurst() {
    constexpr uint16_t END_OF_OVER_MS = 150;
    uint16_t profile;
    const bool hasProfile = convSig_Record(&profile);
    switch (self.encoderMode) {
        case SIBT_END_OF_OVER:
            if (!hasProfile) return {0, END_OF_OVER_MS};
            return {static_cast<uint16_t>(paramDb_ReadField(profile_endToneHz, profile)),
                    END_OF_OVER_MS};
        case SIBT_EMERGENCY_CYCLE_BEGINS:
            if (!hasProfile) return {};
            return emergencyBurst(profile, emergency_startToneHz, emergency_startToneMs);
        case SIBT_EMERGENCY_CYCLE_ENDS:
            if (!hasProfile) return {};
            return emergencyBurst(profile, emergency_endToneHz, emergency_endToneMs);
    }
    return {self.config.sendHz, self.config.sendMs};
}

void sibt_SetupEncoder(const TransmitRequest&) {
    const Burst burst = chooseBurst();
    self.burstMs = burst.ms;
    const Be16 tone[] = {static_cast<uint16_t>(paramDb_ReadField(toneLevels_mixingTone)), burst.hz};
    dsp_Cmd68(tone);
    dspCap_Enable(DSP_CAP_TONE_BURST_ENCODER);
}

void sibt_CancelEncoder() {
    if (!self.sends) return;
    self.sends = false;
    stop(self.burstTimer);
    audioRoute_TxSourceBOff();
    audioRoute_TxMonitorOn();
    audioRoute_RefreshTransmit();
}

void sibt_FinishEncoder() {
    sibt_CancelEncoder();
    cp_ApplyTransmitReason(TRANSMIT_TONE_BURST, false);
}

void sibt_StartEncoder(const TransmitRequest&) {
    if (self.burstMs == 0) return sibt_FinishEncoder();
    self.sends = true;
    audioRoute_TxSourceB();
    audioRoute_SelectTxSource();
    audioRoute_RefreshTransmit();
    start(&self.burstTimer, CP_MSG_TONE_BURST_SENT, self.burstMs);
    uint16_t profile;
    if (convSig_Record(&profile) && paramDb_ReadField(profile_hearsOwnSignalling, profile)) {
        accPath_SelectExternal(EXTERNAL_AUDIO_TONE_BURST);
    }
    accPath_SetExternalFlag();
}

void onBurstTimer() {
    if (self.sends && !runs(self.burstTimer)) sibt_FinishEncoder();
}

// --- The decoder

void sibt_SendDecoderConfig() {
    if (!dspCap_IsActive(DSP_CAP_TONE_BURST_DECODER)) return;
    const SibtConfig& config = self.config;
    const auto stepOf = [&](uint16_t hz) -> uint16_t {
        return hal_ScaleSensorReading(hz, config.mixingHz);
    };
    dsp_Cmd69(DecoderBlock{.toneConfidenceMs = config.toneConfidenceMs,
                           .gapConfidenceMs = config.gapConfidenceMs,
                           .mixingHz = static_cast<uint16_t>(config.mixingHz / 10),
                           .wide = config.wide,
                           .highestStep = stepOf(config.highestHz),
                           .lowestStep = stepOf(config.lowestHz)});
    dsp_Cmd70();
}

void sibt_SendDecoderNotice(ToneBurstChange change) {
    osMsg_Send(TASK_ID_PERS, ToneBurstReport{.change = change, .tag = self.tag});
}

void enter(SibtState state, uint32_t forMs = 0) {
    self.state = state;
    stop(self.decoderTimer);
    if (forMs != 0) start(&self.decoderTimer, CP_MSG_TONE_BURST_TIMER, forMs);
}

void sibt_OnDecoderTimer() {
    if (runs(self.decoderTimer)) return;
    switch (self.state) {
        case SibtQualify_St:
            enter(SibtOpen_St);
            return sibt_SendDecoderNotice(TONE_BURST_OPENS);
        case SibtQualifyGap_St:
            return enter(SibtIdle_St);
        case SibtOpenGap_St:
            enter(SibtClosed_St);
            return sibt_SendDecoderNotice(TONE_BURST_CLOSES);
        case SibtIdle_St:
        case SibtOpen_St:
        case SibtClosed_St:
            return;
    }
}

void sibt_OnDecodeGate(const TaskEvent& gate) {
    self.open = gate.value != 0;
    rxUnmute_Evaluate(self.open ? UNMUTE_TONE_BURST_OPENS : UNMUTE_TONE_BURST_CLOSES);
}

constexpr MsgRow messages[] = {
    on<CP_MSG_TONE_BURST_TIMER, sibt_OnDecoderTimer>,
    on<CP_MSG_TONE_BURST_SENT, onBurstTimer>,
    on<CP_MSG_TONE_BURST_GATE, sibt_OnDecodeGate>,
};

}  // namespace

constexpr TransmitUser sibt_transmitUser{
    .start = sibt_SetupEncoder, .run = sibt_StartEncoder, .stop = sibt_CancelEncoder};

void sibt_LoadChannelConfig(RadioChannel channel, uint16_t profile, SibtConfig* config) {
    const uint16_t burst = paramDb_ReadField(profile_toneBurst, profile);
    *config = {.required = paramDb_ReadField(channel_toneBurstGate, channel) != 0};
    if (paramDb_ReadField(toneBurst_key, burst) == 0) return;
    config->sendHz = paramDb_ReadField(toneBurst_sendHz, burst);
    config->lowestHz = paramDb_ReadField(toneBurst_lowestHz, burst);
    config->highestHz = paramDb_ReadField(toneBurst_highestHz, burst);
    config->mixingHz = paramDb_ReadField(toneBurst_mixingHz, burst);
    config->wide = paramDb_ReadField(toneBurst_wide, burst);
    config->sendMs = paramDb_ReadField(toneBurst_sendMs, burst);
    config->holdMs = paramDb_ReadField(toneBurst_holdMs, burst);
    config->leadMs = paramDb_ReadField(toneBurst_leadMs, burst);
    config->secondMs = paramDb_ReadField(toneBurst_tailMs, burst);
}

void sibt_ApplyConfig(const SibtConfig& config) {
    self.config = config;
    enter(SibtIdle_St);
    sibt_CancelEncoder();
    dspCap_Register(DSP_CAP_TONE_BURST_DECODER, sibt_SendDecoderConfig);
    sibt_SendDecoderConfig();
    if (config.opensAtOnce) sibt_SendDecoderNotice(TONE_BURST_OPENS);
}
void sibt_StageConfig(const SibtConfig& config) { self.config = config; }
const SibtConfig& sibt_Config() { return self.config; }

void sibt_SetDecoderTag(RadioChannel channel, bool required) {
    self.required = required;
    self.open = false;
    self.tag = required ? channel.record : NO_TAG;
}

void sibt_SetEncoderMode(uint32_t mode) { self.encoderMode = mode; }
uint16_t sibt_LeadMs() { return self.config.leadMs; }

void sibt_MarkDecoderFeature() { dspCap_Enable(DSP_CAP_TONE_BURST_DECODER); }
void sibt_StartDecoder() {
    audioRoute_Row65On();
    audioRoute_SelectRxAudio();
    audioRoute_RefreshReceive();
    if (!dspCap_IsActive(DSP_CAP_TONE_BURST_DECODER)) sysErr_FatalStop();
    dsp_Cmd70();
}
void sibt_StopDecoder() {
    audioRoute_Row65Off();
    audioRoute_RefreshReceive();
}
void sibt_ResetDecoder() {
    enter(SibtIdle_St);
    if (self.required) sibt_SendDecoderNotice(TONE_BURST_RESET);
}
bool sibt_IsDecodeRequired() { return self.required; }
bool sibt_IsDecodeOpen() { return self.open; }

void sibt_OnToneDetected() {
    const uint64_t nowMs = osClock_Milliseconds();
    switch (self.state) {
        case SibtIdle_St:
            self.qualifiesAtMs = nowMs + self.config.holdMs;
            [[fallthrough]];
        case SibtQualifyGap_St:
            return enter(SibtQualify_St, std::max(self.qualifiesAtMs, nowMs + 1) - nowMs);
        case SibtOpenGap_St:
            return enter(SibtOpen_St);
        case SibtQualify_St:
        case SibtOpen_St:
        case SibtClosed_St:
            return;
    }
}

void sibt_OnToneLost() {
    if (self.state == SibtQualify_St) enter(SibtQualifyGap_St, DROP_OUT_MS);
    if (self.state == SibtOpen_St) enter(SibtOpenGap_St, DROP_OUT_MS);
}

bool toneBurst_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
