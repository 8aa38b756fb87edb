#include "hal/serial/serialChannels.h"

#include <gtest/gtest.h>

#include "hal/serial/serialBridge.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "personality/pages.h"
#include "settings/links.h"
#include "sim/sim.h"

namespace {

constexpr auto MAP27 = SERIAL_OWNER_MAP27_A;
constexpr auto OUTSIDE_PORT = static_cast<SerialOwner>(11);

std::string events;  // of an owner
constexpr SerialOwnerOps owner = {
    .open =
        [](DeviceObject* device, SerialOwner id) {
            events +=
                "open " + std::to_string(dev_Context(device)) + " " + std::to_string(id) + ",";
            return 0;
        },
    .close =
        [](DeviceObject* device) {
            events += "close " + std::to_string(dev_Context(device)) + ",";
        },
};
constexpr SerialOwnerOps bridgeOwner = {
    .openBridge = periph_BridgeOpen,
    .closeBridge = periph_BridgeClose,
};

SimLine socketLine(5);
DeviceObject* openSocket(uint32_t channel, SocketChannelKind kind, uint32_t address,
                         uint16_t port) {
    events += "socket " + std::to_string(channel) + " " + std::to_string(kind) + " " +
              std::to_string(address) + ":" + std::to_string(port) + ",";
    return &socketLine;
}

unsigned restarts;

class SerialChannels : public testing::Test {
  protected:
    SerialChannels() : terminal(0) {
        Personality radio = pages_Default();
        radio.records[table_socketPort].clear();
        const uint32_t sockets[][3] = {{5, 2, 4001}, {6, 1, 4002}, {7, 2, 4003}, {8, 9, 4004}};
        for (uint32_t i = 0; i < std::size(sockets); i++) {
            radio.set(socketPort_port, i, 0, sockets[i][0]);
            radio.set(socketPort_mode, i, 0, sockets[i][1]);
            radio.set(socketPort_tcpPort, i, 0, sockets[i][2]);
        }
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        sim_StartDatabases(radio);
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
        sim_StartTask(TASK_ID_PERS, nullptr);
        periph_SetSocketOpener(openSocket);
        periph_SetRestartRequest([] { restarts++; });
        periph_InitChannels();
    }
    SimTerminal terminal;
};

}  // namespace

TEST_F(SerialChannels, HaveOneOwnerAtATime) {
    EXPECT_EQ(periph_ChannelOwnerId(0), SERIAL_OWNER_BOOT_CONSOLE);
    EXPECT_FALSE(periph_ChannelBusy(0));
    periph_PostToLowLatency(0, MAP27, &owner);
    periph_PostToLowLatency(14, MAP27, &owner);
    EXPECT_EQ(std::exchange(events, {}), "open 0 4,open 14 4,");
    EXPECT_TRUE(periph_ChannelOwner(MAP27, 0));
    EXPECT_EQ(periph_FindOwnerChannels(MAP27).second, 14u);
    EXPECT_TRUE(sim_StopOf([] { periph_PostToLowLatency(0, SERIAL_OWNER_GNSS, &owner); }).stopped);

    periph_PostSetSpeed(0, SERIAL_OWNER_GNSS, SERIAL_SPEED_9600, nullptr);  // not its channel
    EXPECT_EQ(uartChannels_Speed(0), SERIAL_SPEED_19200);
    periph_PostSetSpeed(0, MAP27, SERIAL_SPEED_9600,
                        [](uint32_t, SerialSpeed speed) { events += std::to_string(speed); });
    EXPECT_EQ(uartChannels_Speed(0), SERIAL_SPEED_9600);
    EXPECT_EQ(std::exchange(events, {}), "3");

    periph_PostRelease(0);
    periph_PostRelease(0);  // the boot console stays
    EXPECT_EQ(std::exchange(events, {}), "close 0,");
    EXPECT_EQ(periph_ChannelOwnerId(0), SERIAL_OWNER_BOOT_CONSOLE);
    EXPECT_EQ(uartChannels_Speed(0), SERIAL_SPEED_19200);
}

TEST_F(SerialChannels, ACaretAtTheBootConsoleRestartsTheRadio) {
    terminal.type("^");  // too early
    sim_RunFor(1500);
    EXPECT_EQ(restarts, 0u);
    terminal.type("a^");
    sim_RunFor(20);
    EXPECT_EQ(restarts, 1u);
    EXPECT_EQ(terminal.written, "");
    periph_PostToLowLatency(0, SERIAL_OWNER_CONSOLE, &owner);
    terminal.type("^");
    sim_RunFor(20);
    EXPECT_EQ(restarts, 1u);
    periph_PostRelease(0);
    sim_RunFor(20);
    EXPECT_EQ(restarts, 2u);  // it was still to be read
    terminal.type("ab");
    sim_RunFor(20);
    EXPECT_EQ(terminal.written, "a b ");
}

