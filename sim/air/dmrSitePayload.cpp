#include "sim/air/dmrSitePayload.h"

#include <utility>

#include "sim/air/dmrSiteControl.h"
#include "sim/air/dmrSiteGateway.h"
#include "sim/air/dmrSitePosition.h"

namespace {

using Dmr = SiteDmr;

constexpr unsigned CARRIER = SITE_DMR_CONTROL_CARRIERS;
constexpr uint64_t TALKER_LOST_MS = 360 + 150;  // his next superframe is overdue
constexpr uint64_t BLOCK_LATE_MS = 90;
constexpr uint64_t LATE_ENTRY_MS = 1000, INTERRUPT_MS = 1500, ENDING_MS = 400, TAIL_MS = 500;
constexpr size_t MOST_REPEATED = 4;  // a radio's frames aren't in step with ours
constexpr unsigned CLEARS = 2;       // for each party
constexpr unsigned MOVING_GRANTS = 8;

struct Channel {
    std::vector<SiteBurst> repeated, own;
    uint64_t quietUntilMs;  // more of the radio's is to come: no fill
    uint32_t talker;
    uint64_t grantedMs, interruptsUntilMs;
    uint64_t toldOfHelpMs;
    std::vector<SiteBurst> clears;  // of its latest call
};

constinit struct {
    uint16_t secondChannel;
    Channel channels[SITE_DMR_PAYLOAD_CHANNELS];
    uint64_t keyedUntilMs;
    std::vector<SiteBurst> lastBursts;  // on the former control channel
} self{};

unsigned carrierOf(unsigned channel) { return channel == 0 ? dmrSiteControl_Carrier() : CARRIER; }

bool isGroup(const SiteCall& call) { return call.called.kind == SITE_GROUP; }

SiteBurst fillOf(const SiteCall& call) {
    constexpr uint32_t GROUP_VOICE = 0x00, UNIT_VOICE = 0x03, END_OF_DATA = 0x30;
    constexpr SiteField EMERGENCY{17, 1}, BROADCAST{21, 1}, TARGET{25, 24}, SOURCE{49, 24};
    constexpr SiteField DATA_GROUP{65, 1};
    uint8_t control[9] = {};
    if (call.service == SITE_DATA_CALL) {
        siteBits_Put(control, {{Dmr::OPCODE, END_OF_DATA},
                               {Dmr::UDT_TARGET, call.called.address},
                               {Dmr::UDT_SOURCE, call.caller},
                               {DATA_GROUP, isGroup(call)}});
    } else {
        siteBits_Put(control, {{Dmr::OPCODE, isGroup(call) ? GROUP_VOICE : UNIT_VOICE},
                               {EMERGENCY, call.isEmergency},
                               {BROADCAST, call.isBroadcast},
                               {TARGET, call.called.address},
                               {SOURCE, call.caller}});
    }
    return siteBurst_Make(SITE_TERMINATOR, control);
}

// The second block names the channel's frequencies, in steps of 125 Hz and as a radio sees them.
void appendFrequencies(SiteDmrMessage& grant, uint32_t channel) {
    constexpr SiteField LAST{97, 1}, OPCODE{99, 6}, COLOUR_CODE{109, 4}, CHANNEL{119, 12};
    constexpr SiteField SENDS_MHZ{131, 10}, SENDS{141, 13}, HEARS_MHZ{154, 10}, HEARS{164, 13};
    const uint32_t hearsHz = Dmr::hzOf(channel), sendsHz = hearsHz + Dmr::DUPLEX_HZ;
    grant.type = SITE_MBC_HEADER;
    grant.octets.resize(2 * Dmr::BLOCK);
    siteBits_Put(grant.octets, {{Dmr::LAST_BLOCK, 0},
                                {Dmr::CHANNEL, 0xFFF},
                                {LAST, 1},
                                {OPCODE, grant.get(Dmr::OPCODE)},
                                {COLOUR_CODE, Dmr::COLOUR_CODE},
                                {CHANNEL, channel},
                                {SENDS_MHZ, sendsHz / 1'000'000},
                                {SENDS, sendsHz % 1'000'000 / 125},
                                {HEARS_MHZ, hearsHz / 1'000'000},
                                {HEARS, hearsHz % 1'000'000 / 125}});
}

// --- What a timeslot holds

// Colleagues who talked elsewhere must still learn who needs help.
void inviteLateEntry(unsigned index, const SiteCall& call) {
    Channel& channel = self.channels[index];
    const bool invites = dmrSiteControl_Habits().lateEntry;
    if (!(invites || call.isEmergency) || !isGroup(call) || call.service != SITE_SPEECH_CALL ||
        site_Ms() - std::max(channel.grantedMs, call.grantedMs) < LATE_ENTRY_MS) {
        return;
    }
    channel.grantedMs = site_Ms();
    const SiteDmrMessage grant = dmrSitePayload_Grant(siteExchange_Invitation(call), true);
    dmrSiteControl_Tell(grant);
    if (!invites || site_Ms() < channel.quietUntilMs) return;  // it would end the speech
    for (const SiteBurst& burst : dmrSiteBlocks_Bursts(grant)) channel.own.push_back(burst);
}

bool callsForHelp(const SiteCall& call) {
    return call.isEmergency && isGroup(call) && call.service == SITE_SPEECH_CALL;
}

// Those in another call are told between the overs there.
void tellOfHelp(Channel& channel) {
    const uint64_t now = site_Ms();
    if (now < channel.quietUntilMs || now - channel.toldOfHelpMs < LATE_ENTRY_MS) return;
    for (unsigned other = 0; other < SITE_DMR_PAYLOAD_CHANNELS; other++) {
        const SiteCallRef call = siteExchange_CallOn(other);
        if (!call || !callsForHelp(*call)) continue;
        channel.toldOfHelpMs = now;
        const SiteDmrMessage grant = dmrSitePayload_Grant(siteExchange_Invitation(*call), true);
        for (const SiteBurst& burst : dmrSiteBlocks_Bursts(grant)) channel.own.push_back(burst);
    }
}

std::optional<SiteBurst> nextBurst(unsigned index) {
    Channel& channel = self.channels[index];
    const SiteCallRef call = siteExchange_CallOn(index);
    if (call) inviteLateEntry(index, *call);
    if (call && !call->isEmergency) tellOfHelp(channel);
    if (!channel.own.empty()) {
        dmrSiteBlocks_Trace(dmrSitePayload_TimeslotOf(index), SITE_SENT, channel.own.front());
        return site_TakeFirst(channel.own);
    }
    if (!call && index == 0 && dmrSiteControl_Habits().secondSlot) {
        return dmrSiteBlocks_Bursts(dmrSiteControl_Neighbour()).front();
    }
    if (!call) return siteBurst_Idle();
    if (channel.repeated.empty()) {
        if (site_Ms() < channel.quietUntilMs) return std::nullopt;
        return fillOf(*call);
    }
    const SiteBurst burst = site_TakeFirst(channel.repeated);
    channel.quietUntilMs = site_Ms();
    if (siteBurst_IsTalking(burst)) channel.quietUntilMs += TALKER_LOST_MS;
    if (siteBurst_IsOfPacket(burst)) channel.quietUntilMs += BLOCK_LATE_MS;
    return burst;
}

// A talker listens in the other timeslot.
void sendCease(unsigned carrier, uint8_t slot) {
    constexpr uint8_t CEASE[] = {0x48, 0x20};
    dmrSiteBlocks_Send(carrier, slot, siteBurst_Make(SITE_REVERSE_CHANNEL, CEASE));
}

bool isSecondCarrierNeeded() {
    for (unsigned index = 1; index < SITE_DMR_PAYLOAD_CHANNELS; index++) {
        if (siteExchange_CallOn(index) || !self.channels[index].own.empty()) {
            self.keyedUntilMs = site_Ms() + TAIL_MS;
        }
    }
    return site_Ms() < self.keyedUntilMs;
}

// --- What is heard

void followTalker(unsigned index, const SiteBurst& burst) {
    Channel& channel = self.channels[index];
    if (siteBurst_NamesCall(burst)) {
        const uint32_t talker = siteBurst_Address(burst, 6);
        const bool isNext = std::exchange(channel.talker, talker) != talker;
        if (isNext) channel.interruptsUntilMs = 0;  // it was the one before him
    }
    if (burst.type == SITE_TERMINATOR) channel.interruptsUntilMs = 0;
    if (burst.type != SITE_SPEECH) return;
    if (const auto position = dmrSitePosition_OfSpeech(burst)) {
        site_Trace(dmrSiteBlocks_NameOf(dmrSitePayload_TimeslotOf(index)), SITE_NOTE,
                   dmrSiteBlocks_NameOf(channel.talker) + " talks, " + *position);
    }
}

}  // namespace

