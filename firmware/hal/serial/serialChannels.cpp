#include "hal/serial/serialChannels.h"

#include <algorithm>
#include <iterator>

#include "hal/serial/fifoDev.h"
#include "hal/serial/ringDev.h"
#include "hal/serial/uart.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t UART_CHANNELS = 3;
constexpr uint32_t FIRST_SOCKET_CHANNEL = 5;
constexpr uint32_t LAST_SOCKET_CHANNEL = 10;
constexpr uint32_t CONSOLE_CHANNEL = 0;

constexpr uint32_t LAST_OWNER = 24;
constexpr uint32_t FIRST_OUTSIDE_PORT = 11;  // programs outside own their ports by these numbers
constexpr uint32_t LAST_OUTSIDE_PORT = 16;

constexpr uint64_t IGNORES_CARET_MS = 1500;

struct SerialChannelEntry {
    DeviceObject* device;  // null: a socket that nobody has used yet
    const SerialOwnerOps* ops;
    SerialOwner owner = SERIAL_OWNER_NOBODY;
    SerialBridge* bridge;                 // null: a channel of its own
    uint32_t peer = SERIAL_CHANNEL_NONE;  // the one that it is joined to
};

constinit struct {
    SerialChannelEntry channels[SERIAL_CHANNEL_COUNT];
    bool consoleEchoes;
    void (*portListener)(const SerialPortList& list);
    SocketChannelOpener openSocket;
    void (*requestRestart)();
} self{};

SerialChannelEntry& entryOf(uint32_t channel) {
    if (channel >= SERIAL_CHANNEL_COUNT) sysErr_FatalStop(channel);
    return self.channels[channel];
}

bool isFree(uint32_t channel) {
    const SerialOwner owner = entryOf(channel).owner;
    return owner == SERIAL_OWNER_NOBODY || owner == SERIAL_OWNER_BOOT_CONSOLE;
}

// --- Sockets as channels

enum SocketMode : uint32_t { SOCKET_MODE_NONE = 0, SOCKET_MODE_UDP = 1, SOCKET_MODE_TCP = 2 };

struct SocketSettings {
    uint32_t mode;
    uint16_t port;
};

SocketSettings socketSettingsOf(uint32_t channel) {
    constexpr uint32_t TYPE_OF_LAST = 12;
    const uint32_t type = channel == LAST_SOCKET_CHANNEL ? TYPE_OF_LAST : channel;
    const uint16_t count = paramDb_RecordCount(table_socketPort);
    for (uint16_t record = 0; record < count; record++) {
        if (paramDb_ReadField(socketPort_port, record) != type) continue;
        return {paramDb_ReadField(socketPort_mode, record),
                static_cast<uint16_t>(paramDb_ReadField(socketPort_tcpPort, record))};
    }
    return {SOCKET_MODE_NONE, 0};
}

DeviceObject* openSocketChannel(uint32_t channel) {
    const SocketSettings settings = socketSettingsOf(channel);
    const bool tcp = settings.mode == SOCKET_MODE_TCP;
    if (self.openSocket == nullptr || (!tcp && settings.mode != SOCKET_MODE_UDP)) return nullptr;
    Be32 address{};
    paramDb_ReadArray(dataPort_ownAddress, 0, std::span<uint8_t>(address.bytes));
    return self.openSocket(channel, tcp ? SOCKET_CHANNEL_TCP : SOCKET_CHANNEL_UDP, address,
                           settings.port);
}

// --- The list for programs outside

bool isJoinedFromOutside(uint32_t channel) {
    const SerialChannelEntry& entry = entryOf(channel);
    return entry.peer != SERIAL_CHANNEL_NONE && entry.owner >= FIRST_OUTSIDE_PORT &&
           entry.owner <= LAST_OUTSIDE_PORT;
}

