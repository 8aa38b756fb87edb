#include "tools/ppp/tunnels.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "lwip/ip4.h"
#include "lwip/priv/tcp_priv.h"
#include "lwip/tcp.h"
#include "lwip/udp.h"
#include "tools/ppp/loop.h"

namespace {

constexpr size_t MOST_UDP_CLIENTS = 64;
constexpr size_t PIECE = 4096;

ip_addr_t radio;

sockaddr_in onThisMachine(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// -1: refused.
int openSocket(int type, uint16_t port, int (*use)(int, const sockaddr*, socklen_t)) {
    const int fd = socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const int on = 1;
    if (type == SOCK_STREAM) setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    const sockaddr_in address = onThisMachine(port);
    if (use(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 ||
        errno == EINPROGRESS) {
        return fd;
    }
    close(fd);
    return -1;
}

bool complain(uint16_t port) {
    fprintf(stderr, "127.0.0.1:%u: %s\n", port, strerror(errno));
    return false;
}

// --- UDP: a flow for each pair of ports

constexpr uint16_t RIP_PORT = 520;  // the radio believes only a router that sends from it too

struct UdpFlow {
    udp_pcb* block;
    uint16_t radioPort;
    uint16_t herePort;
    int fd;
};

void passToRadio(const UdpFlow& flow, const uint8_t* data, size_t size) {
    pbuf* packet = pbuf_alloc(PBUF_TRANSPORT, static_cast<u16_t>(size), PBUF_RAM);
    memcpy(packet->payload, data, size);
    udp_sendto(flow.block, packet, &radio, flow.radioPort);
    pbuf_free(packet);
}

void passToHere(const UdpFlow& flow, pbuf* packet) {
    std::vector<uint8_t> data(packet->tot_len);
    pbuf_copy_partial(packet, data.data(), packet->tot_len, 0);
    const sockaddr_in address = onThisMachine(flow.herePort);
    sendto(flow.fd, data.data(), data.size(), 0, reinterpret_cast<const sockaddr*>(&address),
           sizeof address);
}

struct UdpTunnel : Watch {  // clients here, a server in the radio
    uint16_t radioPort;
    std::deque<UdpFlow> clients;

    UdpFlow& clientAt(uint16_t port) {
        for (UdpFlow& client : clients) {
            if (client.herePort == port || radioPort == RIP_PORT) return client;
        }
        if (clients.size() == MOST_UDP_CLIENTS) {
            udp_remove(clients.front().block);
            clients.pop_front();
        }
        clients.push_back({udp_new(), radioPort, port, fd});
        if (radioPort == RIP_PORT) udp_bind(clients.back().block, IP_ADDR_ANY, RIP_PORT);
        const auto receive = [](void* tunnel, udp_pcb* block, pbuf* packet, const ip_addr_t*,
                                u16_t) {
            for (const UdpFlow& client : static_cast<UdpTunnel*>(tunnel)->clients) {
                if (client.block == block) passToHere(client, packet);
            }
            pbuf_free(packet);
        };
        udp_recv(clients.back().block, receive, this);
        return clients.back();
    }

    void take() {
        uint8_t data[UINT16_MAX];
        sockaddr_in client{};
        socklen_t length = sizeof client;
        const ssize_t size =
            recvfrom(fd, data, sizeof data, 0, reinterpret_cast<sockaddr*>(&client), &length);
        if (size >= 0)
            passToRadio(clientAt(ntohs(client.sin_port)), data, static_cast<size_t>(size));
    }
};

struct UdpReturn : Watch {  // a client in the radio, a server here
    UdpFlow flow;

    void take() {
        uint8_t data[UINT16_MAX];
        const ssize_t size = recv(fd, data, sizeof data, 0);
        if (size >= 0) passToRadio(flow, data, static_cast<size_t>(size));
    }
};

struct UdpService {  // a port here that the radio has sent to
    udp_pcb* block;
    std::map<uint16_t, std::unique_ptr<UdpReturn>> clients;  // by the radio's port
};
std::map<uint16_t, UdpService> services;

void receiveFromRadio(void* service, udp_pcb* block, pbuf* packet, const ip_addr_t*, u16_t port) {
    std::unique_ptr<UdpReturn>& client = static_cast<UdpService*>(service)->clients[port];
    if (!client) {
        client = std::make_unique<UdpReturn>();
        client->fd = openSocket(SOCK_DGRAM, 0, bind);
        client->flow = {block, port, block->local_port, client->fd};
        client->ready = [made = client.get()](short) { made->take(); };
        loop_Add(client.get());
    }
    passToHere(client->flow, packet);
    pbuf_free(packet);
}

void serveUdp(uint16_t port) {
    if (services.contains(port)) return;
    udp_pcb* block = udp_new();
    if (udp_bind(block, IP_ADDR_ANY, port) != ERR_OK) return udp_remove(block);  // a flow has it
    services[port].block = block;
    udp_recv(block, receiveFromRadio, &services[port]);
}

// --- TCP: two connections joined, whoever has opened them

struct Joined : Watch {
    tcp_pcb* block;
    std::vector<uint8_t> toHere;  // and not taken yet
    bool radioHasEnded = false;
    bool hereHasEnded = false;

    void end() {
        loop_Remove(this);
        close(fd);
        if (block) {
            tcp_arg(block, nullptr);
            tcp_recv(block, nullptr);
            tcp_sent(block, nullptr);
            tcp_err(block, nullptr);
            if (tcp_close(block) != ERR_OK) tcp_abort(block);
        }
        delete this;
    }

    void update() {
        const bool reads = !hereHasEnded && tcp_sndbuf(block) > 0;
        events = static_cast<short>((reads ? POLLIN : 0) | (toHere.empty() ? 0 : POLLOUT));
    }

    // False: the connection is gone, and so is this.
    bool passOn() {
        const ssize_t size = send(fd, toHere.data(), toHere.size(), MSG_NOSIGNAL);
        if (size < 0 && errno != EAGAIN) {
            end();
            return false;
        }
        if (size > 0) {
            toHere.erase(toHere.begin(), toHere.begin() + size);
            tcp_recved(block, static_cast<u16_t>(size));
        }
        if (toHere.empty() && radioHasEnded) {
            shutdown(fd, SHUT_WR);
            if (hereHasEnded) {
                end();
                return false;
            }
        }
        return true;
    }

    bool takeFromHere() {
        uint8_t data[PIECE];
        const size_t room = std::min<size_t>(sizeof data, tcp_sndbuf(block));
        const ssize_t size = recv(fd, data, room, 0);
        if (size < 0 && errno != EAGAIN) {
            end();
            return false;
        }
        if (size > 0) {
            tcp_write(block, data, static_cast<u16_t>(size), TCP_WRITE_FLAG_COPY);
            tcp_output(block);
        } else if (size == 0) {
            hereHasEnded = true;
            if (radioHasEnded && toHere.empty()) {
                end();
                return false;
            }
            tcp_shutdown(block, 0, 1);
        }
        return true;
    }

    void onReady(short seen) {
        if ((seen & POLLOUT) && !passOn()) return;
        if ((seen & (POLLIN | POLLHUP | POLLERR)) && !takeFromHere()) return;
        update();
    }
};

err_t onReceived(void* argument, tcp_pcb* block, pbuf* packet, err_t) {
    Joined& joined = *static_cast<Joined*>(argument);
    tcp_ack_now(block);  // the radio waits for it before it sends the next small piece
    if (packet) {
        const size_t before = joined.toHere.size();
        joined.toHere.resize(before + packet->tot_len);
        pbuf_copy_partial(packet, &joined.toHere[before], packet->tot_len, 0);
        pbuf_free(packet);
    } else {
        joined.radioHasEnded = true;
    }
    joined.events |= POLLOUT;  // the rest happens outside the stack
    return ERR_OK;
}

void join(tcp_pcb* block, int fd) {
    auto* joined = new Joined;
    joined->fd = fd;
    joined->events = 0;
    joined->block = block;
    joined->ready = [joined](short events) { joined->onReady(events); };
    loop_Add(joined);
    tcp_arg(block, joined);
    tcp_recv(block, onReceived);
    tcp_sent(block, [](void* argument, tcp_pcb*, u16_t) -> err_t {
        static_cast<Joined*>(argument)->update();
        return ERR_OK;
    });
    tcp_err(block, [](void* argument, err_t) {
        auto* lost = static_cast<Joined*>(argument);
        lost->block = nullptr;
        lost->end();
    });
}

void connectToRadio(int fd, uint16_t port) {
    tcp_pcb* block = tcp_new();
    join(block, fd);
    const auto connected = [](void* argument, tcp_pcb*, err_t) -> err_t {
        static_cast<Joined*>(argument)->update();
        return ERR_OK;
    };
    if (tcp_connect(block, &radio, port, connected) != ERR_OK) {
        static_cast<Joined*>(block->callback_arg)->end();
    }
}

err_t onAccepted(void*, tcp_pcb* block, err_t error) {
    if (error != ERR_OK) return ERR_OK;
    const int fd = openSocket(SOCK_STREAM, block->local_port, connect);
    if (fd < 0) return ERR_MEM;  // the radio is refused
    join(block, fd);
    static_cast<Joined*>(block->callback_arg)->update();
    return ERR_OK;
}

void serveTcp(uint16_t port) {
    tcp_pcb* block = tcp_new();
    if (tcp_bind(block, IP_ADDR_ANY, port) == ERR_OK) {  // else it is served already
        tcp_accept(tcp_listen(block), onAccepted);
    } else {
        tcp_abort(block);
    }
}

}  // namespace

netif* lwip_RouteHook(const ip4_addr_t*, const ip4_addr_t*) { return nullptr; }

// The stack answers at every port that the radio tries; nobody else reaches this machine.
int lwip_InputHook(pbuf* packet, netif*) {
    const auto* ip = static_cast<const ip_hdr*>(packet->payload);
    const uint16_t start = packet->len < IP_HLEN ? 0 : IPH_HL_BYTES(ip);
    if (start == 0 || ip->src.addr != radio.addr) {
        pbuf_free(packet);
        return 1;
    }
    if ((lwip_ntohs(IPH_OFFSET(ip)) & IP_OFFMASK) != 0) return 0;
    const auto* header = static_cast<const uint8_t*>(packet->payload) + start;
    if (IPH_PROTO(ip) == IP_PROTO_UDP && packet->len >= start + UDP_HLEN) {
        serveUdp(lwip_ntohs(reinterpret_cast<const udp_hdr*>(header)->dest));
    } else if (IPH_PROTO(ip) == IP_PROTO_TCP && packet->len >= start + TCP_HLEN) {
        const auto* tcp = reinterpret_cast<const tcp_hdr*>(header);
        if (TCPH_FLAGS(tcp) == TCP_SYN) serveTcp(lwip_ntohs(tcp->dest));
    }
    return 0;
}

bool tunnels_OpenUdp(const PortPair& ports) {
    auto* tunnel = new UdpTunnel;
    tunnel->fd = openSocket(SOCK_DGRAM, ports.here, bind);
    if (tunnel->fd < 0) return complain(ports.here);
    tunnel->radioPort = ports.radio;
    tunnel->ready = [tunnel](short) { tunnel->take(); };
    loop_Add(tunnel);
    return true;
}

bool tunnels_OpenTcp(const PortPair& ports) {
    auto* listening = new Watch;
    listening->fd = openSocket(SOCK_STREAM, ports.here, bind);
    if (listening->fd < 0 || listen(listening->fd, SOMAXCONN) != 0) return complain(ports.here);
    listening->ready = [listening, port = ports.radio](short) {
        const int fd = accept4(listening->fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (fd >= 0) connectToRadio(fd, port);
    };
    loop_Add(listening);
    return true;
}

void tunnels_SetRadio(const ip_addr_t& address) { radio = address; }