void dmrSitePayload_Start(uint16_t secondChannel) {
    self.secondChannel = secondChannel;
    dmrSiteBlocks_Tune(CARRIER, secondChannel);
}

void dmrSitePayload_Beat(uint8_t slot) {
    const bool isKeyed = isSecondCarrierNeeded();
    site_Key(CARRIER, isKeyed ? AIR_DMR : AIR_SILENCE);
    const unsigned formerCarrier = 1 - dmrSiteControl_Carrier();
    if (slot == 0 && !self.lastBursts.empty()) {
        sendCease(formerCarrier, slot);
    } else if (!self.lastBursts.empty()) {
        dmrSiteBlocks_Send(formerCarrier, slot, site_TakeFirst(self.lastBursts));
    }
    for (unsigned index = 0; index < (isKeyed ? SITE_DMR_PAYLOAD_CHANNELS : 1); index++) {
        if (dmrSitePayload_TimeslotOf(index).slot != slot) {
            if (site_Ms() < self.channels[index].interruptsUntilMs)
                sendCease(carrierOf(index), slot);
        } else if (const auto burst = nextBurst(index)) {
            dmrSiteBlocks_Send(carrierOf(index), slot, *burst);
        }
    }
}

void dmrSitePayload_Hear(unsigned carrier, const SiteBurst& burst, bool isClear) {
    const unsigned index = carrier == CARRIER ? 1u + burst.slot : 0;
    Channel& channel = self.channels[index];
    if (!dmrSiteBlocks_Accepts(dmrSitePayload_TimeslotOf(index), burst, isClear)) return;
    dmrSiteBlocks_Trace(dmrSitePayload_TimeslotOf(index), SITE_HEARD, burst);
    followTalker(index, burst);
    siteExchange_NoteTransmission(index);
    const bool isControl = burst.type == SITE_CSBK;
    const uint32_t opcode = siteBurst_Opcode(burst);
    if (!siteExchange_CallOn(index)) {  // he may have sent while his call was cleared
        if (burst.type == SITE_TERMINATOR) {
            if (channel.own.empty()) channel.own = channel.clears;
        } else if (!isControl) {
            channel.interruptsUntilMs = site_Ms() + ENDING_MS;
        }
    } else if (isControl && opcode == Dmr::P_MAINT) {
        siteExchange_Disconnect(index, siteBurst_Address(burst, 7));
    } else if (!isControl && dmrSiteGateway_Has(index)) {
        dmrSiteGateway_Hear(index, burst);
    } else if (burst.type != SITE_IDLE && !(isControl && opcode == Dmr::P_ACKU) &&
               channel.repeated.size() < MOST_REPEATED) {
        channel.repeated.push_back(burst);
    }
}

