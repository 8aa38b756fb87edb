#include "sim/air/mptSiteCalls.h"

#include "sim/air/mptSiteControl.h"
#include "sim/air/mptSiteText.h"
#include "sim/air/mptSiteTraffic.h"
#include "sim/air/siteDesk.h"

namespace {

using Mpt = SiteMpt;

constexpr uint32_t FIRST_GROUP = 5000, LAST_IDENT = 8100;
constexpr uint32_t FIRST_SERVICE = 8121, EMERGENCY_SERVICE = 8180;  // dialled **1, 999
constexpr uint32_t OFF_HOOK = 0, ON_HOOK = 31;                      // statuses for the site
constexpr uint32_t GROUP_REGISTRY = 8136;  // of prefix 0: radios tell it their groups
constexpr unsigned GRANTS = 2;
enum Descriptor : uint32_t { DESC_ADDRESS, DESC_TELEPHONE, DESC_EXTENSION, DESC_FIRST_SEGMENT = 4 };

Mpt::Type typeOf(const SiteOctets& message) { return mptSiteWords_TypeOf(message); }
uint32_t prefixOf(const SiteCall& call) { return Mpt::prefixOf(call.caller); }

bool crossesPrefixes(const SiteCall& call) {
    return call.called.kind <= SITE_GROUP && Mpt::prefixOf(call.called.address) != prefixOf(call);
}

bool callsExtension(const SiteOctets& request) {
    const Mpt::Type type = typeOf(request);
    return (type == Mpt::RQS || type == Mpt::RQE || type == Mpt::RQC) &&
           siteBits_Get(request, Mpt::EXT);
}

// By this IDENT1 a caller knows what is meant for his request.
uint32_t subjectOf(const SiteOctets& request) {
    if (typeOf(request) == Mpt::RQR) return Mpt::REGI;
    return callsExtension(request) ? Mpt::PABXI : siteBits_Get(request, Mpt::IDENT1);
}

uint32_t senderOf(const SiteOctets& request) {
    return typeOf(request) == Mpt::RQR ? siteBits_Get(request, Mpt::ADDRESS1)
                                       : mptSiteWords_SecondParty(request);
}

SiteOctets toSender(Mpt::Type type, const SiteOctets& request, SiteValues values,
                    size_t appended = 0) {
    SiteOctets message = mptSiteWords_Make(type,
                                           {{Mpt::PFIX, siteBits_Get(request, Mpt::PFIX)},
                                            {Mpt::IDENT1, subjectOf(request)},
                                            {Mpt::IDENT2, senderOf(request)}},
                                           appended);
    siteBits_Put(message, values);
    return message;
}

void acknowledge(const SiteOctets& request, Mpt::Type type, uint32_t qualifier) {
    mptSiteControl_Tell(toSender(type, request, {{Mpt::QUAL, qualifier}}));
}

// The caller of another prefix follows in a data codeword, if this type has one.
SiteOctets toCalled(Mpt::Type type, const SiteCall& call, SiteValues values) {
    const bool crosses = crossesPrefixes(call);
    SiteOctets message = mptSiteWords_Make(type,
                                           {{Mpt::ADDRESS1, call.called.address},
                                            {Mpt::IDENT2, crosses ? Mpt::IPFIXI : call.caller},
                                            {Mpt::APPENDED_ADDRESS, call.caller}},
                                           crosses && type != Mpt::AHYX);
    siteBits_Put(message, values);
    return message;
}

// --- From the caller

void invite(const SiteCallRef& call, uint32_t subject, uint32_t slots, uint32_t descriptor,
            void (*take)(const SiteCallRef& call, const SiteOctets& answer)) {
    const SiteOctets question =
        toSender(Mpt::AHYC, call->request,
                 {{Mpt::IDENT1, subject}, {Mpt::SLOTS, slots}, {Mpt::DESC, descriptor}});
    mptSiteControl_Ask(question, slots, [=](const SiteOctets* answer) {
        if (call->state == SITE_CALL_ENDED) return;
        const bool isWanted = answer != nullptr && typeOf(*answer) >= Mpt::SAMIS &&
                              (typeOf(*answer) == Mpt::HEAD) == (subject == Mpt::SDMI);
        if (isWanted) {
            take(call, *answer);
        } else {
            siteExchange_End(call, SITE_UNANSWERED);
        }
    });
}

void takeSegment(const SiteCallRef& call, const SiteOctets& segment);

void takeDivertedUnit(const SiteCallRef& call, const SiteOctets& samis) {
    call->divertedUnit = siteBits_Get(samis, Mpt::ADDRESS1);
    siteExchange_Collected(call);
}

void collectRest(const SiteCallRef& call) {
    if (typeOf(call->request) == Mpt::RQT && siteBits_Get(call->request, Mpt::FLAG2)) {
        if (call->service == SITE_DIVERT) {
            return invite(call, Mpt::DIVERTI, 1, DESC_ADDRESS, takeDivertedUnit);
        }
        call->divertedUnit = call->called.address;
    }
    const size_t count = call->parts.size();
    const bool isWhole = count == SITE_MPT_MOST_SEGMENTS ||
                         (count != 0 && !mptSiteText_HasSuccessor(call->parts.back()));
    if (call->service != SITE_MESSAGE || isWhole) {
        siteExchange_Collected(call);
        return;
    }
    invite(call, Mpt::SDMI, siteBits_Get(call->request, Mpt::SLOTS),
           DESC_FIRST_SEGMENT + static_cast<uint32_t>(count), takeSegment);
}

void takeSegment(const SiteCallRef& call, const SiteOctets& segment) {
    if (subjectOf(call->request) == Mpt::IPFIXI) {
        call->called = mptSiteCalls_PartyOf(siteBits_Get(segment, Mpt::ADDRESS1));
    }
    call->parts.push_back(segment);
    if (siteBits_Get(segment, Mpt::ADDRESS1) == GROUP_REGISTRY) {
        call->service = SITE_NOTICE;
        site_Trace("", SITE_NOTE,
                   mptSiteWords_NameOf(call->caller) + " follows " + mptSiteText_Groups(*call));
    }
    collectRest(call);
}

void takeAddress(const SiteCallRef& call, const SiteOctets& samis) {
    constexpr SiteField HAS_NO_DIGITS{31, 1}, EXTENSION{7, 15};
    if (typeOf(samis) == Mpt::SAMIS) {
        call->called = mptSiteCalls_PartyOf(siteBits_Get(samis, Mpt::ADDRESS1));
    } else if (typeOf(samis) == Mpt::SAMIS_PSTN) {
        call->called = {SITE_TELEPHONE, 0, mptSiteWords_DigitsOf(samis)};
    } else if (siteBits_Get(samis, HAS_NO_DIGITS)) {
        call->called = {SITE_EXTENSION, siteBits_Get(samis, EXTENSION)};
    } else {
        call->called = {SITE_EXTENSION, 0, mptSiteWords_DigitsOf(samis)};
    }
    collectRest(call);
}

void collect(const SiteCallRef& call) {
    const uint32_t subject = callsExtension(call->request) ? 0 : subjectOf(call->request);
    if (subject == Mpt::PSTNGI) {
        invite(call, subject, 1 + siteBits_Get(call->request, Mpt::FLAG1), DESC_TELEPHONE,
               takeAddress);
    } else if (subject == Mpt::PABXI) {
        invite(call, subject, 1, DESC_EXTENSION, takeAddress);
    } else if (subject == Mpt::IPFIXI && call->service != SITE_MESSAGE) {  // a HEAD names him
        invite(call, subject, 1, DESC_ADDRESS, takeAddress);
    } else {
        collectRest(call);
    }
}

// --- To the called

SiteOutcome outcomeOf(SiteCall& call, const SiteOctets* answer) {
    if (answer == nullptr) return SITE_SILENT;
    if (typeOf(*answer) == Mpt::ACK) return SITE_DONE;
    if (typeOf(*answer) == Mpt::ACKI && call.ringsFirst) return SITE_RINGING;
    call.refusal = static_cast<uint8_t>(typeOf(*answer) << 1 | siteBits_Get(*answer, Mpt::QUAL));
    return SITE_DECLINED;
}

SiteOctets aboutMessage(Mpt::Type type, const SiteCall& call) {
    return mptSiteWords_Make(type,
                             {{Mpt::ADDRESS1, call.called.address}, {Mpt::IDENT2, Mpt::SDMI}});
}

// Until its end is told, the unit waits for more of the message and follows no group call.
SiteMptAnswered sendingSegment(const SiteCallRef& call, size_t next) {
    return [=](const SiteOctets* answer) {
        const SiteOutcome outcome = outcomeOf(*call, answer);
        if (outcome == SITE_DONE && next < call->parts.size() && call->state != SITE_CALL_ENDED) {
            mptSiteControl_GoOn(call->parts[next], 1, sendingSegment(call, next + 1));
            return;
        }
        siteExchange_Offered(call, outcome);
        if (next != 0 || outcome == SITE_DONE) {
            mptSiteControl_GoOn(aboutMessage(Mpt::AHYX, *call), 1, [](const SiteOctets*) {});
        }
    };
}

SiteOctets ahoyOf(const SiteCall& call) {
    if (call.service == SITE_STATUS) return toCalled(Mpt::AHYQ, call, {{Mpt::STATUS, call.status}});
    return toCalled(Mpt::AHY, call,
                    {{Mpt::D, call.service == SITE_DATA_CALL},
                     {Mpt::CHECK, call.ringsFirst},
                     {Mpt::E, call.isEmergency},
                     {Mpt::AD, crossesPrefixes(call)}});
}

void offer(const SiteCallRef& call) {
    if (call->called.kind == SITE_GROUP) {
        if (call->service == SITE_STATUS) mptSiteControl_Tell(ahoyOf(*call));
        for (const SiteOctets& segment : call->parts) mptSiteControl_Tell(segment);
        siteExchange_Offered(call, SITE_DONE);
    } else if (call->service == SITE_MESSAGE) {
        mptSiteControl_Ask(aboutMessage(Mpt::AHY, *call), 1, sendingSegment(call, 0));
    } else {
        mptSiteControl_Ask(ahoyOf(*call), 1, [=](const SiteOctets* answer) {
            siteExchange_Offered(call, outcomeOf(*call, answer));
        });
    }
}

void withdraw(const SiteCall& call) {
    mptSiteControl_Ask(toCalled(Mpt::AHYX, call, {}), 1, [](const SiteOctets*) {});
}

// --- To the caller

SiteOctets telephoneDiversion(const SiteCall& call) {
    constexpr uint32_t IN_CODEWORD = 11;
    const std::string& digits = call.called.digits;
    const auto count = static_cast<uint32_t>(digits.size() / IN_CODEWORD + 1);
    SiteOctets message = toSender(Mpt::ACKT, call.request, {{Mpt::IDENT1, Mpt::PSTNGI}}, count);
    for (uint32_t i = 0; i < count; i++) {
        siteBits_Put(message, {{{48 * (i + 1) + 3, 2}, count - 1 - i}});
        siteBits_PutDigits(message, 48 * (i + 1) + 5, IN_CODEWORD, digits.substr(i * IN_CODEWORD));
    }
    return message;
}

SiteOctets diversionOf(const SiteCall& call) {
    constexpr SiteField IS_GROUP{48 + 28, 1}, HAS_NO_DIGITS{48 + 12, 1}, EXTENSION{48 + 34, 15};
    const SiteParty& to = call.called;
    if (to.kind == SITE_TELEPHONE) return telephoneDiversion(call);
    if (to.kind == SITE_EXTENSION) {
        SiteOctets message = toSender(Mpt::ACKT, call.request,
                                      {{Mpt::IDENT1, Mpt::PABXI},
                                       {HAS_NO_DIGITS, to.digits.empty()},
                                       {EXTENSION, to.address}},
                                      1);
        if (!to.digits.empty()) siteBits_PutDigits(message, 48 + 13, 9, to.digits);
        return message;
    }
    if (!crossesPrefixes(call) && to.kind == SITE_UNIT) {
        return toSender(Mpt::ACKT, call.request, {{Mpt::IDENT1, to.address}});
    }
    return toSender(Mpt::ACKT, call.request,
                    {{Mpt::IDENT1, Mpt::IPFIXI},
                     {IS_GROUP, to.kind == SITE_GROUP},
                     {Mpt::APPENDED_ADDRESS, to.address}},
                    1);
}

void tell(const SiteCall& call, SiteOutcome outcome) {
    constexpr struct {
        Mpt::Type type;
        uint32_t qualifier;
    } answers[] = {
        {Mpt::ACKI, 1},  // wait
        {Mpt::ACKQ, 0},  // queued
        {Mpt::ACKI, 0},  // ringing
        {Mpt::ACK, 0},   // done
        {Mpt::ACKX, 0},  // refused
        {Mpt::ACKX, 1},  // overloaded
        {Mpt::ACKV, 0},  // missing
        {Mpt::ACKV, 0},  // silent
        {Mpt::ACKV, 1},  // engaged
        {Mpt::ACKV, 0},  // unanswered
        {Mpt::ACKV, 1},  // rejected
    };
    static_assert(std::size(answers) == SITE_DECLINED);
    if (outcome == SITE_QUEUED && call.service == SITE_REGISTRATION) outcome = SITE_WAIT;
    if (outcome == SITE_DIVERTED) {
        mptSiteControl_Tell(diversionOf(call));
    } else if (outcome == SITE_DECLINED) {
        acknowledge(call.request, static_cast<Mpt::Type>(call.refusal >> 1), call.refusal & 1);
    } else {
        acknowledge(call.request, answers[outcome].type, answers[outcome].qualifier);
    }
}

// --- To both

void grant(const SiteCall& call) {
    const auto goToChannel = [&](uint32_t first, uint32_t second) {
        mptSiteControl_Tell(
            mptSiteWords_Make(Mpt::GTC, {{Mpt::ADDRESS1, first},
                                         {Mpt::GTC_D, call.service == SITE_DATA_CALL},
                                         {Mpt::GTC_CHAN, mptSiteTraffic_NumberOf(call.channel)},
                                         {Mpt::GTC_IDENT2, second}}));
    };
    for (unsigned i = 0; i < GRANTS; i++) {
        if (call.called.kind > SITE_GROUP) {
            goToChannel(Mpt::address(prefixOf(call), subjectOf(call.request)), call.caller);
        } else if (crossesPrefixes(call)) {
            goToChannel(call.called.address, Mpt::IPFIXI);
            goToChannel(Mpt::address(prefixOf(call), Mpt::IPFIXI), call.caller);
        } else {
            goToChannel(call.called.address, call.caller);
        }
    }
    mptSiteTraffic_Begin(call);
    if (call.isBroadcast && call.called.kind == SITE_GROUP) mptSiteTraffic_SilenceListeners(call);
}

void clear(const SiteCall& call) { mptSiteTraffic_Clear(call.channel); }

constexpr SiteSignalling signalling = {
    .dispatcher = SITE_MPT_DISPATCHER,
    .channels = SITE_MPT_TRAFFIC_CHANNELS,
    .nameOf = mptSiteWords_NameOf,
    .messageText = mptSiteText_Read,
    .collect = collect,
    .offer = offer,
    .withdraw = withdraw,
    .tell = tell,
    .grant = grant,
    .clear = clear,
};

// --- Requests

void readDiversion(SiteCall& call) {
    constexpr uint32_t SPEECH = siteServiceBit(SITE_SPEECH_CALL);
    constexpr uint32_t DATA =
        siteServiceBit(SITE_DATA_CALL) | siteServiceBit(SITE_STATUS) | siteServiceBit(SITE_MESSAGE);
    constexpr uint32_t services[] = {SPEECH | DATA, SPEECH, DATA, 0};
    call.divertedServices = services[siteBits_Get(call.request, Mpt::SD)];
    call.service = siteBits_Get(call.request, Mpt::DIV) ? SITE_END_DIVERSION : SITE_DIVERT;
    if (subjectOf(call.request) == Mpt::DIVERTI) call.service = SITE_END_DIVERSIONS_TO_ME;
}

SiteCall callOf(const SiteOctets& request) {
    const auto get = [&](SiteField field) { return siteBits_Get(request, field); };
    const Mpt::Type type = typeOf(request);
    const bool isCall = type == Mpt::RQS || type == Mpt::RQE;
    const uint32_t ident = get(Mpt::IDENT1);
    SiteCall call{.service = SITE_REGISTRATION,
                  .caller = senderOf(request),
                  .called = mptSiteCalls_PartyOf(get(Mpt::ADDRESS1)),
                  .request = request};
    if (callsExtension(request)) {
        call.called = {SITE_EXTENSION, Mpt::address(get(Mpt::FLAGS), ident)};
    } else if (ident == Mpt::TSCI) {
        call.called = {SITE_UNIT, SITE_MPT_DISPATCHER};
    } else if (isCall && ident >= FIRST_SERVICE && ident <= EMERGENCY_SERVICE) {
        call.called = {SITE_EXTENSION, ident};
    }
    if (isCall) {
        // In an emergency that bit asks for a special one, and the others must hear it.
        call.service = type == Mpt::RQS && get(Mpt::DT) ? SITE_DATA_CALL : SITE_SPEECH_CALL;
        call.ringsFirst = call.service == SITE_SPEECH_CALL;
        call.isEmergency = type == Mpt::RQE;
        call.isPriority = type == Mpt::RQS && get(Mpt::LEVEL) == 0;
        call.isBroadcast = get(Mpt::FLAG1);
    } else if (type == Mpt::RQQ) {
        call.service = SITE_STATUS;
        call.status = static_cast<uint8_t>(get(Mpt::STATUS));
    } else if (type == Mpt::RQC) {
        call.service = SITE_MESSAGE;
    } else if (type == Mpt::RQT) {
        readDiversion(call);
    }
    return call;
}

// The grant is answer enough.
void onHookSignal(const SiteOctets& request, bool isOffHook) {
    const SiteCallRef call = siteExchange_Answer(senderOf(request), isOffHook);
    if (call && call->state == SITE_CALL_CONNECTED) return;
    acknowledge(request, call || !isOffHook ? Mpt::ACK : Mpt::ACKX, typeOf(request) == Mpt::RQX);
}

}  // namespace

