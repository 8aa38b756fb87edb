#include "sim/air/dmrSiteControl.h"

#include <algorithm>

#include "sim/air/siteDesk.h"

namespace {

using Dmr = SiteDmr;

// In frames of 60 ms.
constexpr uint64_t ANSWER_FRAMES = 6, ANNOUNCE_FRAMES = 167, MOVE_FRAMES = 8, CALM_FRAMES = 70;
constexpr unsigned MOST_WITHOUT_ALOHA = 4;  // messages; a radio that hunts waits for one
constexpr unsigned TRIES = 4;
constexpr uint32_t FIRST_CROWDED_BACKOFF = 5, LAST_CROWDED_BACKOFF = 9;  // 5 to 20 frames
constexpr uint64_t BURST_MS = 30;

constexpr SiteField HAS_SECOND_SLOT{18, 1}, VERSION{20, 3}, IS_CONNECTED{24, 1}, MASK{25, 5},
    WAIT{32, 4};
constexpr SiteField OTHER_CODE{22, 14}, IS_CONFIRMED{57, 1}, OTHER_IS_CONNECTED{58, 1};

struct Question {
    uint32_t unit;
    SiteDmrMessage message;
    SiteDmrAnswered then;
    bool wantsUdt;
    unsigned tries;
    std::optional<uint64_t> dueInFrame;  // once it is sent
};

struct Told {
    std::optional<SiteDmrMessage> message;
    SiteBurst burst;  // without a message
};

struct Heard {
    uint64_t ms;
    SiteDmrMessage message;
};

constinit struct {
    SiteDmrPlace place;
    SiteDmrHabits habits;
    void (*onRequest)(const SiteDmrMessage& request);
    unsigned carrier;

    uint64_t frame;
    std::vector<SiteBurst> bursts;  // of the message that is being sent
    std::vector<Told> told;
    std::vector<Question> questions;  // only the first can be open
    bool isInAnswer;
    unsigned withoutAloha;
    uint64_t announcesInFrame = ANNOUNCE_FRAMES / 2;
    uint32_t crowdedBackoff;
    uint64_t calmInFrame;
    uint64_t movesUntilFrame;

    SiteDmrMessage coming;
    std::vector<Heard> heard;  // until the next frame: an overlap spoils the earlier one too
} self{};

SiteTimeslot timeslot() { return {self.place.channel, 0}; }

uint32_t backoff() {
    return std::max(self.habits.backoff, self.frame < self.calmInFrame ? self.crowdedBackoff : 0);
}

bool isOpen() { return !self.questions.empty() && self.questions.front().dueInFrame; }

void open() {
    dmrSiteBlocks_Tune(self.carrier, self.place.channel);
    site_Key(self.carrier, AIR_DMR);
}

// --- What a frame holds

SiteDmrMessage aloha() {
    const bool isWithdrawn = isOpen() && self.questions.front().wantsUdt;
    return dmrSiteBlocks_Csbk(Dmr::C_ALOHA, {{HAS_SECOND_SLOT, self.habits.secondSlot},
                                             {VERSION, self.habits.version},
                                             {IS_CONNECTED, 1},
                                             {MASK, isWithdrawn ? 24u : 0},
                                             {WAIT, self.habits.wait},
                                             {Dmr::REGISTER, 1},
                                             {Dmr::BACKOFF, backoff()},
                                             {Dmr::SYSTEM_CODE, self.place.code}});
}

SiteDmrMessage move() {
    return dmrSiteBlocks_Csbk(
        Dmr::C_MOVE,
        {{Dmr::REGISTER, 1}, {Dmr::BACKOFF, backoff()}, {Dmr::MOVE_CHANNEL, self.place.channel}});
}

SiteDmrMessage aboutOther(Dmr::Announcement kind, uint16_t channel) {
    const bool isNeighbour = channel == self.place.neighbourChannel;
    const uint32_t code = isNeighbour ? self.place.neighbourCode : self.place.code;
    return dmrSiteControl_Announcement(kind, {{OTHER_CODE, code >> 2},
                                              {IS_CONFIRMED, 1},
                                              {OTHER_IS_CONNECTED, 1},
                                              {Dmr::ANNOUNCED_CHANNEL, channel}});
}

// A control block or a UDT, mostly of a kind that exists; never one that disables a radio.
SiteDmrMessage byChance(const SiteChance& chance) {
    SiteDmrMessage message{site_Random() % 4 == 0 ? SITE_DATA_HEADER : SITE_CSBK, chance.octets};
    if (message.isUdt()) {
        siteBits_Put(
            message.octets,
            {{Dmr::DPF, 0}, {Dmr::UDT_OPCODE, site_Random() % 4 ? Dmr::C_UDTHD : Dmr::C_DGNAHD}});
    } else if (site_Random() % 8 != 0) {
        const uint32_t opcode = Dmr::C_ALOHA + site_Random() % (Dmr::C_MOVE - Dmr::C_ALOHA + 1);
        siteBits_Put(message.octets, {{Dmr::FID, site_Random() % 4 ? 0 : Dmr::MAKER_FID},
                                      {Dmr::OPCODE, site_Random() % 4 ? opcode : Dmr::C_AHOY}});
    }
    message.octets.resize(Dmr::BLOCK * (message.isUdt() ? 2 + message.get(Dmr::UDT_BLOCKS) : 1));
    if (chance.unit) {
        siteBits_Put(message.octets,
                     {{message.isUdt() ? Dmr::UDT_TARGET : Dmr::TARGET, *chance.unit}});
    }
    return message.source() == Dmr::STUNI ? aloha() : message;
}

std::vector<SiteBurst> traced(const SiteDmrMessage& message) {
    self.withoutAloha++;
    dmrSiteBlocks_Trace(timeslot(), SITE_SENT, message);
    return dmrSiteBlocks_Bursts(message);
}

std::vector<SiteBurst> nextBursts() {
    const bool isTyped = !self.told.empty() && !self.told.front().message;
    if (isTyped) {
        dmrSiteBlocks_Trace(timeslot(), SITE_SENT, self.told.front().burst);
        return {site_TakeFirst(self.told).burst};
    }
    const bool isAlohaDue = self.withoutAloha >= MOST_WITHOUT_ALOHA;
    if (!isAlohaDue && !self.told.empty()) return traced(*site_TakeFirst(self.told).message);
    if (!isAlohaDue && !self.questions.empty() && !isOpen()) {
        Question& question = self.questions.front();
        question.tries++;
        question.dueInFrame =
            self.frame + question.message.octets.size() / Dmr::BLOCK + ANSWER_FRAMES;
        return traced(question.message);
    }
    self.withoutAloha = 0;
    if (!isAlohaDue && self.frame >= self.announcesInFrame) {
        self.announcesInFrame = self.frame + ANNOUNCE_FRAMES;
        return dmrSiteBlocks_Bursts(dmrSiteControl_Neighbour());
    }
    const auto chance = siteDesk_Chance(5 * Dmr::BLOCK);
    return dmrSiteBlocks_Bursts(chance ? byChance(*chance) : aloha());
}

// --- What is heard

void close(const SiteDmrMessage* answer) {
    self.isInAnswer = true;
    site_TakeFirst(self.questions).then(answer);
    self.isInAnswer = false;
}

void watchQuestion() {
    if (!isOpen() || self.frame < *self.questions.front().dueInFrame) return;
    self.questions.front().dueInFrame.reset();
    if (self.questions.front().tries == TRIES) close(nullptr);
}

// In the older form of a radio's challenge there is no room for its address.
bool answers(const SiteDmrMessage& message) {
    if (!isOpen()) return false;
    const Question& question = self.questions.front();
    if (message.is(Dmr::C_ACKVIT)) return question.message.source() == Dmr::STUNI;
    return message.source() == question.unit &&
           (message.is(Dmr::C_ACKU) || (message.isUdt() && question.wantsUdt));
}

void take(const SiteDmrMessage& message) {
    dmrSiteBlocks_Trace(timeslot(), SITE_HEARD, message);
    const uint32_t featureSet = message.get(Dmr::FID);
    if (answers(message)) {
        close(&message);
    } else if (message.is(Dmr::C_RAND) && (featureSet == 0 || featureSet == Dmr::MAKER_FID)) {
        self.onRequest(message);
    }
}

void onCollision() {
    while (!self.heard.empty() && site_Ms() - self.heard.back().ms <= BURST_MS) {
        dmrSiteBlocks_Accepts(timeslot(), dmrSiteBlocks_Bursts(self.heard.back().message).back(),
                              false);
        self.heard.pop_back();
    }
    self.crowdedBackoff = std::clamp(backoff() + 1, FIRST_CROWDED_BACKOFF, LAST_CROWDED_BACKOFF);
    self.calmInFrame = self.frame + CALM_FRAMES;
}

void ask(Question question) {
    self.questions.insert(self.isInAnswer ? self.questions.begin() : self.questions.end(),
                          std::move(question));
}

}  // namespace