// A joined port keeps its number and its socket, whatever becomes of the others.
SerialPortList periph_BuildPortList() {
    SerialPortList list;
    uint32_t takenIds = 0;
    for (uint32_t uart = 0; uart < UART_CHANNELS; uart++) {
        if (!isJoinedFromOutside(uart)) continue;
        const SerialChannelEntry& entry = entryOf(uart);
        list.slots[uart] = {entry.owner, entry.peer, socketSettingsOf(entry.peer).port};
        takenIds |= 1u << entry.owner;
    }
    uint32_t portId = FIRST_OUTSIDE_PORT;
    uint32_t socket = FIRST_SOCKET_CHANNEL;
    for (uint32_t uart = 0; uart < UART_CHANNELS; uart++) {
        auto& slot = list.slots[uart];
        if (!isFree(uart)) continue;
        for (; socket <= LAST_SOCKET_CHANNEL && slot.channel == SERIAL_CHANNEL_NONE; socket++) {
            const SocketSettings settings = socketSettingsOf(socket);
            if (!isFree(socket) || settings.mode != SOCKET_MODE_TCP) continue;
            while (takenIds >> portId & 1) portId++;
            slot = {.portId = portId++, .channel = socket, .value = settings.port};
        }
    }
    return list;
}

void tellListener() {
    if (self.portListener != nullptr) self.portListener(periph_BuildPortList());
}

// --- The table, in the network task

void periph_Release(uint32_t channel);

void releaseUnused(uint32_t channel) {
    const SerialChannelEntry& entry = entryOf(channel);
    if (entry.bridge == nullptr) return;
    const SerialOwnerOps* ops = entry.ops != nullptr ? entry.ops : entryOf(entry.peer).ops;
    if (ops->yields != nullptr && ops->yields(entry.bridge)) periph_Release(channel);
}

// Asked here, since others may have come between the wish and its turn.
bool mayTake(uint32_t channel, SerialOwner owner, const SerialOwnerOps& ops) {
    releaseUnused(channel);
    if (isFree(channel)) return true;
    if (!ops.refused) sysErr_FatalStop(owner | entryOf(channel).owner << 16);
    ops.refused();
    return false;
}

// False: the channel has no device.
bool periph_SetOwner(uint32_t channel, SerialOwner owner) {
    SerialChannelEntry& entry = entryOf(channel);
    if (owner > LAST_OWNER) sysErr_FatalStop(owner);
    if (entry.device == nullptr) entry.device = openSocketChannel(channel);
    if (entry.device == nullptr) {
        sysErr_Record(512, channel, owner);
        return false;
    }
    if (owner == SERIAL_OWNER_CONSOLE) self.consoleEchoes = true;
    dev_CancelRxCallback(entry.device);
    entry.owner = owner;
    return true;
}

void periph_Attach(uint32_t channel, SerialOwner owner, const SerialOwnerOps* ops) {
    if (!mayTake(channel, owner, *ops) || !periph_SetOwner(channel, owner)) return;
    SerialChannelEntry& entry = entryOf(channel);
    entry.ops = ops;
    entry.bridge = nullptr;
    if (const int result = ops->open(entry.device, owner)) {
        sysErr_FatalStop(static_cast<uintptr_t>(result), channel);
    }
    tellListener();
}

void attachBootConsole();

// What stands at the port next may know nothing of it, nor does what it has stopped concern that.
void endFlowControl(DeviceObject* device) {
    UartConfig config;
    dev_GetConfig(device, &config);
    if (config.flowControl == FLOW_CONTROL_NONE) return;
    config.flowControl = FLOW_CONTROL_NONE;
    dev_SetConfig(device, config);
}

void freeChannel(uint32_t channel) {
    entryOf(channel) = {.device = entryOf(channel).device};
    endFlowControl(entryOf(channel).device);
    if (channel == CONSOLE_CHANNEL) attachBootConsole();
}

void periph_Bridge(uint32_t first, uint32_t second, SerialOwner owner, const SerialOwnerOps* ops,
                   SerialBridge* bridge) {
    if (bridge == nullptr) sysErr_FatalStop();
    if (ops == nullptr || ops->openBridge == nullptr) sysErr_FatalStop(first);
    if (!mayTake(first, owner, *ops) || !mayTake(second, owner, *ops)) return;
    if (!periph_SetOwner(first, owner)) return;
    if (!periph_SetOwner(second, owner)) {
        freeChannel(first);
        return;
    }
    SerialChannelEntry& one = entryOf(first);
    SerialChannelEntry& other = entryOf(second);
    one = {one.device, ops, owner, bridge, second};
    other = {other.device, nullptr, owner, bridge, first};
    if (const int result = ops->openBridge(bridge, one.device, other.device)) {
        sysErr_FatalStop(static_cast<uintptr_t>(result), first);
    }
    tellListener();
}

