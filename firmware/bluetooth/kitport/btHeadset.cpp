#include "bluetooth/kitport/btHeadset.h"

#include "bluetooth/kitport/btRecord.h"
#include "cp/audio/btAudio.h"

namespace {

constexpr KitAudioLink SPEECH = {8000, 8000, 0xFFFF, 0x0060, 0xFF, 0xFFFF};

constinit struct {
    BtServiceRecord record;
    SvcChanRecord service;
    bool connectIssued;  // the kit has a headset, or may have one
} self{};

bool isOpen() { return self.record.handle != 0 && !self.record.closing; }

void disconnect() {
    const auto call = [](const BtOperation&) { return kitDisconnectGateway(self.record.handle); };
    const auto done = [](const BtOperation& operation, KitStatus status, uint32_t) {
        bt_HasSucceeded(operation, status, {KIT_NO_LINK});
        self.connectIssued = false;
    };
    bt_RunOperation(&self.record, {KIT_GATEWAY_DISCONNECTED, call, done});
}

void asiHspAg_Connect_ServiceDestructor(SvcChanRecord*) {
    if (self.connectIssued) disconnect();
}

void onConnected(const BtOperation&, KitStatus status, uint32_t) {
    // Reported lost before it was reported up: nobody waits for it any more.
    if (status == KIT_OK && !self.connectIssued) return disconnect();
    if (status != KIT_OK && status != KIT_BUSY) self.connectIssued = false;
    bt_Reply(&self.service, {.error = status == KIT_OK ? BT_NO_ERROR : BT_LINK_FAILED});
}

void asiHspAg_CallbackInContextHandler_Connect(SvcChanRecord*, const void* open) {
    self.connectIssued = true;
    const auto call = [](const BtOperation& operation) {
        return kitConnectGateway(self.record.handle, bt_DeviceIdOf(operation.arguments.address));
    };
    bt_RunOperation(&self.record, {KIT_GATEWAY_CONNECTED, call, onConnected, nullptr,
                                   *static_cast<const BtOpen*>(open)});
}

SvcChanRecord* refuse(ServiceLink* link) { return svcChan_Refuse(link, SERVICE_NOT_OFFERED); }

SvcChanRecord* bind(ServiceLink* link) {
    if (!isOpen()) return refuse(link);
    if (self.service.link != nullptr || self.connectIssued || self.record.operations != nullptr) {
        return svcChan_Refuse(link, SERVICE_BUSY);
    }
    return svcChan_Bind(&self.service, link, asiHspAg_Connect_ServiceDestructor,
                        asiHspAg_CallbackInContextHandler_Connect);
}

int switchAudio(const BtOperation& operation) {
    const KitHandle handle = self.record.handle;
    return operation.request->flag ? kitOpenAudio(handle, SPEECH) : kitCloseAudio(handle);
}

void onAudioSwitched(const BtOperation& operation, KitStatus status, uint32_t) {
    const bool done = status == KIT_WAS_ON ||
                      bt_HasSucceeded(operation, status, {KIT_FAILED, KIT_NO_AUDIO, KIT_NO_LINK});
    bt_CompleteRequest(operation.request, {.ok = done && operation.request->flag});
}

void asiHspAg_CallbackInContextHandler_ConnectAudio(BtRequest* request) {
    if (!isOpen()) return bt_CompleteRequest(request, {});
    const KitEvent event = request->flag ? KIT_AUDIO_OPENED : KIT_AUDIO_CLOSED;
    bt_RunOperation(&self.record, {event, switchAudio, onAudioSwitched, request});
}

void onNews(BtServiceRecord*, KitEvent event, KitStatus status, const KitEventData&) {
    if (event == KIT_GATEWAY_LOST && self.connectIssued) {
        self.connectIssued = false;
        return bt_Reply(&self.service, {.error = BT_LINK_FAILED});
    }
    if (event == KIT_AUDIO_CLOSED) return btAudio_OnLinkEnded();
    const bool meansNothing = event >= KIT_FIRST_GATEWAY_NEWS && event <= KIT_LAST_GATEWAY_NEWS;
    if (!meansNothing) bt_RecordSurprise(event, status);
}

}  // namespace

void bt_HspAgConnect(BtEndpoint* endpoint, const BtCallbacks& callbacks, BtDeviceAddress address) {
    bt_OpenChannel(endpoint, callbacks, {bind, {.address = address}});
}

void bt_HspAgConnectAudio(BtCallback callback, bool connect) {
    bt_PostRequest(asiHspAg_CallbackInContextHandler_ConnectAudio,
                   {.callback = callback, .flag = connect});
}

void bt_LeConnect(BtEndpoint* endpoint, const BtCallbacks& callbacks, BtDeviceAddress address) {
    bt_OpenChannel(endpoint, callbacks, {refuse, {.address = address}});
}

void bt_HspAgOpen() {
    self.record = {};
    self.record.onNews = onNews;
    self.connectIssued = false;
    bt_ServiceRecordAdd(&self.record);
}

void asiHspAg_Finalize() { bt_ServiceRecordClose(&self.record); }
