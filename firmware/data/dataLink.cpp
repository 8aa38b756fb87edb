#include "data/dataLink.h"

#include <algorithm>

#include "cp/task/radioEvents.h"
#include "data/atModem.h"
#include "data/ipPacket.h"
#include "data/rip.h"
#include "data/sock.h"
#include "hal/serial/dataPort.h"
#include "netif/ppp/pppos.h"
#include "pers/interface/networkMessages.h"
#include "platform/osHeap.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t CONNECT_RATE = 4800;
constexpr uint16_t MOST_BYTES = 1500;
constexpr uint32_t USUAL_METRIC = 15;
constexpr uint16_t NO_PROFILE = 0xFFFF;

enum DataLinkState : uint32_t {
    DATALINK_IDLE,
    DATALINK_WAIT_PEER,
    DATALINK_UP,
    DATALINK_LOST,
    DATALINK_CLOSING,
    DATALINK_OPEN_PENDING,
};

// What the stack has of one connection. It needs it until the connection has ended, and then the
// link may have the next one already.
struct PppUnit {
    netif interface;
    ppp_pcb* ppp;
    DeviceObject* device;  // null: nobody's any more
};

struct DataLink {
    uint32_t channel;  // SERIAL_CHANNEL_NONE: nothing is attached
    PppUnit* unit;
    DeviceObject* device;
    DataLinkState state;
    ClientHandshake* handshake;  // both only in DATALINK_WAIT_PEER
    AtModem* modem;
    uint32_t ownAddress;  // as agreed
    uint32_t peerAddress;
};

struct LinkSettings {
    uint16_t speed;
    uint16_t flowControl;
    uint32_t ownAddress;
    uint32_t peerAddress;
    uint16_t profile;
};

constinit struct {
    bool initialised;
    LinkSettings settings;
    DataLink links[SERIAL_CHANNEL_COUNT];
    const DataBearerListener* bearers;
} self{};

constexpr uint32_t XON_AND_XOFF = 1 << 0x11 | 1 << 0x13;

constexpr uint32_t speeds[] = {1200,  2400,   4800,  9600,  14400,  19200,
                               28800, 115200, 38400, 56000, 230400, 460800};

DataLink& linkAt(uint32_t channel) {
    if (channel >= SERIAL_CHANNEL_COUNT) sysErr_FatalStop(channel, SERIAL_CHANNEL_COUNT);
    return self.links[channel];
}

bool readSettings() {
    if (!paramDb_IsLoaded(1)) return false;
    uint16_t speed[1];
    uint16_t flowControl[1];
    Be32 ownAddress;
    Be32 peerAddress;
    if (!paramDb_FillArray(dataPort_speed, 0, speed) ||
        !paramDb_FillArray(dataPort_flowControl, 0, flowControl) ||
        !paramDb_FillArray(dataPort_ownAddress, 0, ownAddress.bytes) ||
        !paramDb_FillArray(dataPort_peerAddress, 0, peerAddress.bytes)) {
        return false;
    }
    const bool reports = paramDb_ReadField(dataPort_otapOn) != 0;
    const auto profile = static_cast<uint16_t>(paramDb_ReadField(dataPort_otapProfile));
    self.settings = {speed[0], flowControl[0], ownAddress, peerAddress,
                     reports ? profile : NO_PROFILE};
    return true;
}

// --- Who hears of it

void sendNotice(bool up) {
    Be32 peer{};
    if (paramDb_IsLoaded(1) && !paramDb_FillArray(dataPort_peerAddress, 0, peer.bytes)) peer = 0;
    pers_Post(DataLinkNotice{.up = up, .kind = 1, .peerAddress = peer});
}

void reportBearerUp(const DataLink& link, uint32_t metric) {
    if (self.settings.profile == NO_PROFILE || !self.bearers) return;
    const uint16_t code = self.settings.speed;
    self.bearers->up(link.ownAddress, {.medium = IP_OVER_PPP,
                                       .mostBytes = MOST_BYTES,
                                       .bitsPerSecond = speeds[code < std::size(speeds) ? code : 0],
                                       .metric = metric,
                                       .profile = self.settings.profile});
}

void reportBearerDown(const DataLink& link) {
    if (self.settings.profile != NO_PROFILE && self.bearers) self.bearers->down(link.ownAddress);
}

void onRoute(uint32_t gateway, uint32_t metric) {
    for (const DataLink& link : self.links) {
        if (link.state != DATALINK_UP || link.peerAddress != gateway) continue;
        reportBearerDown(link);
        reportBearerUp(link, metric);
    }
}

void postRoute(uint32_t gateway, uint32_t metric) {
    osMsg_Call<onRoute>(TASK_ID_SISCM_LOW_LATENCY, gateway, metric);
}

// --- Connections

void onPppStatus(ppp_pcb* ppp, int error, void* unit);

u32_t send(ppp_pcb*, u8_t* data, u32_t length, void* context) {
    const auto* unit = static_cast<const PppUnit*>(context);
    return unit->device ? dataPort_Write(unit->device, data, length) : 0;
}

