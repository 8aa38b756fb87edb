#include "dmr/control/dmrUplink.h"

#include <utility>

#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "platform/osMsg.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr int ERROR_NOBODY_WAITS = 356;

constinit struct {
    DmrSigDone accessDone;  // null: no request is under way
    bool sends;
    DmrSigDone sendDone;
} self{};

void deliver(DmrSigResult result, DmrSigDone done) { done(result); }

// Later, so that no completion runs inside its own request.
void dmrRaReq_PostResult(DmrSigResult result, DmrSigDone done) {
    if (done) osMsg_Call<deliver>(TASK_ID_CP, result, done);
}

void onAccessDone(DmrSigResult result) {
    if (const DmrSigDone done = std::exchange(self.accessDone, nullptr)) return done(result);
    sysErr_Record(ERROR_NOBODY_WAITS, result);
}

void onSent(DmrSigResult result) {
    self.sends = false;
    if (const DmrSigDone done = std::exchange(self.sendDone, nullptr)) done(result);
}

template <class Fields>
void send(uint16_t channelWord, DmrMsgKind kind, const Fields& fields, const DmrSigOptions& options,
          DmrSigDone done) {
    if (std::exchange(self.sends, true)) return dmrRaReq_PostResult(DMR_UPLINK_BUSY, done);
    self.sendDone = done;
    dmrSig_Send(channelWord, kind, fields, options, onSent);
}

}  // namespace

void dmrRaReq_Open() {
    self = {};
    dmrRa_Open(DMR_RA_CALLS);
}
void dmrRaReq_Close() {
    dmrRaReq_Cancel();
    self.sendDone = nullptr;
    dmrRa_Close(DMR_RA_CALLS);
}

void dmrRaReq_Submit(const DmrRandRequest& request, DmrSigDone done) {
    if (!done) sysErr_FatalStop(request.serviceKind);
    if (self.accessDone) return dmrRaReq_PostResult(DMR_RA_BUSY, done);
    self.accessDone = done;
    const DmrSigResult result = dmrRa_Start(request, onAccessDone, DMR_RA_CALLS);
    if (result != DMR_RA_STARTED) onAccessDone(result);
}
bool dmrRaReq_IsUnsent() { return dmrRa_IsUnsent(DMR_RA_CALLS); }
void dmrRaReq_ValidResponse() {
    if (self.accessDone && !dmrRaReq_IsUnsent()) dmrRa_OnValidResponse(DMR_RA_CALLS);
}
void dmrRaReq_Cancel() {
    if (std::exchange(self.accessDone, nullptr)) dmrRa_Abort(DMR_RA_CALLS);
}

// The site's part of the system code goes along, so that a neighbour doesn't take the answer.
DmrAck dmrRaReq_Answer(uint8_t reason, uint32_t address) {
    DmrAck ack{};
    ack.target = address;
    ack.source = hunt_GetOwnTrunkAddress().value;
    ack.responseInfo = hunt_GetCurrentSystemNumber() >> 2 & 0x3F;
    ack.reasonCode = reason;
    return ack;
}

void dmrRaReq_SendAckControl(uint8_t reason, uint32_t address, uint8_t responseInfo) {
    DmrAck ack = dmrRaReq_Answer(reason, address);
    ack.responseInfo = responseInfo;
    send(hunt_GetCurrentChannel(), DMR_C_ACKU, ack, dmrSig_AsAnswer(), nullptr);
}
void dmrRaReq_AnswerWithSystem(uint8_t reason, uint32_t address, DmrSigDone done) {
    send(hunt_GetCurrentChannel(), DMR_C_ACKU, dmrRaReq_Answer(reason, address), dmrSig_AsAnswer(),
         done);
}
void dmrRaReq_AnswerOnChannel(uint8_t reason, uint32_t address, uint16_t channelWord) {
    send(channelWord, DMR_C_ACKU, dmrRaReq_Answer(reason, address), dmrSig_AsAnswer(), nullptr);
}

void dmrRaReq_SendUdtHeader(const DmrUdt& item) {
    send(hunt_GetCurrentChannel(), DMR_C_UDTHU, item, dmrSig_AsAnswer(), nullptr);
}
void dmrRaReq_SendKind45(const DmrUsbd& data, uint16_t channelWord) {
    send(channelWord, DMR_USBD, data, dmrSig_AsAnswer(), nullptr);
}

void dmrRaReq_SendAck(uint8_t reason, uint32_t address) {
    send(hunt_GetCurrentChannel(), DMR_P_ACKU, dmrRaReq_Answer(reason, address), {.atOnce = true},
         nullptr);
}

void dmrRaReq_SendDisconnect(bool isOwnCall, DmrSigDone done) {
    DmrMaint disconnect{};
    disconnect.target = DMR_GATEWAY_SITE;
    disconnect.source = hunt_GetOwnTrunkAddress().value;
    const uint8_t count =
        isOwnCall ? dmrTrunkCfg_DisconnectRepeatsOwn() : dmrTrunkCfg_DisconnectRepeats();
    send(hunt_GetCurrentChannel(), DMR_P_MAINT, disconnect, {.sendCount = count}, done);
}
