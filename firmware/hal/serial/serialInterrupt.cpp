#include "hal/serial/serialInterrupt.h"

#include <algorithm>
#include <iterator>

#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/sysErr.h"

namespace {

enum : uint32_t { SOURCE_ENABLE = 0x80000190, SOURCE_PENDING = 0x80000194 };
constexpr uint32_t CHANNELS = std::size(serBlk_channels);
enum : uint32_t { STATUS_RX_EMPTY = 1u << 1, STATUS_TX_EMPTY = 1u << 3, STATUS_TX_READY = 1u << 5 };

// The interrupt fills the ring, the port's owner empties it.
struct Channel {
    uint8_t* ring;  // null: closed
    uint32_t size;
    uint32_t readAt;
    uint32_t writeAt;
    uint32_t count;
    bool overflow;
    SerialChannelCallback callback;
    uintptr_t argument;
    bool watching;
    uint8_t watched[2];
    uint32_t watchStatus;
};

// Each has a second handler of its own. The most urgent channel comes first.
struct Source {
    SerialBlockSource bit;
    KernelInterrupt interrupt;
    void (*service)();
};

constinit struct {
    bool installed;
    uint16_t enabled;  // the register can't be read back
    Channel channels[CHANNELS];
    Source sources[5] = {
        {SERIAL_SOURCE_CHANNEL_2, {}, nullptr},    {SERIAL_SOURCE_CHANNEL_0, {}, nullptr},
        {SERIAL_SOURCE_CHANNEL_1, {}, nullptr},    {SERIAL_SOURCE_GPIO, {}, nullptr},
        {SERIAL_SOURCE_BOARD_INPUTS, {}, nullptr},
    };
} self{};

Channel* openChannel(uint32_t channel) {
    if (channel >= CHANNELS || self.channels[channel].ring == nullptr) return nullptr;
    return &self.channels[channel];
}

// --- The interrupt

void store(Channel& channel, uint8_t byte) {
    for (uint32_t i = 0; channel.watching && i < 2; i++) {
        if (byte != channel.watched[i]) continue;
        channel.watchStatus = i + 1;
        return;
    }
    if (channel.count == channel.size) {
        channel.overflow = true;
        return;
    }
    channel.ring[channel.writeAt] = byte;
    channel.writeAt = (channel.writeAt + 1) % channel.size;
    channel.count++;
}

// The sources of the channels that have received something.
uint32_t receive() {
    uint32_t sources = 0;
    for (const uint32_t i : {2, 0, 1}) {  // as urgent as their services
        if (self.channels[i].ring == nullptr) continue;
        const SerialChannelDesc& registers = serBlk_channels[i];
        while (!(hw_Read32(registers.status) & STATUS_RX_EMPTY)) {
            store(self.channels[i], static_cast<uint8_t>(hw_Read32(registers.data)));
            sources |= registers.source;
        }
    }
    return sources;
}

uint32_t serialBlockIsr(uint32_t vector, uintptr_t) {
    cyg_interrupt_acknowledge(vector);  // first: what comes from now on raises it again
    uint32_t causes = hw_Read32(SOURCE_PENDING);
    causes |= receive();
    causes |= hw_Read32(SOURCE_PENDING);
    for (Source& source : self.sources) {
        if (causes & source.bit) cyg_interrupt_post_dsr(&source.interrupt);
    }
    return CYG_ISR_HANDLED;
}

void serveChannel(uint32_t number) {
    Channel* channel = openChannel(number);
    if (channel == nullptr) return;
    const uint32_t status = hw_Read32(serBlk_channels[number].status);
    uint32_t watchStatus;
    uint32_t count;
    {
        const InterruptLock lock;
        watchStatus = channel->watchStatus;
        count = channel->count;
        channel->watchStatus = 0;
    }
    if (channel->callback == nullptr) return;
    channel->callback(channel->argument, count, watchStatus, status & STATUS_TX_EMPTY,
                      status & STATUS_TX_READY);
}

void serve(uint32_t, uint32_t, uintptr_t data) {
    const Source& source = self.sources[data];
    switch (source.bit) {
        case SERIAL_SOURCE_CHANNEL_0:
            return serveChannel(0);
        case SERIAL_SOURCE_CHANNEL_1:
            return serveChannel(1);
        case SERIAL_SOURCE_CHANNEL_2:
            return serveChannel(2);
        case SERIAL_SOURCE_SPI:
        case SERIAL_SOURCE_GPIO:
        case SERIAL_SOURCE_BOARD_INPUTS:
            if (source.service != nullptr) source.service();
    }
}

void setEnabled(uint32_t sources) {
    self.enabled = static_cast<uint16_t>(sources);
    hw_Write32(SOURCE_ENABLE, self.enabled);
}

}  // namespace