SiteDmrHabits& dmrSiteControl_Habits() { return self.habits; }

void dmrSiteControl_Start(const SiteDmrPlace& place,
                          void (*onRequest)(const SiteDmrMessage& request)) {
    self.place = place;
    self.onRequest = onRequest;
    open();
}

void dmrSiteControl_Frame() {
    self.frame++;
    while (!self.heard.empty()) take(site_TakeFirst(self.heard).message);
    watchQuestion();
    if (self.bursts.empty()) self.bursts = nextBursts();
    dmrSiteBlocks_Send(self.carrier, 0, site_TakeFirst(self.bursts));
    if (self.frame < self.movesUntilFrame) {
        dmrSiteBlocks_Send(1 - self.carrier, 0, dmrSiteBlocks_Bursts(move()).front());
    } else {
        site_Key(1 - self.carrier, AIR_SILENCE);
    }
}

void dmrSiteControl_Hear(const AirMessage& message, bool isClear) {
    const SiteBurst& burst = message.burst;
    if (!isClear) onCollision();
    if (!dmrSiteBlocks_Accepts(timeslot(), burst, isClear)) return;
    if (dmrSiteBlocks_Receive(self.coming, burst)) {
        self.heard.push_back({site_Ms(), self.coming});
    } else if (!self.coming.isUdt()) {
        dmrSiteBlocks_Trace(timeslot(), SITE_HEARD, burst);
    } else if (isOpen() && self.coming.source() == self.questions.front().unit) {
        self.questions.front().dueInFrame = self.frame + ANSWER_FRAMES;
    }
}

