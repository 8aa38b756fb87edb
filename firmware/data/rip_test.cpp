#include "data/rip.h"

#include <gtest/gtest.h>

#include <utility>

#include "sim/sim.h"
#include "sim/testing/simNetwork.h"

namespace {

std::string told;

// An address of 0 is the default route.
std::string entry(char address, char metric, char family = 2) {
    std::string bytes(20, 0);
    bytes[1] = family;
    bytes[4] = address;
    bytes[19] = metric;
    return bytes;
}

SimPacket announcement(const char* from, const std::string& entries, const char* head = "\2\1") {
    const std::string payload = std::string(head, 2) + std::string(2, 0) + entries;
    SimPacket packet = simNetwork_Packet(std::string("udp ") + from + " > 10.0.0.2:520 " +
                                         std::string(payload.size(), 'x'));
    std::copy_backward(payload.begin(), payload.end(), packet.end());
    packet[26] = packet[27] = 0;  // no checksum
    return packet;
}

}  // namespace

TEST(Rip, FollowsTheBestDefaultRouteThatARouterAnnounces) {
    constexpr char A[] = "10.0.0.8:520", B[] = "10.0.0.9:520";
    const struct {
        SimPacket packet;
        uint32_t thenSeconds;
        const char* told;
    } steps[] = {
        {announcement(A, entry(11, 1) + entry(12, 1) + entry(0, 5)), 170, "8:5 "},
        {announcement(A, entry(0, 5)), 170, ""},
        {announcement(B, entry(0, 16)), 0, ""},  // not its route to take away
        {announcement(B, entry(0, 5)), 0, ""},
        {announcement("10.0.0.9:5000", entry(0, 1)), 0, ""},
        {announcement("10.0.0.2:520", entry(0, 1)), 0, ""},
        {announcement(B, entry(0, 1), "\1\1"), 0, ""},  // a request
        {announcement(B, entry(0, 1), "\2\2"), 0, ""},  // version 2
        {announcement(B, entry(0, 1, 7)), 0, ""},
        {announcement(B, entry(0, 1).substr(0, 19)), 0, ""},
        {announcement(B, entry(0, 4)), 0, "9:4 "},
        {announcement(B, entry(0, 7)), 179, "9:7 "},
        {announcement(B, ""), 400, "9:16 "},
        {announcement(A, entry(0, 15)), 0, "8:15 "},
        {announcement(A, entry(0, 99)), 400, "8:16 "},
    };
    sim_StartNetwork();
    SimInterface wire("10.0.0.2");
    rip_Start();
    rip_AddListener([](uint32_t gateway, uint32_t metric) {
        told += std::to_string(gateway & 0xFF) + ":" + std::to_string(metric) + " ";
    });
    EXPECT_EQ(std::exchange(told, ""), "0:16 ");
    for (const auto& step : steps) {
        wire.receive(step.packet);
        sim_RunFor(step.thenSeconds * 1000);
        EXPECT_EQ(std::exchange(told, ""), step.told) << "step " << &step - steps;
    }
}
