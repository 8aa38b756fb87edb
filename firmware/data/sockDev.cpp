#include "data/sockDev.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "data/ipInterface.h"
#include "hal/serial/serialChannels.h"
#include "hal/serial/softDev.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t RING_SIZE = 1072;
constexpr uint8_t MOST_DEVICES = SERIAL_CHANNEL_COUNT;

enum SocketState : uint32_t {
    SOCKET_CREATED,
    SOCKET_OPENING,
    SOCKET_BINDING,
    SOCKET_LISTENING,
    SOCKET_READY,  // a stream: connected
    SOCKET_HANGING_UP,
    SOCKET_CLOSING,
};

struct SocketDevice : SoftDevice {
    SocketState state;
    uint32_t address;
    uint16_t port;
    SocketKind kind;
    pbuf* waiting;           // to be read
    uint16_t readOffset;     // into its first piece
    uint16_t taken;          // of a stream, for which the other side hasn't got new room yet
    ByteRing* sent;          // a stream: not acknowledged yet
    uint8_t listeningSlot;   // or the only one
    uint8_t connectionSlot;  // of a stream
    bool hasHadCaller;
    bool wasLeft;          // by its caller, and the device's user doesn't know it yet
    uint32_t peerAddress;  // who has sent the last datagram
    uint16_t peerPort;

    bool isStream() const { return kind == SOCK_KIND_TCP; }
    bool has(uint8_t slot) const { return slot == listeningSlot || slot == connectionSlot; }
    // Datagrams go to whoever has sent one, or to all.
    bool hasDestination() const { return kind != SOCK_KIND_UDP || peerPort != 0; }
};

constinit struct {
    bool registered;
    uint8_t client;
    SocketDevice* devices[MOST_DEVICES];
} self{};

SocketDevice& deviceOf(DeviceObject* device) { return static_cast<SocketDevice&>(*device); }

template <class Matches>
SocketDevice* findDevice(Matches matches) {
    for (SocketDevice* device : self.devices) {
        if (device && matches(*device)) return device;
    }
    return nullptr;
}

SocketDevice* deviceWithKey(uint32_t key) {
    return findDevice([key](const SocketDevice& device) { return device.context == key; });
}
SocketDevice* deviceWithSlot(uint8_t slot) {
    if (slot == SOCK_NO_SLOT) return nullptr;
    return findDevice([slot](const SocketDevice& device) { return device.has(slot); });
}

// --- What waits to be read, and the room to write: none while nobody would get it. The device's
// user may be a task that interrupts this one.

uint16_t waitingBytes(const SocketDevice& device) {
    const SchedulerLock lock;
    return device.waiting ? sock_BufferLength(device.waiting) - device.readOffset : 0;
}

uint16_t freeRoom(const SocketDevice& device) {
    if (device.state < SOCKET_READY || !device.hasDestination()) return 0;
    if (device.state > SOCKET_READY) return RING_SIZE;
    return static_cast<uint16_t>(baseLib_RingFreeSpace(device.sent));
}

void tellRoom(SocketDevice& device) { dev_TimedCallbackUpdate(&device.roomMade, freeRoom(device)); }

void dropReceived(SocketDevice& device) {
    const SchedulerLock lock;
    if (device.waiting) sock_FreeBuffer(device.waiting);
    device.waiting = nullptr;
    device.readOffset = 0;
}

void addReceived(SocketDevice& device, pbuf* buffer) {
    if (sock_BufferLength(buffer) == 0) {
        sock_FreeBuffer(buffer);
        return;
    }
    const SchedulerLock lock;
    if (device.waiting && sock_BufferLength(device.waiting) + buffer->tot_len > UINT16_MAX) {
        sysErr_Record(153, device.context);  // datagrams that nobody reads
        sock_FreeBuffer(buffer);
        return;
    }
    if (device.waiting) {
        sock_BufferConcat(device.waiting, buffer);
    } else {
        device.waiting = buffer;
    }
    dev_TimedCallbackUpdate(&device.received, waitingBytes(device));
}

// --- Closing

void onClosed(uint8_t slot);
void closeSlot(uint8_t slot) {
    if (slot == SOCK_NO_SLOT) return;
    sock_CloseNotify(
        slot, [](const SocketDone& event) { osMsg_Call<onClosed>(TASK_ID_PERS, event.slot); });
}

