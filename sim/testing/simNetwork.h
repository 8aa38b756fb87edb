// IP interfaces whose far end is in the hands of a test. Packets are lines of text:
//     udp 10.0.0.9:5000 > 192.0.2.9:53 some text
//     tcp 10.0.0.9:5000 > 192.0.2.9:80
//     ping 10.0.0.9 > 192.0.2.9 7.1                                identifier and sequence number
//     pong 192.0.2.9 > 10.0.0.9 7.1
//     error 3.4 10.0.0.2 > 10.0.0.9 [udp 10.0.0.9:5000 > 192.0.2.9:53]   type and code
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

struct pbuf;

// Starts the network task with its stack.
void sim_StartNetwork();
// Comes back when it is done.
void sim_InNetworkTask(const std::function<void()>& work);

using SimPacket = std::vector<uint8_t>;
struct SimPacketOptions {
    uint8_t hopsLeft = 64;
    bool mustStayWhole = false;
};
SimPacket simNetwork_Packet(const std::string& text, const SimPacketOptions& options = {});
SimPacket simNetwork_ErrorAbout(const SimPacket& packet);  // its receiver refuses it
SimPacket simNetwork_Mirrored(SimPacket packet);           // from its receiver, to the same port
void simNetwork_Seal(SimPacket& packet);                   // makes the checksum of the header right
// With "damaged" in front when a checksum is wrong.
std::string simNetwork_Text(const SimPacket& packet);

struct SimInterface {
    // Up at once, with a network of 256 addresses behind it.
    explicit SimInterface(const char* address, uint16_t mtu = 1500);
    ~SimInterface();
    void receive(const SimPacket& packet);
    void receive(const std::string& text, const SimPacketOptions& options = {}) {
        receive(simNetwork_Packet(text, options));
    }
    std::string heard();  // what the radio has sent since the last call, in lines

    uint16_t index;
    std::vector<SimPacket> sent;
    bool comesBack = false;  // a mirror at the far end
};
