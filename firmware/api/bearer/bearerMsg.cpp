#include "api/bearer/bearerMsg.h"

#include <algorithm>
#include <cstring>

#include "api/bearer/apiClient.h"

namespace {

constexpr size_t MOST_CHARACTERS = 100;

enum MessageState : int32_t {  // of BearerMessageInfo
    STATE_DELIVERED = 2,
    STATE_FAILED = 4,
    STATE_READ = 6,
    STATE_ANSWERED = 7,
};

// --- The two kinds of content

bool isShortEnough(const BearerContent& text) {
    size_t characters = 0;
    if (text.length == 0) return true;
    const TextStatus status =
        baseLib_TextCharCount(&characters, TEXT_CODEC_UTF8, {text.data, text.length});
    return status == TEXT_OK && characters <= MOST_CHARACTERS && text.length <= BEARER_LONGEST_TEXT;
}

bool readText(CoapBytes payload, BearerContent* content) {
    api_BearerTextContent in{};
    if (!pbw_Decode(&in, payload)) return false;
    *content = {.length = static_cast<uint32_t>(strlen(in.text)),
                .encoding = enc_WireToId(in.encoding),
                .reportWanted = in.report_wanted};
    memcpy(content->data, in.text, content->length);
    return isShortEnough(*content);
}

bool readData(CoapBytes payload, BearerContent* content) {
    constexpr uint32_t KINDS = 3, WHOLE_BYTE = 8;
    api_BearerMessageContent in{};
    if (!pbw_Decode(&in, payload) || in.last_byte_bits > WHOLE_BYTE) return false;
    *content = {.length = in.content.size,
                .dataKind = in.kind < KINDS ? in.kind + 1 : 0,
                .lastByteBits =
                    static_cast<uint8_t>(in.has_last_byte_bits ? in.last_byte_bits : WHOLE_BYTE),
                .reportWanted = in.report_wanted || !in.has_report_wanted};
    memcpy(content->data, in.content.bytes, in.content.size);
    return true;
}

bool sendText(const BearerRequest& request, const BearerMessage& message) {
    const BearerContent& text = message.content;
    api_BearerTextSend out = {.has_to = true,
                              .has_content = true,
                              .content = {.has_encoding = text.encoding != ENCODING_NONE,
                                          .encoding = enc_IdToWire(text.encoding),
                                          .has_text = true,
                                          .has_report_wanted = true,
                                          .report_wanted = text.reportWanted}};
    memcpy(out.content.text, text.data, text.length);
    return addr_ToUri(out.to, sizeof out.to, message.to) && apiClient_SendPayload(request, out);
}

bool sendData(const BearerRequest& request, const BearerMessage& message) {
    const BearerContent& data = message.content;
    if (data.dataKind == 0 || data.lastByteBits < 1 || data.lastByteBits > 8) return false;
    api_BearerMessageSend out = {.has_to = true,
                                 .has_content = true,
                                 .content = {.has_kind = true,
                                             .kind = data.dataKind <= 3 ? data.dataKind - 1 : 0,
                                             .has_content = true,
                                             .content = {static_cast<pb_size_t>(data.length)},
                                             .has_last_byte_bits = true,
                                             .last_byte_bits = data.lastByteBits,
                                             .has_report_wanted = true,
                                             .report_wanted = data.reportWanted}};
    memcpy(out.content.content.bytes, data.data, data.length);
    return addr_ToUri(out.to, sizeof out.to, message.to) && apiClient_SendPayload(request, out);
}

struct ServiceRow {
    BearerEndpointKind endpoint;
    bool (*read)(CoapBytes payload, BearerContent* content);
    bool (*send)(const BearerRequest& request, const BearerMessage& message);
};
constexpr ServiceRow services[BEARER_MESSAGE_SERVICES] = {
    {ENDPOINT_TEXTS, readText, sendText},
    {ENDPOINT_SHORT_DATA, readData, sendData},
};

// --- State

enum SlotState : uint8_t { SLOT_FREE, SLOT_NEW, SLOT_FETCHING, SLOT_DELIVERED };
struct BearerMessageSlot {
    SlotState state;
    BearerMessageService service;
    BearerTicket ticket;
    uint32_t id;
    BearerObservation observation;
    ApiAddress to;
    ApiAddress from;
};

struct Inbox {
    BearerObservation list;
    BearerMessageIds known;
    uint32_t registration;  // of the bearer, when these were listed
    BearerMessageSlot slots[10];
};

struct Sending {
    BearerTicket ticket;  // 0: none
    bool isLocated;
    bool isCancelled;
    uint32_t id;
    BearerObservation observation;
};

constinit struct {
    Inbox inboxes[BEARER_MESSAGE_SERVICES][BEARER_PLACES - 1];
    BearerDeliveryHook deliveryHooks[BEARER_MESSAGE_SERVICES];
    Sending sendings[BEARER_MESSAGE_SERVICES];
    BearerSendHook statusHook;
} self{};

BearerPath pathOf(BearerMessageService service, uint32_t bearer, const char* pattern,
                  uint32_t id = 0) {
    return apiClient_Path(bearer, services[service].endpoint, pattern, id);
}

// --- Receiving

Inbox& inboxOf(BearerMessageService service, uint32_t bearer) {
    return self.inboxes[service][bearer - 1];
}

BearerPath pathOf(const BearerMessageSlot& slot, const char* pattern) {
    return pathOf(slot.service, apiClient_BearerOf(slot.ticket), pattern, slot.id);
}

BearerMessageSlot* slotOf(BearerTicket ticket) {
    for (const BearerMessageService service : {BEARER_TEXTS, BEARER_SHORT_DATA}) {
        for (BearerMessageSlot& slot : inboxOf(service, apiClient_BearerOf(ticket)).slots) {
            if (slot.ticket == ticket) return &slot;
        }
    }
    return nullptr;
}

void bearerMsg_ReleaseSlot(BearerMessageSlot* slot) {
    apiClient_EndObservation(&slot->observation);
    *slot = {};
}

void giveUp(BearerMessageSlot* slot, const ClientResponse& response) {
    apiClient_RecordAnswer(response, apiClient_BearerOf(slot->ticket));
    bearerMsg_ReleaseSlot(slot);
}

void bearerMsg_OnResponsePosted(const ClientResponse& response, uintptr_t bearer) {
    if (response.code != COAP_CREATED && response.code != COAP_CHANGED)
        apiClient_RecordAnswer(response, static_cast<uint32_t>(bearer));
}

void bearerMsg_PostResponse(BearerMessageSlot* slot, BearerResult result) {
    constexpr uint8_t responses[] = {0, 1, 2, 3, 4, 5, 2, 6, 7, 2, 8, 3};
    apiClient_AnswerPayload({COAP_POST, pathOf(*slot, "/messages/received/%u/response"),
                             bearerMsg_OnResponsePosted, apiClient_BearerOf(slot->ticket)},
                            api_BearerMessageResponse{true, responses[result]});
    bearerMsg_ReleaseSlot(slot);
}

void bearerMsg_OnContent(const ClientResponse& response, BearerTicket ticket);

bool fetchContent(const BearerMessageSlot& slot) {
    return apiClient_Send({COAP_GET, pathOf(slot, "/messages/received/%u/content"),
                           bearerMsg_OnContent, slot.ticket});
}

void bearerMsg_OnContent(const ClientResponse& response, BearerTicket ticket) {
    BearerMessageSlot* slot = slotOf(ticket);
    if (!slot) return;
    if (apiClient_MayAskAgain(response)) {
        slot->state = SLOT_NEW;
        return apiClient_RenewSoon(&slot->observation);
    }
    const BearerDeliveryHook deliver = self.deliveryHooks[slot->service];
    if (response.code != COAP_CONTENT || response.payload.empty() || !deliver) {
        return giveUp(slot, response);
    }
    BearerMessage message = {.to = slot->to, .from = slot->from, .id = slot->id};
    if (!services[slot->service].read(response.payload, &message.content)) {
        return bearerMsg_PostResponse(slot, BEARER_RESULT_NOT_SUPPORTED);
    }
    slot->state = SLOT_DELIVERED;
    deliver(apiClient_BearerOf(ticket), message);
}

// False: nothing more is to be done with it.
bool bearerMsg_TakeMessage(BearerMessageSlot* slot, const api_BearerMessageInfo& info) {
    if (info.state == STATE_FAILED) return false;
    if (slot->state != SLOT_NEW) return true;
    AddressRecord to;
    if (!pbw_GetAddress(info.to, &to)) return false;
    slot->to = to;
    slot->from = pbw_GetCaller(info.from);
    slot->state = SLOT_FETCHING;
    return fetchContent(*slot);
}

void bearerMsg_OnMessage(const ClientResponse& response, BearerTicket ticket) {
    BearerMessageSlot* slot = slotOf(ticket);
    api_BearerMessageInfo info{};
    if (apiClient_MayAskAgain(response)) return;
    if (!apiClient_Read(response, &info)) return giveUp(slot, response);
    if (!bearerMsg_TakeMessage(slot, info)) bearerMsg_ReleaseSlot(slot);
}

bool follow(BearerMessageService service, uint32_t bearer, uint32_t id) {
    auto& slots = inboxOf(service, bearer).slots;
    BearerMessageSlot* slot = std::ranges::find(slots, SLOT_FREE, &BearerMessageSlot::state);
    if (slot == std::end(slots)) return false;
    *slot = {SLOT_NEW, service, apiClient_NewTicket(bearer), id};
    const ObservationSpec spec = {pathOf(*slot, "/messages/received/%u"), bearerMsg_OnMessage,
                                  slot->ticket};
    if (apiClient_Observe(&slot->observation, spec)) return true;
    bearerMsg_ReleaseSlot(slot);
    return false;
}

template <BearerMessageService Service>
void bearerMsg_OnReceivedList(const ClientResponse& response, uintptr_t argument) {
    const auto bearer = static_cast<uint32_t>(argument);
    Inbox& inbox = inboxOf(Service, bearer);
    BearerMessageIds listed, known{};
    if (apiClient_MayAskAgain(response)) return;
    if (!apiClient_ReadIds(response, &listed)) return apiClient_RecordAnswer(response, bearer);
    if (inbox.registration != apiBearer_RegistrationNumber(bearer)) inbox.known = {};
    inbox.registration = apiBearer_RegistrationNumber(bearer);
    for (const uint32_t id : listed) {
        if (std::ranges::count(known, id) != 0) continue;
        if (std::ranges::count(inbox.known, id) != 0 || follow(Service, bearer, id)) {
            known.add(id);
        } else {
            sysErr_Record(COAP_UNAVAILABLE, bearer, id);  // it is new in the next list too
        }
    }
    inbox.known = known;
}

// What wasn't delivered yet is fetched when the bearer is followed again.
void stopFollowing(Inbox& inbox) {
    apiClient_EndObservation(&inbox.list);
    for (BearerMessageSlot& slot : inbox.slots) {
        if (slot.state == SLOT_NEW || slot.state == SLOT_FETCHING) {
            inbox.known.count -= std::ranges::remove(inbox.known, slot.id).size();
        }
        bearerMsg_ReleaseSlot(&slot);
    }
}

void bearerMsg_StartStop(BearerMessageService service, uint32_t bearer, bool follows) {
    if (!bearer_IsOutside(bearer)) {
        sysErr_Record(COAP_NOT_FOUND, bearer);
        return;
    }
    if (!follows) return stopFollowing(inboxOf(service, bearer));
    const ClientHandler handler = service == BEARER_TEXTS
                                      ? bearerMsg_OnReceivedList<BEARER_TEXTS>
                                      : bearerMsg_OnReceivedList<BEARER_SHORT_DATA>;
    apiClient_Observe(&inboxOf(service, bearer).list,
                      {pathOf(service, bearer, "/messages/received"), handler, bearer});
}

void bearerMsg_Respond(BearerMessageService service, uint32_t bearer, uint32_t id, bool responds,
                       BearerResult result) {
    for (BearerMessageSlot& slot : inboxOf(service, bearer).slots) {
        if (slot.state != SLOT_DELIVERED || slot.id != id) continue;
        return responds ? bearerMsg_PostResponse(&slot, result) : bearerMsg_ReleaseSlot(&slot);
    }
}

// --- Sending

void bearerMsg_ReportStatus(BearerMessageService service, BearerSendStatus status,
                            BearerResult result) {
    if (self.statusHook) self.statusHook(service, status, result);
}

void fail(BearerMessageService service, BearerResult reason = BEARER_RESULT_FAILED) {
    bearerMsg_ReportStatus(service, BEARER_SEND_FAILED, reason);
}

// `expected` is the refusal that needs no record.
void failByAnswer(BearerMessageService service, const ClientResponse& response, CoapCode expected,
                  BearerResult otherwise) {
    if (response.code == COAP_FORBIDDEN) return fail(service, BEARER_RESULT_FORBIDDEN);
    if (response.code == expected) return fail(service);
    apiClient_RecordAnswer(response, apiClient_BearerOf(self.sendings[service].ticket));
    fail(service, response.code == COAP_CONTENT ? BEARER_RESULT_FAILED : otherwise);
}

void bearerMsg_OnDeleted(const ClientResponse& response, uintptr_t bearer) {
    if (response.code != COAP_DELETED)
        apiClient_RecordAnswer(response, static_cast<uint32_t>(bearer));
}

void bearerMsg_DeleteSent(BearerMessageService service, uint32_t bearer, uint32_t id) {
    const BearerPath path = pathOf(service, bearer, "/messages/send/%u", id);
    if (!apiClient_Send({COAP_DELETE, path, bearerMsg_OnDeleted, bearer})) {
        sysErr_Record(COAP_NO_RESPONSE, bearer, id);
    }
}

template <BearerMessageService Service>
void bearerMsg_OnResponse(const ClientResponse& response, BearerTicket ticket) {
    if (ticket != self.sendings[Service].ticket || apiClient_MayAskAgain(response)) return;
    api_BearerMessageResponse payload{};
    if (!apiClient_Read(response, &payload)) {
        return failByAnswer(Service, response, COAP_NOT_FOUND, BEARER_RESULT_FAILED);
    }
    if (payload.response == BEARER_RESPONSE_PENDING) return;
    bearerMsg_ReportStatus(Service, BEARER_SEND_ANSWERED,
                           apiBearer_ResultOfResponse(payload.response));
}

template <BearerMessageService Service>
void bearerMsg_OnSentState(const ClientResponse& response, BearerTicket ticket) {
    const Sending& sending = self.sendings[Service];
    api_BearerMessageInfo info{};
    if (apiClient_MayAskAgain(response)) return;
    if (!apiClient_Read(response, &info)) {
        return failByAnswer(Service, response, COAP_NOT_FOUND, BEARER_RESULT_UNKNOWN);
    }
    if (info.state == STATE_DELIVERED || info.state == STATE_READ) {
        return bearerMsg_ReportStatus(Service, BEARER_SEND_DELIVERED, BEARER_RESULT_UNKNOWN);
    }
    if (info.state == STATE_FAILED) return fail(Service);
    if (info.state != STATE_ANSWERED || sending.isCancelled) return;
    const BearerPath path =
        pathOf(Service, apiClient_BearerOf(ticket), "/messages/send/%u/response", sending.id);
    if (!apiClient_Send({COAP_GET, path, bearerMsg_OnResponse<Service>, ticket})) fail(Service);
}

template <BearerMessageService Service>
void bearerMsg_OnCreated(const ClientResponse& response, BearerTicket ticket) {
    Sending& sending = self.sendings[Service];
    const uint32_t bearer = apiClient_BearerOf(ticket);
    uint32_t id = 0;
    const bool isCreated = response.code == COAP_CREATED;
    const bool isLocated = isCreated && api_LastPathNumber(response.locationPath, &id);
    if (ticket != sending.ticket || sending.isCancelled) {  // its sender has given it up
        if (isLocated) bearerMsg_DeleteSent(Service, bearer, id);
        return;
    }
    if (response.code == COAP_UNAVAILABLE) return fail(Service, BEARER_RESULT_NO_SERVICE);
    if (!isCreated) return failByAnswer(Service, response, COAP_BAD_REQUEST, BEARER_RESULT_UNKNOWN);
    if (response.locationPath.empty()) return;
    sending.id = id;
    sending.isLocated = isLocated;
    const ObservationSpec spec = {.path = pathOf(Service, bearer, "/messages/send/%u", id),
                                  .handler = bearerMsg_OnSentState<Service>,
                                  .argument = ticket,
                                  .pace = PACE_EVERY_CHANGE,
                                  .polls = true};
    if (!isLocated || !apiClient_Observe(&sending.observation, spec)) fail(Service);
}

void bearerMsg_EndSend(BearerMessageService service) {
    apiClient_EndObservation(&self.sendings[service].observation);
    self.sendings[service] = {};
}

void bearerMsg_Send(BearerMessageService service, uint32_t bearer, const BearerMessage& message) {
    Sending& sending = self.sendings[service];
    if (sending.ticket != 0) sysErr_Record(COAP_PRECONDITION_FAILED, service, sending.id);
    bearerMsg_EndSend(service);
    if (service == BEARER_TEXTS && !isShortEnough(message.content)) {
        return fail(service, BEARER_RESULT_NOT_SUPPORTED);
    }
    sending.ticket = apiClient_NewTicket(bearer);
    const ClientHandler handler = service == BEARER_TEXTS ? bearerMsg_OnCreated<BEARER_TEXTS>
                                                          : bearerMsg_OnCreated<BEARER_SHORT_DATA>;
    const BearerRequest request = {COAP_POST, pathOf(service, bearer, "/messages/send"), handler,
                                   sending.ticket};
    if (!services[service].send(request, message)) fail(service);
}

void bearerMsg_Cancel(BearerMessageService service) {
    Sending& sending = self.sendings[service];
    sending.isCancelled = true;
    if (!sending.isLocated) return;
    bearerMsg_DeleteSent(service, apiClient_BearerOf(sending.ticket), sending.id);
}

}  // namespace

void bearerMsg_SetDeliveryHook(BearerMessageService service, BearerDeliveryHook hook) {
    self.deliveryHooks[service] = hook;
}
void bearerMsg_PostStartStop(BearerMessageService service, uint32_t bearer, bool follows) {
    osMsg_Call<bearerMsg_StartStop>(TASK_ID_PERS, service, bearer, follows);
}
void bearerMsg_PostRespond(BearerMessageService service, uint32_t bearer, uint32_t id,
                           bool responds, BearerResult result) {
    osMsg_Call<bearerMsg_Respond>(TASK_ID_PERS, service, bearer, id, responds, result);
}

void bearerMsg_SetStatusHook(BearerSendHook hook) { self.statusHook = hook; }
void bearerMsg_PostSend(BearerMessageService service, uint32_t bearer,
                        const BearerMessage& message) {
    osMsg_Call<bearerMsg_Send>(TASK_ID_PERS, service, bearer, message);
}
void bearerMsg_PostCancel(BearerMessageService service) {
    osMsg_Call<bearerMsg_Cancel>(TASK_ID_PERS, service);
}
void bearerMsg_PostEndSend(BearerMessageService service) {
    osMsg_Call<bearerMsg_EndSend>(TASK_ID_PERS, service);
}
