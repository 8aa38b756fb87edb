#include "hal/serial/uart.h"

#include <algorithm>
#include <iterator>

#include "hal/board/ioLine.h"
#include "hal/serial/serialInterrupt.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "platform/hw.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t RX_SIZE = 600;
constexpr uint16_t TX_SIZE = 1200;
constexpr uint16_t TX_START_WITHOUT_DELAY = 1180;
constexpr uint32_t MOST_AWAITED =
    536;  // a reader of more takes it in parts, before the ring is full

// When the other side is stopped, by the room left, and let go on, by what still waits.
constexpr uint16_t XOFF_ROOM = 256;
constexpr uint16_t XON_COUNT = 344;
constexpr uint16_t RTS_OFF_ROOM = 35;
constexpr uint16_t RTS_ON_COUNT = 10;

// How much goes to the transmitter at once: when it is empty, and when it has room again. Where the
// other side may stop us, it has to store what is on its way.
struct Bursts {
    uint16_t start;
    uint16_t refill;
};
constexpr Bursts FREE_BURSTS = {254, 127};
constexpr Bursts STOPPABLE_BURSTS = {14, 1};

enum UartEvent : uint32_t {
    UART_TX_ROOM = 1,
    UART_RX_DATA = 2,
    UART_WRITER_CANCELLED = 4,
    UART_READER_CANCELLED = 8,
};

struct UartPort : DeviceObject {
    uint32_t channel;  // of the serial block
    bool open;
    UartConfig config;

    uint8_t rxRing[RX_SIZE];
    DeviceCallback rxCallback;
    uint16_t rxLevel;
    SoftTimer* rxTimer;
    uint16_t readerWants;  // 0: nobody waits
    bool otherSideStopped;

    ByteRing tx;
    uint8_t txRing[TX_SIZE + 1];
    DeviceCallback txCallback;
    uint16_t txLevel;
    uint16_t txDelayMs;  // for the next burst of writes only
    SoftTimer* txDelayTimer;
    uint32_t writerWants;  // 0: nobody waits
    bool txBusy;
    bool stopped;  // by the other side

    uint32_t ctsLine;
    uint32_t rtsLine;
    KernelFlags events;
};

constinit struct {
    UartPort ports[3] = {{.channel = 2}, {.channel = 0}, {.channel = 1}};
    uint32_t ctsLine = IO_LINE_NONE;
    uint32_t rtsLine = IO_LINE_NONE;
} self{};

UartPort& portOf(DeviceObject* device) { return static_cast<UartPort&>(*device); }

void send(const UartPort& port, uint8_t byte) {
    hw_Write32(serBlk_channels[port.channel].data, byte);
}

// Either callback runs once, outside any task.
void callBack(const UartPort& port, DeviceCallback& callback, TaskId identity) {
    const DeviceCallback function = callback;
    callback = nullptr;
    const PseudoTask pseudoTask(identity);
    function(port.context);
}

// --- Sending

bool isAllSent(const UartPort& port) { return baseLib_RingIsEmpty(&port.tx) && !port.txBusy; }

bool isRoomReached(const UartPort& port) {
    if (port.txLevel == DEVICE_WHEN_ALL_SENT) return isAllSent(port);
    return baseLib_RingFreeSpace(&port.tx) >= port.txLevel;
}

void pump(UartPort& port, uint16_t most) {
    if (!baseLib_RingIsEmpty(&port.tx)) {
        if (port.stopped) return;
        uint8_t burst[FREE_BURSTS.start];
        const size_t count = baseLib_RingRead(&port.tx, burst, most);
        port.txBusy = true;
        for (size_t i = 0; i < count; i++) send(port, burst[i]);
    }
    const size_t room = baseLib_RingFreeSpace(&port.tx);
    if (port.writerWants != 0 && (room == TX_SIZE || room >= port.writerWants)) {
        port.writerWants = 0;
        cyg_flag_setbits(&port.events, UART_TX_ROOM);
    } else if (port.txCallback != nullptr && isRoomReached(port)) {
        callBack(port, port.txCallback, TASK_ID_UART_WRITE);
    }
}

