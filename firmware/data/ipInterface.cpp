#include "data/ipInterface.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "data/ipPacket.h"
#include "data/nat.h"
#include "lwip/ip4.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t SWEEP_MS = 1000;
constexpr uint16_t LEAST_MTU = 68;  // that every IP interface takes

enum : uint8_t { HAS_ADDRESS = 1, HAS_NETMASK = 2, HAS_GATEWAY = 4, HAS_MTU = 8, HAS_ALL = 15 };

struct Fragment {
    Fragment* next;
    pbuf* packet;  // a copy in one piece
};

// A packet that waits or is being delivered. A long one comes and goes in fragments, but is taken
// or refused as a whole.
struct IfQueueElement {
    IfQueueElement* next;
    uint32_t lifeSeconds;
    bool hasBegun;
    pbuf* first;     // its first fragment: what its sender is told of
    Fragment* left;  // to be delivered
};

struct IpInterface : netif {
    uint16_t index;
    InterfaceTransmit transmit;
    bool inUse;
    bool ready;  // its owner can take a packet
    uint8_t settings;
    bool hasQueue;
    IfQueueElement* queue;  // the next one first
    uint16_t waiting;       // of them; the others have begun
    IpHeader latest;        // of all that was to be sent
    bool refusesLatest;
    uint16_t limit;
    uint32_t lifeSeconds;
};

constinit struct {
    IpInterface interfaces[SOCK_INTERFACES];
    SoftTimer* sweepTimer;
} self{};

IpInterface& interfaceAt(uint16_t index) {
    if (index >= SOCK_INTERFACES) sysErr_FatalStop(index, SOCK_INTERFACES);
    return self.interfaces[index];
}

void checkBuffer(const void* caller, const pbuf* buffer) {
    if (!buffer) return;
    const uint32_t rest = buffer->next ? buffer->next->tot_len : 0;
    if (!buffer->payload || buffer->tot_len != buffer->len + rest) {
        sysErr_FatalStopAt(caller, buffer->tot_len, buffer->len);
    }
}

// --- The queue

IpError errorFor(RejectReason reason) {
    switch (reason) {
        case REJECT_NETWORK_UNREACHABLE:
            return {.type = ICMP_UNREACHABLE, .code = 0};
        case REJECT_HOST_UNREACHABLE:
            return {.type = ICMP_UNREACHABLE, .code = 1};
        case REJECT_TOO_MANY:
            return {.type = ICMP_QUENCH};
        case REJECT_TOO_OLD:
            return {.type = ICMP_EXCEEDED};
    }
    return {};
}

// Tells the sender why his packet won't arrive.
void refuse(IpInterface& interface, const pbuf* packet, RejectReason reason) {
    const auto& ip = *static_cast<const IpHeader*>(packet->payload);
    const ip4_addr_t destination = ipPacket_Address(ip.destination);
    if (ip4_addr_isbroadcast(&destination, &interface) || ip4_addr_ismulticast(&destination))
        return;
    const uint32_t own = ipPacket_Number(*netif_ip4_addr(&interface));
    pbuf* message = ipPacket_Error(packet, own, errorFor(reason));
    if (message) ipnat_return_error(message, &interface);
}

bool isSame(const IpHeader& a, const IpHeader& b) {
    return a.identification == b.identification && a.protocol == b.protocol &&
           a.source == b.source && a.destination == b.destination;
}

void dropFragments(IfQueueElement& element) {
    while (Fragment* fragment = element.left) {
        element.left = fragment->next;
        pbuf_free(fragment->packet);
        osHeap_Free(fragment);
    }
}

// Takes it out of the queue.
void drop(IpInterface& interface, IfQueueElement** place) {
    IfQueueElement* element = *place;
    *place = element->next;
    if (!element->hasBegun) interface.waiting--;
    dropFragments(*element);
    pbuf_free(element->first);
    osHeap_Free(element);
}

void deliver(IpInterface& interface, pbuf* packet) {
    interface.ready = false;
    interface.transmit(packet);
    pbuf_free(packet);
}

void deliverNext(IpInterface& interface) {
    IfQueueElement* element = interface.queue;
    if (!element || !element->left) return;
    if (!std::exchange(element->hasBegun, true)) interface.waiting--;
    Fragment* fragment = element->left;
    pbuf* packet = fragment->packet;
    element->left = fragment->next;
    osHeap_Free(fragment);
    deliver(interface, packet);
}

