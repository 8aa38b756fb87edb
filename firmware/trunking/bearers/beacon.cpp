#include "trunking/bearers/beacon.h"

#include "cp/audio/audioPath.h"
#include "data/ipInterface.h"
#include "data/sock.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t PORT = 8235;
constexpr uint32_t REPEAT_MS = 1000;

void onActivity(bool active);

constinit struct {
    uint8_t client = SOCK_NO_CLIENT;
    uint8_t run;  // tells its socket from that of a start before
    uint8_t slot = SOCK_NO_SLOT;
    Be32 own, peer;
    bool enabled;
    uint8_t sequence;
    TimeoutHolder timer = {.callback = [](TimeoutHolder*) { onActivity(true); }};
} self{};

void onActivity(bool active) {
    if (!self.enabled) return;
    baseLib_TimeoutArm(&self.timer, active ? REPEAT_MS : 0);
    const uint8_t payload[] = {self.sequence++, active};
    pbuf* buffer = sock_AllocBuffer(sizeof payload);
    if (!buffer) return beacon_Stop();
    sock_CopyToBuffer(buffer, payload, sizeof payload);
    sock_SendTo({.slot = self.slot, .buffer = buffer, .address = self.peer, .port = PORT});
}

void onOpened(SocketOpened event) {
    if (self.client == SOCK_NO_CLIENT || event.tag != self.run) return;
    if (event.result != SOCK_OK) return beacon_Stop();
    self.slot = event.slot;
    sock_Bind({.slot = self.slot, .address = self.own, .port = PORT});
}

void onBound(SocketBound event) {
    if (event.slot != self.slot) return;
    if (event.result != SOCK_OK) return beacon_Stop();
    self.enabled = true;
    audioPath_SetActivityHook(onActivity);
}

bool readAddress(ParamField field, std::span<uint8_t> bytes) {
    return paramDb_ReadArray(field, 0, bytes) == bytes.size();
}

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { osMsg_Call<onOpened>(TASK_ID_CP, event); },
    .onBound = [](const SocketBound& event) { osMsg_Call<onBound>(TASK_ID_CP, event); },
    .onSendDone = [](const SocketDone&) {},
    .onReceived = [](const SocketReceived& event) { sock_FreeBuffer(event.buffer); },
};

}  // namespace

void beacon_Start() {
    if (self.client != SOCK_NO_CLIENT) return;
    if (!readAddress(dataPort_ownAddress, self.own.bytes) ||
        !readAddress(dataPort_peerAddress, self.peer.bytes)) {
        return;
    }
    self.client = sock_RegisterClient(callbacks);
    if (self.client == SOCK_NO_CLIENT) return;
    sock_Open({.client = self.client, .tag = ++self.run, .kind = SOCK_KIND_UDP});
}

void beacon_Stop() {
    if (self.client == SOCK_NO_CLIENT) return;
    self.enabled = false;
    baseLib_TimeoutCancel(&self.timer);
    sock_UnregisterClient(self.client);
    self.client = SOCK_NO_CLIENT;
    self.slot = SOCK_NO_SLOT;
}
