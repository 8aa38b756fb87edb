#include "api/coap/coapResource.h"

#include <algorithm>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "api/coap/coapExchange.h"
#include "api/coap/coapOptions.h"
#include "hal/board/sysTime.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t REFRESH_MS = 15'000;  // an observer hears from the radio at least so often
constexpr uint32_t ASK_AGAIN_MS = 1000;
constexpr uint8_t CONTENT_FORMAT_PROTOBUF = 42;
constexpr size_t LONGEST_TEXT = 64;

// Limits of observers: what they need of the heap is in the hands of others.
constexpr size_t MOST_OF_A_PEER = 30;  // these two of one resource
constexpr size_t MOST_OF_A_RESOURCE = 100;
constexpr size_t MOST_OBSERVERS = 300;
constexpr size_t LONGEST_REGISTRATION = 512;

struct Observer {
    Observer* next;
    CoapPeer peer;
    CoapBytes registration;  // the request that each notification answers
    uint64_t dueMs;          // the next notification
    CoapDelivery notification;
    bool changed;  // since the notification under way was written
    bool last;     // that one ends the observation
};

constinit struct {
    std::span<const ApiResource> resources[24];
    size_t count;
    ApiResult (*guard)(const ApiQuery& query);
    Observer* observers;
    uint64_t observeValue;  // the last one
    uint64_t calendarMs;    // at the clock's start; 0: not read yet
    char refusal[LONGEST_TEXT + 1];
} self{};

// --- Resources

struct Method {
    CoapCode code;
    ApiHandler ApiResource::*handler;
    unsigned flag;  // as a refusal shows them
    CoapCode success;
};
constexpr Method methods[] = {
    {COAP_GET, &ApiResource::get, 0x02, COAP_CONTENT},
    {COAP_POST, &ApiResource::post, 0x04, COAP_CHANGED},  // or created, with a location
    {COAP_PUT, &ApiResource::put, 0x08, COAP_CHANGED},
    {COAP_DELETE, &ApiResource::del, 0x10, COAP_DELETED},
};

const Method* methodOf(CoapCode code) {
    for (const Method& method : methods) {
        if (method.code == code) return &method;
    }
    return nullptr;
}

ApiResult refuseMethod(const ApiResource& resource) {
    unsigned flags = 0;
    for (const Method& method : methods) flags |= resource.*method.handler ? method.flag : 0;
    return api_Refuse(COAP_NOT_ALLOWED, "Resource does not allow this request method, flags:0x%x",
                      flags);
}

ApiResult runHandler(const ApiQuery& query, ApiAnswer* answer) {
    const Method* method = methodOf(query.request.code);
    const ApiHandler handler = method ? query.resource.*method->handler : nullptr;
    if (!handler) return refuseMethod(query.resource);
    if (self.guard) {
        if (const ApiResult result = self.guard(query); result.outcome != OUTCOME_DONE)
            return result;
    }
    CoapBlock block{};
    if (coap_GetBlock(query.request, COAP_BLOCK1, &block) == BLOCK_MALFORMED) {
        return {OUTCOME_REFUSED, COAP_BAD_REQUEST};
    }
    if (block.more || block.number > 0) return {OUTCOME_REFUSED, COAP_INCOMPLETE};
    const ApiResult result = handler(query, *answer);
    if (answer->code == COAP_EMPTY) {
        const bool created = method->code == COAP_POST && answer->location[0] != '\0';
        answer->code = created ? COAP_CREATED : method->success;
    }
    return result;
}

// --- Answers

// Clients take the message with the higher value (of 24 bits) for the newer one, also across a
// restart: hence the calendar. Its own steps don't count.
uint32_t newObserveValue() {
    constexpr uint32_t BITS = 0xFFFFFF;
    if (self.calendarMs == 0) {
        const int64_t seconds = std::max<int64_t>(sysTime_Get(), 1);
        self.calendarMs = static_cast<uint64_t>(seconds) * 1000 - osClock_Milliseconds();
    }
    self.observeValue = std::max(self.observeValue + 1, self.calendarMs + osClock_Milliseconds());
    return static_cast<uint32_t>(self.observeValue & BITS);
}

