#include "dmr/conventional/dmrConv.h"

#include <algorithm>
#include <utility>

#include "cp/channel/ctxKind.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpTask.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/txSwitch.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvAlarm.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvData.h"
#include "dmr/conventional/dmrConvGateway.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvSetup.h"
#include "dmr/conventional/dmrConvTx.h"
#include "dmr/conventional/dmrConvVoice.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/data/dmrPktRx.h"
#include "dmr/data/dmrPos.h"
#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrMacDsp.h"
#include "dmr/mac/dmrMacRx.h"
#include "gps/receiver/gpsFix.h"
#include "pers/core/persEvents.h"
#include "pers/records/radioStatus.h"
#include "platform/BaseLibrary/timeout.h"
#include "rf/receiver/rxLevel.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t FIRST_REOPEN_MS = 500;  // each time twice as long

enum State : uint8_t { STOPPED, STARTS, RUNS, STOPS, CLOSES };

void reopen(TimeoutHolder*);

constinit struct {
    State state;
    DmrChannelParams channel;
    uint32_t reopenMs;
    TimeoutHolder reopening{.callback = reopen};
    DmrClientOps client;
    bool emergency;
} self{};

const DmrConvChannelConfig& config() { return dmrConv_GetConfig(); }

// --- Received CSBKs

DmrActivityKind activityKindOf(const DmrMsg& message) {
    switch (message.kind) {
        case DMR_UU_ANS_RSP:
        case DMR_UU_V_REQ:
        case DMR_REMOTE_MONITOR:
            return DMR_KIND_VOICE;
        case DMR_PREAMBLE:
            return dmrMsg_Fields<DmrPreamble>(message).isData ? DMR_KIND_DATA : DMR_KIND_SIGNALLING;
    }
    return DMR_KIND_SIGNALLING;
}

void onNack(const DmrNack& nack) {
    if (nack.fid == DMR_GATEWAY_FID) {
        dmrConv_OnGatewayRefusal(nack);
    } else if (nack.serviceType == DMR_OPCODE_VOICE_REQUEST) {
        dmrConv_OnCallSetupRefusal(nack);
    } else {
        dmrConv_OnNack(nack);
    }
}

void onAck(const DmrAckRsp& ack) {
    if (ack.ackedOpcode == DMR_OPCODE_EMERGENCY_ALARM) {
        dmrConv_OnAlarmAck(ack);
    } else {
        dmrConv_OnAck(ack);
    }
}

// A disabled radio can still be listened to, checked and enabled.
void onCsbkForUnit(const DmrMsg& message) {
    if (message.kind == DMR_REMOTE_MONITOR) {
        dmrConv_OnMessage1D(dmrMsg_Fields<DmrRemoteMonitor>(message));
    }
    if (message.kind == DMR_EXT_FNCT) dmrConv_OnExtFunction(dmrMsg_Fields<DmrExtFunction>(message));
    if (radioSvc_IsStunnedOrKilled()) return;
    switch (message.kind) {
        case DMR_UU_V_REQ:
            return dmrConv_OnCallSetupRequest(dmrMsg_Fields<DmrVoiceRequest>(message));
        case DMR_UU_ANS_RSP:
            return dmrConv_OnCallSetupAnswer(dmrMsg_Fields<DmrVoiceAnswer>(message));
        case DMR_NACK_RSP:
            return onNack(dmrMsg_Fields<DmrNack>(message));
        case DMR_ACK_RSP:
            return onAck(dmrMsg_Fields<DmrAckRsp>(message));
        case DMR_CALL_ALERT:
            return dmrConv_OnCallAlert(dmrMsg_Fields<DmrAddressed>(message));
    }
}

