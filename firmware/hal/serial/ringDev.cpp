#include "hal/serial/ringDev.h"

#include <algorithm>
#include <cstring>

#include "hal/serial/softDev.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t RING_SIZE = 600;
constexpr uint8_t MOST_MEMBERS = 16;

struct RingDevice : SoftDevice {  // its room is that in the fullest ring of the others
    ByteRing* ring;               // what the others have written
};

constinit struct {
    RingDevice* members[MOST_MEMBERS];  // of the one group
    uint8_t count;
} self{};

RingDevice& ringOf(DeviceObject* device) { return static_cast<RingDevice&>(*device); }

bool isMember(const RingDevice& device) {
    RingDevice** end = self.members + self.count;
    return std::find(self.members, end, &device) != end;
}

uint16_t rxAvailable(DeviceObject* device) {
    const SchedulerLock lock;
    return static_cast<uint16_t>(baseLib_RingUsed(ringOf(device).ring));
}

uint16_t txFree(DeviceObject* device) {
    const SchedulerLock lock;
    size_t room = RING_SIZE;
    for (uint8_t i = 0; i < self.count; i++) {
        if (self.members[i] == device) continue;
        room = std::min(room, baseLib_RingFreeSpace(self.members[i]->ring));
    }
    return static_cast<uint16_t>(room);
}

// Reading makes room for everybody else.
void tellWriters(const RingDevice& reader) {
    const SchedulerLock lock;
    for (uint8_t i = 0; i < self.count; i++) {
        RingDevice* member = self.members[i];
        if (member != &reader) dev_TimedCallbackUpdate(&member->roomMade, txFree(member));
    }
}

uint32_t flushRx(DeviceObject* device) {
    const uint16_t dropped = rxAvailable(device);
    baseLib_RingClear(ringOf(device).ring);
    tellWriters(ringOf(device));
    return dropped;
}

uint16_t read(DeviceObject* device, void* buffer, uint32_t length) {
    size_t taken;
    {
        const SchedulerLock lock;
        taken = baseLib_RingRead(ringOf(device).ring, buffer, length);
    }
    if (taken > 0) tellWriters(ringOf(device));
    return static_cast<uint16_t>(taken);
}

// All the others get the same bytes: as many as the fullest ring has room for.
uint16_t write(DeviceObject* device, const void* data, uint32_t length) {
    const SchedulerLock lock;
    if (self.count > 0 && !isMember(ringOf(device))) sysErr_Record(127, device->context);
    const auto taken = static_cast<uint16_t>(std::min<uint32_t>(length, txFree(device)));
    for (uint8_t i = 0; i < self.count; i++) {
        RingDevice* member = self.members[i];
        if (member == device) continue;
        baseLib_RingWrite(member->ring, data, taken);
        dev_TimedCallbackUpdate(&member->received, rxAvailable(member));
    }
    return taken;
}

void close(DeviceObject* device) {
    const SchedulerLock lock;
    RingDevice& closed = ringOf(device);
    RingDevice** end = std::remove(self.members, self.members + self.count, &closed);
    self.count = static_cast<uint8_t>(end - self.members);
    softDev_DeleteCallbacks(&closed);
    baseLib_RingFree(closed.ring);
    osHeap_Free(&closed);
}

void setGroup(DeviceObject* device, DeviceObject* const* members, uint8_t count) {
    if (count > MOST_MEMBERS) sysErr_FatalStop(count, MOST_MEMBERS);
    const SchedulerLock lock;
    for (uint8_t i = 0; i < count; i++) {
        if (members[i]->ops != device->ops) sysErr_FatalStop(i);  // joins its own kind only
        self.members[i] = &ringOf(members[i]);
    }
    self.count = count;
}

constexpr DeviceOps ringOps = {
    .rxAvailable = rxAvailable,
    .txFree = txFree,
    .flushRx = flushRx,
    .read = read,
    .write = write,
    .cancelRxCallback = softDev_CancelRxCallback,
    .setRxCallback = softDev_SetRxCallback,
    .setTxCallback = softDev_SetTxCallback,
    .close = close,
    .setGroup = setGroup,
};

constexpr DeviceOps nullOps = {
    .txFree = [](DeviceObject*) { return uint16_t{0xFFFF}; },
    .write = [](DeviceObject*, const void*,
                uint32_t length) { return static_cast<uint16_t>(length); },
    .cancelRxCallback = [](DeviceObject*) {},
    .setTxCallback = [](DeviceObject* device, uint16_t,
                        DeviceCallback callback) { callback(device->context); },
};

}  // namespace

DeviceObject* ringDev_Create(uintptr_t context) {
    auto* device = osHeap_New<RingDevice>();
    softDev_Init(device, context, &ringOps, RING_SIZE);
    device->ring = baseLib_RingNew(RING_SIZE);
    return device;
}

DeviceObject* nullDev_Create(uintptr_t context) {
    auto* device = osHeap_New<DeviceObject>();
    dev_Init(device, context, &nullOps);
    return device;
}
