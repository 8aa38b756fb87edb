#include "trunking/reports/bearerSignal.h"

#include <utility>

#include "cp/task/radioEvents.h"
#include "gps/reports/geoZone.h"
#include "pers/interface/networkMessages.h"
#include "pers/records/radioStatus.h"
#include "platform/osTimer.h"
#include "rf/transmitter/txSupervision.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/reports/map27Notices.h"

namespace {

constexpr uint32_t AIR = 0;
constexpr uint32_t REFRESH_MS = 500;
constexpr int16_t NO_LEVEL_DBM = -141;
constexpr uint16_t NO_QUALITY = 0xF0FF, NO_AVERAGE = 0xB0FF;
constexpr int ERROR_LEVEL_BEARER = 184, ERROR_STATE_BEARER = 209, ERROR_LISTENER = 643;

enum BearerService : uint32_t { BEARER_IN_SERVICE, BEARER_NO_SERVICE, BEARER_UNREGISTERED };

struct SignalRecord {
    char name[51];
    uint32_t handle;
    BearerService serviceMode;
    bool indication;

    int16_t level;
    char label[11];
    uint16_t extra;
    bool extraSet;
    uint16_t quality;
    uint8_t mark;

    uint16_t channel;
    uint16_t systemNumber;
    uint16_t lastChannel;  // these two: in service
    uint16_t lastSystemNumber;
};

constinit struct {
    SignalRecord records[SIG_REC_BEARERS];
    uint32_t lastActive = SIG_REC_BEARERS;
    bool announceForced = true;
    bool systemTextPending = true;
    bool outOfServiceSeen;
    bool terminalIsDue[2];  // of the air and of the others: it hears of every second level
    SoftTimer* refreshTimer;

    void (*serviceListener)(bool inService);
    bool listenerState;
    uint16_t lastDisplayValue;
} self{};

SignalRecord& recordOf(uint32_t bearer) {
    if (bearer >= SIG_REC_BEARERS) sysErr_FatalStop(bearer);
    return self.records[bearer];
}
SignalRecord& active() { return recordOf(sigRec_GetActiveIndex()); }
bool isActive(uint32_t bearer) { return bearer == sigRec_GetActiveIndex(); }
bool isDisplayHeld() { return callMgr_HeldPriority() == TRUNK_PRIORITY_LAST_UNSEEN; }

// --- What others are told

void callMgr_ForwardChannelReport(uint32_t bearer) {
    const SignalRecord& record = recordOf(bearer);
    if (isDisplayHeld()) {
        if (isActive(bearer)) pers_SetSignalName(record.level);
        return;
    }
    RadioStatus status{.bearer = bearer,
                       .mode = record.handle,
                       .rssiValid = isActive(bearer),
                       .option = static_cast<uint8_t>(bearer == AIR ? txSup_GetPowerValue() : 0),
                       .rssi = record.level,
                       .quality = record.extra,
                       .qualityValid = record.extraSet,
                       .lastOption = record.mark};
    status.label.set(record.label);
    pers_PostRequest1c83(status);
}

void showService(uint32_t bearer, NetworkCondition shown, bool isLimited) {
    SignalRecord& record = recordOf(bearer);
    record.indication = isLimited;
    pers_PostRequest1c86(NetworkState{.bearer = bearer, .state = shown});
    if (!isActive(bearer) || record.serviceMode == BEARER_UNREGISTERED) return;
    if (record.serviceMode == BEARER_IN_SERVICE) {
        callMgr_TermSetBit2();
        callInd_On1();
        callInd_On22();
    } else {
        callMgr_TermClearBit2();
        callInd_Off1();
        callInd_Off22();
    }
}

void tellTerminalLevel(uint32_t bearer) {
    if (!callMgr_GetStartRecord().optionBit0) return;
    bool& isDue = self.terminalIsDue[bearer != AIR];
    if (std::exchange(isDue, !isDue)) callMgr_TermRadioState();
}

void sigRec_NotifyService() {
    const bool inService = sigRec_IsActiveInService();
    if (self.serviceListener && std::exchange(self.listenerState, inService) != inService) {
        self.serviceListener(inService);
    }
}

void announceChannel(uint32_t bearer) {
    radioSvc_BroadcastEvent(RADIO_EVENT_NEW_CHANNEL);
    self.announceForced = false;
    self.lastActive = bearer;
}

// --- The trunked channel

void setAirService(BearerService service) {
    const bool inService = service == BEARER_IN_SERVICE;
    const bool wasInService =
        std::exchange(self.records[AIR].serviceMode, service) == BEARER_IN_SERVICE;
    if (isActive(AIR) && inService != wasInService) {
        radioSvc_BroadcastEvent(inService ? RADIO_EVENT_IN_SERVICE : RADIO_EVENT_OUT_OF_SERVICE);
    }
}

// These two give whether the radio is somewhere else than before.
bool noteOtherChannel(const ChannelStatusRecord& status) {
    SignalRecord& air = self.records[AIR];
    air.systemNumber = 0;
    return std::exchange(air.channel, status.channel) != status.channel;
}

bool noteControlChannel(const ChannelStatusRecord& status) {
    SignalRecord& air = self.records[AIR];
    const bool inService = status.serviceLevel <= CHANNEL_SERVICE_HELD;
    const bool isElsewhere = self.announceForced || status.channel != air.channel ||
                             status.systemNumber != air.systemNumber ||
                             (inService && self.outOfServiceSeen);
    if (inService) {
        setAirService(BEARER_IN_SERVICE);
    } else {
        setAirService(status.serviceLevel == CHANNEL_SERVICE_NONE ? BEARER_NO_SERVICE
                                                                  : BEARER_UNREGISTERED);
    }
    if (inService && status.channel != 0) {
        const bool isNew = status.channel != air.lastChannel || self.announceForced;
        if (isActive(AIR) && isNew) announceChannel(AIR);
        air.lastChannel = status.channel;
        air.lastSystemNumber = status.systemNumber;
    }
    air.channel = status.channel;
    air.systemNumber = status.systemNumber;
    return isElsewhere && status.channel != 0;
}

void showSystem() {
    const SignalRecord& air = self.records[AIR];
    NetworkDetails details{.bearer = AIR,
                           .networkKind = air.handle,
                           .number = air.systemNumber,
                           .network = {.number = air.systemNumber},
                           .lastValue = air.channel};
    details.name.length = static_cast<uint8_t>(tcfg_GetSystemName(details.name.text));
    pers_PostRequest1c82(details);
    self.systemTextPending = false;
}

void showAir(bool isAllowed, bool isElsewhere) {
    const SignalRecord& air = self.records[AIR];
    if (air.serviceMode != BEARER_IN_SERVICE) {
        geoZone_SetSiteValue(0);
    } else if (air.systemNumber != 0) {
        geoZone_SetSiteValue(air.systemNumber);
    }
    if ((self.systemTextPending || isElsewhere) && !isDisplayHeld()) showSystem();
    switch (air.serviceMode) {
        case BEARER_IN_SERVICE:
            showService(AIR, isAllowed ? NETWORK_IN_SERVICE : NETWORK_CUT_OFF, !isAllowed);
            break;
        case BEARER_UNREGISTERED:
            showService(AIR, isAllowed ? NETWORK_UNREGISTERED : NETWORK_UNREGISTERED_CUT_OFF,
                        isAllowed);
            break;
        case BEARER_NO_SERVICE:
            showService(AIR, NETWORK_NO_SERVICE, false);
            break;
    }
    tellTerminalLevel(AIR);
    callMgr_ForwardChannelReport(AIR);
}

// --- The outside bearers

bool isOutside(uint32_t bearer, int error) {
    const bool is = bearer != AIR && bearer < SIG_REC_BEARERS;
    if (!is) sysErr_Record(error, bearer);
    return is;
}

void sigRec_Refresh(uint32_t bearer) {
    if (bearer == AIR) return;
    if (isActive(bearer)) {
        pers_PostMeasurementSample(100 * recordOf(bearer).quality, NO_AVERAGE);
        tellTerminalLevel(bearer);
        osTimer_Start(self.refreshTimer, REFRESH_MS);
    }
    callMgr_ForwardChannelReport(bearer);
}

void onRefreshTimer() {
    if (!osTimer_IsRunning(self.refreshTimer)) sigRec_Refresh(sigRec_GetActiveIndex());
}

}  // namespace

