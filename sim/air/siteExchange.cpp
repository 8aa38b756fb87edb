#include "sim/air/siteExchange.h"

#include <algorithm>

namespace {

constexpr uint64_t SET_UP_MS = 25'000;  // radios wait 30 s at most
constexpr uint64_t IDLE_MS = 20'000;
constexpr uint64_t CLEARING_MS = 400;   // so long the former call is told to leave a channel
constexpr uint64_t REPEATED_MS = 3000;  // so long after its grant, a request has only missed it
constexpr uint64_t READY_MS = 3000;     // so long a unit that took a call waits for its channel
constexpr size_t MOST_CHANNELS = 4;

struct Diversion {
    uint32_t unit;
    uint32_t services;
    SiteParty to;
};

constinit struct {
    const SiteSignalling* signalling;
    SiteManner manner;
    std::vector<uint32_t> units;
    std::vector<uint32_t> gone;   // that have said so
    std::vector<uint32_t> asked;  // to register again
    std::vector<Diversion> diversions;
    std::vector<SiteCallRef> calls;  // the oldest first
    uint64_t freeFromMs[MOST_CHANNELS];
} self{};

template <class Fits>
SiteCallRef findCall(Fits fits) {
    const auto found =
        std::ranges::find_if(self.calls, [&](const SiteCallRef& call) { return fits(*call); });
    return found != self.calls.end() ? *found : nullptr;
}

bool needsChannel(const SiteCall& call) {
    return call.service == SITE_SPEECH_CALL || call.service == SITE_DATA_CALL;
}

bool isFromSite(const SiteCall& call) { return call.request.empty(); }

bool isForSite(const SiteParty& party) {
    return party.kind > SITE_GROUP ||
           (party.kind == SITE_UNIT && party.address == self.signalling->dispatcher);
}

bool isFor(const SiteCall& call, uint32_t unit) {
    return call.called.kind == SITE_UNIT && call.called.address == unit;
}

// Of a group's members the site knows nothing.
SiteCallRef individualCallOf(uint32_t unit) {
    return findCall([&](const SiteCall& call) {
        return call.state == SITE_CALL_CONNECTED && call.called.kind != SITE_GROUP &&
               (call.caller == unit || isFor(call, unit));
    });
}

// --- The dispatcher

std::string whatOf(const SiteCall& call) {
    if (call.service == SITE_STATUS) return "status " + std::to_string(call.status);
    if (call.service == SITE_MESSAGE) return self.signalling->messageText(call);
    if (call.service == SITE_POLL) return "poll";
    return std::string(call.isEmergency ? "emergency " : "") +
           (call.service == SITE_DATA_CALL ? "data call" : "call");
}

void printTaken(const SiteCall& call) {
    const bool isOwn = call.called.kind == SITE_UNIT;
    site_Trace("", SITE_NOTE,
               "dispatcher: " + whatOf(call) + " from " + self.signalling->nameOf(call.caller) +
                   (isOwn ? "" : " for " + siteExchange_NameOf(call.called)));
}

void tell(const SiteCall& call, SiteOutcome outcome) {
    if (!isFromSite(call)) {
        self.signalling->tell(call, outcome);
    } else if (call.tellsStatus) {
        site_Trace("", SITE_NOTE,
                   "dispatcher: " + siteExchange_NameOf(call.called) + " has status " +
                       std::to_string(call.status));
    } else if (call.onEnd == nullptr) {
        const std::string party = siteExchange_NameOf(call.called);
        site_Trace(
            "", SITE_NOTE,
            "dispatcher: " + whatOf(call) +
                (outcome == SITE_DIVERTED ? " is diverted to " + party
                                          : " to " + party + ": " + siteExchange_WordsOf(outcome)));
    } else if (outcome >= SITE_DONE) {
        call.onEnd(call, outcome);
    }
}

// --- Ends

void forget(SiteCallRef call) {
    call->state = SITE_CALL_ENDED;
    std::erase(self.calls, call);
}

void clear(const SiteCallRef& call) {
    self.freeFromMs[call->channel] = site_Ms() + CLEARING_MS;
    forget(call);
    self.signalling->clear(*call);
    // Whoever has placed it may not have seen it begin.
    if (call->onEnd != nullptr) call->onEnd(*call, SITE_ENGAGED);
}

void withdraw(const SiteCall& call) {
    const bool knows = call.state == SITE_CALL_OFFERED || call.state == SITE_CALL_RINGING ||
                       call.acceptedMs.has_value();
    if (knows && needsChannel(call)) self.signalling->withdraw(call);
}

// Who is heard on the control channel is here, and no longer in his call.
void noteHeard(uint32_t unit) {
    std::erase(self.gone, unit);
    if (!siteExchange_IsRegistered(unit)) self.units.push_back(unit);
    if (const SiteCallRef left = individualCallOf(unit)) clear(left);
}

// --- Channels

std::vector<unsigned> freeChannels() {
    std::vector<unsigned> channels;
    for (unsigned channel = 0; channel < self.signalling->channels; channel++) {
        if (!siteExchange_CallOn(channel) && site_Ms() >= self.freeFromMs[channel]) {
            channels.push_back(channel);
        }
    }
    return channels;
}

// One is kept for each unit that is being asked, none for one that rings.
bool hasSpareChannel() {
    const auto kept = std::ranges::count_if(self.calls, [](const SiteCallRef& call) {
        return call->state == SITE_CALL_OFFERED && needsChannel(*call);
    });
    return std::ssize(freeChannels()) > kept;
}

void connect(const SiteCallRef& call) {
    call->channel = freeChannels().front();
    call->state = SITE_CALL_CONNECTED;
    call->sinceMs = call->grantedMs = site_Ms();
    self.signalling->grant(*call);
    if (isForSite(call->called) && call->called.kind != SITE_GATEWAY) printTaken(*call);
}

void noteWhoIsHelped(SiteCall& call) {
    call.isEmergency = call.helpsCaller || !call.helped.empty();
}

// A group has one call: a second caller joins it. A broadcast, in which he couldn't talk, ends for
// one who needs help.
bool joinsRunningCall(const SiteCallRef& call) {
    const SiteCallRef running = findCall([&](const SiteCall& other) {
        return other.state == SITE_CALL_CONNECTED && other.called.kind == SITE_GROUP &&
               other.called == call->called && other.service == call->service;
    });
    if (!running) return false;
    if (running->isBroadcast && call->isEmergency && running->caller != call->caller) {
        clear(running);
        return false;
    }
    running->sinceMs = site_Ms();
    std::erase(running->helped, call->caller);
    if (running->caller == call->caller) {
        running->helpsCaller |= call->isEmergency;
    } else if (call->isEmergency) {
        running->helped.push_back(call->caller);
    }
    noteWhoIsHelped(*running);
    call->channel = running->channel;
    forget(call);
    self.signalling->grant(*call);
    return true;
}

void offer(const SiteCallRef& call) {
    call->state = SITE_CALL_OFFERED;
    self.signalling->offer(call);
}

// The call that its party is being asked for, or that rings there.
SiteCallRef callBefore(const SiteCall& call) {
    if (call.called.kind != SITE_UNIT) return nullptr;
    return findCall([&](const SiteCall& other) {
        const bool isAsked = other.state == SITE_CALL_OFFERED || other.state == SITE_CALL_RINGING;
        return isAsked && needsChannel(other) && isFor(other, call.called.address);
    });
}

// One who needs help can't wait for the user's answer to another; everybody else hears "engaged".
bool isFirstFor(const SiteCallRef& call) {
    const SiteCallRef other = callBefore(*call);
    if (!other) return true;
    const bool goesFirst = call->isEmergency && !other->isEmergency;
    siteExchange_End(goesFirst ? other : call, SITE_ENGAGED);
    return goesFirst;
}

// False: it has to wait for a channel.
bool setUp(const SiteCallRef& call) {
    if (joinsRunningCall(call)) return true;
    if (!hasSpareChannel()) return false;
    const bool isReady = call->acceptedMs && site_Ms() - *call->acceptedMs < READY_MS;
    if (call->called.kind == SITE_GROUP || isForSite(call->called) || isReady) {
        connect(call);
    } else if (isFirstFor(call)) {
        offer(call);
    }
    return true;
}

void serveQueue() {
    std::vector<SiteCallRef> waiting;
    for (const SiteCallRef& call : self.calls) {
        if (call->state == SITE_CALL_QUEUED) waiting.push_back(call);
    }
    std::ranges::stable_sort(waiting, std::greater{}, [](const SiteCallRef& call) {
        return 2 * call->isEmergency + call->isPriority;
    });
    for (const SiteCallRef& call : waiting) {
        if (call->state == SITE_CALL_QUEUED) setUp(call);
    }
}

void queue(const SiteCallRef& call) {
    call->state = SITE_CALL_QUEUED;
    serveQueue();
    if (call->state == SITE_CALL_QUEUED) tell(*call, SITE_QUEUED);
}

void accept(const SiteCallRef& call) {
    call->ringsFirst = false;
    call->acceptedMs = site_Ms();
    if (call->state == SITE_CALL_OFFERED && !freeChannels().empty()) {
        connect(call);
    } else {
        queue(call);
    }
}

// --- Routes

uint32_t divertedUnitOf(const SiteCall& call) {
    return call.divertedUnit != 0 ? call.divertedUnit : call.caller;
}

void endDiversions(const SiteCall& call) {
    for (Diversion& diversion : self.diversions) {
        const bool isMeant = call.service == SITE_END_DIVERSIONS_TO_ME
                                 ? diversion.to == SiteParty{SITE_UNIT, call.caller}
                                 : diversion.unit == divertedUnitOf(call);
        if (isMeant) diversion.services &= ~call.divertedServices;
    }
    std::erase_if(self.diversions, [](const Diversion& each) { return each.services == 0; });
}

// He to whom calls are diverted gets through himself, and so do the site's own services.
bool divert(SiteCall& call) {
    if (call.onEnd != nullptr) return false;
    for (const Diversion& diversion : self.diversions) {
        if (isFor(call, diversion.unit) && diversion.services & siteServiceBit(call.service) &&
            diversion.to != SiteParty{SITE_UNIT, call.caller}) {
            call.called = diversion.to;
            return true;
        }
    }
    return false;
}

// Packets of the gateway can wait for a person, and other calls for one who needs help.
void preempt(const SiteCall& call) {
    const bool isCall = call.service == SITE_SPEECH_CALL;
    const bool isOfPerson = isCall || call.service == SITE_STATUS || call.service == SITE_MESSAGE;
    if (!isOfPerson || call.called.kind != SITE_UNIT) return;
    const SiteCallRef running = individualCallOf(call.called.address);
    if (!running) return;
    const bool isOfGateway = running->service == SITE_DATA_CALL &&
                             (isFromSite(*running) || running->called.kind == SITE_GATEWAY);
    if (isOfGateway || (isCall && call.isEmergency && !running->isEmergency)) clear(running);
}

// A group's members are in a call of which the control channel knows nothing. For one who needs
// help such calls end, one after the other, until the called unit hears.
bool endsGroupCallFor(const SiteCall& call) {
    if (!call.isEmergency || !siteExchange_IsRegistered(call.called.address)) return false;
    const SiteCallRef running = findCall([](const SiteCall& other) {
        return other.state == SITE_CALL_CONNECTED && other.called.kind == SITE_GROUP &&
               !other.isEmergency;
    });
    if (running) clear(running);
    return running != nullptr;
}

void route(const SiteCallRef& call) {
    if (divert(*call)) {
        siteExchange_End(call, SITE_DIVERTED);
    } else if (isFor(*call, call->caller)) {
        siteExchange_End(call, SITE_REFUSED);
    } else if (isForSite(call->called) && !needsChannel(*call)) {
        printTaken(*call);
        siteExchange_End(call, call->service == SITE_POLL ? SITE_REFUSED : SITE_DONE);
    } else if (!needsChannel(*call)) {
        preempt(*call);
        offer(call);
    } else if (isFirstFor(call)) {
        preempt(*call);
        queue(call);
    }
}

void collect(const SiteCallRef& call) {
    call->state = SITE_CALL_COLLECTING;
    self.signalling->collect(call);
}

SiteCallRef add(SiteCall call) {
    call.ringsFirst &= !call.isEmergency;
    call.helpsCaller = call.isEmergency;
    call.sinceMs = site_Ms();
    self.calls.push_back(std::make_shared<SiteCall>(std::move(call)));
    return self.calls.back();
}

// The caller has missed the site's answer.
bool answersAgain(const SiteCall& request) {
    const SiteCallRef call =
        findCall([&](const SiteCall& other) { return other.request == request.request; });
    if (!call) return false;
    switch (call->state) {
        case SITE_CALL_HELD:
        case SITE_CALL_QUEUED:
            tell(*call, SITE_QUEUED);
            return true;
        case SITE_CALL_COLLECTING:  // the site's question is on its way
            return true;
        case SITE_CALL_OFFERED:
            tell(*call, SITE_WAIT);
            return true;
        case SITE_CALL_RINGING:
            tell(*call, SITE_RINGING);
            return true;
        case SITE_CALL_CONNECTED:
            if (site_Ms() - call->grantedMs > REPEATED_MS) return false;
            self.signalling->grant(*call);
            return true;
        case SITE_CALL_ENDED:
            break;
    }
    return false;
}

template <class Fits>
void leaveCalls(uint32_t caller, Fits fits) {
    for (const SiteCallRef& call : std::vector(self.calls)) {
        const bool isHis = call->caller == caller || std::ranges::count(call->helped, caller) != 0;
        if (call->state == SITE_CALL_CONNECTED && isHis && fits(*call)) {
            siteExchange_Disconnect(call->channel, caller);
        }
    }
}

}  // namespace

