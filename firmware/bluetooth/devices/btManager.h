// Which Bluetooth devices are connected, and when: one request at a time, which goes from activity
// to activity as the events of its links come in. In PERS.
#pragma once
#include "bluetooth/devices/btDeviceList.h"
#include "pers/interface/bluetoothMessages.h"

enum BtMode : uint8_t { BT_MODE_BY_HAND, BT_MODE_WALKS, BT_MODE_RECONNECTS, BT_MODE_TAKES_CALLS };

enum BtKind : uint32_t {
    BT_KIND_NONE,
    BT_KIND_CONTINUE,
    BT_KIND_PAIR,  // anew, then connect
    BT_KIND_FORGET,
    BT_KIND_WALK,  // over the paired devices
    BT_KIND_CONNECT,
    BT_KIND_LAST_CONNECTED,
    BT_KIND_AT_START,
    BT_KIND_DROP_ALL,
    BT_KIND_DROP,
    BT_KIND_LOST,
    BT_KIND_FORGET_ALL,
};

enum BtActivity : uint32_t {
    BT_PAIRING,
    BT_PAIRED,
    BT_CONNECTING_HEADSET,
    BT_CONNECTING_BUTTON = 4,
    BT_CONNECTING_DATA = 7,
    BT_IDLE,
    BT_WALK_DECIDED,
    BT_WALK_ASKS,
    BT_LOOKING_UP_CODE,
    BT_WANTS_CODE,
    BT_CODE_FAILED,
    BT_UNPAIRING,
    BT_UNPAIRED,
    BT_LINK_ENDED,
    BT_PAIRS_AGAIN,
    BT_HAS_CODE,
    BT_DISCOVERING,
    BT_DISCOVERED,
};

enum BtEvent : uint32_t {
    BT_EVENT_HEADSET_UP = 1,
    BT_EVENT_BUTTON_UP = 3,
    BT_EVENT_DATA_UP,
    BT_EVENT_NO_BUTTON = 7,
    BT_EVENT_FAILED,
    BT_EVENT_ALL_TRIED,
    BT_EVENT_PAIRED,
    BT_EVENT_PAIRING_FAILED,
    BT_EVENT_UNPAIRED,
    BT_EVENT_WALK_YES,
    BT_EVENT_WALK_NO,
    BT_EVENT_CODE_WANTED,
    BT_EVENT_CODE_FOUND,
    BT_EVENT_PAIRING_GIVEN_UP,
    BT_EVENT_GIVEN_UP,
    BT_EVENT_TIMED_OUT,
};

enum BtProgress : uint32_t { BT_NOT_BEGUN = 0, BT_DONE = 2, BT_UNDER_WAY = 5 };

void btMgr_Start(bool hasSameUser);
[[nodiscard]] bool btMgr_Request(BtKind kind, BtDeviceAddress address = 0);  // false: refused
void btMgr_Continue();
void btMgr_Event(BtEvent event, BtDeviceAddress address = 0, uint32_t count = 0);
void btMgr_LinkLost(BtDeviceAddress address);
void btMgr_OnStackFailed(BtNews why);

void btMgr_SetMode(BtMode mode);
void btMgr_SetNoPreferences(bool on);

void btMgr_SetActivity(BtActivity activity, BtDeviceAddress address = 0);
BtActivity btMgr_ActivityState();
bool btMgr_IsAt(BtActivity activity, BtDeviceAddress address);  // else its answer comes too late
BtKind btMgr_Kind();
BtProgress btMgr_Serve(BtDeviceAddress address);  // connects it, as the request's device

void btMgr_ReportStatus(BtNews news = BT_NEWS_NONE, BtDeviceAddress about = 0, uint32_t count = 0);
void btMgr_Tell(BtNews news, const char* name = "");
void btMgr_TellPairedList();  // and who looks at the other devices

// --- The devices by their numbers, as the lists show them

void btMgr_DeviceName(uint32_t device, std::span<char> name);  // empty: there is none
uint32_t btMgr_DeviceOffers(uint32_t device);                  // BluetoothDeviceOffers
uint32_t btMgr_DeviceState(uint32_t device);                   // BtRowMarks

// A search finds others than the paired ones.
[[nodiscard]] bool btMgr_StartPeerSearch();
void btMgr_StopPeerSearch();
void btMgr_ConnectPeer(uint32_t device);
