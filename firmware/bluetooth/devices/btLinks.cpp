#include "bluetooth/devices/btLinks.h"

#include <cstring>
#include <utility>

#include "bluetooth/devices/btMenu.h"
#include "bluetooth/devices/btReconnect.h"
#include "bluetooth/devices/btSerialLink.h"
#include "bluetooth/kitport/btAccess.h"
#include "bluetooth/kitport/btHeadset.h"
#include "bluetooth/kitport/btSerialProfile.h"
#include "cp/audio/audioOut.h"
#include "cp/audio/btAudio.h"
#include "hal/controls/accessoryKeys.h"

namespace {

constexpr uint32_t RETRY_MS = 100;
constexpr uint8_t LINK_WITH_AUDIO = 1;

void openGateway(TimeoutHolder*);

constinit struct {
    BtDeviceAddress headset;  // connected, or being connected; 0: none
    bool headsetIsUp;
    BtEndpoint link;
    TimeoutHolder retry{.callback = openGateway};
    void (*audioOpened)(bool success);  // the audio path's, in its task
} self{};

void closeHeadset() {
    const BtDeviceAddress address = std::exchange(self.headset, 0);
    baseLib_TimeoutCancel(&self.retry);
    bt_CloseChannel(&self.link);
    btMgr_CloseButtonLink();
    accKey_OnLinkClosed(address);
    if (std::exchange(self.headsetIsUp, false)) audioOut_PostBtDisconnected();
}

void onHeadsetConnected(const BtReply&) {
    self.headsetIsUp = true;
    audioOut_PostBtConnected(LINK_WITH_AUDIO);
    btMgr_Event(BT_EVENT_HEADSET_UP, self.headset);
}

// Without low energy, the gateway also serves a hands-free device.
void onHeadsetError(BtError error) {
    if (error == BT_BUSY || error == BT_NOT_OFFERED)
        return baseLib_TimeoutArm(&self.retry, RETRY_MS);
    const BtDeviceAddress address = self.headset;
    closeHeadset();
    btMgr_LinkLost(address);
}

constexpr BtCallbacks headsetCallbacks = {onHeadsetConnected, onHeadsetError};

void openGateway(TimeoutHolder*) { bt_HspAgConnect(&self.link, headsetCallbacks, self.headset); }

void connectHeadset(const BtDeviceRecord& device) {
    if (self.headset != 0) btMgr_Drop(self.headset);
    btMgr_SetActivity(BT_CONNECTING_HEADSET, device.address);
    self.headset = device.address;
    if (!device.services.handsFree) return openGateway(&self.retry);
    bt_LeConnect(&self.link, headsetCallbacks, device.address);
}

void openAudio(void (*opened)(bool success)) {
    self.audioOpened = opened;
    bt_HspAgConnectAudio(
        [](BtDeviceAddress, const BtResult& result) { self.audioOpened(result.ok); }, true);
}

constexpr HeadsetLinkOps talkButtonsLink = {
    .isUp = btReq_IsBluetoothLinkActive,
    .connect = [] { btReq_CheckBluetoothLink(); },
};

// A device that has just been paired in vain isn't kept.
void onDiscovered(BtDeviceAddress address, const BtResult& result) {
    if (!btMgr_IsAt(BT_DISCOVERING, address)) return;
    BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    if (device != nullptr && result.ok) {
        const bool isDialler = strcmp(device->name, "pppd") == 0;
        device->services =
            isDialler ? BtServiceSet{.serialPort = true, .known = true} : result.services;
        const BtServiceSet& services = device->services;
        if (services.headset || services.handsFree || services.serialPort) {
            btMgr_SetActivity(BT_DISCOVERED, address);
            return btMgr_Continue();
        }
    }
    if (btMgr_Kind() == BT_KIND_PAIR) btMgr_Forget(address);
    btMgr_Event(BT_EVENT_FAILED, address);
}

}  // namespace

void btMgr_InitLinks() {
    btAudio_SetConnector(openAudio);
    accKey_SetHeadsetLink(&talkButtonsLink);
}

BtProgress btMgr_Discover(BtDeviceAddress address) {
    btMgr_SetActivity(BT_DISCOVERING, address);
    bt_DiscoverServices(onDiscovered, address);
    return BT_UNDER_WAY;
}

BtProgress btMgr_ConnectByServices(BtDeviceAddress address) {
    const BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    const BtServiceSet services = device != nullptr ? device->services : BtServiceSet{};
    if (services.handsFree || services.headset) {
        connectHeadset(*device);
    } else if (services.serialPort) {
        if (const BtDeviceAddress former = btMgr_DataDevice()) btMgr_Drop(former);
        btMgr_OpenDataLink(address);
    } else {
        btMgr_Event(BT_EVENT_FAILED, address);
        return BT_NOT_BEGUN;
    }
    return BT_UNDER_WAY;
}

BtProgress btMgr_OnHeadsetUp(BtDeviceAddress address) {
    accKey_UpdateMode();
    accKey_LoadTable(address);
    bt_DeviceSetConnectedByAddress(address, true);
    btReq_SaveDeviceList();
    btReq_PostBluetoothState(true);
    const BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    if (device == nullptr || !device->services.serialPort) return BT_DONE;
    btMgr_OpenButtonLink(address);
    return BT_UNDER_WAY;
}

bool btMgr_HasHeadset() { return self.headsetIsUp; }

void btMgr_CloseLinks(BtDeviceAddress address) {
    bt_DeviceSetConnectedByAddress(address, false);
    if (address == 0 || (address != self.headset && address != btMgr_DataDevice())) return;
    if (address == self.headset) closeHeadset();
    if (address == btMgr_DataDevice()) btMgr_CloseDataLink();
    bt_RejectConnection(address, BT_REJECT_ENDED_BY_USER);
}

void btMgr_Drop(BtDeviceAddress address) {
    btMgr_CloseLinks(address);
    btMgr_ForgetLost(address);
    btReq_SaveDeviceList();
    const BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    btMgr_Tell(BT_NEWS_DISCONNECTED, device != nullptr ? device->name : "");
}

BtProgress btMgr_Forget(BtDeviceAddress address) {
    BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    if (device == nullptr) return BT_DONE;
    if (device->connected) btMgr_Drop(address);
    if (device->paired && !bt_IsLowEnergy(address)) {
        btMgr_SetActivity(BT_UNPAIRING, address);
        bt_Unpair(
            [](BtDeviceAddress gone, const BtResult&) { btMgr_Event(BT_EVENT_UNPAIRED, gone); },
            address);
        return BT_UNDER_WAY;
    }
    device->paired = device->tag = false;
    btMgr_TellPairedList();
    btReq_SaveDeviceList();
    return BT_DONE;
}
