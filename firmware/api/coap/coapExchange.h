// Requests and their answers: each is carried out once, however often it comes, and what must
// arrive is sent again until it is acknowledged. Everything runs in PERS.
#pragma once
#include "api/coap/coapMessage.h"

struct CoapTransport {
    bool (*send)(const CoapPeer& peer, CoapBytes datagram);  // false: lost, as happens to datagrams
    void (*wake)(uint64_t ms);  // coap_RunDue shall run then, in osClock_Milliseconds
};
void coap_SetTransport(const CoapTransport& transport);
bool coap_HasTransport();

void coap_ReceiveDatagram(const CoapPeer& peer, CoapBytes datagram);

// Does what is due; true: there is more, since a run ends after 11 datagrams.
bool coap_RunDue();

// A request whose handler asked to wait, by ApiQuery::number; false: it is answered or given up.
bool coap_IsWaiting(uint32_t number);

// --- For those who send

bool coap_Send(const CoapPeer& peer, CoapBytes datagram);
void coap_SendEmpty(const CoapPeer& peer, CoapType type, uint16_t id);

void coap_Due(uint64_t ms);  // there is something to do then
bool coap_MaySend();         // false: this run has sent enough

CoapBytes coap_KeepDatagram(CoapBytes datagram);  // a copy from osHeap_
void coap_FreeDatagram(CoapBytes* datagram);

// A confirmable message on its way: it is sent three times at most.
struct CoapDelivery {
    CoapBytes datagram;  // a copy; empty: nothing is under way
    uint16_t id;
    uint8_t sends;
    uint64_t againMs;
};
// Sends a datagram. It may take the place of the one under way: then the count of sends goes on.
void coap_Deliver(CoapDelivery* delivery, const CoapPeer& peer, CoapBytes datagram);
// Sends again what is due; false: it was in vain.
bool coap_ContinueDelivery(CoapDelivery* delivery, const CoapPeer& peer, uint64_t nowMs);
bool coap_IsInVain(const CoapDelivery& delivery);  // once it is due again
// From now on it is only waited for, as it may still be acknowledged.
void coap_SendNoMore(CoapDelivery* delivery, uint32_t patienceMs);
void coap_EndDelivery(CoapDelivery* delivery);
constexpr bool coap_IsUnderWay(const CoapDelivery& delivery) { return !delivery.datagram.empty(); }
