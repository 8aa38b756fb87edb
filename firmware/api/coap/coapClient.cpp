#include "api/coap/coapClient.h"

#include <algorithm>
#include <utility>

#include "api/coap/coapExchange.h"
#include "api/coap/coapOptions.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

constexpr uint8_t CONTENT_FORMAT_PROTOBUF = 42;
constexpr uint16_t COAP_PORT = 5683;
constexpr uint32_t REST_MS = 1000;  // between two notifications for a handler

struct ClientRequest {
    ClientRequest* next;
    CoapPeer peer;
    CoapToken token;
    ClientHandler handler;
    uintptr_t argument;
    CoapDelivery request;  // until the server has acknowledged it
    uint32_t timeoutMs;
    uint64_t endMs;
    bool observes;
    bool everyChange;
    bool answered;
    CoapBytes latest;  // a notification that came too early for the handler
    uint64_t restUntilMs;
};

constinit struct {
    ClientRequest* requests;
    char location[COAP_LONGEST_OPTION];
} self{};

// --- Responses

std::string_view joinLocation(const CoapMessage& response) {
    size_t length = 0;
    for (const CoapOption& option : coap_Options(response)) {
        if (option.number != COAP_LOCATION_PATH) continue;
        const std::string_view part = option.text();
        if (part.size() + 1 > sizeof self.location - length) return {};
        if (length > 0) self.location[length++] = '/';
        length += part.copy(self.location + length, part.size());
    }
    return {self.location, length};
}

void callHandler(ClientHandler handler, uintptr_t argument, CoapPeer peer, CoapBytes datagram) {
    ClientResponse response = {.code = COAP_NO_RESPONSE, .peer = peer};
    CoapMessage message;
    if (coap_ParseMessage(datagram, &message) == COAP_PARSE_SUCCESS) {
        response.code = message.code;
        response.payload = message.payload;
        response.locationPath = joinLocation(message);
        for (const CoapOption& option : coap_Options(message)) {
            if (option.number == COAP_LOCATION_QUERY) response.locationQuery = option.text();
            if (option.number != COAP_CONTENT_FORMAT) continue;
            response.contentFormat = 0;
            for (const uint8_t byte : option.value) {
                response.contentFormat = static_cast<uint16_t>(response.contentFormat << 8 | byte);
            }
        }
    }
    handler(response, argument);
    coap_FreeDatagram(&datagram);
}

// The handler gets the copy of the datagram; an empty one tells that no response came.
void postResponse(const ClientRequest& request, CoapBytes datagram) {
    if (request.handler) {
        osMsg_Call<callHandler>(TASK_ID_PERS, request.handler, request.argument, request.peer,
                                datagram);
    } else {
        coap_FreeDatagram(&datagram);
    }
}

bool isPing(const ClientRequest& request) { return request.token.length == 0; }

void removeRequest(ClientRequest** place) {
    ClientRequest* request = *place;
    *place = request->next;
    coap_EndDelivery(&request->request);
    coap_FreeDatagram(&request->latest);
    osHeap_Free(request);
}

// No further blocks are fetched, and the first one must not pass for the whole.
bool announcesMore(const CoapMessage& response) {
    constexpr uint8_t MORE = 0x08;
    for (const CoapOption& option : coap_Options(response)) {
        if (option.number != COAP_BLOCK2 || option.value.empty() || !(option.value.back() & MORE))
            continue;
        sysErr_Record(COAP_NO_RESPONSE, COAP_BLOCK2, response.payload.size());
        return true;
    }
    return false;
}

void onResponse(ClientRequest** place, const CoapMessage& response) {
    constexpr uint8_t SUCCESS = 2;
    ClientRequest* request = *place;
    coap_EndDelivery(&request->request);
    if (response.code <= SUCCESS << 5 || announcesMore(response)) {
        postResponse(*request, {});
        removeRequest(place);
        return;
    }
    CoapBytes copy = coap_KeepDatagram(response.datagram);
    if (!request->observes || coap_ClassOf(response.code) != SUCCESS) {
        postResponse(*request, copy);
        removeRequest(place);
        return;
    }
    const uint64_t nowMs = osClock_Milliseconds();
    request->answered = true;
    request->endMs = nowMs + request->timeoutMs;
    coap_FreeDatagram(&request->latest);
    if (nowMs < request->restUntilMs && !request->everyChange) {
        request->latest = copy;
        coap_Due(request->restUntilMs);
        return;
    }
    request->restUntilMs = nowMs + REST_MS;
    coap_Due(request->endMs);
    postResponse(*request, copy);
}

