#include "bluetooth/devices/btMenu.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "bluetooth/devices/btLinks.h"
#include "bluetooth/devices/btVisibility.h"
#include "cp/audio/audioOut.h"
#include "pers/interface/keyMessages.h"
#include "storage/config/persStore.h"

namespace {

enum LinkStateMode : uint32_t { SOUND_FOLLOWS_TALK_KEY, SOUND_IN_HEADSET };
enum StoredService : uint16_t {
    STORED_HEADSET = 2,
    STORED_SERIAL_PORT = 4,
    STORED_HANDS_FREE = 8,
    STORED_LOW_ENERGY = 16
};

struct StoredDevice {
    uint8_t weight;
    uint8_t wasConnected;
    uint8_t unused[6];
    Be64 address;
    Be16 services;  // 0: not known
    char name[32];
    uint8_t spare[14];
};
struct BtDeviceListImage {
    uint8_t count;
    uint8_t unused[7];
    StoredDevice devices[6];
};
static_assert(sizeof(BtDeviceListImage) == 392);

constinit struct {
    bool started;
    uint32_t linkStateMode;
} self{};

uint16_t bitsOf(const BtServiceSet& services) {
    return static_cast<uint16_t>(
        services.headset * STORED_HEADSET | services.serialPort * STORED_SERIAL_PORT |
        services.handsFree * STORED_HANDS_FREE | services.lowEnergy * STORED_LOW_ENERGY);
}

BtServiceSet servicesOf(uint16_t bits) {
    return {.headset = (bits & STORED_HEADSET) != 0,
            .handsFree = (bits & STORED_HANDS_FREE) != 0,
            .serialPort = (bits & STORED_SERIAL_PORT) != 0,
            .lowEnergy = (bits & STORED_LOW_ENERGY) != 0,
            .known = bits != 0};
}

void btReq_RestoreDeviceList() {
    if (!bt_DeviceListExists()) bt_DeviceListCreate();
    BtDeviceListImage image;
    if (!persStore_ReadItem(PERS_ITEM_BLUETOOTH_DEVICES, &image, sizeof image)) return;
    const size_t count = std::min<size_t>(image.count, std::size(image.devices));
    for (StoredDevice& stored : std::span(image.devices, count)) {
        if (stored.address == 0 || bt_FindDeviceByAddress(stored.address) != nullptr) continue;
        stored.name[sizeof stored.name - 1] = '\0';
        bt_DeviceAdd({.address = stored.address,
                      .weight = stored.weight,
                      .tag = stored.wasConnected != 0,
                      .paired = true,
                      .visible = true,
                      .services = servicesOf(stored.services)},
                     stored.name);
    }
}

bool saveAndShow() {
    btReq_SaveDeviceList();
    btMgr_TellPairedList();
    return true;
}

bool move(BtDeviceRecord& device, int places) {
    size_t place = 0;
    while (bt_PairedAt(place) != &device) place++;
    BtDeviceRecord* other = bt_PairedAt(place + places);
    if (other == nullptr) return false;
    std::swap(device, *other);
    return saveAndShow();
}

void rename(BtDeviceRecord& device, const BluetoothRequest& request) {
    char name[BT_NAME_SIZE];
    bt_CopyDeviceName(name, request.text.text[0] != '\0' ? request.text.text : nullptr);
    for (const BtDeviceRecord& other : bt_Devices()) {
        if (&other == &device || strcmp(other.name, name) != 0) continue;
        return btMgr_Tell(BT_NEWS_NAME_EXISTS, device.name);
    }
    bt_CopyDeviceName(device.name, name);
    saveAndShow();
    btMgr_Tell(BT_NEWS_RENAMED, name);
}

// False: refused. A device can have left the list while the menu was open.
bool serve(const BluetoothRequest& request) {
    const uint32_t value = request.device;
    BtDeviceRecord* device = bt_DeviceWithNumber(value);
    if (device != nullptr && !device->paired) device = nullptr;
    switch (request.operation) {
        case BT_MENU_START:
            return true;
        case BT_MENU_SET_MODE:
            if (value > BT_MODE_TAKES_CALLS) return false;
            btMgr_SetMode(static_cast<BtMode>(value));
            btMgr_ReportStatus();
            return true;
        case BT_MENU_SET_NO_PREFERENCES:
            btMgr_SetNoPreferences(value != 0);
            return true;
        case BT_MENU_WALK:
            return btMgr_Request(BT_KIND_WALK);
        case BT_MENU_CONNECT_LAST:
            return btMgr_Request(BT_KIND_LAST_CONNECTED);
        case BT_MENU_DROP_ALL:
            return btMgr_Request(BT_KIND_DROP_ALL);
        case BT_MENU_WALK_NO:
            btMgr_Event(BT_EVENT_WALK_NO);
            return true;
        case BT_MENU_WALK_YES:
            btMgr_Event(BT_EVENT_WALK_YES);
            return true;
        case BT_MENU_CONNECT:
            return device && btMgr_Request(BT_KIND_CONNECT, device->address);
        case BT_MENU_DROP:
            return device && btMgr_Request(BT_KIND_DROP, device->address);
        case BT_MENU_PREFER:
        case BT_MENU_PREFER_NOT:
            if (device) device->weight = request.operation == BT_MENU_PREFER;
            return device && saveAndShow();
        case BT_MENU_MOVE_UP:
            return device && move(*device, -1);
        case BT_MENU_MOVE_DOWN:
            return device && move(*device, 1);
        case BT_MENU_FORGET:
            return device && btMgr_Request(BT_KIND_FORGET, device->address);
        case BT_MENU_FORGET_ALL:
            return btMgr_Request(BT_KIND_FORGET_ALL);
        case BT_MENU_CANCEL:
            btMgr_Event(btMgr_Kind() == BT_KIND_PAIR ? BT_EVENT_PAIRING_GIVEN_UP
                                                     : BT_EVENT_GIVEN_UP);
            return true;
        case BT_MENU_CODE:
            if (btMgr_ActivityState() != BT_WANTS_CODE) return false;
            btMgr_Event(BT_EVENT_CODE_FOUND);
            return true;
        case BT_MENU_IDENTIFY:
            if (device) btMgr_Tell(BT_NEWS_REFUSED, device->name);
            return device;
        case BT_MENU_RENAME:
            if (device) rename(*device, request);
            return device;
        case BT_MENU_ANSWER_CALLER:
            return btMgr_AnswerCaller(value == 1);
        case BT_MENU_SET_LINK_STATE_MODE:
            self.linkStateMode = value;
            btReq_PostBluetoothState(true);
            return true;
        case BT_MENU_DISCOVERABLE:
            btMgr_SetDiscoverable(value != 0);
            return true;
        case BT_MENU_CONNECTABLE:
            btMgr_SetConnectable(value != 0);
            return true;
    }
    sysErr_FatalStop(request.operation, value);
}

}  // namespace

