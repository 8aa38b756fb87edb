#include "sim/air/mptSiteControl.h"

#include <algorithm>

#include "sim/air/siteDesk.h"

namespace {

using Mpt = SiteMpt;

constexpr uint64_t WORDS_IN_SLOT = 8;
constexpr uint32_t WAIT_SLOTS = 4;  // WT: then a radio asks again
constexpr unsigned TRIES = 4;
constexpr uint64_t SLACK_SLOTS = 3;  // for an answer from a busy machine
constexpr uint64_t ANNOUNCE_SLOTS = 94, MOVE_SLOTS = 6;
constexpr uint32_t FRAME_SLOTS[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 15, 19, 25, 32};  // by N
constexpr uint32_t LONGEST_FRAME = 25, SLOTS_FOR_CONTENDER = 4;
constexpr uint32_t SYSDEF_NEIGHBOUR = 4, SYSDEF_VOTE = 5;
// From a slot's end to the end of a request's sync word, as the site hears it.
constexpr uint64_t EARLIEST_MS = 26, LATEST_MS = 70;

struct Question {
    SiteOctets message;
    unsigned slots;
    SiteMptAnswered then;
    unsigned tries;
    bool isOpen;  // it has been sent
};

constinit struct {
    SiteMptPlace place;
    void (*onRequest)(const SiteOctets& request);
    SiteOctets ccsc;
    unsigned carrier;

    uint64_t nextBeat, wordsSent;
    std::vector<uint16_t> words;  // of the codewords that are being sent
    std::vector<SiteOctets> told;
    std::vector<Question> questions;  // only the first can be open
    uint64_t answerEndsInSlot;
    uint64_t announcesInSlot = ANNOUNCE_SLOTS / 2;

    uint32_t frameLength = 1;
    uint64_t frameEndsInSlot;    // the first one behind it
    uint64_t framesStartInSlot;  // after a collision, when its radios have given up waiting
    uint32_t contenders;
    uint64_t anyRequestUntilSlot;
    uint64_t slotEndMs;
    bool isInviting;
    std::vector<SiteMptReceiver> receivers;

    std::vector<uint16_t> lastWords;  // of the former channel, which tell radios of the move
} self{};

uint64_t slot() { return self.wordsSent / WORDS_IN_SLOT; }

void open(unsigned carrier, uint16_t channel) {
    site_Tune(carrier, Mpt::hzOf(channel), Mpt::hzOf(channel) - Mpt::DUPLEX_HZ);
    site_Key(carrier, AIR_ANALOG);
}

SiteOctets aloha(Mpt::Type type, SiteValues values) {
    SiteOctets message =
        mptSiteWords_Make(type, {{Mpt::CHAN4, self.place.channel}, {Mpt::WT, WAIT_SLOTS}});
    siteBits_Put(message, values);
    return message;
}

SiteOctets announcement(uint32_t kind, uint16_t channel) {
    const uint32_t site = channel == self.place.neighbour ? self.place.neighbourNumber : 0;
    return mptSiteWords_Make(Mpt::BCAST, {{Mpt::SYSDEF, kind},
                                          {Mpt::SYS, self.place.identity},
                                          {Mpt::CHAN, channel},
                                          {Mpt::ADJSITE, site}});
}

// --- What a slot holds

// Radios whose requests have collided choose a slot of the next frame by chance: so that one is
// long, and those behind it shrink to single slots again.
uint32_t beginFrame() {
    if (slot() < self.frameEndsInSlot || slot() < self.framesStartInSlot) return 0;
    const uint32_t wanted = self.contenders != 0
                                ? std::max(self.frameLength, self.contenders * SLOTS_FOR_CONTENDER)
                                : self.frameLength / 2;
    const uint32_t* length =
        std::ranges::lower_bound(FRAME_SLOTS, std::clamp<uint32_t>(wanted, 1, LONGEST_FRAME));
    self.contenders = 0;
    self.frameLength = *length;
    self.frameEndsInSlot = slot() + *length;
    return static_cast<uint32_t>(length - FRAME_SLOTS);
}

void allowAnyRequest() { self.anyRequestUntilSlot = slot() + 2 + FRAME_SLOTS[15]; }

SiteOctets byChance(SiteChance chance) {
    SiteOctets& message = chance.octets;
    if (site_Random() % 8 != 0) siteBits_Put(message, {{Mpt::IS_ADDRESS, 1}});
    if (site_Random() % 4 != 0) {  // most codes mean nothing
        siteBits_Put(message, {{Mpt::IS_NO_GTC, 1}, {Mpt::TYPE, site_Random() % 64}});
    }
    if (chance.unit) {
        const bool isFirst = site_Random() % 3 != 0;
        siteBits_Put(message, {{Mpt::PFIX, Mpt::prefixOf(*chance.unit)},
                               {isFirst ? Mpt::IDENT1 : Mpt::IDENT2, *chance.unit}});
    }
    const Mpt::Type type = mptSiteWords_TypeOf(message);
    if (type == Mpt::AHYK || type == Mpt::AHYL) siteBits_Put(message, {{Mpt::TYPE, Mpt::AHY}});
    allowAnyRequest();
    return message;
}

SiteOctets traced(SiteOctets message) {
    mptSiteWords_Trace(self.place.channel, SITE_SENT, message);
    return message;
}

// An acknowledgement begins a frame as an Aloha does, a GTC a short one; what was typed stays.
SiteOctets withFrame(SiteOctets message) {
    const Mpt::Type type = mptSiteWords_TypeOf(message);
    if (!self.told.empty() || !self.questions.empty() || slot() < self.anyRequestUntilSlot) {
        return message;
    }
    if (type >= Mpt::ACK && type <= Mpt::ACKB && message.size() == Mpt::OCTETS) {
        siteBits_Put(message, {{Mpt::N, beginFrame()}});
    } else if (type == Mpt::GTC && self.frameLength == 1 && self.contenders == 0) {
        siteBits_Put(message, {{Mpt::GTC_N, beginFrame()}});
    }
    return message;
}

bool isOpen() { return !self.questions.empty() && self.questions.front().isOpen; }

void repeatOrGiveUp() {
    Question& question = self.questions.front();
    question.isOpen = false;
    if (question.tries == TRIES) site_TakeFirst(self.questions).then(nullptr);
}

SiteOctets nextMessage() {
    if (slot() < self.answerEndsInSlot) return mptSiteWords_Make(Mpt::AHY, {});  // nobody may ask
    // Who answers can't hear before a CCSC has come behind his slots.
    const bool isAnswerer = slot() == self.answerEndsInSlot;
    if (isOpen() && slot() > self.answerEndsInSlot + SLACK_SLOTS) repeatOrGiveUp();
    if (!self.told.empty() && !isAnswerer) return traced(withFrame(site_TakeFirst(self.told)));
    if (!self.questions.empty() && !isOpen() && !isAnswerer) {
        Question& question = self.questions.front();
        question.tries++;
        question.isOpen = true;
        self.answerEndsInSlot = slot() + question.message.size() / Mpt::OCTETS / 2 + question.slots;
        return traced(question.message);
    }
    if (slot() >= self.announcesInSlot) {
        self.announcesInSlot = slot() + ANNOUNCE_SLOTS;
        return announcement(SYSDEF_NEIGHBOUR, self.place.neighbour);
    }
    if (const auto chance = siteDesk_Chance(Mpt::OCTETS)) return byChance(*chance);
    return aloha(Mpt::ALH, {{Mpt::N, beginFrame()}});
}

// Appended codewords take the place of CCSCs, and an empty one fills their last slot.
void sendWord() {
    if (self.words.empty()) {
        SiteOctets message = self.wordsSent % WORDS_IN_SLOT == 0 ? self.ccsc : nextMessage();
        if (message.size() / Mpt::OCTETS % 2 == 0) message.resize(message.size() + Mpt::OCTETS);
        self.words = mptSiteWords_OnAir(message);
    }
    site_SendWord(self.carrier, site_TakeFirst(self.words));
    if (!self.lastWords.empty()) {
        site_SendWord(1 - self.carrier, site_TakeFirst(self.lastWords));
        if (self.lastWords.empty()) site_Key(1 - self.carrier, AIR_SILENCE);
    }
    if (self.wordsSent % WORDS_IN_SLOT == WORDS_IN_SLOT - 1) {
        self.slotEndMs = site_Ms();
        self.isInviting = slot() < self.frameEndsInSlot;
    }
    self.wordsSent++;
}

// --- What is heard

bool isDemanded() {
    return isOpen() && mptSiteWords_TypeOf(self.questions.front().message) == Mpt::ALHR;
}

bool isInTime() {
    const uint64_t ms = site_Ms() - self.slotEndMs;
    return !site_IsSimulated() || slot() < self.anyRequestUntilSlot ||
           ((self.isInviting || isDemanded()) && ms >= EARLIEST_MS && ms <= LATEST_MS);
}

bool isRequest(Mpt::Type type) { return type >= Mpt::RQS && type <= Mpt::RQC; }

bool answers(const SiteOctets& message) {
    if (!isOpen()) return false;
    const SiteOctets& question = self.questions.front().message;
    const Mpt::Type type = mptSiteWords_TypeOf(message);
    if (type >= Mpt::SAMIS) return mptSiteWords_TypeOf(question) == Mpt::AHYC;
    return (isDemanded() ? type == Mpt::RQR : type >= Mpt::ACK && type <= Mpt::ACKB) &&
           siteBits_Get(message, Mpt::ADDRESS1) == siteBits_Get(question, Mpt::ADDRESS1);
}

void take(const SiteOctets& message, bool isInvited) {
    const Mpt::Type type = mptSiteWords_TypeOf(message);
    if (isRequest(type) && !isInvited) {
        site_Trace(std::to_string(self.place.channel), SITE_HEARD,
                   "late " + mptSiteWords_Text(message, SITE_HEARD));
        return;
    }
    if (answers(message)) {
        const bool wantsAgain = type == Mpt::ACKB && siteBits_Get(message, Mpt::QUAL);
        if (wantsAgain) {
            repeatOrGiveUp();
        } else {
            site_TakeFirst(self.questions).then(&message);
        }
    }
    if (isRequest(type)) self.onRequest(message);
}

SiteMptReceiver& receiverOf(uint32_t sender) {
    std::erase_if(self.receivers,
                  [](const SiteMptReceiver& each) { return site_Ms() - each.latestMs > 1000; });
    const auto known = std::ranges::find(self.receivers, sender, &SiteMptReceiver::sender);
    return known != self.receivers.end() ? *known : self.receivers.emplace_back(sender);
}

}  // namespace