// --- Requests

// A resource keeps the last word: what was asked of it before mustn't arrive behind that.
void replaceEarlier(const CoapPeer& peer, CoapBytes datagram) {
    CoapMessage latest, earlier;
    if (coap_ParseMessage(datagram, &latest) != COAP_PARSE_SUCCESS) return;
    for (ClientRequest* request = self.requests; request; request = request->next) {
        if (request->peer == peer &&
            coap_ParseMessage(request->request.datagram, &earlier) == COAP_PARSE_SUCCESS &&
            earlier.code > COAP_GET && coap_MatchUriPath(earlier, latest)) {
            coap_SendNoMore(&request->request, request->timeoutMs);
        }
    }
}

// False: the request is over.
bool advance(ClientRequest* request, uint64_t nowMs) {
    if (coap_IsUnderWay(request->request)) {
        const bool goesOn = coap_ContinueDelivery(&request->request, request->peer, nowMs);
        if (!goesOn) postResponse(*request, {});
        return goesOn;
    }
    if (!request->latest.empty()) {
        if (nowMs < request->restUntilMs) {
            coap_Due(request->restUntilMs);
            return true;
        }
        postResponse(*request, std::exchange(request->latest, {}));
        request->restUntilMs = nowMs + REST_MS;
    }
    if (nowMs < request->endMs) {
        coap_Due(request->endMs);
        return true;
    }
    if (!request->answered) postResponse(*request, {});  // an observation ends without a word
    return false;
}

ClientRequest** findToken(const CoapToken& token) {
    for (ClientRequest** place = &self.requests; *place; place = &(*place)->next) {
        if ((*place)->token == token) return place;
    }
    return nullptr;
}

void cancel(CoapToken token) {
    if (ClientRequest** place = findToken(token)) removeRequest(place);
}

ClientRequest* deliver(const ClientRequestSpec& spec, const CoapToken& token,
                       const CoapDatagram& datagram) {
    ClientRequest* request = osHeap_New<ClientRequest>();
    request->peer = spec.peer;
    request->token = token;
    request->handler = spec.handler;
    request->argument = spec.argument;
    request->timeoutMs = spec.timeoutSeconds * 1000;
    request->everyChange = spec.everyChange;
    request->next = self.requests;
    self.requests = request;
    coap_Deliver(&request->request, request->peer, datagram);
    return request;
}

bool send(const ClientRequestSpec& spec, CoapCode method, CoapToken* observation) {
    osTask_AssertCurrent(TASK_ID_PERS);
    if (!coap_HasTransport()) return false;
    if (spec.payload.size() > COAP_LONGEST_PAYLOAD) {
        sysErr_Record(COAP_INCOMPLETE, spec.payload.size(), COAP_LONGEST_PAYLOAD);
        return false;
    }
    const bool isNew = !observation || observation->length == 0;
    const CoapToken token = isNew ? coap_NewToken() : *observation;
    if (!isNew) cancel(token);
    if (observation) *observation = token;

    CoapDatagram* datagram = coap_BeginMessage(COAP_CON, method, coap_NewMessageId(), token);
    if (observation) coap_AddNumber(datagram, COAP_OBSERVE, 0);
    coap_AddPath(datagram, COAP_URI_PATH, spec.path);
    if (!spec.payload.empty()) {
        coap_AddNumber(datagram, COAP_CONTENT_FORMAT, CONTENT_FORMAT_PROTOBUF);
    }
    coap_AddQuery(datagram, COAP_URI_QUERY, spec.path);
    coap_AddPayload(datagram, spec.payload);

    if (method == COAP_PUT || method == COAP_DELETE || spec.replaces)
        replaceEarlier(spec.peer, *datagram);
    deliver(spec, token, *datagram)->observes = observation != nullptr;
    return true;
}

