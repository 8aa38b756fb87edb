#include "data/sock.h"

#include <cstdio>
#include <iterator>

#include "data/ipPacket.h"
#include "data/nat.h"
#include "lwip/init.h"
#include "lwip/ip4_frag.h"
#include "lwip/priv/tcp_priv.h"
#include "lwip/tcp.h"
#include "lwip/udp.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t SECOND_MS = 1000;
constexpr uint8_t BACKLOG = 255;

struct SocketSlot {
    union {
        void* block;  // the stack's; null: the connection is lost
        tcp_pcb* tcp;
        udp_pcb* udp;
    };
    uint8_t client;
    SocketKind kind;
};

constinit struct {
    bool initialised;
    const SocketCallbacks* clients[SOCK_CLIENTS];
    SocketSlot slots[SOCK_SLOTS];
    SoftTimer* tcpTimer;
    SoftTimer* secondTimer;
    bool ignoresPing;
    uint8_t pppEchoSeconds;
} self{};

struct ResultRow {
    err_t error;
    SocketResult result;
};
constexpr ResultRow results[] = {
    {ERR_OK, SOCK_OK},
    {ERR_MEM, SOCK_ERR_MEMORY},
    {ERR_BUF, SOCK_ERR_BUFFER},
    {ERR_ABRT, SOCK_ERR_ABORTED},
    {ERR_RST, SOCK_ERR_RESET},
    {ERR_CLSD, SOCK_ERR_CLOSED},
    {ERR_CONN, SOCK_ERR_NOT_CONNECTED},
    {ERR_VAL, SOCK_ERR_VALUE},
    {ERR_ARG, SOCK_ERR_ARGUMENT},
    {ERR_RTE, SOCK_ERR_ROUTE},
    {ERR_USE, SOCK_ERR_IN_USE},
    {ERR_IF, SOCK_ERR_INTERFACE},
    {ERR_ISCONN, SOCK_ERR_CONNECTED},
};

SocketResult resultOf(err_t error) {
    for (const ResultRow& row : results) {
        if (row.error == error) return row.result;
    }
    return SOCK_ERR_OTHER;
}

uint8_t numberOf(const SocketSlot& slot) { return static_cast<uint8_t>(&slot - self.slots); }

SocketSlot& slotAt(uint8_t number) {
    if (!self.initialised || number >= SOCK_SLOTS) sysErr_FatalStop(number, SOCK_SLOTS);
    return self.slots[number];
}

SocketSlot& tcpSlotAt(uint8_t number) {
    SocketSlot& slot = slotAt(number);
    if (slot.block && slot.kind != SOCK_KIND_TCP) sysErr_FatalStop(number, slot.kind);
    return slot;
}

SocketSlot* findFree() {
    for (SocketSlot& slot : self.slots) {
        if (slot.kind == SOCK_KIND_FREE) return &slot;
    }
    return nullptr;
}

const SocketCallbacks& clientAt(uint8_t client) {
    if (client >= SOCK_CLIENTS || !self.clients[client]) sysErr_FatalStop(client, SOCK_CLIENTS);
    return *self.clients[client];
}

// Calls the client of a slot; it must have the callback.
template <auto Callback, class... Arguments>
void tell(const SocketSlot& slot, const Arguments&... arguments) {
    const auto callback = clientAt(slot.client).*Callback;
    if (!callback) sysErr_FatalStop(numberOf(slot), slot.client);
    callback(arguments...);
}

bool isOwnAddress(const ip_addr_t& address) {
    if (ip_addr_isany_val(address)) return true;  // any will do
    const netif* interface;
    NETIF_FOREACH(interface) {
        if (netif_is_up(interface) && ip_addr_cmp(&address, netif_ip_addr4(interface))) return true;
    }
    return false;
}

// --- What the stack reports. Its argument is the slot.

SocketSlot& slotOf(void* argument) { return slotAt(numberOf(*static_cast<SocketSlot*>(argument))); }

SocketSlot& slotOf(void* argument, const void* block) {
    SocketSlot& slot = slotOf(argument);
    if (!block || slot.block != block) sysErr_FatalStop(numberOf(slot), slot.kind);
    return slot;
}

void onTcpError(void* argument, err_t error) {
    SocketSlot& slot = slotOf(argument);
    slot.block = nullptr;  // the stack has freed it
    tell<&SocketCallbacks::onError>(slot, SocketDone{numberOf(slot), resultOf(error)});
}