void append(IpInterface& interface, pbuf* packet, bool goesOn) {
    IfQueueElement** place = &interface.queue;
    while (*place && (*place)->next) place = &(*place)->next;
    if (!*place || !goesOn) {
        if (*place) place = &(*place)->next;
        pbuf_ref(packet);
        *place = osHeap_New<IfQueueElement>();
        **place = {.lifeSeconds = interface.lifeSeconds, .first = packet};
        interface.waiting++;
    }
    Fragment** last = &(*place)->left;
    while (*last) last = &(*last)->next;
    *last = osHeap_New<Fragment>();
    **last = {nullptr, packet};
}

err_t queueOutput(netif* output, pbuf* packet, const ip4_addr_t*) {
    auto& interface = static_cast<IpInterface&>(*output);
    if (!interface.inUse || !interface.transmit) sysErr_FatalStop(interface.index);
    if (packet->tot_len > interface.mtu) return ERR_OK;  // the stack and the router send none
    pbuf* copy = sock_BufferCopy(packet);
    if (!interface.hasQueue) {
        deliver(interface, copy);
        return ERR_OK;
    }
    const auto& ip = *static_cast<const IpHeader*>(copy->payload);
    const bool goesOn = !ip.isFirst() && isSame(ip, interface.latest);
    interface.latest = ip;
    if (!goesOn) {
        interface.refusesLatest = interface.waiting >= interface.limit;
        if (interface.refusesLatest) refuse(interface, copy, REJECT_TOO_MANY);
    }
    if (interface.refusesLatest) {
        pbuf_free(copy);
    } else {
        append(interface, copy, goesOn);
        if (interface.ready) deliverNext(interface);
    }
    return ERR_OK;
}

// Whoever has a part of one that has begun answers for it.
void flush(IpInterface& interface) {
    while (IfQueueElement* element = interface.queue) {
        if (!element->hasBegun) refuse(interface, element->first, REJECT_NETWORK_UNREACHABLE);
        drop(interface, &interface.queue);
    }
}

void transmitDone(uint16_t index) {
    IpInterface& interface = interfaceAt(index);
    if (!interface.hasQueue || !netif_is_up(&interface)) return;
    interface.ready = true;
    const IfQueueElement* element = interface.queue;
    if (element && element->hasBegun && !element->left) drop(interface, &interface.queue);
    deliverNext(interface);
}

void age(IpInterface& interface) {
    for (IfQueueElement** place = &interface.queue; *place;) {
        IfQueueElement* element = *place;
        if (!element->hasBegun) {
            if (element->lifeSeconds == 0) sysErr_Record(1186, interface.index);
            element->lifeSeconds--;  // from 0 on it stays until it is delivered
        }
        if (element->hasBegun || element->lifeSeconds != 0) {
            place = &element->next;
            continue;
        }
        refuse(interface, element->first, REJECT_TOO_OLD);
        drop(interface, place);
    }
}

void sweep() {
    for (IpInterface& interface : self.interfaces) {
        if (interface.inUse && interface.hasQueue && netif_is_up(&interface)) age(interface);
    }
}

}  // namespace

void sock_IfInitTable() {
    for (IpInterface& interface : self.interfaces) {
        interface = {};
        interface.index = static_cast<uint16_t>(&interface - self.interfaces);
        interface.name[0] = 'I';
        interface.name[1] = static_cast<char>('0' + interface.index);
        interface.ready = true;
    }
}

uint16_t sock_IfAdd(InterfaceTransmit transmit, netif_input_fn input, netif_output_fn output,
                    netif_linkoutput_fn linkOutput) {
    IpInterface* interface = self.interfaces;
    while (interface->inUse) {
        if (++interface == std::end(self.interfaces)) sysErr_FatalStop(SOCK_INTERFACES);
    }
    const ip4_addr_t none = {};
    const ip4_addr_t all = {IPADDR_BROADCAST};
    const auto accept = [](netif*) -> err_t { return ERR_OK; };
    if (!netif_add(interface, &none, &all, &none, nullptr, accept, input)) sysErr_FatalStop();
    interface->output = output;
    interface->linkoutput = linkOutput;
    interface->transmit = transmit;
    interface->settings = 0;
    interface->ready = true;
    interface->inUse = true;
    return interface->index;
}

