#include "hal/serial/fifoDev.h"

#include <algorithm>
#include <cstring>

#include "hal/serial/softDev.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t FIFO_SIZE = 600;
constexpr uint16_t LEAST_ROOM_TO_PRODUCE = 200;

// The server works in place, perhaps for long. What it has in hand doesn't move meanwhile, and the
// device's user needn't wait for it.
struct InPlaceFifo {
    uint8_t bytes[FIFO_SIZE];
    uint16_t readAt;
    uint16_t used;
};

uint16_t roomOf(const InPlaceFifo& fifo) { return static_cast<uint16_t>(FIFO_SIZE - fifo.used); }

struct Piece {
    uint8_t* bytes;
    uint16_t size;
};

Piece nextToRead(InPlaceFifo& fifo) {
    const int untilEnd = FIFO_SIZE - fifo.readAt;
    return {fifo.bytes + fifo.readAt, static_cast<uint16_t>(std::min<int>(fifo.used, untilEnd))};
}

Piece nextToWrite(InPlaceFifo& fifo) {
    const int writeAt = (fifo.readAt + fifo.used) % FIFO_SIZE;
    const int untilEnd = FIFO_SIZE - writeAt;
    return {fifo.bytes + writeAt, static_cast<uint16_t>(std::min<int>(roomOf(fifo), untilEnd))};
}

void wasRead(InPlaceFifo& fifo, uint32_t count) {
    if (count > fifo.used) sysErr_FatalStop(count, fifo.used);
    fifo.readAt = static_cast<uint16_t>((fifo.readAt + count) % FIFO_SIZE);
    fifo.used = static_cast<uint16_t>(fifo.used - count);
}

void wasWritten(InPlaceFifo& fifo, uint32_t count) {
    if (count > roomOf(fifo)) sysErr_FatalStop(count, roomOf(fifo));
    fifo.used = static_cast<uint16_t>(fifo.used + count);
}

enum FifoEvent : uint32_t { FIFO_ROOM_MADE = 1, FIFO_WAIT_CANCELLED = 2 };

struct FifoDevice : SoftDevice {  // its room is that to the server
    InPlaceFifo toServer;
    InPlaceFifo toUser;
    KernelFlags events;  // for a user who waits to write
    FifoProduce produce;
    FifoReceive receive;
    uintptr_t argument;
    TaskId server;      // TASK_ID_NONE before the first attachment
    bool produceAsked;  // the server has room in hand
    bool receiveAsked;  // the server has data in hand
};

FifoDevice& fifoOf(DeviceObject* device) { return static_cast<FifoDevice&>(*device); }

// --- The server's task

void fifoDev_ServerFill(FifoDevice* device) {
    if (device->produce == nullptr || device->produceAsked) return;
    if (roomOf(device->toUser) < LEAST_ROOM_TO_PRODUCE) return;  // the reader asks again
    device->produceAsked = true;
    const Piece room = nextToWrite(device->toUser);
    device->produce(device, device->argument, room.bytes, room.size);
}

void fifoDev_ServerConsume(FifoDevice* device) {
    if (device->receive == nullptr || device->receiveAsked || device->toServer.used == 0) return;
    device->receiveAsked = true;
    const Piece data = nextToRead(device->toServer);
    device->receive(device, device->argument, data.size, data.bytes);
}

// --- The user's side

// The server is the far end, and never its own user.
void checkUser(const FifoDevice& device) {
    if (osTask_CurrentId() == device.server) sysErr_FatalStop(device.server, device.context);
}

uint16_t rxAvailable(DeviceObject* device) { return fifoOf(device).toUser.used; }
uint16_t txFree(DeviceObject* device) { return roomOf(fifoOf(device).toServer); }

void askForMore(FifoDevice& device) {
    if (device.produce == nullptr || device.produceAsked) return;
    if (roomOf(device.toUser) < LEAST_ROOM_TO_PRODUCE) return;
    osMsg_Call<fifoDev_ServerFill>(device.server, &device);
}

uint32_t flushRx(DeviceObject* device) {
    const SchedulerLock lock;
    FifoDevice& fifo = fifoOf(device);
    const uint32_t dropped = fifo.toUser.used;
    wasRead(fifo.toUser, dropped);
    askForMore(fifo);
    return dropped;
}