void siteExchange_Start(const SiteSignalling& signalling) { self.signalling = &signalling; }

void siteExchange_Tick() {
    for (const SiteCallRef& call : std::vector(self.calls)) {
        const uint64_t ms = site_Ms() - call->sinceMs;
        if (call->state == SITE_CALL_CONNECTED) {
            if (ms >= IDLE_MS) clear(call);
        } else if (call->state != SITE_CALL_ENDED && ms >= SET_UP_MS) {
            withdraw(*call);
            siteExchange_End(call,
                             call->state == SITE_CALL_RINGING ? SITE_UNANSWERED : SITE_OVERLOADED);
        }
    }
    serveQueue();
}

void siteExchange_SetManner(SiteManner manner) {
    self.manner = manner;
    for (const SiteCallRef& call : std::vector(self.calls)) {
        if (call->state != SITE_CALL_HELD) continue;
        if (manner == SITE_ACCEPTS) collect(call);
        if (manner == SITE_REFUSES) siteExchange_End(call, SITE_REFUSED);
        if (manner == SITE_IGNORES) forget(call);
    }
}

SiteManner siteExchange_Manner() { return self.manner; }

void siteExchange_Request(SiteCall request) {
    if (self.manner == SITE_IGNORES || answersAgain(request)) return;
    // Who registers unasked has begun anew, and knows nothing of an earlier call.
    const bool isAsked =
        request.service == SITE_REGISTRATION && std::erase(self.asked, request.caller) != 0;
    if (!isAsked) siteExchange_Cancel(request.caller);
    if (self.manner == SITE_REFUSES) {
        tell(request, SITE_REFUSED);
        return;
    }
    if (request.service != SITE_REGISTRATION) noteHeard(request.caller);
    const SiteCallRef call = add(std::move(request));
    if (self.manner == SITE_ACCEPTS) {
        collect(call);
    } else {
        call->state = SITE_CALL_HELD;
        tell(*call, SITE_QUEUED);
    }
}

