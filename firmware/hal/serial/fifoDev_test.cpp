#include "hal/serial/fifoDev.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "sim/sim.h"

namespace {

constexpr TaskId SERVER = TASK_ID_PERS;

DeviceObject* device;
std::string toUser;    // what the server has left to say
std::string fromUser;  // what it has heard
bool serverIsBusy;     // it keeps what it has in hand

void produce(DeviceObject*, uintptr_t, uint8_t* room, uint32_t size) {
    const size_t count = std::min<size_t>(size, toUser.size());
    memcpy(room, toUser.data(), count);
    toUser.erase(0, count);
    fifoDev_ServerProduced(device, static_cast<uint32_t>(count));
}

const uint8_t* inHand;
uint32_t inHandSize;
void finish() {
    fromUser.append(reinterpret_cast<const char*>(inHand), inHandSize);
    fifoDev_ServerConsumed(device, inHandSize);
}
void receive(DeviceObject*, uintptr_t, uint32_t count, const uint8_t* data) {
    inHand = data;
    inHandSize = count;
    if (!serverIsBusy) finish();
}

void attach() { fifoDev_Attach(device, 0, produce, receive); }

std::string pattern(size_t size) {
    std::string text(size, 0);
    for (size_t i = 0; i < size; i++) text[i] = static_cast<char>('A' + i * i % 41);
    return text;
}

std::vector<std::string> messages;
void onMessage(DeviceObject*, uintptr_t, uint32_t length, const uint8_t* data) {
    messages.emplace_back(data, data + length);
}

}  // namespace

TEST(FifoDevice, UserAndServerHearEachOther) {
    sim_StartTask(SERVER, nullptr);
    device = fifoDev_Create(13);
    EXPECT_EQ(dev_Write(device, "lost", 4), 4);  // nobody is there
    char text[1500];
    EXPECT_EQ(dev_Read(device, text, sizeof text), 0);

    toUser = pattern(1500);
    osMsg_Call<attach>(SERVER);
    std::string heard;
    while (const uint16_t count = dev_Read(device, text, 250)) heard.append(text, count);
    EXPECT_EQ(heard, pattern(1500));

    // The server takes its time; what it holds stays as it is.
    serverIsBusy = true;
    EXPECT_EQ(dev_Write(device, pattern(100).data(), 100), 100);
    EXPECT_EQ(dev_Write(device, pattern(700).data(), 700), 500);
    EXPECT_EQ(std::string(inHand, inHand + inHandSize), pattern(100));
    serverIsBusy = false;
    osMsg_Call<finish>(SERVER);
    EXPECT_EQ(fromUser, pattern(100) + pattern(500));
    fromUser.clear();
    EXPECT_EQ(dev_WriteBlocking(device, pattern(5000).data(), 5000), 5000);
    EXPECT_EQ(fromUser, pattern(5000));
}

TEST(MessageDevice, KeepsItsMessagesInOrder) {
    sim_StartTask(SERVER, nullptr);
    device = msgDev_Create(15);
    EXPECT_EQ(dev_WriteBlocking(device, "lost", 4), 4);
    osMsg_PostCall(SERVER, [] { msgDev_Attach(device, 0, onMessage); });
    {
        const SchedulerLock lock;  // so that both wait for the handler
        EXPECT_EQ(dev_WriteBlocking(device, "first", 5), 5);
        EXPECT_EQ(dev_WriteBlocking(device, pattern(300).data(), 300), 300);
    }
    const std::vector<std::string> expected = {"first", pattern(255), pattern(300).substr(255)};
    EXPECT_EQ(messages, expected);
}