// The part of a payload that one message holds.
struct Part {
    CoapBlock block;
    size_t start;
    size_t size;
    bool inBlocks;
};

// False: there is no such part.
bool choosePart(const CoapMessage& request, bool notification, size_t whole, Part* part) {
    *part = {.block = {.size = COAP_LONGEST_PAYLOAD}};
    const CoapBlockResult asked = coap_GetBlock(request, COAP_BLOCK2, &part->block);
    if (asked == BLOCK_MALFORMED) return false;
    if (notification) part->block.number = 0;
    part->start = size_t{part->block.number} * part->block.size;
    if (part->start > 0 && part->start >= whole) return false;
    part->size = std::min<size_t>(whole - part->start, part->block.size);
    part->block.more = part->start + part->size < whole;
    part->inBlocks = whole > 0 && (asked == BLOCK_FOUND || part->block.more);
    return true;
}

enum Observing : uint8_t { NOT_OBSERVING, REGISTERED, DEREGISTERED, NOTIFICATION };

const CoapDatagram* writeSuccess(const CoapMessage& request, CoapReply reply,
                                 const ApiAnswer& answer, Observing observing) {
    Part part;
    if (!choosePart(request, observing == NOTIFICATION, answer.payloadSize, &part)) {
        return coap_WriteRefusal(request, reply, {OUTCOME_REFUSED, COAP_BAD_REQUEST});
    }
    CoapDatagram* datagram = coap_BeginMessage(reply.type, answer.code, reply.id, request.token);
    if (part.inBlocks) {  // so that nobody joins the blocks of two states
        const Be32 tag = baseLib_Crc32Update(answer.payload, answer.payloadSize, 0);
        coap_AddOption(datagram, COAP_ETAG, tag.bytes);
    }
    if (observing != NOT_OBSERVING) {
        coap_AddNumber(datagram, COAP_OBSERVE, observing == DEREGISTERED ? 0 : newObserveValue());
    }
    coap_AddPath(datagram, COAP_LOCATION_PATH, answer.location);
    if (part.size > 0) coap_AddNumber(datagram, COAP_CONTENT_FORMAT, CONTENT_FORMAT_PROTOBUF);
    coap_AddQuery(datagram, COAP_LOCATION_QUERY, answer.location);
    if (part.inBlocks) coap_AddBlock(datagram, COAP_BLOCK2, part.block);
    coap_AddPayload(datagram, {answer.payload + part.start, part.size});
    return datagram;
}

// --- Observers

Observer** findObserver(const CoapPeer& peer, const CoapMessage& request) {
    for (Observer** place = &self.observers; *place; place = &(*place)->next) {
        CoapMessage registration;
        if ((*place)->peer == peer &&
            coap_ParseMessage((*place)->registration, &registration) == COAP_PARSE_SUCCESS &&
            registration.token == request.token && coap_MatchUriPath(registration, request)) {
            return place;
        }
    }
    return nullptr;
}

void removeObserver(Observer** place) {
    Observer* observer = *place;
    *place = observer->next;
    coap_FreeDatagram(&observer->registration);
    coap_EndDelivery(&observer->notification);
    osHeap_Free(observer);
}

bool hasRoomFor(const CoapPeer& peer, const CoapMessage& request) {
    size_t all = 0, ofResource = 0, ofPeer = 0;
    for (const Observer* observer = self.observers; observer; observer = observer->next) {
        all++;
        CoapMessage registration;
        if (coap_ParseMessage(observer->registration, &registration) != COAP_PARSE_SUCCESS ||
            !coap_MatchUriPath(registration, request)) {
            continue;
        }
        ofResource++;
        ofPeer += observer->peer == peer;
    }
    return all < MOST_OBSERVERS && ofResource < MOST_OF_A_RESOURCE && ofPeer < MOST_OF_A_PEER;
}

// Refusals tell these numbers.
enum ObserveError : int { OBSERVERS_FULL = 5, NO_OBSERVATION = 6, BAD_OPTION_VALUE = 10 };
ApiResult refuseObserver(CoapCode code, ObserveError error) {
    return api_Refuse(code, "failed to handle observer:%d", error);
}