void sigRec_Reset() {
    for (SignalRecord& record : self.records) record = {};
    self.records[AIR] = {
        .handle = 1, .serviceMode = BEARER_NO_SERVICE, .level = NO_LEVEL_DBM, .label = "RSSI"};
    self.systemTextPending = true;
    sigRec_RemoveServiceListener();
    if (self.refreshTimer) return;
    self.refreshTimer = osTimer_CreateFunction([] { osMsg_Call<onRefreshTimer>(TASK_ID_PERS); });
}

void sigRec_OnChannelStatus(const ChannelStatusRecord& status) {
    SignalRecord& air = self.records[AIR];
    air.level = status.levelDbm;
    air.quality = status.quality;
    const bool isElsewhere =
        status.offControl ? noteOtherChannel(status) : noteControlChannel(status);
    if (isActive(AIR)) {
        const bool isDmr = air.channel & HUNT_KEY_SLOTS;
        pers_PostMeasurementSample(isDmr ? status.quality : NO_QUALITY,
                                   isDmr ? status.qualityAverage : NO_AVERAGE);
    }
    if (status.refresh) showAir(status.channelAllowed, isElsewhere);
    if (isElsewhere) {
        self.outOfServiceSeen = air.serviceMode != BEARER_IN_SERVICE;
        if (!self.outOfServiceSeen) callMgr_TermListValues();
    }
    sigRec_NotifyService();
}

