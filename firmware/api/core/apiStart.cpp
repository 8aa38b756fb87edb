#include "api/core/apiStart.h"

#include <cstring>

#include "api/bearer/apiBearer.h"
#include "api/bearer/apiBearerChoice.h"
#include "api/bearer/apiSubs.h"
#include "api/calls/apiDialler.h"
#include "api/calls/apiEmergency.h"
#include "api/calls/apiSessions.h"
#include "api/calls/apiStatusMessages.h"
#include "api/calls/apiTalk.h"
#include "api/calls/apiTextMessages.h"
#include "api/coap/coapExchange.h"
#include "api/core/apiHandler.h"
#include "api/resources/apiComms.h"
#include "api/resources/apiErrors.h"
#include "api/resources/apiIdentity.h"
#include "api/resources/apiIo.h"
#include "api/resources/apiLaunchers.h"
#include "api/resources/apiLocation.h"
#include "api/resources/apiNet.h"
#include "api/resources/apiNotif.h"
#include "api/resources/apiRadio.h"
#include "api/resources/apiSerial.h"
#include "api/resources/apiTime.h"
#include "api/resources/apiVersions.h"
#include "api/resources/apiVolume.h"
#include "cp/task/stunKill.h"
#include "data/ipInterface.h"
#include "data/sock.h"
#include "pers/core/everyMode.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

// A family's resources and messages are all in its own file.
constexpr const ApiFamily* families[] = {
    &api_Audio,        &api_IoLines,
    &api_Versions,     &api_Clock,
    &api_Ports,        &api_Receiver,
    &api_Network,      &api_OwnAddress,
    &api_ErrorReports, &api_Comms,
    &api_Location,     &api_Emergency,
    &api_Launchers,    &api_Notifications,
    &api_TextMessages, &api_StatusMessages,
    &api_Talk,         &api_Sessions,
    &api_Dialler,      &api_Bearers,
    &api_BearerChoice, &api_GroupSubscriptions,
};

enum SocketState : uint8_t { SOCKET_NONE, SOCKET_OPENING, SOCKET_BINDING, SOCKET_READY };

constinit struct {
    bool started;
    uint8_t client;
    uint8_t slot;
    SocketState socket;
    uint32_t address;
    SoftTimer* timer;
    bool runPosted;
    const ApiFamily* families[32];
    size_t familyCount;
} self{};

// --- The engine's runs

uintptr_t runEngine(uintptr_t) {
    self.runPosted = false;
    if (coap_RunDue()) {
        self.runPosted = true;
        osTask_PostWhenIdle(runEngine, 0);  // others first
    }
    return 0;
}

void runPosted() { runEngine(0); }

void postRun() {
    if (self.runPosted) return;
    self.runPosted = true;
    osMsg_Call<runPosted>(TASK_ID_PERS);
}

void wakeEngine(uint64_t ms) {
    const uint64_t nowMs = osClock_Milliseconds();
    if (ms <= nowMs) {
        postRun();
    } else {
        osTimer_Start(self.timer, static_cast<uint32_t>(ms - nowMs));
    }
}

// Stunned, the radio calls nobody for an application; killed, it tells it nothing either. While it
// starts, a call would be lost.
ApiResult refuseWhenDisabled(const ApiQuery& query) {
    const CoapCode method = query.request.code;
    const bool calls = query.resource.calls && (method == COAP_PUT || method == COAP_POST);
    if (calls && !sysman_HasEnteredMode()) return api_Refuse(COAP_UNAVAILABLE, "Radio starts");
    if (!(calls ? radioSvc_IsStunnedOrKilled() : radioSvc_IsKilled())) return API_DONE;
    return api_Refuse(COAP_UNAVAILABLE, "Radio is disabled");
}

// --- The socket

void onOpened(SocketOpened event) {
    if (event.result != SOCK_OK) sysErr_FatalStop(event.result);
    if (self.socket != SOCKET_OPENING) {
        sock_Close(event.slot);
        return;
    }
    self.slot = event.slot;
    self.socket = SOCKET_BINDING;
    sock_Bind({.slot = self.slot, .address = self.address, .port = API_PORT});
}