void siteExchange_Collected(const SiteCallRef& call) {
    if (call->state != SITE_CALL_COLLECTING) return;
    switch (call->service) {
        case SITE_SPEECH_CALL:
        case SITE_DATA_CALL:
        case SITE_STATUS:
        case SITE_MESSAGE:
        case SITE_POLL:
            route(call);
            return;
        case SITE_REGISTRATION:
            noteHeard(call->caller);
            break;
        case SITE_DIVERT:
            endDiversions(*call);
            self.diversions.push_back(
                {divertedUnitOf(*call), call->divertedServices, call->called});
            break;
        case SITE_END_DIVERSION:
        case SITE_END_DIVERSIONS_TO_ME:
            endDiversions(*call);
            break;
        case SITE_NOTICE:
            break;
    }
    siteExchange_End(call, SITE_DONE);
}

// A unit is asked also when the list lacks it: it may have registered before the site's start.
void siteExchange_Offered(const SiteCallRef& call, SiteOutcome answer) {
    if (call->state == SITE_CALL_ENDED && answer == SITE_RINGING) {
        self.signalling->withdraw(*call);  // its user has declined before the site heard it ring
    }
    if (call->state != SITE_CALL_OFFERED) return;
    const uint32_t unit = call->called.address;
    if (answer == SITE_SILENT) {
        if (endsGroupCallFor(*call)) return offer(call);
        if (!siteExchange_IsRegistered(unit)) answer = SITE_MISSING;
        if (individualCallOf(unit)) answer = SITE_ENGAGED;
    } else if (call->called.kind == SITE_UNIT) {
        noteHeard(unit);
    }
    if (answer == SITE_RINGING) {
        call->state = SITE_CALL_RINGING;
        tell(*call, SITE_RINGING);
    } else if (answer == SITE_DONE && needsChannel(*call)) {
        accept(call);
    } else {
        siteExchange_End(call, answer);
    }
}

