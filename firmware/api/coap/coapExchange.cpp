#include "api/coap/coapExchange.h"

#include <cinttypes>
#include <cstring>

#include "api/coap/coapClient.h"
#include "api/coap/coapResource.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr uint64_t NEVER = UINT64_MAX;
constexpr unsigned MOST_SENDS_A_RUN = 11;
constexpr uint8_t MOST_SENDS = 3;
constexpr uint32_t FIRST_PATIENCE_MS = 1000;  // for an acknowledgement; twice as much each time
constexpr uint32_t ASK_AGAIN_MS = 1000;
constexpr uint32_t LONGEST_WAIT_MS = 30'000;
constexpr size_t MOST_WAITING = 100;
constexpr size_t MOST_WAITING_OF_A_PEER = 30;

// By which a repeated request is known. A client that has restarted may begin with the ids that it
// had before; its new requests are others.
struct RequestMark {
    CoapPeer peer;
    uint16_t id;
    uint32_t checksum;
    bool operator==(const RequestMark&) const = default;
};
RequestMark markOf(const CoapPeer& peer, const CoapMessage& request) {
    const CoapBytes bytes = request.datagram;
    return {peer, request.id, baseLib_Crc32Update(bytes.data(), bytes.size(), 0)};
}

// A request whose handler asks to wait, or whose late answer isn't acknowledged yet.
struct Exchange {
    Exchange* next;
    RequestMark mark;
    CoapBytes request;  // empty once it is answered
    uint32_t number;
    uint64_t arrivedMs;
    uint64_t askMs;
    CoapDelivery answer;
};

// What a request has led to: who repeats it gets the same answer, and it isn't carried out again.
struct Memory {
    static constexpr uint64_t FOR_MS = 247'000;  // peers may repeat a request so long
    struct Entry {
        RequestMark mark;
        bool late;  // the answer came after an empty acknowledgement
        uint64_t untilMs;
        CoapBytes answer;
    } entries[64];
    size_t next;
};

constinit struct {
    CoapTransport transport;
    Exchange* exchanges;
    uint32_t lastNumber;
    Memory posts;   // the requests that must not run twice,
    Memory others;  // however many of these come meanwhile
    uint64_t nextDueMs = NEVER;
    bool running;
    unsigned sends;  // of this run
} self{};

// --- Requests that were carried out

Memory* memoryFor(CoapCode code) { return code == COAP_POST ? &self.posts : &self.others; }

void remember(const CoapPeer& peer, const CoapMessage& request, CoapBytes answer, bool late) {
    if (request.code == COAP_GET) return;
    Memory* memory = memoryFor(request.code);
    Memory::Entry& entry = memory->entries[memory->next++ % std::size(memory->entries)];
    coap_FreeDatagram(&entry.answer);
    entry = {markOf(peer, request), late, osClock_Milliseconds() + Memory::FOR_MS,
             coap_KeepDatagram(answer)};
    coap_Due(entry.untilMs);
}

void forgetOld(Memory* memory, uint64_t nowMs) {
    for (Memory::Entry& entry : memory->entries) {
        if (entry.answer.empty()) continue;
        if (nowMs < entry.untilMs) {
            coap_Due(entry.untilMs);
        } else {
            coap_FreeDatagram(&entry.answer);
        }
    }
}

const Memory::Entry* recall(CoapCode code, const RequestMark& mark) {
    if (code == COAP_GET) return nullptr;
    for (const Memory::Entry& entry : memoryFor(code)->entries) {
        if (!entry.answer.empty() && entry.mark == mark) return &entry;
    }
    return nullptr;
}

// --- Requests that wait

Exchange* addExchange(const RequestMark& mark) {
    Exchange* exchange = osHeap_New<Exchange>();
    exchange->mark = mark;
    exchange->next = self.exchanges;
    self.exchanges = exchange;
    return exchange;
}

void removeExchange(Exchange** place) {
    Exchange* exchange = *place;
    *place = exchange->next;
    coap_FreeDatagram(&exchange->request);
    coap_EndDelivery(&exchange->answer);
    osHeap_Free(exchange);
}

bool mayWait(const CoapPeer& peer) {
    size_t all = 0, ofPeer = 0;
    for (const Exchange* exchange = self.exchanges; exchange; exchange = exchange->next) {
        if (exchange->request.empty()) continue;
        all++;
        ofPeer += exchange->mark.peer == peer;
    }
    return all < MOST_WAITING && ofPeer < MOST_WAITING_OF_A_PEER;
}

