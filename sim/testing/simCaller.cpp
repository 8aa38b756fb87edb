#include "sim/testing/simCaller.h"

#include "data/ipInterface.h"
#include "data/sock.h"
#include "platform/osHeap.h"
#include "sim/sim.h"

namespace {

constexpr uint32_t RADIO_IN_THE_MIRROR = 0x0A000009;  // 10.0.0.9

struct {
    uint8_t client = SOCK_NO_CLIENT;
    uint8_t opened;
    SimCaller* callers[SOCK_SLOTS + 1];
} self;

void setConnected(uint8_t slot, bool on) {
    if (self.callers[slot]) self.callers[slot]->connected = on;
}

void receive(const SocketReceived& event) {
    if (!event.buffer) return setConnected(event.slot, false);
    uint16_t length;
    uint8_t* data = sock_BufferToHeap(event.buffer, &length);
    if (self.callers[event.slot]) self.callers[event.slot]->heard.append(data, data + length);
    osHeap_Free(data);
    sock_FreeBuffer(event.buffer);
    sock_TcpRecved(event.slot, length);
}

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { self.opened = event.slot; },
    .onBound = [](const SocketBound&) {},
    .onConnectResult = [](const SocketDone&) {},
    .onSendDone = [](const SocketDone&) {},
    .onWriteDone = [](uint8_t, uint16_t, SocketResult) {},
    .onConnected = [](uint8_t slot) { setConnected(slot, true); },
    .onSent = [](uint8_t, uint16_t) {},
    .onReceived = receive,
    .onError = [](const SocketDone& event) { setConnected(event.slot, false); },
};

}  // namespace

SimCaller::SimCaller(uint16_t port) {
    if (self.client == SOCK_NO_CLIENT) self.client = sock_RegisterClient(callbacks);
    sock_Open({self.client, 0, SOCK_KIND_TCP});
    sim_RunFor(10);
    slot = self.opened;
    self.callers[slot] = this;
    sock_Connect({slot, RADIO_IN_THE_MIRROR, port});
    sim_RunFor(100);
}

SimCaller::~SimCaller() {
    self.callers[slot] = nullptr;
    sock_Close(slot);
    sim_RunFor(50);
}

void SimCaller::say(const std::string& text) {
    said.push_back(text);
    sock_TcpWrite(slot, said.back().data(), static_cast<uint16_t>(text.size()));
    sim_RunFor(500);  // a small piece waits until the one before it has been acknowledged
}
