#include "dmr/data/dmrIp.h"

#include <algorithm>
#include <utility>

#include "data/ipInterface.h"
#include "data/nat.h"
#include "data/portForward.h"
#include "dmr/calls/dmrCallListeners.h"
#include "dmr/data/dmrData.h"
#include "dmr/data/dmrShortData.h"
#include "otap/transfer/otapBearers.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "settings/dmrSystems.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr TaskId NETWORK = TASK_ID_SISCM_LOW_LATENCY;
constexpr uint16_t NO_KEY = 0xFFFF, NO_PROFILE = 0xFFFF;
constexpr uint32_t ONLY_OWN_ADDRESS = 0xFFFFFFFF;  // a mask: other interfaces keep their peers
constexpr uint32_t LONGEST_SUSPENSION_MS = 10'000;
constexpr uint32_t SERVICE_POLL_MS = 500;
constexpr uint32_t BURST_MS = 60;
// Packets without end would keep the radio from its group's calls, of which a site tells latecomers
// on its control channel, once a second: there it is for a moment after so long.
constexpr uint32_t LONGEST_ABSENCE_MS = 4000, LISTENS_MS = 1500;

struct DmrBearerConfig {
    bool enabled;
    uint32_t address;
    uint16_t forwardGroup;
    uint16_t otapProfile = NO_PROFILE;
    uint16_t mtu;
    uint16_t heldSeconds, heldPackets;
    uint8_t options;  // DmrSdOptions
    uint16_t idleSeconds;
};

enum DmrLinkState : uint8_t {
    DMR_LINK_UNCONFIGURED,
    DMR_LINK_RELEASING,
    DMR_LINK_CONNECTING,
    DMR_LINK_IDLE,
    DMR_LINK_SUSPENDED,  // a call that ranks higher has the radio
    DMR_LINK_CONNECTED,
};

void onIdle(TimeoutHolder*);
void onSuspendedTooLong(TimeoutHolder*);
void onPacketTooOld(TimeoutHolder*);

constinit struct {
    uint8_t bearerSlot = DATA_BEARER_NO_SLOT;
    const DataBearerClient* client;
    DmrBearerConfig config;
    uint16_t interface;

    DmrLinkState state;
    uint8_t connSlot = DMR_CONN_NO_SLOT;
    bool isCalled;    // by the gateway, while the last call was being released
    bool hasFailed;   // the last packet: the call may be ending, so the next one waits a moment
    pbuf* packet;     // the interface holds the others back until this one is done
    uint32_t serial;  // of its transmission: the results of former ones don't count
    uint64_t connectedMs;
    bool listens;             // on the control channel, before the next call
    uint64_t listensUntilMs;  // once the last one is over
    TimeoutHolder idle{.callback = onIdle};
    TimeoutHolder suspension{.callback = onSuspendedTooLong};
    TimeoutHolder life{.callback = onPacketTooOld};
} self{};

DmrBearerConfig dmrData_LoadBearerConfig() {
    const uint16_t record = hunt_FindSystemTableRecord(dmrAccess_system, 0);
    const auto read = [&](ParamField field) {
        return static_cast<uint16_t>(paramDb_ReadField(field, record));
    };
    if (!read(dmrData_ipOn)) return {};
    Be32 address{};
    paramDb_ReadArray(dmrData_address, record,
                      std::span(reinterpret_cast<uint8_t*>(&address), sizeof address));
    constexpr uint8_t rates[] = {DMR_SD_RATE_1, DMR_SD_RATE_3_4, DMR_SD_RATE_1_2};
    uint8_t options = rates[read(dmrData_rate) < std::size(rates) ? read(dmrData_rate) : 0];
    if (read(dmrData_confirmed) == 1) options |= DMR_SD_CONFIRMED;
    return {.enabled = true,
            .address = address,
            .forwardGroup = read(dmrData_forwardGroup),
            .otapProfile = read(dmrData_otapOn) ? read(dmrData_otapProfile) : NO_PROFILE,
            .mtu = read(dmrData_mtu),
            .heldSeconds = read(dmrData_heldSeconds),
            .heldPackets = read(dmrData_heldPackets),
            .options = options,
            .idleSeconds = read(dmrData_idleSeconds)};
}

// --- The packet in hand

