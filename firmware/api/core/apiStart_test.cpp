#include "api/core/apiStart.h"

#include <gtest/gtest.h>

#include <cstring>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "personality/pages.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simClient.h"

namespace {

constexpr uint32_t RADIO = 0x0A000002, CLIENT = 0xC0000201;
constexpr uint16_t CLIENT_PORT = 40'000;

uint16_t interface;
std::string heard;

void hear(pbuf* packet) {
    const auto* ip = static_cast<const IpHeader*>(packet->payload);
    const auto* udp = reinterpret_cast<const UdpHeader*>(ip + 1);
    EXPECT_EQ(ip->source, RADIO);
    EXPECT_EQ(udp->sourcePort, API_PORT);
    EXPECT_EQ(udp->destinationPort, CLIENT_PORT);
    const auto* datagram = reinterpret_cast<const uint8_t*>(udp + 1);
    heard += sim_CoapText({datagram, udp->length - sizeof *udp});
    sock_IfTransmitDone(interface);
}

// In the network task.
void connect() {
    interface = sock_IfAddIp(hear);
    sock_IfSetIpAddress(interface, RADIO);
    sock_IfSetNetmask(interface, 0xFFFFFFFF);
    sock_IfSetGateway(interface, CLIENT);
    sock_IfSetMtu(interface, 1500);
    sock_IfUp(interface);
}

void send(const Datagram* datagram) {
    IpHeader ip = {.protocol = IP_UDP, .source = CLIENT, .destination = RADIO};
    UdpHeader udp = {.sourcePort = CLIENT_PORT, .destinationPort = API_PORT};
    udp.length = static_cast<uint16_t>(sizeof udp + datagram->size());
    ip.length = static_cast<uint16_t>(sizeof ip + udp.length);
    ip.checksum = ipPacket_Checksum(&ip, sizeof ip);
    pbuf* packet = sock_AllocBuffer(ip.length);
    auto* place = static_cast<uint8_t*>(packet->payload);
    memcpy(place, &ip, sizeof ip);
    memcpy(place + sizeof ip, &udp, sizeof udp);
    memcpy(place + sizeof ip + sizeof udp, datagram->data(), datagram->size());
    sock_IfInput(interface, packet);
}

}  // namespace

TEST(ApiStart, AStartedRadioAnswersOverItsNetwork) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(2000);
        EXPECT_EQ(api_LocalAddress(), RADIO);
        osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, connect);
        const Datagram request = sim_CoapDatagram({.path = "audio/v0/output", .id = 1});
        osMsg_Call<send>(TASK_ID_SISCM_LOW_LATENCY, &request);
        sim_RunFor(0);
        EXPECT_EQ(heard, "ACK 2.05 08 00");
    });
    EXPECT_EQ(end, SIM_FINISHED);
}
