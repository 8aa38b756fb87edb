#include "data/ipInterface.h"

#include <gtest/gtest.h>

#include "data/nat.h"
#include "data/sock.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"

namespace {

class Router : public testing::Test {
  protected:
    void SetUp() override { sim_StartNetwork(); }
};

std::string toPort(int port) { return "udp 10.0.0.9:5000 > 192.0.2.9:" + std::to_string(port); }

}  // namespace

TEST_F(Router, TellsTheSenderWhyAPacketWaitsInVain) {
    SimInterface inside("10.0.0.1");
    SimInterface outside("192.0.2.1");  // its owner says when it is done
    const auto done = [&] { sock_IfTransmitDone(outside.index); };
    const struct {
        std::function<void()> step;
        std::string outside;
        std::string inside;
    } steps[] = {
        {[&] { sim_InNetworkTask([&] { sock_IfSetQueue(outside.index, 2, 3); }); }, "", ""},
        {[&] { inside.receive(toPort(1)); }, toPort(1) + "\n", ""},
        {[&] { inside.receive(toPort(2)); }, "", ""},
        {[&] { inside.receive(toPort(3)); }, "", ""},
        {[&] { inside.receive(toPort(4)); }, "",
         "error 4.0 192.0.2.1 > 10.0.0.9 [" + toPort(4) + "]\n"},
        {done, toPort(2) + "\n", ""},
        {[] { sim_RunFor(2500); }, "", ""},
        {[] { sim_RunFor(1000); }, "", "error 11.0 192.0.2.1 > 10.0.0.9 [" + toPort(3) + "]\n"},
        {[&] { inside.receive(toPort(5)); }, "", ""},
        {[&] { inside.receive("udp 10.0.0.9:5000 > 192.0.2.255:6"); }, "", ""},
        {[&] { sim_InNetworkTask([&] { sock_IfDown(outside.index); }); }, "",
         "error 3.0 192.0.2.1 > 10.0.0.9 [" + toPort(5) +
             "]\n"
             "error 3.0 192.0.2.1 > 10.0.0.9 [udp 10.0.0.9:5000 > 192.0.2.255:6]\n"},
        {done, "", ""},
        {[&] { sim_InNetworkTask([&] { sock_IfUp(outside.index); }); }, "", ""},
        {[&] { inside.receive(toPort(7)); }, toPort(7) + "\n", ""},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        step.step();
        EXPECT_EQ(outside.heard(), step.outside);
        EXPECT_EQ(inside.heard(), step.inside);
    }
}

TEST_F(Router, ALongPacketArrivesWholeOrItsSenderIsTold) {
    SimInterface inside("10.0.0.1");
    SimInterface outside("192.0.2.1", 200);
    sim_InNetworkTask([&] { sock_IfSetQueue(outside.index, 1, 3); });
    const std::string text(600, 'x');
    const auto quoted = [](int port) { return " 192.0.2.1 > 10.0.0.9 [" + toPort(port) + "]\n"; };
    for (const int port : {1, 2, 3}) inside.receive(toPort(port) + " " + text);
    EXPECT_EQ(inside.heard(), "error 4.0" + quoted(3));  // one is on its way, one waits
    sim_RunFor(2000);

    SimPacket last;
    const auto send = [&](size_t pieces) {
        while (outside.sent.size() < pieces) sock_IfTransmitDone(outside.index);
        last = outside.sent.back();
        size_t octets = 0;
        for (const SimPacket& piece : std::exchange(outside.sent, {})) octets += piece.size() - 20;
        return octets;
    };
    EXPECT_EQ(send(4), text.size() + 8);
    sock_IfTransmitDone(outside.index);
    sim_RunFor(5000);  // longer than it would have waited for its beginning
    EXPECT_EQ(inside.heard(), "");

    ASSERT_EQ(send(2), 2 * 176u);
    inside.receive(toPort(4));
    sim_InNetworkTask([&] {  // what its owner has of it is lost
        pbuf* piece = sock_AllocBuffer(static_cast<uint16_t>(last.size()));
        sock_CopyToBuffer(piece, last.data(), static_cast<uint16_t>(last.size()));
        sock_IfReject(outside.index, piece, REJECT_HOST_UNREACHABLE);
    });
    EXPECT_EQ(inside.heard(), "error 3.1" + quoted(2));
    sock_IfTransmitDone(outside.index);
    EXPECT_EQ(outside.heard(), toPort(4) + "\n");
}