// What is meant for the gateway occupies the channel like a call of this radio, but only the
// gateway obeys and answers it.
void onCsbk(const DmrMsg& message) {
    constexpr uint8_t OURS = DMR_MATCH_UNIT | DMR_MATCH_SECOND_UNIT | DMR_MATCH_GROUP;
    const bool isOwn = message.srcMatch & DMR_MATCH_UNIT;
    const bool isOurs = isOwn || (message.destMatch & OURS);
    dmrConv_SetActivity(isOurs ? DMR_ACTIVITY_OURS : DMR_ACTIVITY_OTHERS, activityKindOf(message),
                        isOwn);
    if (isOwn) return;
    if (message.destMatch & DMR_MATCH_UNIT) {
        onCsbkForUnit(message);
    } else if (message.kind == DMR_ACK_RSP) {
        dmrConv_OnAckOfOthers(dmrMsg_Fields<DmrAckRsp>(message));
    }
    if (message.kind != DMR_EMERGENCY_ALARM) return;
    const auto& alarm = dmrMsg_Fields<DmrEmergencyAlarm>(message);
    if (dmrConv_IsForThisRadio(alarm.target, true)) dmrConv_OnEmergencyAlarm(alarm);
}

bool dmrConv_ReceiveCsbk(const DmrReceivedPdu& pdu) {
    DmrMsg* message;
    if (dmrMsg_Parse(pdu.octets, DMR_ON_CONVENTIONAL, DMR_PDU_CSBK, &message)) onCsbk(*message);
    dmrMsg_Free(message);
    return true;
}

// --- What a repeater sends by itself

bool onIdleBurst(const DmrReceivedPdu&) {
    dmrConv_OnRepeaterIdle();
    return true;
}

bool dmrConv_OnChannelStatus(const DmrReceivedPdu& pdu) {
    constexpr struct {
        uint8_t code;
        DmrActivityKind kind;
    } activities[] = {{2, DMR_KIND_SIGNALLING}, {3, DMR_KIND_SIGNALLING}, {8, DMR_KIND_VOICE},
                      {9, DMR_KIND_VOICE},      {10, DMR_KIND_DATA},      {11, DMR_KIND_DATA},
                      {12, DMR_KIND_VOICE},     {13, DMR_KIND_VOICE}};
    uint8_t octets[DMR_SLC_SIZE];
    std::copy_n(pdu.octets.begin(), sizeof octets, octets);
    DmrShortLc status;
    if (!dmrSlc_Parse(octets, &status) || status.slcKind != DMR_SLC_ACTIVITY) return true;
    if (dmrConv_Activity() != DMR_ACTIVITY_UNDETERMINED) return true;
    const uint8_t code = pdu.channelWord & DMR_SLOT_1 ? status.activity1 : status.activity2;
    for (const auto& activity : activities) {
        if (activity.code == code) dmrConv_SetActivity(DMR_ACTIVITY_REPORTED, activity.kind);
    }
    return true;
}

bool onEmbeddedLc(const DmrReceivedPdu& pdu) {
    dmrPos_ForwardLcText(pdu.octets.first<DMR_LC_SIZE>());
    return true;
}

void dmrConv_ForwardLcText(const char* text) {
    EmbeddedText message{};
    baseLib_StrlcpyUtf8(message.text, text, sizeof message.text);
    osMsg_Send(TASK_ID_PERS, message);
}

constexpr struct {
    DmrPduKind kind;
    DmrService receive;
} services[] = {
    {DMR_PDU_CSBK, dmrConv_ReceiveCsbk},
    {DMR_PDU_SHORT_LC, dmrConv_OnChannelStatus},
    {DMR_PDU_IDLE, onIdleBurst},
    {DMR_PDU_EMBEDDED_LC, onEmbeddedLc},
};

// --- Events of the MAC

void onStarted() {
    self.state = RUNS;
    ctxKind_OnEvent(CONTEXT_DMR, CONTEXT_STARTED);
    if (!cp_RequestReceiveMode()) sysErr_Record(111);
}

void dmrConv_OnMacStopped() {
    self.state = STOPPED;
    ctxKind_OnEvent(CONTEXT_DMR, CONTEXT_STOPPED);
}