uint16_t dmrSiteControl_Channel() { return self.place.channel; }
unsigned dmrSiteControl_Carrier() { return self.carrier; }
void dmrSiteControl_SetCode(uint16_t code) { self.place.code = code; }

// Radios look for the new channel at once, so it is there before the old one tells of it.
void dmrSiteControl_Move(uint16_t channel) {
    const SiteTimeslot former = timeslot();
    self.place.channel = channel;
    dmrSiteBlocks_Trace(former, SITE_SENT, move());
    self.movesUntilFrame = self.frame + 1 + MOVE_FRAMES;
    self.carrier = 1 - self.carrier;
    open();
}

void dmrSiteControl_Vote(uint16_t channel) {
    dmrSiteControl_Tell(aboutOther(Dmr::VOTE_NOW, channel));
}

SiteDmrMessage dmrSiteControl_Announcement(SiteDmr::Announcement kind, SiteValues values) {
    SiteDmrMessage message =
        dmrSiteBlocks_Csbk(Dmr::C_BCAST, {{Dmr::ANNOUNCEMENT, kind},
                                          {Dmr::REGISTER, 1},
                                          {Dmr::BACKOFF, backoff()},
                                          {Dmr::SYSTEM_CODE, self.place.code}});
    siteBits_Put(message.octets, values);
    return message;
}

SiteDmrMessage dmrSiteControl_Neighbour() {
    return aboutOther(Dmr::NEIGHBOUR, self.place.neighbourChannel);
}

void dmrSiteControl_Tell(const SiteDmrMessage& message) { self.told.push_back({message}); }
void dmrSiteControl_TellBurst(const SiteBurst& burst) {
    self.told.push_back({std::nullopt, burst});
}

void dmrSiteControl_Ask(uint32_t unit, SiteDmrMessage question, SiteDmrAnswered then) {
    ask({unit, std::move(question), std::move(then), false});
}

void dmrSiteControl_AskForUdt(uint32_t unit, SiteDmrMessage question, SiteDmrAnswered then) {
    ask({unit, std::move(question), std::move(then), true});
}
