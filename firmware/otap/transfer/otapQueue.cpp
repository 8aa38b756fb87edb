#include "otap/transfer/otapQueue.h"

#include <algorithm>

#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapSteps.h"

namespace {

constexpr uint32_t PLACES = 8;
constexpr uint32_t LEAST_GAP_MS = 25;

struct OtapTxEntry {
    OtapEndpoint to;
    OtapPacket* packet;
    void (*taken)(bool ok);
};

constinit struct {
    OtapTxEntry entries[PLACES];
    uint32_t head;
    uint32_t count;
    bool headIsOut;
    SoftTimer* gap;
} self{};

void removeHead() {
    otap_FreePacket(self.entries[self.head].packet);
    self.head = (self.head + 1) % PLACES;
    self.count--;
    self.headIsOut = false;
}

void otap_SendStep() {
    if (self.count == 0 || self.headIsOut || (self.gap && osTimer_IsRunning(self.gap))) return;
    const OtapTxEntry entry = self.entries[self.head];
    self.headIsOut = true;
    otap_LogPacket(OTAP_LOG_ALL, "Tx:", *entry.packet);
    const bool ok = otap_UdpSend(entry.to, entry.packet->data, entry.packet->length);
    if (!ok) otap_SendDone();
    if (entry.taken) entry.taken(ok);
}

}  // namespace

bool otap_SendPacket(const OtapEndpoint& to, const OtapPacket& packet, void (*taken)(bool ok)) {
    OtapPacket* copy = self.count < PLACES ? otap_ClonePacket(packet) : nullptr;
    if (!copy) return false;
    self.entries[(self.head + self.count) % PLACES] = {to, copy, taken};
    if (self.count++ == 0) otap_Post<otap_SendStep>();
    return true;
}

void otap_SendAnswer(uint32_t peerId, OtapDatagramType type, const OtapBody& body) {
    const OtapEndpoint* to = otap_PeerPrimary(peerId);
    OtapDatagram* datagram = to ? otap_NewDatagram(type) : nullptr;
    if (!datagram) return;
    otap_SetDatagramAddress(datagram, peerId);
    otap_SetBody(datagram, body);
    static_cast<void>(otap_SendPacket(*to, *datagram->packet));  // the server asks again
    otap_FreeDatagram(datagram);
}

void otap_InitSendQueue() {
    otap_FlushSendQueue();
    self.gap = otap_NewTimer<otap_SendStep>();
}

void otap_FlushSendQueue() {
    if (self.gap) osTimer_Delete(&self.gap);
    while (self.count > 0) removeHead();
}

void otap_SendDone() {
    uint32_t gapMs = LEAST_GAP_MS;
    if (self.headIsOut) {
        gapMs = std::max(gapMs, otap_BearerAirTimeMs(self.entries[self.head].packet->length));
        removeHead();
    }
    if (self.gap) osTimer_Start(self.gap, gapMs);
}
