#include "dmr/control/dmrControl.h"

#include "dmr/control/dmrAuth.h"
#include "dmr/control/dmrBcast.h"
#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrStun.h"
#include "dmr/formats/dmrCodes.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/syscheck.h"

namespace {

constinit struct {
    bool hasOffsetTiming;  // the radio only listens to such a control channel
    uint8_t slotsTaken;    // of the uplink
} self{};

void onAloha(const DmrMsg& message, uint16_t channelWord) {
    const DmrAloha& aloha = dmrMsg_Fields<DmrAloha>(message);
    syscheck_OnIdentity(aloha.systemCode);
    if (syscheck_HearsAnother()) return;
    dmrSys_SetProtocolLevelFromVersion(aloha.version);
    self.hasOffsetTiming = aloha.offset && dmrSys_ProtocolLevel() > 2;
    dmrReg_SetRequired(aloha.offset || aloha.registrationRequired);
    if (aloha.offset) dmrReg_OnOffsetTiming();
    if (!hunt_IsInCall()) {
        hunt_UpdateExcludedChannel(aloha.activeConnection, channelWord);
        if (!aloha.activeConnection) dmrHunt_ClearSiteNoticeAck();
    }
    dmrRa_OnAloha(message, channelWord);
    dmrCtl_SecondLink(channelWord, aloha.bit18);
    dmrHunt_SendSiteNotice();
}

void onAhoy(const DmrMsg& message) {
    const uint32_t source = dmrMsg_Fields<DmrAhoy>(message).source;
    if (source == DMR_GATEWAY_STUN) dmrStun_OnStunAhoy(message);
    if (source == DMR_GATEWAY_KILL) dmrStun_OnKillAhoy(message);
}

void onOrder(const DmrMsg& message) {
    if (message.kind == DMR_C_AHOY) onAhoy(message);
    if (message.kind == DMR_C_ACKD) dmrStun_OnAnswer(message);
    const bool isMove = message.kind == DMR_C_MOVE || message.kind == DMR_C_MOVE_MBC;
    const bool isMeant =
        message.destMatch & (DMR_MATCH_UNIT | DMR_MATCH_EVERY_RADIO | DMR_MATCH_SPECIAL);
    if (isMove && isMeant && !hunt_IsInCall() && !hunt_IsInService())
        dmrCtl_OnMove(dmrMsg_Fields<DmrMove>(message));
}

bool hasToBeAnswered(const DmrMsg& message) {
    if (message.kind == DMR_C_AHOY) return !dmrMsg_Fields<DmrAhoy>(message).isGroup;
    return message.kind == DMR_C_UDTHD && !dmrMsg_Fields<DmrUdt>(message).isGroup;
}

// The uplink belongs to whoever is asked until he has answered: that takes him two timeslots.
bool isUplinkFree(const DmrMsg& message) {
    if (hasToBeAnswered(message)) self.slotsTaken = 2;
    if (self.slotsTaken == 0) return true;
    self.slotsTaken--;
    return false;
}

}  // namespace

void dmrCtl_OnControlMessage(uint16_t channelWord, DmrPduKind kind, const DmrMsg& message) {
    if (kind == DMR_PDU_USBD || channelWord != hunt_GetCurrentChannel()) return;
    if (message.kind == DMR_C_ALOHA) {
        onAloha(message, channelWord);
    } else if (message.kind == DMR_C_BCAST) {
        dmrBcast_OnAnnouncement(dmrMsg_Fields<DmrBroadcast>(message));
    } else if (!self.hasOffsetTiming && !dmrHunt_OnlyLooks()) {
        onOrder(message);
    }
    if (isUplinkFree(message)) dmrRa_OnControlPdu();

    const HuntState state = hunt_GetState();
    if (state == HUNT_IN_SERVICE) {
        if (message.kind == DMR_C_AHOY) dmrAuth_OnAhoy(message);
    } else if (state == HUNT_REGISTERS || state == HUNT_DEREGISTERS) {
        if (message.destMatch & DMR_MATCH_UNIT) dmrReg_OnMessage(message);
    }
}
