#include "data/nat.h"

#include <gtest/gtest.h>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "data/portForward.h"
#include "personality/pages.h"
#include "settings/links.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"
#include "storage/config/paramDb.h"

namespace {

class Nat : public testing::Test {
  protected:
    void SetUp() override {
        sim_StartNetwork();
        inside = new SimInterface("10.0.0.1");
        outside = new SimInterface("192.0.2.1", 200);
        sim_InNetworkTask([this] { sock_IfEnableNat(outside->index); });
    }
    void TearDown() override {
        delete inside;
        delete outside;
    }

    SimInterface* inside;
    SimInterface* outside;
};

std::string flow(int number, bool translated = false) {
    return (translated ? "udp 192.0.2.1:" + std::to_string(49152 + number)
                       : "udp 10.0.0.9:" + std::to_string(5000 + number)) +
           " > 192.0.2.9:53";
}

}  // namespace

TEST_F(Nat, HidesTheHostsInsideAndFindsThemAgain) {
    sim_InNetworkTask([this] {
        nat_SetStaticEntry(outside->index, {FORWARD_TCP, 8080, 80, 0x0A000008});
        EXPECT_EQ(nat_AddStaticEntry(sock_IfNetif(outside->index), 8080, true, 81, 0), ERR_USE);
    });
    const struct {
        bool fromInside;
        std::string packet;
        std::string passed;  // to the other side
    } rows[] = {
        {true, "udp 10.0.0.9:5000 > 192.0.2.9:53 who", "udp 192.0.2.1:49152 > 192.0.2.9:53 who"},
        {true, "udp 10.0.0.8:5000 > 192.0.2.9:53", "udp 192.0.2.1:49153 > 192.0.2.9:53"},
        {false, "udp 192.0.2.9:53 > 192.0.2.1:49152 me", "udp 192.0.2.9:53 > 10.0.0.9:5000 me"},
        {false, "udp 192.0.2.7:53 > 192.0.2.1:49152", ""},
        {false, "udp 192.0.2.9:53 > 10.0.0.9:5000", ""},
        {true, "tcp 10.0.0.9:5000 > 192.0.2.9:80", "tcp 192.0.2.1:49153 > 192.0.2.9:80"},
        {false, "tcp 192.0.2.7:99 > 192.0.2.1:8080", "tcp 192.0.2.7:99 > 10.0.0.8:80"},
        {true, "tcp 10.0.0.8:80 > 192.0.2.7:99", "tcp 192.0.2.1:8080 > 192.0.2.7:99"},
        {true, "ping 10.0.0.9 > 192.0.2.9 7.1", "ping 192.0.2.1 > 192.0.2.9 7.1"},
        {false, "pong 192.0.2.9 > 192.0.2.1 7.1", "pong 192.0.2.9 > 10.0.0.9 7.1"},
        {false, "pong 192.0.2.9 > 192.0.2.1 7.1", ""},  // once is enough
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.packet);
        (row.fromInside ? inside : outside)->receive(row.packet);
        const std::string passed = (row.fromInside ? outside : inside)->heard();
        EXPECT_EQ(passed, row.passed.empty() ? "" : row.passed + "\n");
        outside->sent.clear();  // what the radio itself answers
    }
}

TEST_F(Nat, WhoPingsEachSecondHearsAnswersThatTakeSeveral) {
    for (int i = 0; i < 6; i++) inside->receive("ping 10.0.0.9 > 192.0.2.9 7." + std::to_string(i));
    for (int i = 0; i < 6; i++) {
        const std::string number = std::to_string(i);
        outside->receive("pong 192.0.2.9 > 192.0.2.1 7." + number);
        EXPECT_EQ(inside->heard(), "pong 192.0.2.9 > 10.0.0.9 7." + number + "\n");
    }
}

TEST_F(Nat, AForwardHasItsPortForItself) {
    const auto forward = [this](uint16_t port) {
        sim_InNetworkTask([=, this] {
            nat_SetStaticEntry(outside->index, {FORWARD_UDP, port, 80, 0x0A000008});
        });
    };
    const auto isAnswered = [this](int number) {
        inside->receive(flow(number));
        std::string sent = outside->heard();  // udp 192.0.2.1:PORT > 192.0.2.9:53
        const std::string own = sent.substr(4, sent.find(" >") - 4);
        outside->receive("udp 192.0.2.9:53 > " + own);
        EXPECT_EQ(inside->heard(),
                  "udp 192.0.2.9:53 > 10.0.0.9:" + std::to_string(5000 + number) + "\n")
            << own;
    };
    for (uint16_t port = 49153; port < 49160; port++) forward(port);
    for (int i = 0; i < 5; i++) isAnswered(i);
    for (uint16_t port = 49160; port < 49170; port++) forward(port);  // some of them are in use
    for (int i = 0; i < 5; i++) isAnswered(i);
    for (int port = 49153; port < 49170; port++) {
        outside->receive("udp 192.0.2.9:53 > 192.0.2.1:" + std::to_string(port));
        EXPECT_EQ(inside->heard(), "udp 192.0.2.9:53 > 10.0.0.8:80\n") << port;
    }
}

