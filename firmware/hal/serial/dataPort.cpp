#include "hal/serial/dataPort.h"

#include <algorithm>
#include <utility>

#include "platform/BaseLibrary/byteFifo.h"
#include "platform/kernel.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t RX_SIZE = 600;
constexpr uint32_t LONGEST_WRITE = 0xFFFE;
constexpr uint64_t MOST_WAIT_MS = 2000;
constexpr uint32_t ROOM_WORTH_WAKING = 256;
constexpr uint16_t MOST_UNSENT = 6000;  // a few packets

constinit struct {
    const DataPortReceiver* receiver;
    KernelFlags room;                        // a bit a channel: there is some again
    uint32_t full;                           // the channels that wait for it
    ByteRing* unsent[SERIAL_CHANNEL_COUNT];  // sockets: null until a caller has spoken
} self{};

bool isOurs(uint32_t channel) { return periph_ChannelOwner(SERIAL_OWNER_DATA_PORT, channel); }

uint32_t channelOf(DeviceObject* device) {
    const auto channel = static_cast<uint32_t>(dev_Context(device));
    periph_OwnerCheck(channel);
    return channel;
}

// --- Sockets. The network task itself makes room in them, so it can't wait for that.

void dataPort_SendUnsent(uint32_t channel) {
    ByteRing* unsent = self.unsent[channel];
    if (unsent == nullptr || !isOurs(channel)) return;
    DeviceObject* device = periph_ChannelDevice(channel);
    uint8_t bytes[512];
    while (const size_t count = std::min<size_t>(dev_TxFree(device), sizeof bytes)) {
        const size_t taken = baseLib_RingRead(unsent, bytes, count);
        if (taken == 0) return;
        dev_Write(device, bytes, static_cast<uint32_t>(taken));
    }
    dev_SetTxCallback(device, 1, [](uintptr_t context) {
        osMsg_Call<dataPort_SendUnsent>(TASK_ID_SISCM_LOW_LATENCY, static_cast<uint32_t>(context));
    });
}

uint16_t writeToCaller(uint32_t channel, const void* data, uint32_t length) {
    ByteRing* unsent = self.unsent[channel];
    if (unsent == nullptr || baseLib_RingFreeSpace(unsent) < length) return 0;
    const bool isFirst = baseLib_RingIsEmpty(unsent);
    baseLib_RingWrite(unsent, data, length);
    if (isFirst) dataPort_SendUnsent(channel);
    return static_cast<uint16_t>(length);
}

void dropUnsent(uint32_t channel) {
    if (ByteRing* unsent = std::exchange(self.unsent[channel], nullptr)) baseLib_RingFree(unsent);
}

void onCallerLeft(DeviceObject* device, bool) {
    osMsg_Call<dropUnsent>(TASK_ID_SISCM_LOW_LATENCY, channelOf(device));
}

// --- Receiving

void dataPort_Receive(uint32_t channel);

void dataPort_RxCallback(uintptr_t channel) {
    osMsg_Call<dataPort_Receive>(TASK_ID_SISCM_LOW_LATENCY, static_cast<uint32_t>(channel));
}

uintptr_t dataPort_RearmRx(uintptr_t channel) {
    dataPort_ArmRx(static_cast<uint32_t>(channel));
    return 0;
}

// Takes more only once everybody has dealt with what this has caused.
void dataPort_Receive(uint32_t channel) {
    if (!isOurs(channel)) return;
    DeviceObject* device = periph_ChannelDevice(channel);
    uint8_t data[RX_SIZE];
    const uint16_t length = dev_Read(device, data, sizeof data);
    if (periph_IsSocket(channel) && self.unsent[channel] == nullptr)
        self.unsent[channel] = baseLib_RingNew(MOST_UNSENT);
    if (length > 0 && self.receiver != nullptr) self.receiver->onInput(device, data, length);
    osTask_RunWhenIdle(dataPort_RearmRx, channel);
}

void onRoom(uintptr_t channel) { cyg_flag_setbits(&self.room, 1u << channel); }

