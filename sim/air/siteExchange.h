// The exchange of a trunking site: who is registered, who calls whom, diversions, the queue, the
// channels and the dispatcher. It is the same for MPT1327 and DMR; what goes over the air it leaves
// to the site's SiteSignalling.
#pragma once
#include <memory>

#include "sim/air/siteBits.h"

enum SitePartyKind : uint8_t {
    SITE_UNIT,
    SITE_GROUP,
    SITE_TELEPHONE,
    SITE_EXTENSION,
    SITE_GATEWAY
};
struct SiteParty {
    SitePartyKind kind;
    uint32_t address;
    std::string digits;  // of a telephone or an extension
    bool operator==(const SiteParty&) const = default;
};

enum SiteService : uint8_t {
    SITE_REGISTRATION,
    SITE_SPEECH_CALL,
    SITE_DATA_CALL,
    SITE_STATUS,
    SITE_MESSAGE,
    SITE_POLL,  // asks the called unit for a message
    SITE_DIVERT,
    SITE_END_DIVERSION,
    SITE_END_DIVERSIONS_TO_ME,
    SITE_NOTICE,  // for the site alone, which has it once it is collected
};
constexpr uint32_t siteServiceBit(SiteService service) { return 1u << service; }

enum SiteOutcome : uint8_t {
    // The request goes on:
    SITE_WAIT,
    SITE_QUEUED,
    SITE_RINGING,
    // It has ended:
    SITE_DONE,
    SITE_REFUSED,
    SITE_OVERLOADED,
    SITE_MISSING,  // not registered
    SITE_SILENT,
    SITE_ENGAGED,
    SITE_UNANSWERED,
    SITE_REJECTED,  // by the user
    SITE_DECLINED,  // by his radio, with `refusal`
    SITE_DIVERTED,  // to what is now `called`
};

enum SiteCallState : uint8_t {
    SITE_CALL_HELD,  // by `answer queue`
    SITE_CALL_COLLECTING,
    SITE_CALL_QUEUED,
    SITE_CALL_OFFERED,
    SITE_CALL_RINGING,
    SITE_CALL_CONNECTED,
    SITE_CALL_ENDED,
};

struct SiteCall {
    SiteService service;
    uint32_t caller;
    SiteParty called;
    std::vector<uint32_t> helped;  // others who call for help in the same group call
    bool isEmergency, isPriority, isBroadcast, ringsFirst;
    bool helpsCaller;  // it is he, too, who calls for help
    uint8_t status;
    uint32_t divertedServices;      // a siteServiceBit for each
    uint32_t divertedUnit;          // 0: the caller
    SiteOctets request;             // as it was heard; empty when the site calls
    std::vector<SiteOctets> parts;  // of a message, as they go over the air
    uint8_t refusal;                // in the protocol's own code
    bool tellsStatus;               // the refusal is an answer: the called radio's own status
    void (*onEnd)(const SiteCall& call, SiteOutcome outcome);  // in place of the dispatcher's line

    // Written by the exchange:
    SiteCallState state;
    unsigned channel;  // from 0, once it is connected
    uint64_t sinceMs;  // its request; when connected, its latest transmission
    uint64_t grantedMs;
    std::optional<uint64_t> acceptedMs;
};
// An answer may come when its call has ended: the exchange then passes it over.
using SiteCallRef = std::shared_ptr<SiteCall>;

struct SiteSignalling {
    uint32_t dispatcher;
    unsigned channels;
    std::string (*nameOf)(uint32_t address);
    std::string (*messageText)(const SiteCall& call);

    // Fetches from the caller what his request had no room for, and ends in
    // siteExchange_Collected() or siteExchange_End().
    void (*collect)(const SiteCallRef& call);
    // Asks a unit for a call, or delivers to a unit or group; ends in siteExchange_Offered().
    void (*offer)(const SiteCallRef& call);
    void (*withdraw)(const SiteCall& call);                   // the offer
    void (*tell)(const SiteCall& call, SiteOutcome outcome);  // the caller
    void (*grant)(const SiteCall& call);
    void (*clear)(const SiteCall& call);
};

enum SiteManner : uint8_t { SITE_ACCEPTS, SITE_REFUSES, SITE_QUEUES, SITE_IGNORES };

void siteExchange_Start(const SiteSignalling& signalling);
void siteExchange_Tick();
void siteExchange_SetManner(SiteManner manner);
SiteManner siteExchange_Manner();

// --- What units ask and answer

void siteExchange_Request(SiteCall request);
void siteExchange_Collected(const SiteCallRef& call);
void siteExchange_Offered(const SiteCallRef& call, SiteOutcome answer);  // SITE_DONE: it is taken
void siteExchange_End(const SiteCallRef& call, SiteOutcome outcome);
// The user's, to the call that rings or has rung. Null: there is none.
SiteCallRef siteExchange_Answer(uint32_t unit, bool isAccepted);
void siteExchange_Cancel(uint32_t caller);
void siteExchange_Withdraw(uint32_t caller);          // also from a call that runs
void siteExchange_ExpectRegistration(uint32_t unit);  // which doesn't end a call that it waits for
void siteExchange_Deregister(uint32_t unit);

// --- Channels

SiteCallRef siteExchange_CallOn(unsigned channel);  // null: it is free
SiteCall siteExchange_Invitation(SiteCall call);    // for late entry: it names who needs help
void siteExchange_NoteTransmission(unsigned channel);
void siteExchange_Disconnect(unsigned channel,
                             uint32_t unit);  // not everybody may end a group call
void siteExchange_Clear(unsigned channel);
void siteExchange_ClearAll();
void siteExchange_Forget();  // radios, calls and diversions, and tells nobody
void siteExchange_Withhold(unsigned channel, bool isWithheld);  // the site has another use for it

// --- The site's own

void siteExchange_Place(SiteCall call);
std::span<const uint32_t> siteExchange_Units();
bool siteExchange_IsRegistered(uint32_t unit);
bool siteExchange_HasDeregistered(uint32_t unit);
std::string siteExchange_NameOf(const SiteParty& party);
const char* siteExchange_WordsOf(SiteOutcome outcome);
