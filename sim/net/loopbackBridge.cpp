#include "sim/net/loopbackBridge.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "otap/transfer/otapBearers.h"
#include "otap/transfer/otapDatagram.h"
#include "pers/core/modes.h"
#include "platform/osMsg.h"
#include "settings/ports.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/interruptLines.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t API_PORT = 5683;
constexpr uint16_t PORTS_TO_TRY = 100;
constexpr int ROOM = 1 << 20;  // as much as the host allows: for many requests at once

constexpr uint32_t CLIENTS = 0xC0000201;        // 192.0.2.1
constexpr uint32_t USUAL_ADDRESS = 0x0A000002;  // 10.0.0.2, of a radio without settings
constexpr uint16_t LONGEST_PACKET = 0xFFFF;

constexpr uint32_t VECTOR = 15;  // no driver of the radio has it
constexpr RawTime BETWEEN_LOOKS = 5 * SIM_TICK;

constinit struct {
    HostPort socket{.fd = -1};
    HostPort updates{.fd = -1};
    uint16_t serverPort;  // of this machine; 0: no server has written yet
    SimEvent look;        // whether the radio runs
    KernelInterrupt interrupt;
    bool isReceiving;
    bool up;
    uint16_t interface;
    uint32_t radio;  // its address
} self{};

bool radioRuns() {
    const PersMode mode = sysman_GetModeHandlerIndex();
    return mode != PERS_MODE_STARTUP && mode != PERS_MODE_SHUTDOWN;
}

sockaddr_in onThisMachine(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// --- In the radio's network task

void transmit(pbuf* packet) {
    const auto* ip = static_cast<const IpHeader*>(packet->payload);
    if (packet->len < sizeof(IpHeader) + sizeof(UdpHeader) || ip->protocol != IP_UDP ||
        ip->source != self.radio) {
        return;  // only the radio itself reaches this machine, not what it forwards
    }
    const auto* udp = reinterpret_cast<const UdpHeader*>(ip + 1);
    const bool isForServer = udp->sourcePort == BRIDGE_UPDATE_PORT;
    if (isForServer && self.serverPort == 0) return;
    const sockaddr_in client =
        onThisMachine(isForServer ? self.serverPort : uint16_t{udp->destinationPort});
    sendto((isForServer ? self.updates : self.socket).fd, udp + 1,
           packet->len - sizeof *ip - sizeof *udp, MSG_DONTWAIT,
           reinterpret_cast<const sockaddr*>(&client), sizeof client);
}

// PPP gives the radio the same address, and takes the link off the list when it ends.
void offerForUpdates() {
    if (!paramDb_IsLoaded(1) || paramDb_ReadField(dataPort_otapOn) == 0 ||
        otap_HasBearer(self.radio))
        return;
    otap_PostBearerUp(self.radio,
                      {.medium = IP_OVER_PPP,
                       .mostBytes = 1500,
                       .bitsPerSecond = 115'200,
                       .metric = 15,
                       .profile = static_cast<uint16_t>(paramDb_ReadField(dataPort_otapProfile))});
}

void bringUp() {
    Be32 address = USUAL_ADDRESS;
    if (paramDb_IsLoaded(1)) {
        const std::span<uint8_t> bytes = address.bytes;
        paramDb_ReadArray(dataPort_ownAddress, 0, bytes);
    }
    self.radio = address;
    self.interface = sock_IfAddIp(transmit);
    sock_IfSetIpAddress(self.interface, self.radio);
    sock_IfSetNetmask(self.interface, 0xFFFFFFFF);
    sock_IfSetGateway(self.interface, CLIENTS);
    sock_IfSetMtu(self.interface, LONGEST_PACKET);
    sock_IfUp(self.interface);
    self.up = true;
    offerForUpdates();
}

pbuf* wrap(const uint8_t* data, size_t size, uint16_t clientPort, uint16_t radioPort) {
    const auto length = static_cast<uint16_t>(sizeof(IpHeader) + sizeof(UdpHeader) + size);
    pbuf* packet = sock_AllocBuffer(length);
    if (!packet) return nullptr;
    auto* ip = static_cast<IpHeader*>(packet->payload);
    auto* udp = reinterpret_cast<UdpHeader*>(ip + 1);
    *ip = {.length = length, .protocol = IP_UDP, .source = CLIENTS, .destination = self.radio};
    ip->checksum = ipPacket_Checksum(ip, sizeof *ip);
    *udp = {.sourcePort = clientPort,
            .destinationPort = radioPort,
            .length = static_cast<uint16_t>(sizeof *udp + size)};
    memcpy(udp + 1, data, size);
    return packet;
}

// Anybody on this machine can write there. A server begins with a command; what he has been asked
// to send follows it.
bool isFromServer(const uint8_t* data, size_t size, uint16_t port) {
    constexpr size_t HEADER_SIZE = 6;
    constexpr uint8_t DATAGRAM = 0x80;
    const bool isCommand =
        size >= HEADER_SIZE && data[0] > DATAGRAM && data[0] < DATAGRAM + OTAP_DATAGRAM_TYPES;
    return isCommand || port == self.serverPort;
}

// False: nothing waits there.
bool take(HostPort& port) {
    static uint8_t data[LONGEST_PACKET];
    sockaddr_in client{};
    socklen_t addressSize = sizeof client;
    const ssize_t size = recvfrom(port.fd, data, sizeof data, MSG_DONTWAIT,
                                  reinterpret_cast<sockaddr*>(&client), &addressSize);
    if (size < 0) return false;
    const bool canBeAnswered = client.sin_addr.s_addr == htonl(INADDR_LOOPBACK);
    if (!self.up || !canBeAnswered) return true;
    uint16_t from = ntohs(client.sin_port), to = API_PORT;
    if (&port == &self.updates) {
        if (!isFromServer(data, static_cast<size_t>(size), from)) return true;
        offerForUpdates();
        self.serverPort = from;
        from = to = BRIDGE_UPDATE_PORT;
    }
    if (pbuf* packet = wrap(data, static_cast<size_t>(size), from, to))
        sock_IfInput(self.interface, packet);
    return true;
}

// The next ones follow once everybody has dealt with what these have caused.
void receive() {
    const bool isClosed = paramDb_IsLoaded(1) && paramDb_ReadField(dataPort_on) == 0;
    if (!self.up && !isClosed) bringUp();
    const bool tookRequest = take(self.socket);
    const bool tookUpdate = take(self.updates);
    if (!tookRequest && !tookUpdate) {
        self.isReceiving = false;
        self.socket.events = self.updates.events = POLLIN;
        return;
    }
    const auto goOn = [](uintptr_t) -> uintptr_t {
        receive();
        return 0;
    };
    osTask_PostWhenIdle(goOn, 0);
}

// --- The way there

uint32_t onInterrupt(uint32_t, uintptr_t) { return CYG_ISR_HANDLED | CYG_ISR_CALL_DSR; }

void afterInterrupt(uint32_t, uint32_t, uintptr_t) {
    if (!radioRuns()) return;  // nor will it before the next start
    if (std::exchange(self.isReceiving, true)) return;
    const PseudoTask identity(TASK_ID_FOREIGN);
    osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, receive);
}

