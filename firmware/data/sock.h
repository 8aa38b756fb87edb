// Sockets for all tasks, over the radio's own network stack. Who wants one registers as a client;
// the network task does what is asked and tells the outcome through the client's callbacks, which
// hand it on to their own task. Addresses are IPv4, the first byte highest.
#pragma once
#include <cstddef>
#include <cstdint>

struct pbuf;  // a packet of the network stack

enum SocketKind : uint32_t {
    SOCK_KIND_TCP,
    SOCK_KIND_UDPLITE,
    SOCK_KIND_UDP_NOCHECKSUM,
    SOCK_KIND_UDP,
    SOCK_KIND_FREE,
};

enum SocketResult : uint32_t {
    SOCK_OK,
    SOCK_ERR_NO_SLOT,
    SOCK_ERR_MEMORY,
    SOCK_ERR_BUFFER,
    SOCK_ERR_ABORTED,
    SOCK_ERR_RESET,
    SOCK_ERR_CLOSED,
    SOCK_ERR_NOT_CONNECTED,
    SOCK_ERR_VALUE,
    SOCK_ERR_ARGUMENT,
    SOCK_ERR_ROUTE,
    SOCK_ERR_IN_USE,
    SOCK_ERR_INTERFACE,
    SOCK_ERR_CONNECTED,
    SOCK_ERR_OTHER = 15,
};

struct SocketOpened {
    uint8_t slot;  // by which the client names the socket
    uint8_t tag;   // of the request
    SocketResult result;
};
struct SocketBound {
    uint8_t slot;
    uint16_t port;
    SocketResult result;
};
struct SocketDone {
    uint8_t slot;
    SocketResult result;
};
struct SocketReceived {
    uint8_t slot;
    pbuf* buffer;  // the client's from now on; null: the other side has closed
    uint32_t address;
    uint16_t port;
};

// In the network task; what never happens to the client's sockets may stay null.
struct SocketCallbacks {
    void (*onOpened)(const SocketOpened& event);
    void (*onBound)(const SocketBound& event);
    void (*onConnectResult)(const SocketDone& event);
    void (*onSendDone)(const SocketDone& event);
    void (*onWriteDone)(uint8_t slot, uint16_t length, SocketResult result);
    void (*onConnected)(uint8_t slot);
    void (*onAccepted)(uint8_t listeningSlot, uint8_t slot);
    void (*onSent)(uint8_t slot, uint16_t length);
    void (*onReceived)(const SocketReceived& event);
    void (*onError)(const SocketDone& event);
};

void sock_Init();

constexpr uint8_t SOCK_CLIENTS = 14;
constexpr uint8_t SOCK_SLOTS = 14;
constexpr uint8_t SOCK_NO_CLIENT = SOCK_CLIENTS;
constexpr uint8_t SOCK_NO_SLOT = SOCK_SLOTS;
// SOCK_NO_CLIENT: there are too many.
[[nodiscard]] uint8_t sock_RegisterClient(const SocketCallbacks& callbacks);
void sock_UnregisterClient(uint8_t client);  // closes its sockets

// All others only ask the network task; it answers by the callbacks.

struct SocketOpenRequest {
    uint8_t client;
    uint8_t tag;
    SocketKind kind;
};
void sock_Open(const SocketOpenRequest& request);
void sock_Close(uint8_t slot);
void sock_CloseNotify(uint8_t slot, void (*closed)(const SocketDone& event));

struct SocketAddress {
    uint8_t slot;
    uint32_t address;  // 0: any
    uint16_t port;     // 0: the stack chooses one
};
void sock_Bind(const SocketAddress& request);
void sock_Connect(const SocketAddress& request);
void sock_Listen(uint8_t slot);

struct SocketDatagram {
    uint8_t slot;
    pbuf* buffer;  // the socket's from now on
    uint32_t address;
    uint16_t port;
};
void sock_SendTo(const SocketDatagram& datagram);

// The data must stay until onWriteDone.
void sock_TcpWrite(uint8_t slot, const void* data, uint16_t length);
void sock_TcpRecved(uint8_t slot, uint16_t length);  // the client has dealt with so much

int sock_FormatIpv4(uint32_t address, char* text, size_t size);  // as snprintf

// --- Settings of the stack

void sock_SetPingReply(bool on);
bool sock_AnswersPing();
// How often a PPP link asks whether the other side is still there; 0: never. For links that open
// from now on.
void sock_SetPppEchoInterval(uint8_t seconds);
uint8_t sock_PppEchoInterval();
