#include "cp/channel/convChan.h"

#include <algorithm>
#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelBusy.h"
#include "cp/channel/channelCheck.h"
#include "cp/channel/convContext.h"
#include "cp/channel/signallingOverrides.h"
#include "cp/channel/subAudible.h"
#include "cp/scan/chanSweep.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/modemClient.h"
#include "cp/signalling/toneBurst.h"
#include "cp/speaker/audioCorrection.h"
#include "cp/task/cpEvents.h"
#include "cp/transmit/txCheck.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/dspFunctions.h"
#include "platform/osHeap.h"
#include "rf/synth/bands.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t MOST_CACHED = 50;

struct ConvChannel : ChannelRecord {
    RadioChannel number;
    uint16_t profile;
    SignallingParams signalling;
    ToneSigConfig tones;
    SibtConfig toneBurst;
    ChannelUsageRecord usage;
};

struct Request {
    RadioChannel channel;
    bool talkAround;
};

constinit struct {
    Request request{.channel = RADIO_CHANNEL_NONE};

    RadioChannel channel = RADIO_CHANNEL_NONE;
    uint16_t profile;
    uint32_t txFrequency;  // its own, without talk-around
    bool isEntered;

    ConvChannel cache[MOST_CACHED];  // as the personality has them
    size_t cached;
} self{};

uint32_t read(ParamField field, uint16_t record) { return paramDb_ReadField(field, record); }

// --- A channel's record

ContextTx readTx(RadioChannel channel, uint16_t profile) {
    return {.valid = true,
            .frequency = read(channel_transmitHz, channel),
            .powerRow = read(channel_power, channel),
            .busyLockout = read(channel_busyLockout, channel),
            .timeLimit = {.armed = read(profile_timeout, profile) != 0,
                          .seconds = static_cast<uint16_t>(read(profile_timeoutSeconds, profile)),
                          .lockoutSeconds =
                              static_cast<uint16_t>(read(profile_lockoutSeconds, profile))},
            .veto = busyChk_Check,
            .cancelVeto = busyChk_Cancel};
}

void readSubAudible(ConvChannel* channel) {
    const SubAudibleBlock block = subAud_LoadBlock(channel->number, channel->profile);
    channel->subAudibleOn = block.on;
    channel->subAudible = {.receive = block.receive, .transmit = block.transmit};
}

ConvChannel readChannel(RadioChannel number) {
    ConvChannel channel{};
    channel.number = number;
    channel.profile = dbGet_Profile(number);
    channel.channelType = read(channel_bandwidth, number);
    channel.rxFrequency = read(channel_receiveHz, number);
    const bool invert = read(channel_invertRaster, number);
    channel.onRaster = rf_IsFrequencyOnRaster(channel.rxFrequency) != invert;
    channel.switchOne = read(channel_receiverSwitch1, number);
    channel.tx = readTx(number, channel.profile);
    channel.fixedThresholds = read(channel_fixedThresholds, number);
    channel.rxSwitch15 = read(channel_receiverSwitch15, number);
    channel.attenuated = read(channel_attenuator, number);
    channel.audioLevelFlag = read(channel_receiverStage, number);
    channel.altRxAudio = read(profile_otherReceiveAudio, channel.profile);
    channel.unmuteCallFlag = read(profile_quietUntilCalled, channel.profile);
    channel.audio = keyedRec_ForChannel(number);
    readSubAudible(&channel);
    convSig_LoadParams(number, channel.profile, &channel.signalling);
    toneSigA_ReadConfig(channel.profile, &channel.tones);
    sibt_LoadChannelConfig(number, channel.profile, &channel.toneBurst);
    const bool digital = channel.signalling.mode == SIGNALLING_MODE_DMR;
    channel.contextKind = digital ? CONTEXT_DMR : CONTEXT_CONVENTIONAL;
    return channel;
}

const ConvChannel* findCached(RadioChannel number) {
    const auto end = self.cache + self.cached;
    const auto found = std::find_if(
        self.cache, end, [number](const ConvChannel& channel) { return channel.number == number; });
    return found == end ? nullptr : found;
}

ConvChannel loadChannel(RadioChannel number) {
    if (dbGet_FlagA()) return readChannel(number);  // this time a digital one isn't
    if (const ConvChannel* cached = findCached(number)) return *cached;
    const ConvChannel channel = readChannel(number);
    if (self.cached < MOST_CACHED) self.cache[self.cached++] = channel;
    return channel;
}

