#include "sim/bluetooth/btPeers.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "bluetooth/devices/btDeviceList.h"
#include "sim/bluetooth/btChip.h"

namespace {

constexpr uint32_t AT_ONCE_MS = 1;
constexpr uint32_t ANSWER_MS = 60;      // of a device that has to be called first
constexpr uint32_t NO_ANSWER_MS = 500;  // until one that is out of reach is given up
constexpr uint32_t POLL_MS = 1000;
constexpr uint32_t BETWEEN_LOOKS_MS = 5;
constexpr size_t MOST_KEPT = 64 * 1024;  // of what nobody reads

void look(SimEvent* event);

struct {
    std::deque<BtPeer> peers = {
        {"Headset",
         0x0200000000A1,
         "0000",
         {KIT_HEADSET, KIT_HANDS_FREE, KIT_SERIAL_PORT},
         {"Button"}},
        {"Laptop", 0x0200000000B2, "", {KIT_SERIAL_PORT}, {"Serial Port"}},
        {"Phone", 0x0200000000C3, "8642"},
    };
    bool connectable = false;
    bool inquiring = false;
    SimEvent nextLook{.run = look};
} self;

void lookSoon() {
    if (!self.nextLook.waits)
        simClock_At(&self.nextLook, simClock_Now() + BETWEEN_LOOKS_MS * BT_MS);
}

void announce(const BtPeer& peer, KitHandle handle, KitEvent event) {
    BtMessage message{event, 0, handle, KIT_OK};
    bt_AddressToBytes(peer.address, message.address);
    btChip_Tell(message, peer.name, ANSWER_MS);  // so it overtakes no answer
}

void answer(BtMessage question, KitStatus status, uint32_t afterMs = AT_ONCE_MS,
            std::string_view data = {}) {
    if (question.ticket == 0) return;
    question.value = static_cast<uint16_t>(status);
    btChip_Tell(question, data, afterMs);
}

template <class Which>
BtPeer* peerWith(Which which) {
    const auto found = std::ranges::find_if(self.peers, which);
    return found != self.peers.end() ? &*found : nullptr;
}

// --- Links

void endSerial(BtPeer& peer) {
    answer(std::exchange(peer.poll, {}), KIT_NO_LINK);
    peer.serial = 0;
    peer.toRadio.clear();
}

void passToTerminal(BtPeer& peer) {
    if (peer.terminal < 0 || peer.fromRadio.empty()) return;
    pollfd looked{peer.terminal, 0, 0};
    if (poll(&looked, 1, 0) < 0 || (looked.revents & POLLHUP)) return peer.fromRadio.clear();
    const ssize_t size = write(peer.terminal, peer.fromRadio.data(), peer.fromRadio.size());
    if (size > 0) peer.fromRadio.erase(0, static_cast<size_t>(size));
}

void servePoll(BtPeer& peer) {
    const size_t most = std::min<size_t>(peer.poll.value, BT_PACKET_MOST_DATA);
    if (peer.terminal >= 0 && peer.toRadio.empty()) {
        char bytes[BT_PACKET_MOST_DATA];
        const ssize_t size = read(peer.terminal, bytes, most);
        if (size > 0) peer.toRadio.assign(bytes, static_cast<size_t>(size));
    }
    if (peer.toRadio.empty() && simClock_Now() < peer.pollEnds) return lookSoon();
    answer(std::exchange(peer.poll, {}), KIT_OK, AT_ONCE_MS, peer.toRadio.substr(0, most));
    peer.toRadio.erase(0, most);
}

void look(SimEvent*) {
    for (BtPeer& peer : self.peers) {
        passToTerminal(peer);
        if (peer.poll.ticket != 0) servePoll(peer);
    }
    if (!self.inquiring) return;
    if (BtPeer* next = peerWith([](const BtPeer& peer) { return peer.near && !peer.found; })) {
        next->found = true;
        announce(*next, KIT_APPLICATION, KIT_DEVICE_FOUND);
        lookSoon();
    }
}

void overSerialLink(const BtMessage& message, std::string_view data) {
    BtPeer* peer = peerWith([&](const BtPeer& one) { return one.serial == message.handle; });
    if (peer == nullptr) return answer(message, KIT_NO_LINK);
    if (message.operation == KIT_RECEIVED) {
        peer->poll = message;
        peer->pollEnds = simClock_Now() + POLL_MS * BT_MS;
        return servePoll(*peer);
    }
    if (message.operation == KIT_SERIAL_DISCONNECTED) endSerial(*peer);
    if (peer->fromRadio.size() < MOST_KEPT) peer->fromRadio += data;
    passToTerminal(*peer);
    answer(message, KIT_OK);
}

void overGateway(const BtMessage& message) {
    BtPeer* peer = peerWith([&](const BtPeer& one) { return one.gateway == message.handle; });
    if (peer == nullptr) return answer(message, KIT_NO_LINK);
    const bool opens = message.operation == KIT_AUDIO_OPENED;
    const bool wasOn = std::exchange(peer->hasAudio, opens);
    if (message.operation == KIT_GATEWAY_DISCONNECTED) peer->gateway = 0;
    answer(message, opens && wasOn ? KIT_WAS_ON : KIT_OK);
}

// --- What is asked of a device in reach

void pair(BtPeer& peer, const BtMessage& message) {
    if (peer.pin.empty()) return answer(message, KIT_OK, ANSWER_MS);
    peer.pairing = message;
    announce(peer, KIT_APPLICATION, KIT_PIN_WANTED);
}

void checkPin(BtPeer& peer, const BtMessage& message) {
    const bool isRight = message.value == btPacket_Proof(peer.pin);
    answer(std::exchange(peer.pairing, {}), isRight ? KIT_OK : KIT_WRONG_PIN, ANSWER_MS);
}

void letIn(BtPeer& peer, const BtMessage& message) {
    answer(message, std::exchange(peer.calls, false) ? KIT_OK : KIT_FAILED, ANSWER_MS);
}

void sendAway(BtPeer& peer, const BtMessage& message) {
    btPeers_Drop(peer);
    answer(message, KIT_OK);
}

void listServices(BtPeer& peer, const BtMessage& message) {
    const std::string kinds(peer.profiles.begin(), peer.profiles.end());
    answer(message, kinds.empty() ? KIT_NOTHING_FOUND : KIT_OK, ANSWER_MS, kinds);
}

void listPorts(BtPeer& peer, const BtMessage& message) {
    std::string list;
    for (size_t i = 0; i < peer.ports.size(); i++) {
        KitPort port{static_cast<uint8_t>(i + 1)};
        peer.ports[i].copy(port.name, sizeof port.name - 1);
        list.append(reinterpret_cast<const char*>(&port), sizeof port);
    }
    answer(message, KIT_OK, ANSWER_MS, list);
}

void connectSerial(BtPeer& peer, const BtMessage& message) {
    const bool isFree =
        peer.serial == 0 && message.value >= 1 && message.value <= peer.ports.size();
    if (isFree) peer.serial = message.handle;
    answer(message, isFree ? KIT_OK : KIT_PORT_REFUSED, ANSWER_MS);
}

void connectGateway(BtPeer& peer, const BtMessage& message) {
    if (peerWith([](const BtPeer& one) { return one.gateway != 0; }))
        return answer(message, KIT_BUSY);
    const bool isHeadset = std::ranges::any_of(
        peer.profiles, [](KitProfile profile) { return profile != KIT_SERIAL_PORT; });
    if (isHeadset) peer.gateway = message.handle;
    answer(message, isHeadset ? KIT_OK : KIT_FAILED, ANSWER_MS);
}

struct Question {
    uint16_t operation;
    void (*serve)(BtPeer& peer, const BtMessage& message);
    KitStatus ifAway;
};
constexpr Question questions[] = {
    {BT_ORDER_PIN, checkPin, KIT_FAILED},
    {KIT_PAIRED, pair, KIT_FAILED},
    {KIT_ACCEPTED, letIn, KIT_FAILED},
    {KIT_REJECTED, sendAway, KIT_OK},
    {KIT_UNPAIRED, sendAway, KIT_OK},
    {KIT_SERVICES_DISCOVERED, listServices, KIT_NOTHING_FOUND},
    {KIT_SERIAL_CONNECTED, connectSerial, KIT_FAILED},
    {KIT_PORTS_DISCOVERED, listPorts, KIT_FAILED},
    {KIT_GATEWAY_CONNECTED, connectGateway, KIT_FAILED},
};

void ask(const Question& question, const BtMessage& message) {
    const uint64_t address = bt_AddressFromBytes(message.address);
    BtPeer* peer = peerWith([&](const BtPeer& one) { return one.near && one.address == address; });
    if (peer == nullptr) return answer(message, question.ifAway, NO_ANSWER_MS);
    question.serve(*peer, message);
}

void inquire(bool on) {
    self.inquiring = on;
    for (BtPeer& peer : self.peers) peer.found = false;
    if (on) return lookSoon();
    btChip_Tell({KIT_INQUIRY_ENDED, 0, KIT_APPLICATION}, {}, AT_ONCE_MS);
}

}  // namespace