// --- Addresses

constexpr char lower(char letter) {
    return 'A' <= letter && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
}

// Takes a word off the text's front, in whatever case.
bool skip(std::string_view* text, std::string_view word) {
    const bool begins =
        text->size() >= word.size() && std::equal(word.begin(), word.end(), text->begin(),
                                                  [](char a, char b) { return a == lower(b); });
    if (begins) text->remove_prefix(word.size());
    return begins;
}

bool takeNumber(std::string_view* text, uint32_t highest, uint32_t* number) {
    const size_t digits = std::min(text->find_first_not_of("0123456789"), text->size());
    if (digits == 0 || !baseLib_ParseDecimal(number, digits, text->data()) || *number > highest) {
        return false;
    }
    text->remove_prefix(digits);
    return true;
}

}  // namespace

bool api_ClientGet(const ClientRequestSpec& request) { return send(request, COAP_GET, nullptr); }
bool api_ClientPut(const ClientRequestSpec& request) { return send(request, COAP_PUT, nullptr); }
bool api_ClientPost(const ClientRequestSpec& request) { return send(request, COAP_POST, nullptr); }
bool api_ClientDelete(const ClientRequestSpec& request) {
    return send(request, COAP_DELETE, nullptr);
}
bool api_ClientObserve(const ClientRequestSpec& request, CoapToken* token) {
    return send(request, COAP_GET, token);
}
void api_ClientPing(const CoapPeer& peer, ClientHandler handler, uintptr_t argument) {
    deliver({.peer = peer, .handler = handler, .argument = argument}, {},
            *coap_BeginMessage(COAP_CON, COAP_EMPTY, coap_NewMessageId()));
}
void api_ClientCancel(CoapToken token) { osMsg_Call<cancel>(TASK_ID_PERS, token); }

bool api_ParseCoapUri(std::string_view text, CoapUriParts* parts) {
    *parts = {};
    if (text.starts_with('/')) {
        parts->path = text.substr(1);
        return true;
    }
    if (!skip(&text, "coap://") && !skip(&text, "coaps://")) return false;

    CoapPeer peer = {.port = COAP_PORT};
    for (int part = 0; part < 4; part++) {
        uint32_t number;
        if (part > 0 && !skip(&text, ".")) return false;
        if (!takeNumber(&text, 0xFF, &number)) return false;
        peer.address = peer.address << 8 | number;
    }
    if (skip(&text, ":")) {
        uint32_t port = COAP_PORT;
        if (!text.empty() && text[0] != '/' && !takeNumber(&text, 0xFFFF, &port)) return false;
        peer.port = static_cast<uint16_t>(port);
    }
    if (!text.empty() && !skip(&text, "/")) return false;
    *parts = {.peer = peer, .path = text};
    return true;
}

void coap_RunClients(uint64_t nowMs) {
    for (ClientRequest** place = &self.requests; *place;) {
        if (advance(*place, nowMs)) {
            place = &(*place)->next;
        } else {
            removeRequest(place);
        }
    }
}

void coap_ClientReplied(const CoapPeer& peer, const CoapMessage& message) {
    for (ClientRequest** place = &self.requests; *place; place = &(*place)->next) {
        ClientRequest* request = *place;
        if (!coap_IsUnderWay(request->request) || request->request.id != message.id ||
            request->peer != peer) {
            continue;
        }
        if (isPing(*request)) {
            postResponse(*request, coap_KeepDatagram(message.datagram));
            removeRequest(place);
        } else if (message.type == COAP_RST) {
            postResponse(*request, {});
            removeRequest(place);
        } else if (message.code != COAP_EMPTY && message.token == request->token) {
            onResponse(place, message);
        } else {
            coap_EndDelivery(&request->request);
            request->endMs = osClock_Milliseconds() + request->timeoutMs;
            coap_Due(request->endMs);
        }
        return;
    }
}

bool coap_ClientAnswered(const CoapPeer& peer, const CoapMessage& message) {
    ClientRequest** place = findToken(message.token);
    if (!place || (*place)->peer != peer) return false;
    onResponse(place, message);
    return true;
}