PppUnit* createUnit(DeviceObject* device) {
    auto* unit = osHeap_New<PppUnit>();
    unit->device = device;
    unit->ppp = pppos_create(&unit->interface, send, onPppStatus, unit);
    if (!unit->ppp) {
        osHeap_Free(unit);
        return nullptr;
    }
    // The computer begins.
    const ip4_addr_t own = ipPacket_Address(self.settings.ownAddress);
    const ip4_addr_t peer = ipPacket_Address(self.settings.peerAddress);
    ppp_set_passive(unit->ppp, true);
    ppp_set_silent(unit->ppp, true);
    ppp_set_ipcp_ouraddr(unit->ppp, &own);
    ppp_set_ipcp_hisaddr(unit->ppp, &peer);
    unit->ppp->settings.lcp_echo_interval = sock_PppEchoInterval();
    if (self.settings.flowControl == FLOW_CONTROL_XON_XOFF) {  // the port takes these bytes itself
        unit->ppp->lcp_wantoptions.asyncmap = XON_AND_XOFF;
        unit->ppp->lcp_allowoptions.asyncmap = XON_AND_XOFF;
    }
    return unit;
}

void freeUnit(PppUnit* unit) {
    const err_t result = ppp_free(unit->ppp);
    if (result != ERR_OK) sysErr_FatalStop(static_cast<uintptr_t>(result));
    osHeap_Free(unit);
}

// The stack ends the connection in its own time.
void abandonUnit(DataLink& link) {
    PppUnit* unit = link.unit;
    if (!unit) return;
    link.unit = nullptr;
    unit->device = nullptr;
    ppp_close(unit->ppp, true);
}

void awaitPeer(DataLink& link) {
    link.state = DATALINK_WAIT_PEER;
    link.handshake = clientHandshake_Create(link.device);
    link.modem = atModem_Create(link.device, CONNECT_RATE);
}

void endGreetings(DataLink& link) {
    if (link.handshake) clientHandshake_Destroy(&link.handshake);
    if (link.modem) atModem_Destroy(&link.modem);
}

void open(uint32_t channel) {
    DataLink& link = linkAt(channel);
    if (!self.initialised || link.state != DATALINK_OPEN_PENDING) return;  // detached meanwhile
    dataPort_SetSpeed(static_cast<SerialSpeed>(self.settings.speed), channel);
    dataPort_SetFlowControl(self.settings.flowControl, channel);
    link.device = dataPort_ArmRx(channel);
    if (!link.device) return;
    link.unit = createUnit(link.device);
    if (!link.unit) {
        sysErr_Record(351, channel);
        return;
    }
    awaitPeer(link);
    ppp_connect(link.unit->ppp, 0);
}

void rearm(DataLink& link) {
    link.state = DATALINK_OPEN_PENDING;
    radioSvc_BroadcastEvent(RADIO_EVENT_LINK_WAITS);
    if (link.channel == SERIAL_CHANNEL_NONE) return;
    osMsg_Call<open>(TASK_ID_SISCM_LOW_LATENCY, link.channel);
}

// --- What a report of the stack does in each state

void fail(DataLink& link) { sysErr_FatalStop(link.channel, link.state); }
void surprise(DataLink& link) { sysErr_Record(4, link.channel, link.state); }

void failSetup(DataLink& link) {
    endGreetings(link);
    dataPort_Shutdown(link.device);
    rearm(link);
}

void finishSetup(DataLink& link) {
    endGreetings(link);
    link.state = DATALINK_UP;
    radioSvc_BroadcastEvent(RADIO_EVENT_LINK_SET_UP);
}

void stayClosed(DataLink& link) { link.state = DATALINK_LOST; }
void comeBack(DataLink& link) { link.state = DATALINK_UP; }
void stayUp(DataLink&) {}  // the computer has dialled anew

struct StateRow {
    DataLinkState state;
    void (*down)(DataLink& link);
    void (*up)(DataLink& link);
};
constexpr StateRow states[] = {
    {DATALINK_IDLE, fail, surprise},
    {DATALINK_WAIT_PEER, failSetup, finishSetup},
    {DATALINK_UP, rearm, stayUp},
    {DATALINK_LOST, rearm, comeBack},
    {DATALINK_CLOSING, stayClosed, surprise},
    {DATALINK_OPEN_PENDING, surprise, surprise},
};
static_assert(table_IsIndexedBy(&StateRow::state, states));

void announce(int error) {
    switch (error) {
        case PPPERR_NONE:
            return radioSvc_BroadcastEvent(RADIO_EVENT_LINK_CONNECTED);
        case PPPERR_CONNECT:
        case PPPERR_PEERDEAD:
            return radioSvc_BroadcastEvent(RADIO_EVENT_LINK_LOST);
        case PPPERR_AUTHFAIL:
            return radioSvc_BroadcastEvent(RADIO_EVENT_LINK_REFUSED);
        case PPPERR_PROTOCOL:
            return radioSvc_BroadcastEvent(RADIO_EVENT_LINK_PROTOCOL_FAILED);
    }
}