void onBound(SocketBound event) {
    if (self.socket != SOCKET_BINDING) return;
    if (event.result != SOCK_OK || event.port != API_PORT) {
        sysErr_FatalStop(event.result, event.port);
    }
    self.socket = SOCKET_READY;
}

void onDatagram(SocketReceived event) {
    if (self.socket == SOCKET_READY) {
        if (event.slot != self.slot) sysErr_FatalStop(event.slot, self.slot);
        uint16_t length;
        uint8_t* datagram = sock_BufferToHeap(event.buffer, &length);
        coap_ReceiveDatagram({event.address, event.port}, {datagram, length});
        osHeap_Free(datagram);
    }
    sock_FreeBuffer(event.buffer);
}

bool sendDatagram(const CoapPeer& peer, CoapBytes datagram) {
    if (self.socket != SOCKET_READY) return false;
    const auto length = static_cast<uint16_t>(datagram.size());
    pbuf* buffer = sock_AllocBuffer(length);
    if (!buffer) return false;
    const uint16_t copied = sock_CopyToBuffer(buffer, datagram.data(), length);
    if (copied != length) sysErr_FatalStop(copied, length);
    sock_SendTo({.slot = self.slot, .buffer = buffer, .address = peer.address, .port = peer.port});
    return true;
}

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { osMsg_Call<onOpened>(TASK_ID_PERS, event); },
    .onBound = [](const SocketBound& event) { osMsg_Call<onBound>(TASK_ID_PERS, event); },
    .onSendDone = [](const SocketDone&) {},  // what is lost is sent again
    .onReceived = [](const SocketReceived& event) { osMsg_Call<onDatagram>(TASK_ID_PERS, event); },
};

// 0: any address of the radio.
uint32_t readOwnAddress() {
    Be32 address;
    if (!paramDb_IsLoaded(1)) return 0;
    const std::span<uint8_t> bytes = address.bytes;
    return paramDb_ReadArray(dataPort_ownAddress, 0, bytes) == bytes.size() ? address : Be32{0};
}

// --- Messages that PERS receives

struct Notice {
    const MsgRow* row;
    TaskMessageBody body;  // and the rest of the message
};

void handleNotice(void* payload) {
    const Notice* notice = static_cast<Notice*>(payload);
    notice->row->run(notice->body);
}

}  // namespace

void api_StartEngine(bool (*send)(const CoapPeer& peer, CoapBytes datagram)) {
    if (!self.timer) self.timer = osTimer_CreateCall(postRun);
    coap_SetTransport({.send = send, .wake = wakeEngine});
}

void api_AddFamily(const ApiFamily& family) {
    if (self.familyCount == std::size(self.families)) sysErr_FatalStop(self.familyCount);
    self.families[self.familyCount++] = &family;
    coap_AddResources(family.resources);
    if (family.start) family.start();
}

void api_OnPersMessage(const TaskMessageBody& body) {
    for (size_t i = 0; i < self.familyCount; i++) {
        for (const MsgRow& row : self.families[i]->notices) {
            if (row.id != body.id) continue;
            if (body.length < row.size) sysErr_FatalStop(body.id, body.length);
            void* place =
                osMsg_ReserveCall(TASK_ID_PERS, handleNotice,
                                  static_cast<uint16_t>(offsetof(Notice, body) + body.length));
            static_cast<Notice*>(place)->row = &row;
            memcpy(&static_cast<Notice*>(place)->body, &body, body.length);
            osMsg_PostReserved(TASK_ID_PERS);
        }
    }
}

bool api_IsEnabled() { return self.started; }
uint32_t api_LocalAddress() { return self.address; }

void api_Start() {
    if (self.started) sysErr_FatalStop();
    self.started = true;
    self.address = readOwnAddress();
    api_StartEngine(sendDatagram);
    coap_SetGuard(refuseWhenDisabled);
    self.client = sock_RegisterClient(callbacks);
    if (self.client == SOCK_NO_CLIENT) sysErr_FatalStop(self.client);
    self.socket = SOCKET_OPENING;
    sock_Open({.client = self.client, .kind = SOCK_KIND_UDP});
    for (const ApiFamily* family : families) api_AddFamily(*family);
}
