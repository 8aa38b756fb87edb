// The channel that the radio is on, and whether it has service there (hunt_). The protocol that
// tunes says so, any task may ask; the status is made in the CP task.
#pragma once
#include <cstdint>

#include "trunking/system/huntFlags.h"

// Where the band plan doesn't give the frequencies, they come with the channel.
void hunt_SetCurrentChannel(uint16_t key, bool inBandPlan, uint32_t txHz, uint32_t rxHz);
uint16_t hunt_GetCurrentChannel();  // its key; 0: none
uint16_t hunt_GetCurrentChannelNumber();
uint16_t hunt_GetCurrentVariantBits();
bool hunt_GetCurrentControlFlag();  // inBandPlan
uint32_t hunt_GetCurrentDetailA();  // txHz
uint32_t hunt_GetCurrentDetailB();  // rxHz

void hunt_SetCurrentChannelKind(TrunkMode mode);
TrunkMode hunt_GetCurrentChannelKind();  // none is recorded as an error
TrunkMode hunt_PeekCurrentChannelKind();
uint32_t hunt_GetTrunkModeIndex();  // 0 MPT1327, 1 DMR

void hunt_SetTrafficChannel(uint16_t key);
uint16_t hunt_GetTrafficChannel();
void hunt_SetCurrentSystemNumber(uint16_t identity);
uint16_t hunt_GetCurrentSystemNumber();
void hunt_SetOnControlChannel(bool on);
bool hunt_IsOnControlChannel();

void hunt_SetInService(bool on);
bool hunt_IsInService();
// Without confirm the user isn't told: the radio is only away for a moment.
void hunt_SetServiceState(bool inService, bool confirm);

// The last eight control channels whose sites said that they are cut off from their network.
void hunt_UpdateExcludedChannel(bool allow, uint16_t key);
bool hunt_IsChannelAllowed(uint16_t key);
void hunt_ClearExcludedChannels();

enum ChannelServiceLevel : uint32_t {
    CHANNEL_SERVICE_FULL,
    CHANNEL_SERVICE_HELD,  // on a site that the user chose, or in a call
    CHANNEL_SERVICE_NONE,
    CHANNEL_SERVICE_UNREGISTERED,
};
struct ChannelStatusRecord {
    uint16_t channel;
    bool offControl;
    int16_t levelDbm;
    uint16_t quality;
    uint16_t qualityAverage;
    ChannelServiceLevel serviceLevel;
    uint16_t systemNumber;
    bool channelAllowed;
    bool refresh;
};
void hunt_UpdateChannelStatus(bool refresh);  // sends one to the call manager
