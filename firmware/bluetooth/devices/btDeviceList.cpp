#include "bluetooth/devices/btDeviceList.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <tuple>
#include <utility>

#include "platform/BaseLibrary/textCodec.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constinit struct {
    BtDeviceRecord* records;
    size_t count;
    size_t walkIndex;
    uint8_t lastNumber;
} self{};

template <class Which>
BtDeviceRecord* nth(size_t place, Which which) {
    for (BtDeviceRecord& device : bt_Devices()) {
        if (which(device) && place-- == 0) return &device;
    }
    return nullptr;
}

bool isPaired(const BtDeviceRecord& device) { return device.paired; }
bool isFree(const BtDeviceRecord& device) {
    return bt_DeviceIsAvailable(device) && !device.connected;
}
bool isAudio(const BtDeviceRecord& device) {
    return !bt_IsLowEnergy(device.address) &&
           (device.services.handsFree || device.services.headset);
}

int worthOf(const BtDeviceRecord& device) {
    return device.weight + (bt_DeviceIsAvailable(device) ? 4 : 0) + (device.connected ? 3 : 0);
}

BtDeviceRecord* bt_DeviceToDrop() {
    const auto rank = [](const BtDeviceRecord* device) {
        return std::tuple(device->connected, device->paired, worthOf(*device));
    };
    BtDeviceRecord* least = self.records;
    for (BtDeviceRecord& device : bt_Devices()) {
        if (rank(&device) <= rank(least)) least = &device;
    }
    return least;
}

void addSuffix(BtDeviceRecord& device) {
    constexpr size_t SUFFIX_SIZE = 4;
    char stem[BT_NAME_SIZE - SUFFIX_SIZE + 1];
    baseLib_StrlcpyUtf8(stem, device.name, sizeof stem);
    snprintf(device.name, sizeof device.name, "%s\x12%02X", stem,
             static_cast<unsigned>(device.address & 0xFF));
    device.suffixed = true;
}

// Not the last one's, who may still be on the display.
uint8_t freeNumber() {
    do {
        self.lastNumber++;
    } while (self.lastNumber == 0 || bt_DeviceWithNumber(self.lastNumber));
    return self.lastNumber;
}

}  // namespace

void bt_DeviceListCreate() {
    if (self.records != nullptr) sysErr_FatalStop(self.count);
    self.records =
        static_cast<BtDeviceRecord*>(osHeap_Calloc(BT_MOST_DEVICES, sizeof(BtDeviceRecord)));
}

void bt_DeviceListDestroy() {
    self.count = 0;
    if (self.records != nullptr) osHeap_Free(std::exchange(self.records, nullptr));
}

bool bt_DeviceListExists() { return self.records != nullptr; }
std::span<BtDeviceRecord> bt_Devices() { return {self.records, self.count}; }

BtDeviceRecord* bt_DeviceAdd(const BtDeviceRecord& device, const char* name) {
    if (self.records == nullptr || bt_FindDeviceByAddress(device.address))
        sysErr_FatalStop(self.count);
    BtDeviceRecord* record =
        self.count < BT_MOST_DEVICES ? &self.records[self.count++] : bt_DeviceToDrop();
    *record = device;
    record->number = freeNumber();
    bt_CopyDeviceName(record->name, name);
    if (bt_IsLowEnergy(device.address)) record->services.lowEnergy = record->services.known = true;
    return record;
}

BtDeviceRecord* bt_DeviceSeen(BtDeviceAddress address, const char* name) {
    BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    if (device == nullptr) device = bt_DeviceAdd({.address = address}, name);
    device->visible = true;
    return device;
}

void bt_MergePairList(std::span<const KitDevice> paired) {
    for (BtDeviceRecord& device : bt_Devices()) device.paired &= bt_IsLowEnergy(device.address);
    for (const KitDevice& entry : paired) {
        bt_DeviceSetPairedByAddress(bt_AddressFromBytes(entry.address), true);
    }
    for (const KitDevice& entry : paired) {
        const BtDeviceAddress address = bt_AddressFromBytes(entry.address);
        if (!bt_FindDeviceByAddress(address)) bt_DeviceSeen(address, entry.name)->paired = true;
    }
}

void bt_ResolveDuplicateNames() {
    for (size_t i = 0; i < self.count; i++) {
        BtDeviceRecord& first = self.records[i];
        if (first.suffixed || first.paired || !bt_DeviceIsAvailable(first)) continue;
        bool hasTwin = false;
        for (BtDeviceRecord& later : bt_Devices().subspan(i + 1)) {
            if (later.suffixed || later.paired || strcmp(first.name, later.name) != 0) continue;
            addSuffix(later);
            hasTwin = true;
        }
        if (hasTwin) addSuffix(first);
    }
}