err_t onTcpReceived(void* argument, tcp_pcb* block, pbuf* buffer, err_t error) {
    const SocketSlot& slot = slotOf(argument, block);
    if (error != ERR_OK) sysErr_FatalStop(numberOf(slot), static_cast<uintptr_t>(error));
    tell<&SocketCallbacks::onReceived>(
        slot, SocketReceived{numberOf(slot), buffer, ipPacket_Number(block->remote_ip),
                             block->remote_port});
    return ERR_OK;
}

err_t onTcpSent(void* argument, tcp_pcb* block, u16_t length) {
    const SocketSlot& slot = slotOf(argument, block);
    tell<&SocketCallbacks::onSent>(slot, numberOf(slot), length);
    return ERR_OK;
}

err_t onTcpConnected(void* argument, tcp_pcb* block, err_t error) {
    const SocketSlot& slot = slotOf(argument, block);
    if (error == ERR_OK) {
        tell<&SocketCallbacks::onConnected>(slot, numberOf(slot));
    } else {
        tell<&SocketCallbacks::onError>(slot, SocketDone{numberOf(slot), resultOf(error)});
    }
    return ERR_OK;
}

void watchTcp(tcp_pcb* block, SocketSlot& slot) {
    tcp_arg(block, &slot);
    tcp_recv(block, onTcpReceived);
    tcp_sent(block, onTcpSent);
    tcp_poll(block, nullptr, 0);
    tcp_err(block, onTcpError);
}

err_t onTcpAccepted(void* argument, tcp_pcb* block, err_t error) {
    const SocketSlot& listening = slotOf(argument);
    if (error == ERR_MEM) return ERR_OK;  // for this one caller; the next may find some
    if (error != ERR_OK) {
        tell<&SocketCallbacks::onError>(listening,
                                        SocketDone{numberOf(listening), resultOf(error)});
        return ERR_OK;
    }
    SocketSlot* slot = findFree();
    if (!slot) return ERR_MEM;
    slot->tcp = block;
    slot->client = listening.client;
    slot->kind = listening.kind;
    watchTcp(block, *slot);
    tell<&SocketCallbacks::onAccepted>(listening, numberOf(listening), numberOf(*slot));
    return ERR_OK;
}

void onDatagram(void* argument, udp_pcb* block, pbuf* buffer, const ip_addr_t* address,
                u16_t port) {
    const SocketSlot& slot = slotOf(argument, block);
    // The stack gives a broadcast to any socket, whatever interface that one has chosen.
    if (!ip_addr_isany_val(block->local_ip) &&
        !ip_addr_cmp(&block->local_ip, netif_ip_addr4(ip_current_input_netif()))) {
        pbuf_free(buffer);
        return;
    }
    tell<&SocketCallbacks::onReceived>(
        slot, SocketReceived{numberOf(slot), buffer, ipPacket_Number(*address), port});
}

// --- What the clients ask for, in the network task

bool createBlock(SocketSlot& slot) {
    if (slot.kind == SOCK_KIND_TCP) {
        slot.tcp = tcp_new();
        if (slot.tcp) watchTcp(slot.tcp, slot);
    } else {
        slot.udp = udp_new();
        if (!slot.udp) return false;
        if (slot.kind == SOCK_KIND_UDP_NOCHECKSUM) udp_setflags(slot.udp, UDP_FLAGS_NOCHKSUM);
        if (slot.kind == SOCK_KIND_UDPLITE) udp_setflags(slot.udp, UDP_FLAGS_UDPLITE);
        udp_recv(slot.udp, onDatagram, &slot);
    }
    return slot.block != nullptr;
}

void freeSlot(SocketSlot& slot) { slot = {{nullptr}, SOCK_NO_CLIENT, SOCK_KIND_FREE}; }

void openSocket(SocketOpenRequest request) {
    const SocketCallbacks& client = clientAt(request.client);
    if (request.kind >= SOCK_KIND_FREE) sysErr_FatalStop(request.kind, SOCK_KIND_FREE);
    SocketSlot* slot = findFree();
    if (slot) {
        *slot = {{nullptr}, request.client, request.kind};
        if (!createBlock(*slot)) {
            freeSlot(*slot);
            slot = nullptr;
        }
    }
    if (!client.onOpened) sysErr_FatalStop(request.client);
    client.onOpened(
        {slot ? numberOf(*slot) : SOCK_NO_SLOT, request.tag, slot ? SOCK_OK : SOCK_ERR_NO_SLOT});
}