ApiResult observe(const CoapPeer& peer, const ApiQuery& query, Observing* observing) {
    const CoapObserve wish = coap_GetObserve(query.request);
    if (wish == OBSERVE_NOTHING) return API_DONE;
    if (!query.resource.observable) return refuseObserver(COAP_INTERNAL_ERROR, NO_OBSERVATION);
    if (wish == OBSERVE_MALFORMED) return refuseObserver(COAP_BAD_OPTION, BAD_OPTION_VALUE);

    Observer** former = findObserver(peer, query.request);
    if (wish == OBSERVE_END) {
        if (!former) return refuseObserver(COAP_INTERNAL_ERROR, NO_OBSERVATION);
        removeObserver(former);
        *observing = DEREGISTERED;
        return API_DONE;
    }
    if (former) removeObserver(former);  // who registers again keeps the place
    if (query.request.datagram.size() > LONGEST_REGISTRATION || !hasRoomFor(peer, query.request)) {
        return refuseObserver(COAP_UNAVAILABLE, OBSERVERS_FULL);
    }
    Observer* observer = osHeap_New<Observer>();
    observer->peer = peer;
    observer->registration = coap_KeepDatagram(query.request.datagram);
    observer->dueMs = osClock_Milliseconds() + REFRESH_MS;
    coap_Due(observer->dueMs);
    observer->next = self.observers;
    self.observers = observer;
    *observing = REGISTERED;
    return API_DONE;
}

const ApiResource* findResource(const CoapMessage& request, std::string_view* member) {
    const CoapPath path = coap_PathOf(request);
    for (size_t i = self.count; i-- > 0;) {
        for (size_t row = self.resources[i].size(); row-- > 0;) {
            const ApiResource& resource = self.resources[i][row];
            if (coap_FitsPattern(path, resource.path, member) &&
                (!resource.has || resource.has(*member)) &&
                (resource.query.empty() ||
                 !coap_GetUriQueryValue(request, resource.query).empty())) {
                return &resource;
            }
        }
    }
    return nullptr;
}

// Null: the handler asks to wait. Without a peer it is a notification.
const CoapDatagram* answer(const CoapMessage& request, uint32_t number, CoapReply reply,
                           const CoapPeer* peer) {
    std::string_view member;
    const ApiResource* resource = findResource(request, &member);
    if (!resource) return coap_WriteRefusal(request, reply, {OUTCOME_REFUSED, COAP_NOT_FOUND});

    const ApiQuery query = {*resource, request, member, number, peer};
    ApiAnswer answer{};
    Observing observing = peer ? NOT_OBSERVING : NOTIFICATION;
    ApiResult result = runHandler(query, &answer);
    if (result.outcome == OUTCOME_WAIT) return nullptr;
    if (result.outcome == OUTCOME_DONE && answer.code == COAP_CONTENT && peer &&
        request.code == COAP_GET) {
        result = observe(*peer, query, &observing);
    }
    const CoapDatagram* datagram = result.outcome == OUTCOME_DONE
                                       ? writeSuccess(request, reply, answer, observing)
                                       : coap_WriteRefusal(request, reply, result);
    osHeap_Free(answer.payload);
    return datagram;
}

// Sends the latest state; false: in vain. What is under way counts as sent before, so that a silent
// observer is given up though the state goes on changing.
bool notify(Observer* observer, uint64_t nowMs) {
    CoapMessage registration;
    if (coap_ParseMessage(observer->registration, &registration) != COAP_PARSE_SUCCESS) {
        sysErr_FatalStop(observer->registration.size());
    }
    const CoapReply reply = {COAP_CON, coap_NewMessageId()};
    const CoapDatagram* datagram = answer(registration, 0, reply, nullptr);
    if (!datagram && coap_IsUnderWay(observer->notification)) {
        return coap_ContinueDelivery(&observer->notification, observer->peer, nowMs);
    }
    if (!datagram) {
        observer->dueMs = nowMs + ASK_AGAIN_MS;
        coap_Due(observer->dueMs);
        return true;
    }
    observer->changed = false;
    observer->last = datagram->code != COAP_CONTENT;
    coap_Deliver(&observer->notification, observer->peer, *datagram);
    return true;
}

