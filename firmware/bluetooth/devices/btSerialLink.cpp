#include "bluetooth/devices/btSerialLink.h"

#include <cstring>
#include <utility>

#include "bluetooth/devices/btManager.h"
#include "bluetooth/kitport/btSerialProfile.h"
#include "hal/controls/accessoryKeys.h"
#include "hal/serial/dataPort.h"
#include "hal/serial/fifoDev.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t DATA_CHANNEL = 13;
constexpr char DATA_PORT_NAME[] = "Serial Port";
constexpr uint32_t AGAIN_MS = 50;  // after a poll that brought nothing, or a failed send

struct SerialLink {
    BtDeviceAddress device;  // 0: none
    BtEndpoint connection;
    BtEndpoint poll;
    TimeoutHolder pollAgain;
};

void pollData(TimeoutHolder*);
void sendData(TimeoutHolder*);
void pollButton(TimeoutHolder*);

constinit struct {
    SerialLink data{.pollAgain = {.callback = pollData}};
    DeviceObject* bridged;  // null: the data port hasn't got the channel
    std::span<uint8_t> room;
    std::span<const uint8_t> block;
    BtEndpoint send;
    TimeoutHolder sendAgain{.callback = sendData};

    SerialLink button{.pollAgain = {.callback = pollButton}};
    ByteFifo keys;  // of size 0 while the link is down
    uint8_t keysMemory[256];
    uint8_t polled[64];
} self{};

void close(SerialLink& link) {
    link.device = 0;
    baseLib_TimeoutCancel(&link.pollAgain);
    bt_CloseChannel(&link.connection);
}

std::span<const KitPort> portsOf(const BtResult& result) {
    return {static_cast<const KitPort*>(result.list), result.count};
}

// --- The computer

void pollData(TimeoutHolder*) {
    const auto onData = [](const BtReply& reply) {
        fifoDev_ServerProduced(self.bridged, reply.count);
    };
    bt_SppPoll(&self.data.connection, &self.data.poll,
               {onData, [](BtError) { baseLib_TimeoutArm(&self.data.pollAgain, AGAIN_MS); }},
               self.room.data(), static_cast<uint32_t>(self.room.size()));
}

void sendData(TimeoutHolder*) {
    const auto onSent = [](const BtReply& reply) {
        fifoDev_ServerConsumed(self.bridged, reply.count);
    };
    const auto onError = [](BtError) { baseLib_TimeoutArm(&self.sendAgain, AGAIN_MS); };
    bt_SppSend(&self.data.connection, &self.send, {onSent, onError}, self.block.data(),
               static_cast<uint32_t>(self.block.size()));
}

void onRoom(DeviceObject*, uintptr_t, uint8_t* room, uint32_t size) {
    self.room = {room, size};
    pollData(nullptr);
}

void onBlock(DeviceObject*, uintptr_t, uint32_t count, const uint8_t* bytes) {
    self.block = {bytes, count};
    sendData(nullptr);
}

void onDataLinkUp(const BtReply&) {
    self.bridged = periph_ChannelDevice(DATA_CHANNEL);
    fifoDev_Attach(self.bridged, 0, onRoom, onBlock);
    periph_PostToLowLatency(DATA_CHANNEL, SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps);
    btMgr_Event(BT_EVENT_DATA_UP, self.data.device);
}

void onDataLinkDown(BtError) {
    const BtDeviceAddress address = self.data.device;
    btMgr_CloseDataLink();
    btMgr_LinkLost(address);
}

void onDataPorts(BtDeviceAddress address, const BtResult& result) {
    if (address != self.data.device || bt_IsOpen(self.data.connection)) return;
    for (const KitPort& port : portsOf(result)) {
        if (strncmp(port.name, DATA_PORT_NAME, sizeof port.name) != 0) continue;
        return bt_SppConnect(&self.data.connection, {onDataLinkUp, onDataLinkDown}, address,
                             port.channel);
    }
    onDataLinkDown(BT_LINK_FAILED);
}

// --- The headset's button

// What waits is less than one key string, so there is always room.
void onKeys(const BtReply& reply) {
    uint32_t room;
    uint8_t* place = baseLib_ByteFifoWriteReserve(&self.keys, &room);
    if (room < reply.count) sysErr_FatalStop(room, reply.count);
    memcpy(place, self.polled, reply.count);
    baseLib_ByteFifoWriteCommit(&self.keys, reply.count);
    accKey_OnReceive(self.button.device, &self.keys);
    pollButton(nullptr);
}

void pollButton(TimeoutHolder*) {
    bt_SppPoll(&self.button.connection, &self.button.poll,
               {onKeys, [](BtError) { baseLib_TimeoutArm(&self.button.pollAgain, AGAIN_MS); }},
               self.polled, sizeof self.polled);
}

void onButtonLinkUp(const BtReply&) {
    baseLib_ByteFifoInit(&self.keys, self.keysMemory, 0, sizeof self.keysMemory);
    pollButton(nullptr);
    btMgr_Event(BT_EVENT_BUTTON_UP, self.button.device);
}

// The headset goes on without it; a button that was held is let go.
void onButtonLinkDown(BtError) {
    const BtDeviceAddress address = self.button.device;
    btMgr_CloseButtonLink();
    accKey_OnLinkClosed(address);
    if (btMgr_IsAt(BT_CONNECTING_BUTTON, address)) btMgr_Event(BT_EVENT_NO_BUTTON, address);
}

void onButtonPorts(BtDeviceAddress address, const BtResult& result) {
    if (address != self.button.device || bt_IsOpen(self.button.connection)) return;
    if (result.count == 0) return onButtonLinkDown(BT_LINK_FAILED);
    bt_SppConnect(&self.button.connection, {onButtonLinkUp, onButtonLinkDown}, address,
                  portsOf(result)[0].channel);
}

}  // namespace

void btMgr_OpenDataLink(BtDeviceAddress address) {
    btMgr_SetActivity(BT_CONNECTING_DATA, address);
    self.data.device = address;
    bt_SppDiscoverComPorts(onDataPorts, address);
}

void btMgr_CloseDataLink() {
    close(self.data);
    baseLib_TimeoutCancel(&self.sendAgain);
    if (self.bridged == nullptr) return;
    fifoDev_Attach(std::exchange(self.bridged, nullptr), 0, nullptr, nullptr);
    periph_PostRelease(DATA_CHANNEL);
}

BtDeviceAddress btMgr_DataDevice() { return self.data.device; }

void btMgr_OpenButtonLink(BtDeviceAddress address) {
    btMgr_SetActivity(BT_CONNECTING_BUTTON, address);
    self.button.device = address;
    bt_SppDiscoverComPorts(onButtonPorts, address);
}

void btMgr_CloseButtonLink() {
    close(self.button);
    if (self.keys.size != 0) baseLib_ByteFifoDestroy(&self.keys);
}
