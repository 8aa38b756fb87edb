#include "data/sockDev.h"

#include <gtest/gtest.h>

#include <cstring>

#include "data/ipInterface.h"
#include "platform/osHeap.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"

namespace {

constexpr uint32_t OWN = 0x0A000001;   // 10.0.0.1
constexpr uint32_t PEER = 0x0A000009;  // in the mirror, the radio itself

// A program elsewhere, with one socket.
struct Caller {
    uint8_t slot;
    std::string heard;
    bool ended;
};
Caller callers[SOCK_SLOTS];
uint8_t lastOpened;

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { lastOpened = event.slot; },
    .onBound = [](const SocketBound&) {},
    .onConnectResult = [](const SocketDone&) {},
    .onSendDone = [](const SocketDone&) {},
    .onWriteDone = [](uint8_t, uint16_t, SocketResult) {},
    .onConnected = [](uint8_t) {},
    .onSent = [](uint8_t, uint16_t) {},
    .onReceived =
        [](const SocketReceived& event) {
            Caller& caller = callers[event.slot];
            caller.ended = event.buffer == nullptr;
            if (!event.buffer) return;
            uint16_t length;
            uint8_t* data = sock_BufferToHeap(event.buffer, &length);
            caller.heard.append(data, data + length);
            osHeap_Free(data);
            sock_FreeBuffer(event.buffer);
            sock_TcpRecved(event.slot, length);
        },
    .onError = [](const SocketDone&) {},
};

class SocketDevice : public testing::Test {
  protected:
    void SetUp() override {
        sim_StartNetwork();
        sim_StartTask(TASK_ID_PERS, nullptr);
        sim_StartTask(TASK_ID_BUSY_BEE);
        wire = new SimInterface("10.0.0.1");
        wire->comesBack = true;
        client = sock_RegisterClient(callbacks);
        sockDev_Register();
    }
    Caller& call(uint16_t port) {
        sock_Open({client, 0, SOCK_KIND_TCP});
        sock_Connect({lastOpened, PEER, port});
        sim_RunFor(50);
        return callers[lastOpened] = {.slot = lastOpened};
    }

    SimInterface* wire;
    uint8_t client;
};

void say(const Caller& caller, const char* text) {
    sock_TcpWrite(caller.slot, text, static_cast<uint16_t>(strlen(text)));
    sim_RunFor(500);  // a small one waits until the one before it has been acknowledged
}

std::string read(DeviceObject* device) {
    char text[200];
    return {text, dev_Read(device, text, sizeof text)};
}

}  // namespace

TEST_F(SocketDevice, ServesTheNewestCaller) {
    DeviceObject* device = sockDev_Open(5, SOCK_KIND_TCP, OWN, 4005);
    sim_RunFor(50);
    EXPECT_EQ(dev_Write(device, "nobody", 6), 6);
    Caller& first = call(4005);
    static uintptr_t called;
    dev_SetRxCallback(device, 5, 0, [](uintptr_t key) { called = key; });
    say(first, "hel");
    EXPECT_EQ(called, 0u);
    say(first, "lo");
    EXPECT_EQ(called, 5u);
    EXPECT_EQ(read(device), "hello");

    const std::string ring(1072, 'x');
    wire->comesBack = false;
    EXPECT_EQ(dev_Write(device, (ring + "x").data(), 1073), 0);
    EXPECT_EQ(dev_Write(device, ring.data(), 1072), 1072);
    EXPECT_EQ(dev_Write(device, "x", 1), 0);
    wire->comesBack = true;
    sim_RunFor(5000);
    EXPECT_EQ(first.heard, ring);
    EXPECT_EQ(dev_TxFree(device), 1072);
    EXPECT_EQ(dev_Write(device, "around the ring's end", 21), 21);
    sim_RunFor(500);
    EXPECT_EQ(first.heard, ring + "around the ring's end");

    Caller& second = call(4005);
    EXPECT_TRUE(first.ended);
    say(second, "me");
    EXPECT_EQ(read(device), "me");
    sock_Close(second.slot);
    sim_RunFor(50);
    say(call(4005), "again");
    EXPECT_EQ(read(device), "again");

    device->ops->close(device);
    device = sockDev_Open(5, SOCK_KIND_TCP, OWN, 4005);
    device->ops->close(device);  // before it is open
    sim_RunFor(50);
    device = sockDev_Open(5, SOCK_KIND_TCP, OWN, 4006);
    sim_RunFor(50);
    say(call(4006), "anew");
    EXPECT_EQ(read(device), "anew");
}

// Such as the link to a data terminal, which no task of the network can interrupt.
TEST_F(SocketDevice, IsReadAByteAtATimeByAMoreUrgentTask) {
    static DeviceObject* device;
    static std::string taken;
    sim_StartTask(TASK_ID_MAP27, nullptr);
    device = sockDev_Open(5, SOCK_KIND_TCP, OWN, 4005);
    sim_RunFor(50);
    const std::string block(1000, 'x');
    Caller& caller = call(4005);
    for (int blocks = 1; blocks <= 30; blocks++) {  // more than the other side may send unread
        say(caller, block.c_str());
        osMsg_PostCall(TASK_ID_MAP27, [] {
            for (char byte; dev_Read(device, &byte, 1) == 1;) taken += byte;
        });
        ASSERT_EQ(taken.size(), blocks * block.size());
    }
}

TEST_F(SocketDevice, HearsACallerOnThoughItsUserDropsWhatHeSays) {
    DeviceObject* device = sockDev_Open(5, SOCK_KIND_TCP, OWN, 4005);
    sim_RunFor(50);
    const std::string block(1000, 'x');
    Caller& caller = call(4005);
    for (int blocks = 0; blocks < 30; blocks++) {  // more than the other side may send unread
        say(caller, block.c_str());
        ASSERT_EQ(dev_FlushRx(device), block.size()) << blocks;
    }
}

TEST_F(SocketDevice, AnswersTheLastSenderOfADatagram) {
    wire->comesBack = false;
    DeviceObject* device = sockDev_Open(6, SOCK_KIND_UDP, OWN, 4006);
    sim_RunFor(50);
    EXPECT_EQ(dev_Write(device, "who?", 4), 0);
    EXPECT_EQ(dev_TxFree(device), 0);
    static bool hasRoom;
    dev_SetTxCallback(device, 1, [](uintptr_t) { hasRoom = true; });
    sim_RunFor(50);
    EXPECT_FALSE(hasRoom);
    wire->receive("udp 10.0.0.9:5 > 10.0.0.1:4006 hel");
    sim_RunFor(50);
    EXPECT_TRUE(hasRoom);
    wire->receive("udp 10.0.0.8:6 > 10.0.0.1:4006 lo");
    EXPECT_EQ(read(device), "hello");
    EXPECT_EQ(dev_Write(device, "you", 3), 3);
    EXPECT_EQ(wire->heard(), "udp 10.0.0.1:4006 > 10.0.0.8:6 you\n");
}
