#include "sim/air/mptSiteTraffic.h"

#include <algorithm>
#include <utility>

#include "sim/air/mptSiteCalls.h"
#include "sim/air/mptSiteControl.h"
#include "sim/dsp/earAndMouth.h"

namespace {

using Mpt = SiteMpt;

// Words before a sync word, in which a radio notices the carrier. A talker must not hear his own
// last message again, so what is repeated gets few.
constexpr size_t LEAD_OF_REPEATED = 2, LEAD_OF_OWN = 4;
constexpr unsigned TAIL_BEATS = 3;
constexpr unsigned CLEARS = 9;  // 0.7 s: a radio may miss some of them
constexpr size_t MOST_WAITING_WORDS = 256;
constexpr uint64_t LATE_ENTRY_MS = 2000;
constexpr uint64_t ARRIVAL_MS[] = {500, 1200};  // after a grant radios are here, also the late ones
constexpr uint64_t STRANGER_MS = 40'000;        // whoever has missed the end of his call stays 30 s

struct Timed {
    uint64_t atMs;
    SiteOctets message;
};

struct Channel {
    uint16_t number;
    bool isKeyed;
    unsigned quietBeats;
    std::vector<uint16_t> words;
    std::vector<Timed> own;  // waits for a gap in what is repeated
    SiteMptReceiver receiver;
    uint64_t invitedMs;
    uint64_t clearedMs;
    std::vector<uint32_t> parties;  // of the latest call
    std::optional<Timed> remark;    // who may stay; waits for a talker, whom strangers would hear
};

constinit struct { Channel channels[SITE_MPT_TRAFFIC_CHANNELS]; } self{};

unsigned carrierOf(unsigned channel) { return SITE_MPT_CONTROL_CARRIERS + channel; }

void key(unsigned index, size_t lead) {
    Channel& channel = self.channels[index];
    channel.quietBeats = 0;
    if (channel.isKeyed) return;
    channel.isKeyed = true;
    channel.words.assign(lead, Mpt::PREAMBLE);
    site_Key(carrierOf(index), AIR_ANALOG);
}

void beginOwnMessage(unsigned index) {
    Channel& channel = self.channels[index];
    const bool isRepeating =
        siteExchange_CallOn(index) && site_Ms() - channel.receiver.latestMs < 40;
    if (!channel.words.empty() || isRepeating) return;
    if (channel.own.empty() || channel.own.front().atMs > site_Ms()) return;
    const SiteOctets message = site_TakeFirst(channel.own).message;
    if (!siteExchange_CallOn(index)) siteExchange_NoteTransmission(index);
    mptSiteWords_Trace(channel.number, SITE_SENT, message);
    key(index, LEAD_OF_OWN);
    channel.words.insert(channel.words.end(), {Mpt::PREAMBLE, Mpt::SYNT});
    for (const uint16_t word : mptSiteWords_OnAir(message)) channel.words.push_back(word);
}

void inviteLateEntry(unsigned index) {
    Channel& channel = self.channels[index];
    const SiteCallRef call = siteExchange_CallOn(index);
    if (!call || !call->isEmergency || call->called.kind != SITE_GROUP ||
        site_Ms() - std::max(channel.invitedMs, call->grantedMs) < LATE_ENTRY_MS) {
        return;
    }
    channel.invitedMs = site_Ms();
    mptSiteCalls_InviteLateEntry(*call);
}

void sendStrangersAway(Channel& channel) {
    if (!channel.remark || !channel.isKeyed || channel.remark->atMs > site_Ms()) return;
    channel.own.push_back({0, channel.remark->message});
    channel.remark.reset();
}

void beat(unsigned index) {
    Channel& channel = self.channels[index];
    inviteLateEntry(index);
    sendStrangersAway(channel);
    if (!channel.words.empty()) {
        site_SendWord(carrierOf(index), site_TakeFirst(channel.words));
        channel.quietBeats = 0;
    }
    if (site_HearsCarrier(carrierOf(index))) {
        siteExchange_NoteTransmission(index);
        if (siteExchange_CallOn(index)) key(index, LEAD_OF_REPEATED);
    }
    if (channel.isKeyed) site_RepeatSubAudible(carrierOf(index));
    beginOwnMessage(index);
    if (channel.isKeyed && ++channel.quietBeats > TAIL_BEATS) {
        channel.isKeyed = false;
        site_Key(carrierOf(index), AIR_SILENCE);
    }
}

void take(unsigned index, const SiteOctets& message) {
    if (mptSiteWords_TypeOf(message) != Mpt::MAINT) return;
    const uint32_t operation = siteBits_Get(message, Mpt::OPER);
    if (operation == Mpt::DISCONNECT) {
        siteExchange_Disconnect(index, siteBits_Get(message, Mpt::ADDRESS1));
    } else if (operation == Mpt::PRESSEL_OFF && !siteExchange_CallOn(index)) {
        mptSiteTraffic_Clear(index);  // he talked while his call was cleared
    }
}

void hearWord(unsigned index, uint16_t word, bool isClear) {
    Channel& channel = self.channels[index];
    if (siteExchange_CallOn(index) && isClear && channel.words.size() < MOST_WAITING_WORDS) {
        const bool isSecond = channel.receiver.isInMessage && channel.receiver.words.size() == 1;
        key(index, LEAD_OF_REPEATED);
        channel.words.push_back(isSecond ? mptSiteWords_PerhapsSpoilt(word) : word);
    }
    if (mptSiteWords_Receive(channel.receiver, channel.number, Mpt::SYNT, word, isClear) ==
        SITE_MESSAGE_HEARD) {
        take(index, channel.receiver.message);
    }
}

void hearTone(unsigned index, const AirMessage& message) {
    if (message.tone.code != TONE_SILENCE) {
        site_Trace(std::to_string(self.channels[index].number), SITE_HEARD,
                   "tone  " + std::to_string(message.tone.code));
    }
    if (!siteExchange_CallOn(index)) return;
    key(index, 0);
    site_RepeatTone(carrierOf(index), message);
}

}  // namespace