constexpr SerialChannelDesc serBlk_channels[3] = {
    {SERIAL_SOURCE_CHANNEL_0, 0x8000012C, 0x80000104, 0x80000138},
    {SERIAL_SOURCE_CHANNEL_1, 0x80000130, 0x80000108, 0x8000013C},
    {SERIAL_SOURCE_CHANNEL_2, 0x80000134, 0x8000010C, 0x80000140},
};

void hal_InstallSerialInterrupts() {
    if (self.enabled != 0) sysErr_Record(228, self.enabled);
    setEnabled(0);
    hw_Read32(SOURCE_PENDING);
    if (self.installed) sysErr_Record(235);
    for (uint32_t channel = 0; channel < CHANNELS; channel++) serBlk_ChannelReset(channel);
    for (Source& source : self.sources) {
        const auto number = static_cast<uintptr_t>(&source - self.sources);
        cyg_interrupt_create(VECTOR_SERIAL, number, serialBlockIsr, serve, &source.interrupt);
    }
    cyg_interrupt_attach(&self.sources[0].interrupt);  // the first handler serves all of them
    cyg_interrupt_unmask(VECTOR_SERIAL);
    self.installed = true;
}

void serBlk_EnableSources(uint16_t sources) {
    const InterruptLock lock;
    setEnabled(self.enabled | sources);
}

void serBlk_DisableSources(uint16_t sources) {
    const InterruptLock lock;
    setEnabled(self.enabled & ~uint32_t{sources});
}

void serBlk_SetService(SerialBlockSource bit, void (*service)()) {
    for (Source& source : self.sources) {
        if (source.bit == bit) source.service = service;
    }
}

SerialRingResult serBlk_ChannelOpen(uint32_t channel, uintptr_t argument, uint8_t* start,
                                    uint8_t* end, SerialChannelCallback callback) {
    if (!self.installed) sysErr_Record(1070, channel);
    if (end <= start) return SERIAL_RING_BAD_BUFFER;
    if (channel >= CHANNELS) return SERIAL_RING_NO_CHANNEL;
    if (self.channels[channel].ring != nullptr) return SERIAL_RING_ALREADY_OPEN;
    const InterruptLock lock;
    self.channels[channel] = {
        .ring = start,
        .size = static_cast<uint32_t>(end - start) + 1,
        .callback = callback,
        .argument = argument,
    };
    return SERIAL_RING_OK;
}

void serBlk_ChannelReset(uint32_t channel) {
    if (openChannel(channel) == nullptr) return;
    const InterruptLock lock;
    self.channels[channel] = {};
}

uint32_t serBlk_ChannelCount(uint32_t number) {
    const Channel* channel = openChannel(number);
    if (channel == nullptr) return 0;
    const InterruptLock lock;
    if (channel->count > channel->size) sysErr_Record(1163, number, channel->count);
    return channel->count;
}

uint16_t serBlk_ChannelRead(uint32_t number, uint16_t most, uint8_t* buffer) {
    Channel* channel = openChannel(number);
    if (channel == nullptr) return 0;
    const auto taken = static_cast<uint16_t>(std::min<uint32_t>(most, serBlk_ChannelCount(number)));
    for (uint16_t i = 0; i < taken; i++) {
        buffer[i] = channel->ring[channel->readAt];
        channel->readAt = (channel->readAt + 1) % channel->size;
    }
    const InterruptLock lock;
    channel->count -= taken;  // more may have come meanwhile
    return taken;
}

uint32_t serBlk_ChannelFlush(uint32_t number) {
    Channel* channel = openChannel(number);
    if (channel == nullptr) return 0;
    const InterruptLock lock;
    const uint32_t dropped = channel->count;
    channel->readAt = channel->writeAt = channel->count = 0;
    return dropped;
}

void serBlk_EmptyReceiver(uint32_t channel) {
    const SerialChannelDesc& registers = serBlk_channels[channel];
    while (!(hw_Read32(registers.status) & STATUS_RX_EMPTY)) hw_Read32(registers.data);
}

void serBlk_ChannelWatch(uint32_t number, uint8_t first, uint8_t second) {
    Channel* channel = openChannel(number);
    if (channel == nullptr) return;
    const InterruptLock lock;
    channel->watched[0] = first;
    channel->watched[1] = second;
    channel->watchStatus = 0;
    channel->watching = true;
}

void serBlk_ChannelUnwatch(uint32_t number) {
    Channel* channel = openChannel(number);
    if (channel == nullptr) return;
    const InterruptLock lock;
    channel->watching = false;
    channel->watchStatus = 0;
}
