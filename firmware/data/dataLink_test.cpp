#include "data/dataLink.h"

#include <gtest/gtest.h>

#include <random>
#include <utility>

#include "data/ipPacket.h"
#include "hal/serial/dataPort.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "netif/ppp/pppos.h"
#include "personality/pages.h"
#include "settings/ports.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/soak.h"

namespace {

constexpr unsigned PORT = 1;

std::string bearers;  // as the radio has reported them
constexpr DataBearerListener listener = {
    .up =
        [](uint32_t id, const DataBearer& bearer) {
            EXPECT_EQ(id, 0x0A000002u);
            bearers += "up at " + std::to_string(bearer.bitsPerSecond) + ", ";
        },
    .down = [](uint32_t) { bearers += "down, "; },
};

// A computer at the other end of the line, with the same PPP.
struct Computer {
    SimTerminal terminal{PORT};
    netif interface {};
    ppp_pcb* ppp = nullptr;
    bool up = false;
    bool pulled = false;  // the cable

    void start() {
        sim_InNetworkTask([this] {
            const auto send = [](ppp_pcb*, u8_t* data, u32_t length, void* self) -> u32_t {
                auto* computer = static_cast<Computer*>(self);
                if (!computer->pulled) computer->terminal.type(std::string(data, data + length));
                return length;
            };
            const auto onStatus = [](ppp_pcb*, int error, void* self) {
                static_cast<Computer*>(self)->up = error == PPPERR_NONE;
            };
            if (!ppp) ppp = pppos_create(&interface, send, onStatus, this);
        });
    }
    std::string say(const std::string& text) {
        terminal.written.clear();
        terminal.type(text);
        sim_RunFor(100);
        return std::exchange(terminal.written, {});
    }
    void runFor(uint32_t ms) {
        for (uint32_t passed = 0; passed < ms; passed += 50) {
            sim_RunFor(40);
            std::string heard = std::exchange(terminal.written, {});
            if (pulled || heard.empty()) continue;
            sim_InNetworkTask([&] {
                pppos_input(ppp, reinterpret_cast<u8_t*>(heard.data()),
                            static_cast<int>(heard.size()));
            });
        }
    }
    void connect() {
        sim_InNetworkTask([this] { ppp_connect(ppp, 0); });
        runFor(10'000);
    }
    void hangUp() {
        sim_InNetworkTask([this] { ppp_close(ppp, 0); });
        runFor(20'000);
    }
};

class DataLink : public testing::Test {
  protected:
    void SetUp() override {
        sim_StartDatabases(pages);
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody&) { return true; });
        sim_StartNetwork();
        dataLink_SetBearerListener(&listener);
        dataLink_Init();
        periph_InitChannels();
        periph_PostToLowLatency(PORT, SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps);
        computer.start();
    }
    void TearDown() override {
        computer.hangUp();
        sim_InNetworkTask([this] { ppp_free(computer.ppp); });
    }
    void expectConnection() {
        EXPECT_TRUE(computer.say("ATDT*99#\r").find("CONNECT 4800\r") != std::string::npos);
        computer.connect();
        EXPECT_TRUE(computer.up);
        EXPECT_EQ(ipPacket_Number(*netif_ip4_addr(&computer.interface)), 0x0A000001u);
        EXPECT_EQ(ipPacket_Number(*netif_ip4_gw(&computer.interface)), 0x0A000002u);
        EXPECT_EQ(std::exchange(bearers, {}), "up at 115200, ");
    }

    Personality pages = pages_Default();
    Computer computer;
};

struct DataLinkWithXoff : DataLink {
    DataLinkWithXoff() { pages.set(dataPort_flowControl, 0, 0, FLOW_CONTROL_XON_XOFF); }
};

}  // namespace