TEST_F(Router, SendsPacketsOnOrSaysWhyNot) {
    const std::string longText(600, 'x');
    const std::string longPacket = "udp 10.0.0.9:5 > 192.0.2.9:7 " + longText;
    const struct {
        std::string packet;
        SimPacketOptions options;
        std::string outside;
        std::string inside;
    } rows[] = {
        {"ping 10.0.0.9 > 192.0.2.9 7.1", {}, "ping 10.0.0.9 > 192.0.2.9 7.1\n", ""},
        {"udp 10.0.0.9:5 > 192.0.2.9:7", {.hopsLeft = 2}, "udp 10.0.0.9:5 > 192.0.2.9:7\n", ""},
        {"udp 10.0.0.9:5 > 192.0.2.9:7",
         {.hopsLeft = 1},
         "",
         "error 11.0 10.0.0.1 > 10.0.0.9 [udp 10.0.0.9:5 > 192.0.2.9:7]\n"},
        {"ping 10.0.0.9 > 192.0.2.9 7.1", {.hopsLeft = 1}, "", ""},
        {"udp 10.0.0.9:5 > 198.51.100.1:7",
         {},
         "",
         "error 3.0 10.0.0.1 > 10.0.0.9 [udp 10.0.0.9:5 > 198.51.100.1:7]\n"},
        {longPacket,
         {.mustStayWhole = true},
         "",
         "error 3.4 10.0.0.1 > 10.0.0.9 [udp 10.0.0.9:5 > 192.0.2.9:7]\n"},
        {"udp 10.0.0.9:5 > 224.0.0.9:7", {}, "", ""},
        {"udp 10.0.0.9:5 > 127.0.0.1:7", {}, "", ""},
        {"udp 10.0.0.9:5 > 255.255.255.255:7", {}, "", ""},
        {"ping 10.0.0.9 > 10.0.0.1 7.1", {}, "", "pong 10.0.0.1 > 10.0.0.9 7.1\n"},
    };
    SimInterface inside("10.0.0.1");
    SimInterface outside("192.0.2.1", 200);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.packet);
        inside.receive(row.packet, row.options);
        EXPECT_EQ(outside.heard(), row.outside);
        if (row.options.mustStayWhole) {
            const SimPacket& error = inside.sent.at(0);
            EXPECT_EQ(error[26] << 8 | error[27], 200);  // what would have fitted
        }
        EXPECT_EQ(inside.heard(), row.inside);
    }

    inside.receive(longPacket);
    EXPECT_EQ(outside.sent.size(), 4u);
    std::string arrived;
    for (const SimPacket& piece : outside.sent) arrived.append(piece.begin() + 20, piece.end());
    EXPECT_EQ(arrived.substr(8), longText);
    outside.sent.clear();

    // A computer's chatter with its neighbours doesn't even take the way for all the rest.
    sim_InNetworkTask([&] { sock_IfSetDefault(outside.index); });
    inside.receive("udp 10.0.0.9:5353 > 224.0.0.251:5353");
    inside.receive("udp 10.0.0.9:1900 > 239.255.255.250:1900");
    inside.receive("udp 10.0.0.9:137 > 10.0.0.255:137");
    inside.receive("udp 10.0.0.9:5 > 198.51.100.1:7");
    EXPECT_EQ(outside.heard(), "udp 10.0.0.9:5 > 198.51.100.1:7\n");

    sock_SetPingReply(false);
    inside.receive("ping 10.0.0.9 > 10.0.0.1 7.1");
    inside.receive("ping 10.0.0.9 > 192.0.2.9 7.1");
    EXPECT_EQ(inside.heard(), "");
    EXPECT_EQ(outside.heard(), "ping 10.0.0.9 > 192.0.2.9 7.1\n");
    sim_InNetworkTask([] { ipnat_set_forwarding(false); });
    inside.receive("ping 10.0.0.9 > 192.0.2.9 7.1");
    EXPECT_EQ(outside.heard(), "");
}