uint16_t sock_IfAddIp(InterfaceTransmit transmit) {
    return sock_IfAdd(transmit, ip4_input, queueOutput);
}

void sock_IfRemove(uint16_t index) {
    IpInterface& interface = interfaceAt(index);
    flush(interface);
    ipnat_remove_interface(&interface);
    netif_remove(&interface);
    interface.hasQueue = false;
    interface.transmit = nullptr;
    interface.settings = 0;
    interface.inUse = false;
    const bool stillNeeded = std::any_of(std::begin(self.interfaces), std::end(self.interfaces),
                                         [](const IpInterface& other) { return other.hasQueue; });
    if (!stillNeeded && self.sweepTimer) osTimer_Delete(&self.sweepTimer);
}

void sock_IfSetIpAddress(uint16_t index, uint32_t address) {
    const ip4_addr_t value = ipPacket_Address(address);
    netif_set_ipaddr(&interfaceAt(index), &value);
    interfaceAt(index).settings |= HAS_ADDRESS;
}

void sock_IfSetNetmask(uint16_t index, uint32_t mask) {
    const ip4_addr_t value = ipPacket_Address(mask);
    netif_set_netmask(&interfaceAt(index), &value);
    interfaceAt(index).settings |= HAS_NETMASK;
}

void sock_IfSetGateway(uint16_t index, uint32_t gateway) {
    const ip4_addr_t value = ipPacket_Address(gateway);
    netif_set_gw(&interfaceAt(index), &value);
    interfaceAt(index).settings |= HAS_GATEWAY;
}

void sock_IfSetMtu(uint16_t index, uint16_t mtu) {
    interfaceAt(index).mtu = std::max(mtu, LEAST_MTU);
    interfaceAt(index).settings |= HAS_MTU;
}

void sock_IfSetDefault(uint16_t index) { netif_set_default(&interfaceAt(index)); }

void sock_IfSetQueue(uint16_t index, uint16_t limit, uint32_t lifeSeconds) {
    IpInterface& interface = interfaceAt(index);
    interface.limit = limit;
    interface.lifeSeconds = lifeSeconds;
    interface.ready = true;
    interface.hasQueue = true;
    if (!self.sweepTimer) {
        self.sweepTimer =
            osTimer_CreateFunction([] { osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, sweep); });
    }
    if (!osTimer_IsRunning(self.sweepTimer)) osTimer_StartPeriodic(self.sweepTimer, SWEEP_MS);
}

void sock_IfUp(uint16_t index) {
    IpInterface& interface = interfaceAt(index);
    if (interface.settings != HAS_ALL) sysErr_FatalStop(interface.settings, HAS_ALL);
    interface.ready = true;
    netif_set_link_up(&interface);
    netif_set_up(&interface);
}

void sock_IfDown(uint16_t index) {
    IpInterface& interface = interfaceAt(index);
    flush(interface);
    interface.ready = true;
    netif_set_down(&interface);
    ipnat_remove_interface(&interface);
}

bool sock_IfIsUp(uint16_t index) { return netif_is_up(&interfaceAt(index)); }
netif* sock_IfNetif(uint16_t index) { return &interfaceAt(index); }

void sock_IfInput(uint16_t index, pbuf* packet) {
    if (packet->len == 0) {
        pbuf_free(packet);
        return;
    }
    IpInterface& interface = interfaceAt(index);
    const err_t result = interface.input(packet, &interface);
    if (result != ERR_OK) sysErr_FatalStop(index, static_cast<uintptr_t>(result));
}

void sock_IfReject(uint16_t index, pbuf* packet, RejectReason reason) {
    IpInterface& interface = interfaceAt(index);
    const IpHeader* ip = ipPacket_Header(packet);
    IfQueueElement* element = interface.queue;
    const bool isPart = ip && element && element->hasBegun &&
                        isSame(*ip, *static_cast<const IpHeader*>(element->first->payload));
    if (isPart) dropFragments(*element);  // without this one they are of no use
    if (ip) refuse(interface, isPart ? element->first : packet, reason);
    pbuf_free(packet);
}

void sock_IfTransmitDone(uint16_t index) {
    osMsg_Call<transmitDone>(TASK_ID_SISCM_LOW_LATENCY, index);
}

pbuf* sock_AllocBuffer(uint16_t length) {
    pbuf* buffer = pbuf_alloc(PBUF_RAW, length, PBUF_RAM);
    checkBuffer(__builtin_return_address(0), buffer);
    return buffer;
}