void siteExchange_End(const SiteCallRef& call, SiteOutcome outcome) {
    if (call->state == SITE_CALL_ENDED) return;
    forget(call);
    tell(*call, outcome);
}

SiteCallRef siteExchange_Answer(uint32_t unit, bool isAccepted) {
    const SiteCallRef call = findCall([&](const SiteCall& each) {
        const bool isAsked = each.state == SITE_CALL_OFFERED || each.state == SITE_CALL_RINGING;
        return isFor(each, unit) && needsChannel(each) && (isAsked || each.acceptedMs);
    });
    if (!call) return nullptr;
    if (call->state == SITE_CALL_CONNECTED && isAccepted) {
        self.signalling->grant(*call);
    } else if (call->state == SITE_CALL_CONNECTED) {
        clear(call);
    } else if (!isAccepted) {
        siteExchange_End(call, SITE_REJECTED);
    } else if (call->state != SITE_CALL_QUEUED) {
        accept(call);
    }
    return call;
}

void siteExchange_Cancel(uint32_t caller) {
    const SiteCallRef call = findCall([&](const SiteCall& each) {
        return each.caller == caller && each.state != SITE_CALL_CONNECTED;
    });
    if (!call) return;
    withdraw(*call);
    forget(call);
}

// The grant may have crossed the cancel. Or he no longer needs help, while others talk on the
// channel where he would have said so.
void siteExchange_Withdraw(uint32_t caller) {
    siteExchange_Cancel(caller);
    leaveCalls(caller, [](const SiteCall&) { return true; });
}