void sigRec_RegisterServiceListener(void (*listener)(bool inService)) {
    if (!listener || self.serviceListener) {
        sysErr_Record(ERROR_LISTENER);
        return;
    }
    self.serviceListener = listener;
}

void sigRec_RemoveServiceListener() {
    self.serviceListener = nullptr;
    self.listenerState = false;
}

void sigRec_SetBearerLevel(uint32_t bearer, const BearerLevel& level) {
    if (!isOutside(bearer, ERROR_LEVEL_BEARER)) return;
    SignalRecord& record = recordOf(bearer);
    record.level = level.level;
    baseLib_StrlcpyUtf8(record.label, level.label, sizeof record.label);
    record.extra = level.extra;
    record.extraSet = true;
    record.quality = level.quality;
    record.mark = level.mark;
    sigRec_Refresh(bearer);
}

void sigRec_SetBearerState(uint32_t bearer, NetworkCondition state, const char* name,
                           uint32_t handle, const char* text) {
    if (!isOutside(bearer, ERROR_STATE_BEARER)) return;
    SignalRecord& record = recordOf(bearer);
    baseLib_StrlcpyUtf8(record.name, name, sizeof record.name);
    record.handle = handle;
    const bool isUnregistered =
        state == NETWORK_UNREGISTERED || state == NETWORK_UNREGISTERED_CUT_OFF;
    record.serviceMode = isUnregistered ? BEARER_UNREGISTERED : BEARER_IN_SERVICE;
    if (state == NETWORK_NO_SERVICE) record.serviceMode = BEARER_NO_SERVICE;
    if (isActive(bearer) && self.announceForced) {
        radioSvc_BroadcastEvent(RADIO_EVENT_IN_SERVICE);
        announceChannel(bearer);
    }
    if (!isDisplayHeld()) {
        NetworkDetails details{.bearer = bearer, .networkKind = handle};
        details.network.name.set(record.name);
        details.name.set(text ? text : "");
        pers_PostRequest1c82(details);
    }
    const bool isCutOff = record.serviceMode == BEARER_IN_SERVICE && state != NETWORK_IN_SERVICE;
    const NetworkCondition shown = isCutOff ? NETWORK_CUT_OFF : state;
    showService(bearer, shown, isCutOff || shown == NETWORK_UNREGISTERED_CUT_OFF);
    if (!isUnregistered) {
        callMgr_BearerLayer().setUsable(bearer, record.serviceMode == BEARER_IN_SERVICE);
    }
    sigRec_NotifyService();
}

void sigRec_Redisplay() {
    if (!isActive(self.lastActive)) self.announceForced = true;
    callMgr_ForwardChannelReport(sigRec_GetActiveIndex());
}

uint16_t sigRec_GetChannel(uint32_t bearer) { return recordOf(bearer).channel; }
uint16_t sigRec_GetSystemNumber(uint32_t bearer) { return recordOf(bearer).systemNumber; }
uint32_t sigRec_GetActiveIndex() { return callCtl_GetActiveBearer(); }
bool sigRec_IsActiveInService() { return active().serviceMode == BEARER_IN_SERVICE; }
bool sigRec_HasNoService() { return active().serviceMode == BEARER_NO_SERVICE; }
bool sigRec_GetActiveIndication() { return active().indication; }
int16_t sigRec_GetActiveLevel() { return active().level; }
uint16_t sigRec_GetActiveLastSystem() { return active().lastSystemNumber; }
uint16_t sigRec_GetActiveLastChannel() { return active().lastChannel; }
void sigRec_SetLastDisplayValue(uint16_t value) { self.lastDisplayValue = value; }
uint16_t sigRec_GetLastDisplayValue() { return self.lastDisplayValue; }
