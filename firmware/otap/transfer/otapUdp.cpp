#include "otap/transfer/otapUdp.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "data/ipInterface.h"
#include "data/sock.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapQueue.h"
#include "otap/transfer/otapReceive.h"
#include "otap/transfer/otapRegistration.h"
#include "otap/transfer/otapSteps.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t IP_AND_UDP_HEADERS = 28;
constexpr uint16_t LONGEST_PAYLOAD = 1472;
constexpr uint32_t SLOWEST_BITS_PER_SECOND = 1200;
constexpr uint32_t RETRY_MS = 10'000;

// Received datagrams that wait for FS_CLIENT: blocks are dropped above the first number and until
// the second, everything above the third.
constexpr uint32_t BACKLOG_HIGH = 10, BACKLOG_LOW = 5, BACKLOG_FULL = 40;

enum Error : int { ERROR_NO_SOCKET = 1, ERROR_NOT_BOUND };
enum State : uint8_t { OTAP_UDP_CLOSED, OTAP_UDP_OPENING, OTAP_UDP_BINDING, OTAP_UDP_CONNECTED };

struct OtapPeer {
    OtapEndpoint primary;
    OtapEndpoint secondary;
};

constinit struct {
    State state;
    uint8_t client = SOCK_NO_CLIENT;
    uint8_t slot = SOCK_NO_SLOT;
    uint8_t openTag;
    SoftTimer* retry;

    uint32_t entityAddress;
    OtapPeer server;
    OtapPeer own;

    uint16_t maxPayload = LONGEST_PAYLOAD;
    IpMedium medium;
    uint32_t byteRate = SLOWEST_BITS_PER_SECOND / 8;
    uint32_t replyMarginMs;
    uint32_t repeatIntervalMs;
    uint8_t windowDivisor = 1;
    bool registrationRequired;

    uint32_t backlog;  // under the scheduler lock
} self{};

const OtapPeer* peerOf(uint32_t peerId) {
    if (self.state == OTAP_UDP_CLOSED) return nullptr;
    if (peerId == OTAP_SERVER) return &self.server;
    return peerId == self.entityAddress ? &self.own : nullptr;
}

OtapEndpoint readEndpoint(ParamField address, ParamField port, uint16_t profile) {
    Be32 octets = 0;
    paramDb_ReadArray(address, profile, std::span<uint8_t>(octets.bytes));
    return {octets, static_cast<uint16_t>(paramDb_ReadField(port, profile))};
}

void readProfile(uint16_t profile) {
    self.server = {readEndpoint(otapServer_server, otapServer_port, profile),
                   readEndpoint(otapServer_server2, otapServer_port2, profile)};
    self.repeatIntervalMs = paramDb_ReadField(otapServer_repeatSeconds, profile) * 1000;
    self.replyMarginMs = paramDb_ReadField(otapServer_marginSeconds, profile) * 1000;
    self.windowDivisor =
        static_cast<uint8_t>(std::max(paramDb_ReadField(otapServer_windowDivisor, profile), 1u));
    self.registrationRequired = paramDb_ReadField(otapServer_registers, profile) != 0;
}

// --- Opening

void open() {
    if (self.state != OTAP_UDP_OPENING) return;
    sock_Open({.client = self.client, .tag = ++self.openTag, .kind = SOCK_KIND_UDP});
}

void closeSocket() {
    if (self.slot != SOCK_NO_SLOT) sock_Close(self.slot);
    self.slot = SOCK_NO_SLOT;
}

void tryAgainLater(Error error, SocketResult result) {
    sysErr_Record(error, result);
    closeSocket();
    self.state = OTAP_UDP_OPENING;
    if (!self.retry) self.retry = otap_NewTimer<open>();
    osTimer_Start(self.retry, RETRY_MS);
}

void otap_UdpOnOpened(SocketOpened event) {
    if (self.state != OTAP_UDP_OPENING || event.tag != self.openTag) {  // for an earlier link
        if (event.result == SOCK_OK) sock_Close(event.slot);
        return;
    }
    if (event.result != SOCK_OK) return tryAgainLater(ERROR_NO_SOCKET, event.result);
    self.slot = event.slot;
    self.state = OTAP_UDP_BINDING;
    sock_Bind({self.slot, self.own.primary.address, self.own.primary.port});
}

void otap_UdpOnBound(SocketBound event) {
    if (self.state != OTAP_UDP_BINDING || event.slot != self.slot) return;
    if (event.result != SOCK_OK || event.port != self.own.primary.port) {
        return tryAgainLater(ERROR_NOT_BOUND, event.result);
    }
    self.state = OTAP_UDP_CONNECTED;
    otap_InitSendQueue();
    otap_Log(OTAP_LOG_NORMAL, "UDP bearer %s connected",
             otap_FormatEndpoint(self.own.primary).text);
    otap_StartRegistration(self.entityAddress, self.registrationRequired);
}

// --- Datagrams. What a socket that was closed meanwhile still reports is dropped.

bool isOurs(uint8_t slot) { return self.state == OTAP_UDP_CONNECTED && slot == self.slot; }

void otap_UdpOnSendDone(SocketDone event) {
    if (isOurs(event.slot)) otap_SendDone();
}

