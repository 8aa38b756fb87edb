// What all clients of a bearer's services share: requests below an endpoint, observations that
// renew themselves, and tickets, by which an answer finds its request and no later one. In PERS.
#pragma once
#include <pb_decode.h>

#include "api/bearer/apiBearer.h"
#include "api/coap/coapClient.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"

// Never 0, and never the same again. It knows its bearer.
using BearerTicket = uintptr_t;
BearerTicket apiClient_NewTicket(uint32_t bearer);
constexpr uint32_t apiClient_BearerOf(BearerTicket ticket) { return ticket % BEARER_PLACES; }

struct BearerPath {
    uint32_t bearer;
    BearerEndpointKind endpoint;
    char below[44];  // "/sessions/12/talker"; empty: the endpoint itself
};
// The pattern has a %u where the number belongs.
BearerPath apiClient_Path(uint32_t bearer, BearerEndpointKind endpoint, const char* pattern = "",
                          uint32_t number = 0);

struct BearerRequest {
    CoapCode method;
    BearerPath path;
    ClientHandler handler;  // null: nobody cares for the answer
    uintptr_t argument;
    bool replaces;  // as in ClientRequestSpec
};
// False: the bearer has no such endpoint, or nothing was sent; the handler isn't called.
bool apiClient_Send(const BearerRequest& request, CoapBytes payload = {});

template <class Payload>
bool apiClient_SendPayload(const BearerRequest& request, const Payload& payload) {
    PbBuffer buffer;
    const bool isSent =
        pbw_Encode(&buffer, payload) && apiClient_Send(request, {buffer.data, buffer.size});
    pbw_FreeEncoded(&buffer);
    return isSent;
}

// An answer that somebody beyond the bearer waits for: while the bearer fails, it is told again for
// half a minute, unless many others are. The request's handler hears how that has ended.
void apiClient_Answer(const BearerRequest& request, CoapBytes payload);

template <class Payload>
void apiClient_AnswerPayload(const BearerRequest& request, const Payload& payload) {
    PbBuffer buffer;
    if (pbw_Encode(&buffer, payload)) apiClient_Answer(request, {buffer.data, buffer.size});
    pbw_FreeEncoded(&buffer);
}

// --- Observations

enum ObservationPace : uint8_t {
    PACE_LATEST,        // at most once a second
    PACE_EVERY_CHANGE,  // at once
};
struct ObservationSpec {
    BearerPath path;
    ClientHandler handler;
    uintptr_t argument;
    ObservationPace pace;
    bool polls;  // asks again 3 s after each answer: a silent bearer is noticed, and no news lost
};
struct BearerObservation : TimeoutHolder {  // stays in its place while it lasts
    ObservationSpec spec;
    CoapToken token;
    BearerTicket ticket;  // 0: it has ended
    BearerObservation* next;
};
// Ends the one before. False: the bearer has no such endpoint, and nothing is observed.
bool apiClient_Observe(BearerObservation* observation, const ObservationSpec& spec);
void apiClient_EndObservation(BearerObservation* observation);  // its handler isn't called again
void apiClient_Renew(BearerObservation* observation);           // asks now, if it lasts
void apiClient_RenewSoon(BearerObservation* observation);
void apiClient_RenewAll(uint32_t bearer);

// --- Answers

// The bearer itself has failed, or hasn't answered: maybe only for a moment.
inline bool apiClient_MayAskAgain(const ClientResponse& response) {
    return response.code >= COAP_INTERNAL_ERROR;
}

template <class Payload>
[[nodiscard]] bool apiClient_Read(const ClientResponse& response, Payload* payload) {
    return response.code == COAP_CONTENT && pbw_Decode(payload, response.payload);
}

using BearerMessageIds = BoundedList<uint32_t, 10>;
[[nodiscard]] bool apiClient_ReadIds(const ClientResponse& response, BearerMessageIds* ids);

// For a list without a fixed size in a payload: `take` gets each item, and may refuse the whole.
template <class Item, class Take>
pb_callback_t apiClient_EachItem(Take* take) {
    const auto decode = [](pb_istream_t* stream, const pb_field_t*, void** argument) {
        Item item{};
        return pb_decode(stream, nanopb::MessageDescriptor<Item>::fields(), &item) &&
               (*static_cast<Take*>(*argument))(item);
    };
    return {.funcs = {.decode = decode}, .arg = take};
}

// Records what a bearer has answered, where nobody else will hear of it.
void apiClient_RecordAnswer(const ClientResponse& response, uint32_t bearer);
