#include "sim/simLine.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t TYPED_AT_ONCE = 16;
constexpr uint8_t XON = 0x11;
constexpr uint8_t XOFF = 0x13;

// --- SimLine

SimLine& lineOf(DeviceObject* device) { return static_cast<SimLine&>(*device); }

uint16_t countWaiting(const SimLine& line) {
    return static_cast<uint16_t>(std::min<size_t>(line.waiting.size(), 0xFFFE));
}

void getConfig(DeviceObject* device, UartConfig* config) { *config = lineOf(device).config; }
void setConfig(DeviceObject* device, const UartConfig& config) { lineOf(device).config = config; }
uint16_t rxAvailable(DeviceObject* device) { return countWaiting(lineOf(device)); }
uint16_t txFree(DeviceObject* device) { return lineOf(device).room; }

uint16_t read(DeviceObject* device, void* buffer, uint32_t length) {
    SimLine& line = lineOf(device);
    const size_t count = std::min<size_t>(length, countWaiting(line));
    memcpy(buffer, line.waiting.data(), count);
    line.waiting.erase(0, count);
    return static_cast<uint16_t>(count);
}

uint16_t write(DeviceObject* device, const void* data, uint32_t length) {
    SimLine& line = lineOf(device);
    if (length > line.room) return 0;
    line.written.append(static_cast<const char*>(data), length);
    if (line.room != 0xFFFF) line.room = static_cast<uint16_t>(line.room - length);
    return static_cast<uint16_t>(length);
}

uint32_t flushRx(DeviceObject* device) {
    const size_t dropped = lineOf(device).waiting.size();
    lineOf(device).waiting.clear();
    return static_cast<uint32_t>(dropped);
}

void cancelWaits(DeviceObject*) {}

constexpr DeviceOps lineOps = {
    .getConfig = getConfig,
    .setConfig = setConfig,
    .rxAvailable = rxAvailable,
    .txFree = txFree,
    .flushRx = flushRx,
    .read = read,
    .write = write,
    .cancelRxCallback = softDev_CancelRxCallback,
    .setRxCallback = softDev_SetRxCallback,
    .setTxCallback = softDev_SetTxCallback,
    .cancelWaits = cancelWaits,
};

// --- SimTerminal

size_t print(UartPeer* peer, const uint8_t* data, size_t size) {
    SimTerminal& terminal = static_cast<SimTerminal&>(*peer);
    size = std::min(size, terminal.room);
    for (size_t i = 0; i < size; i++) {
        if (terminal.obeysXoff && (data[i] == XON || data[i] == XOFF)) {
            terminal.held = data[i] == XOFF;
            terminal.type("");
        } else {
            terminal.written += static_cast<char>(data[i]);
        }
    }
    if (terminal.room != SIZE_MAX) terminal.room -= size;
    return size;
}

void sendTyped(SimEvent* event) {
    SimTerminal& terminal = static_cast<SimTerminal&>(*event);
    if (terminal.held) return;
    const size_t room = std::min(uartChannels_Room(terminal.port), TYPED_AT_ONCE);
    const std::string part = terminal.typed.substr(0, room);
    terminal.typed.erase(0, part.size());
    uartChannels_Send(terminal.port, part.data(), part.size());
    if (!terminal.typed.empty()) {
        simClock_At(event, simClock_Now() + TYPED_AT_ONCE * UART_BYTE_TIME);
    }
}

}  // namespace

SimLine::SimLine(uintptr_t callbackArgument) {
    softDev_Init(this, callbackArgument, &lineOps, room);
}

void SimLine::send(const std::string& text) {
    waiting += text;
    dev_TimedCallbackUpdate(&received, countWaiting(*this));
}

void SimLine::setRoom(uint16_t bytes) {
    room = bytes;
    dev_TimedCallbackUpdate(&roomMade, room);
}

SimTerminal::SimTerminal(unsigned serialPort)
    : UartPeer{print}, SimEvent{.run = sendTyped}, port(serialPort) {
    uartChannels_Connect(port, this);
}

SimTerminal::~SimTerminal() {
    simClock_Cancel(this);
    uartChannels_Connect(port, nullptr);
}

void SimTerminal::type(const std::string& text) {
    typed += text;
    if (!waits) simClock_At(this, simClock_Now() + UART_BYTE_TIME);
}

void SimTerminal::setRoom(size_t bytes) {
    room = bytes;
    uartChannels_TakeMore(port);
}
