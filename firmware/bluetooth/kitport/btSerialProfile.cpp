#include "bluetooth/kitport/btSerialProfile.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "bluetooth/kitport/btRecord.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr char SERVICE_NAME[] = "VemoComPort";

template <class Record>
Record* newRecord(const char* serviceName) {
    auto* record = osHeap_New<Record>();
    record->onClosed = [](BtServiceRecord* closed) { osHeap_Free(static_cast<Record*>(closed)); };
    bt_ServiceRecordAdd(record, serviceName);
    return record;
}

// --- Services

struct BtSdapRecord : BtServiceRecord {
    KitProfile found[3];
    bool secondAttempt;
};

BtServiceSet servicesOf(std::span<const KitProfile> profiles) {
    BtServiceSet services{.known = true};
    for (size_t i = 0; i < profiles.size(); i++) {
        if (profiles[i] == KIT_HEADSET) {
            services.headset = true;
        } else if (profiles[i] == KIT_HANDS_FREE) {
            services.handsFree = true;
        } else if (profiles[i] == KIT_SERIAL_PORT) {
            services.serialPort = true;
        } else {
            sysErr_Record(72, i, profiles[i]);
        }
    }
    return services;
}

int askForServices(const BtOperation& operation) {
    auto* record = static_cast<BtSdapRecord*>(operation.record);
    return kitDiscoverServices(record->handle, bt_DeviceIdOf(operation.request->address),
                               record->found, record->secondAttempt);
}

void onServicesFound(const BtOperation& operation, KitStatus status, uint32_t count) {
    auto* record = static_cast<BtSdapRecord*>(operation.record);
    BtResult result{.ok = bt_HasSucceeded(operation, status, {KIT_NOTHING_FOUND})};
    if (!result.ok && !record->secondAttempt) {
        record->secondAttempt = true;
        return bt_RunOperation(
            record, {KIT_SERVICES_DISCOVERED, askForServices, onServicesFound, operation.request});
    }
    const size_t found = std::min<size_t>(count, std::size(record->found));
    if (result.ok) result.services = servicesOf({record->found, found});
    bt_CompleteRequest(operation.request, result);
    bt_ServiceRecordClose(record);
}

void asiSdap_CallbackInContextHandler_DiscoverRemoteServices(BtRequest* request) {
    bt_RunOperation(newRecord<BtSdapRecord>(nullptr),
                    {KIT_SERVICES_DISCOVERED, askForServices, onServicesFound, request});
}

// --- Ports

struct PortSearch : BtServiceRecord {
    KitPort found[6];
};

void onPortsFound(const BtOperation& operation, KitStatus status, uint32_t count) {
    auto* search = static_cast<PortSearch*>(operation.record);
    BtResult result{.ok = bt_HasSucceeded(operation, status, {KIT_FAILED})};
    if (result.ok) {
        result.count = std::min<uint32_t>(count, std::size(search->found));
        result.list =
            memcpy(osHeap_Alloc(sizeof search->found), search->found, sizeof search->found);
    }
    bt_CompleteRequest(operation.request, result);
    bt_ServiceRecordClose(search);
}

void asiSpp_CallbackInContextHandler_DiscoverRemoteComPorts(BtRequest* request) {
    const auto call = [](const BtOperation& operation) {
        auto* search = static_cast<PortSearch*>(operation.record);
        return kitDiscoverPorts(search->handle, bt_DeviceIdOf(operation.request->address),
                                search->found);
    };
    bt_RunOperation(newRecord<PortSearch>(SERVICE_NAME),
                    {KIT_PORTS_DISCOVERED, call, onPortsFound, request});
}

// --- A connection. The kit works in the connection's own memory: a client may go at any time.

struct Transfer : SvcChanRecord {
    BtOpen open;
};

struct BtSppRecord : BtServiceRecord, SvcChanRecord {
    Transfer* send;
    Transfer* poll;
    bool receiving;
    BoundedList<uint8_t, BT_SPP_MOST_BYTES> toSend;
    BoundedList<uint8_t, BT_SPP_MOST_BYTES> received;
};

BtSppRecord* connectionOf(const BtOperation& operation) {
    return static_cast<BtSppRecord*>(operation.record);
}

void onConnected(const BtOperation& operation, KitStatus status, uint32_t) {
    const bool up = bt_HasSucceeded(operation, status, {KIT_FAILED, KIT_PORT_REFUSED});
    bt_Reply(connectionOf(operation), {.error = up ? BT_NO_ERROR : BT_LINK_FAILED});
}

void asiSpp_CallbackInContextHandler_Connect(SvcChanRecord* service, const void* open) {
    const auto call = [](const BtOperation& operation) {
        const BtOpen& port = operation.arguments;
        return kitConnectSerial(operation.record->handle, bt_DeviceIdOf(port.address), port.number);
    };
    bt_RunOperation(
        static_cast<BtSppRecord*>(service),
        {KIT_SERIAL_CONNECTED, call, onConnected, nullptr, *static_cast<const BtOpen*>(open)});
}

void onDisconnected(const BtOperation& operation, KitStatus status, uint32_t) {
    bt_HasSucceeded(operation, status, {KIT_NO_LINK});
    bt_ServiceRecordClose(operation.record);
}

void asiSpp_Connect_ServiceDestructor(SvcChanRecord* service) {
    auto* connection = static_cast<BtSppRecord*>(service);
    bt_Reply(connection->send, {.error = BT_LINK_FAILED});
    bt_Reply(connection->poll, {.error = BT_LINK_FAILED});
    const auto call = [](const BtOperation& operation) {
        return kitDisconnectSerial(operation.record->handle);
    };
    bt_RunOperation(connection, {KIT_SERIAL_DISCONNECTED, call, onDisconnected});
}