uint16_t read(DeviceObject* device, void* buffer, uint32_t length) {
    FifoDevice& fifo = fifoOf(device);
    if (fifo.produce == nullptr && fifo.toUser.used == 0) return 0;
    checkUser(fifo);
    const SchedulerLock lock;
    uint32_t taken = 0;
    while (taken < length && fifo.toUser.used > 0) {
        const Piece data = nextToRead(fifo.toUser);
        const uint32_t count = std::min<uint32_t>(data.size, length - taken);
        memcpy(static_cast<uint8_t*>(buffer) + taken, data.bytes, count);
        wasRead(fifo.toUser, count);
        taken += count;
    }
    askForMore(fifo);
    return static_cast<uint16_t>(taken);
}

uint16_t write(DeviceObject* device, const void* data, uint32_t length) {
    FifoDevice& fifo = fifoOf(device);
    if (fifo.receive == nullptr) return static_cast<uint16_t>(length);
    checkUser(fifo);
    const SchedulerLock lock;
    uint32_t taken = 0;
    while (taken < length && roomOf(fifo.toServer) > 0) {
        const Piece room = nextToWrite(fifo.toServer);
        const uint32_t count = std::min<uint32_t>(room.size, length - taken);
        memcpy(room.bytes, static_cast<const uint8_t*>(data) + taken, count);
        wasWritten(fifo.toServer, count);
        taken += count;
    }
    if (taken > 0 && !fifo.receiveAsked) osMsg_Call<fifoDev_ServerConsume>(fifo.server, &fifo);
    return static_cast<uint16_t>(taken);
}

uint16_t writeBlocking(DeviceObject* device, const void* data, uint32_t length) {
    FifoDevice& fifo = fifoOf(device);
    cyg_flag_maskbits(&fifo.events, 0);
    for (uint32_t done = 0;;) {
        cyg_flag_maskbits(&fifo.events, ~uint32_t{FIFO_ROOM_MADE});
        done += write(device, static_cast<const uint8_t*>(data) + done, length - done);
        if (done == length) return static_cast<uint16_t>(done);
        const uint32_t events =
            cyg_flag_wait(&fifo.events, FIFO_ROOM_MADE | FIFO_WAIT_CANCELLED, CYG_FLAG_WAITMODE_OR);
        if (events & FIFO_WAIT_CANCELLED) return static_cast<uint16_t>(done);
    }
}

void cancelWaits(DeviceObject* device) {
    cyg_flag_setbits(&fifoOf(device).events, FIFO_WAIT_CANCELLED);
}

// Behind whatever has been posted to a task with the device as its argument.
void freeIn(TaskId task, DeviceObject* device) {
    device->tag = 0;
    if (task == TASK_ID_NONE) {
        osHeap_Free(device);
    } else {
        osMsg_Call<osHeap_Free>(task, static_cast<void*>(device));
    }
}

void close(DeviceObject* device) {
    FifoDevice& fifo = fifoOf(device);
    fifo.produce = nullptr;
    fifo.receive = nullptr;
    softDev_DeleteCallbacks(&fifo);
    freeIn(fifo.server, device);
}

constexpr DeviceOps fifoOps = {
    .rxAvailable = rxAvailable,
    .txFree = txFree,
    .flushRx = flushRx,
    .read = read,
    .write = write,
    .cancelRxCallback = softDev_CancelRxCallback,
    .setRxCallback = softDev_SetRxCallback,
    .setTxCallback = softDev_SetTxCallback,
    .close = close,
    .writeBlocking = writeBlocking,
    .cancelWaits = cancelWaits,
};

// --- The message device

struct MessageDevice : DeviceObject {
    MessageDeviceHandler handler;
    uintptr_t argument;
    TaskId task;  // the handler's; TASK_ID_NONE without one
};

struct Message {
    uint32_t length;
    uint8_t bytes[MESSAGE_DEVICE_LONGEST];
};

MessageDevice& messageDeviceOf(DeviceObject* device) {
    return static_cast<MessageDevice&>(*device);
}

void deliver(MessageDevice* device, Message* message) {
    if (device->handler != nullptr) {
        device->handler(device, device->argument, message->length, message->bytes);
    }
    osHeap_Free(message);
}

