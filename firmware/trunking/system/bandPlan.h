// The channel numbers of a trunked system and their frequencies (band_, hunt_). Built in the CP
// task with the system's record; asking before that stops the radio. Rows don't outlive the next
// build.
#pragma once
#include <cstdint>

enum BandSystemType : uint32_t { BAND_TYPE_DMR, BAND_TYPE_MPT, BAND_TYPE_MIXED };
enum HuntSystemKind : uint8_t {  // 1 and 2 as TrunkMode
    HUNT_SYSTEM_NONE,
    HUNT_SYSTEM_MPT,
    HUNT_SYSTEM_DMR,
    HUNT_SYSTEM_MIXED,
};

struct BandFrequencies {
    uint32_t rxHz;
    uint32_t txHz;
    uint32_t attribute;  // the bandwidth
};

struct BandTone {  // CTCSS on traffic channels
    bool on;
    uint16_t value;  // as the table ctcssTone has it
};
struct BandMptParams {
    BandTone receiveTone;
    BandTone transmitTone;
    bool toneEndsFirst;  // before the message that ends an over, so that listeners mute in time
    uint32_t param;
};
struct BandDmrParams {
    uint16_t colourCode;
    bool anyColour;
};
struct BandMptFlags {  // the receiver's are those of a conventional channel
    bool fixedThresholds;
    bool rxSwitch15;
    bool attenuated;
    bool audioLevelFlag;
    bool lateEnd;  // the carrier stays a little longer behind each frame
};

void band_Build(uint8_t system);

bool hunt_FindChannelBand(uint16_t channel, uint16_t* row);
bool hunt_IsChannelInBandPlan(uint16_t key);  // of a key only the channel counts
[[nodiscard]] bool hunt_ChannelToFrequencies(uint16_t channel, BandFrequencies* frequencies);
// In a circle. A channel that the plan lacks is followed by a random one.
uint16_t hunt_NextBandChannel(uint16_t key);

// A row that doesn't exist is recorded, and gives 0 or null.
uint16_t band_GetFirstChannel(uint16_t row);
uint32_t band_GetRxBase(uint16_t row);
uint32_t band_GetTxBase(uint16_t row);
uint32_t band_GetRxStep(uint16_t row);
uint32_t band_GetTxStep(uint16_t row);
uint32_t band_GetAttribute(uint16_t row);

// Null on a system without that protocol.
const BandMptParams* band_GetMptParams(uint16_t row);
const BandDmrParams* band_GetDmrParams(uint16_t row);
const BandMptFlags* band_GetMptFlags();
const bool* band_GetDmrFlagPtr();
bool hunt_GetBandDmrFlag();  // stops the radio there

BandSystemType band_GetSystemType();
HuntSystemKind hunt_GetSystemKind();