bool isServer(uint32_t address) {
    return address == self.server.primary.address || address == self.server.secondary.address;
}

void otap_UdpOnReceived(SocketReceived event) {
    const uint16_t size = sock_BufferLength(event.buffer);
    if (isOurs(event.slot) && isServer(event.address) && size != 0 && size <= self.maxPayload) {
        uint16_t length;
        uint8_t* bytes = sock_BufferToHeap(event.buffer, &length);
        otap_ReceivePacket({event.address, event.port}, bytes, length);
        osHeap_Free(bytes);
    }
    sock_FreeBuffer(event.buffer);
    const SchedulerLock lock;
    if (--self.backlog == BACKLOG_LOW) otap_SetReceiveBackpressure(false);
}

void otap_PostUdpReceived(const SocketReceived& event) {
    if (!event.buffer) return;
    if (self.backlog >= BACKLOG_FULL) return sock_FreeBuffer(event.buffer);
    {
        const SchedulerLock lock;
        if (++self.backlog > BACKLOG_HIGH) otap_SetReceiveBackpressure(true);
    }
    otap_Post<otap_UdpOnReceived>(event);
}

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { otap_Post<otap_UdpOnOpened>(event); },
    .onBound = [](const SocketBound& event) { otap_Post<otap_UdpOnBound>(event); },
    .onSendDone = [](const SocketDone& event) { otap_Post<otap_UdpOnSendDone>(event); },
    .onReceived = otap_PostUdpReceived,
};

}  // namespace

bool otap_ConfigureUdpBearer(uint32_t entityAddress, uint32_t bearerId,
                             const OtapBearerInfo& link) {
    if (self.state != OTAP_UDP_CLOSED) return true;
    if (link.mostBytes < IP_AND_UDP_HEADERS + otap_LongestBoundedDatagram()) return false;
    if (!paramDb_IsLoaded(1)) sysErr_FatalStop();
    if (link.profile >= paramDb_RecordCount(table_otapServer)) {
        otap_Log(OTAP_LOG_NORMAL, "Couldn't configure UDP bearer from DB");
        return false;
    }
    if (self.client == SOCK_NO_CLIENT) self.client = sock_RegisterClient(callbacks);
    if (self.client == SOCK_NO_CLIENT) return false;
    readProfile(link.profile);
    self.entityAddress = entityAddress;
    self.own = {{bearerId, self.server.primary.port}, {0, self.server.secondary.port}};
    self.medium = link.medium;
    self.maxPayload = link.mostBytes - IP_AND_UDP_HEADERS;
    self.byteRate = (link.bitsPerSecond < 8 ? SLOWEST_BITS_PER_SECOND : link.bitsPerSecond) / 8;
    self.state = OTAP_UDP_OPENING;
    open();
    return true;
}

void otap_CloseUdpBearer() {
    if (self.state == OTAP_UDP_CLOSED) return;
    if (self.retry) osTimer_Delete(&self.retry);
    closeSocket();
    otap_StopRegistration();
    otap_FlushSendQueue();
    otap_Log(OTAP_LOG_NORMAL, "UDP bearer closed");
    self.state = OTAP_UDP_CLOSED;
}

bool otap_UdpSend(const OtapEndpoint& to, const void* bytes, uint16_t length) {
    pbuf* buffer = self.state == OTAP_UDP_CONNECTED ? sock_AllocBuffer(length) : nullptr;
    if (!buffer) return false;
    sock_CopyToBuffer(buffer, bytes, length);
    sock_SendTo({self.slot, buffer, to.address, to.port});
    return true;
}

uint16_t otap_BearerMaxPayload() { return self.maxPayload; }
uint32_t otap_BearerAirTimeMs(uint16_t length) {
    return (length + IP_AND_UDP_HEADERS) * 1000u / self.byteRate;
}
IpMedium otap_BearerMedium() { return self.medium; }
uint8_t otap_BearerWindowDivisor() { return self.windowDivisor; }
uint32_t otap_BearerReplyMarginMs() { return self.replyMarginMs; }
uint32_t otap_BearerRepeatIntervalMs() { return self.repeatIntervalMs; }

const OtapEndpoint* otap_PeerPrimary(uint32_t peerId) {
    const OtapPeer* peer = peerOf(peerId);
    return peer ? &peer->primary : nullptr;
}

const OtapEndpoint* otap_PeerSecondary(uint32_t peerId) {
    const OtapPeer* peer = peerOf(peerId);
    return peer ? &peer->secondary : nullptr;
}

uint32_t otap_PeerIdOfEndpoint(const OtapEndpoint& endpoint) {
    const OtapEndpoint& own = self.own.primary;
    return endpoint.address == own.address && endpoint.port == own.port ? self.entityAddress
                                                                        : OTAP_SERVER;
}

OtapEndpointText otap_FormatEndpoint(const OtapEndpoint& endpoint) {
    const Be32 address = endpoint.address;
    OtapEndpointText out;
    snprintf(out.text, sizeof out.text, "%u.%u.%u.%u:%u", address.bytes[0], address.bytes[1],
             address.bytes[2], address.bytes[3], endpoint.port);
    return out;
}