// The network of the radio's own address lies behind the computer.
ip4_addr_t netmaskOf(const ip4_addr_t& address) {
    const uint8_t first = ip4_addr1(&address);
    return ipPacket_Address(first < 128 ? 0xFF000000 : first < 192 ? 0xFFFF0000 : 0xFFFFFF00);
}

void onUp(DataLink& link) {
    netif* interface = &link.unit->interface;
    const ip4_addr_t mask = netmaskOf(*netif_ip4_addr(interface));
    netif_set_netmask(interface, &mask);
    states[link.state].up(link);
    link.ownAddress = ipPacket_Number(*netif_ip4_addr(interface));
    link.peerAddress = ipPacket_Number(*netif_ip4_gw(interface));
    reportBearerUp(link, USUAL_METRIC);
    rip_AddListener(postRoute);
    sendNotice(link.state == DATALINK_UP);
}

void onDown(DataLink& link) {
    link.unit = nullptr;
    states[link.state].down(link);
    reportBearerDown(link);
    sendNotice(false);
}

void onPppStatus(ppp_pcb*, int error, void* context) {
    auto* unit = static_cast<PppUnit*>(context);
    announce(error);
    // The stack still works on it.
    if (error != PPPERR_NONE) osMsg_Call<freeUnit>(TASK_ID_SISCM_LOW_LATENCY, unit);
    for (DataLink& link : self.links) {
        if (link.unit != unit) continue;
        if (error == PPPERR_NONE) return onUp(link);
        return onDown(link);
    }
}

// The stack doesn't report that a computer negotiates anew, and then waits for it without end.
bool beginsAnew(const ppp_pcb& ppp) {
    return ppp.phase == PPP_PHASE_ESTABLISH && ppp.lcp_fsm.state >= PPP_FSM_REQSENT;
}

void awaitPeerAgain(DataLink& link) {
    awaitPeer(link);
    reportBearerDown(link);
    sendNotice(false);
}

// --- What the channel reports

void dataLink_Attach(uint32_t channel) {
    DataLink& link = linkAt(channel);
    if (link.state != DATALINK_IDLE) {
        sysErr_Record(950, channel, link.state);
        return;
    }
    link.channel = channel;
    link.state = DATALINK_OPEN_PENDING;
    osMsg_Call<open>(TASK_ID_SISCM_LOW_LATENCY, channel);
}

void dataLink_Detach(uint32_t channel) {
    DataLink& link = linkAt(channel);
    if (link.state == DATALINK_IDLE) {
        sysErr_Record(845, channel);
        return;
    }
    const bool wasUp = link.state == DATALINK_UP;
    link.state = DATALINK_IDLE;
    link.channel = SERIAL_CHANNEL_NONE;
    endGreetings(link);
    abandonUnit(link);
    if (!wasUp) return;
    reportBearerDown(link);
    sendNotice(false);
}

void dataLink_Input(DeviceObject* device, const uint8_t* data, uint16_t length) {
    const auto link =
        std::find_if(std::begin(self.links), std::end(self.links), [=](const DataLink& candidate) {
            return candidate.device == device && candidate.state != DATALINK_IDLE;
        });
    if (link == std::end(self.links)) return;  // it is about to open for the first time
    if (link->state == DATALINK_OPEN_PENDING) return;
    if (!link->unit) {
        sysErr_Record(352, link->channel, link->state);
        return;
    }
    pppos_input(link->unit->ppp, const_cast<uint8_t*>(data), length);
    if (link->state == DATALINK_UP && beginsAnew(*link->unit->ppp)) awaitPeerAgain(*link);
    if (link->state != DATALINK_WAIT_PEER) return;
    clientHandshake_Input(link->handshake, data, length);
    atModem_Input(link->modem, data, length);
}

constexpr DataPortReceiver receiver = {
    .onAttached = dataLink_Attach,
    .onReleased = dataLink_Detach,
    .onInput = dataLink_Input,
};

void closeLink(DataLink& link) {
    if (link.state != DATALINK_UP) return;
    link.state = DATALINK_CLOSING;
    ppp_close(link.unit->ppp, false);
}

void closeAll() {
    for (DataLink& link : self.links) closeLink(link);
    self.initialised = false;
}

}  // namespace

void dataLink_Init() {
    if (self.initialised || !dataPort_ConfigFlag()) return;
    radioSvc_BroadcastEvent(RADIO_EVENT_LINK_WAITS);
    for (DataLink& link : self.links) link = {.channel = SERIAL_CHANNEL_NONE};
    if (!readSettings()) return;
    const auto echoSeconds = static_cast<uint8_t>(paramDb_ReadField(dataPort_echoSeconds));
    if (echoSeconds != 0) radioSvc_BroadcastEvent(RADIO_EVENT_LINK_CHECKS_PEER);
    sock_SetPppEchoInterval(echoSeconds);
    dataPort_SetReceiver(&receiver);
    self.initialised = true;
}

void dataLink_CloseAll() { osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, closeAll); }
void dataLink_SendDownNotice() { sendNotice(false); }
void dataLink_SetBearerListener(const DataBearerListener* listener) { self.bearers = listener; }