// False: the far end has taken nothing for too long.
bool waitForRoom(DeviceObject* device, uint32_t channel, uint32_t wanted, KernelTick deadline) {
    const uint32_t bit = 1u << channel;
    cyg_flag_maskbits(&self.room, ~bit);
    self.full |= bit;
    dev_SetTxCallback(device, static_cast<uint16_t>(std::min(wanted, ROOM_WORTH_WAKING)), onRoom);
    if (cyg_flag_timed_wait(&self.room, bit, CYG_FLAG_WAITMODE_OR, deadline) == 0) return false;
    self.full &= ~bit;
    return true;
}

bool isStillFull(uint32_t channel) {
    self.full &= ~cyg_flag_peek(&self.room);
    return (self.full >> channel & 1) != 0;
}

int dataPort_ChannelOpen(DeviceObject* device, SerialOwner) {
    const uint32_t channel = channelOf(device);
    self.full &= ~(1u << channel);
    dataPort_SetSpeed(SERIAL_SPEED_19200, channel);
    if (self.receiver != nullptr) self.receiver->onAttached(channel);
    return 0;
}

void dataPort_ChannelClose(DeviceObject* device) {
    dev_CancelRxCallback(device);
    dropUnsent(channelOf(device));
    if (self.receiver != nullptr) self.receiver->onReleased(channelOf(device));
}

}  // namespace

constexpr SerialOwnerOps dataPort_ChannelOps = {
    .open = dataPort_ChannelOpen,
    .close = dataPort_ChannelClose,
    .left = onCallerLeft,
};

void dataPort_SetReceiver(const DataPortReceiver* receiver) { self.receiver = receiver; }

void dataPort_SetSpeed(SerialSpeed speed, uint32_t channel) {
    if (!isOurs(channel)) return;
    UartConfig config;
    dev_GetConfig(periph_ChannelDevice(channel), &config);
    config.speed = speed;
    dev_SetConfig(periph_ChannelDevice(channel), config);
}

void dataPort_SetFlowControl(uint32_t mode, uint32_t channel) {
    if (!isOurs(channel)) return;
    if (mode > FLOW_CONTROL_RTS_CTS) {
        sysErr_Record(95);
        mode = FLOW_CONTROL_NONE;
    }
    UartConfig config;
    dev_GetConfig(periph_ChannelDevice(channel), &config);
    config.flowControl = static_cast<FlowControl>(mode);
    dev_SetConfig(periph_ChannelDevice(channel), config);
}

DeviceObject* dataPort_ArmRx(uint32_t channel) {
    if (!isOurs(channel)) return nullptr;
    DeviceObject* device = periph_ChannelDevice(channel);
    dev_SetRxCallback(device, 1, 0, dataPort_RxCallback);
    return device;
}

uint16_t dataPort_Write(DeviceObject* device, const void* data, uint32_t length) {
    const uint32_t channel = channelOf(device);
    if (!isOurs(channel)) return 0;
    if (length > LONGEST_WRITE) sysErr_FatalStop(length, LONGEST_WRITE);
    if (periph_IsSocket(channel)) return writeToCaller(channel, data, length);
    if (isStillFull(channel)) return 0;
    const auto* bytes = static_cast<const uint8_t*>(data);
    const KernelTick deadline = cyg_current_time() + osClock_MsToTicksUp(MOST_WAIT_MS);
    for (uint32_t done = 0; done < length;) {
        const uint32_t count = std::min<uint32_t>(dev_TxFree(device), length - done);
        if (count > 0) {
            done += dev_Write(device, bytes + done, count);
        } else if (!waitForRoom(device, channel, length - done, deadline)) {
            return 0;
        }
    }
    return static_cast<uint16_t>(length);
}

void dataPort_Shutdown(DeviceObject* device) {
    if (device != nullptr && isOurs(channelOf(device))) dev_CancelRxCallback(device);
}

bool dataPort_ConfigFlag() { return paramDb_IsLoaded(1) && paramDb_ReadField(dataPort_on) != 0; }