SiteTimeslot dmrSitePayload_TimeslotOf(unsigned channel) {
    if (channel == 0) return {dmrSiteControl_Channel(), 1};
    return {self.secondChannel, static_cast<uint8_t>(channel - 1)};
}

SiteDmrMessage dmrSitePayload_Grant(const SiteCall& call, bool isLateEntry) {
    const SiteTimeslot timeslot = dmrSitePayload_TimeslotOf(call.channel);
    Dmr::Opcode opcode = isGroup(call) ? Dmr::TV_GRANT : Dmr::PV_GRANT;
    if (call.isBroadcast) opcode = Dmr::BTV_GRANT;
    if (call.service == SITE_DATA_CALL) opcode = isGroup(call) ? Dmr::TD_GRANT : Dmr::PD_GRANT;
    const bool tellsOfHelp = call.isEmergency && !dmrSiteControl_Habits().plainGrants;
    SiteDmrMessage grant = dmrSiteBlocks_Csbk(opcode, {{Dmr::CHANNEL, timeslot.channel},
                                                       {Dmr::TIMESLOT, timeslot.slot},
                                                       {Dmr::LATE_ENTRY, isLateEntry},
                                                       {Dmr::GRANT_EMERGENCY, tellsOfHelp},
                                                       {Dmr::TARGET, call.called.address},
                                                       {Dmr::SOURCE, call.caller}});
    if (dmrSiteControl_Habits().frequencies) appendFrequencies(grant, timeslot.channel);
    return grant;
}