TEST_F(Nat, TranslatesWhatErrorsQuote) {
    const struct {
        std::string packet;  // and the error that whoever gets it sends back
        bool fromInside;
        std::string error;
    } rows[] = {
        {"udp 10.0.0.9:5000 > 192.0.2.9:53", true,
         "error 3.0 192.0.2.9 > 10.0.0.9 [udp 10.0.0.9:5000 > 192.0.2.9:53]"},
        {"tcp 10.0.0.9:5000 > 192.0.2.9:80", true,
         "error 3.0 192.0.2.9 > 10.0.0.9 [tcp 10.0.0.9:5000 > 192.0.2.9:80]"},
        {"ping 10.0.0.9 > 192.0.2.9 7.1", true,
         "error 3.0 192.0.2.9 > 10.0.0.9 [ping 10.0.0.9 > 192.0.2.9 7.1]"},
        {"udp 192.0.2.9:53 > 192.0.2.1:49152", false,
         "error 3.0 192.0.2.1 > 192.0.2.9 [udp 192.0.2.9:53 > 192.0.2.1:49152]"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.packet);
        SimInterface& sender = *(row.fromInside ? inside : outside);
        SimInterface& receiver = *(row.fromInside ? outside : inside);
        sender.receive(row.packet);
        ASSERT_EQ(receiver.sent.size(), 1u);
        receiver.receive(simNetwork_ErrorAbout(receiver.sent[0]));
        EXPECT_EQ(sender.heard(), row.error + "\n");
        receiver.sent.clear();
    }
}

TEST_F(Nat, GivesTheEntryOfTheLongestIdleFlowToTheThirtyThird) {
    for (int i = 0; i < 32; i++) {
        inside->receive(flow(i));
        sim_RunFor(1000);
    }
    inside->receive(flow(0));
    outside->sent.clear();
    inside->receive(flow(32));
    inside->receive(flow(0));
    inside->receive(flow(31));
    EXPECT_EQ(outside->heard(),
              flow(1, true) + "\n" + flow(0, true) + "\n" + flow(31, true) + "\n");
}

TEST_F(Nat, PutsFragmentsTogetherFirst) {
    const std::string text(1400, 'x');
    inside->receive("udp 10.0.0.9:5000 > 192.0.2.9:53 " + text);
    EXPECT_EQ(outside->sent.size(), 8u);
    // The far end sends them back as they are, but for their ends.
    for (SimPacket& fragment : std::exchange(outside->sent, {})) {
        auto& ip = reinterpret_cast<IpHeader&>(fragment[0]);
        std::swap(ip.source, ip.destination);
        auto& udp = reinterpret_cast<UdpHeader&>(fragment[sizeof ip]);
        if ((ip.fragment & 0x1FFF) == 0) std::swap(udp.sourcePort, udp.destinationPort);
        outside->receive(fragment);
    }
    EXPECT_EQ(inside->heard(), "udp 192.0.2.9:53 > 10.0.0.9:5000 " + text + "\n");
}

TEST(PortForwards, OpenThePortsOfTheirGroup) {
    Personality radio = pages_Default();
    const struct {
        uint32_t group, protocol, outside, inside;
    } rules[] = {
        {3, 0, 1000, 10}, {3, 1, 1001, 11}, {4, 1, 1002, 12}, {3, 2, 0, 13}, {3, 2, 1004, 14}};
    radio.set(forwardGroup_group, 0, 0, 3);
    for (uint32_t i = 0; i < std::size(rules); i++) {
        radio.set(forwardRule_group, i, 0, rules[i].group);
        radio.set(forwardRule_protocol, i, 0, rules[i].protocol);
        radio.set(forwardRule_outsidePort, i, 0, rules[i].outside);
        radio.set(forwardRule_insidePort, i, 0, rules[i].inside);
        const uint8_t host[] = {10, 0, 0, 9};
        for (uint32_t byte = 0; byte < 4; byte++)
            radio.set(forwardRule_inside, i, byte, host[byte]);
    }
    sim_StartDatabases(radio);
    sim_StartNetwork();
    dataPort_LoadPortForwards();
    SimInterface inside("10.0.0.1");
    SimInterface outside("192.0.2.1");
    sim_InNetworkTask([&] {
        sock_IfEnableNat(outside.index);
        dataPort_ApplyPortForwards(outside.index, 3);
    });
    for (const char* protocol : {"udp", "tcp"}) {
        for (int port = 1000; port < 1005; port++) {
            outside.receive(protocol + std::string(" 192.0.2.9:1 > 192.0.2.1:") +
                            std::to_string(port));
        }
    }
    EXPECT_EQ(inside.heard(),
              "udp 192.0.2.9:1 > 10.0.0.9:10\n"
              "udp 192.0.2.9:1 > 10.0.0.9:11\n"
              "tcp 192.0.2.9:1 > 10.0.0.9:10\n"
              "tcp 192.0.2.9:1 > 10.0.0.9:14\n");
}
