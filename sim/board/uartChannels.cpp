#include "sim/board/uartChannels.h"

#include <algorithm>
#include <cstring>

#include "sim/board/interruptSources.h"
#include "sim/board/registers.h"

namespace {

constexpr size_t FIFO_SIZE = 256;
constexpr size_t READY_LEVEL = FIFO_SIZE / 2;
constexpr RawTime SEND_TIME = 16 * UART_BYTE_TIME;

enum : uint32_t { CONFIGURATION = 0x8000012C, STATUS = 0x80000104, DATA = 0x80000138 };
enum : uint32_t { STATUS_RX_EMPTY = 1u << 1, STATUS_TX_EMPTY = 1u << 3, STATUS_TX_READY = 1u << 5 };

struct Fifo {
    uint8_t bytes[FIFO_SIZE];
    size_t count;

    void add(const void* data, size_t size) {
        size = std::min(size, FIFO_SIZE - count);
        memcpy(bytes + count, data, size);
        count += size;
    }
    void remove(size_t size) {
        count -= size;
        memmove(bytes, bytes + size, count);
    }
};

struct Channel : SimEvent {  // when what is to be sent has left
    UartPeer* peer;
    UartPeer* chip;
    bool (*chipIsOn)();
    Fifo toSend;
    Fifo received;
    uint32_t speed;
};

constinit Channel channels[UART_PORTS]{};

constexpr unsigned channelOfPort[UART_PORTS] = {2, 0, 1};
Channel& channelAt(unsigned port) { return channels[channelOfPort[port]]; }

void raise(const Channel& channel) { interruptSources_Raise(1u << (&channel - channels)); }

bool isTheChips(const Channel& channel) { return channel.chip != nullptr && channel.chipIsOn(); }

void send(SimEvent* event) {
    Channel& channel = static_cast<Channel&>(*event);
    Fifo& fifo = channel.toSend;
    if (fifo.count == 0) return;
    UartPeer* peer = isTheChips(channel) ? channel.chip : channel.peer;
    const size_t taken = peer != nullptr ? peer->take(peer, fifo.bytes, fifo.count) : fifo.count;
    fifo.remove(taken);
    if (taken > 0 && fifo.count <= READY_LEVEL) raise(channel);
}

uint32_t readStatus(uint32_t address) {
    const Channel& channel = channels[(address - STATUS) / 4];
    uint32_t status = 0;
    if (channel.received.count == 0) status |= STATUS_RX_EMPTY;
    if (channel.toSend.count == 0) status |= STATUS_TX_EMPTY;
    if (channel.toSend.count <= READY_LEVEL) status |= STATUS_TX_READY;
    return status;
}

void ignoreWrite(uint32_t, uint32_t) {}

uint32_t readConfiguration(uint32_t address) {
    return channels[(address - CONFIGURATION) / 4].speed;
}

void writeConfiguration(uint32_t address, uint32_t value) {
    channels[(address - CONFIGURATION) / 4].speed = value;
}

uint32_t readData(uint32_t address) {
    Fifo& fifo = channels[(address - DATA) / 4].received;
    if (fifo.count == 0) return 0;
    const uint8_t byte = fifo.bytes[0];
    fifo.remove(1);
    return byte;
}

void writeData(uint32_t address, uint32_t value) {
    Channel& channel = channels[(address - DATA) / 4];
    const uint8_t byte = static_cast<uint8_t>(value);
    channel.toSend.add(&byte, 1);
    if (!channel.waits) simClock_At(&channel, simClock_Now() + SEND_TIME);
}

constinit RegisterRange ranges[] = {
    {STATUS, STATUS + 8, readStatus, ignoreWrite},
    {CONFIGURATION, CONFIGURATION + 8, readConfiguration, writeConfiguration},
    {DATA, DATA + 8, readData, writeData},
};

}  // namespace

void uartChannels_PowerOn() {
    for (RegisterRange& range : ranges) registers_Attach(&range);
    for (Channel& channel : channels) channel.run = send;
}

void uartChannels_Connect(unsigned port, UartPeer* peer) { channelAt(port).peer = peer; }
UartPeer* uartChannels_Peer(unsigned port) { return channelAt(port).peer; }

void uartChannels_TakeMore(unsigned port) { simClock_At(&channelAt(port), simClock_Now()); }

size_t uartChannels_Room(unsigned port) { return FIFO_SIZE - channelAt(port).received.count; }

void uartChannels_Share(unsigned port, UartPeer* chip, bool (*isOn)()) {
    channelAt(port).chip = chip;
    channelAt(port).chipIsOn = isOn;
}

void uartChannels_Send(unsigned port, const void* data, size_t size) {
    if (!isTheChips(channelAt(port))) uartChannels_SendFromChip(port, data, size);
}

void uartChannels_SendFromChip(unsigned port, const void* data, size_t size) {
    Channel& channel = channelAt(port);
    channel.received.add(data, size);
    raise(channel);
}

uint32_t uartChannels_Speed(unsigned port) { return channelAt(port).speed; }
