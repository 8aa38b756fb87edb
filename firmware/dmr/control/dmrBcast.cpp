#include "dmr/control/dmrBcast.h"

#include <algorithm>

#include "data/map27Link.h"
#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrSys.h"
#include "dmr/formats/dmrCodes.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntList.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/syscheck.h"
#include "trunking/hunting/vnCheck.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t windowsMs[16] = {
    0,       500,     1000,      2000,      5000,       10'000,     20'000,      30'000,
    100'000, 300'000, 1'000'000, 3'000'000, 10'000'000, 30'000'000, 100'000'000, 200'000'000};
constexpr uint32_t SHORTEST_WAIT_MS = 20;
constexpr uint32_t NEXT_TRY_MS = 1000;

// A call timer's code: 0 leaves the limit to the radio, the highest one sets none, and those
// between count in steps that grow.
struct TimerSteps {
    uint16_t lastCode;
    uint16_t seconds;  // a step
    uint16_t lessSeconds;
};
struct TimerCoding {
    uint16_t unlimited;
    uint16_t earlySeconds;  // the one step of protocol level 0
    std::span<const TimerSteps> steps;
};
constexpr TimerSteps emergencySteps[] = {{10, 1, 0},    {20, 5, 40},    {28, 15, 240},
                                         {40, 30, 660}, {51, 60, 1860}, {62, 300, 14100}};
constexpr TimerSteps packetSteps[] = {{5, 1, 0},     {10, 5, 20},   {12, 15, 120},
                                      {20, 30, 300}, {25, 60, 900}, {30, 300, 6900}};
constexpr TimerSteps speechSteps[] = {{59, 1, 0}, {107, 5, 240}, {138, 30, 2940}, {4094, 60, 7080}};
constexpr TimerCoding emergencyTimer{511, 30, emergencySteps};
constexpr TimerCoding packetTimer{31, 5, packetSteps};
constexpr TimerCoding speechTimer{4095, 10, speechSteps};

enum MassRegistration : uint8_t { NONE, AWAITS_MOMENT, AWAITS_END };

void onMassTimer(TimeoutHolder*);

constinit struct {
    MassRegistration mass;
    uint32_t remainingMs;  // of the window, when the timer has run
    TimeoutHolder timer{.callback = onMassTimer};
} self{};

uint32_t secondsOf(uint16_t code, const TimerCoding& coding) {
    constexpr uint32_t OWN_LIMIT = 0xFFFF, NO_LIMIT = 0;
    if (code == 0) return OWN_LIMIT;
    if (code == coding.unlimited) return NO_LIMIT;
    if (dmrSys_ProtocolLevel() == 0) return uint32_t{code} * coding.earlySeconds;
    for (const TimerSteps& steps : coding.steps) {
        if (code <= steps.lastCode) return uint32_t{code} * steps.seconds - steps.lessSeconds;
    }
    return NO_LIMIT;
}

void onTimers(const DmrBroadcast& timers) {
    hunt_SendCallMgrQuery(
        {secondsOf(timers.timerA, emergencyTimer), secondsOf(timers.timerB, packetTimer),
         secondsOf(timers.timerC, speechTimer), secondsOf(timers.timerD, speechTimer)});
}

// The maker's form has a threshold and a margin where the standard has two priorities.
void onVoteNow(const DmrBroadcast& advice) {
    if (!hunt_MovesInService()) return;
    const bool isMakers = advice.fid == DMR_MAKER_FID;
    dmrHunt_RestartSiteTimer();
    HuntAdjacentReport neighbour{advice.channel, false, advice.valueA, advice.valueB};
    if (isMakers) neighbour.siteInfo = neighbour.adjacentInfo = 0;
    hunt_PostAdjacentChannel(neighbour);
    if (!vn_IsCandidateAcceptable(advice.channel, advice.siteCode)) return;
    const auto vote = isMakers ? hunt_RequestVnCheckB : hunt_RequestVnCheckA;
    vote(advice.channel, advice.siteCode, advice.valueA, advice.valueB);
}

// --- Mass registration: each radio at a moment of its own

void dmrBcast_StartMassRegistration(uint8_t window) {
    if (window == 0) return dmrBcast_CancelMassRegistration();
    if (self.mass != NONE) return;
    const uint32_t delayMs = std::max(baseLib_Random(windowsMs[window] + 1), SHORTEST_WAIT_MS);
    self.mass = AWAITS_MOMENT;
    self.remainingMs = windowsMs[window] - delayMs;
    baseLib_TimeoutArm(&self.timer, delayMs);
}