void closeTcp(tcp_pcb* block) {
    tcp_arg(block, nullptr);
    if (block->state == LISTEN) {
        tcp_accept(block, nullptr);
        const err_t result = tcp_close(block);
        if (result != ERR_OK) sysErr_FatalStop(static_cast<uintptr_t>(result));
        return;
    }
    tcp_sent(block, nullptr);
    tcp_recv(block, nullptr);
    tcp_poll(block, nullptr, 0);
    tcp_err(block, nullptr);
    if (tcp_close(block) != ERR_OK) tcp_abort(block);
}

void closeSocket(uint8_t number, void (*closed)(const SocketDone& event)) {
    SocketSlot& slot = slotAt(number);
    if (slot.block) {
        if (slot.kind == SOCK_KIND_TCP) {
            closeTcp(slot.tcp);
        } else {
            udp_remove(slot.udp);
        }
        slot.block = nullptr;
    }
    if (closed) closed({number, SOCK_OK});
    freeSlot(slot);
}

void unregisterClient(uint8_t client) {
    for (const SocketSlot& slot : self.slots) {
        if (slot.client == client) closeSocket(numberOf(slot), nullptr);
    }
    self.clients[client] = nullptr;
}

void bindSocket(SocketAddress request) {
    const SocketSlot& slot = slotAt(request.slot);
    SocketBound event = {request.slot, 0, SOCK_ERR_ABORTED};
    if (slot.block) {
        const ip_addr_t address = ipPacket_Address(request.address);
        const bool isTcp = slot.kind == SOCK_KIND_TCP;
        event.result = resultOf(isTcp ? tcp_bind(slot.tcp, &address, request.port)
                                      : udp_bind(slot.udp, &address, request.port));
        event.port = isTcp ? slot.tcp->local_port : slot.udp->local_port;
    }
    tell<&SocketCallbacks::onBound>(slot, event);
}

void connectSocket(SocketAddress request) {
    const SocketSlot& slot = slotAt(request.slot);
    SocketDone event = {request.slot, SOCK_ERR_ABORTED};
    if (slot.block) {
        const ip_addr_t address = ipPacket_Address(request.address);
        event.result = resultOf(slot.kind == SOCK_KIND_TCP
                                    ? tcp_connect(slot.tcp, &address, request.port, onTcpConnected)
                                    : udp_connect(slot.udp, &address, request.port));
    }
    tell<&SocketCallbacks::onConnectResult>(slot, event);
}

void listenSocket(uint8_t number) {
    SocketSlot& slot = tcpSlotAt(number);
    if (!slot.block) {
        tell<&SocketCallbacks::onError>(slot, SocketDone{number, SOCK_ERR_ABORTED});
        return;
    }
    tcp_pcb* listening = tcp_listen_with_backlog(slot.tcp, BACKLOG);
    if (!listening) sysErr_FatalStop(number);
    slot.tcp = listening;
    tcp_accept(listening, onTcpAccepted);
}

SocketResult sendDatagram(const SocketSlot& slot, const SocketDatagram& datagram) {
    if (!slot.block) return SOCK_ERR_ABORTED;
    if (slot.kind == SOCK_KIND_TCP) sysErr_FatalStop(datagram.slot, slot.kind);
    if (!isOwnAddress(slot.udp->local_ip)) return SOCK_ERR_NOT_CONNECTED;
    const ip_addr_t address = ipPacket_Address(datagram.address);
    return resultOf(udp_sendto(slot.udp, datagram.buffer, &address, datagram.port));
}

void sendTo(SocketDatagram datagram) {
    const SocketSlot& slot = slotAt(datagram.slot);
    const SocketResult result = sendDatagram(slot, datagram);
    pbuf_free(datagram.buffer);
    tell<&SocketCallbacks::onSendDone>(slot, SocketDone{datagram.slot, result});
}