std::deque<BtPeer>& btPeers_All() { return self.peers; }

BtPeer* btPeers_Find(std::string_view name) {
    return peerWith([&](const BtPeer& peer) { return peer.name == name; });
}

bool btPeers_IsConnected(const BtPeer& peer) {
    return btChip_IsPowered() && (peer.gateway != 0 || peer.serial != 0);
}

void btPeers_SetNear(BtPeer& peer, bool near) {
    if (!near) btPeers_Drop(peer);
    peer.near = near;
    if (self.inquiring) lookSoon();
}

bool btPeers_Call(BtPeer& peer) {
    if (!peer.near || !self.connectable || !btChip_IsPowered()) return false;
    peer.calls = true;
    announce(peer, KIT_APPLICATION, KIT_DEVICE_CALLS);
    return true;
}

void btPeers_Drop(BtPeer& peer) {
    answer(std::exchange(peer.pairing, {}), KIT_FAILED, NO_ANSWER_MS);
    if (peer.gateway != 0) announce(peer, peer.gateway, KIT_GATEWAY_LOST);
    if (peer.serial != 0) announce(peer, peer.serial, KIT_SERIAL_LOST);
    if (btPeers_IsConnected(peer)) announce(peer, KIT_APPLICATION, KIT_DEVICE_GONE);
    endSerial(peer);
    peer.gateway = 0;
    peer.calls = peer.hasAudio = false;
}