BtDeviceRecord* bt_FindDeviceByAddress(BtDeviceAddress address) {
    return nth(0, [=](const BtDeviceRecord& device) { return device.address == address; });
}
BtDeviceRecord* bt_DeviceWithNumber(uint32_t number) {
    return nth(0, [=](const BtDeviceRecord& device) { return device.number == number; });
}
BtDeviceRecord* bt_PairedAt(size_t place) { return nth(place, isPaired); }
BtDeviceRecord* bt_FreeAt(size_t place) { return nth(place, isFree); }
BtDeviceRecord* bt_FirstConnected() {
    return nth(0, [](const BtDeviceRecord& device) { return device.connected; });
}
BtDeviceRecord* bt_FirstConnectedOfKind(BtDeviceAddress like) {
    return nth(0, [=](const BtDeviceRecord& device) {
        return device.connected && bt_IsLowEnergy(device.address) == bt_IsLowEnergy(like);
    });
}

BtDeviceRecord* bt_PairedToDrop() {
    BtDeviceRecord* least = nullptr;
    for (BtDeviceRecord& device : bt_Devices()) {
        if (device.paired && (least == nullptr || worthOf(device) < worthOf(*least)))
            least = &device;
    }
    return least;
}

uint8_t bt_CountPaired() {
    return static_cast<uint8_t>(std::ranges::count_if(bt_Devices(), isPaired));
}
uint8_t bt_CountFree() { return static_cast<uint8_t>(std::ranges::count_if(bt_Devices(), isFree)); }

bool bt_DeviceIsAvailable(const BtDeviceRecord& device) {
    return device.visible || bt_IsLowEnergy(device.address);
}

bool bt_AnyAudioConnected() {
    return nth(0, [](const BtDeviceRecord& device) { return device.connected && isAudio(device); });
}

bool bt_DeviceSetConnectedByAddress(BtDeviceAddress address, bool connected) {
    BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    if (device == nullptr) return false;
    device->connecting = false;
    return std::exchange(device->connected, connected);
}

void bt_DeviceSetPairedByAddress(BtDeviceAddress address, bool paired) {
    if (BtDeviceRecord* device = bt_FindDeviceByAddress(address)) device->paired = paired;
}

void bt_WalkReset(bool keepWeighted, bool full) {
    for (BtDeviceRecord& device : bt_Devices()) {
        const bool unasked = !full || (!keepWeighted && device.weight != 0);
        device.walkMark = unasked ? BT_WALK_CONNECT : BT_WALK_ASK;
    }
    self.walkIndex = 0;
}

const BtDeviceRecord* bt_WalkNext() {
    for (; self.walkIndex < self.count; self.walkIndex++) {
        const BtDeviceRecord& device = self.records[self.walkIndex];
        if (device.walkMark == BT_WALK_SKIP || !device.paired || device.connected) continue;
        if (isAudio(device) && bt_AnyAudioConnected()) continue;
        if (device.walkMark != BT_WALK_ASK) self.walkIndex++;
        return &device;
    }
    return nullptr;
}

void bt_WalkMark(bool wanted) {
    if (self.walkIndex >= self.count) return;
    self.records[self.walkIndex].walkMark = wanted ? BT_WALK_CONNECT : BT_WALK_SKIP;
}

BtAddressText bt_FormatAddress(BtDeviceAddress address) {
    if (address == 0) return {"ADDRESS UNDEFINED"};
    constexpr char types[][3] = {"PA", "RA", "PI", "SI"};
    uint8_t b[BT_ADDRESS_SIZE];
    bt_AddressToBytes(address, b);
    BtAddressText out;
    snprintf(out.text, sizeof out.text, "%.2s%02X:%02X:%02X:%02X:%02X:%02X",
             bt_IsLowEnergy(address) ? types[address >> 49 & 3] : "", b[5], b[4], b[3], b[2], b[1],
             b[0]);
    return out;
}

void bt_CopyDeviceName(char* out, const char* name) {
    baseLib_StrlcpyUtf8(out, name != nullptr ? name : "NAME UNKNOWN", BT_NAME_SIZE);
}

BtDeviceAddress bt_AddressFromBytes(const uint8_t (&bytes)[BT_ADDRESS_SIZE]) {
    BtDeviceAddress address = 0;
    for (size_t i = 0; i < BT_ADDRESS_SIZE; i++) address |= BtDeviceAddress{bytes[i]} << 8 * i;
    return address;
}

void bt_AddressToBytes(BtDeviceAddress address, uint8_t (&bytes)[BT_ADDRESS_SIZE]) {
    for (size_t i = 0; i < BT_ADDRESS_SIZE; i++) bytes[i] = static_cast<uint8_t>(address >> 8 * i);
}