// What a scanner wants of the channel this time.
void takeUse(ConvChannel* channel) {
    const bool scanned = convAdapt_ScanInUse();
    channel->usage = convUsage_Take();
    channel->subAudible.force = convForce_Take();
    if (channel->toneBurst.required) {
        channel->toneBurst.opensAtOnce = scanned && convPass_Take();
        channel->subAudible.receive.type = channel->subAudible.transmit.type = SUB_SIG_OFF;
    }
    if (scanned) channel->busy.activity = convActivity_Take();
    chanStat_ConfigFromDb(channel->number, channel->profile, &channel->busy, scanned);
}

// Whoever is near waits for the tone that the repeater sends.
SubSigConfig toneOf(RadioChannel channel, uint16_t profile, bool talksAround) {
    SubAudibleBlock block = subAud_LoadBlock(channel, profile);
    if (talksAround) subAud_ReverseBlock(profile, &block);
    return block.transmit;
}

// --- On the way between receiving and transmitting

void limitTransmission() {
    if (!txTimeout_IsRunning() && txTimeout_IsArmed() && !cp_AnyPathSetup()) txTimeout_Start();
}

constexpr SwitchingSteps steps{
    .toReceive = gate_Clear,
    .receiving = qualMon_Start,
    .keyingUp = gate_StopNow,
    .keyed = limitTransmission,
    .dekeying = gate_Clear,
};

// --- The change

ContextRecord* create() {
    auto* channel = osHeap_New<ConvChannel>();
    *channel = loadChannel(self.request.channel);
    self.channel = channel->number;
    self.profile = channel->profile;
    self.txFrequency = channel->tx.frequency;
    if (self.request.talkAround) {
        channel->tx.frequency = channel->rxFrequency;
        channel->subAudible.transmit = toneOf(self.channel, self.profile, true);
    }
    takeUse(channel);
    channel->signalled =
        channel->signalling.mode != SIGNALLING_MODE_NONE || channel->toneBurst.required;
    channel->steps = &steps;
    convSig_SetRecord(true, channel->profile);
    const bool digital = channel->contextKind == CONTEXT_DMR;
    chanMode_Set(digital ? CHANNEL_MODE_DIGITAL : CHANNEL_MODE_ANALOG);
    if (digital) chanMode_DigitalOps()->load(channel->number, channel->profile);
    return channel;
}

void prepareToneBurst(const ConvChannel& channel) {
    const SibtConfig& config = channel.toneBurst;
    sibt_SetDecoderTag(channel.number, config.required);
    if (config.required) {
        sibt_ApplyConfig(config);
        sibt_MarkDecoderFeature();
    } else {
        sibt_StopDecoder();
    }
}

void prepareData(const ConvChannel& channel) {
    ChannelDataOptions options{};
    if (channel.signalling.mode == SIGNALLING_MODE_MDC1200) {
        options = {.listens = read(profile_mdcListens, channel.profile) != 0,
                   .mutes = read(profile_mdcMutes, channel.profile) != 0};
    }
    convData_OnChannelKind(options, channel.signalling.mode);
    cp_SetLinkCapabilities();
    convData_ApplyChannelOption();
}

void prepare(ContextRecord* record) {
    const ConvChannel& channel = *static_cast<ConvChannel*>(record);
    qualMon_Reset(channel.usage);
    convSig_SetMode(channel.signalling.mode);
    convSig_Configure(channel.signalling);
    prepareToneBurst(channel);
    convSig_EnableDsp();
    if (channel.contextKind == CONTEXT_DMR) dspCap_Enable(DSP_CAP_TONE_GENERATOR);
    toneSigA_ApplyConfig(channel.tones);
    prepareData(channel);
    convSig_StopPrevious();
    convSig_StartMode(channel.number);
}

void tellEntered() {
    if (convAdapt_TakesChannels()) {
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_CHANNEL_ENTERED);
    } else {
        osMsg_SendEvent(TASK_ID_PERS, CP_CHANNEL_ENTERED);
    }
}

void entered(ContextRecord* record) {
    self.isEntered = true;
    tellEntered();
    if (record->contextKind == CONTEXT_DMR) chanMode_DigitalOps()->entered();
}

bool release(ContextRecord* record, void (*)()) {
    self.isEntered = false;
    qualMon_Stop();
    convSig_SetRecord(false, PROFILE_NONE);
    gate_StopNow();
    if (record->contextKind == CONTEXT_DMR) chanMode_DigitalOps()->left();
    return true;
}

void destroy(ContextRecord* record) {
    osHeap_Free(record);
    if (self.request.channel == RADIO_CHANNEL_NONE)
        osMsg_SendEvent(TASK_ID_PERS, CP_CHANNEL_ENTERED);
}

constexpr ChannelHandlerSet handlers{
    .create = create,
    .prepare = prepare,
    .entered = entered,
    .release = release,
    .destroy = destroy,
};