void btReq_Handle(const BluetoothRequest& request, bool hasSameUser) {
    if (request.operation == BT_MENU_START && !std::exchange(self.started, true)) {
        btReq_RestoreDeviceList();
        btMgr_Start(hasSameUser);
    } else if (!self.started || !serve(request)) {
        btMgr_Tell(BT_NEWS_REFUSED);
    }
}

void btReq_SaveDeviceList() {
    BtDeviceListImage image{};
    for (StoredDevice& stored : image.devices) {
        const BtDeviceRecord* device = bt_PairedAt(image.count);
        if (device == nullptr) break;
        stored = {.weight = device->weight,
                  .wasConnected = device->connected || device->connecting,
                  .address = device->address,
                  .services = bitsOf(device->services)};
        baseLib_StrlcpyUtf8(stored.name, device->name, sizeof stored.name);
        image.count++;
    }
    persStore_SaveItem(PERS_ITEM_BLUETOOTH_DEVICES, &image, sizeof image);
}

// A computer's link carries no sound, so it doesn't count.
bool btReq_IsBluetoothLinkActive() { return btMgr_HasHeadset(); }

bool btReq_CheckBluetoothLink() {
    if (!btMgr_HasHeadset()) btMgr_Tell(BT_NEWS_FAULT);
    return btMgr_HasHeadset();
}

void btReq_PostBluetoothState(bool headsetTalks) {
    const bool wanted = self.linkStateMode == SOUND_IN_HEADSET ||
                        (self.linkStateMode == SOUND_FOLLOWS_TALK_KEY && headsetTalks);
    if (btMgr_HasHeadset()) audioOut_SetBtAudioWantedPosted(wanted);
}

uint32_t btReq_FilterModeForBluetooth(uint32_t mode) {
    if (!btMgr_HasHeadset()) return mode ^ AUDIO_OF_HEADSET;
    btReq_PostBluetoothState(mode == AUDIO_OF_HEADSET);
    return 0;
}
