#include "bluetooth/devices/btVisibility.h"

#include <cstdio>
#include <utility>

#include "bluetooth/devices/btManager.h"
#include "bluetooth/kitport/btAccess.h"
#include "bluetooth/kitport/btService.h"
#include "pers/core/persNotices.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramEdit.h"

namespace {

constexpr uint32_t SCAN_MS = 45'000;
constexpr uint32_t DISCOVERABLE_MS = 90'000;
constexpr int ERROR_SERVICE_ENDED = 1530;
constexpr size_t LONGEST_NAME = 40;

enum StackState : uint32_t { STACK_OFF, STACK_STARTING, STACK_UP, STACK_SHUT_DOWN };

struct Wishes {  // for when the stack is up
    bool scan;
    bool discoverable;
    bool connectable;
};

constinit struct {
    StackState stack;
    Wishes wishes;
    char localName[LONGEST_NAME + sizeof "-2147483648 "];
    BtDeviceAddress caller;  // whom the user has been asked about
    BtEndpoint scan;
    BtEndpoint discoverable;
    BtEndpoint connectable;
    BtEndpoint calls;
} self{};

void recordError(BtError error) {
    if (error != BT_TIME_IS_UP) sysErr_Record(ERROR_SERVICE_ENDED, error);
}

// --- Searching

void tellSearch(bool goesOn) {
    osMsg_Send(TASK_ID_PERS, PeerSearchNotice{.found = bt_CountFree(), .searching = goesOn});
}

void onFound(const BtReply& found) {
    bt_DeviceSeen(found.address, found.name);
    bt_ResolveDuplicateNames();
    tellSearch(true);
}

void onScanEnded(BtError error) {
    recordError(error);
    tellSearch(false);
}

void beginScan() {
    bt_CloseChannel(&self.scan);
    for (BtDeviceRecord& device : bt_Devices()) device.visible = false;
    bt_ScanDevices(&self.scan, {onFound, onScanEnded}, SCAN_MS);
}

// --- Being called

// A paired device keeps its key: it may not let itself be paired again.
void onAccepted(BtDeviceAddress address, const BtResult& result) {
    const BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    const BtKind kind = device != nullptr && device->paired ? BT_KIND_CONNECT : BT_KIND_PAIR;
    if (!result.ok || btMgr_Request(kind, address)) return;
    bt_RejectConnection(address, BT_REJECT_NO_RESOURCES);
}

// Its user has taken his time, and the device may have gone.
void onAnswered(BtDeviceAddress address, const BtResult& result) {
    if (!result.ok) btMgr_ReportStatus(BT_NEWS_FAILED, address);
    onAccepted(address, result);
}

void onCall(const BtReply& call) {
    const BtDeviceRecord* device = bt_DeviceSeen(call.address, call.name);
    if (device->paired) {
        btMgr_EndScan();
        return bt_AcceptConnection(onAccepted, call.address);
    }
    bt_ResolveDuplicateNames();
    self.caller = call.address;
    btMgr_Tell(BT_NEWS_CALLS, device->name);
}

void onConnectable(const BtReply&) {
    if (!bt_IsOpen(self.calls)) bt_ListenConnectionRequests(&self.calls, {onCall, recordError});
}

// --- The stack

void grantWishes() {
    const Wishes wishes = std::exchange(self.wishes, {});
    if (wishes.scan) beginScan();
    if (wishes.discoverable) {
        bt_CloseChannel(&self.discoverable);
        bt_MakeDiscoverable(&self.discoverable, {[](const BtReply&) {}, recordError},
                            DISCOVERABLE_MS);
    }
    if (wishes.connectable && !bt_IsOpen(self.connectable)) {
        bt_MakeConnectable(&self.connectable, {onConnectable, recordError});
    }
}

const char* localName() {
    char name[LONGEST_NAME + 1];
    paramDb_ReadText(bluetooth_name, 0, name);
    const bool withNumber = paramDb_ReadField(bluetooth_nameWithNumber) != 0;
    const int width = *name == '\0' && withNumber ? 0 : 8;
    const int length = snprintf(self.localName, sizeof name, "%-*s", width, *name ? name : "DMR");
    if (withNumber) {
        snprintf(self.localName + length, sizeof self.localName - sizeof name, "-%ld",
                 static_cast<long>(paramDb_Db3Value()));
    }
    self.localName[LONGEST_NAME] = '\0';
    return self.localName;
}

void failStart(BtNews why = BT_NEWS_FAULT) {
    self.stack = STACK_OFF;
    if (std::exchange(self.wishes, {}).scan) osMsg_Send(TASK_ID_PERS, PeerSearchNotice{});
    btMgr_OnStackFailed(why);
}

void onPairList(BtDeviceAddress, const BtResult& result) {
    if (self.stack != STACK_STARTING) return;
    if (result.ok) bt_MergePairList({static_cast<const KitDevice*>(result.list), result.count});
    self.stack = STACK_UP;
    btMgr_TellPairedList();
    btMgr_Continue();
    grantWishes();
}

void onActivated(BtDeviceAddress, const BtResult& result) {
    if (self.stack != STACK_STARTING) return;
    if (result.ok) return bt_RequestPairList(onPairList);
    bt_StopController([](BtDeviceAddress, const BtResult&) {});  // the console has the stack
    failStart();
}

void onControllerStarted(BtDeviceAddress, const BtResult& result) {
    if (self.stack != STACK_STARTING) return;
    if (result.portInUse) return failStart(BT_NEWS_PORT_IN_USE);
    if (!result.ok) return failStart();
    bt_ActivateStack(onActivated, localName());
}

bool startStack() {
    if (self.stack == STACK_OFF) {
        self.stack = STACK_STARTING;
        bt_StartController(onControllerStarted);
    }
    return self.stack == STACK_UP;
}

}  // namespace

bool btMgr_NeedStack() {
    if (bt_IsOpen(self.scan)) {
        btMgr_EndScan();
        tellSearch(false);
    }
    return startStack();
}

void btMgr_ShutDownStack() {
    self.stack = STACK_SHUT_DOWN;
    btMgr_EndScan();
    btMgr_SetConnectable(false);
}

void btMgr_Scan() {
    self.wishes.scan = true;
    if (startStack()) grantWishes();
}

void btMgr_EndScan() {
    self.wishes.scan = false;
    bt_CloseChannel(&self.scan);
}

void btMgr_TellFoundList() { tellSearch(self.wishes.scan || btMgr_IsScanning()); }
bool btMgr_IsScanning() { return bt_IsOpen(self.scan); }

void btMgr_SetDiscoverable(bool on) {
    self.wishes.discoverable = on;
    if (on) return btMgr_SetConnectable(true);
    bt_CloseChannel(&self.discoverable);
}

void btMgr_SetConnectable(bool on) {
    self.wishes.connectable = on;
    if (!on) {
        btMgr_SetDiscoverable(false);
        bt_CloseChannel(&self.connectable);
        bt_CloseChannel(&self.calls);
    } else if (startStack()) {
        grantWishes();
    }
}

bool btMgr_AnswerCaller(bool accept) {
    const BtDeviceAddress caller = std::exchange(self.caller, 0);
    if (caller == 0) return false;
    if (accept) {
        bt_AcceptConnection(onAnswered, caller);
    } else {
        bt_RejectConnection(caller, BT_REJECT_UNACCEPTABLE);
    }
    return true;
}