void finishPacket(bool sent) {
    pbuf* packet = std::exchange(self.packet, nullptr);
    if (!packet) return;
    self.serial++;
    baseLib_TimeoutCancel(&self.life);
    if (sent) {
        sock_FreeBuffer(packet);
    } else {
        sock_IfReject(self.interface, packet, REJECT_HOST_UNREACHABLE);
    }
    sock_IfTransmitDone(self.interface);
}

void limitWaiting() {
    if (!self.packet) return;
    baseLib_TimeoutArm(&self.life, std::max(self.config.heldSeconds * 1000u, SERVICE_POLL_MS));
}

// At the soonest when the interface has had the time to bring its next packet.
void startIdleTimer() {
    baseLib_TimeoutArm(&self.idle, std::max(self.config.idleSeconds * 1000u, 1u));
}

void onSent(uint32_t serial, bool sent) {
    if (serial != self.serial || (!sent && self.state == DMR_LINK_SUSPENDED)) return;
    self.hasFailed = !sent;
    finishPacket(sent);
    if (self.state == DMR_LINK_CONNECTED) startIdleTimer();
}

void handOver() {
    baseLib_TimeoutCancel(&self.idle);
    baseLib_TimeoutCancel(&self.life);
    TerminalDataRequest request{.address = {hunt_GetNumberingScheme(), DMR_GATEWAY_IP},
                                .form = DMR_SD_IP_PACKET,
                                .sizeClass = self.config.options,
                                .addressForm = {.count = 8}};
    request.data = sock_BufferToHeap(self.packet, &request.dataLength);
    dmrData_SubmitTx(request, ++self.serial,
                     [](uint32_t serial, bool sent) { osMsg_Call<onSent>(NETWORK, serial, sent); });
}

// --- The call

void onConnResult(bool connected);
void onConnClosed();
void onConnPreempted();
void onConnEvent(DmrConnEvent event);
void onSlotAssigned(uint8_t slot);

constexpr DmrConnClient dmrData_ConnClientOps{
    .slotAssigned = [](uint8_t slot) { osMsg_Call<onSlotAssigned>(NETWORK, slot); },
    .result = [](bool connected) { osMsg_Call<onConnResult>(NETWORK, connected); },
    .closed = [] { osMsg_Call<onConnClosed>(NETWORK); },
    .preempted = [] { osMsg_Call<onConnPreempted>(NETWORK); },
    .event = [](DmrConnEvent event) { osMsg_Call<onConnEvent>(NETWORK, event); },
};

void enter(DmrLinkState state) {
    if (self.state == DMR_LINK_CONNECTED) limitWaiting();  // its packet needs another call
    self.state = state;
    baseLib_TimeoutCancel(&self.idle);
    if (state != DMR_LINK_SUSPENDED) baseLib_TimeoutCancel(&self.suspension);
}

void open() {
    enter(DMR_LINK_CONNECTING);
    self.isCalled = false;
    if (self.connSlot == DMR_CONN_NO_SLOT)
        return dmrData_RegisterConnClient(&dmrData_ConnClientOps);
    dmrData_OpenConn(self.connSlot);
}

void becomeIdle() {
    enter(DMR_LINK_IDLE);
    if (!self.packet && !self.isCalled) return;
    const uint64_t nowMs = osClock_Milliseconds();
    const bool listens = nowMs < self.listensUntilMs;
    const bool isInService = hunt_GetState() == HUNT_IN_SERVICE;  // not yet, just after a call
    if (isInService && !listens) return open();
    self.isCalled = false;
    const auto leftMs = static_cast<uint32_t>(self.listensUntilMs - nowMs);
    baseLib_TimeoutArm(&self.idle, listens ? leftMs : SERVICE_POLL_MS);
}

void release(DmrLinkState state) {
    enter(state);
    if (self.connSlot != DMR_CONN_NO_SLOT) dmrData_ReleaseConn(self.connSlot);
}

void sendOrHangUp() {
    const bool isAwayTooLong = osClock_Milliseconds() - self.connectedMs > LONGEST_ABSENCE_MS;
    self.listens = self.packet && isAwayTooLong;
    if (self.packet && !isAwayTooLong) return handOver();
    release(DMR_LINK_RELEASING);
}

