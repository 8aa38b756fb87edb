#include "api/bearer/bearerStatus.h"

#include <pb_encode.h>

#include <cstring>
#include <utility>

namespace {

constexpr char SENT_MESSAGE[] = "/messages/send/%u";

struct Pending {
    BearerTicket ticket;  // 0: nothing
    uint32_t id;
};

constinit struct {
    BearerStatusHooks hooks;
    BearerObservation list;

    Pending send;
    BearerObservation sent;
    Pending fetch;
} self{};

BearerPath pathOf(uint32_t bearer, const char* pattern, uint32_t id = 0) {
    return apiClient_Path(bearer, ENDPOINT_STATUSES, pattern, id);
}

BearerResult resultOfState(const api_StatusMessage& message) {
    constexpr int32_t FAILED = 4, RECEIVED = 5, ANSWERED = 7;
    if (message.state == RECEIVED) return BEARER_RESULT_DONE;
    if (message.state == ANSWERED) return apiBearer_ResultOfResponse(message.response);
    if (message.state == FAILED) return BEARER_RESULT_FAILED;
    return message.state > 0 && message.state < ANSWERED ? BEARER_RESULT_IN_PROGRESS
                                                         : BEARER_RESULT_UNKNOWN;
}

BearerResult readMessage(const ClientResponse& response, api_StatusMessage* message) {
    const CoapCode code = response.code;
    if (apiClient_Read(response, message)) return resultOfState(*message);
    if (code == COAP_CONTENT || code == COAP_NO_RESPONSE) return BEARER_RESULT_NO_SERVICE;
    if (code == COAP_BAD_REQUEST || code == COAP_NOT_FOUND) return BEARER_RESULT_FAILED;
    return code == COAP_FORBIDDEN ? BEARER_RESULT_FORBIDDEN : BEARER_RESULT_UNKNOWN;
}

// --- Sending

void resetSend() {
    apiClient_EndObservation(&self.sent);
    self.send = {};
}

void reportSent(BearerResult result, uint32_t bearer) {
    if (self.hooks.sent) self.hooks.sent(result, bearer);
}

void endSend(BearerResult result) {
    const uint32_t bearer = apiClient_BearerOf(self.send.ticket);
    resetSend();
    reportSent(result, bearer);
}

void bearerStatus_OnSentState(const ClientResponse& response, uintptr_t) {
    if (apiClient_MayAskAgain(response)) return;
    api_StatusMessage message{};
    const BearerResult result = readMessage(response, &message);
    if (result != BEARER_RESULT_IN_PROGRESS) endSend(result);
}

BearerResult resultOfRefusal(CoapCode code) {
    if (code == COAP_CREATED || code == COAP_UNAVAILABLE || code == COAP_NO_RESPONSE) {
        return BEARER_RESULT_NO_SERVICE;
    }
    if (code == COAP_BAD_REQUEST) return BEARER_RESULT_FAILED;
    return code == COAP_FORBIDDEN ? BEARER_RESULT_FORBIDDEN : BEARER_RESULT_UNKNOWN;
}

void bearerStatus_OnCreated(const ClientResponse& response, BearerTicket ticket) {
    uint32_t id = 0;
    const bool isLocated =
        response.code == COAP_CREATED && api_LastPathNumber(response.locationPath, &id);
    const BearerPath path = pathOf(apiClient_BearerOf(ticket), SENT_MESSAGE, id);
    if (ticket != self.send.ticket) {  // its sender has given it up
        if (isLocated) apiClient_Send({COAP_DELETE, path});
        return;
    }
    if (!isLocated) return endSend(resultOfRefusal(response.code));
    self.send.id = id;
    if (!apiClient_Observe(&self.sent, {.path = path,
                                        .handler = bearerStatus_OnSentState,
                                        .pace = PACE_EVERY_CHANGE,
                                        .polls = true})) {
        endSend(BEARER_RESULT_FAILED);
    }
}

bool writeText(pb_ostream_t* stream, const pb_field_t* field, void* const* argument) {
    const auto* text = static_cast<const pb_byte_t*>(*argument);
    const size_t length = strlen(static_cast<const char*>(*argument));
    return length == 0 ||
           (pb_encode_tag_for_field(stream, field) && pb_encode_string(stream, text, length));
}

void bearerStatus_Send(const BearerStatusSend& message) {
    BearerStatusSend sent = message;
    api_StatusMessageSendRequest payload = {.has_to = true,
                                            .has_status = true,
                                            .status = message.status,
                                            .has_individual = true,
                                            .individual = message.individual,
                                            .text = {{.encode = writeText}, sent.text},
                                            .has_origin = message.category != BEARER_STATUS_PLAIN,
                                            .origin = static_cast<int32_t>(message.category)};
    const BearerRequest request = {COAP_POST, pathOf(message.bearer, "/messages/send"),
                                   bearerStatus_OnCreated, apiClient_NewTicket(message.bearer)};
    if (self.send.ticket != 0 || !addr_ToUri(payload.to, sizeof payload.to, message.to) ||
        !apiClient_SendPayload(request, payload)) {
        return reportSent(BEARER_RESULT_FAILED, message.bearer);
    }
    self.send = {request.argument};
}

void bearerStatus_Cancel(uint32_t bearer) {
    if (self.send.ticket == 0 || apiClient_BearerOf(self.send.ticket) != bearer) return;
    if (self.sent.ticket != 0) apiClient_Send({COAP_DELETE, self.sent.spec.path});
    resetSend();
}

// --- Receiving

void bearerStatus_OnReceivedList(const ClientResponse& response, uintptr_t bearer) {
    BearerMessageIds ids;
    if (apiClient_ReadIds(response, &ids)) self.hooks.listed(ids, static_cast<uint32_t>(bearer));
}

void reportFetched(const BearerStatusMessage& message, uint32_t bearer) {
    if (self.hooks.fetched) self.hooks.fetched(message, bearer);
}

void bearerStatus_OnMessage(const ClientResponse& response, BearerTicket ticket) {
    if (ticket != self.fetch.ticket) return;
    const uint32_t id = std::exchange(self.fetch, {}).id;
    api_StatusMessage in{};
    BearerStatusMessage message = {id, readMessage(response, &in)};
    AddressRecord to;
    if (!pbw_GetAddress(in.to, &to)) message.result = BEARER_RESULT_NO_SERVICE;
    message.status = in.status;
    message.to = to;
    message.from = pbw_GetCaller(in.from);
    message.valueWanted = in.value_wanted;
    const auto category = static_cast<BearerStatusCategory>(in.origin);
    if (category <= BEARER_STATUS_ALARM_OVER) message.category = category;
    message.mayAskAgain = apiClient_MayAskAgain(response);
    reportFetched(message, apiClient_BearerOf(ticket));
}

void bearerStatus_Fetch(uint32_t bearer, uint32_t id) {
    const BearerRequest request = {COAP_GET, pathOf(bearer, "/messages/received/%u", id),
                                   bearerStatus_OnMessage, apiClient_NewTicket(bearer)};
    if (self.fetch.ticket != 0 || !apiClient_Send(request)) {
        return reportFetched({id, BEARER_RESULT_FAILED}, bearer);
    }
    self.fetch = {request.argument, id};
}

void bearerStatus_Respond(uint32_t bearer, uint32_t id, const BearerStatusAnswer& answer) {
    constexpr int32_t TAKEN = 1, REFUSED = 2, NO_SERVICE = 6;
    api_BearerStatusResponse payload = {
        .has_kind = true, .kind = REFUSED, .has_value = answer.hasValue, .value = answer.value};
    if (answer.result == BEARER_RESULT_DONE) payload.kind = TAKEN;
    if (answer.result == BEARER_RESULT_NO_SERVICE) payload.kind = NO_SERVICE;
    apiClient_AnswerPayload({COAP_PUT, pathOf(bearer, "/messages/received/%u/response", id)},
                            payload);
}

void bearerStatus_SetHooks(const BearerStatusHooks& hooks) {
    self.hooks = hooks;
    resetSend();
    self.fetch = {};
    apiClient_EndObservation(&self.list);
    if (!hooks.listed) return;
    const BearerPath path = pathOf(hooks.bearer, "/messages/received");
    if (!apiClient_Observe(&self.list, {path, bearerStatus_OnReceivedList, hooks.bearer})) {
        sysErr_Record(COAP_NOT_FOUND, hooks.bearer, path.endpoint);
    }
}

}  // namespace

void bearerStatus_PostHooks(const BearerStatusHooks& hooks) {
    osMsg_Call<bearerStatus_SetHooks>(TASK_ID_PERS, hooks);
}
void bearerStatus_PostSend(const BearerStatusSend& message) {
    osMsg_Call<bearerStatus_Send>(TASK_ID_PERS, message);
}
void bearerStatus_PostCancel(uint32_t bearer) {
    osMsg_Call<bearerStatus_Cancel>(TASK_ID_PERS, bearer);
}
void bearerStatus_PostFetch(uint32_t bearer, uint32_t id) {
    osMsg_Call<bearerStatus_Fetch>(TASK_ID_PERS, bearer, id);
}
void bearerStatus_PostRespond(uint32_t bearer, uint32_t id, const BearerStatusAnswer& answer) {
    osMsg_Call<bearerStatus_Respond>(TASK_ID_PERS, bearer, id, answer);
}
