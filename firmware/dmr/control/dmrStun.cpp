#include "dmr/control/dmrStun.h"

#include <optional>

#include "dmr/control/dmrAuth.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/formats/dmrCodes.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

void onNoResponse(TimeoutHolder*) { dmrStun_Reset(); }

constinit struct {
    std::optional<StunWord> command;  // only while the site owes the response to the challenge
    uint32_t challenge;
    TimeoutHolder response{.callback = onNoResponse};
} self{};

// Early systems carry the two numbers in other fields, and answer from a gateway of their own.
bool hasEarlyFormat() { return dmrSys_ProtocolLevel() <= 1; }

void dmrStun_SendAck(DmrReason reason, DmrGateway gateway) {
    dmrSig_Acknowledge(DMR_C_ACKU, reason, gateway, dmrSig_IgnoreResult);
}

void challengeSite(StunWord command) {
    self.command = command;
    self.challenge = baseLib_Random(DMR_HIGHEST_CHALLENGE + 1);
    DmrAckvit ackvit{{{}, self.challenge, hunt_GetOwnTrunkAddress().value},
                     command == STUN_WORD_REVIVE};
    if (hasEarlyFormat()) {
        ackvit.target = DMR_GATEWAY_AUTHENTICATION;
        ackvit.source = self.challenge;
    }
    dmrSig_Send(hunt_GetCurrentChannel(), DMR_C_ACKVIT, ackvit, dmrSig_AsAnswer(),
                dmrSig_IgnoreResult);
    baseLib_TimeoutArm(&self.response, dmrRa_ResponseWaitMs());
}

std::optional<uint32_t> responseIn(const DmrMsg& message) {
    const DmrAck& ack = dmrMsg_Fields<DmrAck>(message);
    if (hasEarlyFormat()) {
        if (ack.source != DMR_GATEWAY_AUTHENTICATION) return {};
        return ack.reasonCode == DMR_REASON_SITE_ACCEPTED ? std::optional(ack.target)
                                                          : std::nullopt;
    }
    if (!(message.destMatch & DMR_MATCH_UNIT)) return {};
    return ack.reasonCode == DMR_REASON_SITE_AUTHENTICATION ? std::optional(ack.source)
                                                            : std::nullopt;
}

}  // namespace

void dmrStun_OnStunAhoy(const DmrMsg& message) {
    if (!(message.destMatch & DMR_MATCH_UNIT)) return;
    dmrStun_Reset();
    const DmrAhoy& ahoy = dmrMsg_Fields<DmrAhoy>(message);
    if (ahoy.serviceOptions > 1) {
        sysErr_Record(160, ahoy.serviceOptions);
        return dmrStun_SendAck(DMR_REASON_NOT_SUPPORTED, DMR_GATEWAY_STUN);
    }
    // Controllers differ in where they say it.
    const bool revives = ahoy.serviceOptions == 1 || ahoy.serviceKindFlag;
    const StunWord command = revives ? STUN_WORD_REVIVE : STUN_WORD_STUN;
    if (command == STUN_WORD_STUN && !dmrTrunkCfg_ObeysStun()) {
        return dmrStun_SendAck(DMR_REASON_NOT_SUPPORTED, DMR_GATEWAY_STUN);
    }
    if (dmrTrunkCfg_SiteMustProveItself()) return challengeSite(command);
    dmrStun_SendAck(DMR_REASON_ACCEPTED, DMR_GATEWAY_STUN);
    hunt_SendCallMgrWordA(command);
}

void dmrStun_OnKillAhoy(const DmrMsg& message) {
    if (!(message.destMatch & DMR_MATCH_UNIT)) return;
    dmrStun_SendAck(DMR_REASON_NOT_SUPPORTED, DMR_GATEWAY_KILL);
    dmrStun_Reset();
}

void dmrStun_OnAnswer(const DmrMsg& message) {
    const std::optional<uint32_t> response = responseIn(message);
    if (!self.command || !response) return;
    const bool isGenuine = dmrAuth_CheckResponse(self.challenge, *response);
    dmrStun_SendAck(isGenuine ? DMR_REASON_ACCEPTED : DMR_REASON_REFUSED,
                    hasEarlyFormat() ? DMR_GATEWAY_AUTHENTICATION : DMR_GATEWAY_STUN);
    if (isGenuine) hunt_SendCallMgrWordA(*self.command);
    dmrStun_Reset();
}

void dmrStun_Reset() {
    self.command.reset();
    baseLib_TimeoutCancel(&self.response);
}