TEST_F(DataLink, TakesOneCallAfterTheOther) {
    EXPECT_TRUE(computer.say("ATDT*99#\r").ends_with("CONNECT 4800\r"));
    computer.runFor(5000);  // it gives up before it has spoken PPP
    expectConnection();
    computer.hangUp();
    EXPECT_EQ(std::exchange(bearers, {}), "down, ");

    expectConnection();
    computer.pulled = true;
    computer.runFor(60'000);
    EXPECT_EQ(std::exchange(bearers, {}), "down, ");  // the radio has noticed
    computer.hangUp();
    computer.pulled = false;

    expectConnection();
    computer.pulled = true;
    computer.hangUp();  // and the radio doesn't hear of it
    computer.pulled = false;
    sim_InNetworkTask([this] { ppp_connect(computer.ppp, 0); });
    computer.runFor(50);  // it has begun anew
    EXPECT_EQ(std::exchange(bearers, {}), "down, ");
    computer.pulled = true;
    computer.hangUp();
    computer.pulled = false;

    expectConnection();
    periph_PostRelease(PORT);
    EXPECT_EQ(std::exchange(bearers, {}), "down, ");
    computer.hangUp();
    periph_PostToLowLatency(PORT, SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps);
    expectConnection();
}

namespace {

// A frame with a right checksum, so that its content is looked at.
std::string frame(const std::string& content) {
    std::string bytes = "\xFF\x03" + content;
    uint16_t sum = 0xFFFF;
    for (const char byte : bytes) {
        sum ^= static_cast<uint8_t>(byte);
        for (int bit = 0; bit < 8; bit++)
            sum = static_cast<uint16_t>(sum >> 1 ^ (sum & 1) * 0x8408);
    }
    sum = static_cast<uint16_t>(~sum);
    bytes += {static_cast<char>(sum), static_cast<char>(sum >> 8)};
    std::string escaped = "~";
    for (const char byte : bytes) {
        const bool plain = static_cast<uint8_t>(byte) >= ' ' && byte != '~' && byte != '}';
        escaped += plain ? std::string{byte} : std::string{'}', static_cast<char>(byte ^ ' ')};
    }
    return escaped + "~";
}

}  // namespace

// The port takes those two for itself, and each UDP packet has one in its header.
TEST_F(DataLinkWithXoff, NoPacketHasTheBytesOfTheFlowControl) {
    constexpr uint32_t XON_AND_XOFF = 0xA0000;
    expectConnection();
    EXPECT_EQ(computer.ppp->lcp_hisoptions.asyncmap, XON_AND_XOFF);
    EXPECT_EQ(computer.ppp->lcp_gotoptions.asyncmap, XON_AND_XOFF);
}

TEST_F(DataLink, AComputerHearsWhichOfItsOptionsAreRejected) {
    const std::string longestPacket = {1, 4, 5, '\xDC'};
    const std::string qualityReports = {4, 8, '\xC0', '\x25', 0, 0, 0, 99};
    const auto linkControl = [](char code, const std::string& options) {
        const auto length = static_cast<char>(4 + options.size());
        return frame(std::string{'\xC0', '!', code, 7, 0, length} + options);
    };
    computer.say("ATDT*99#\r");
    const std::string answer = computer.say(linkControl(1, longestPacket + qualityReports));
    EXPECT_NE(answer.find(linkControl(4, qualityReports).substr(1)), std::string::npos) << answer;
}

TEST_F(DataLink, NoiseHarmsNothing) {
    const std::string starts[] = {
        "\xC0\x21",  // the link's control protocol, the addresses', compressed headers, packets
        {'\x80', '\x21'}, {'\x00', '\x2D'}, {'\x00', '\x2F'}, {'\x00', '\x21', '\x45'}, ""};
    std::minstd_rand random(1);
    const auto makeNoise = [&](int rounds) {
        for (int i = 0; i < rounds; i++) {
            std::string noise(random() % 60, 0);
            for (char& byte : noise) byte = static_cast<char>(random() % 4 ? random() : '~');
            std::string content = starts[random() % std::size(starts)] + noise;
            if (content.size() > 6 && random() % 4 != 0) {  // a likely code and length
                content[2] = static_cast<char>(random() % 12);
                content[4] = 0;
                content[5] = static_cast<char>(content.size() - 2);
            }
            computer.terminal.type(random() % 2 ? noise : frame(content));
            computer.runFor(50);
        }
    };
    makeNoise(2000);
    computer.runFor(60'000);
    computer.connect();
    EXPECT_TRUE(computer.up);
    makeNoise(2000);
    computer.hangUp();
    computer.runFor(60'000);
    bearers.clear();
    expectConnection();
}

TEST_F(DataLink, WhateverHappensTheNextCallIsTaken) {
    std::minstd_rand random(sim_Asked("SEED", 1));
    const auto step = [&](uint32_t what) {
        switch (what) {
            case 0:
                return computer.terminal.type("ATDT*99#\r");
            case 1:
                return computer.terminal.type(frame(std::string(random() % 40, 'x')));
            case 2:  // it stops reading, or goes on
                return computer.terminal.setRoom(random() % 2 ? SIZE_MAX : random() % 300);
            case 3:
                computer.pulled = !computer.pulled;
                return;
            case 4:
                periph_PostRelease(PORT);
                return periph_PostToLowLatency(PORT, SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps);
            case 5:
                return sim_InNetworkTask([this] { ppp_close(computer.ppp, 0); });
        }
        sim_InNetworkTask([this] { ppp_connect(computer.ppp, 0); });
    };
    for (uint32_t call = 0; call < sim_Times(20); call++) {
        for (int i = 0; i < 12; i++) {
            step(random() % 9);
            computer.runFor(random() % 4 ? random() % 400 : random() % 9000);
        }
        computer.pulled = false;
        computer.terminal.setRoom(SIZE_MAX);
        computer.hangUp();
        computer.runFor(60'000);
        bearers.clear();
        expectConnection();
        ASSERT_FALSE(HasFailure()) << "call " << call;
        computer.hangUp();
    }
}
