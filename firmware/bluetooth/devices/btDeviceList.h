// The Bluetooth devices that the radio knows: found, paired or connected, twenty at most, in the
// order in which they came. It belongs to PERS, or to the test console while that has the stack.
#pragma once
#include "bluetooth/kitport/kit.h"

// 48 bits; above them one for low energy, and two for that address's type. 0: none.
using BtDeviceAddress = uint64_t;
constexpr size_t BT_MOST_DEVICES = 20;

struct BtServiceSet {
    bool headset;
    bool handsFree;
    bool serialPort;
    bool lowEnergy;
    bool known;
};

enum BtWalkMark : uint32_t { BT_WALK_ASK = 1, BT_WALK_CONNECT = 2, BT_WALK_SKIP = 4 };

struct BtDeviceRecord {
    BtDeviceAddress address;
    uint8_t weight;  // not 0: the user prefers it
    bool tag;        // it was connected when the list was last saved
    bool paired;
    bool visible;  // in the latest scan
    BtServiceSet services;
    bool connected;
    bool connecting;
    bool suffixed;  // its name has been made unique
    char name[BT_NAME_SIZE];
    BtWalkMark walkMark;
    uint8_t number;  // names it in menus, as long as it is listed; never 0
};

void bt_DeviceListCreate();
void bt_DeviceListDestroy();
bool bt_DeviceListExists();
std::span<BtDeviceRecord> bt_Devices();  // none while there is no list

// A full list makes room: never by a connected device, by a paired one only when all are.
BtDeviceRecord* bt_DeviceAdd(const BtDeviceRecord& device, const char* name);
BtDeviceRecord* bt_DeviceSeen(BtDeviceAddress address, const char* name);  // added if it is new
void bt_MergePairList(std::span<const KitDevice> paired);  // the kit has the keys, so it is right
void bt_ResolveDuplicateNames();

// Null: there is none.
BtDeviceRecord* bt_FindDeviceByAddress(BtDeviceAddress address);
BtDeviceRecord* bt_DeviceWithNumber(uint32_t number);
BtDeviceRecord* bt_PairedAt(size_t place);
BtDeviceRecord* bt_FreeAt(size_t place);  // available and not connected
BtDeviceRecord* bt_FirstConnected();
BtDeviceRecord* bt_FirstConnectedOfKind(BtDeviceAddress like);  // classic or low energy
BtDeviceRecord* bt_PairedToDrop();
uint8_t bt_CountPaired();
uint8_t bt_CountFree();

constexpr bool bt_IsLowEnergy(BtDeviceAddress address) { return (address >> 48 & 1) != 0; }
bool bt_DeviceIsAvailable(const BtDeviceRecord& device);
bool bt_AnyAudioConnected();
bool bt_DeviceSetConnectedByAddress(BtDeviceAddress address, bool connected);  // what it was
void bt_DeviceSetPairedByAddress(BtDeviceAddress address, bool paired);

// The paired devices in turn. One that is marked BT_WALK_ASK comes again until bt_WalkMark.
void bt_WalkReset(bool keepWeighted, bool full);
const BtDeviceRecord* bt_WalkNext();  // null: the end
void bt_WalkMark(bool wanted);

struct BtAddressText {
    char text[20];
};
BtAddressText bt_FormatAddress(BtDeviceAddress address);
void bt_CopyDeviceName(char* out, const char* name);  // into BT_NAME_SIZE bytes
BtDeviceAddress bt_AddressFromBytes(const uint8_t (&bytes)[BT_ADDRESS_SIZE]);
void bt_AddressToBytes(BtDeviceAddress address, uint8_t (&bytes)[BT_ADDRESS_SIZE]);