void onReadable(HostPort* port, short) {
    port->events = 0;
    simInterrupt_Raise(VECTOR);
}

// What comes earlier waits in the socket.
void look(SimEvent* event) {
    if (radioRuns()) {
        simClock_Attach(&self.socket);
        if (self.updates.fd >= 0) simClock_Attach(&self.updates);
        simInterrupt_Raise(VECTOR);  // the link comes up
    } else {
        simClock_At(event, simClock_Now() + BETWEEN_LOOKS);
    }
}

}  // namespace

uint16_t loopbackBridge_Open(uint16_t port) {
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const uint16_t first = port != 0 ? port : API_PORT;
    const uint16_t last = port != 0 ? port : API_PORT + PORTS_TO_TRY;
    for (uint16_t candidate = first; fd >= 0; candidate++) {
        if (port == 0 && candidate == BRIDGE_UPDATE_PORT) continue;  // a server's, over PPP
        const sockaddr_in address = onThisMachine(candidate);
        if (bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
            setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &ROOM, sizeof ROOM);
            self.socket.fd = fd;
            return candidate;
        }
        if (candidate == last) break;
    }
    fprintf(stderr, "the device API can't have port %u: %s; without --coap it takes a free one\n",
            first, strerror(errno));
    if (fd >= 0) close(fd);
    return 0;
}

uint16_t loopbackBridge_OpenForUpdates(const char* state) {
    const std::string path = std::string(state) + BRIDGE_UPDATE_PORT_FILE;
    sockaddr_in address = onThisMachine(0);
    socklen_t size = sizeof address;
    auto* place = reinterpret_cast<sockaddr*>(&address);
    self.updates.fd = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (bind(self.updates.fd, place, size) != 0 ||
        getsockname(self.updates.fd, place, &size) != 0) {
        perror("the port for updates");
        return 0;
    }
    const uint16_t port = ntohs(address.sin_port);
    return stateFiles_Write(path, std::to_string(port) + "\n") ? port : 0;
}

void loopbackBridge_Plug() {
    self.socket.events = self.updates.events = POLLIN;
    self.socket.ready = self.updates.ready = onReadable;
    cyg_interrupt_create(VECTOR, 0, onInterrupt, afterInterrupt, &self.interrupt);
    cyg_interrupt_attach(&self.interrupt);
    cyg_interrupt_unmask(VECTOR);
    self.look.run = look;
    simClock_At(&self.look, simClock_Now() + BETWEEN_LOOKS);
}