void refuse(ChannelRefusal reason) {
    if (convAdapt_TakesChannels()) {
        osMsg_Send(TASK_ID_CP, ChannelChangeRefused{.reason = reason});
    } else {
        osMsg_Send(TASK_ID_PERS, ChannelRefused{.reason = reason});
    }
}

void tellAccepted(RadioChannel channel) {
    if (!convAdapt_TakesChannels()) osMsg_SendEvent(TASK_ID_PERS, CP_CHANNEL_CHANGES);
    const DigitalChannelOps* digital = chanMode_DigitalOps();
    const bool isDigital = channel != RADIO_CHANNEL_NONE &&
                           convSig_ReadMode(dbGet_Profile(channel)) == SIGNALLING_MODE_DMR;
    if (digital && !isDigital) digital->otherSelected(channel);
}

// --- Messages

void onSelect(const ChannelSelect& message) {
    if (message.endPowerHold) txPower_ClearHold();
    convChan_Select(message.channel, message.talkAround);
}

// Whoever is heard on a channel that is entered anew is heard again only a moment later, and a call
// or message that comes is lost.
void use(const ChannelSelect& select) {
    const bool isThere = self.isEntered && ctxSw_IsActive() && self.channel == select.channel &&
                         self.request.talkAround == (select.talkAround != 0);
    const bool isOnDmr = convChan_CurrentKind() == SIGNALLING_MODE_DMR;
    const DigitalChannelOps* digital = chanMode_DigitalOps();
    const bool hearsOthers =
        !ctxKind_IsBusy() &&
        (isOnDmr ? digital->isLinked() || digital->receivesPacket() : chanStat_IsBusy());
    if (!isThere || !hearsOthers) return onSelect(select);
    tellEntered();
}
void onDeselect() { convChan_Select(RADIO_CHANNEL_NONE, false); }

constexpr MsgRow messages[] = {
    on<ChannelSelect::ID, onSelect>,
    on<CP_MSG_CHANNEL_DESELECT, onDeselect>,
};

void setTalkAround(bool off, void (*done)(bool refused)) {
    if (ctxKind_IsBusy() || !ctxSw_IsActive() || self.channel == RADIO_CHANNEL_NONE)
        return done(true);
    ctxParam_SetTxFrequency(off ? self.txFrequency : ctxParam_RxFrequency());
    subSig_EncoderConfigure(toneOf(self.channel, self.profile, !off));
    self.request.talkAround = !off;
    done(false);
}

uintptr_t resumeStep(uintptr_t step) {
    cp_ResumeSupervision();
    cp_OnRfStepDone(static_cast<uint8_t>(step));
    return 1;
}

}  // namespace

void convChan_Init() {
    convChan_LoadOverrides();
    qualMon_Init();
    cp_SetKeyUpHook(chanStat_LatchBusy);
}

void convChan_Select(RadioChannel channel, bool talkAround) {
    if (channel != RADIO_CHANNEL_NONE && !convChan_IsUsable(channel))
        return refuse(CHANNEL_UNUSABLE);
    // The switch may ask for the channel before the answer comes.
    const Request before = std::exchange(self.request, {channel, talkAround});
    const ContextAnswer answer = channel == RADIO_CHANNEL_NONE ? cp_LeaveChannelContext(handlers)
                                                               : cp_EnterChannelContext(handlers);
    switch (answer) {
        case CONTEXT_SWITCHES:
            return tellAccepted(channel);
        case CONTEXT_HAS_NONE:
            return osMsg_SendEvent(TASK_ID_PERS, CP_CHANNEL_ENTERED);
        case CONTEXT_CHANGES_ALREADY:
        case CONTEXT_TRANSMITS:
            self.request = before;
            return refuse(answer == CONTEXT_TRANSMITS ? CHANNEL_TRANSMITS : CHANNEL_BUSY_CHANGING);
    }
}

RadioChannel convChan_CurrentFreqRecord() { return self.channel; }
SignallingMode convChan_CurrentKind() {
    return self.channel == RADIO_CHANNEL_NONE ? SIGNALLING_MODE_NONE
                                              : convSig_ReadMode(self.profile);
}

void convChan_PostUse(const ChannelSelect& select) { osMsg_Call<use>(TASK_ID_CP, select); }

void convChan_PostTalkAround(bool off, void (*done)(bool refused)) {
    osMsg_Call<setTalkAround>(TASK_ID_CP, off, done);
}

void convChan_EmptyCache() { self.cached = 0; }

void convChan_OnPauseMsg(uint8_t step) {
    const bool sweeps = chanSweep_IsRunning() && !chanSweep_IsStopped();
    if (sweeps || !convAdapt_TakesChannels() || ctxKind_IsBusy()) return cp_OnRfStepDone(step);
    cp_PauseSupervision();
    osTask_RunWhenIdle(resumeStep, step);
}

bool convChan_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
