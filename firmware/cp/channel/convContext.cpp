#include "cp/channel/convContext.h"

#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/signalling/toneBurst.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspFunctions.h"
#include "rf/receiver/rxLevel.h"
#include "rf/synth/rfPath.h"
#include "settings/channels.h"

namespace {

constexpr uint32_t FIXED_THRESHOLDS = 0;  // indexes of the receiver's level thresholds
constexpr uint32_t SIGNALLING_THRESHOLDS = 3;

struct Channel {
    const ChannelHandlerSet* handlers;
    ChannelRecord* record;
};

constinit struct {
    Channel pending;
    Channel current;
} self{};

void checkPending(const ContextRecord* record, int missingCode, int otherCode) {
    if (!self.pending.handlers || !self.pending.record) sysErr_FatalStop();
    if (record != self.pending.record) sysErr_Record(record ? otherCode : missingCode);
}

// --- A channel, on behalf of its owner

bool cp_CtxQuery(bool stays) {
    if (!self.pending.handlers) sysErr_Record(277);
    const auto mustWait = self.pending.handlers ? self.pending.handlers->waitsForOthers : nullptr;
    return mustWait ? mustWait(stays) : true;
}

ContextRecord* cp_CtxCreate() {
    const ChannelHandlerSet* handlers = self.pending.handlers;
    if (!handlers || !handlers->create) sysErr_FatalStop();
    self.pending.record = static_cast<ChannelRecord*>(handlers->create());
    return self.pending.record;
}

void selectThresholds(const ChannelRecord& channel) {
    rx_ResetThresholdIndex(channel.rxFrequency);
    if (channel.fixedThresholds) rx_SelectThresholdIndex(FIXED_THRESHOLDS, channel.rxFrequency);
    const SubSigType type = channel.subAudible.receive.type;
    if (type != SUB_SIG_OFF) rx_SelectThresholdIndex(type, channel.rxFrequency);
    if (channel.signalled) rx_SelectThresholdIndex(SIGNALLING_THRESHOLDS, channel.rxFrequency);
}

void cp_CtxPrepare(ContextRecord* record) {
    checkPending(record, 359, 364);
    ChannelRecord& channel = *self.pending.record;
    const SubSigType toneKind = channel.subAudible.receive.type;
    rf_WriteBasebandRegMasked(BB_RX_SWITCH_15, channel.rxSwitch15);
    audioProf_SetRoutingFlag(toneKind != SUB_SIG_CODE && channel.audioLevelFlag);
    audioRoute_SetAltRxAudio(channel.altRxAudio);
    if (channel.subAudibleOn) {
        audioRoute_SelectRxAudio();
    } else {
        audioRoute_RxAudioOff();
    }
    rf_WriteBasebandRegMasked(BB_RX_ATTENUATOR, channel.attenuated);
    audioProf_SetConfig(channel.audio);
    selectThresholds(channel);
    rxUnmute_SetCallFlag(channel.unmuteCallFlag);
    // Otherwise a DMR channel takes no notice of analog speech.
    channel.busy.sync =
        channel.contextKind == CONTEXT_DMR && channel.tx.busyLockout == CHANNEL_BUSY_LOCKOUT_BUSY;
    chanStat_Start(channel.busy, channel.rxFrequency, channel.channelType);
    subSig_DecoderConfigureFromChannel(channel.subAudible);
    subSig_EncoderConfigureFromChannel(channel.subAudible);
    if (self.pending.handlers->prepare) self.pending.handlers->prepare(&channel);
    cp_SetChannelOps(channel.steps);
}

void cp_CtxEntered(ContextRecord* record) {
    checkPending(record, 392, 397);
    self.current = std::exchange(self.pending, {});
    if (self.current.handlers->entered) self.current.handlers->entered(self.current.record);
}

// Only here, and when nobody is heard, receivers wait for a tone burst anew: whoever has talked
// into a colleague's over hears the rest of it.
bool cp_CtxRelease(ContextRecord*, void (*released)()) {
    chanStat_Stop(true);
    sibt_ResetDecoder();
    const ChannelHandlerSet* handlers = self.current.handlers;
    const bool now = !handlers || !handlers->release || !self.current.record ||
                     handlers->release(self.current.record, released);
    cp_SetChannelOps(nullptr);
    return now;
}

void cp_CtxDestroy(ContextRecord*) {
    Channel left = std::exchange(self.current, {});
    if (ctxSw_IsSwitchIdle()) {
        const Channel leaver = std::exchange(self.pending, {});
        if (!left.handlers) left = leaver;
    }
    if (left.handlers && left.handlers->destroy) left.handlers->destroy(left.record);
}

constexpr ChannelHandlerSet cp_ChannelContextHandlers{
    .waitsForOthers = cp_CtxQuery,
    .create = cp_CtxCreate,
    .prepare = cp_CtxPrepare,
    .entered = cp_CtxEntered,
    .release = cp_CtxRelease,
    .destroy = cp_CtxDestroy,
};

ContextAnswer request(ContextRequest what, const ChannelHandlerSet& handlers) {
    if (self.pending.handlers) return CONTEXT_CHANGES_ALREADY;
    self.pending.handlers = &handlers;
    const ContextAnswer answer = ctxSw_RequestSwitch(what, cp_ChannelContextHandlers);
    if (answer != CONTEXT_SWITCHES) self.pending = {};
    return answer;
}

// --- The conventional kind

// It has started when the radio receives.
const SwitchingSteps* cp_ConvDriverOpsGetter() {
    ctxKind_OnEvent(CONTEXT_CONVENTIONAL, CONTEXT_STARTED);
    return &cp_ConvDriverOps;
}

void cp_ConvKindStart(const ContextRecord* record) {
    rx_SetCurrentFilter(0);
    audioRoute_RefreshReceive();
    audioRoute_RefreshTransmit();
    cp_SetPendingDriverOpsGetter(cp_ConvDriverOpsGetter);
    if (record->contextKind != CONTEXT_DMR && !cp_RequestReceiveMode()) sysErr_Record(111);
    chanMode_Set(CHANNEL_MODE_ANALOG);
    rf_ClearHwRequestBits(RF_REQUEST_NO_CHANNEL);
}

void cp_ConvKindStop() {
    cp_AbortRequestsAndCurrent();
    rf_SetHwRequestBits(RF_REQUEST_NO_CHANNEL);
    ctxKind_OnEvent(CONTEXT_CONVENTIONAL, CONTEXT_STOPPED);
}

void cp_ConvKindEnter() {
    dspCap_ClearAll();
    audioRoute_SetPathMode(0);
    dspCap_Enable(DSP_CAP_TONE_GENERATOR);
}

}  // namespace

ContextAnswer cp_EnterChannelContext(const ChannelHandlerSet& handlers) {
    return request(CONTEXT_ENTER, handlers);
}
ContextAnswer cp_LeaveChannelContext(const ChannelHandlerSet& handlers) {
    return request(CONTEXT_LEAVE, handlers);
}

constexpr ContextKindEntry cp_ConvKind{
    .parent = CONTEXT_NONE,
    .start = cp_ConvKindStart,
    .stop = cp_ConvKindStop,
    .enter = cp_ConvKindEnter,
    .abort = cp_AbortAllTransmitRequests,
    .isBusy = cp_IsTransmitBusy,
    .state = cp_ConvKindStateHook,
};
