#include "api/resources/apiSerial.h"

#include <algorithm>
#include <iterator>

#include "api/core/apiClaim.h"
#include "data/sockDev.h"
#include "hal/serial/serialBridge.h"
#include "hal/serial/serialChannels.h"
#include "pers/interface/modeMessages.h"

namespace {

constexpr uint32_t PORT_COUNT = std::size(SerialPortList{}.slots);
constexpr uint32_t NO_PORT = SERIAL_CHANNEL_NONE;

struct PortName {
    std::string_view name;
    uint32_t type;
};
constexpr PortName names[] = {{"ACC", 4}, {"MIC", 0}, {"AUX", 1}, {"IOP", 2}};

struct Speed {
    uint32_t baud;
    SerialSpeed code;
};
constexpr Speed speeds[] = {
    {1200, SERIAL_SPEED_1200},   {2400, SERIAL_SPEED_2400},   {4800, SERIAL_SPEED_4800},
    {9600, SERIAL_SPEED_9600},   {14400, SERIAL_SPEED_14400}, {19200, SERIAL_SPEED_19200},
    {28800, SERIAL_SPEED_28800}, {38400, SERIAL_SPEED_38400}, {115200, SERIAL_SPEED_115200},
};
constexpr uint32_t FASTEST = 115200;

// Applications count the kinds of flow control from 1 on.
constexpr int32_t flowControls[] = {1 + FLOW_CONTROL_NONE, 1 + FLOW_CONTROL_XON_XOFF,
                                    1 + FLOW_CONTROL_RTS_CTS};

constinit struct {
    SerialPortList list;
    SerialBridge bridges[PORT_COUNT];  // with the port's TCP port
    ApiClaim applications;             // that have joined them
    bool abandoned;                    // none of those is left
} self{};

// Three letters tell a port, fewer of them the first that begins so.
uint32_t namedPort(const ApiQuery& query) {
    const std::string_view text = api_QueryText(query, "port=").substr(0, 3);
    for (const PortName& row : names) {
        if (text.empty() || !row.name.starts_with(text)) continue;
        return periph_MapType(row.type);
    }
    return NO_PORT;
}

uint32_t findPort(const ApiQuery& query) {
    const uint32_t port = namedPort(query);
    return port < PORT_COUNT && self.list.slots[port].channel != NO_PORT ? port : NO_PORT;
}

ApiResult refusePort(const ApiQuery& query) {
    if (periph_ChannelOwner(SERIAL_OWNER_BLUETOOTH, namedPort(query))) {
        return api_Refuse(COAP_UNAVAILABLE, "Bluetooth has the port");
    }
    return api_Refuse(COAP_NOT_FOUND, "port not available");
}

// --- What ports there are

ApiResult listPorts(const ApiQuery& query, api_SerialPorts& out) {
    if (api_QueryCount(query) > 0) return api_Refuse(COAP_BAD_REQUEST, "Valid port is required");
    for (uint32_t port = 0; port < PORT_COUNT; port++) {
        if (self.list.slots[port].channel == NO_PORT) continue;
        for (const PortName& row : names) {
            if (row.type != periph_MapOwnerToType(port)) continue;
            row.name.copy(out.name[out.name_count++], sizeof *out.name - 1);
        }
    }
    return API_DONE;
}

uint32_t baudOf(SerialSpeed code) {
    const Speed* speed = std::find_if(std::begin(speeds), std::end(speeds),
                                      [=](const Speed& row) { return row.code == code; });
    return speed == std::end(speeds) ? FASTEST : speed->baud;
}

ApiResult getPort(const ApiQuery& query, api_SerialPortInfo& out) {
    const uint32_t port = findPort(query);
    if (port == NO_PORT) return refusePort(query);
    UartConfig config;
    dev_GetConfig(periph_ChannelDevice(port), &config);
    const bool hasCharacters = config.flowControl == FLOW_CONTROL_XON_XOFF;
    out = {.has_tcp_port = true,
           .tcp_port = self.list.slots[port].value,
           .has_speed = true,
           .speed = baudOf(config.speed),
           .has_flow_control = true,
           .flow_control = flowControls[config.flowControl],
           .has_xon = hasCharacters,
           .xon = config.xon,
           .has_xoff = hasCharacters,
           .xoff = config.xoff};
    for (const Speed& speed : speeds) out.speeds[out.speeds_count++] = speed.baud;
    for (int32_t kind : flowControls) out.flow_controls[out.flow_controls_count++] = kind;
    return API_DONE;
}

// --- Settings

// False: they can't be meant.
bool apply(const api_SerialPortSettings& in, UartConfig* config) {
    if (in.has_f5 || in.has_f6 || in.has_f7 || in.has_f8 || in.has_f9) return false;
    if (!in.has_speed || in.speed > FASTEST || !in.has_flow_control || in.flow_control == 0) {
        return false;
    }
    config->speed = std::find_if(std::begin(speeds), std::end(speeds), [&](const Speed& row) {
                        return row.baud >= in.speed;
                    })->code;
    const uint32_t kind = in.flow_control - 1;
    config->flowControl =
        kind <= FLOW_CONTROL_RTS_CTS ? static_cast<FlowControl>(kind) : FLOW_CONTROL_NONE;
    if (config->flowControl != FLOW_CONTROL_XON_XOFF) return true;
    config->xon = static_cast<uint8_t>(in.xon);
    config->xoff = static_cast<uint8_t>(in.xoff);
    return in.has_xon && in.has_xoff;
}

// Neither an application nor a caller of the TCP port needs them any more.
bool isUnused(const SerialBridge* bridge) {
    return self.abandoned && !sockDev_HasCaller(bridge->first);
}

// Refused, the port has gone from the list when the request has its next turn.
constexpr SerialOwnerOps joint = {.openBridge = periph_BridgeOpen,
                                  .closeBridge = periph_BridgeClose,
                                  .refused = [] {},
                                  .yields = isUnused};

ApiResult setPort(const ApiQuery& query, const api_SerialPortSettings& in) {
    const uint32_t port = findPort(query);
    if (port == NO_PORT) return refusePort(query);
    DeviceObject* device = periph_ChannelDevice(port);
    UartConfig config;
    dev_GetConfig(device, &config);
    if (!apply(in, &config)) {
        return api_Refuse(COAP_BAD_REQUEST, "Decode serial port settings error");
    }
    self.abandoned = false;
    apiClaim_Begin(&self.applications, query, [] { self.abandoned = true; });
    const auto& slot = self.list.slots[port];
    const auto owner = static_cast<SerialOwner>(slot.portId);
    if (!periph_ChannelOwner(owner, port)) {
        periph_PostBridge(slot.channel, port, owner, &joint, &self.bridges[port]);
        if (!periph_ChannelOwner(owner, port)) return API_WAIT;
    }
    dev_SetConfig(device, config);
    return API_DONE;
}

ApiResult setNoPort(const ApiQuery& query) { return refusePort(query); }

constexpr ApiResource resources[] = {
    {.path = "serial/v0", .get = answers<listPorts>, .put = acts<setNoPort>},
    {.path = "serial/v0",
     .query = "port=",
     .get = answers<getPort>,
     .put = takes<setPort>,
     .emptyText = "Decode serial port settings error",
     .malformedText = "Decode serial port settings error"},
};

void keepList(SerialPortList list) { self.list = list; }

// Only now have the radio's own functions taken the ports that the settings give them.
void onModeEntered(const ModeEntered&) {
    // Called by the network task too.
    periph_SetPortListener(
        [](const SerialPortList& list) { osMsg_Call<keepList>(TASK_ID_PERS, list); });
}

constexpr MsgRow notices[] = {on<ModeEntered::ID, onModeEntered>};

}  // namespace

constexpr ApiFamily api_Ports = {.resources = resources, .notices = notices};