Bursts burstsOf(const UartPort& port) {
    return port.config.flowControl == FLOW_CONTROL_NONE ? FREE_BURSTS : STOPPABLE_BURSTS;
}

void startSending(UartPort& port) {
    if (!port.txBusy && !baseLib_RingIsEmpty(&port.tx)) pump(port, burstsOf(port).start);
}

void onTxDelayOver(const uintptr_t* number) {
    UartPort& port = self.ports[*number];
    port.txDelayMs = 0;
    startSending(port);
}

uint16_t uart_Write(DeviceObject* device, const void* data, uint32_t length) {
    UartPort& port = portOf(device);
    if (length > TX_SIZE) sysErr_FatalStop(length, TX_SIZE);
    const SchedulerLock lock;
    if (length == 0 || length > baseLib_RingFreeSpace(&port.tx)) return 0;
    baseLib_RingWrite(&port.tx, data, length);
    if (baseLib_RingUsed(&port.tx) > TX_START_WITHOUT_DELAY && port.txDelayMs != 0) {
        port.txDelayMs = 0;
        osTimer_Stop(port.txDelayTimer);
    }
    if (port.txDelayMs == 0) {
        startSending(port);
    } else if (!osTimer_IsRunning(port.txDelayTimer)) {
        osTimer_Start(port.txDelayTimer, port.txDelayMs);
    }
    return static_cast<uint16_t>(length);
}

uint16_t uart_WriteBlocking(DeviceObject* device, const void* data, uint32_t length) {
    UartPort& port = portOf(device);
    if (port.writerWants != 0) sysErr_FatalStop(port.writerWants, length);
    const auto* bytes = static_cast<const uint8_t*>(data);
    cyg_flag_maskbits(&port.events, ~uint32_t{UART_WRITER_CANCELLED});
    uint32_t queued = 0;
    while (queued < length) {
        {
            const SchedulerLock lock;
            cyg_flag_maskbits(&port.events, ~uint32_t{UART_TX_ROOM});
            const size_t room = baseLib_RingFreeSpace(&port.tx);
            queued += uart_Write(&port, bytes + queued,
                                 static_cast<uint32_t>(std::min<size_t>(length - queued, room)));
            port.writerWants = length - queued;
        }
        if (port.writerWants == 0) break;
        const uint32_t events =
            cyg_flag_wait(&port.events, UART_TX_ROOM | UART_WRITER_CANCELLED, CYG_FLAG_WAITMODE_OR);
        if (events & UART_WRITER_CANCELLED) break;
    }
    return static_cast<uint16_t>(queued);
}

uint16_t uart_TxFree(DeviceObject* device) {
    const SchedulerLock lock;
    return static_cast<uint16_t>(baseLib_RingFreeSpace(&portOf(device).tx));
}

void uart_SetTxCallback(DeviceObject* device, uint16_t level, DeviceCallback callback) {
    UartPort& port = portOf(device);
    if (callback == nullptr) return;
    if (level == 0) sysErr_Record(242);
    const SchedulerLock lock;
    port.txCallback = callback;
    port.txLevel = level;
    if (!isRoomReached(port)) return;
    port.txCallback = nullptr;
    callback(port.context);
}

void uart_SetTxDelay(DeviceObject* device, uint16_t ms) {
    UartPort& port = portOf(device);
    port.config.txDelayMs = port.txDelayMs = ms;
}

// --- Flow control

void driveRts(UartPort& port, bool active) {
    if (port.rtsLine == IO_LINE_NONE || ioLine_Drive(port.rtsLine, active) == IO_LINE_OK) return;
    sysErr_Record(1246, port.rtsLine);
    port.rtsLine = IO_LINE_NONE;  // the board has no such output: the other side can't be stopped
}

void letOtherSideSend(UartPort& port) {
    port.otherSideStopped = false;
    if (port.config.flowControl == FLOW_CONTROL_XON_XOFF) send(port, port.config.xon);
    if (port.config.flowControl == FLOW_CONTROL_RTS_CTS) driveRts(port, true);
}