// False: the exchange is over.
bool advance(Exchange* exchange, uint64_t nowMs) {
    const CoapPeer& peer = exchange->mark.peer;
    if (coap_IsUnderWay(exchange->answer)) {
        return coap_ContinueDelivery(&exchange->answer, peer, nowMs);
    }
    if (nowMs < exchange->askMs || !coap_MaySend()) {
        coap_Due(exchange->askMs);
        return true;
    }
    CoapMessage request;
    if (coap_ParseMessage(exchange->request, &request) != COAP_PARSE_SUCCESS) {
        sysErr_FatalStop(exchange->request.size());
    }
    const CoapReply reply = {request.type, coap_NewMessageId()};
    const CoapDatagram* answer = coap_Answer(peer, request, exchange->number, reply);
    const uint64_t waitedMs = nowMs - exchange->arrivedMs;
    if (!answer && waitedMs <= LONGEST_WAIT_MS) {
        exchange->askMs = nowMs + ASK_AGAIN_MS;
        coap_Due(exchange->askMs);
        return true;
    }
    if (!answer) {
        answer = coap_WriteRefusal(
            request, reply, api_Refuse(COAP_UNAVAILABLE, "Timeout postponed:%" PRIu64, waitedMs));
    }
    remember(peer, request, *answer, true);
    const bool confirmable = request.type == COAP_CON;
    if (confirmable) {
        coap_Deliver(&exchange->answer, peer, *answer);
    } else {
        coap_Send(peer, *answer);
    }
    coap_FreeDatagram(&exchange->request);
    return confirmable;
}

// --- Received messages

// The options that are known; of the others, those with an odd number must not be ignored.
bool hasUnknownCriticalOption(const CoapMessage& message) {
    for (const CoapOption& option : coap_Options(message)) {
        switch (option.number) {
            case COAP_URI_HOST:
            case COAP_URI_PORT:
            case COAP_URI_PATH:
            case COAP_URI_QUERY:
            case COAP_BLOCK2:
            case COAP_BLOCK1:
                continue;
        }
        if (option.number % 2 == 1) return true;
    }
    return false;
}

bool answerRepeated(const CoapPeer& peer, const CoapMessage& request) {
    const bool confirmable = request.type == COAP_CON;
    const RequestMark mark = markOf(peer, request);
    for (const Exchange* exchange = self.exchanges; exchange; exchange = exchange->next) {
        if (exchange->mark != mark) continue;
        if (confirmable) coap_SendEmpty(peer, COAP_ACK, request.id);
        return true;
    }
    const Memory::Entry* entry = recall(request.code, mark);
    if (!entry) return false;
    if (confirmable && entry->late) {
        coap_SendEmpty(peer, COAP_ACK, request.id);
        coap_Deliver(&addExchange(mark)->answer, peer, entry->answer);
    } else if (confirmable) {
        coap_Send(peer, entry->answer);
    }
    return true;
}

void onRequest(const CoapPeer& peer, const CoapMessage& request) {
    const bool confirmable = request.type == COAP_CON;
    const CoapReply reply =
        confirmable ? CoapReply{COAP_ACK, request.id} : CoapReply{COAP_NON, coap_NewMessageId()};
    constexpr ApiResult NO_ROOM = {OUTCOME_REFUSED, COAP_UNAVAILABLE};

    if (hasUnknownCriticalOption(request) && coap_HasResource(request)) {
        if (!confirmable) return;
        constexpr ApiResult BAD_OPTION = {OUTCOME_REFUSED, COAP_BAD_OPTION};
        coap_Send(peer, *coap_WriteRefusal(request, reply, BAD_OPTION));
        return;
    }
    if (answerRepeated(peer, request)) return;

    // What changes the radio is refused before its handler begins something that nobody waits for.
    const bool room = mayWait(peer);
    const uint32_t number = ++self.lastNumber;
    const CoapDatagram* answer = request.code == COAP_GET || room
                                     ? coap_Answer(peer, request, number, reply)
                                     : coap_WriteRefusal(request, reply, NO_ROOM);
    if (!answer && !room) answer = coap_WriteRefusal(request, reply, NO_ROOM);
    if (answer) {
        remember(peer, request, *answer, false);
        coap_Send(peer, *answer);
        return;
    }
    Exchange* exchange = addExchange(markOf(peer, request));
    exchange->request = coap_KeepDatagram(request.datagram);
    exchange->number = number;
    exchange->arrivedMs = osClock_Milliseconds();
    exchange->askMs = exchange->arrivedMs + ASK_AGAIN_MS;
    coap_Due(exchange->askMs);
    if (confirmable) coap_SendEmpty(peer, COAP_ACK, request.id);
}

// An acknowledgement or a reset.
void onReply(const CoapPeer& peer, const CoapMessage& message) {
    for (Exchange** place = &self.exchanges; *place; place = &(*place)->next) {
        const Exchange& exchange = **place;
        if (coap_IsUnderWay(exchange.answer) && exchange.answer.id == message.id &&
            exchange.mark.peer == peer) {
            removeExchange(place);
            return;
        }
    }
    if (coap_ObserverReplied(peer, message.id, message.type == COAP_RST)) return;
    coap_ClientReplied(peer, message);
}

}  // namespace

void coap_SetTransport(const CoapTransport& transport) { self.transport = transport; }
bool coap_HasTransport() { return self.transport.send != nullptr; }