void onSyncLost() {
    if (!dmrConv_VoiceActive()) dmrConv_OnCallSignalGone();
    // Speech may wait for the end of somebody's data.
    const bool isDataOver = dmrConv_VoiceStarting() && dmrConv_IsSoonFree();
    if (isDataOver || dmrConv_Activity() == DMR_ACTIVITY_UNDETERMINED) {
        dmrConv_SetActivity(DMR_ACTIVITY_IDLE, DMR_KIND_SIGNALLING);
    }
    dmrConv_OnSignalGone();
}

void onSignal(const DmrSignal& signal) {
    dmrConv_ReportSignal(signal.level, true);
    pers_PostMeasurementSample(signal.quality, signal.errorRate);
    if (!config().locationEnabled) return;
    dmrPos_AddLevelSample(static_cast<uint16_t>(signal.level));
    dmrPos_AddSampleB(signal.quality);
}

void onSent() {
    if (!dmrConv_VoiceStarting()) return;
    if (self.client.transmits) self.client.transmits(cp_PowerLevelMatches());
    if (!config().locationEnabled) return;
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    dmrPos_StartVoicePosition(1, self.emergency, config().locationParam, fix, false);
}

// The DSP didn't get the receiver, such as while the transmitter was blocked.
void onNotOpened() {
    baseLib_TimeoutArm(&self.reopening, self.reopenMs);
    self.reopenMs *= 2;
}
void reopen(TimeoutHolder*) {
    if (self.state == RUNS && dmrMacCh_IsIdle()) dmrMac_StartChannel(self.channel);
}

void onEventWhileRunning(const DmrChannelReport& report) {
    switch (report.event) {
        case DMR_CH_DATA_SYNC:
        case DMR_CH_VOICE_SYNC:
            rxUnmute_Reevaluate();  // a monitor hears all speech, and nothing else
            [[fallthrough]];
        case DMR_CH_BURST:
            return dmrConv_OnSignalFound();
        case DMR_CH_VOICE_BEGINS:
            dmrConv_StopHangTimer();
            return dmrConv_OnSignalFound();
        case DMR_CH_NO_SYNC:
            return onSyncLost();
        case DMR_CH_SIGNAL:
            return onSignal(report.signal);
        case DMR_CH_SENT:
            return onSent();
        case DMR_CH_TRANSMISSION_OVER:
        case DMR_CH_NOT_SENT:
            if (config().locationEnabled) dmrPos_StopAndClear();
            return;
        case DMR_CH_FAILED:
            return onNotOpened();
        case DMR_CH_STOPPED:
        case DMR_CH_BUSY:
        case DMR_CH_FREE:
        case DMR_CH_UNUSABLE:
        case DMR_CH_BAD_BURST:
        case DMR_CH_VOICE_ENDS:
        case DMR_CH_NO_TIMESLOT:
            return;
    }
}

void dmrConv_OnMacEvent(const DmrChannelReport& report) {
    const DmrChannelEvent event = report.event;
    const bool hasStarted = event == DMR_CH_BUSY || event == DMR_CH_FREE || event == DMR_CH_FAILED;
    if (self.state == STARTS && hasStarted) {
        onStarted();
        if (event == DMR_CH_FAILED) onNotOpened();
    } else if (self.state == STARTS || self.state == RUNS) {
        onEventWhileRunning(report);
    } else if (self.state == STOPS && (event == DMR_CH_STOPPED || event == DMR_CH_FAILED)) {
        self.state = CLOSES;
        dmrMac_Close(dmrConv_OnMacStopped);
    }
}

// --- Start and stop

void applyIdentity() {
    dmrMsg_SetConventionalIdentity({.ownAddress = config().ownAddress,
                                    .groupAddress = config().txDestination,
                                    .groups = config().rxGroups,
                                    .secondAddress = config().gatewayAddress},
                                   dmrConv_IsInRxGroups);
    dmrMsg_SetAddressFilter(dmrMsg_FilterConventional);
}