void stopOtherSide(UartPort& port) {
    port.otherSideStopped = true;
    if (port.config.flowControl == FLOW_CONTROL_XON_XOFF) send(port, port.config.xoff);
    if (port.config.flowControl == FLOW_CONTROL_RTS_CTS) driveRts(port, false);
}

void stopOtherSideInTime(UartPort& port, uint32_t waiting) {
    if (port.config.flowControl == FLOW_CONTROL_NONE || port.otherSideStopped) return;
    const bool software = port.config.flowControl == FLOW_CONTROL_XON_XOFF;
    if (RX_SIZE - waiting <= (software ? XOFF_ROOM : RTS_OFF_ROOM)) stopOtherSide(port);
}

void goOnReceiving(UartPort& port) {
    const SchedulerLock lock;
    const bool software = port.config.flowControl == FLOW_CONTROL_XON_XOFF;
    if (port.otherSideStopped &&
        serBlk_ChannelCount(port.channel) <= (software ? XON_COUNT : RTS_ON_COUNT)) {
        letOtherSideSend(port);
    }
}

void onCtsChanged(uint32_t line, bool active) {
    for (UartPort& port : self.ports) {
        if (port.config.flowControl != FLOW_CONTROL_RTS_CTS || port.ctsLine != line) continue;
        port.stopped = !active;
        if (active) startSending(port);
    }
}

// What the port can do of what is asked.
FlowControl possibleFlowControl(UartPort& port, const UartConfig& wanted) {
    if (wanted.flowControl == FLOW_CONTROL_XON_XOFF) return FLOW_CONTROL_XON_XOFF;
    if (wanted.flowControl != FLOW_CONTROL_RTS_CTS) return FLOW_CONTROL_NONE;
    if (wanted.speed == SERIAL_SPEED_460800 || self.ctsLine == IO_LINE_NONE ||
        self.rtsLine == IO_LINE_NONE ||
        ioLine_SetCallback(self.ctsLine, onCtsChanged) != IO_LINE_OK) {
        sysErr_Record(1245, wanted.speed, self.ctsLine);
        return FLOW_CONTROL_NONE;
    }
    port.ctsLine = self.ctsLine;
    port.rtsLine = self.rtsLine;
    return FLOW_CONTROL_RTS_CTS;
}

bool usesSameXonXoff(const UartConfig& before, const UartConfig& wanted) {
    return before.flowControl == FLOW_CONTROL_XON_XOFF &&
           wanted.flowControl == FLOW_CONTROL_XON_XOFF && before.xon == wanted.xon &&
           before.xoff == wanted.xoff;
}

void setFlowControl(UartPort& port, const UartConfig& wanted) {
    if (usesSameXonXoff(port.config, wanted)) {  // whoever has been stopped stays so
        port.config = wanted;
        return;
    }
    if (port.config.flowControl != wanted.flowControl) letOtherSideSend(port);
    if (port.config.flowControl == FLOW_CONTROL_RTS_CTS) ioLine_MaskIrq(port.ctsLine);
    port.config = wanted;
    port.config.flowControl = possibleFlowControl(port, wanted);
    port.stopped = false;
    serBlk_ChannelUnwatch(port.channel);
    switch (port.config.flowControl) {
        case FLOW_CONTROL_NONE:
            break;
        case FLOW_CONTROL_XON_XOFF:
            serBlk_ChannelWatch(port.channel, wanted.xon, wanted.xoff);
            letOtherSideSend(port);
            break;
        case FLOW_CONTROL_RTS_CTS:
            port.stopped = !ioLine_IsActive(port.ctsLine);
            letOtherSideSend(port);
            break;
    }
    startSending(port);
}

// --- Receiving

// A side that we have stopped sends no more: then what is there has to do.
bool hasReceived(const UartPort& port, uint32_t waiting, uint32_t wanted) {
    return waiting >= wanted || (waiting > 0 && port.otherSideStopped);
}