void mptSiteControl_Start(const SiteMptPlace& place, void (*onRequest)(const SiteOctets& request)) {
    self.place = place;
    self.onRequest = onRequest;
    mptSiteControl_SetIdentity(place.identity);
    open(self.carrier, place.channel);
}

// After a stall only whole slots are left out, so that radios stay in step.
void mptSiteControl_Beat(uint64_t number) {
    const uint64_t due = (number + 1 - self.nextBeat) % WORDS_IN_SLOT;
    self.nextBeat = number + 1;
    for (uint64_t i = 0; i < due; i++) sendWord();
}

void mptSiteControl_Hear(unsigned carrier, const AirMessage& word, bool isClear) {
    if (carrier != self.carrier) return;
    SiteMptReceiver& receiver = receiverOf(word.sender);
    switch (mptSiteWords_Receive(receiver, self.place.channel, Mpt::SYNC, word.word, isClear)) {
        case SITE_WORD_TAKEN:
            break;
        case SITE_MESSAGE_BEGINS:
            receiver.isInvited = isInTime();
            break;
        case SITE_MESSAGE_HEARD:
            take(receiver.message, receiver.isInvited);
            break;
        case SITE_MESSAGE_COLLIDED:
            self.contenders++;
            self.framesStartInSlot = slot() + WAIT_SLOTS + 3;
            break;
    }
}

