#include "bluetooth/kitport/btAccess.h"

#include <algorithm>
#include <cstring>

#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

enum Slot : uint32_t { SLOT_DISCOVERABLE, SLOT_CONNECTABLE, SLOT_SCAN, SLOT_CALLS, SLOT_COUNT };

constinit struct { SvcChanRecord slots[SLOT_COUNT]; } self{};

// --- What is on while its channel is open

constexpr int (*setMode[SLOT_COUNT])(bool on) = {kitSetDiscoverable, kitSetConnectable,
                                                 kitSetInquiring, nullptr};

void onSwitchedOn(const BtOperation& operation, KitStatus status, uint32_t) {
    SvcChanRecord* service = &self.slots[operation.arguments.number];
    if (status != KIT_OK) return bt_Reply(service, {.error = BT_LINK_FAILED, .detail = status});
    if (operation.arguments.number != SLOT_SCAN) bt_Reply(service, {});
}

template <bool On>
void switchMode(SvcChanRecord* service) {
    const auto slot = static_cast<uint32_t>(service - self.slots);
    if (setMode[slot] == nullptr) return;
    const auto call = [](const BtOperation& operation) {
        return setMode[operation.arguments.number](On);
    };
    bt_RunOperation(
        bt_GapRecord(),
        {.call = call, .done = On ? onSwitchedOn : nullptr, .arguments = {.number = slot}});
}

template <Slot Which>
SvcChanRecord* bind(ServiceLink* link) {
    if (self.slots[Which].link != nullptr) return svcChan_Refuse(link, SERVICE_BUSY);
    return svcChan_Bind(&self.slots[Which], link, switchMode<false>,
                        [](SvcChanRecord* service, const void*) { switchMode<true>(service); });
}

void report(Slot slot, const KitDevice& device) {
    BtReply reply{.address = bt_DeviceIdRemember(device)};
    bt_CopyDeviceName(reply.name, device.name);
    if (reply.address != 0) bt_Reply(&self.slots[slot], reply);
}

// --- Pairing

void complete(const BtOperation& operation, KitStatus status, uint32_t) {
    const bool ok = bt_HasSucceeded(operation, status, {KIT_FAILED, KIT_WRONG_PIN});
    bt_CompleteRequest(operation.request, {.ok = ok, .count = status});
}

template <int (*Call)(KitDeviceId), KitEvent CompletedBy>
void askDevice(BtRequest* request) {
    const auto call = [](const BtOperation& operation) {
        return Call(bt_DeviceIdOf(operation.request->address));
    };
    bt_RunOperation(bt_GapRecord(), {CompletedBy, call, complete, request});
}

void asi_Handle_RejectConnectionRequest(BtDeviceAddress address, BtRejectReason reason) {
    const auto call = [](const BtOperation& operation) {
        return kitReject(bt_DeviceIdOf(operation.arguments.address), operation.arguments.number);
    };
    bt_RunOperation(bt_GapRecord(), {.completedBy = KIT_REJECTED,
                                     .call = call,
                                     .arguments = {.address = address, .number = reason}});
}

// It is a part of the pairing that is under way, so it doesn't wait its turn.
void gap_Handle_PIN_CODE_REQUEST_INDICATION(const KitDevice& device) {
    char code[BT_CODE_SIZE];
    bt_FindPairingCode(device.name, code);
    if (kitReplyPin(device.id, code) != KIT_BEGUN) bt_RecordSurprise(KIT_PIN_WANTED, KIT_FAILED);
}

void asi_CallbackInContextHandler_RequestPairList(BtRequest* request) {
    uint32_t count = 0;
    BtResult result{.ok = kitPairedDevices({}, &count) == KIT_DONE};
    if (count != 0) {
        auto* devices = static_cast<KitDevice*>(osHeap_Calloc(count, sizeof(KitDevice)));
        result.list = devices;
        result.ok = kitPairedDevices({devices, count}, &result.count) == KIT_DONE;
        result.count = std::min(result.count, count);
        for (const KitDevice& device : std::span(devices, result.count))
            bt_DeviceIdRemember(device);
    }
    bt_CompleteRequest(request, result);
}