void reset() {
    release(DMR_LINK_UNCONFIGURED);
    if (self.connSlot != DMR_CONN_NO_SLOT) dmrData_UnregisterConnClient(self.connSlot);
    self.connSlot = DMR_CONN_NO_SLOT;
    self.isCalled = false;
    finishPacket(false);
}

void onSlotAssigned(uint8_t slot) {
    self.connSlot = slot;
    if (slot == DMR_CONN_NO_SLOT) sysErr_Record(402);
    if (slot == DMR_CONN_NO_SLOT || self.state == DMR_LINK_UNCONFIGURED) return reset();
    if (self.state == DMR_LINK_CONNECTING) return dmrData_OpenConn(slot);
    if (self.state == DMR_LINK_RELEASING) becomeIdle();
}

// A call of the gateway's stays until it has been answered, or the gateway ends it.
void onConnResult(bool connected) {
    if (self.state != DMR_LINK_CONNECTING) return;
    if (!connected) {
        enter(DMR_LINK_RELEASING);  // the end is told next
        return finishPacket(false);
    }
    enter(DMR_LINK_CONNECTED);
    self.hasFailed = false;
    self.connectedMs = osClock_Milliseconds();
    if (self.packet) handOver();
}

void onConnClosed() {
    if (self.state == DMR_LINK_UNCONFIGURED || self.state == DMR_LINK_SUSPENDED) return;
    if (self.state == DMR_LINK_CONNECTING) finishPacket(false);
    // The site may have ended it for somebody who calls this radio or writes to it.
    const bool isEndedBySite = self.state == DMR_LINK_CONNECTED;
    if (std::exchange(self.listens, false) || isEndedBySite)
        self.listensUntilMs = osClock_Milliseconds() + LISTENS_MS;
    self.serial++;  // a packet that is still here came too late for this call
    becomeIdle();
}

void watchSuspension() {
    if (self.packet) baseLib_TimeoutArm(&self.suspension, LONGEST_SUSPENSION_MS);
}

void onConnPreempted() {
    if (self.state == DMR_LINK_UNCONFIGURED) return;
    release(DMR_LINK_SUSPENDED);
    watchSuspension();
}

void onConnEvent(DmrConnEvent event) {
    if (event == DMR_CONN_SUSPENDED) return dmrData_ConnSuspendAck();
    if (self.state == DMR_LINK_SUSPENDED || self.state == DMR_LINK_IDLE) becomeIdle();
}

void onIdle(TimeoutHolder*) {
    if (self.state == DMR_LINK_IDLE) return becomeIdle();
    if (self.state != DMR_LINK_CONNECTED) return;
    // A packet that arrives is traffic, too: the radio neither hangs up nor talks over it.
    if (dmrMacRx_HasActiveHandler()) return baseLib_TimeoutArm(&self.idle, BURST_MS);
    sendOrHangUp();
}

void onSuspendedTooLong(TimeoutHolder*) {
    finishPacket(false);
    enter(DMR_LINK_RELEASING);
    dmrData_CloseConn();
}

void onPacketTooOld(TimeoutHolder*) {
    finishPacket(false);
    if (self.state == DMR_LINK_CONNECTING) release(DMR_LINK_RELEASING);
}

void onOffer(uint32_t sequence) {
    if (self.state == DMR_LINK_UNCONFIGURED) return dmrCall_PostAnswerOffer(sequence, false);
    self.isCalled = true;
    if (self.state != DMR_LINK_RELEASING) open();
}

// --- The interface

void onPacketToSend(pbuf* packet) {
    if (self.state == DMR_LINK_UNCONFIGURED) return sock_FreeBuffer(packet);
    finishPacket(false);  // of the time before the interface was last down
    self.packet = packet;
    const bool isFree = !self.hasFailed && !dmrMacRx_HasActiveHandler();
    if (self.state == DMR_LINK_CONNECTED && isFree) return sendOrHangUp();
    limitWaiting();
    if (self.state == DMR_LINK_CONNECTED)
        baseLib_TimeoutArm(&self.idle, self.hasFailed ? SERVICE_POLL_MS : BURST_MS);
    if (self.state == DMR_LINK_IDLE) becomeIdle();
    if (self.state == DMR_LINK_SUSPENDED) watchSuspension();
}