// Some devices are no channels.
void tellUser(SocketDevice& device, bool isReplaced) {
    device.wasLeft = false;
    periph_CallerLeft(periph_ChannelOfDevice(&device), isReplaced);
}
void onLeft(uint32_t key) {
    SocketDevice* device = deviceWithKey(key);
    if (device && device->wasLeft && waitingBytes(*device) == 0) tellUser(*device, false);
}
uintptr_t postLeft(uintptr_t key) {
    osMsg_Call<onLeft>(TASK_ID_PERS, static_cast<uint32_t>(key));
    return 0;
}

void hangUp(SocketDevice& device) {
    if (device.state != SOCKET_READY) return;
    device.state = SOCKET_HANGING_UP;
    closeSlot(device.connectionSlot);
    device.wasLeft = true;
    osTask_PostWhenIdle(postLeft, device.context);  // behind what he has said last
}

void deleteDevice(SocketDevice& device) {
    *std::find(std::begin(self.devices), std::end(self.devices), &device) = nullptr;
    dropReceived(device);
    softDev_DeleteCallbacks(&device);
    baseLib_RingFree(device.sent);
    osHeap_Free(&device);
}

void onClosed(uint8_t slot) {
    SocketDevice* device = deviceWithSlot(slot);
    if (!device) return;
    if (slot == device->connectionSlot) {
        device->connectionSlot = SOCK_NO_SLOT;
    } else {
        device->listeningSlot = SOCK_NO_SLOT;
    }
    if (device->state == SOCKET_HANGING_UP) {
        device->state = SOCKET_LISTENING;
    } else if (device->state == SOCKET_CLOSING && device->listeningSlot == SOCK_NO_SLOT &&
               device->connectionSlot == SOCK_NO_SLOT) {
        deleteDevice(*device);
    }
}

// --- What the socket layer reports, in PERS

// The device can't be reached: it stays, as a cable that leads nowhere.
void giveUp(SocketDevice& device, uint32_t result) {
    sysErr_Record(154, device.context, result);
    device.state = SOCKET_CREATED;
}

void onOpened(SocketOpened event) {
    SocketDevice* device = deviceWithKey(event.tag);
    if (!device) sysErr_FatalStop(event.tag, event.slot);
    device->listeningSlot = event.slot;
    if (device->state == SOCKET_CLOSING) {
        if (event.slot == SOCK_NO_SLOT) {
            deleteDevice(*device);
        } else {
            closeSlot(event.slot);
        }
    } else if (event.result != SOCK_OK) {
        giveUp(*device, event.result);
    } else {
        device->state = SOCKET_BINDING;
        const bool sendsOnly = device->kind == SOCK_KIND_UDPLITE;  // its address is the far end's
        sock_Bind({event.slot, sendsOnly ? 0 : device->address, device->port});
    }
}

void onBound(SocketBound event) {
    SocketDevice* device = deviceWithSlot(event.slot);
    if (!device || device->state != SOCKET_BINDING) return;
    if (event.result != SOCK_OK) {
        giveUp(*device, event.result);
    } else if (device->isStream()) {
        device->state = SOCKET_LISTENING;
        sock_Listen(event.slot);
    } else {
        device->state = SOCKET_READY;
        tellRoom(*device);
    }
}

void onAccepted(uint8_t listeningSlot, uint8_t slot) {
    SocketDevice* device = deviceWithSlot(listeningSlot);
    if (!device || device->state == SOCKET_CLOSING) {
        sock_Close(slot);
        return;
    }
    if (device->state == SOCKET_READY) {  // the newest caller wins
        device->state = SOCKET_HANGING_UP;
        sock_Close(device->connectionSlot);
    }
    if (std::exchange(device->hasHadCaller, true)) tellUser(*device, true);
    const SchedulerLock lock;
    device->connectionSlot = slot;
    dropReceived(*device);
    device->taken = 0;
    baseLib_RingClear(device->sent);
    device->state = SOCKET_READY;
    tellRoom(*device);
}

