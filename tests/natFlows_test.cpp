// Three network stacks, each in a process of its own: a host inside, the radio with its address
// translation, and a host outside, behind a link that takes 200 bytes at a time. All go through the
// same time, tick by tick.
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "data/nat.h"
#include "lwip/tcp.h"
#include "lwip/udp.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"

namespace {

constexpr int FLOWS = 25;
constexpr size_t AMOUNT = 5000;
constexpr int SECONDS = 30;
constexpr uint16_t ECHO = 7;

constexpr ip_addr_t INSIDE = {PP_HTONL(0x0A000009)};
constexpr ip_addr_t OUTSIDE = {PP_HTONL(0xC0000209)};
constexpr ip_addr_t RADIO_OUTSIDE = {PP_HTONL(0xC0000201)};

// --- A cable between two processes

void writeAll(int fd, const void* data, size_t size) {
    for (const auto* bytes = static_cast<const uint8_t*>(data); size > 0;) {
        const ssize_t written = write(fd, bytes, size);
        if (written <= 0) _exit(3);
        bytes += written;
        size -= static_cast<size_t>(written);
    }
}

void readAll(int fd, void* data, size_t size) {
    for (auto* bytes = static_cast<uint8_t*>(data); size > 0;) {
        const ssize_t got = read(fd, bytes, size);
        if (got <= 0) _exit(4);
        bytes += got;
        size -= static_cast<size_t>(got);
    }
}

struct Cable {
    int fd;
    SimInterface* interface;

    void give() const {
        for (const SimPacket& packet : interface->sent) {
            const auto size = static_cast<uint32_t>(packet.size());
            writeAll(fd, &size, sizeof size);
            writeAll(fd, packet.data(), size);
        }
        interface->sent.clear();
        const uint32_t end = 0;
        writeAll(fd, &end, sizeof end);
    }
    void take() const {
        uint32_t size;
        for (readAll(fd, &size, sizeof size); size > 0; readAll(fd, &size, sizeof size)) {
            SimPacket packet(size);
            readAll(fd, packet.data(), size);
            interface->receive(packet);
        }
    }
};

// --- Hosts

std::string pattern(int flow) {
    std::string text(AMOUNT, 0);
    for (size_t i = 0; i < AMOUNT; i++) text[i] = static_cast<char>(i * 7 + i / 256 + flow * 31u);
    return text;
}

struct Flow {
    std::string sent;
    std::string received;
} flows[FLOWS];

err_t echo(void*, tcp_pcb* block, pbuf* packet, err_t) {
    if (!packet) return tcp_close(block);
    for (const pbuf* part = packet; part; part = part->next) {
        EXPECT_EQ(tcp_write(block, part->payload, part->len, TCP_WRITE_FLAG_COPY), ERR_OK);
    }
    tcp_recved(block, packet->tot_len);
    pbuf_free(packet);
    return ERR_OK;
}

void collect(void* flow, pbuf* packet) {
    std::string piece(packet->tot_len, 0);
    pbuf_copy_partial(packet, piece.data(), packet->tot_len, 0);
    static_cast<Flow*>(flow)->received += piece;
    pbuf_free(packet);
}

void serveEcho(uint16_t port) {
    tcp_pcb* server = tcp_new();
    tcp_bind(server, IP_ADDR_ANY, port);
    tcp_accept(tcp_listen(server), [](void*, tcp_pcb* block, err_t) -> err_t {
        tcp_recv(block, echo);
        return ERR_OK;
    });
    udp_pcb* datagrams = udp_new();
    udp_bind(datagrams, IP_ADDR_ANY, port);
    const auto answer = [](void*, udp_pcb* block, pbuf* packet, const ip_addr_t* sender,
                           u16_t senderPort) {
        udp_sendto(block, packet, sender, senderPort);
        pbuf_free(packet);
    };
    udp_recv(datagrams, answer, nullptr);
}

void startFlow(int number, ip_addr_t server, uint16_t port) {
    Flow& flow = flows[number];
    flow.sent = pattern(number);
    tcp_pcb* block = tcp_new();
    tcp_arg(block, &flow);
    tcp_recv(block, [](void* started, tcp_pcb* receiver, pbuf* packet, err_t) -> err_t {
        if (!packet) return ERR_OK;
        tcp_recved(receiver, packet->tot_len);
        collect(started, packet);
        return ERR_OK;
    });
    tcp_connect(block, &server, port, [](void* started, tcp_pcb* connected, err_t) -> err_t {
        const std::string& text = static_cast<Flow*>(started)->sent;
        return tcp_write(connected, text.data(), AMOUNT, TCP_WRITE_FLAG_COPY);
    });
}

void startDatagram(int number, ip_addr_t server) {
    Flow& flow = flows[number];
    flow.sent = pattern(number).substr(0, 1400);
    udp_pcb* block = udp_new();
    const auto receive = [](void* started, udp_pcb*, pbuf* packet, const ip_addr_t*, u16_t) {
        collect(started, packet);
    };
    udp_recv(block, receive, &flow);
    pbuf* packet = pbuf_alloc(PBUF_TRANSPORT, 1400, PBUF_RAM);
    pbuf_take(packet, flow.sent.data(), 1400);
    udp_sendto(block, packet, &server, ECHO);
    pbuf_free(packet);
}

// Everything that a host has sent has come back to it.
pid_t startHost(int fd, const char* address, void (*program)()) {
    const pid_t process = fork();
    if (process != 0) return process;
    sim_StartNetwork();
    SimInterface interface(address);
    sim_InNetworkTask([&] {
        sock_IfSetDefault(interface.index);
        program();
    });
    const Cable cable{fd, &interface};
    for (int tick = 0; tick < SECONDS * 100; tick++) {
        cable.take();
        cable.give();
        sim_RunFor(0);
    }
    for (const Flow& flow : flows) {
        if (flow.received != flow.sent) _exit(1);
    }
    _exit(0);
}

}  // namespace

TEST(AddressTranslation, CarriesManyFlowsBetweenHosts) {
    int insideEnds[2], outsideEnds[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, insideEnds), 0);
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, outsideEnds), 0);
    const pid_t inside = startHost(insideEnds[1], "10.0.0.9", [] {
        serveEcho(80);
        for (int i = 1; i < FLOWS; i++) startFlow(i, OUTSIDE, ECHO);
        startDatagram(0, OUTSIDE);
    });
    const pid_t outside = startHost(outsideEnds[1], "192.0.2.9", [] {
        serveEcho(ECHO);
        startFlow(0, RADIO_OUTSIDE, 8080);
    });

    sim_StartNetwork();
    SimInterface toInside("10.0.0.1");
    SimInterface toOutside("192.0.2.1", 200);
    sim_InNetworkTask([&] {
        sock_IfEnableNat(toOutside.index);
        nat_SetStaticEntry(toOutside.index, {FORWARD_TCP, 8080, 80, ipPacket_Number(INSIDE)});
    });
    const Cable cables[] = {{insideEnds[0], &toInside}, {outsideEnds[0], &toOutside}};
    for (int tick = 0; tick < SECONDS * 100; tick++) {
        for (const Cable& cable : cables) cable.give();
        for (const Cable& cable : cables) cable.take();
        sim_RunFor(0);
    }
    for (const pid_t host : {inside, outside}) {
        int status;
        ASSERT_EQ(waitpid(host, &status, 0), host);
        EXPECT_EQ(status, 0);
    }
}
