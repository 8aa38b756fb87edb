// The resources of the device API, a row for each, and those who observe them. Everything runs in
// PERS.
#pragma once
#include "api/coap/coapMessage.h"

struct ApiResource;

// What a handler is asked: by a request, or for an observer, whose registration is the request
// then.
struct ApiQuery {
    const ApiResource& resource;
    const CoapMessage& request;
    std::string_view member;  // what stands for the '*' of the resource's path
    // Of the request: the same when a handler that waits is asked again. What it has begun ends
    // with the request, which coap_IsWaiting tells.
    uint32_t number;
    const CoapPeer* peer;  // null: for an observer
};

enum ApiOutcome : uint8_t { OUTCOME_DONE, OUTCOME_WAIT, OUTCOME_REFUSED };
struct [[nodiscard]] ApiResult {
    ApiOutcome outcome;
    CoapCode code;
    const char* text;     // null: none
    const void* handler;  // who refuses: clients see the address before the text
};
constexpr ApiResult API_DONE = {OUTCOME_DONE};
constexpr ApiResult API_WAIT = {OUTCOME_WAIT};  // asked again each second, for half a minute
// The text holds until the next refusal; 64 characters of it are sent.
[[gnu::format(printf, 2, 3)]] ApiResult api_Refuse(CoapCode code, const char* format, ...);

struct ApiAnswer {
    CoapCode code;       // 0: what goes with the method
    char location[300];  // where the client finds more: "text-msg/v0/messages/send?id=7"
    uint8_t* payload;    // from osHeap_
    size_t payloadSize;
};

using ApiHandler = ApiResult (*)(const ApiQuery& query, ApiAnswer& answer);

// A general row comes first, then those for a query or for one member: the last one that fits a
// request answers it. A method without a handler is refused.
struct ApiResource {
    std::string_view path;   // "voice/v0/sessions/*/talker": '*' is any member that the radio has
    std::string_view query;  // "pin=": for requests with this key only
    bool observable;         // through its get handler
    ApiHandler get;
    ApiHandler put;
    ApiHandler post;
    ApiHandler del;
    bool (*has)(std::string_view member);
    bool calls;                 // others, by PUT or POST: not for a disabled radio
    const char* emptyText;      // to who sends no payload, or one that can't be decoded; null: the
    const char* malformedText;  // usual texts
};

void coap_AddResources(std::span<const ApiResource> resources);  // at the start; not copied
// Asked before each handler: what it refuses doesn't get there.
void coap_SetGuard(ApiResult (*guard)(const ApiQuery& query));

// Tells the observers: of one member, or of all that fit the path. Also when there is nothing any
// more, which ends their observations.
void coap_ResourceChanged(std::string_view path, std::string_view member = {});

// --- For the exchanges

bool coap_HasResource(const CoapMessage& request);

struct CoapReply {
    CoapType type;
    uint16_t id;
};
// Runs the request's handler and writes the answer; null: the handler asks to wait. Who observes
// from now on is the peer.
const CoapDatagram* coap_Answer(const CoapPeer& peer, const CoapMessage& request, uint32_t number,
                                CoapReply reply);
const CoapDatagram* coap_WriteRefusal(const CoapMessage& request, CoapReply reply,
                                      const ApiResult& refusal);

void coap_RunObservers(uint64_t nowMs);
// An acknowledgement or a reset; false: it belongs to no notification.
bool coap_ObserverReplied(const CoapPeer& peer, uint16_t id, bool reset);