void dmrConv_ApplyAddressing() {
    applyIdentity();
    std::optional<DmrBlock> wakeUp;
    if (!dmrConv_IsDirect()) {
        wakeUp = dmrConv_Build(DMR_BS_DWN_ACT, DmrWakeUp{{}, DMR_ALL_CALL, config().ownAddress});
    }
    dmrMac_SetPreamble(wakeUp ? &*wakeUp : nullptr, config().wakeCount, config().wakeIntervalMs);
    if (config().locationEnabled) dmrPos_SetActive(true, config().channel);
}

void dmrConv_SignalLost() { dmrConv_ReportSignal(RX_NO_LEVEL, false); }

void startModules() {
    for (const auto& service : services) dmrMacRx_Register(service.kind, service.receive);
    dmrConv_SchedulerStart();
    dmrConv_DataStart();
    dmrConv_CallTrackingInit();
    dmrData_PostPair(false, config().channel);
    dmrConv_VoiceInit();
    dmrConv_RequestInit();
    dmrConv_AlarmInit();
    dmrAccess_Configure({.enabled = config().probes && !dmrConv_IsDirect(),
                         .ownAddress = config().ownAddress,
                         .responseTimeMs = config().probeWaitMs,
                         .maxAttempts = config().probeAttempts,
                         .backoffSlots = config().probeSlots});
}

void dmrConv_Start(const ContextRecord* record) {
    self.state = STARTS;
    self.reopenMs = FIRST_REOPEN_MS;
    cp_SetPendingDriverOpsGetter([] { return &cp_ConvDriverOps; });
    dmrConv_ReportSignal(RX_NO_LEVEL, true);
    dmrConv_BeginConfig(record->rxFrequency == record->tx.frequency);
    dmrConv_ActivityStart();
    chanMode_Set(CHANNEL_MODE_DIGITAL);
    dmrMac_Install(config().ownAddress, DMR_MAC_CONVENTIONAL,
                   {.busyLevel = rx_GetChannelOpenLevel(record->rxFrequency)});
    startModules();
    self.channel = {.rxFrequency = record->rxFrequency,
                    .txFrequency = record->tx.frequency,
                    .powerRow = txProfile_GetKeyPowerRow(ctxParam_TxObject()),
                    .bandwidth = record->channelType,
                    .onRaster = record->onRaster,
                    .rasterOverride = record->switchOne,
                    .channelWord = config().channelWord,
                    .mode = config().mode,
                    .colourCode = config().colourCode,
                    .acquisition = DMR_ACQUIRE_COLOUR,
                    .report = dmrConv_OnMacEvent};
    dmrMac_StartChannel(self.channel);
}

void dmrConv_Stop() {
    self.state = STOPS;
    cp_AbortRequestsAndCurrent();
    dmrConv_SignalLost();
    dmrConv_ActivityStop();
    for (const auto& service : services) dmrMacRx_Unregister(service.kind);
    dmrConv_DataStop();
    dmrConv_CallTrackingStop();
    dmrConv_PrivacyEnd(DMR_PRIVACY_RECEIVE);
    dmrConv_CallSetupStop();
    dmrConv_RequestStop();
    dmrConv_AlarmStop();
    dmrConv_SchedulerStop();
    dmrAccess_Reset();
    dmrMac_SetPreamble(nullptr, 0, 0);
    if (config().locationEnabled) dmrPos_Deactivate();
    dmrMac_StopChannel();
}

// --- As the CP task knows it

bool dmrConv_LinkIsUp() { return dmrMac_LinkMode() == DMR_LINK_SPEECH; }
bool dmrConv_LinkUpAndCallActive() { return dmrConv_LinkIsUp() && dmrConv_IsInCall(); }

VetoAnswer mayTransmit() {
    const uint32_t talker = dmrConv_Talker();
    return dmrConv_TransmitCheck(
        talker != 0 && (talker == config().ownAddress || talker == config().gatewayAddress));
}