TEST_F(SerialChannels, ABridgeCarriesBytesBothWays) {
    static SerialBridge bridge;
    socketLine.send("before");
    periph_PostBridge(0, 5, OUTSIDE_PORT, &bridgeOwner, &bridge);
    sim_RunFor(20);
    EXPECT_EQ(std::exchange(events, {}), "socket 5 0 167772162:4001,");
    EXPECT_EQ(std::exchange(terminal.written, {}), "before");

    const std::string much(500, 'x');
    socketLine.setRoom(40);
    terminal.type(much);
    sim_RunFor(100);
    const size_t partly = socketLine.written.size();
    EXPECT_GT(partly, 0u);
    socketLine.setRoom(63);  // not worth a round
    sim_RunFor(100);
    EXPECT_EQ(socketLine.written.size(), partly);
    socketLine.setRoom(0xFFFF);
    sim_RunFor(100);
    EXPECT_EQ(std::exchange(socketLine.written, {}), much);

    periph_PostRelease(5);
    EXPECT_FALSE(periph_ChannelBusy(0));
    EXPECT_FALSE(periph_ChannelBusy(5));
    terminal.type("after");
    sim_RunFor(100);
    EXPECT_EQ(socketLine.written, "");
}

TEST_F(SerialChannels, ABadSocketRecordLeavesItsChannelUnused) {
    for (const uint32_t channel : {8, 9}) {  // an unknown mode, no record
        periph_PostToLowLatency(channel, MAP27, &owner);
        EXPECT_EQ(periph_ChannelOwnerId(channel), SERIAL_OWNER_NOBODY);
    }
    periph_PostToLowLatency(6, MAP27, &owner);
    EXPECT_EQ(events, "socket 6 3 167772162:4002,open 5 4,");
}

TEST_F(SerialChannels, ProgramsOutsideLearnWhichPortsTheyMayHave) {
    static SerialPortList list;
    periph_SetPortListener([](const SerialPortList& now) { list = now; });
    EXPECT_EQ(list.slots[0].channel, 5u);
    EXPECT_EQ(list.slots[1].channel, 7u);
    EXPECT_EQ(list.slots[2].channel, SERIAL_CHANNEL_NONE);
    periph_PostToLowLatency(1, SERIAL_OWNER_SERIAL_COMMANDS, &owner);
    EXPECT_EQ(list.slots[0].portId, 11u);
    EXPECT_EQ(list.slots[0].value, 4001);
    EXPECT_EQ(list.slots[1].channel, SERIAL_CHANNEL_NONE);
    EXPECT_EQ(list.slots[2].channel, 7u);
    EXPECT_EQ(list.slots[2].portId, 12u);
}

TEST_F(SerialChannels, AJoinedPortKeepsItsNumberAndItsSocket) {
    static SerialPortList list;
    static SerialBridge bridge;
    static int refusals;
    constexpr SerialOwnerOps joint = {.openBridge = periph_BridgeOpen,
                                      .closeBridge = periph_BridgeClose,
                                      .refused = [] { refusals++; }};
    periph_SetPortListener([](const SerialPortList& now) { list = now; });
    periph_PostToLowLatency(0, MAP27, &owner);
    periph_PostToLowLatency(1, SERIAL_OWNER_SERIAL_COMMANDS, &owner);
    EXPECT_EQ(list.slots[2].channel, 5u);
    periph_PostBridge(5, 2, OUTSIDE_PORT, &joint, &bridge);
    periph_PostRelease(1);
    EXPECT_EQ(list.slots[2].portId, 11u);
    EXPECT_EQ(list.slots[2].value, 4001);
    EXPECT_EQ(list.slots[1].portId, 12u);
    EXPECT_EQ(list.slots[1].value, 4003);

    periph_PostBridge(7, 0, static_cast<SerialOwner>(12), &joint, &bridge);  // its port is taken
    periph_PostBridge(5, 1, static_cast<SerialOwner>(12), &joint, &bridge);  // its socket is
    EXPECT_EQ(refusals, 2);
    EXPECT_FALSE(periph_ChannelBusy(7));
    EXPECT_FALSE(periph_ChannelBusy(1));
}
