#include "hal/serial/serialBridge.h"

#include <algorithm>

#include "hal/serial/serialChannels.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"

namespace {

constexpr uint8_t ROUNDS = 4;
constexpr uint32_t PIECE = 64;

// Owners whose bridges follow a change of the second channel's configuration.
constexpr uint32_t FIRST_FOLLOWER = 10;
constexpr uint32_t LAST_FOLLOWER = 16;

// The network task may end a bridge at any moment: what works on one has the scheduler locked.
SerialBridge* openBridgeOf(uint32_t channel) {
    SerialBridge* bridge = periph_BridgeContext(channel);
    return bridge != nullptr && bridge->first != nullptr ? bridge : nullptr;
}

void serveBridge(uint32_t channel);

void onBridgeReady(uintptr_t channel) {
    osMsg_Call<serveBridge>(TASK_ID_PERS, static_cast<uint32_t>(channel));
}

void awaitWork(DeviceObject* from, DeviceObject* to, bool blocked) {
    if (blocked) {
        dev_SetTxCallback(to, PIECE, onBridgeReady);
    } else {
        dev_SetRxCallback(from, 1, 0, onBridgeReady);
    }
}

void arm(SerialBridge& bridge) {
    if (bridge.roundsLeft == 0) bridge.roundsLeft = ROUNDS;
    awaitWork(bridge.first, bridge.second, bridge.firstToSecondBlocked);
    awaitWork(bridge.second, bridge.first, bridge.secondToFirstBlocked);
}

uintptr_t armWhenIdle(uintptr_t channel) {
    const SchedulerLock lock;
    SerialBridge* bridge = openBridgeOf(static_cast<uint32_t>(channel));
    if (bridge != nullptr) arm(*bridge);
    return 0;
}

// True: it ended for want of room.
bool copy(DeviceObject* from, DeviceObject* to) {
    uint32_t waiting = dev_RxAvailable(from);
    uint32_t room = dev_TxFree(to);
    while (const uint32_t most = std::min({waiting, room, PIECE})) {
        uint8_t piece[PIECE];
        const uint16_t count = dev_Read(from, piece, most);
        if (count == 0) break;
        if (dev_Write(to, piece, count) != count) sysErr_FatalStop();
        waiting -= count;
        room -= count;
    }
    return room < PIECE;
}

// Every fourth round lets all other work run first.
void serveBridge(uint32_t channel) {
    {
        const SchedulerLock lock;
        SerialBridge* bridge = openBridgeOf(channel);
        if (bridge == nullptr) return;
        bridge->firstToSecondBlocked = copy(bridge->first, bridge->second);
        bridge->secondToFirstBlocked = copy(bridge->second, bridge->first);
        if (bridge->roundsLeft > 0) bridge->roundsLeft--;
        if (bridge->roundsLeft > 0) {
            arm(*bridge);
            return;
        }
    }
    osTask_RunWhenIdle(armWhenIdle, channel);
}

void copyConfig(const SerialBridge& bridge) {
    UartConfig config;
    dev_GetConfig(bridge.second, &config);
    dev_SetConfig(bridge.first, config);
}

void refreshConfig(uint32_t channel) {
    const SchedulerLock lock;
    const SerialBridge* bridge = openBridgeOf(channel);
    const uint32_t owner = periph_ChannelOwnerId(channel);
    if (bridge != nullptr && owner >= FIRST_FOLLOWER && owner <= LAST_FOLLOWER) copyConfig(*bridge);
}

void onConfigChanged(uintptr_t channel) {
    osMsg_Call<refreshConfig>(TASK_ID_PERS, static_cast<uint32_t>(channel));
}

}  // namespace

int periph_BridgeOpen(SerialBridge* bridge, DeviceObject* first, DeviceObject* second) {
    if (bridge->first != nullptr) sysErr_FatalStop();
    *bridge = {.first = first, .second = second, .roundsLeft = ROUNDS};
    copyConfig(*bridge);
    dev_SetNotify(second, onConfigChanged);
    arm(*bridge);
    return 0;
}

void periph_BridgeClose(SerialBridge* bridge, DeviceObject* first, DeviceObject* second) {
    if (bridge->first != first || bridge->second != second) sysErr_FatalStop();
    *bridge = {};
}