void periph_Release(uint32_t channel) {
    if (!periph_ChannelBusy(channel)) return;
    const SerialChannelEntry entry = entryOf(channel);
    dev_CancelRxCallback(entry.device);
    if (entry.bridge == nullptr) {
        entry.ops->close(entry.device);
    } else {
        const SerialChannelEntry peer = entryOf(entry.peer);
        dev_CancelRxCallback(peer.device);
        if (entry.ops != nullptr) {
            entry.ops->closeBridge(entry.bridge, entry.device, peer.device);
        } else {
            peer.ops->closeBridge(entry.bridge, peer.device, entry.device);
        }
        freeChannel(entry.peer);
    }
    freeChannel(channel);
    tellListener();
}

// Null: it belongs to somebody else by now.
DeviceObject* deviceOf(uint32_t channel, SerialOwner owner) {
    if (owner > LAST_OWNER) sysErr_FatalStop(owner);
    return entryOf(channel).owner == owner ? entryOf(channel).device : nullptr;
}

void periph_SetSpeed(uint32_t channel, SerialOwner owner, SerialSpeed speed,
                     void (*done)(uint32_t channel, SerialSpeed speed)) {
    DeviceObject* device = deviceOf(channel, owner);
    if (device == nullptr) return;
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = speed;
    dev_SetConfig(device, config);
    if (done != nullptr) done(channel, speed);
}

void periph_SetTxDelay(uint32_t channel, SerialOwner owner, uint16_t ms) {
    if (DeviceObject* device = deviceOf(channel, owner)) dev_SetTxDelay(device, ms);
}

// --- The boot console: a caret restarts the radio into the boot loader

void receiveOnConsole();

void onConsoleInput(uintptr_t) { osMsg_Call<receiveOnConsole>(TASK_ID_SISCM_LOW_LATENCY); }

void receiveOnConsole() {
    const SerialChannelEntry& console = entryOf(CONSOLE_CHANNEL);
    const bool hearsCaret = osClock_Milliseconds() > IGNORES_CARET_MS;
    while (console.owner == SERIAL_OWNER_BOOT_CONSOLE) {
        char input[20];
        const uint16_t count = dev_Read(console.device, input, sizeof input);
        if (count == 0) {
            dev_SetRxCallback(console.device, 1, 0, onConsoleInput);
            return;
        }
        for (uint16_t i = 0; i < count; i++) {
            if (input[i] == '^' && hearsCaret) {
                osTask_SetBootLoaderLetter('A');
                if (self.requestRestart != nullptr) self.requestRestart();
            } else if (self.consoleEchoes) {
                const char echo[] = {input[i], ' '};
                dev_Write(console.device, echo, sizeof echo);
            }
        }
    }
}

int openBootConsole(DeviceObject* device, SerialOwner) {
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = SERIAL_SPEED_19200;
    dev_SetConfig(device, config);
    dev_SetRxCallback(device, 1, 0, onConsoleInput);
    return 0;
}

constexpr SerialOwnerOps bootConsole = {
    .open = openBootConsole,
    .close = [](DeviceObject*) {},
};

void attachBootConsole() {
    periph_Attach(CONSOLE_CHANNEL, SERIAL_OWNER_BOOT_CONSOLE, &bootConsole);
}

// --- Types, as programs outside and the personality name ports

constexpr uint32_t NONE = SERIAL_CHANNEL_NONE;
constexpr uint32_t channelOfType[] = {0, 1, 2, NONE, 0, 5, 6, 7, 8, 9, NONE, 11, NONE};

struct ChannelType {
    uint32_t channel;
    uint32_t type;
};
constexpr ChannelType channelTypes[] = {{0, 4},   {1, 1},   {2, 2},   {3, 12},   {4, 12},
                                        {5, 5},   {6, 6},   {7, 7},   {8, 8},    {9, 9},
                                        {11, 11}, {12, 12}, {13, 12}, {NONE, 12}};

}  // namespace

void periph_InitChannels() {
    for (uint32_t port = 0; port < UART_CHANNELS; port++) {
        DeviceObject* device;
        if (!uart_OpenDevice(port, &device, port)) sysErr_FatalStop(1, port);
        self.channels[port].device = device;
    }
    for (uint32_t channel : {3, 4}) self.channels[channel].device = ringDev_Create(channel);
    for (uint32_t channel : {11, 12, 13}) self.channels[channel].device = fifoDev_Create(channel);
    self.channels[14].device = nullDev_Create(14);
    self.channels[15].device = msgDev_Create(15);
    attachBootConsole();
}