// The stack is in the middle of its output.
void transmit(pbuf* packet) {
    if (sock_IfIsUp(self.interface)) osMsg_Call<onPacketToSend>(NETWORK, sock_BufferCopy(packet));
}

void onPacketReceived(BufChainElement* chain) {
    if (!self.config.enabled || !sock_IfIsUp(self.interface)) return baseLib_BufChainFreeAll(chain);
    const bool waitsForMore = self.state == DMR_LINK_CONNECTED && !self.packet;
    if (waitsForMore && self.config.idleSeconds != 0) startIdleTimer();
    sock_IfInput(self.interface, sock_BufferFromChainFree(chain));
}

void createInterface(uint8_t slot, const DataBearerClient* client) {
    self.bearerSlot = slot;
    self.client = client;
    self.config = dmrData_LoadBearerConfig();
    const DmrBearerConfig& config = self.config;
    if (!config.enabled) return;
    self.interface = sock_IfAddIp(transmit);
    sock_IfSetIpAddress(self.interface, config.address);
    sock_IfSetNetmask(self.interface, ONLY_OWN_ADDRESS);
    sock_IfSetGateway(self.interface, 0);
    sock_IfSetMtu(self.interface, config.mtu);
    sock_IfSetQueue(self.interface, config.heldPackets, config.heldSeconds);
    enter(DMR_LINK_IDLE);
}

void removeInterface() {
    reset();
    if (self.config.enabled) sock_IfRemove(self.interface);
    self.config = {};
    self.bearerSlot = DATA_BEARER_NO_SLOT;
}

void setDefaultRoute() {
    if (self.config.enabled) sock_IfSetDefault(self.interface);
}

void dmrData_BearerUp() {
    if (self.bearerSlot == DATA_BEARER_NO_SLOT) return;
    const DmrBearerConfig& config = self.config;
    self.client->started(self.bearerSlot, !config.enabled, config.address);
    if (!config.enabled) return;
    sock_IfUp(self.interface);
    if (config.forwardGroup != 0) {  // an interface loses its translation whenever it goes down
        sock_IfEnableNat(self.interface);
        dataPort_ApplyPortForwards(self.interface, config.forwardGroup);
    }
    setDefaultRoute();
    if (config.otapProfile == NO_PROFILE) return;
    otap_PostBearerUp(config.address, {.medium = IP_OVER_DMR,
                                       .mostBytes = config.mtu,
                                       .bitsPerSecond = 4800,
                                       .metric = 3,
                                       .profile = config.otapProfile});
}

void dmrData_BearerDown() {
    if (self.bearerSlot == DATA_BEARER_NO_SLOT) return;
    if (self.config.enabled && sock_IfIsUp(self.interface)) {
        finishPacket(false);
        sock_IfDown(self.interface);
        if (self.config.otapProfile != NO_PROFILE) otap_PostBearerDown(self.config.address);
    }
    self.client->stopped(self.bearerSlot);
}

bool registerBearer(uint8_t slot, const DataBearerClient* client, uint16_t key) {
    if (!client || key == NO_KEY || slot == DATA_BEARER_NO_SLOT) return false;
    osMsg_Call<createInterface>(NETWORK, slot, client);
    return true;
}

void forgetConnSlot() { self.connSlot = DMR_CONN_NO_SLOT; }

}  // namespace

constexpr DataBearerOps dmrData_BearerOps{
    .open = registerBearer,
    .close = [] { osMsg_Call<removeInterface>(NETWORK); },
    .up = [] { osMsg_Call<dmrData_BearerUp>(NETWORK); },
    .down = [] { osMsg_Call<dmrData_BearerDown>(NETWORK); },
    .setDefaultRoute = [] { osMsg_Call<setDefaultRoute>(NETWORK); },
};

void dmrData_ResetConnSlot() { osMsg_Call<forgetConnSlot>(NETWORK); }
void dmrData_OfferHandle(uint32_t sequence) { osMsg_Call<onOffer>(NETWORK, sequence); }

bool dmrData_OnPacket(const DmrReceivedPdu& pdu) {
    if (pdu.octets.empty()) return true;
    osMsg_Call<onPacketReceived>(NETWORK,
                                 baseLib_BufChainNewCopy(pdu.octets.data(), pdu.octets.size()));
    return true;
}