SocketResult write(SocketSlot& slot, const void* data, uint16_t length) {
    if (!slot.block) return SOCK_ERR_ABORTED;
    if (!isOwnAddress(slot.tcp->local_ip)) {
        tcp_err(slot.tcp, nullptr);  // the client hears of it here
        tcp_abandon(slot.tcp, 0);
        slot.block = nullptr;
        return SOCK_ERR_ABORTED;
    }
    const err_t result = tcp_write(slot.tcp, data, length, TCP_WRITE_FLAG_COPY);
    return resultOf(result == ERR_OK ? tcp_output(slot.tcp) : result);
}

void writeTcp(uint8_t number, const void* data, uint16_t length) {
    SocketSlot& slot = tcpSlotAt(number);
    const SocketResult result = write(slot, data, length);
    tell<&SocketCallbacks::onWriteDone>(slot, number, length, result);
}

void openWindow(uint8_t number, uint16_t length) {
    const SocketSlot& slot = tcpSlotAt(number);
    if (slot.block) tcp_recved(slot.tcp, length);
}

void onSecond() {
    ip_reass_tmr();
    ipnat_age_entries();
}

}  // namespace

void sock_Init() {
    for (SocketSlot& slot : self.slots) freeSlot(slot);
    lwip_init();
    ipnat_set_forwarding(true);
    self.tcpTimer =
        osTimer_CreateFunction([] { osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, tcp_tmr); });
    osTimer_StartPeriodic(self.tcpTimer, TCP_TMR_INTERVAL);
    self.secondTimer =
        osTimer_CreateFunction([] { osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, onSecond); });
    osTimer_StartPeriodic(self.secondTimer, SECOND_MS);
    self.initialised = true;
}

uint8_t sock_RegisterClient(const SocketCallbacks& callbacks) {
    if (!self.initialised) sysErr_FatalStop();
    const SchedulerLock lock;
    for (const SocketCallbacks*& client : self.clients) {
        if (client) continue;
        client = &callbacks;
        return static_cast<uint8_t>(&client - self.clients);
    }
    return SOCK_NO_CLIENT;
}

void sock_UnregisterClient(uint8_t client) {
    if (client >= SOCK_CLIENTS) sysErr_FatalStop(client, SOCK_CLIENTS);
    osMsg_Call<unregisterClient>(TASK_ID_SISCM_LOW_LATENCY, client);
}

void sock_Open(const SocketOpenRequest& request) {
    osMsg_Call<openSocket>(TASK_ID_SISCM_LOW_LATENCY, request);
}
void sock_Close(uint8_t slot) { osMsg_Call<closeSocket>(TASK_ID_SISCM_LOW_LATENCY, slot, nullptr); }
void sock_CloseNotify(uint8_t slot, void (*closed)(const SocketDone& event)) {
    osMsg_Call<closeSocket>(TASK_ID_SISCM_LOW_LATENCY, slot, closed);
}
void sock_Bind(const SocketAddress& request) {
    osMsg_Call<bindSocket>(TASK_ID_SISCM_LOW_LATENCY, request);
}
void sock_Connect(const SocketAddress& request) {
    osMsg_Call<connectSocket>(TASK_ID_SISCM_LOW_LATENCY, request);
}
void sock_Listen(uint8_t slot) { osMsg_Call<listenSocket>(TASK_ID_SISCM_LOW_LATENCY, slot); }
void sock_SendTo(const SocketDatagram& datagram) {
    osMsg_Call<sendTo>(TASK_ID_SISCM_LOW_LATENCY, datagram);
}
void sock_TcpWrite(uint8_t slot, const void* data, uint16_t length) {
    osMsg_Call<writeTcp>(TASK_ID_SISCM_LOW_LATENCY, slot, data, length);
}
void sock_TcpRecved(uint8_t slot, uint16_t length) {
    osMsg_Call<openWindow>(TASK_ID_SISCM_LOW_LATENCY, slot, length);
}

int sock_FormatIpv4(uint32_t address, char* text, size_t size) {
    return snprintf(text, size, "%u.%u.%u.%u", address >> 24, address >> 16 & 0xFF,
                    address >> 8 & 0xFF, address & 0xFF);
}

void sock_SetPingReply(bool on) { self.ignoresPing = !on; }
bool sock_AnswersPing() { return !self.ignoresPing; }
void sock_SetPppEchoInterval(uint8_t seconds) { self.pppEchoSeconds = seconds; }
uint8_t sock_PppEchoInterval() { return self.pppEchoSeconds; }