void onReceived(SocketReceived event) {
    SocketDevice* device = deviceWithSlot(event.slot);
    if (!event.buffer) {  // the other side has hung up
        if (device) hangUp(*device);
        return;
    }
    if (!device) {
        sock_FreeBuffer(event.buffer);
        sysErr_Record(152, event.slot);
        return;
    }
    device->peerAddress = event.address;
    device->peerPort = event.port;
    if (!device->isStream()) tellRoom(*device);
    addReceived(*device, event.buffer);
}

void onSent(uint8_t slot, uint16_t length) {
    SocketDevice* device = deviceWithSlot(slot);
    if (!device || device->state != SOCKET_READY) return;
    ByteRing& ring = *device->sent;
    ring.readIndex = (ring.readIndex + length) % ring.size;
    tellRoom(*device);
}

void onFailure(uint8_t slot, SocketResult result) {
    SocketDevice* device = deviceWithSlot(slot);
    if (!device || result == SOCK_OK) return;
    const bool isUsual = result >= SOCK_ERR_ABORTED && result <= SOCK_ERR_NOT_CONNECTED;
    if (!isUsual) sysErr_Record(155, slot, result);
    if (device->isStream()) hangUp(*device);
}

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { osMsg_Call<onOpened>(TASK_ID_PERS, event); },
    .onBound = [](const SocketBound& event) { osMsg_Call<onBound>(TASK_ID_PERS, event); },
    .onSendDone =
        [](const SocketDone& event) {
            osMsg_Call<onFailure>(TASK_ID_PERS, event.slot, event.result);
        },
    .onWriteDone = [](uint8_t slot, uint16_t,
                      SocketResult result) { osMsg_Call<onFailure>(TASK_ID_PERS, slot, result); },
    .onAccepted = [](uint8_t listeningSlot,
                     uint8_t slot) { osMsg_Call<onAccepted>(TASK_ID_PERS, listeningSlot, slot); },
    .onSent = [](uint8_t slot, uint16_t length) { osMsg_Call<onSent>(TASK_ID_PERS, slot, length); },
    .onReceived = [](const SocketReceived& event) { osMsg_Call<onReceived>(TASK_ID_PERS, event); },
    .onError =
        [](const SocketDone& event) {
            osMsg_Call<onFailure>(TASK_ID_PERS, event.slot, event.result);
        },
};

// --- The device's operations

uint16_t rxAvailable(DeviceObject* device) { return waitingBytes(deviceOf(device)); }
uint16_t txFree(DeviceObject* device) { return freeRoom(deviceOf(device)); }

void openWindow(uint32_t key) {
    SocketDevice* device = deviceWithKey(key);
    if (!device) return;
    const SchedulerLock lock;
    const uint16_t taken = std::exchange(device->taken, 0);
    if (taken > 0 && device->state == SOCKET_READY) sock_TcpRecved(device->connectionSlot, taken);
    if (device->wasLeft) osTask_PostWhenIdle(postLeft, key);
}

// One message for all that is read in one go: many read a byte at a time.
void letMoreCome(SocketDevice& device, uint16_t count) {
    if (count == 0 || !device.isStream()) return;
    const bool isAsked = device.taken > 0;
    device.taken += count;
    if (!isAsked) osMsg_Call<openWindow>(TASK_ID_PERS, device.context);
}

uint32_t flushRx(DeviceObject* device) {
    const SchedulerLock lock;
    const uint16_t dropped = waitingBytes(deviceOf(device));
    dropReceived(deviceOf(device));
    letMoreCome(deviceOf(device), dropped);
    return dropped;
}

uint16_t read(DeviceObject* handle, void* buffer, uint32_t length) {
    SocketDevice& device = deviceOf(handle);
    if (length == 0) sysErr_FatalStop(device.context);
    const SchedulerLock lock;
    const auto count = static_cast<uint16_t>(std::min<uint32_t>(waitingBytes(device), length));
    if (count == 0) return 0;
    sock_BufferConsume(&device.waiting, buffer, count, &device.readOffset);
    letMoreCome(device, count);
    return count;
}