void onOtherChannel(RadioChannel channel) { dmrData_PostPair(true, channel); }

// An emergency wants the transmitter.
void abortAll() {
    dmrConv_DataAbort();
    cp_AbortAllTransmitRequests();
}

// Whoever talks hears that nobody does any more, and presses PTT anew.
void onState(bool isCurrent, ContextSource source, bool troubled) {
    if (isCurrent && troubled && source != SOURCE_RX_LOCK) cp_StopAllIfKeyed();
}

constexpr ContextKindEntry contextKind{
    .parent = CONTEXT_NONE,
    .start = dmrConv_Start,
    .stop = dmrConv_Stop,
    .abort = abortAll,
    .isBusy = cp_IsTransmitBusy,
    .notify = dmrConv_SaveRestoreCall,
    .state = onState,
};

constexpr DigitalChannelOps channelOps{
    .load = dmrConv_LoadChannelConfig,
    .entered = dmrConv_ApplyAddressing,
    .left = dmrConv_SignalLost,
    .otherSelected = onOtherChannel,
    .transmit = dmrConv_ServiceRequest,
    .mayTransmit = mayTransmit,
    .isSoonFree = dmrConv_IsSoonFree,
    .isAnswered = dmrConv_IsAnswered,
    .setDecidedHook = dmrConv_SetDecidedHook,
    .activity = dmrConv_Phase,
    .hasSignal = dmrConv_SignalAboveThreshold,
    .isLinked = dmrConv_LinkIsUp,
    .isInCall = dmrConv_LinkUpAndCallActive,
    .receivesPacket = [] { return dmrPkt_IsReceiving() || dmrConv_IsToAcknowledge(); },
    .setWatch = dmrConv_WatchSignal,
};

void setClient(DmrClientOps client) { self.client = client; }

void setTxDestination(RadioChannel channel, uint32_t group) {
    const uint32_t former = config().txDestination;
    dmrConv_ChooseDestination(channel, group);
    if (!dmrConv_IsRunning() || config().channel != channel) return;
    if (group == 0 && config().txDestination == former) return;
    applyIdentity();
    dmrConv_OnGroupChosen();
}

}  // namespace

void dmrConv_Init() {
    chanMode_SetDigitalOps(&channelOps);
    ctxKind_Register(CONTEXT_DMR, contextKind);
    cp_SetDmrKeyHooks(dmrConv_VoiceKeyed, dmrConv_VoiceDekeyed);
    dmrMacDsp_AddEvents();
    dmrConv_PrivacyInit();
}

void dmrConv_SetLcTextForwarding(bool on) {
    dmrPos_SetLcTextSink(on ? dmrConv_ForwardLcText : nullptr);
}

void dmrConv_SetEmergency(bool on) {
    constexpr uint8_t SEQUENCE_NUMBERS = 16;
    self.emergency = on;
    if (!on || !dmrConv_IsRunning() || !persStore_BeginWrite()) return;
    const uint8_t next = (dmrConv_EmergencySequence() + 1) % SEQUENCE_NUMBERS;
    persStore_WriteItem(PERS_ITEM_DMR_EMERGENCY_SEQUENCE, &next, sizeof next);
    persStore_EndWrite();
}
bool dmrConv_IsEmergency() { return self.emergency; }
uint8_t dmrConv_EmergencySequence() {
    uint8_t number = 0;
    persStore_ReadItem(PERS_ITEM_DMR_EMERGENCY_SEQUENCE, &number, sizeof number);
    return number;
}

bool dmrConv_IsRunning() { return self.state == STARTS || self.state == RUNS; }
const DmrClientOps& dmrConv_Client() { return self.client; }

void dmrConv_SetClientOps(const DmrClientOps& ops) { osMsg_Call<setClient>(TASK_ID_CP, ops); }
void dmrConv_SetTxDestination(RadioChannel channel, uint32_t number) {
    osMsg_Call<setTxDestination>(TASK_ID_CP, channel, number);
}