// False: the observation is over.
bool advance(Observer* observer, uint64_t nowMs) {
    const bool underWay = coap_IsUnderWay(observer->notification);
    if (underWay && (!observer->changed || observer->last)) {
        return coap_ContinueDelivery(&observer->notification, observer->peer, nowMs);
    }
    const uint64_t dueMs = underWay ? observer->notification.againMs : observer->dueMs;
    if (nowMs < dueMs || !coap_MaySend()) {
        coap_Due(dueMs);
        return true;
    }
    return !coap_IsInVain(observer->notification) && notify(observer, nowMs);
}

}  // namespace

ApiResult api_Refuse(CoapCode code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(self.refusal, sizeof self.refusal, format, arguments);
    va_end(arguments);
    return {OUTCOME_REFUSED, code, self.refusal};
}

void coap_AddResources(std::span<const ApiResource> resources) {
    if (self.count == std::size(self.resources)) sysErr_FatalStop(self.count);
    self.resources[self.count++] = resources;
}

void coap_SetGuard(ApiResult (*guard)(const ApiQuery& query)) { self.guard = guard; }

void coap_ResourceChanged(std::string_view path, std::string_view member) {
    const uint64_t nowMs = osClock_Milliseconds();
    for (Observer* observer = self.observers; observer; observer = observer->next) {
        CoapMessage registration;
        std::string_view observed;
        if (coap_ParseMessage(observer->registration, &registration) != COAP_PARSE_SUCCESS ||
            !coap_FitsPattern(coap_PathOf(registration), path, &observed) ||
            (!member.empty() && member != observed)) {
            continue;
        }
        if (coap_IsUnderWay(observer->notification)) {
            observer->changed = true;
        } else {
            observer->dueMs = nowMs;
            coap_Due(nowMs);
        }
    }
}

bool coap_HasResource(const CoapMessage& request) {
    std::string_view member;
    return findResource(request, &member) != nullptr;
}

const CoapDatagram* coap_Answer(const CoapPeer& peer, const CoapMessage& request, uint32_t number,
                                CoapReply reply) {
    return answer(request, number, reply, &peer);
}

const CoapDatagram* coap_WriteRefusal(const CoapMessage& request, CoapReply reply,
                                      const ApiResult& refusal) {
    CoapDatagram* datagram = coap_BeginMessage(reply.type, refusal.code, reply.id, request.token);
    if (!refusal.text) return datagram;
    char text[LONGEST_TEXT + 1] = "";
    int length = 0;
    if (refusal.handler) {
        const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(refusal.handler));
        length = snprintf(text, sizeof text, "0x%" PRIx32 ":", address);
    }
    baseLib_Strlcpy(text + length, refusal.text, sizeof text - static_cast<size_t>(length));
    coap_AddPayload(datagram, {reinterpret_cast<const uint8_t*>(text), strlen(text)});
    return datagram;
}

void coap_RunObservers(uint64_t nowMs) {
    for (Observer** place = &self.observers; *place;) {
        if (advance(*place, nowMs)) {
            place = &(*place)->next;
        } else {
            removeObserver(place);
        }
    }
}

bool coap_ObserverReplied(const CoapPeer& peer, uint16_t id, bool reset) {
    for (Observer** place = &self.observers; *place; place = &(*place)->next) {
        Observer* observer = *place;
        if (!coap_IsUnderWay(observer->notification) || observer->notification.id != id ||
            observer->peer != peer) {
            continue;
        }
        if (reset || observer->last) {
            removeObserver(place);
            return true;
        }
        coap_EndDelivery(&observer->notification);
        observer->dueMs = osClock_Milliseconds() + (observer->changed ? 0 : REFRESH_MS);
        observer->changed = false;
        coap_Due(observer->dueMs);
        return true;
    }
    return false;
}