void sock_FreeBuffer(pbuf* buffer) {
    checkBuffer(__builtin_return_address(0), buffer);
    if (buffer) pbuf_free(buffer);
}

uint16_t sock_BufferLength(const pbuf* buffer) {
    if (!buffer) sysErr_FatalStop();
    checkBuffer(__builtin_return_address(0), buffer);
    return buffer->tot_len;
}

uint16_t sock_CopyToBuffer(pbuf* buffer, const void* source, uint16_t count) {
    checkBuffer(__builtin_return_address(0), buffer);
    const auto* bytes = static_cast<const uint8_t*>(source);
    uint16_t copied = 0;
    for (; buffer && copied < count; buffer = buffer->next) {
        const uint16_t part = std::min<uint16_t>(buffer->len, count - copied);
        memcpy(buffer->payload, bytes + copied, part);
        copied += part;
    }
    return copied;
}

uint16_t sock_ReadBuffer(const pbuf* buffer, void* destination, uint16_t count) {
    checkBuffer(__builtin_return_address(0), buffer);
    return buffer ? pbuf_copy_partial(buffer, destination, count, 0) : uint16_t{0};
}

pbuf* sock_BufferCopy(const pbuf* buffer) {
    checkBuffer(__builtin_return_address(0), buffer);
    pbuf* copy = pbuf_alloc(PBUF_RAW, buffer->tot_len, PBUF_RAM);
    if (!copy) sysErr_FatalStop(buffer->tot_len);
    pbuf_copy_partial(buffer, copy->payload, buffer->tot_len, 0);
    return copy;
}

uint8_t* sock_BufferToHeap(const pbuf* buffer, uint16_t* length) {
    *length = sock_BufferLength(buffer);
    auto* block = static_cast<uint8_t*>(osHeap_Alloc(*length));
    const uint16_t copied = sock_ReadBuffer(buffer, block, *length);
    if (copied != *length) sysErr_FatalStop(copied, *length);
    return block;
}

void sock_BufferConcat(pbuf* head, pbuf* tail) {
    checkBuffer(__builtin_return_address(0), head);
    checkBuffer(__builtin_return_address(0), tail);
    pbuf_cat(head, tail);
}

void sock_BufferConsume(pbuf** chain, void* destination, uint16_t count, uint16_t* offset) {
    if (!*chain || !destination || *offset + count > (*chain)->tot_len) {
        sysErr_FatalStop(count, *offset);
    }
    checkBuffer(__builtin_return_address(0), *chain);
    auto* bytes = static_cast<uint8_t*>(destination);
    while (count > 0) {
        pbuf* first = *chain;
        const uint16_t part = std::min<uint16_t>(first->len - *offset, count);
        memcpy(bytes, static_cast<const uint8_t*>(first->payload) + *offset, part);
        bytes += part;
        count -= part;
        *offset += part;
        if (*offset < first->len) return;
        *offset = 0;
        *chain = first->next;
        if (*chain) pbuf_ref(*chain);
        if (const uint8_t freed = pbuf_free(first); freed != 1) sysErr_FatalStop(freed, 1);
    }
}

BufChainElement* sock_BufferToChain(const pbuf* buffer) {
    const uint16_t length = sock_BufferLength(buffer);
    void* block = osHeap_Alloc(length);
    const uint16_t copied = sock_ReadBuffer(buffer, block, length);
    if (copied != length) sysErr_Record(65, copied, length);
    return baseLib_BufChainNewRef(block, length, BUF_OWNED);
}

pbuf* sock_BufferFromChain(const BufChainElement* chain) {
    if (!chain) return nullptr;
    const size_t length = baseLib_BufChainTotalLength(chain);
    pbuf* buffer = pbuf_alloc(PBUF_RAW, static_cast<uint16_t>(length), PBUF_RAM);
    if (!buffer) sysErr_FatalStop(length);
    const size_t copied = baseLib_BufChainCopyOut(chain, buffer->payload, length, 0);
    if (copied != length) sysErr_Record(32, copied, length);
    return buffer;
}

pbuf* sock_BufferFromChainFree(BufChainElement* chain) {
    pbuf* buffer = sock_BufferFromChain(chain);
    if (chain) baseLib_BufChainFreeAll(chain);
    return buffer;
}