void siteExchange_ExpectRegistration(uint32_t unit) { self.asked.push_back(unit); }

void siteExchange_Deregister(uint32_t unit) {
    siteExchange_Cancel(unit);
    leaveCalls(unit, [](const SiteCall& call) { return call.isEmergency; });
    noteHeard(unit);
    std::erase(self.units, unit);
    self.gone.push_back(unit);
    const SiteCallRef ringing = findCall(
        [&](const SiteCall& each) { return each.state == SITE_CALL_RINGING && isFor(each, unit); });
    if (ringing) siteExchange_End(ringing, SITE_MISSING);  // nobody will answer there
}

SiteCallRef siteExchange_CallOn(unsigned channel) {
    return findCall([&](const SiteCall& call) {
        return call.state == SITE_CALL_CONNECTED && call.channel == channel;
    });
}

SiteCall siteExchange_Invitation(SiteCall call) {
    if (!call.helped.empty()) call.caller = call.helped.front();
    return call;
}

// Whoever talks on once his call is over hasn't heard of that: no other one begins there meanwhile.
void siteExchange_NoteTransmission(unsigned channel) {
    if (const SiteCallRef call = siteExchange_CallOn(channel)) call->sinceMs = site_Ms();
    uint64_t& freeFromMs = self.freeFromMs[channel];
    freeFromMs = std::max(freeFromMs, site_Ms() + CLEARING_MS);
}

