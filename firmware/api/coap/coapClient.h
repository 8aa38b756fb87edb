// Requests of the radio to others, whose resources it uses. In PERS, unless said.
#pragma once
#include "api/coap/coapMessage.h"

struct ClientResponse {
    CoapCode code;  // COAP_NO_RESPONSE: the request has failed
    CoapPeer peer;
    CoapBytes payload;
    std::string_view locationPath;  // "messages/send/17"
    std::string_view locationQuery;
    uint16_t contentFormat;
};
// Called by itself, never inside a request; what it wants to keep it copies.
using ClientHandler = void (*)(const ClientResponse& response, uintptr_t argument);

struct ClientRequestSpec {
    CoapPeer peer;
    std::string_view path;  // with its query: "messages/received?id=17"
    CoapBytes payload;      // at most COAP_LONGEST_PAYLOAD
    uint32_t timeoutSeconds;
    ClientHandler handler;  // null: nobody cares
    uintptr_t argument;
    bool everyChange;  // of what is observed; else the latest state, at most once a second
    bool replaces;     // earlier requests for this resource, as each PUT and DELETE does
};

// False: not sent, and the handler isn't called.
[[nodiscard]] bool api_ClientGet(const ClientRequestSpec& request);
[[nodiscard]] bool api_ClientPut(const ClientRequestSpec& request);
[[nodiscard]] bool api_ClientPost(const ClientRequestSpec& request);
[[nodiscard]] bool api_ClientDelete(const ClientRequestSpec& request);

// The handler is called for each notification until the token is cancelled, the server refuses, or
// nothing has come for the timeout. An empty token gets its value here; the same token again
// renews.
[[nodiscard]] bool api_ClientObserve(const ClientRequestSpec& request, CoapToken* token);
void api_ClientCancel(CoapToken token);  // any task

// Asks whether anybody is at the peer's port: whatever he answers comes with COAP_EMPTY.
void api_ClientPing(const CoapPeer& peer, ClientHandler handler, uintptr_t argument);

struct CoapUriParts {
    CoapPeer peer;          // zeros for a path alone: "/x/y"
    std::string_view path;  // of the given text, with the query and without the first '/'
};
// "coap://10.0.0.1:5683/x/y?z=1"; the host is an address in four numbers.
[[nodiscard]] bool api_ParseCoapUri(std::string_view text, CoapUriParts* parts);

// --- For the exchanges

void coap_RunClients(uint64_t nowMs);
void coap_ClientReplied(const CoapPeer& peer, const CoapMessage& message);
// A response that comes by itself; false: nobody waits for it.
bool coap_ClientAnswered(const CoapPeer& peer, const CoapMessage& message);
