// A program of this machine that speaks to a UDP port of 127.0.0.1.
#pragma once
#include <cstdint>
#include <string>

struct UdpClient {
    explicit UdpClient(uint16_t port);
    ~UdpClient();
    void send(const std::string& datagram) const;
    std::string receive(int ms) const;  // empty: nothing has come
    int socket;
};

// A CoAP request with a token of two bytes and the options, as they are encoded.
std::string udpClient_Request(uint8_t method, uint16_t id, const std::string& options);

inline const std::string VOLUME_PATH =
    "\xB5"
    "audio"
    "\x02"
    "v0"
    "\x06"
    "volume";
