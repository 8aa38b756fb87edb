// bearer/v0: the applications that carry calls and messages for a trunked radio, and where each one
// offers its services. Bearer 0 is the radio's own network. In PERS.
#pragma once
#include "api/bearer/bearerMessages.h"
#include "api/core/apiHandler.h"

extern const ApiFamily api_Bearers;

enum BearerEndpointKind : uint8_t {  // in the order of BearerUris
    ENDPOINT_RADIO,
    ENDPOINT_NETWORK,
    ENDPOINT_VOICE,
    ENDPOINT_PRESENCE,
    ENDPOINT_AFFILIATION,
    ENDPOINT_LOCATION,
    ENDPOINT_STATUSES,
    ENDPOINT_TEXTS,
    ENDPOINT_GROUPS,
    ENDPOINT_SHORT_DATA,
    ENDPOINT_DIVERSION,
    ENDPOINT_KINDS,
};
struct BearerEndpoint {
    CoapPeer peer;
    char path[101];
};
// Null: the bearer has no such service.
const BearerEndpoint* apiBearer_GetEndpoint(uint32_t bearer, BearerEndpointKind endpoint);

uint32_t apiBearer_FindByName(std::string_view name);  // BEARER_NONE: nobody has it
const char* apiBearer_GetName(uint32_t bearer);        // empty: the place is free

// Changes with each registration: the application may have started anew, and counts from 1 again.
uint32_t apiBearer_RegistrationNumber(uint32_t bearer);

// How a request to a bearer has ended, and what the radio answers to one of the bearer's.
enum BearerResult : uint32_t {
    BEARER_RESULT_UNKNOWN,
    BEARER_RESULT_DONE,
    BEARER_RESULT_FAILED,
    BEARER_RESULT_BUSY,
    BEARER_RESULT_OVERLOADED,
    BEARER_RESULT_UNOBTAINABLE,
    BEARER_RESULT_NOT_SUPPORTED,
    BEARER_RESULT_NO_SERVICE,
    BEARER_RESULT_FORBIDDEN,
    BEARER_RESULT_REFUSED,
    BEARER_RESULT_IN_PROGRESS,
    BEARER_RESULT_CANCELLED,
};
// What the receiver of a message has answered, as it stands in the payloads.
constexpr int32_t BEARER_RESPONSE_PENDING = 8;
BearerResult apiBearer_ResultOfResponse(int32_t response);
