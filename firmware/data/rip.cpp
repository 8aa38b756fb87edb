#include "data/rip.h"

#include <algorithm>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "data/sock.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint16_t PORT = 520;
constexpr uint32_t ROUTE_LASTS_MS = 180'000;

struct Packet {
    uint8_t command;
    uint8_t version;
    Be16 unused;
    struct Entry {
        Be16 family;
        Be16 tag;
        Be32 address;
        Be32 unused[2];
        Be32 metric;
    } entries[25];
};
static_assert(sizeof(Packet) == 504);
constexpr uint8_t RESPONSE = 2, VERSION = 1, FAMILY_IP = 2;

void onExpiry(TimeoutHolder*);

constinit struct {
    uint32_t gateway;
    uint32_t metric = RIP_NO_ROUTE;
    TimeoutHolder expiry;
    ListenerList<4, uint32_t, uint32_t> listeners;
} self{};

void rip_SetRoute(uint32_t gateway, uint32_t metric) {
    baseLib_TimeoutArm(&self.expiry, metric < RIP_NO_ROUTE ? ROUTE_LASTS_MS : 0);
    if (gateway == self.gateway && metric == self.metric) return;
    self.gateway = gateway;
    self.metric = metric;
    listenerList_Call(self.listeners, gateway, metric);
}

void onExpiry(TimeoutHolder*) { rip_SetRoute(self.gateway, RIP_NO_ROUTE); }

bool isOwnAddress(uint32_t address) {
    for (const netif* interface = netif_list; interface != nullptr; interface = interface->next) {
        if (ipPacket_Number(*netif_ip4_addr(interface)) == address) return true;
    }
    return false;
}

// A gateway speaks of its own route only: another one's it can replace, but not take away.
void onOffer(uint32_t gateway, uint32_t metric) {
    if (gateway == self.gateway || metric < self.metric)
        rip_SetRoute(gateway, std::min(metric, RIP_NO_ROUTE));
}

void onReceived(const SocketReceived& event) {
    Packet packet{};
    const size_t length = sock_ReadBuffer(event.buffer, &packet, sizeof packet);
    sock_FreeBuffer(event.buffer);
    if (event.port != PORT || isOwnAddress(event.address)) return;
    if (packet.command != RESPONSE || packet.version != VERSION) return;
    for (size_t i = 0; offsetof(Packet, entries) + (i + 1) * sizeof(Packet::Entry) <= length; i++) {
        const Packet::Entry& entry = packet.entries[i];
        if (entry.family == FAMILY_IP && entry.address == 0)
            return onOffer(event.address, entry.metric);
    }
}

void onOpened(const SocketOpened& event) {
    if (event.result != SOCK_OK) sysErr_FatalStop(event.result);
    baseLib_TimeoutInit(&self.expiry, onExpiry);
    sock_Bind({.slot = event.slot, .port = PORT});
}

void onBound(const SocketBound& event) {
    if (event.result != SOCK_OK || event.port != PORT) sysErr_FatalStop(event.result, event.port);
}

constexpr SocketCallbacks callbacks = {
    .onOpened = onOpened, .onBound = onBound, .onReceived = onReceived};

}  // namespace

void rip_Start() {
    const uint8_t client = sock_RegisterClient(callbacks);
    if (client == SOCK_NO_CLIENT) sysErr_FatalStop(client);
    sock_Open({.client = client, .kind = SOCK_KIND_UDP});
}

void rip_AddListener(void (*listener)(uint32_t gateway, uint32_t metric)) {
    listener(self.gateway, self.metric);
    listenerList_Add(self.listeners, listener);
}