void onMassTimer(TimeoutHolder*) {
    if (self.mass == AWAITS_END) return dmrBcast_CancelMassRegistration();
    if (hunt_IsInCall() || hunt_GetState() != HUNT_IN_SERVICE) {
        self.remainingMs -= std::min(self.remainingMs, NEXT_TRY_MS);
        return baseLib_TimeoutArm(&self.timer, NEXT_TRY_MS);
    }
    self.mass = AWAITS_END;
    baseLib_TimeoutArm(&self.timer, std::max(self.remainingMs, SHORTEST_WAIT_MS));
    hunt_ResetPersistProtocol();
    hunt_OnForceReg(hunt_GetCurrentSystemNumber(), REGISTRATION_ON_DEMAND);
}

void onMassRegistration(const DmrBroadcast& demand) {
    const uint8_t match = dmrMsg_FilterAddress({.address = demand.msAddress,
                                                .kind = DMR_ADDRESS_UNIT,
                                                .isDestination = true,
                                                .significantBits = demand.alohaMask});
    if (!(match & (DMR_MATCH_UNIT | DMR_MATCH_EVERY_RADIO))) return;
    dmrHunt_ClearSiteNoticeAck();
    dmrBcast_StartMassRegistration(demand.registrationWindow);
}

// A terminal that stands in for the air may name any channel.
void recordUnknownChannel(int code, uint16_t channel) {
    if (!map27_ConfigFlagEnabled()) sysErr_Record(code, channel);
}

}  // namespace

void dmrBcast_OnAnnouncement(const DmrBroadcast& announcement) {
    syscheck_OnIdentity(announcement.systemCode);
    dmrRa_SetBackoffIndex(announcement.backoff);
    dmrReg_SetRequired(announcement.registrationRequired);
    // What a site says while the radio only looks at it is not for this radio.
    if (!dmrSys_IsSameSite(announcement.systemCode, hunt_GetCurrentSystemNumber())) return;
    const uint32_t level = dmrSys_ProtocolLevel();
    switch (announcement.announcement) {
        case DMR_ANNOUNCES_TIMERS:
            return onTimers(announcement);
        case DMR_ANNOUNCES_VOTE:
            return onVoteNow(announcement);
        case DMR_ANNOUNCES_REGISTRATION:
            return onMassRegistration(announcement);
        case DMR_ANNOUNCES_NEIGHBOUR:
            if (level <= 1) return;
            return hunt_PostAdjacentChannel(
                {announcement.channel, false, announcement.valueA, announcement.valueB});
        case DMR_ANNOUNCES_7:  // the site's general parameters: how it wants to be told of groups
            if (level > 3) hunt_OverrideSendsGroups(announcement.flagB);
            return;
    }
}

void dmrBcast_OnSysParms(const DmrShortLc& parameters) {
    const bool ofControlChannel = parameters.slcKind == DMR_SLC_CONTROL_CHANNEL;
    if (ofControlChannel) dmrReg_SetRequired(parameters.registrationRequired);
    if (ofControlChannel || parameters.slcKind == DMR_SLC_PAYLOAD_CHANNEL) {
        syscheck_OnIdentity(parameters.systemCode);
    }
}

void dmrBcast_CancelMassRegistration() {
    self.mass = NONE;
    baseLib_TimeoutCancel(&self.timer);
}

void dmrCtl_OnMove(const DmrMove& move) {
    const uint16_t channel = move.channelNumber;
    if (!hunt_IsChannelInBandPlan(channel)) return recordUnknownChannel(84, channel);
    hunt_PostStoredChannel(channel);
    const HuntKind kind = hunt_GetKindForDmr();
    if (kind == HUNT_KIND_RESUMING || kind == HUNT_KIND_SINGLE || kind == HUNT_KIND_MOVE) {
        return dmrCtl_MoveToChannel(channel);
    }
    if (kind < HUNT_KIND_ADJACENT || kind > HUNT_KIND_VOTE) return;
    if (hunt_GetState() == HUNT_REGISTERS) return dmrReg_CancelForMove();
    dmrHunt_CheckCancel();
}

void dmrCtl_MoveFromMessage(const DmrMove& move) {
    if (hunt_IsChannelInBandPlan(move.channelNumber)) hunt_PostStoredChannel(move.channelNumber);
    dmrCtl_MoveToChannel(move.channelNumber);
}

void dmrCtl_MoveToChannel(uint16_t channel) {
    if (hunt_IsChannelInBandPlan(channel)) return hunt_SubmitHuntRequest(HUNT_KIND_MOVE, channel);
    recordUnknownChannel(52, channel);
    hunt_SubmitHuntRequest(HUNT_KIND_PREFERRED);
}
