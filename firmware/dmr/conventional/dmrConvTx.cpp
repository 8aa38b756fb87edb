#include "dmr/conventional/dmrConvTx.h"

#include <algorithm>
#include <utility>

#include "dmr/conventional/dmrAccess.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvVoice.h"
#include "platform/osHeap.h"
#include "rf/transmitter/txSupervision.h"

namespace {

constexpr uint8_t FIRST_PREAMBLES_DIRECT = 4, FIRST_PREAMBLES_REPEATER = 2;

constinit struct {
    std::optional<DmrConvTransmission> held;
    uint32_t number;
    uint16_t job;  // 0: the MAC doesn't have it yet
} self{};

bool dmrConv_TransmitAllowed(bool force) { return force || dmrConv_IsFreeForUs(); }

void tell(void (*done)(DmrJobResult result), DmrJobResult result) {
    if (done) done(result);
}

void tellExchange(DmrExchange* exchange, uint32_t number, DmrJobResult result) {
    dmrExchange_OnSent(*exchange, number, result);
}

// Its owner may submit the next one at once, and so hears of it when all is in order again.
void dmrConv_Complete(DmrJobResult result) {
    const DmrConvTransmission ended = *std::exchange(self.held, {});
    self.job = 0;
    baseLib_BufChainFreeAll(ended.pdu);
    osMsg_Call<tell>(TASK_ID_CP, ended.done, result);
    if (!ended.exchange) return;
    osMsg_Call<tellExchange>(TASK_ID_CP, ended.exchange, self.number, result);
}

void cancel(DmrJobResult result) {
    if (self.job != 0) {
        dmrMac_CancelData(self.job, DMR_CANCEL_CHANNEL_BUSY);
    } else {
        dmrAccess_Cancel();
    }
    dmrConv_Complete(result);
}

void dmrConv_AttachPreamble(DmrConvTransmission& transmission) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    if (transmission.preambles == DMR_PREAMBLES_NONE || config.preambleCountData == 0) return;
    DmrTxParams& params = transmission.params;
    const bool isCsbk = transmission.kind == DMR_PDU_CSBK;
    if (transmission.flags & DMR_DATA_CONFIRMED) {
        params.firstPreambleCount =
            dmrConv_IsDirect() ? FIRST_PREAMBLES_DIRECT : FIRST_PREAMBLES_REPEATER;
    }
    params.preambleCount = static_cast<uint8_t>(transmission.preambles == DMR_PREAMBLES_ALT
                                                    ? config.preambleCountAlt
                                                    : config.preambleCountData);
    params.preambleFollowing = isCsbk;
    const bool isGroup = transmission.flags & DMR_DATA_GROUP;
    params.preamble = dmrConv_Build(
        DMR_PREAMBLE, DmrPreamble{dmrConv_AddressedTo(transmission.destination), !isCsbk, isGroup});
}

void dmrConv_OnLinkDone(const DmrJobEnd& end) {
    if (end.id == self.job) dmrConv_Complete(end.result);
}

void dmrConv_TransmitNow() {
    if (txSup_IsBlocked()) return dmrConv_Complete(DMR_JOB_FAILED);
    DmrConvTransmission& transmission = *self.held;
    dmrConv_AttachPreamble(transmission);
    self.job = dmrMac_SendData({.channelWord = dmrConv_GetConfig().channelWord,
                                .kind = transmission.kind,
                                .flags = transmission.flags,
                                .destination = transmission.destination,
                                .payload = std::exchange(transmission.pdu, nullptr),
                                .params = transmission.params,
                                .done = dmrConv_OnLinkDone});
    if (self.job == 0) dmrConv_Complete(DMR_JOB_FAILED);
}

// The user may have begun to talk amid the probe: what it was for goes out behind his speech.
void dmrConv_OnAccessResult(DmrJobResult result) {
    if (result == DMR_JOB_DONE || dmrConv_VoiceActive()) {
        dmrConv_TransmitNow();
    } else {
        dmrConv_Complete(result);
    }
}

// The data of others are over soon: a packet that awaits its confirmation is then sent again.
void dmrConv_OnActivityChange() {
    if (!self.held || dmrConv_TransmitAllowed(self.held->force)) return;
    const bool goesOn = self.held->kind != DMR_PDU_CSBK && !dmrConv_VoiceActivity();
    if (!goesOn) cancel(DMR_JOB_CHANNEL_BUSY);
}

BufChainElement* chainOf(const DmrBlock& csbk) {
    return baseLib_BufChainNewCopy(csbk.data(), csbk.size());
}

}  // namespace

bool dmrConv_Transmit(const DmrConvTransmission& transmission) {
    const bool probes =
        dmrAccess_IsEnabled() && !transmission.force && transmission.kind != DMR_PDU_CSBK;
    const bool speechProbes = dmrAccess_IsBusy();
    if (!dmrConv_IsRunning() || self.held || !dmrConv_TransmitAllowed(transmission.force) ||
        (probes && speechProbes)) {
        baseLib_BufChainFreeAll(transmission.pdu);
        return false;
    }
    self.held = transmission;
    self.number++;
    if (transmission.exchange) transmission.exchange->transmission = self.number;
    if (probes) {
        dmrAccess_StartPreamble(dmrConv_GetConfig().channelWord,
                                transmission.flags & DMR_DATA_GROUP, transmission.destination,
                                dmrConv_OnAccessResult);
    } else {
        dmrConv_TransmitNow();
    }
    return true;
}

void dmrConv_Withdraw(const DmrExchange& exchange) {
    if (self.held && self.held->exchange == &exchange) cancel(DMR_JOB_CANCELLED);
}

void dmrConv_MakeWay() {
    if (self.held) cancel(DMR_JOB_CHANNEL_BUSY);
}

void dmrConv_SchedulerStart() { dmrConv_AddActivityListener(dmrConv_OnActivityChange); }
void dmrConv_SchedulerStop() {
    if (self.held) cancel(DMR_JOB_CANCELLED);
}

DmrBlock dmrConv_BuildFrom(DmrMsgKind kind, const void* fields, size_t size) {
    uint8_t* octets;
    if (dmrMsg_BuildFrom(kind, fields, size, &octets) != 1) sysErr_FatalStop(kind);
    DmrBlock block;
    std::copy_n(octets, block.size(), block.begin());
    osHeap_Free(octets);
    return block;
}

DmrAddressed dmrConv_AddressedTo(uint32_t target) {
    return {{}, target, dmrConv_GetConfig().ownAddress};
}

bool dmrConv_Ask(const DmrBlock& csbk, uint32_t target, bool force, DmrExchange& exchange) {
    return dmrConv_Transmit({.flags = DMR_DATA_RATE_1_2 | DMR_DATA_CONFIRMED,
                             .destination = target,
                             .pdu = chainOf(csbk),
                             .force = force,
                             .exchange = &exchange});
}

void dmrConv_Answer(const DmrBlock& csbk, uint32_t target, DmrJobDone done) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    const bool asks = self.held && self.held->kind == DMR_PDU_CSBK;
    const bool goesOut = dmrConv_IsRunning() && !asks &&
                         dmrMac_SendData({.channelWord = config.channelWord,
                                          .kind = DMR_PDU_CSBK,
                                          .flags = DMR_DATA_RATE_1_2,
                                          .destination = target,
                                          .payload = chainOf(csbk),
                                          .done = done}) != 0;
    if (!goesOut && done) done({config.channelWord, DMR_PDU_CSBK, 0, DMR_JOB_CANCELLED});
}
