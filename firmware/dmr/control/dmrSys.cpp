#include "dmr/control/dmrSys.h"

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelParams.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/mac/dmrMacRf.h"
#include "platform/sysErr.h"
#include "rf/synth/bands.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntFlags.h"

namespace {

// A code is model, network, site and partition. The models divide the bits between the middle two.
constexpr unsigned MODEL_SHIFT = 14, PARTITION_BITS = 2, NET_AND_SITE_BITS = 12;
constexpr uint16_t siteBitsOfModel[] = {3, 5, 8, 10};

constexpr uint32_t TRUNKED_POWER_ROW = 4;  // the highest

constinit struct {
    void (*leaving)();
    uint16_t hookChannelWord;
} self{};

constexpr uint16_t lowBits(unsigned value, unsigned count) {
    return static_cast<uint16_t>(value & ((1u << count) - 1));
}

uint32_t powerRow() { return txPower_Limited(TRUNKED_POWER_ROW); }
void applyPower() { dmrMacRf_SetPowerRow(powerRow()); }

void dmrHook_Run() {
    if (self.leaving) self.leaving();
}

// A grant that brings its own frequencies has the bandwidth of the control channel.
BandFrequencies frequenciesOf(const DmrChannelParams& params) {
    BandFrequencies band{};
    if (params.rxFrequency != 0 && params.txFrequency != 0) {
        if (!hunt_ChannelToFrequencies(hunt_GetLastControlChannel12(), &band)) {
            sysErr_Record(233, hunt_GetLastControlChannel12());
        }
        return {params.rxFrequency, params.txFrequency, band.attribute};
    }
    // Without frequencies the MAC reports that the channel has failed: the number is the air's.
    if (!hunt_ChannelToFrequencies(params.channelWord & DMR_CHANNEL_NUMBER, &band)) return {};
    return band;
}

}  // namespace

DmrSystemCode dmrSys_DecodeSystemCode(uint16_t code) {
    const auto model = static_cast<DmrSystemModel>(code >> MODEL_SHIFT);
    const uint16_t siteBits = siteBitsOfModel[model];
    return {.model = model,
            .net = lowBits(code >> (PARTITION_BITS + siteBits), NET_AND_SITE_BITS - siteBits),
            .site = lowBits(code >> PARTITION_BITS, siteBits),
            .siteBits = siteBits,
            .partition = static_cast<uint8_t>(lowBits(code, PARTITION_BITS))};
}

bool dmrSys_IsSameSite(uint16_t code, uint16_t other) {
    return code >> PARTITION_BITS == other >> PARTITION_BITS;
}

uint16_t dmrSys_NetworkPart(uint16_t code, DmrSystemModel model) {
    return code - lowBits(code, PARTITION_BITS + siteBitsOfModel[model]);
}

uint16_t dmrSys_SiteHighBits(uint16_t site, DmrSystemModel model, uint16_t bits) {
    const uint16_t siteBits = siteBitsOfModel[model];
    if (bits <= siteBits) return site >> (siteBits - bits);
    sysErr_Record(98, bits, siteBits);
    return site;
}

uint16_t dmrSys_ReduceToSiteWidth(uint16_t code, uint16_t site, uint16_t siteBits) {
    const uint8_t counting = dmrTrunkCfg_NetworkValueA(code);
    return counting == 0 || counting > siteBits ? site : site >> (siteBits - counting);
}

void dmrHook_Set(void (*leaving)(), uint16_t channelWord) { self = {leaving, channelWord}; }
void dmrHook_Clear() { self = {}; }

void dmrChan_Tune(DmrChannelParams params) {
    chanMode_Set(CHANNEL_MODE_DIGITAL);
    const BandFrequencies frequencies = frequenciesOf(params);
    const bool* rasterOverride = band_GetDmrFlagPtr();
    params.rxFrequency = frequencies.rxHz;
    params.txFrequency = frequencies.txHz;
    params.bandwidth = frequencies.attribute;
    params.powerRow = powerRow();
    txPower_Watch(applyPower);
    params.onRaster = rf_IsFrequencyOnRaster(frequencies.rxHz);
    params.rasterOverride = rasterOverride ? *rasterOverride : params.onRaster;
    dmrHook_Run();
    dmrMac_StartChannel(params);
}

void dmrChan_Stop() {
    dmrHook_Run();
    dmrMac_StopChannel();
}

void dmrChan_AddTimeslot(uint16_t slots) { dmrMac_AddTimeslot(slots); }

void dmrChan_RemoveTimeslot(uint16_t channelWord) {
    if ((channelWord & DMR_SLOTS) == (self.hookChannelWord & DMR_SLOTS)) dmrHook_Run();
    dmrMac_RemoveTimeslot(channelWord);
}