void coap_ReceiveDatagram(const CoapPeer& peer, CoapBytes datagram) {
    CoapMessage message;
    const bool tooLong = datagram.size() > sizeof CoapDatagram::bytes;  // it may have to be kept
    if (tooLong || coap_ParseMessage(datagram, &message) != COAP_PARSE_SUCCESS) return;
    const bool isEmpty = message.code == COAP_EMPTY;
    switch (message.type) {
        case COAP_CON:
        case COAP_NON:
            if (coap_IsRequest(message)) {
                onRequest(peer, message);
            } else if (message.type == COAP_NON && hasUnknownCriticalOption(message)) {
                return;
            } else if (isEmpty || hasUnknownCriticalOption(message) ||
                       !coap_ClientAnswered(peer, message)) {
                coap_SendEmpty(peer, COAP_RST, message.id);
            } else if (message.type == COAP_CON) {
                coap_SendEmpty(peer, COAP_ACK, message.id);
            }
            return;
        case COAP_ACK:
            if (!coap_IsRequest(message) && !hasUnknownCriticalOption(message)) {
                onReply(peer, message);
            }
            return;
        case COAP_RST:
            if (isEmpty) onReply(peer, message);
            return;
    }
}

bool coap_RunDue() {
    const uint64_t nowMs = osClock_Milliseconds();
    if (nowMs >= self.nextDueMs) {
        self.nextDueMs = NEVER;
        self.sends = 0;
        self.running = true;
        for (Exchange** place = &self.exchanges; *place;) {
            if (advance(*place, nowMs)) {
                place = &(*place)->next;
            } else {
                removeExchange(place);
            }
        }
        coap_RunObservers(nowMs);
        coap_RunClients(nowMs);
        forgetOld(&self.posts, nowMs);
        forgetOld(&self.others, nowMs);
        self.running = false;
    }
    if (self.nextDueMs <= nowMs) return true;
    if (self.nextDueMs != NEVER) self.transport.wake(self.nextDueMs);
    return false;
}

bool coap_IsWaiting(uint32_t number) {
    for (const Exchange* exchange = self.exchanges; exchange; exchange = exchange->next) {
        if (exchange->number == number && !exchange->request.empty()) return true;
    }
    return false;
}

bool coap_Send(const CoapPeer& peer, CoapBytes datagram) {
    self.sends++;
    return self.transport.send(peer, datagram);
}

void coap_SendEmpty(const CoapPeer& peer, CoapType type, uint16_t id) {
    coap_Send(peer, *coap_BeginMessage(type, COAP_EMPTY, id));
}

void coap_Due(uint64_t ms) {
    if (ms >= self.nextDueMs) return;
    self.nextDueMs = ms;
    if (!self.running) self.transport.wake(ms);
}

bool coap_MaySend() { return self.sends < MOST_SENDS_A_RUN; }

CoapBytes coap_KeepDatagram(CoapBytes datagram) {
    auto* copy = static_cast<uint8_t*>(osHeap_Alloc(datagram.size()));
    memcpy(copy, datagram.data(), datagram.size());
    return {copy, datagram.size()};
}

void coap_FreeDatagram(CoapBytes* datagram) {
    osHeap_Free(const_cast<uint8_t*>(datagram->data()));
    *datagram = {};
}

void coap_Deliver(CoapDelivery* delivery, const CoapPeer& peer, CoapBytes datagram) {
    CoapMessage message;
    if (coap_ParseMessage(datagram, &message) != COAP_PARSE_SUCCESS) {
        sysErr_FatalStop(datagram.size());
    }
    if (datagram.data() != delivery->datagram.data()) {
        coap_FreeDatagram(&delivery->datagram);
        delivery->datagram = coap_KeepDatagram(datagram);
    }
    delivery->id = message.id;
    const uint32_t patienceMs = FIRST_PATIENCE_MS << delivery->sends++;
    delivery->againMs =
        osClock_Milliseconds() + baseLib_RandomRange(patienceMs, patienceMs + patienceMs / 2);
    coap_Due(delivery->againMs);
    coap_Send(peer, delivery->datagram);
}

bool coap_ContinueDelivery(CoapDelivery* delivery, const CoapPeer& peer, uint64_t nowMs) {
    if (nowMs < delivery->againMs || !coap_MaySend()) {
        coap_Due(delivery->againMs);
        return true;
    }
    if (coap_IsInVain(*delivery)) return false;
    coap_Deliver(delivery, peer, delivery->datagram);
    return true;
}

bool coap_IsInVain(const CoapDelivery& delivery) { return delivery.sends >= MOST_SENDS; }

void coap_SendNoMore(CoapDelivery* delivery, uint32_t patienceMs) {
    if (coap_IsInVain(*delivery)) return;
    delivery->sends = MOST_SENDS;
    delivery->againMs = osClock_Milliseconds() + patienceMs;
    coap_Due(delivery->againMs);
}

void coap_EndDelivery(CoapDelivery* delivery) {
    coap_FreeDatagram(&delivery->datagram);
    *delivery = {};
}
