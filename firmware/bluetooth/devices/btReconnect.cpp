#include "bluetooth/devices/btReconnect.h"

#include <algorithm>

#include "bluetooth/devices/btLinks.h"
#include "bluetooth/devices/btSerialLink.h"
#include "bluetooth/devices/btVisibility.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t LOOK_MS = 1000;
constexpr uint64_t BETWEEN_ATTEMPTS_MS = 5000;
constexpr uint64_t GIVE_UP_MS = 100'000;
constexpr uint8_t MOST_ATTEMPTS = 2;
constexpr int ERROR_LIST_FULL = 1535;

struct Candidate {
    BtDeviceAddress address;
    uint64_t firstSeenMs;  // 0: not yet
    uint64_t lastAttemptMs;
    uint8_t attempts;
};
using Candidates = BoundedList<Candidate, BT_MOST_DEVICES>;

void look(TimeoutHolder*);

constinit struct {
    Candidates lost;
    Candidates atStart;
    Candidates lastConnected;
    uint32_t attempts;  // of the request that is being served
    uint32_t connected;
    TimeoutHolder timer{.callback = look};
} self{};

// The timer runs for as long as anybody is lost, also while another request is served or the user
// searches.
void look(TimeoutHolder*) {
    baseLib_TimeoutArm(&self.timer, self.lost.empty() ? 0 : LOOK_MS);
    if (btMgr_ActivityState() != BT_IDLE || btMgr_IsScanning()) return;
    if (btMgr_Kind() == BT_KIND_LOST) return btMgr_Continue();
    if (btMgr_Kind() != BT_KIND_NONE || self.lost.empty()) return;
    if (!btMgr_Request(BT_KIND_LOST)) btMgr_ForgetLost();
}

// By a device that the user has connected meanwhile.
bool isReplaced(const BtDeviceRecord& device) {
    if (device.services.handsFree || device.services.headset) return btMgr_HasHeadset();
    const BtDeviceAddress inUse = btMgr_DataDevice();
    return inUse != 0 && inUse != device.address;
}

bool isOver(const Candidate& candidate, uint64_t nowMs) {
    const BtDeviceRecord* device = bt_FindDeviceByAddress(candidate.address);
    return device == nullptr || device->connected || !device->paired || isReplaced(*device) ||
           nowMs - candidate.firstSeenMs > GIVE_UP_MS;
}

}  // namespace

bool btMgr_FillCandidates() {
    btMgr_RefillLastConnected();
    self.atStart = self.lastConnected;
    return !self.atStart.empty();
}

void btMgr_RefillLastConnected() {
    self.lastConnected = {};
    for (const BtDeviceRecord& device : bt_Devices()) {
        if (device.connected || device.tag) self.lastConnected.add({device.address});
    }
}

bool btMgr_HasLastConnected() { return !self.lastConnected.empty(); }

BtProgress btMgr_TryCandidates(BtKind kind, bool firstPass) {
    Candidates& list = kind == BT_KIND_AT_START ? self.atStart : self.lastConnected;
    if (firstPass) {
        self.attempts = self.connected = 0;
        for (Candidate& candidate : list) candidate.attempts = 0;
    }
    Candidate* chosen = nullptr;
    for (Candidate& candidate : list) {
        BtDeviceRecord* device = bt_FindDeviceByAddress(candidate.address);
        if (!device || device->connected || !device->paired || !bt_DeviceIsAvailable(*device))
            continue;
        device->connecting = true;
        if (candidate.attempts < MOST_ATTEMPTS) chosen = &candidate;
    }
    if (chosen != nullptr) {
        chosen->attempts++;
        self.attempts++;
        return btMgr_Serve(chosen->address);
    }
    if (kind != BT_KIND_AT_START || self.attempts != 0)
        btMgr_Event(BT_EVENT_ALL_TRIED, 0, self.connected);
    return BT_DONE;
}

void btMgr_CountConnected() { self.connected++; }

void btMgr_AddLost(BtDeviceAddress address) {
    btMgr_ForgetLost(address);
    if (!self.lost.add({address}))
        sysErr_Record(ERROR_LIST_FULL, self.lost.size(), BT_MOST_DEVICES);
    look(&self.timer);
}

void btMgr_ForgetLost(BtDeviceAddress address) {
    self.lost.count -= std::ranges::remove(self.lost, address, &Candidate::address).size();
    if (address == 0) self.lost = {};
}

BtProgress btMgr_TryLost() {
    const uint64_t nowMs = osClock_Milliseconds();
    for (Candidate& candidate : self.lost) {
        if (candidate.firstSeenMs == 0) candidate.firstSeenMs = candidate.lastAttemptMs = nowMs;
    }
    const auto goes = [=](const Candidate& candidate) { return isOver(candidate, nowMs); };
    self.lost.count -= std::ranges::remove_if(self.lost, goes).size();
    if (self.lost.empty()) return BT_DONE;
    Candidate& next = *std::ranges::min_element(self.lost, {}, &Candidate::lastAttemptMs);
    if (next.lastAttemptMs + BETWEEN_ATTEMPTS_MS > nowMs) {
        btMgr_SetActivity(BT_IDLE);
        return BT_UNDER_WAY;
    }
    next.lastAttemptMs = nowMs;
    return btMgr_Serve(next.address);
}