// A socket that is meant for the computer inside, and one for everybody.
TEST_F(Router, NobodyReachesAnothersAddressOrSendsFromIt) {
    SimInterface inside("10.0.0.1");
    SimInterface outside("192.0.2.1");
    static std::string heard;
    static uint8_t opened;
    constexpr SocketCallbacks callbacks = {
        .onOpened = [](const SocketOpened& event) { opened = event.slot; },
        .onBound = [](const SocketBound&) {},
        .onReceived =
            [](const SocketReceived& event) {
                heard += event.slot == 0 ? "inside" : "everybody";
                sock_FreeBuffer(event.buffer);
            },
    };
    const uint8_t client = sock_RegisterClient(callbacks);
    for (const SocketAddress& end : {SocketAddress{0, 0x0A000001, 7}, {1, 0, 8}}) {
        sock_Open({client, 0, SOCK_KIND_UDP});
        sock_Bind({opened, end.address, end.port});
    }
    const struct {
        SimInterface& from;
        std::string packet;
        std::string heard;
    } rows[] = {
        {inside, "udp 10.0.0.9:5 > 10.0.0.1:7", "inside"},
        {inside, "udp 10.0.0.9:5 > 255.255.255.255:7", "inside"},
        {outside, "udp 192.0.2.9:5 > 192.0.2.1:7", ""},
        {outside, "udp 192.0.2.9:5 > 10.0.0.1:7", ""},
        {outside, "udp 192.0.2.9:5 > 255.255.255.255:7", ""},
        {outside, "udp 192.0.2.9:5 > 0.0.0.0:7", ""},
        {outside, "udp 192.0.2.9:5 > 192.0.2.1:8", "everybody"},
        {outside, "udp 198.51.100.1:5 > 192.0.2.1:8", "everybody"},
        {outside, "udp 10.0.0.9:5 > 192.0.2.1:8", ""},
        {outside, "udp 10.0.0.1:5 > 192.0.2.1:8", ""},
        {outside, "udp 192.0.2.1:5 > 192.0.2.1:8", ""},
        {outside, "udp 192.0.2.1:5 > 10.0.0.9:8", ""},
        {inside, "udp 10.0.0.1:5 > 192.0.2.9:8", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.packet);
        row.from.receive(row.packet);
        EXPECT_EQ(std::exchange(heard, {}), row.heard);
        EXPECT_EQ((&row.from == &inside ? outside : inside).heard(), "");
        row.from.sent.clear();  // that nobody listens at that port
    }
}

TEST(PacketBuffer, IsReadInAnySteps) {
    pbuf* chain = nullptr;
    for (const std::string part : {"He", "llo, ", "world"}) {
        pbuf* buffer = sock_AllocBuffer(static_cast<uint16_t>(part.size()));
        EXPECT_EQ(sock_CopyToBuffer(buffer, part.data(), 99), part.size());
        if (chain) {
            sock_BufferConcat(chain, buffer);
        } else {
            chain = buffer;
        }
    }
    EXPECT_EQ(sock_BufferLength(chain), 12);
    pbuf* copy = sock_BufferFromChainFree(sock_BufferToChain(chain));
    EXPECT_EQ(std::string(static_cast<char*>(copy->payload), copy->len), "Hello, world");
    sock_FreeBuffer(copy);

    std::string text;
    uint16_t offset = 0;
    for (const uint16_t count : {1, 3, 4, 4}) {
        char part[4];
        sock_BufferConsume(&chain, part, count, &offset);
        text += std::string(part, count) + "|";
    }
    EXPECT_EQ(text, "H|ell|o, w|orld|");
    EXPECT_EQ(chain, nullptr);
}