void uart_RxEvent(uintptr_t argument, uint32_t waiting, uint32_t watchStatus, bool txEmpty,
                  bool txReady) {
    UartPort& port = *reinterpret_cast<UartPort*>(argument);
    if (watchStatus != 0) port.stopped = watchStatus == 2;
    if (watchStatus == 1) startSending(port);
    if (waiting != 0) stopOtherSideInTime(port, waiting);
    if (port.readerWants != 0) {
        if (hasReceived(port, waiting, port.readerWants)) {
            port.readerWants = 0;
            cyg_flag_setbits(&port.events, UART_RX_DATA);
        }
    } else if (port.rxCallback != nullptr && hasReceived(port, waiting, port.rxLevel)) {
        osTimer_Stop(port.rxTimer);
        callBack(port, port.rxCallback, TASK_ID_UART_READ);
    }
    if (!port.txBusy) return;
    if (txEmpty) {
        port.txBusy = false;
        pump(port, burstsOf(port).start);
    } else if (txReady) {
        pump(port, burstsOf(port).refill);
    }
}

void onRxTimeout(const uintptr_t* number) {
    UartPort& port = self.ports[*number];
    const DeviceCallback callback = port.rxCallback;
    port.rxCallback = nullptr;
    if (callback != nullptr) callback(port.context);
}

uint16_t uart_RxCount(DeviceObject* device) {
    return static_cast<uint16_t>(serBlk_ChannelCount(portOf(device).channel));
}

uint16_t uart_Read(DeviceObject* device, void* buffer, uint32_t length) {
    UartPort& port = portOf(device);
    const auto most = static_cast<uint16_t>(std::min<uint32_t>(length, RX_SIZE));
    const uint16_t taken = serBlk_ChannelRead(port.channel, most, static_cast<uint8_t*>(buffer));
    goOnReceiving(port);
    return taken;
}

uint16_t uart_ReadBlocking(DeviceObject* device, void* buffer, uint32_t length) {
    UartPort& port = portOf(device);
    if (port.readerWants != 0) sysErr_FatalStop(port.readerWants, length);
    auto* bytes = static_cast<uint8_t*>(buffer);
    cyg_flag_maskbits(&port.events, ~uint32_t{UART_READER_CANCELLED});
    uint32_t taken = uart_Read(&port, bytes, length);
    while (taken < length) {
        {
            const SchedulerLock lock;
            cyg_flag_maskbits(&port.events, ~uint32_t{UART_RX_DATA});
            const uint32_t wanted = std::min(length - taken, MOST_AWAITED);
            if (!hasReceived(port, uart_RxCount(&port), wanted)) port.readerWants = wanted;
        }
        if (port.readerWants != 0) {
            const uint32_t events = cyg_flag_wait(
                &port.events, UART_RX_DATA | UART_READER_CANCELLED, CYG_FLAG_WAITMODE_OR);
            if (events & UART_READER_CANCELLED) break;
        }
        taken += uart_Read(&port, bytes + taken, length - taken);
    }
    return static_cast<uint16_t>(taken);
}

uint32_t uart_FlushRx(DeviceObject* device) {
    UartPort& port = portOf(device);
    const uint32_t dropped = serBlk_ChannelFlush(port.channel);
    goOnReceiving(port);
    return dropped;
}

void uart_SetRxCallback(DeviceObject* device, uint16_t count, uint16_t timeoutMs,
                        DeviceCallback callback) {
    UartPort& port = portOf(device);
    if (callback == nullptr) return;
    if (count == 0) sysErr_Record(226);
    if (osTask_CurrentId() > TASK_ID_FOREIGN) sysErr_Record(282, osTask_CurrentId());
    const SchedulerLock lock;
    osTimer_Stop(port.rxTimer);
    if (hasReceived(port, uart_RxCount(&port), count)) {
        port.rxCallback = nullptr;
        callback(port.context);
        return;
    }
    port.rxCallback = callback;
    port.rxLevel = count;
    if (timeoutMs != 0) osTimer_Start(port.rxTimer, timeoutMs);
}