bool readCode(const char* wanted, char (&code)[BT_CODE_SIZE]) {
    const uint16_t count = paramDb_IsLoaded(1) ? paramDb_RecordCount(table_pairingCode) : 0;
    for (uint16_t record = 0; record < count; record++) {
        char name[BT_NAME_SIZE];
        paramDb_ReadText(pairingCode_name, record, name);
        if (strcmp(name, wanted) != 0) continue;
        paramDb_ReadText(pairingCode_code, record, code);
        return true;
    }
    return false;
}

}  // namespace

void bt_MakeDiscoverable(BtEndpoint* endpoint, const BtCallbacks& callbacks, uint32_t ms) {
    bt_OpenChannel(endpoint, callbacks, {.factory = bind<SLOT_DISCOVERABLE>, .mostMs = ms});
}
void bt_MakeConnectable(BtEndpoint* endpoint, const BtCallbacks& callbacks) {
    bt_OpenChannel(endpoint, callbacks, {.factory = bind<SLOT_CONNECTABLE>});
}
void bt_ScanDevices(BtEndpoint* endpoint, const BtCallbacks& callbacks, uint32_t ms) {
    bt_OpenChannel(endpoint, callbacks, {.factory = bind<SLOT_SCAN>, .mostMs = ms});
}
void bt_ListenConnectionRequests(BtEndpoint* endpoint, const BtCallbacks& callbacks) {
    bt_OpenChannel(endpoint, callbacks, {.factory = bind<SLOT_CALLS>});
}

void bt_Pair(BtCallback callback, BtDeviceAddress address) {
    bt_PostRequest(askDevice<kitPair, KIT_PAIRED>, {callback, address});
}
void bt_Unpair(BtCallback callback, BtDeviceAddress address) {
    bt_PostRequest(askDevice<kitUnpair, KIT_UNPAIRED>, {callback, address});
}
void bt_AcceptConnection(BtCallback callback, BtDeviceAddress address) {
    bt_PostRequest(askDevice<kitAccept, KIT_ACCEPTED>, {callback, address});
}
void bt_RejectConnection(BtDeviceAddress address, BtRejectReason reason) {
    osMsg_Call<asi_Handle_RejectConnectionRequest>(TASK_ID_BLUETOOTH_MAIN, address, reason);
}
void bt_RequestPairList(BtCallback callback) {
    bt_PostRequest(asi_CallbackInContextHandler_RequestPairList, {callback});
}

BtCodeMatch bt_FindPairingCode(const char* deviceName, char (&code)[BT_CODE_SIZE]) {
    if (readCode(deviceName, code)) return BT_CODE_BY_NAME;
    if (readCode("*", code)) return BT_CODE_FOR_ALL;
    code[0] = '\0';
    return BT_NO_CODE;
}

void bt_GapEventHandler(BtServiceRecord*, KitEvent event, KitStatus status,
                        const KitEventData& data) {
    const bool meansNothing = (event >= KIT_INQUIRY_ENDED && event <= KIT_REMOTE_NAME) ||
                              (event >= KIT_DEVICE_GONE && event <= KIT_LAST_DEVICE_NEWS);
    if (meansNothing) return;  // each link tells its own end
    if (status == KIT_OK) {
        if (event == KIT_DEVICE_FOUND) return report(SLOT_SCAN, data.device);
        if (event == KIT_DEVICE_CALLS) return report(SLOT_CALLS, data.device);
        if (event == KIT_PIN_WANTED) return gap_Handle_PIN_CODE_REQUEST_INDICATION(data.device);
    }
    bt_RecordSurprise(event, status);
}

bool bt_AnyAccessServiceOpen() {
    return std::ranges::any_of(self.slots, [](const SvcChanRecord& slot) { return slot.link; });
}
