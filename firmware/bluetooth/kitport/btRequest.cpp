#include "bluetooth/kitport/btRequest.h"

#include <cstring>

#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

void run(void (*handler)(BtRequest* request), BtRequest* request) { handler(request); }

void deliver(BtRequest* request, BtResult result) {
    request->callback(request->address, result);
    if (result.list != nullptr) osHeap_Free(result.list);
    osHeap_Free(request);
}

void fail(BtEndpoint* endpoint, BtError error) {
    bt_CloseChannel(endpoint);
    endpoint->callbacks.onError(error);
}

void onReply(ServiceClient* client, const void* bytes) {
    auto* endpoint = static_cast<BtEndpoint*>(client);
    BtError error;
    memcpy(&error, bytes, sizeof error);
    if (error != BT_NO_ERROR) return fail(endpoint, error);
    const BtReply& reply = *static_cast<const BtReply*>(bytes);
    if (reply.last) bt_CloseChannel(endpoint);
    endpoint->callbacks.onResult(reply);
}

void onTimeIsUp(TimeoutHolder* holder) { fail(static_cast<BtEndpoint*>(holder), BT_TIME_IS_UP); }

}  // namespace

void bt_PostRequest(void (*handler)(BtRequest* request), const BtRequest& request) {
    auto* posted = new (osHeap_New<BtRequest>()) BtRequest(request);
    posted->requester = osTask_CurrentId();
    osMsg_Call<run>(TASK_ID_BLUETOOTH_MAIN, handler, posted);
}

void bt_CompleteRequest(BtRequest* request, const BtResult& result) {
    osMsg_Call<deliver>(request->requester, request, result);
}

void bt_OpenChannel(BtEndpoint* endpoint, const BtCallbacks& callbacks, const BtChannel& channel) {
    if (bt_IsOpen(*endpoint)) sysErr_FatalStop();
    svcChan_InitEndpoint(channel.parent, endpoint, onReply);
    endpoint->callbacks = callbacks;
    baseLib_TimeoutInit(endpoint, onTimeIsUp);
    baseLib_TimeoutArm(endpoint, channel.mostMs);
    ServiceLink* link = svcChan_Connect(endpoint, TASK_ID_BLUETOOTH_MAIN, channel.factory);
    new (svcChan_ReserveOpen(endpoint, sizeof(BtOpen))) BtOpen(channel.open);
    svcChan_PostOpen(link);
}

void bt_CloseChannel(BtEndpoint* endpoint) {
    if (!bt_IsOpen(*endpoint)) return;
    baseLib_TimeoutCancel(endpoint);
    svcChan_CloseEndpoint(endpoint);
}

void bt_Reply(SvcChanRecord* service, const BtReply& reply) {
    if (service == nullptr || service->link == nullptr) return;
    ServiceLink* link = service->link;
    const ServiceDestructor destructor = link->destructor;
    const bool ends = reply.last || reply.error != BT_NO_ERROR;
    new (svcChan_ReserveReply(link, sizeof reply)) BtReply(reply);
    if (ends) svcChan_ServerClose(link);
    svcChan_PostReply(link);
    if (ends) destructor(service);
}