uint16_t writeMessages(DeviceObject* device, const void* data, uint32_t length) {
    MessageDevice& target = messageDeviceOf(device);
    if (target.handler == nullptr) return static_cast<uint16_t>(length);
    const auto* bytes = static_cast<const uint8_t*>(data);
    for (uint32_t done = 0; done < length;) {
        auto* message = osHeap_New<Message>();
        message->length = std::min(length - done, MESSAGE_DEVICE_LONGEST);
        memcpy(message->bytes, bytes + done, message->length);
        done += message->length;
        osMsg_Call<deliver>(target.task, &target, message);
    }
    return static_cast<uint16_t>(length);
}

void closeMessageDevice(DeviceObject* device) {
    messageDeviceOf(device).handler = nullptr;
    freeIn(messageDeviceOf(device).task, device);
}

constexpr DeviceOps messageOps = {
    .cancelRxCallback = [](DeviceObject*) {},
    .close = closeMessageDevice,
    .writeBlocking = writeMessages,
};

}  // namespace

DeviceObject* fifoDev_Create(uintptr_t context) {
    auto* device = osHeap_New<FifoDevice>();
    softDev_Init(device, context, &fifoOps, FIFO_SIZE);
    device->server = TASK_ID_NONE;
    cyg_flag_init(&device->events);
    return device;
}

void fifoDev_Attach(DeviceObject* device, uintptr_t argument, FifoProduce produce,
                    FifoReceive receive) {
    if (device == nullptr) sysErr_FatalStop();
    FifoDevice& fifo = fifoOf(device);
    if (fifo.server == TASK_ID_NONE) fifo.server = osTask_CurrentId();
    osTask_AssertCurrent(fifo.server);
    {
        const SchedulerLock lock;
        fifo.produce = produce;
        fifo.receive = receive;
        fifo.argument = argument;
        // What the server had in hand is void, and so is what was meant for the former far end.
        fifo.produceAsked = fifo.receiveAsked = false;
        wasRead(fifo.toServer, fifo.toServer.used);
    }
    cyg_flag_setbits(&fifo.events, FIFO_ROOM_MADE);
    dev_TimedCallbackUpdate(&fifo.roomMade, txFree(&fifo));
    fifoDev_ServerFill(&fifo);
}

void fifoDev_ServerProduced(DeviceObject* device, uint32_t count) {
    FifoDevice& fifo = fifoOf(device);
    osTask_AssertCurrent(fifo.server);
    if (!fifo.produceAsked) return;  // asked for before the present attachment
    {
        const SchedulerLock lock;
        wasWritten(fifo.toUser, count);
        fifo.produceAsked = false;
    }
    if (count == 0) return;
    dev_TimedCallbackUpdate(&fifo.received, rxAvailable(device));
    osMsg_Call<fifoDev_ServerFill>(fifo.server, &fifo);
}

void fifoDev_ServerConsumed(DeviceObject* device, uint32_t count) {
    FifoDevice& fifo = fifoOf(device);
    osTask_AssertCurrent(fifo.server);
    if (!fifo.receiveAsked) return;  // handed over before the present attachment
    {
        const SchedulerLock lock;
        wasRead(fifo.toServer, count);
        fifo.receiveAsked = false;
    }
    cyg_flag_setbits(&fifo.events, FIFO_ROOM_MADE);
    dev_TimedCallbackUpdate(&fifo.roomMade, txFree(device));
    if (fifo.toServer.used > 0) osMsg_Call<fifoDev_ServerConsume>(fifo.server, &fifo);
}

DeviceObject* msgDev_Create(uintptr_t context) {
    auto* device = osHeap_New<MessageDevice>();
    dev_Init(device, context, &messageOps);
    device->task = TASK_ID_NONE;
    return device;
}

void msgDev_Attach(DeviceObject* device, uintptr_t argument, MessageDeviceHandler handler) {
    if (device == nullptr) sysErr_FatalStop();
    const SchedulerLock lock;
    MessageDevice& target = messageDeviceOf(device);
    target.handler = handler;
    target.argument = argument;
    target.task = osTask_CurrentId();
}
