#include "sim/air/dmrSiteCalls.h"

#include "sim/air/dmrSiteAuth.h"
#include "sim/air/dmrSiteControl.h"
#include "sim/air/dmrSiteGateway.h"
#include "sim/air/dmrSitePayload.h"
#include "sim/air/siteDesk.h"

namespace {

using Dmr = SiteDmr;

constexpr unsigned GRANTS = 3;
constexpr uint32_t ALL_ATTACHED = 0x7F;
constexpr uint32_t STATUS_LEAVE = 123, STATUS_INTERRUPT = 125;
constexpr uint32_t AMBIENT_BLOCKS = 2;  // in a request for speech
// Options of a request, by its kind:
constexpr uint32_t HAS_POSITION = 0x10, STATUS_HAS_POSITION = 0x20, STATUS_FOR_GROUP = 0x40;
constexpr uint32_t SETS_DIVERSION = 0x10, IS_ABOUT_IP = 0x10, REGISTERS = 0x01,
                   POLLED_FORMAT = 0x0F;
constexpr uint32_t MAKER_FUNCTION = 0x1C, MAKER_POLL = 0x14;
constexpr uint32_t ATTACHES_LIST = 2;

// All is 0 in that of a call that the site makes.
SiteDmrMessage requestOf(const SiteCall& call) { return {SITE_CSBK, call.request}; }

SiteDmrMessage udtOf(const SiteCall& call) { return {SITE_DATA_HEADER, call.parts.front()}; }

bool isMakers(const SiteDmrMessage& request) {
    return request.get(Dmr::KIND) == Dmr::MAKER_FUNCTION;
}

void acknowledge(uint32_t unit, uint32_t source, uint32_t reason, uint32_t information = 0) {
    dmrSiteControl_Tell(dmrSiteBlocks_Csbk(Dmr::C_ACKD, {{Dmr::INFO, information},
                                                         {Dmr::REASON, reason},
                                                         {Dmr::TARGET, unit},
                                                         {Dmr::SOURCE, source}}));
}

void acknowledge(const SiteDmrMessage& request, uint32_t reason, uint32_t information = 0) {
    acknowledge(request.source(), request.get(Dmr::TARGET), reason, information);
}

// --- From the caller

// What a request may have appended, in the order in which it is fetched.
enum Item : uint8_t { ITEM_ADDRESS, ITEM_POSITION, ITEM_DATA, ITEMS };

bool appendsAddress(const SiteCall& call) {
    const uint32_t target = requestOf(call).get(Dmr::TARGET);
    return call.service == SITE_DIVERT || target == Dmr::PSTNI || target == Dmr::PABXI ||
           (target == Dmr::IPI && call.service != SITE_DATA_CALL);
}

// The gateway that asks for this item. Nothing: the request has none.
std::optional<uint32_t> askerOf(const SiteCall& call, Item item) {
    const SiteDmrMessage request = requestOf(call);
    const uint32_t kind = request.get(Dmr::KIND), options = request.get(Dmr::OPTIONS);
    const uint32_t target = request.get(Dmr::TARGET);
    if (item == ITEM_ADDRESS && appendsAddress(call)) {
        if (call.service == SITE_DIVERT && dmrSiteControl_Habits().gatewayAcks) return Dmr::DIVERTI;
        return target == Dmr::ALL ? Dmr::GPI : target;
    }
    if (item == ITEM_POSITION && kind <= Dmr::STATUS &&
        options & (kind == Dmr::STATUS ? STATUS_HAS_POSITION : HAS_POSITION)) {
        return Dmr::SUPLI;
    }
    if (item != ITEM_DATA) return std::nullopt;
    if (call.service == SITE_MESSAGE) return isMakers(request) ? Dmr::MAKERI : Dmr::SDMI;
    if (call.service == SITE_NOTICE) return options & IS_ABOUT_IP ? Dmr::IPI : Dmr::TATTSI;
    return std::nullopt;
}

// The last one that has fetched something, where there was anything to fetch.
uint32_t acknowledgerOf(const SiteCall& call) {
    std::optional<uint32_t> gateway;
    for (const Item item : {ITEM_ADDRESS, ITEM_POSITION, ITEM_DATA}) {
        if (const auto asker = askerOf(call, item)) gateway = asker;
    }
    const bool isNamed = gateway && dmrSiteControl_Habits().gatewayAcks;
    return isNamed ? *gateway : requestOf(call).get(Dmr::TARGET);
}

void takeItem(SiteCall& call, Item item, const SiteDmrMessage& udt) {
    const uint32_t format = udt.get(Dmr::UDT_FORMAT);
    if (item == ITEM_ADDRESS && format == Dmr::FORMAT_DIGITS) {
        call.called.digits = dmrSiteBlocks_DigitsOf(udt);
    } else if (item == ITEM_ADDRESS && format == Dmr::FORMAT_ADDRESSES) {
        call.called = {requestOf(call).get(Dmr::TARGET) == Dmr::MSI ? SITE_UNIT : SITE_GROUP,
                       udt.get(Dmr::UDT_FIRST_ADDRESS)};
    } else if (item == ITEM_DATA && call.service == SITE_MESSAGE) {
        call.parts = {udt.octets};
    } else if (item == ITEM_DATA && format == Dmr::FORMAT_IP) {
        dmrSiteGateway_Learn(call.caller, udt.get({97, 32}));
    }
}

void collectFrom(const SiteCallRef& call, Item item) {
    while (item < ITEMS && !askerOf(*call, item)) item = static_cast<Item>(item + 1);
    if (item == ITEMS) {
        siteExchange_Collected(call);
        return;
    }
    const SiteDmrMessage request = requestOf(*call);
    const uint32_t asker = *askerOf(*call, item);
    const SiteDmrMessage ahoy = dmrSiteBlocks_Csbk(
        Dmr::C_AHOY, {{Dmr::FID, request.get(Dmr::FID)},
                      {Dmr::OPTIONS, isMakers(request) ? request.get(Dmr::OPTIONS) : 0},
                      {Dmr::KIND_FLAG, asker == Dmr::TATTSI},
                      {Dmr::BLOCKS, item == ITEM_DATA ? request.get(Dmr::BLOCKS) : 0},
                      {Dmr::KIND, request.get(Dmr::KIND)},
                      {Dmr::TARGET, call->caller},
                      {Dmr::SOURCE, asker}});
    dmrSiteControl_AskForUdt(call->caller, ahoy, [=](const SiteDmrMessage* answer) {
        if (call->state == SITE_CALL_ENDED) return;
        if (answer != nullptr && answer->isUdt()) {
            takeItem(*call, item, *answer);
        } else if (item != ITEM_POSITION) {
            siteExchange_End(call, SITE_UNANSWERED);
            return;
        }
        collectFrom(call, static_cast<Item>(item + 1));
    });
}

void collect(const SiteCallRef& call) {
    if (call->service != SITE_REGISTRATION || !dmrSiteControl_Habits().challenges) {
        collectFrom(call, ITEM_ADDRESS);
        return;
    }
    dmrSiteAuth_Challenge(call->caller, [=](bool isGenuine) {
        if (isGenuine) {
            siteExchange_Collected(call);
        } else {
            siteExchange_End(call, SITE_REFUSED);
        }
    });
}

// --- To the called

Dmr::Kind kindOf(const SiteCall& call) {
    if (call.service == SITE_SPEECH_CALL) return Dmr::UNIT_SPEECH;
    if (call.service == SITE_DATA_CALL) return Dmr::UNIT_DATA;
    if (call.service == SITE_STATUS) return Dmr::STATUS;
    if (isMakers(requestOf(call))) return Dmr::MAKER_FUNCTION;
    return call.service == SITE_POLL ? Dmr::POLL : Dmr::UNIT_MESSAGE;
}

SiteDmrMessage toCalled(const SiteCall& call, Dmr::Kind kind, SiteValues values) {
    SiteDmrMessage ahoy =
        dmrSiteBlocks_Csbk(Dmr::C_AHOY, {{Dmr::IS_GROUP, call.called.kind == SITE_GROUP},
                                         {Dmr::KIND, kind},
                                         {Dmr::TARGET, call.called.address},
                                         {Dmr::SOURCE, call.caller}});
    siteBits_Put(ahoy.octets, values);
    return ahoy;
}

SiteDmrMessage ahoyOf(const SiteCall& call) {
    const SiteDmrMessage request = requestOf(call);
    const Dmr::Kind kind = kindOf(call);
    const uint32_t options = request.get(Dmr::OPTIONS);
    if (kind == Dmr::STATUS) {
        return toCalled(call, kind,
                        {{Dmr::STATUS_HIGH, call.status / 4u}, {Dmr::BLOCKS, call.status}});
    }
    if (kind == Dmr::POLL) return toCalled(call, kind, {{Dmr::OPTIONS, options & POLLED_FORMAT}});
    if (kind == Dmr::MAKER_FUNCTION) {
        return toCalled(call, kind, {{Dmr::FID, Dmr::MAKER_FID}, {Dmr::OPTIONS, options}});
    }
    if (kind == Dmr::UNIT_MESSAGE) {
        return toCalled(call, kind, {{Dmr::BLOCKS, udtOf(call).get(Dmr::UDT_BLOCKS)}});
    }
    return toCalled(
        call, kind,
        {{Dmr::OPTIONS, options & ~HAS_POSITION},
         {Dmr::EMERGENCY, call.isEmergency},
         {Dmr::KIND_FLAG, call.ringsFirst},
         {Dmr::AMBIENT, kind == Dmr::UNIT_SPEECH && request.get(Dmr::BLOCKS) == AMBIENT_BLOCKS}});
}

SiteDmrMessage passedOn(const SiteCall& call, uint32_t source, const SiteParty& to) {
    SiteDmrMessage udt = udtOf(call);
    siteBits_Put(udt.octets, {{Dmr::UDT_GROUP, to.kind == SITE_GROUP},
                              {Dmr::UDT_ANSWER, to.kind != SITE_GROUP},
                              {Dmr::UDT_TARGET, to.address},
                              {Dmr::UDT_SOURCE, source},
                              {Dmr::UDT_OPCODE, Dmr::C_UDTHD}});
    return udt;
}

SiteOutcome outcomeOf(SiteCall& call, const SiteDmrMessage* answer) {
    if (answer == nullptr) return SITE_SILENT;
    if (answer->isUdt()) {
        call.parts = {answer->octets};
        return SITE_DONE;
    }
    const uint32_t reason = answer->get(Dmr::REASON);
    if (reason == Dmr::UNIT_ACCEPTED && call.service != SITE_POLL) return SITE_DONE;
    if (reason == Dmr::RINGING && call.ringsFirst) return SITE_RINGING;
    call.tellsStatus = reason == Dmr::UNIT_STATUS;
    call.refusal = static_cast<uint8_t>(call.tellsStatus ? Dmr::POLLED_STATUS : reason);
    if (call.tellsStatus) call.status = static_cast<uint8_t>(answer->get(Dmr::INFO));
    return SITE_DECLINED;
}

void offer(const SiteCallRef& call) {
    const uint32_t unit = call->called.address;
    const auto conclude = [=](const SiteDmrMessage* answer) {
        siteExchange_Offered(call, outcomeOf(*call, answer));
    };
    const auto message = [=] { return passedOn(*call, call->caller, call->called); };
    if (call->called.kind == SITE_GROUP) {
        dmrSiteControl_Tell(call->service == SITE_MESSAGE ? message() : ahoyOf(*call));
        siteExchange_Offered(call, SITE_DONE);
    } else if (call->service == SITE_POLL) {
        dmrSiteControl_AskForUdt(unit, ahoyOf(*call), conclude);
    } else if (call->service != SITE_MESSAGE) {
        dmrSiteControl_Ask(unit, ahoyOf(*call), conclude);
    } else if (isMakers(requestOf(*call))) {
        dmrSiteControl_Ask(unit, message(), conclude);
    } else {
        dmrSiteControl_Ask(unit, ahoyOf(*call), [=](const SiteDmrMessage* answer) {
            if (outcomeOf(*call, answer) == SITE_DONE) {
                dmrSiteControl_Ask(unit, message(), conclude);
            } else {
                conclude(answer);
            }
        });
    }
}

void withdraw(const SiteCall& call) {
    dmrSiteControl_Ask(call.called.address, toCalled(call, Dmr::CANCEL, {}),
                       [](const SiteDmrMessage*) {});
}

// --- To the caller

SiteDmrMessage diversionOf(const SiteCall& call) {
    const SiteParty& to = call.called;
    const bool hasDigits = to.kind > SITE_GROUP;
    const auto digits = static_cast<uint32_t>(to.digits.size());
    SiteOctets data(hasDigits ? (digits + 1) / 2 : Dmr::INFORMATION);
    if (hasDigits) {
        siteBits_PutDigits(data, 1, digits + 1, to.digits);
    } else {
        siteBits_Put(data, {{{9, 24}, to.address}});
    }
    const uint32_t gateway = to.kind == SITE_GROUP ? Dmr::GPI : Dmr::MSI;
    SiteDmrMessage udt = dmrSiteBlocks_Udt(
        {{Dmr::UDT_FORMAT, hasDigits ? Dmr::FORMAT_DIGITS : Dmr::FORMAT_ADDRESSES},
         {Dmr::UDT_TARGET, call.caller},
         {Dmr::UDT_SOURCE, hasDigits ? to.address : gateway},
         {Dmr::UDT_SUPPLEMENTARY, 1}},
        data);
    siteBits_Put(udt.octets, {{Dmr::UDT_PAD, udt.get(Dmr::UDT_PAD) + digits % 2}});
    return udt;
}

void tellOfRegistration(const SiteCall& call, SiteOutcome outcome) {
    const bool isAboutIp = requestOf(call).get(Dmr::OPTIONS) & IS_ABOUT_IP;
    const bool isList = call.service == SITE_NOTICE && !isAboutIp;
    const uint32_t gateway = isList ? Dmr::TATTSI : isAboutIp ? Dmr::IPI : Dmr::REGI;
    if (outcome == SITE_DONE) {
        acknowledge(call.caller, gateway, isList ? Dmr::SUBSCRIBED : Dmr::REGISTERED,
                    isList || dmrSiteControl_Habits().fullResponse ? ALL_ATTACHED : 0);
    } else if (outcome < SITE_DONE) {
        acknowledge(call.caller, gateway, Dmr::WAIT);
    } else {
        acknowledge(call.caller, gateway,
                    call.service == SITE_NOTICE ? Dmr::USER_REFUSED : Dmr::REGISTRATION_DENIED);
    }
}

void tell(const SiteCall& call, SiteOutcome outcome) {
    constexpr Dmr::Reason reasons[] = {Dmr::WAIT,           Dmr::QUEUED,           Dmr::RINGING,
                                       Dmr::ACCEPTED,       Dmr::USER_REFUSED,     Dmr::SYSTEM_BUSY,
                                       Dmr::NOT_REGISTERED, Dmr::NOT_IN_CONTACT,   Dmr::CALLED_BUSY,
                                       Dmr::CALL_CANCELLED, Dmr::RECIPIENT_REFUSED};
    static_assert(std::size(reasons) == SITE_DECLINED);
    const SiteDmrMessage request = requestOf(call);
    if (request.get(Dmr::KIND) == Dmr::REGISTRATION) {
        tellOfRegistration(call, outcome);
    } else if (outcome == SITE_DIVERTED) {
        dmrSiteControl_Tell(diversionOf(call));
    } else if (outcome == SITE_DECLINED) {
        acknowledge(request, call.refusal, call.refusal == Dmr::POLLED_STATUS ? call.status : 0);
    } else if (outcome == SITE_DONE && call.service == SITE_POLL && !call.parts.empty()) {
        dmrSiteControl_Ask(call.caller,
                           passedOn(call, call.called.address, {SITE_UNIT, call.caller}),
                           [](const SiteDmrMessage*) {});
    } else {
        acknowledge(call.caller, acknowledgerOf(call), reasons[outcome]);
    }
}

// --- To both

// Members of the group may be at the gateway.
void grantOnDataChannels(const SiteDmrMessage& grant) {
    for (unsigned channel = 0; channel < SITE_DMR_PAYLOAD_CHANNELS; channel++) {
        if (!dmrSiteGateway_Has(channel)) continue;
        for (const SiteBurst& burst : dmrSiteBlocks_Bursts(grant))
            dmrSitePayload_Send(channel, burst);
    }
}

void grant(const SiteCall& call) {
    const bool isNew = call.grantedMs == site_Ms();  // else it only invites others to join
    if (isNew) dmrSitePayload_Begin(call.channel);
    const bool isGroup = call.called.kind == SITE_GROUP;
    if (dmrSiteControl_Habits().acksFirst && !isGroup && !call.request.empty()) {
        acknowledge(requestOf(call), Dmr::QUEUED);
        acknowledge(requestOf(call), Dmr::UNIT_ACCEPTED);
    }
    const SiteDmrMessage message = dmrSitePayload_Grant(call, false);
    for (unsigned i = 0; i < GRANTS; i++) {
        dmrSiteControl_Tell(message);
        if (isGroup && call.service == SITE_SPEECH_CALL) grantOnDataChannels(message);
    }
}

std::string messageText(const SiteCall& call) { return dmrSiteBlocks_ContentOf(udtOf(call)); }

constexpr SiteSignalling signalling = {
    .dispatcher = SITE_DMR_DISPATCHER,
    .channels = SITE_DMR_PAYLOAD_CHANNELS,
    .nameOf = dmrSiteBlocks_NameOf,
    .messageText = messageText,
    .collect = collect,
    .offer = offer,
    .withdraw = withdraw,
    .tell = tell,
    .grant = grant,
    .clear = dmrSitePayload_Clear,
};

// --- Requests

SiteParty calledOf(const SiteDmrMessage& request) {
    const uint32_t kind = request.get(Dmr::KIND), target = request.get(Dmr::TARGET);
    if (target == Dmr::PSTNI) return {SITE_TELEPHONE, target};
    if (target == Dmr::PABXI) return {SITE_EXTENSION, target};
    const bool isGroup = kind == Dmr::STATUS ? request.get(Dmr::OPTIONS) & STATUS_FOR_GROUP
                                             : kind <= Dmr::GROUP_MESSAGE && kind % 2 == 1;
    if (isGroup) return {SITE_GROUP, target};
    return {target > Dmr::LAST_UNIT ? SITE_GATEWAY : SITE_UNIT, target};
}

// Before the standard's version 2 both ends of a diversion went to one address.
void readDiversion(SiteCall& call, const SiteDmrMessage& request) {
    constexpr SiteService byBit[] = {SITE_STATUS, SITE_MESSAGE, SITE_DATA_CALL, SITE_SPEECH_CALL};
    const uint32_t options = request.get(Dmr::OPTIONS);
    for (size_t bit = 0; bit < std::size(byBit); bit++) {
        if (options >> bit & 1) call.divertedServices |= siteServiceBit(byBit[bit]);
    }
    call.service = options & SETS_DIVERSION ? SITE_DIVERT : SITE_END_DIVERSION;
    if (request.get(Dmr::TARGET) == Dmr::DIVERTI && dmrSiteControl_Habits().version >= 2) {
        call.service = SITE_END_DIVERSIONS_TO_ME;
    }
}

// Nothing: the site doesn't offer that.
std::optional<SiteCall> callOf(const SiteDmrMessage& request) {
    const uint32_t kind = request.get(Dmr::KIND), options = request.get(Dmr::OPTIONS);
    SiteCall call{
        .caller = request.source(), .called = calledOf(request), .request = request.octets};
    if (kind <= Dmr::GROUP_DATA) {
        call.service = kind <= Dmr::GROUP_SPEECH ? SITE_SPEECH_CALL : SITE_DATA_CALL;
        call.isEmergency = request.get(Dmr::EMERGENCY);
        call.isPriority = request.get(Dmr::PRIORITY) != 0;
        call.isBroadcast = kind == Dmr::GROUP_SPEECH && request.get(Dmr::BROADCAST);
        call.ringsFirst = kind == Dmr::UNIT_SPEECH && request.get(Dmr::BLOCKS) != AMBIENT_BLOCKS;
    } else if (kind == Dmr::POLL ||
               (isMakers(request) && (options & MAKER_FUNCTION) == MAKER_POLL)) {
        call.service = SITE_POLL;
    } else if (kind <= Dmr::GROUP_MESSAGE || isMakers(request)) {
        call.service = SITE_MESSAGE;
    } else if (kind == Dmr::STATUS) {
        call.service = SITE_STATUS;
        call.status =
            static_cast<uint8_t>(request.get(Dmr::STATUS_HIGH) << 2 | request.get(Dmr::BLOCKS));
    } else if (kind == Dmr::DIVERSION) {
        readDiversion(call, request);
    } else if (kind == Dmr::REGISTRATION) {
        const bool appends = options & IS_ABOUT_IP || request.get(Dmr::ATTACHMENT) == ATTACHES_LIST;
        call.service = appends ? SITE_NOTICE : SITE_REGISTRATION;
    } else {
        return std::nullopt;
    }
    return call;
}

// The grant is answer enough; an acknowledgement would end the call for the unit.
void onAnswer(const SiteDmrMessage& request) {
    const bool isAccepted = !request.get(Dmr::REJECTS);
    const SiteCallRef call = siteExchange_Answer(request.source(), isAccepted);
    if (!isAccepted && dmrSiteControl_Habits().silentDecline) return;
    if (!call || !isAccepted) {
        acknowledge(request, isAccepted ? Dmr::CANCEL_REFUSED : Dmr::ACCEPTED);
    } else if (call->state != SITE_CALL_CONNECTED) {
        acknowledge(request, Dmr::WAIT);
    }
}

// A listener has left his call for a moment, to have its talker stopped.
bool interrupts(const SiteCall& request) {
    if (request.service != SITE_STATUS ||
        (request.status != STATUS_INTERRUPT && request.status != STATUS_LEAVE)) {
        return false;
    }
    for (unsigned channel = 0; channel < SITE_DMR_PAYLOAD_CHANNELS; channel++) {
        const SiteCallRef call = siteExchange_CallOn(channel);
        if (!call) continue;
        const bool isHis = call->called.kind == SITE_GROUP || call->caller == request.caller
                               ? call->called.address == request.called.address
                               : call->called.address == request.caller;
        if (!isHis) continue;
        const bool isAllowed = siteExchange_Manner() != SITE_REFUSES;
        acknowledge(request.caller, Dmr::TSI, isAllowed ? Dmr::ACCEPTED : Dmr::USER_REFUSED);
        if (isAllowed) dmrSitePayload_Interrupt(channel);
        if (isAllowed && request.status == STATUS_LEAVE)
            siteExchange_Disconnect(channel, request.caller);
        return true;
    }
    return false;
}

}  // namespace

void dmrSiteCalls_Start() { siteExchange_Start(signalling); }

void dmrSiteCalls_OnRequest(const SiteDmrMessage& request) {
    if (siteDesk_Replies() || siteExchange_Manner() == SITE_IGNORES) return;
    if (isMakers(request) && dmrSiteControl_Habits().standardOnly) return;
    const uint32_t kind = request.get(Dmr::KIND);
    if (kind == Dmr::ANSWER) {
        onAnswer(request);
    } else if (kind == Dmr::CANCEL) {
        acknowledge(request, Dmr::ACCEPTED);
        siteExchange_Withdraw(request.source());
    } else if (kind == Dmr::REGISTRATION &&
               !(request.get(Dmr::OPTIONS) & (REGISTERS | IS_ABOUT_IP))) {
        acknowledge(request.source(), Dmr::REGI, Dmr::REGISTERED);
        siteExchange_Deregister(request.source());
    } else if (const std::optional<SiteCall> call = callOf(request); !call) {
        acknowledge(request, Dmr::NOT_SUPPORTED);
    } else if (!interrupts(*call)) {
        siteExchange_Request(*call);
    }
}