void btPeers_EndAudio(BtPeer& peer) {
    if (std::exchange(peer.hasAudio, false)) announce(peer, peer.gateway, KIT_AUDIO_CLOSED);
}

void btPeers_Talk(BtPeer& peer, bool pressed) {
    if (peer.serial != 0) peer.toRadio += pressed ? "+PTT=P" : "+PTT=R";
}

void btPeers_Reset() {
    self.connectable = self.inquiring = false;
    for (BtPeer& peer : self.peers) {
        peer.gateway = peer.serial = 0;
        peer.pairing = peer.poll = {};
        peer.calls = peer.hasAudio = false;
    }
}

void btPeers_Take(const BtMessage& message, std::string_view data) {
    const uint16_t operation = message.operation;
    const Question* question = std::ranges::find(questions, operation, &Question::operation);
    if (question != std::end(questions)) {
        ask(*question, message);
    } else if (operation == BT_ORDER_CONNECTABLE) {
        self.connectable = message.value != 0;
    } else if (operation == BT_ORDER_INQUIRE) {
        inquire(message.value != 0);
    } else if (operation >= KIT_GATEWAY_DISCONNECTED) {
        overGateway(message);
    } else if (operation >= KIT_SERIAL_DISCONNECTED) {
        overSerialLink(message, data);
    }
}
