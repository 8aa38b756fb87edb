// Generic access (GAP): looking for devices, being seen and called by them, pairing. Any task may
// ask; each of the four channels has one client at a time.
#pragma once
#include "bluetooth/kitport/btRecord.h"

// The first two answer once they are on; the others with each device that is found, or calls.
void bt_MakeDiscoverable(BtEndpoint* endpoint, const BtCallbacks& callbacks, uint32_t ms);
void bt_MakeConnectable(BtEndpoint* endpoint, const BtCallbacks& callbacks);
void bt_ScanDevices(BtEndpoint* endpoint, const BtCallbacks& callbacks, uint32_t ms);
void bt_ListenConnectionRequests(BtEndpoint* endpoint, const BtCallbacks& callbacks);

void bt_Pair(BtCallback callback, BtDeviceAddress address);  // its count is the KitStatus
void bt_Unpair(BtCallback callback, BtDeviceAddress address);
void bt_AcceptConnection(BtCallback callback, BtDeviceAddress address);

enum BtRejectReason : uint32_t {  // HCI's error codes
    BT_REJECT_NO_RESOURCES = 13,
    BT_REJECT_UNACCEPTABLE = 15,
    BT_REJECT_ENDED_BY_USER = 19,
};
void bt_RejectConnection(BtDeviceAddress address, BtRejectReason reason);

void bt_RequestPairList(BtCallback callback);  // a list of KitDevice

// The PIN that the personality has for a device: under its name, else under "*".
enum BtCodeMatch : uint32_t {
    BT_CODE_NOT_ASKED,
    BT_CODE_BY_NAME,
    BT_CODE_FOR_ALL,
    BT_NO_CODE,
    BT_CODE_ENTERED,
    BT_CODE_TRIED_AGAIN,
};
constexpr size_t BT_CODE_SIZE = 16;
BtCodeMatch bt_FindPairingCode(const char* deviceName, char (&code)[BT_CODE_SIZE]);

// In BLUETOOTH_MAIN.
void bt_GapEventHandler(BtServiceRecord* record, KitEvent event, KitStatus status,
                        const KitEventData& data);
bool bt_AnyAccessServiceOpen();