void onSent(const BtOperation& operation, KitStatus status, uint32_t) {
    BtSppRecord* connection = connectionOf(operation);
    const auto count = static_cast<uint32_t>(connection->toSend.size());
    connection->toSend.count = 0;
    const BtError error = status == KIT_OK ? BT_NO_ERROR : BT_LINK_FAILED;
    bt_Reply(connection->send, {.error = error, .detail = status, .last = true, .count = count});
}

void asiSpp_CallbackInContextHandler_Connect_SendData(SvcChanRecord* service, const void* request) {
    auto* connection = static_cast<BtSppRecord*>(svcChan_ParentService(service));
    if (!connection->toSend.empty()) return bt_Reply(service, {.error = BT_BUSY});
    const BtOpen& open = *static_cast<const BtOpen*>(request);
    connection->send = static_cast<Transfer*>(service);
    connection->toSend.count = open.number;
    memcpy(connection->toSend.items, open.bytes, open.number);
    const auto call = [](const BtOperation& operation) {
        return kitSend(operation.record->handle, connectionOf(operation)->toSend);
    };
    bt_RunOperation(connection, {KIT_SENT, call, onSent});
}

void answerPoll(BtSppRecord* connection, KitStatus status) {
    Transfer* poll = connection->poll;
    if (poll == nullptr) return;
    const uint32_t count = std::min<uint32_t>(poll->open.number, connection->received.size());
    if (count == 0) return bt_Reply(poll, {.error = BT_LINK_FAILED, .detail = status});
    {
        const SchedulerLock lock;
        if (poll->link->client == nullptr) return;  // and its buffer has gone with it
        memcpy(poll->open.bytes, connection->received.items, count);
    }
    connection->received.dropFirst(count);
    bt_Reply(poll, {.last = true, .count = count});
}

// It runs beside the connection's other operations.
void asiSpp_CallbackInContextHandler_Connect_PollData(SvcChanRecord* service, const void* request) {
    auto* connection = static_cast<BtSppRecord*>(svcChan_ParentService(service));
    if (connection->poll != nullptr) return bt_Reply(service, {.error = BT_BUSY});
    connection->poll = static_cast<Transfer*>(service);
    connection->poll->open = *static_cast<const BtOpen*>(request);
    if (connection->receiving) return;
    if (!connection->received.empty()) return answerPoll(connection, KIT_OK);
    connection->receiving = kitReceive(connection->handle, connection->received.items) == KIT_BEGUN;
    if (!connection->receiving) answerPoll(connection, KIT_FAILED);
}

void endTransfer(SvcChanRecord* service) {
    auto* connection = static_cast<BtSppRecord*>(service->parent);
    if (connection->send == service) connection->send = nullptr;
    if (connection->poll == service) connection->poll = nullptr;
    osHeap_Free(static_cast<Transfer*>(service));
}

template <void (*Handler)(SvcChanRecord*, const void*)>
SvcChanRecord* newTransfer(ServiceLink* link) {
    return svcChan_Bind(osHeap_New<Transfer>(), link, endTransfer, Handler);
}

void onConnectionNews(BtServiceRecord* record, KitEvent event, KitStatus status,
                      const KitEventData& data) {
    auto* connection = static_cast<BtSppRecord*>(record);
    if (event == KIT_SERIAL_LOST) return bt_Reply(connection, {.error = BT_LINK_FAILED});
    if (event != KIT_RECEIVED || !connection->receiving) return bt_RecordSurprise(event, status);
    connection->receiving = false;
    connection->received.count = status == KIT_OK ? std::min(data.count, BT_SPP_MOST_BYTES) : 0;
    answerPoll(connection, status);
}

SvcChanRecord* newConnection(ServiceLink* link) {
    auto* connection = newRecord<BtSppRecord>(SERVICE_NAME);
    connection->onNews = onConnectionNews;
    return svcChan_Bind(connection, link, asiSpp_Connect_ServiceDestructor,
                        asiSpp_CallbackInContextHandler_Connect);
}

}  // namespace

void bt_DiscoverServices(BtCallback callback, BtDeviceAddress address) {
    bt_PostRequest(asiSdap_CallbackInContextHandler_DiscoverRemoteServices, {callback, address});
}

void bt_SppDiscoverComPorts(BtCallback callback, BtDeviceAddress address) {
    bt_PostRequest(asiSpp_CallbackInContextHandler_DiscoverRemoteComPorts, {callback, address});
}

void bt_SppConnect(BtEndpoint* endpoint, const BtCallbacks& callbacks, BtDeviceAddress address,
                   uint32_t channel) {
    bt_OpenChannel(endpoint, callbacks, {newConnection, {.address = address, .number = channel}});
}

void bt_SppSend(BtEndpoint* connection, BtEndpoint* endpoint, const BtCallbacks& callbacks,
                const uint8_t* data, uint32_t length) {
    if (length == 0 || length > BT_SPP_MOST_BYTES) sysErr_FatalStop(length, BT_SPP_MOST_BYTES);
    bt_OpenChannel(endpoint, callbacks,
                   {.factory = newTransfer<asiSpp_CallbackInContextHandler_Connect_SendData>,
                    .open = {.bytes = const_cast<uint8_t*>(data), .number = length},
                    .parent = connection});
}

void bt_SppPoll(BtEndpoint* connection, BtEndpoint* endpoint, const BtCallbacks& callbacks,
                uint8_t* buffer, uint32_t size) {
    bt_OpenChannel(endpoint, callbacks,
                   {.factory = newTransfer<asiSpp_CallbackInContextHandler_Connect_PollData>,
                    .open = {.bytes = buffer, .number = size},
                    .parent = connection});
}
