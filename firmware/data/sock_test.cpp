#include "data/sock.h"

#include <gtest/gtest.h>

#include <random>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "data/nat.h"
#include "platform/osHeap.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"

namespace {

constexpr uint32_t OWN = 0x0A000001;   // 10.0.0.1
constexpr uint32_t PEER = 0x0A000009;  // in the mirror, the radio itself

// What a client has been told since the last look.
std::string told;
uint8_t lastOpened;
uint8_t lastAccepted;

void note(const std::string& what, int slot, uint32_t result) {
    told +=
        what + " " + std::to_string(slot) + (result ? " !" + std::to_string(result) : "") + ", ";
}

constexpr SocketCallbacks notes = {
    .onOpened =
        [](const SocketOpened& event) {
            lastOpened = event.slot;
            note("opened", event.slot, event.result);
        },
    .onBound =
        [](const SocketBound& event) {
            note("bound :" + std::to_string(event.port), event.slot, event.result);
        },
    .onConnectResult = [](const SocketDone& event) { note("connects", event.slot, event.result); },
    .onSendDone =
        [](const SocketDone& event) {
            if (event.result != SOCK_OK) note("send", event.slot, event.result);
        },
    .onWriteDone =
        [](uint8_t slot, uint16_t, SocketResult result) {
            if (result != SOCK_OK) note("write", slot, result);
        },
    .onConnected = [](uint8_t slot) { note("connected", slot, 0); },
    .onAccepted =
        [](uint8_t, uint8_t slot) {
            lastAccepted = slot;
            note("accepted", slot, 0);
        },
    .onSent = [](uint8_t slot, uint16_t length) { note("sent", slot, length); },
    .onReceived =
        [](const SocketReceived& event) {
            uint16_t length = 0;
            uint8_t* data = event.buffer ? sock_BufferToHeap(event.buffer, &length) : nullptr;
            note(event.buffer ? "received '" + std::string(data, data + length) + "'" : "ended",
                 event.slot, 0);
            if (data) osHeap_Free(data);
            sock_FreeBuffer(event.buffer);
        },
    .onError = [](const SocketDone& event) { note("error", event.slot, event.result); },
};

std::string heard() {
    sim_RunFor(50);
    return std::exchange(told, {});
}

// A radio whose one interface leads to a mirror.
class Socket : public testing::Test {
  protected:
    void SetUp() override {
        sim_StartNetwork();
        wire = new SimInterface("10.0.0.1");
        wire->comesBack = true;
        client = sock_RegisterClient(notes);
    }
    uint8_t open(SocketKind kind) {
        sock_Open({client, 1, kind});
        return lastOpened;
    }

    SimInterface* wire;
    uint8_t client;
};

void send(uint8_t slot, uint32_t address, uint16_t port, const std::string& text) {
    pbuf* buffer = sock_AllocBuffer(static_cast<uint16_t>(text.size()));
    sock_CopyToBuffer(buffer, text.data(), static_cast<uint16_t>(text.size()));
    sock_SendTo({slot, buffer, address, port});
}

}  // namespace

TEST_F(Socket, CarriesDatagrams) {
    const uint8_t server = open(SOCK_KIND_UDP);
    sock_Bind({server, OWN, 7});
    const uint8_t other = open(SOCK_KIND_UDP_NOCHECKSUM);
    sock_Bind({other, 0, 7});
    EXPECT_EQ(heard(), "opened 0, bound :7 0, opened 1, bound :0 1 !11, ");
    send(other, PEER, 7, "hello");
    EXPECT_EQ(heard(), "received 'hello' 0, ");
    send(other, 0xC0000201, 7, "nobody there");
    EXPECT_EQ(heard(), "send 1 !10, ");
    sim_InNetworkTask([this] { sock_IfDown(wire->index); });
    send(server, PEER, 7, "down");
    EXPECT_EQ(heard(), "send 0 !7, ");
}