void periph_PostToLowLatency(uint32_t channel, SerialOwner owner, const SerialOwnerOps* ops) {
    osMsg_Call<periph_Attach>(TASK_ID_SISCM_LOW_LATENCY, channel, owner, ops);
}

void periph_PostBridge(uint32_t firstChannel, uint32_t secondChannel, SerialOwner owner,
                       const SerialOwnerOps* ops, SerialBridge* bridge) {
    osMsg_Call<periph_Bridge>(TASK_ID_SISCM_LOW_LATENCY, firstChannel, secondChannel, owner, ops,
                              bridge);
}

void periph_PostRelease(uint32_t channel) {
    osMsg_Call<periph_Release>(TASK_ID_SISCM_LOW_LATENCY, channel);
}

void periph_PostSetSpeed(uint32_t channel, SerialOwner owner, SerialSpeed speed,
                         void (*done)(uint32_t channel, SerialSpeed speed)) {
    osMsg_Call<periph_SetSpeed>(TASK_ID_SISCM_LOW_LATENCY, channel, owner, speed, done);
}

void periph_PostSetTxDelay(uint32_t channel, SerialOwner owner, uint16_t ms) {
    osMsg_Call<periph_SetTxDelay>(TASK_ID_SISCM_LOW_LATENCY, channel, owner, ms);
}

void periph_SyncLowLatency() {
    osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, [] {});
}

void periph_CallerLeft(uint32_t channel, bool isReplaced) {
    if (channel == SERIAL_CHANNEL_NONE) return;
    const SerialOwnerOps* ops = entryOf(channel).ops;
    if (ops != nullptr && ops->left != nullptr) ops->left(entryOf(channel).device, isReplaced);
}

bool periph_ChannelOwner(SerialOwner owner, uint32_t channel) {
    return channel != SERIAL_CHANNEL_NONE && entryOf(channel).owner == owner;
}

SerialOwner periph_ChannelOwnerId(uint32_t channel) { return entryOf(channel).owner; }
DeviceObject* periph_ChannelDevice(uint32_t channel) { return entryOf(channel).device; }
const SerialOwnerOps* periph_ChannelOps(uint32_t channel) { return entryOf(channel).ops; }
SerialBridge* periph_BridgeContext(uint32_t channel) { return entryOf(channel).bridge; }
void periph_OwnerCheck(uint32_t channel) { entryOf(channel); }
bool periph_IsSocket(uint32_t channel) {
    return channel >= FIRST_SOCKET_CHANNEL && channel <= LAST_SOCKET_CHANNEL;
}

bool periph_ChannelBusy(uint32_t channel) { return !isFree(channel); }

uint32_t periph_ChannelOfDevice(const DeviceObject* device) {
    uint32_t channel = 0;
    while (channel < SERIAL_CHANNEL_COUNT && self.channels[channel].device != device) channel++;
    return channel;
}

SerialChannelPair periph_FindOwnerChannels(SerialOwner owner) {
    if (owner > LAST_OWNER) sysErr_FatalStop(owner);
    SerialChannelPair pair{SERIAL_CHANNEL_NONE, SERIAL_CHANNEL_NONE};
    for (uint32_t channel = 0; channel < SERIAL_CHANNEL_COUNT; channel++) {
        if (self.channels[channel].owner != owner) continue;
        if (pair.first == SERIAL_CHANNEL_NONE) {
            pair.first = channel;
        } else {
            pair.second = channel;
        }
    }
    return pair;
}

DeviceObject* periph_ConsoleDevice() { return entryOf(CONSOLE_CHANNEL).device; }

uint32_t periph_MapType(uint32_t type) {
    if (type < std::size(channelOfType)) return channelOfType[type];
    sysErr_Record(513, type);  // from the personality, perhaps
    return SERIAL_CHANNEL_NONE;
}

uint32_t periph_MapOwnerToType(uint32_t channel) {
    for (const ChannelType& row : channelTypes) {
        if (row.channel == channel) return row.type;
    }
    sysErr_FatalStop(channel);
}

void periph_SetPortListener(void (*listener)(const SerialPortList& list)) {
    self.portListener = listener;
    tellListener();
}

void periph_SetSocketOpener(SocketChannelOpener open) { self.openSocket = open; }
void periph_SetRestartRequest(void (*request)()) { self.requestRestart = request; }