void mptSiteTraffic_Start(uint16_t firstNumber) {
    for (unsigned i = 0; i < SITE_MPT_TRAFFIC_CHANNELS; i++) {
        const uint16_t number = self.channels[i].number = static_cast<uint16_t>(firstNumber + i);
        site_Tune(carrierOf(i), Mpt::hzOf(number), Mpt::hzOf(number) - Mpt::DUPLEX_HZ);
    }
}

void mptSiteTraffic_Beat() {
    for (unsigned i = 0; i < SITE_MPT_TRAFFIC_CHANNELS; i++) beat(i);
}

void mptSiteTraffic_Hear(unsigned carrier, const AirMessage& message, bool isClear) {
    const unsigned index = carrier - carrierOf(0);
    if (message.type == AIR_WORD) hearWord(index, message.word, isClear);
    if (message.type == AIR_TONE && isClear) hearTone(index, message);
}

uint16_t mptSiteTraffic_NumberOf(unsigned channel) { return self.channels[channel].number; }

std::optional<unsigned> mptSiteTraffic_Find(long number) {
    for (unsigned i = 0; i < SITE_MPT_TRAFFIC_CHANNELS; i++) {
        if (self.channels[i].number == number) return i;
    }
    return std::nullopt;
}

void mptSiteTraffic_Send(unsigned channel, const SiteOctets& message) {
    self.channels[channel].own.push_back({0, message});
}

void mptSiteTraffic_SilenceListeners(const SiteCall& broadcast) {
    Channel& channel = self.channels[broadcast.channel];
    for (const uint64_t ms : ARRIVAL_MS) {
        channel.own.push_back(
            {site_Ms() + ms,
             mptSiteWords_Make(Mpt::MAINT, {{Mpt::ADDRESS1, broadcast.called.address},
                                            {Mpt::CHAN, channel.number},
                                            {Mpt::OPER, Mpt::NO_TALKING}})});
    }
}

void mptSiteTraffic_Begin(const SiteCall& call) {
    if (call.grantedMs != site_Ms()) return;  // it only invites others to join
    Channel& channel = self.channels[call.channel];
    channel.remark.reset();
    std::vector<uint32_t> parties{call.caller};
    if (call.called.kind <= SITE_GROUP) parties.insert(parties.begin(), call.called.address);
    const std::vector<uint32_t> former = std::exchange(channel.parties, parties);
    const bool mayHaveStrangers =
        channel.clearedMs != 0 && site_Ms() - channel.clearedMs < STRANGER_MS;
    if (!mayHaveStrangers || call.service != SITE_SPEECH_CALL) return;
    // Strangers know the parties of their own call. A group's members know only the group.
    const bool isKnown = std::ranges::count(former, parties.front()) != 0;
    const uint32_t stays =
        isKnown && call.called.kind == SITE_UNIT ? parties.back() : parties.front();
    channel.remark = {site_Ms() + ARRIVAL_MS[1],
                      mptSiteWords_Make(Mpt::MAINT, {{Mpt::ADDRESS1, stays},
                                                     {Mpt::CHAN, channel.number},
                                                     {Mpt::OPER, Mpt::OTHERS_LEAVE}})};
}

void mptSiteTraffic_Clear(unsigned channel) {
    self.channels[channel].clearedMs = site_Ms();
    self.channels[channel].remark.reset();
    const SiteOctets clear =
        mptSiteWords_Make(Mpt::CLEAR, {{Mpt::CLEAR_CHAN, self.channels[channel].number},
                                       {Mpt::CLEAR_CONT, mptSiteControl_Channel()},
                                       {Mpt::CLEAR_REVS, Mpt::PREAMBLE}});
    self.channels[channel].own.assign(CLEARS, {0, clear});
}
