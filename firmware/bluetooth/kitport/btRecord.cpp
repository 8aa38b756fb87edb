#include "bluetooth/kitport/btRecord.h"

#include <algorithm>
#include <utility>

#include "platform/BaseLibrary/boundedList.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

enum : int { ERROR_CALL_REFUSED = 1420, ERROR_SURPRISE, ERROR_BAD_DEVICE };

struct DeviceId {
    BtDeviceAddress address;
    KitDeviceId id;
};

constinit struct {
    BtServiceRecord gap;
    doubleLinkNode profiles;
    void (*whenEmpty)();
    BoundedList<DeviceId, 256> ids;  // the oldest first
} self{};

void tellIfEmpty() {
    if (self.whenEmpty == nullptr || !doubleLinkNode_IsEmpty(&self.profiles)) return;
    std::exchange(self.whenEmpty, nullptr)();
}

void bt_ServiceRecordRemove(BtServiceRecord* record) {
    if (kitClose(record->handle) != KIT_DONE) sysErr_Record(ERROR_CALL_REFUSED, record->handle);
    doubleLinkNode_Remove(record);
    record->handle = 0;
    record->closing = false;
    if (record->onClosed != nullptr) record->onClosed(record);
    tellIfEmpty();
}

// It stays the first while it is told, so what it asks for then waits its turn.
void finishFirst(BtServiceRecord* record, KitStatus status, uint32_t count) {
    BtOperation* operation = record->operations;
    if (operation->done != nullptr) operation->done(*operation, status, count);
    record->operations = operation->next;
    osHeap_Free(operation);
}

void startNext(BtServiceRecord* record) {
    while (const BtOperation* operation = record->operations) {
        const bool waits = operation->completedBy != KIT_NO_EVENT;
        const bool taken = operation->call(*operation) == (waits ? KIT_BEGUN : KIT_DONE);
        if (taken && waits) return;
        if (!taken) sysErr_Record(ERROR_CALL_REFUSED, operation->completedBy);
        finishFirst(record, taken ? KIT_OK : KIT_FAILED, 0);
    }
    if (record->closing) bt_ServiceRecordRemove(record);
}

void onEvent(BtServiceRecord* record, KitEvent event, KitStatus status, KitEventData data) {
    if (record->operations != nullptr && record->operations->completedBy == event) {
        finishFirst(record, status, data.count);
        startNext(record);
    } else if (record->onNews != nullptr) {
        record->onNews(record, event, status, data);
    } else {
        bt_RecordSurprise(event, status);
    }
}

// The handle may have been closed while its event was on the way.
void onProfileEvent(KitHandle handle, KitEvent event, KitStatus status, KitEventData data) {
    for (doubleLinkNode* node = self.profiles.next; node != &self.profiles; node = node->next) {
        auto* record = static_cast<BtServiceRecord*>(node);
        if (record->handle == handle) return onEvent(record, event, status, data);
    }
}

int bt_ProfileCallback(KitHandle context, KitHandle handle, KitEvent event, KitStatus status,
                       const KitEventData& data) {
    if (context != self.gap.handle) sysErr_FatalStop(context, handle);
    osMsg_Call<onProfileEvent>(TASK_ID_BLUETOOTH_MAIN, handle, event, status, data);
    return 1;
}

BtDeviceAddress bt_AddressOfDeviceId(KitDeviceId id) {
    const DeviceId* entry = std::ranges::find(self.ids, id, &DeviceId::id);
    return entry != self.ids.end() ? entry->address : 0;
}

void makeRoomForId() {
    DeviceId* oldest = std::ranges::find_if(self.ids, [](const DeviceId& entry) {
        return bt_FindDeviceByAddress(entry.address) == nullptr;
    });
    std::shift_left(oldest, self.ids.end(), 1);
    self.ids.count--;
}

}  // namespace

void bt_RunOperation(BtServiceRecord* record, const BtOperation& operation) {
    BtOperation** last = &record->operations;
    while (*last != nullptr) last = &(*last)->next;
    *last = new (osHeap_New<BtOperation>()) BtOperation(operation);
    (*last)->record = record;
    if (last == &record->operations) startNext(record);
}

BtServiceRecord* bt_GapRecord() { return &self.gap; }

void bt_ServiceQueueReset() { doubleLinkNode_Init(&self.profiles); }

void bt_ServiceRecordAdd(BtServiceRecord* record, const char* serviceName) {
    record->handle = kitCreateProfile(self.gap.handle, bt_ProfileCallback, serviceName);
    doubleLinkNode_InsertBefore(&self.profiles, record);
}

void bt_ServiceRecordClose(BtServiceRecord* record) {
    record->closing = true;
    if (record->operations == nullptr) bt_ServiceRecordRemove(record);
}

void bt_WhenServiceQueueEmpty(void (*callback)()) {
    self.whenEmpty = callback;
    tellIfEmpty();
}

int bt_AppCallback(KitHandle, KitHandle, KitEvent event, KitStatus status,
                   const KitEventData& data) {
    osMsg_Call<onEvent>(TASK_ID_BLUETOOTH_MAIN, &self.gap, event, status, data);
    return 1;
}

void bt_ExceptionCallback(uint32_t a, uint32_t b) { sysErr_FatalStop(a, b); }

void bt_RecordSurprise(KitEvent event, KitStatus status) {
    sysErr_Record(ERROR_SURPRISE, event, status);
}

bool bt_HasSucceeded(const BtOperation& operation, KitStatus status,
                     std::initializer_list<KitStatus> ordinary) {
    if (status == KIT_OK) return true;
    if (std::ranges::count(ordinary, status) == 0) bt_RecordSurprise(operation.completedBy, status);
    return false;
}

BtDeviceAddress bt_DeviceIdRemember(const KitDevice& device) {
    const BtDeviceAddress address = bt_AddressFromBytes(device.address);
    const BtDeviceAddress known = bt_AddressOfDeviceId(device.id);
    if (address == 0 || device.id == 0 || (known != 0 && known != address)) {
        sysErr_Record(ERROR_BAD_DEVICE, device.id);
        return 0;
    }
    if (known != 0) return address;
    if (self.ids.full()) makeRoomForId();
    self.ids.add({address, device.id});
    return address;
}

KitDeviceId bt_DeviceIdOf(BtDeviceAddress address) {
    const DeviceId* entry = std::ranges::find(self.ids, address, &DeviceId::address);
    return entry != self.ids.end() ? entry->id : 0;
}
