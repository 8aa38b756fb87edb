#include "dmr/conventional/dmrConvGateway.h"

#include <string_view>
#include <utility>

#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvTx.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint8_t FORMAT_BCD = 1;
constexpr uint8_t RELEASES = 4;

enum State : uint8_t { IDLE, DIALS, AWAITS_CALL, RELEASING };

void onNoCall(TimeoutHolder*);

constinit struct {
    State state;
    uint8_t releasesSent;
    TimeoutHolder answer{.callback = onNoCall};
} self{};

void finish(TxRefusal failure) {
    dmrConv_GatewayStop();
    dmrConv_ServiceAborted(failure);
}

void onNoCall(TimeoutHolder*) { finish(TX_FAILED_NO_ANSWER); }

void dmrConv_OnDigitsSent(DmrJobResult result) {
    if (self.state != DIALS) return;
    if (result == DMR_JOB_NO_ACCESS) return finish(TX_FAILED_NO_REPEATER);
    if (result == DMR_JOB_PEER_FULL) return finish(TX_FAILED_REJECTED);
    if (result != DMR_JOB_DONE) return finish(TX_FAILED_NO_ANSWER);
    self.state = AWAITS_CALL;
    baseLib_TimeoutArm(&self.answer, dmrConv_GetConfig().responseTimeoutMs);
}

void sendNextRelease(const DmrJobEnd&) {
    if (self.state != RELEASING) return;
    if (self.releasesSent++ == RELEASES) return finish(TX_NO_OBJECTION);
    const uint32_t gateway = dmrConv_GetConfig().gatewayAddress;
    DmrMaint release{dmrConv_AddressedTo(gateway), 0};
    release.fid = DMR_GATEWAY_FID;
    dmrConv_Answer(dmrConv_Build(DMR_P_MAINT, release), gateway, sendNextRelease);
}

}  // namespace

bool dmrConv_SendDigits(const char* digits) {
    constexpr std::string_view codes = "0123456789*#";
    constexpr uint16_t BITS = 4;
    uint8_t octets[DMR_MOST_DIGITS / 2]{};
    uint16_t count = 0;
    for (const char digit : std::string_view(digits).substr(0, DMR_MOST_DIGITS)) {
        const size_t code = codes.find(digit);
        if (code == codes.npos) return false;
        baseLib_BitFieldWrite({static_cast<uint16_t>(BITS * count++), BITS}, code, octets);
    }
    if (count == 0) return false;
    const bool accepted = dmrConv_Transmit(
        {.kind = DMR_PDU_DEFINED_DATA,
         .destination = dmrConv_GetConfig().gatewayAddress,
         .pdu = baseLib_BufChainNewCopy(octets, (count + 1) / 2),
         .params = {.ddFormat = FORMAT_BCD, .lastOctetBits = count % 2 ? uint8_t{4} : uint8_t{8}},
         .done = dmrConv_OnDigitsSent});
    if (accepted) self.state = DIALS;
    return accepted;
}

// A text may be under way beside the call.
void dmrConv_SendRelease() {
    dmrConv_MakeWay();
    self.state = RELEASING;
    self.releasesSent = 0;
    sendNextRelease({});
}

void dmrConv_GatewayStop() {
    self.state = IDLE;
    baseLib_TimeoutCancel(&self.answer);
}

void dmrConv_GatewayCallArrived() {
    if (self.state == AWAITS_CALL) finish(TX_NO_OBJECTION);
}
void dmrConv_OnGatewayRefusal(const DmrNack& nack) {
    if (self.state == AWAITS_CALL && nack.serviceType == DMR_OPCODE_DIGITS) {
        finish(TX_FAILED_REJECTED);
    }
}