TEST_F(Socket, CarriesStreams) {
    const uint8_t server = open(SOCK_KIND_TCP);
    sock_Bind({server, 0, 80});
    sock_Listen(server);
    const uint8_t caller = open(SOCK_KIND_TCP);
    heard();
    sock_Connect({caller, PEER, 80});
    EXPECT_EQ(heard(), "connects 1, connected 1, accepted 2, ");
    sock_TcpWrite(caller, "hello", 5);
    EXPECT_EQ(heard(), "received 'hello' 2, ");
    sock_TcpRecved(lastAccepted, 5);
    sim_RunFor(300);
    EXPECT_EQ(heard(), "sent 1 !5, ");
    sock_CloseNotify(caller, [](const SocketDone& event) { note("closed", event.slot, 0); });
    EXPECT_EQ(heard(), "closed 1, ended 2, ");
    sock_Close(lastAccepted);

    const uint8_t refused = open(SOCK_KIND_TCP);
    heard();
    sock_Connect({refused, PEER, 81});
    EXPECT_EQ(heard(), "connects 1, error 1 !5, ");
    sock_TcpWrite(refused, "hello", 5);
    EXPECT_EQ(heard(), "write 1 !4, ");
}

TEST_F(Socket, ThereAreFourteen) {
    const uint8_t server = open(SOCK_KIND_TCP);
    sock_Bind({server, 0, 80});
    sock_Listen(server);
    const uint8_t caller = open(SOCK_KIND_TCP);
    const uint8_t others = sock_RegisterClient(notes);
    for (int i = 2; i < 14; i++) sock_Open({others, 1, SOCK_KIND_UDP});
    heard();
    open(SOCK_KIND_UDP);
    EXPECT_EQ(heard(), "opened 14 !1, ");
    sock_Connect({caller, PEER, 80});
    EXPECT_EQ(heard(), "connects 1, connected 1, error 1 !5, ");  // no room to accept it
    sock_UnregisterClient(others);
    open(SOCK_KIND_UDP);
    EXPECT_EQ(heard(), "opened 2, ");
}

// Packets of all kinds with bytes changed, cut off and added.
TEST_F(Socket, DamagedPacketsHarmNothing) {
    const uint8_t echo = open(SOCK_KIND_UDP);
    sock_Bind({echo, 0, 7});
    const uint8_t server = open(SOCK_KIND_TCP);
    sock_Bind({server, 0, 80});
    sock_Listen(server);
    SimInterface outside("192.0.2.1", 200);
    sim_InNetworkTask([&] { sock_IfEnableNat(outside.index); });
    wire->comesBack = false;
    const std::string longText(300, 'x');
    const std::string texts[] = {
        "udp 10.0.0.9:5 > 10.0.0.1:7 x",       "tcp 10.0.0.9:5 > 10.0.0.1:80",
        "ping 10.0.0.9 > 10.0.0.1 7.1",        "udp 10.0.0.9:5 > 192.0.2.9:7 " + longText,
        "tcp 10.0.0.9:5 > 192.0.2.9:80",       "ping 10.0.0.9 > 192.0.2.9 7.1",
        "udp 192.0.2.9:7 > 192.0.2.1:49152 x", "tcp 192.0.2.9:80 > 192.0.2.1:49152",
        "pong 192.0.2.9 > 192.0.2.1 7.1"};
    std::vector<SimPacket> sound;
    for (const std::string& text : texts) {
        sound.push_back(simNetwork_Packet(text));
        sound.push_back(simNetwork_ErrorAbout(sound.back()));
    }
    sound.push_back(sound[0]);
    sound.back()[offsetof(IpHeader, protocol)] = IP_UDPLITE;
    std::minstd_rand random(1);
    for (int round = 0; round < 100'000; round++) {
        SimPacket packet = sound[random() % sound.size()];
        for (size_t changes = random() % 4; changes > 0; changes--) {
            packet[random() % packet.size()] = static_cast<uint8_t>(random());
        }
        if (random() % 4 == 0) packet.resize(random() % (packet.size() + 20));
        if (random() % 8 != 0) simNetwork_Seal(packet);  // else the first checksum stops it
        (random() % 2 ? *wire : outside).receive(packet);
        wire->sent.clear();
        outside.sent.clear();
        if (round % 100 == 0) sim_RunFor(1000);
    }
    told.clear();
    outside.receive("udp 192.0.2.9:5 > 192.0.2.1:7 still there");
    EXPECT_NE(heard().find("received 'still there' 0, "), std::string::npos);
}
