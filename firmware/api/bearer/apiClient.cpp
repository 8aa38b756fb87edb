#include "api/bearer/apiClient.h"

#include <algorithm>
#include <cstdio>

#include "platform/osHeap.h"

namespace {

constexpr uint32_t ANSWER_SECONDS = 4, SILENCE_SECONDS = 60;
constexpr uint32_t RENEW_MS = 55'000, RETRY_MS = 500, POLL_MS = 3000;

struct BearerAnswer : TimeoutHolder {  // from osHeap_, until the bearer has taken it
    BearerRequest request;
    uint32_t registration;
    uint32_t tries;
    size_t length;
    uint8_t payload[16];
};

constinit struct {
    uint32_t tickets;
    BearerObservation* observations;
    uint32_t answersWaiting;  // to be told again
    char path[sizeof(BearerEndpoint::path) + sizeof(BearerPath::below)];
} self{};

bool address(const BearerPath& path, ClientRequestSpec* spec) {
    const BearerEndpoint* endpoint = apiBearer_GetEndpoint(path.bearer, path.endpoint);
    if (!endpoint) return false;
    snprintf(self.path, sizeof self.path, "%s%s", endpoint->path, path.below);
    spec->peer = endpoint->peer;
    spec->path = self.path;
    return true;
}

void onNotification(const ClientResponse& response, BearerTicket ticket) {
    BearerObservation* observation = self.observations;
    while (observation && observation->ticket != ticket) observation = observation->next;
    if (!observation) return;
    // Whom the bearer hasn't answered it won't tell of changes either.
    if (response.code == COAP_NO_RESPONSE) {
        baseLib_TimeoutArm(observation, RETRY_MS);  // that has taken long enough
    } else if (observation->spec.polls || apiClient_MayAskAgain(response)) {
        apiClient_RenewSoon(observation);
    }
    observation->spec.handler(response, observation->spec.argument);
}

void onAnswerTaken(const ClientResponse& response, uintptr_t argument);

void tell(BearerAnswer* answer) {
    BearerRequest request = answer->request;
    request.handler = onAnswerTaken;
    request.argument = reinterpret_cast<uintptr_t>(answer);
    answer->tries++;
    // One that has started anew counts from 1 again: it would take this for another answer.
    if (answer->registration == apiBearer_RegistrationNumber(request.path.bearer) &&
        apiClient_Send(request, {answer->payload, answer->length})) {
        return;
    }
    osHeap_Free(answer);
}

void tellAgain(TimeoutHolder* holder) {
    self.answersWaiting--;
    baseLib_TimeoutCancel(holder);  // its memory, too, ends here
    tell(static_cast<BearerAnswer*>(holder));
}

void onAnswerTaken(const ClientResponse& response, uintptr_t argument) {
    constexpr uint32_t MOST_TRIES = 10, MOST_WAITING = 50;
    auto* answer = reinterpret_cast<BearerAnswer*>(argument);
    const bool hasFailed = apiClient_MayAskAgain(response);
    if (hasFailed && answer->tries < MOST_TRIES && self.answersWaiting < MOST_WAITING) {
        self.answersWaiting++;
        return baseLib_TimeoutArm(answer, POLL_MS);
    }
    // Who doesn't know of it any more at a later try has taken it before.
    const BearerRequest& request = answer->request;
    if (request.handler && (hasFailed || answer->tries == 1))
        request.handler(response, request.argument);
    osHeap_Free(answer);
}

}  // namespace

BearerTicket apiClient_NewTicket(uint32_t bearer) {
    return BearerTicket{++self.tickets} * BEARER_PLACES + bearer % BEARER_PLACES;
}

BearerPath apiClient_Path(uint32_t bearer, BearerEndpointKind endpoint, const char* pattern,
                          uint32_t number) {
    BearerPath path = {bearer, endpoint};
    snprintf(path.below, sizeof path.below, pattern, static_cast<unsigned>(number));
    return path;
}

bool apiClient_Send(const BearerRequest& request, CoapBytes payload) {
    ClientRequestSpec spec = {.payload = payload,
                              .timeoutSeconds = ANSWER_SECONDS,
                              .handler = request.handler,
                              .argument = request.argument,
                              .replaces = request.replaces};
    if (!address(request.path, &spec)) return false;
    if (request.method == COAP_GET) return api_ClientGet(spec);
    if (request.method == COAP_PUT) return api_ClientPut(spec);
    return request.method == COAP_POST ? api_ClientPost(spec) : api_ClientDelete(spec);
}

void apiClient_Answer(const BearerRequest& request, CoapBytes payload) {
    BearerAnswer* answer = osHeap_New<BearerAnswer>();
    if (payload.size() > sizeof answer->payload) sysErr_FatalStop(payload.size());
    baseLib_TimeoutInit(answer, tellAgain);
    answer->request = request;
    answer->registration = apiBearer_RegistrationNumber(request.path.bearer);
    answer->length = payload.size();
    std::ranges::copy(payload, answer->payload);
    tell(answer);
}

bool apiClient_Observe(BearerObservation* observation, const ObservationSpec& spec) {
    apiClient_EndObservation(observation);
    if (!apiBearer_GetEndpoint(spec.path.bearer, spec.path.endpoint)) return false;
    baseLib_TimeoutInit(observation, [](TimeoutHolder* holder) {
        apiClient_Renew(static_cast<BearerObservation*>(holder));
    });
    observation->spec = spec;
    observation->ticket = apiClient_NewTicket(spec.path.bearer);
    observation->next = self.observations;
    self.observations = observation;
    apiClient_Renew(observation);
    return true;
}

void apiClient_EndObservation(BearerObservation* observation) {
    if (observation->ticket == 0) return;
    BearerObservation** place = &self.observations;
    while (*place != observation) place = &(*place)->next;
    *place = observation->next;
    baseLib_TimeoutCancel(observation);
    if (observation->token.length > 0) api_ClientCancel(observation->token);
    *observation = {};
}

void apiClient_Renew(BearerObservation* observation) {
    if (observation->ticket == 0) return;
    const ObservationSpec& wanted = observation->spec;
    ClientRequestSpec spec = {.timeoutSeconds = wanted.polls ? ANSWER_SECONDS : SILENCE_SECONDS,
                              .handler = onNotification,
                              .argument = observation->ticket,
                              .everyChange = wanted.pace == PACE_EVERY_CHANGE};
    const bool isSent = address(wanted.path, &spec) && api_ClientObserve(spec, &observation->token);
    const uint32_t retryMs = wanted.polls ? POLL_MS : RETRY_MS;
    baseLib_TimeoutArm(observation, isSent ? RENEW_MS : retryMs);
}

void apiClient_RenewSoon(BearerObservation* observation) {
    if (observation->ticket != 0) baseLib_TimeoutArm(observation, POLL_MS);
}

void apiClient_RenewAll(uint32_t bearer) {
    for (BearerObservation* each = self.observations; each; each = each->next) {
        if (each->spec.path.bearer == bearer) apiClient_Renew(each);
    }
}

bool apiClient_ReadIds(const ClientResponse& response, BearerMessageIds* ids) {
    api_MessageList list{};
    *ids = {};
    if (!apiClient_Read(response, &list)) return false;
    for (const uint32_t id : std::span(list.id, list.id_count)) ids->add(id);
    return true;
}

[[gnu::noinline]] void apiClient_RecordAnswer(const ClientResponse& response, uint32_t bearer) {
    sysErr_RecordAt(__builtin_return_address(0), response.code, bearer, response.payload.size());
}