// The ring keeps the bytes until the network task has copied them, and longer.
uint16_t writeStream(SocketDevice& device, const void* data, uint32_t length) {
    const SchedulerLock lock;
    if (device.state != SOCKET_READY) return static_cast<uint16_t>(length);
    if (freeRoom(device) < length) return 0;
    const ByteRing& ring = *device.sent;
    const uint32_t start = ring.writeIndex;
    baseLib_RingWrite(device.sent, data, length);
    const uint32_t first = std::min(length, ring.size - start);
    sock_TcpWrite(device.connectionSlot, ring.data + start, static_cast<uint16_t>(first));
    if (first < length) {
        sock_TcpWrite(device.connectionSlot, ring.data, static_cast<uint16_t>(length - first));
    }
    return static_cast<uint16_t>(length);
}

uint16_t writeDatagram(SocketDevice& device, const void* data, uint32_t length) {
    if (device.state != SOCKET_READY || !device.hasDestination()) return 0;
    SocketDatagram datagram = {device.listeningSlot, nullptr, device.peerAddress, device.peerPort};
    if (device.kind == SOCK_KIND_UDPLITE) {
        datagram.address = device.address | 0xFF;
        datagram.port = device.port;
    }
    const auto size = static_cast<uint16_t>(length);
    datagram.buffer = sock_AllocBuffer(size);
    if (!datagram.buffer) sysErr_FatalStop(size);
    const uint16_t copied = sock_CopyToBuffer(datagram.buffer, data, size);
    if (copied != size) sysErr_FatalStop(copied, size);
    sock_SendTo(datagram);
    return size;
}

uint16_t write(DeviceObject* handle, const void* data, uint32_t length) {
    SocketDevice& device = deviceOf(handle);
    return device.isStream() ? writeStream(device, data, length)
                             : writeDatagram(device, data, length);
}

uintptr_t context(DeviceObject* device) { return device->context; }

void close(DeviceObject* handle) {
    SocketDevice& device = deviceOf(handle);
    const SocketState before = device.state;
    device.state = SOCKET_CLOSING;
    if (before == SOCKET_OPENING) return;  // closed as soon as it is open
    if (device.listeningSlot == SOCK_NO_SLOT) {
        deleteDevice(device);
        return;
    }
    if (before == SOCKET_READY) closeSlot(device.connectionSlot);
    closeSlot(device.listeningSlot);
}

constexpr DeviceOps operations = {
    .rxAvailable = rxAvailable,
    .txFree = txFree,
    .flushRx = flushRx,
    .read = read,
    .write = write,
    .cancelRxCallback = softDev_CancelRxCallback,
    .setRxCallback = softDev_SetRxCallback,
    .setTxCallback = softDev_SetTxCallback,
    .context = context,
    .close = close,
};

DeviceObject* openChannel(uint32_t channel, SocketChannelKind kind, uint32_t address,
                          uint16_t port) {
    return sockDev_Open(channel, static_cast<SocketKind>(kind), address, port);
}

}  // namespace

void sockDev_Register() {
    if (self.registered) sysErr_FatalStop();
    self.client = sock_RegisterClient(callbacks);
    if (self.client == SOCK_NO_CLIENT) sysErr_FatalStop(self.client);
    self.registered = true;
    periph_SetSocketOpener(openChannel);
}

DeviceObject* sockDev_Open(uint32_t key, SocketKind kind, uint32_t address, uint16_t port) {
    if (!self.registered || deviceWithKey(key) || kind == SOCK_KIND_UDP_NOCHECKSUM ||
        kind >= SOCK_KIND_FREE) {
        sysErr_FatalStop(key, kind);
    }
    SocketDevice** place = std::find(std::begin(self.devices), std::end(self.devices), nullptr);
    if (place == std::end(self.devices)) sysErr_FatalStop(key, MOST_DEVICES);
    auto* device = osHeap_New<SocketDevice>();
    softDev_Init(device, key, &operations, RING_SIZE);
    device->state = SOCKET_OPENING;
    device->address = address;
    device->port = port;
    device->kind = kind;
    device->sent = baseLib_RingNew(RING_SIZE);
    device->listeningSlot = device->connectionSlot = SOCK_NO_SLOT;
    *place = device;
    sock_Open({self.client, static_cast<uint8_t>(key), kind});
    return device;
}

bool sockDev_HasCaller(const DeviceObject* device) {
    return static_cast<const SocketDevice*>(device)->state == SOCKET_READY;
}
