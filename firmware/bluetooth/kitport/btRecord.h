// A record for each handle of the kit. It runs one operation at a time; the others wait in its
// queue, so the task itself never waits for a remote device. In BLUETOOTH_MAIN.
#pragma once
#include <initializer_list>

#include "bluetooth/kitport/btRequest.h"

struct BtServiceRecord;

struct BtOperation {
    KitEvent completedBy;  // KIT_NO_EVENT: by the call itself
    int (*call)(const BtOperation& operation);
    // Also when the kit has refused the call. May be null.
    void (*done)(const BtOperation& operation, KitStatus status, uint32_t count);
    BtRequest* request;
    BtOpen arguments;
    BtServiceRecord* record;
    BtOperation* next;
};

struct BtServiceRecord : doubleLinkNode {
    KitHandle handle;
    // For an event that completes no operation.
    void (*onNews)(BtServiceRecord* record, KitEvent event, KitStatus status,
                   const KitEventData& data);
    void (*onClosed)(BtServiceRecord* record);
    BtOperation* operations;  // the first one is under way
    bool closing;
};

void bt_RunOperation(BtServiceRecord* record, const BtOperation& operation);

// The record of generic access, whose handle is the application's.
BtServiceRecord* bt_GapRecord();

// Those of the profiles. Close waits its turn, then calls onClosed.
void bt_ServiceQueueReset();
void bt_ServiceRecordAdd(BtServiceRecord* record, const char* serviceName = nullptr);
void bt_ServiceRecordClose(BtServiceRecord* record);
void bt_WhenServiceQueueEmpty(void (*callback)());  // once; perhaps at once

// In the kit's threads.
int bt_AppCallback(KitHandle context, KitHandle handle, KitEvent event, KitStatus status,
                   const KitEventData& data);
[[noreturn]] void bt_ExceptionCallback(uint32_t a, uint32_t b);

// What a device or the controller does never stops the radio.
void bt_RecordSurprise(KitEvent event, KitStatus status);
// True for KIT_OK. A failure that isn't among the ordinary ones is recorded.
bool bt_HasSucceeded(const BtOperation& operation, KitStatus status,
                     std::initializer_list<KitStatus> ordinary = {});

// The kit names devices by number. Who isn't in the device list makes room for the 257th.
BtDeviceAddress bt_DeviceIdRemember(const KitDevice& device);  // 0: it is no device
KitDeviceId bt_DeviceIdOf(BtDeviceAddress address);            // 0: unknown, which the kit refuses