void dmrSitePayload_Begin(unsigned channel) { self.channels[channel].interruptsUntilMs = 0; }

void dmrSitePayload_Clear(const SiteCall& call) {
    Channel& channel = self.channels[call.channel];
    const bool isTalking = site_Ms() < channel.quietUntilMs;
    channel = {
        .talker = channel.talker,
        .interruptsUntilMs = isTalking ? site_Ms() + INTERRUPT_MS : channel.interruptsUntilMs};
    const bool clearsAll = dmrSiteControl_Habits().clearsAll;
    for (unsigned i = 0; i < 2 * CLEARS; i++) {
        const uint32_t party = isGroup(call) || i % 2 == 0 ? call.called.address : call.caller;
        const SiteDmrMessage clear = dmrSiteBlocks_Csbk(
            Dmr::P_CLEAR, {{Dmr::CHANNEL, clearsAll ? 0u : dmrSiteControl_Channel()},
                           {Dmr::CLEARS_GROUP, isGroup(call) && !clearsAll},
                           {Dmr::TARGET, clearsAll ? Dmr::ALLMSI : party},
                           {Dmr::SOURCE, Dmr::TSI}});
        channel.clears.push_back(dmrSiteBlocks_Bursts(clear).front());
    }
    channel.own = channel.clears;
}

void dmrSitePayload_Leave(SiteTimeslot former) {
    const SiteCallRef call = siteExchange_CallOn(0);
    if (call && call->service == SITE_SPEECH_CALL) {
        const SiteDmrMessage grant = dmrSitePayload_Grant(*call, false);
        for (unsigned i = 0; i < MOVING_GRANTS; i++) {
            for (const SiteBurst& burst : dmrSiteBlocks_Bursts(grant))
                self.lastBursts.push_back(burst);
        }
        dmrSiteBlocks_Trace(former, SITE_SENT, grant);
        return;
    }
    siteExchange_Clear(0);
    self.lastBursts = std::exchange(self.channels[0].own, {});
    for (const SiteBurst& burst : self.lastBursts) dmrSiteBlocks_Trace(former, SITE_SENT, burst);
}

void dmrSitePayload_Interrupt(unsigned channel) {
    site_Trace(dmrSiteBlocks_NameOf(dmrSitePayload_TimeslotOf(channel)), SITE_SENT,
               "RC      cease transmission  48 20");
    self.channels[channel].interruptsUntilMs = site_Ms() + INTERRUPT_MS;
}

void dmrSitePayload_Send(unsigned channel, const SiteBurst& burst) {
    self.channels[channel].own.push_back(burst);
}

bool dmrSitePayload_IsSending(unsigned channel) { return !self.channels[channel].own.empty(); }