// A group call goes on while another one than its first caller needs help.
void siteExchange_Disconnect(unsigned channel, uint32_t unit) {
    const SiteCallRef call = siteExchange_CallOn(channel);
    if (!call) return;
    if (std::erase(call->helped, unit) != 0) {
        noteWhoIsHelped(*call);
        if (!call->isEmergency) clear(call);  // else its group would talk on without him
    } else if (call->caller == unit && !call->helped.empty()) {
        call->caller = site_TakeFirst(call->helped);
        call->helpsCaller = true;
    } else if (call->caller == unit || isFor(*call, unit)) {
        clear(call);
    }
}

void siteExchange_Clear(unsigned channel) {
    if (const SiteCallRef call = siteExchange_CallOn(channel)) clear(call);
}

void siteExchange_ClearAll() {
    for (const SiteCallRef& call : std::vector(self.calls)) {
        if (call->state == SITE_CALL_CONNECTED) {
            clear(call);
        } else if (call->state != SITE_CALL_ENDED && needsChannel(*call)) {
            withdraw(*call);
            siteExchange_End(call, SITE_UNANSWERED);
        }
    }
}

void siteExchange_Forget() {
    for (const SiteCallRef& call : std::vector(self.calls)) {
        forget(call);
        if (call->onEnd != nullptr) call->onEnd(*call, SITE_ENGAGED);
    }
    self.units.clear();
    self.gone.clear();
    self.asked.clear();
    self.diversions.clear();
}

void siteExchange_Withhold(unsigned channel, bool isWithheld) {
    if (isWithheld) siteExchange_Clear(channel);
    self.freeFromMs[channel] = isWithheld ? UINT64_MAX : site_Ms() + CLEARING_MS;
}

void siteExchange_Place(SiteCall call) { route(add(std::move(call))); }

std::span<const uint32_t> siteExchange_Units() { return self.units; }

bool siteExchange_IsRegistered(uint32_t unit) {
    return std::ranges::find(self.units, unit) != self.units.end();
}

bool siteExchange_HasDeregistered(uint32_t unit) {
    return std::ranges::find(self.gone, unit) != self.gone.end();
}

std::string siteExchange_NameOf(const SiteParty& party) {
    switch (party.kind) {
        case SITE_UNIT:
            return self.signalling->nameOf(party.address);
        case SITE_GROUP:
            return "group " + self.signalling->nameOf(party.address);
        case SITE_TELEPHONE:
            return "telephone " + party.digits;
        case SITE_EXTENSION:
            return "extension " +
                   (party.digits.empty() ? std::to_string(party.address) : party.digits);
        case SITE_GATEWAY:
            break;
    }
    return "the gateway";
}

const char* siteExchange_WordsOf(SiteOutcome outcome) {
    constexpr const char* words[] = {"waits",   "queued",     "rings",          "delivered",
                                     "refused", "no channel", "not registered", "not in contact",
                                     "engaged", "no answer",  "rejected",       "declined",
                                     "diverted"};
    static_assert(std::size(words) == SITE_DIVERTED + 1);
    return words[outcome];
}