void mptSiteCalls_Start() { siteExchange_Start(signalling); }

void mptSiteCalls_InviteLateEntry(const SiteCall& emergency) {
    grant(siteExchange_Invitation(emergency));
}

void mptSiteCalls_OnRequest(const SiteOctets& request) {
    if (siteDesk_Replies() || siteExchange_Manner() == SITE_IGNORES) return;
    const Mpt::Type type = typeOf(request);
    const bool isForSite = subjectOf(request) == Mpt::TSCI;
    const uint32_t status = siteBits_Get(request, Mpt::STATUS);
    if (isForSite && type == Mpt::RQX) {
        onHookSignal(request, false);
    } else if (isForSite && type == Mpt::RQQ && (status == OFF_HOOK || status == ON_HOOK)) {
        onHookSignal(request, status == OFF_HOOK);
    } else if (type == Mpt::RQX) {
        acknowledge(request, Mpt::ACK, 1);
        siteExchange_Withdraw(senderOf(request));
    } else {
        if (type == Mpt::RQE) acknowledge(request, Mpt::ACKE, 0);
        siteExchange_Request(callOf(request));
    }
}

SiteParty mptSiteCalls_PartyOf(uint32_t address) {
    const uint32_t ident = Mpt::identOf(address);
    const bool isGroup = ident == Mpt::ALLI || (ident >= FIRST_GROUP && ident <= LAST_IDENT &&
                                                !siteExchange_IsRegistered(address));
    return {isGroup ? SITE_GROUP : SITE_UNIT, address};
}