void uart_CancelRxCallback(DeviceObject* device) {
    UartPort& port = portOf(device);
    const SchedulerLock lock;
    port.rxCallback = nullptr;
    osTimer_Stop(port.rxTimer);
}

void uart_CancelWaits(DeviceObject* device) {
    UartPort& port = portOf(device);
    const SchedulerLock lock;
    port.readerWants = 0;
    port.writerWants = 0;
    cyg_flag_setbits(&port.events, UART_WRITER_CANCELLED | UART_READER_CANCELLED);
}

// --- The port as a whole

void uart_GetConfig(DeviceObject* device, UartConfig* config) { *config = portOf(device).config; }

void uart_SetConfig(DeviceObject* device, const UartConfig& config) {
    UartPort& port = portOf(device);
    const SchedulerLock lock;
    hw_Write32(serBlk_channels[port.channel].configuration, config.speed);
    serBlk_EmptyReceiver(port.channel);
    setFlowControl(port, config);
    port.txDelayMs = config.txDelayMs;
}

void uart_Close(DeviceObject* device) {
    UartPort& port = portOf(device);
    const SchedulerLock lock;
    serBlk_DisableSources(serBlk_channels[port.channel].source);
    serBlk_ChannelReset(port.channel);
    osTimer_Stop(port.rxTimer);
    osTimer_Stop(port.txDelayTimer);
    port.open = false;
    port.tag = 0;
}

constexpr DeviceOps ops = {
    .getConfig = uart_GetConfig,
    .setConfig = uart_SetConfig,
    .rxAvailable = uart_RxCount,
    .txFree = uart_TxFree,
    .flushRx = uart_FlushRx,
    .read = uart_Read,
    .write = uart_Write,
    .cancelRxCallback = uart_CancelRxCallback,
    .setRxCallback = uart_SetRxCallback,
    .setTxCallback = uart_SetTxCallback,
    .close = uart_Close,
    .setTxDelay = uart_SetTxDelay,
    .readBlocking = uart_ReadBlocking,
    .writeBlocking = uart_WriteBlocking,
    .cancelWaits = uart_CancelWaits,
};

}  // namespace

void hal_InitUartPorts() {
    for (UartPort& port : self.ports) {
        if (port.rxTimer != nullptr) sysErr_FatalStop();
        const auto number = static_cast<uintptr_t>(&port - self.ports);
        port.rxTimer = osTimer_CreateCallbackArg(onRxTimeout, number);
        port.txDelayTimer = osTimer_CreateCallbackArg(onTxDelayOver, number);
        port.tx = {.size = sizeof port.txRing, .data = port.txRing};
        cyg_flag_init(&port.events);
    }
}

bool uart_OpenDevice(uint32_t number, DeviceObject** device, uintptr_t context) {
    *device = nullptr;
    if (number >= std::size(self.ports)) sysErr_FatalStop(number, std::size(self.ports));
    UartPort& port = self.ports[number];
    if (port.open) return false;
    const SerialRingResult result =
        serBlk_ChannelOpen(port.channel, reinterpret_cast<uintptr_t>(&port), port.rxRing,
                           port.rxRing + sizeof port.rxRing - 1, uart_RxEvent);
    if (result != SERIAL_RING_OK) sysErr_FatalStop(result, number);
    dev_Init(&port, context, &ops);
    port.open = true;
    port.config = {};
    port.rxCallback = port.txCallback = nullptr;
    port.readerWants = port.writerWants = 0;
    port.txBusy = port.stopped = port.otherSideStopped = false;
    baseLib_RingClear(&port.tx);
    uart_SetConfig(&port, port.config);
    serBlk_EnableSources(serBlk_channels[port.channel].source);
    *device = &port;
    return true;
}

void uart_SetFlowLines(uint32_t ctsLine, uint32_t rtsLine) {
    self.ctsLine = ctsLine;
    self.rtsLine = rtsLine;
}