uint16_t mptSiteControl_Channel() { return self.place.channel; }

void mptSiteControl_SetIdentity(uint16_t identity) {
    self.place.identity = identity;
    self.ccsc = mptSiteWords_Ccsc(identity);
}

// Radios look for the new channel at once, so it is there before the old one tells of it.
void mptSiteControl_Move(uint16_t channel) {
    if (channel == self.place.channel) return;
    const SiteOctets move = traced(mptSiteWords_Make(Mpt::MOVE, {{Mpt::CHAN, channel}}));
    self.lastWords = self.words;
    const bool isInSlot = (self.wordsSent + self.words.size()) % WORDS_IN_SLOT != 0;
    for (uint64_t half = isInSlot; half < 2 * MOVE_SLOTS; half++) {
        const std::vector<uint16_t> words = mptSiteWords_OnAir(half % 2 == 0 ? self.ccsc : move);
        self.lastWords.insert(self.lastWords.end(), words.begin(), words.end());
    }
    self.place.channel = channel;
    self.carrier = 1 - self.carrier;
    open(self.carrier, channel);
}

void mptSiteControl_Vote(uint16_t channel) {
    mptSiteControl_Tell(announcement(SYSDEF_VOTE, channel));
}

void mptSiteControl_DemandRegistration(uint32_t unit) {
    mptSiteControl_Ask(aloha(Mpt::ALHR, {{Mpt::ADDRESS1, unit}, {Mpt::M, 20}}), 1,
                       [](const SiteOctets*) {});
}

void mptSiteControl_Tell(SiteOctets message) { self.told.push_back(std::move(message)); }

void mptSiteControl_TellTyped(SiteOctets message) {
    allowAnyRequest();
    self.anyRequestUntilSlot += self.told.size();
    mptSiteControl_Tell(std::move(message));
}

void mptSiteControl_Ask(SiteOctets question, unsigned slots, SiteMptAnswered then) {
    self.questions.push_back({std::move(question), slots, std::move(then)});
}

void mptSiteControl_GoOn(SiteOctets question, unsigned slots, SiteMptAnswered then) {
    self.questions.insert(self.questions.begin(), {std::move(question), slots, std::move(then)});
}
