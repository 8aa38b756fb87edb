#include "hal/serial/dataPort.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/serial/deferCall.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "sim/sim.h"

namespace {

std::string received;
constexpr DataPortReceiver receiver = {
    .onAttached = [](uint32_t channel) { dataPort_ArmRx(channel); },
    .onReleased = [](uint32_t) { received += " released"; },
    .onInput = [](DeviceObject*, const uint8_t* data,
                  uint16_t length) { received.append(data, data + length); },
};

DeviceObject* device;
std::string toWrite;
uint16_t written;
void write() {
    written = dataPort_Write(device, toWrite.data(), static_cast<uint32_t>(toWrite.size()));
}

std::string order;
void note(uintptr_t letter) { order += static_cast<char>(letter); }

}  // namespace

TEST(DataPort, AFarEndThatStopsReadingDelaysTheNetworkOnce) {
    SimTerminal terminal(1);
    hal_InstallSerialInterrupts();
    hal_InitUartPorts();
    sim_StartTask(TASK_ID_BUSY_BEE);
    sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
    periph_InitChannels();
    device = periph_ChannelDevice(1);
    dataPort_SetReceiver(&receiver);
    periph_PostToLowLatency(1, SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps);
    for (const char* text : {"dial", " in"}) {
        terminal.type(text);
        sim_RunFor(50);
    }
    EXPECT_EQ(received, "dial in");

    const auto post = [] { osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, write); };
    toWrite = std::string(1500, 'x');
    post();
    sim_RunFor(200);
    EXPECT_EQ(written, 1500);  // longer than there is room at once
    terminal.setRoom(100);
    toWrite = std::string(3000, 'y');
    post();
    sim_RunFor(1900);
    EXPECT_EQ(written, 1500);
    sim_RunFor(200);
    EXPECT_EQ(written, 0);
    written = 1;
    post();
    EXPECT_EQ(written, 0);  // at once
    terminal.setRoom(SIZE_MAX);
    sim_RunFor(200);
    toWrite = "again";
    post();
    EXPECT_EQ(written, 5);

    periph_PostRelease(1);
    EXPECT_EQ(received, "dial in released");
    post();
    EXPECT_EQ(written, 0);
}

TEST(DeferCall, OfTwoEqualCallsEachHasItsOwnTime) {
    sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
    osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, [] {
        hal_DeferCall(500, note, 'a');
        hal_DeferCall(100, note, 'a');
        hal_DeferCall(200, note, 'b');
        hal_DeferCall(0, note, '0');
    });
    EXPECT_EQ(order, "0");
    sim_RunFor(150);
    EXPECT_EQ(order, "0a");
    osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, [] {
        EXPECT_TRUE(hal_CancelDeferredCall(note, 'b'));
        EXPECT_FALSE(hal_CancelDeferredCall(note, 'b'));
    });
    sim_RunFor(500);
    EXPECT_EQ(order, "0aa");
}
