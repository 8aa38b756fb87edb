#include "trunking/hunting/huntChannel.h"

#include <algorithm>

#include "trunking/hunting/huntList.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntReports.h"
#include "trunking/system/huntTrace.h"

namespace {

constinit struct {
    uint16_t key;
    bool inBandPlan;
    uint32_t txHz;
    uint32_t rxHz;
    TrunkMode mode;
    uint16_t trafficChannel;
    uint16_t system;

    bool inService;
    bool confirmed;  // the service as the user knows it
    bool onControl = true;
    uint16_t excluded[8];  // 0: a free place
} self{};

void updateExcluded(bool allow, uint16_t key) {
    const uint16_t channel = hunt_ChannelOf(key);
    if (channel == 0) {
        sysErr_Record(80, key);
        return;
    }
    if (allow) {
        std::ranges::replace(self.excluded, channel, 0);
    } else if (hunt_IsChannelAllowed(channel)) {
        if (std::ranges::count(self.excluded, 0) == 0) hunt_ClearExcludedChannels();
        *std::ranges::find(self.excluded, 0) = channel;
    }

    const HuntState state = hunt_GetState();
    if (state != HUNT_IN_SERVICE && state != HUNT_SERVICE_POSSIBLE) return;
    if (key == hunt_GetLastControlChannel() && allow != hunt_GetActiveConnection()) {
        hunt_OnActiveConnection(allow);
    }
}

ChannelServiceLevel serviceLevel() {
    if (self.confirmed)
        return hunt_IsSiteHuntActive() ? CHANNEL_SERVICE_HELD : CHANNEL_SERVICE_FULL;
    return hunt_IsUnregisteredService() ? CHANNEL_SERVICE_UNREGISTERED : CHANNEL_SERVICE_NONE;
}

ChannelStatusRecord controlStatus() {
    const bool hunts = hunt_GetHuntingFlag();
    return {.channel = hunts && !hunt_IsSiteHuntActive() ? uint16_t{0} : self.key,
            .levelDbm = static_cast<int16_t>((hunts ? HUNT_NO_SIGNAL : hunt_GetSignalLevel()) / 10),
            .quality = hunt_GetErrorRate(),
            .serviceLevel = serviceLevel(),
            .systemNumber = self.confirmed ? self.system : uint16_t{0}};
}

ChannelStatusRecord trafficStatus() {
    return {.channel = self.trafficChannel,
            .offControl = true,
            .levelDbm = static_cast<int16_t>(hunt_GetSignalLevel() / 10),
            .quality = hunt_GetRecentB(),
            .serviceLevel = CHANNEL_SERVICE_HELD};
}

void sendStatus(bool refresh) {
    ChannelStatusRecord status = self.onControl ? controlStatus() : trafficStatus();
    status.qualityAverage = hunt_AverageA();
    status.channelAllowed = hunt_IsChannelAllowed(status.channel);
    status.refresh = refresh && (self.confirmed || !hunt_IsBackgroundPhase());
    if (!hunt_GetHuntingFlag()) {
        hunt_ReportCurrentChannel(status.channel, status.systemNumber, -status.levelDbm,
                                  self.onControl);
    }
    hunt_SendChannelStatus(status);

    if (status.offControl) {
        if (hunt_WatchPayloadQuality(status.quality)) hunt_LogQos(HUNT_QOS_PAYLOAD_QUALITY);
    } else if (hunt_WatchControlQuality(status.quality)) {
        hunt_LogQos(HUNT_QOS_CONTROL_QUALITY);
    }
}

}  // namespace

void hunt_SetCurrentChannel(uint16_t key, bool inBandPlan, uint32_t txHz, uint32_t rxHz) {
    self.key = key;
    self.inBandPlan = inBandPlan;
    self.txHz = txHz;
    self.rxHz = rxHz;
}
uint16_t hunt_GetCurrentChannel() { return self.key; }
uint16_t hunt_GetCurrentChannelNumber() { return hunt_ChannelOf(self.key); }
uint16_t hunt_GetCurrentVariantBits() { return self.key & HUNT_KEY_SLOTS; }
bool hunt_GetCurrentControlFlag() { return self.inBandPlan; }
uint32_t hunt_GetCurrentDetailA() { return self.txHz; }
uint32_t hunt_GetCurrentDetailB() { return self.rxHz; }

void hunt_SetCurrentChannelKind(TrunkMode mode) { self.mode = mode; }
TrunkMode hunt_PeekCurrentChannelKind() { return self.mode; }
TrunkMode hunt_GetCurrentChannelKind() {
    if (self.mode == TRUNK_MODE_NONE) sysErr_Record(237);
    return self.mode;
}

uint32_t hunt_GetTrunkModeIndex() {
    const TrunkMode mode = hunt_GetTrunkMode();
    if (mode == TRUNK_MODE_NONE) sysErr_Record(150);
    return mode == TRUNK_MODE_MPT ? 0 : 1;
}

void hunt_SetTrafficChannel(uint16_t key) { self.trafficChannel = key; }
uint16_t hunt_GetTrafficChannel() { return self.trafficChannel; }
void hunt_SetCurrentSystemNumber(uint16_t identity) { self.system = identity; }
uint16_t hunt_GetCurrentSystemNumber() { return self.system; }
void hunt_SetOnControlChannel(bool on) { self.onControl = on; }
bool hunt_IsOnControlChannel() { return self.onControl; }
void hunt_SetInService(bool on) { self.inService = on; }
bool hunt_IsInService() { return self.inService; }

void hunt_SetServiceState(bool inService, bool confirm) {
    constexpr uint32_t UNKNOWN_MODE = 2;
    self.inService = inService;
    if (confirm) self.confirmed = inService;
    hunt_UpdateChannelStatus(confirm);
    const bool isKnown = hunt_GetTrunkMode() != TRUNK_MODE_NONE;
    hunt_TraceServiceMode(inService, isKnown ? hunt_GetTrunkModeIndex() : UNKNOWN_MODE);
    if (confirm && !inService) hunt_LogQos(HUNT_QOS_SERVICE);
}

void hunt_UpdateExcludedChannel(bool allow, uint16_t key) {
    hunt_RunInCp<updateExcluded>(allow, key);
}
void hunt_ClearExcludedChannels() { std::ranges::fill(self.excluded, 0); }
bool hunt_IsChannelAllowed(uint16_t key) {
    const uint16_t channel = hunt_ChannelOf(key);
    return channel == 0 || std::ranges::count(self.excluded, channel) == 0;
}

void hunt_UpdateChannelStatus(bool refresh) { hunt_RunInCp<sendStatus>(refresh); }
