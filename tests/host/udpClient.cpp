#include "tests/host/udpClient.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

UdpClient::UdpClient(uint16_t port) : socket(::socket(AF_INET, SOCK_DGRAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}
UdpClient::~UdpClient() { close(socket); }

void UdpClient::send(const std::string& datagram) const {
    ::send(socket, datagram.data(), datagram.size(), 0);
}

std::string UdpClient::receive(int ms) const {
    pollfd waits{socket, POLLIN, 0};
    char answer[1500];
    if (poll(&waits, 1, ms) <= 0) return {};
    const ssize_t size = recv(socket, answer, sizeof answer, 0);
    return size < 0 ? std::string{} : std::string(answer, static_cast<size_t>(size));
}

std::string udpClient_Request(uint8_t method, uint16_t id, const std::string& options) {
    const char high = static_cast<char>(id >> 8);
    const char low = static_cast<char>(id);
    return std::string{'\x42', static_cast<char>(method), high, low, high, low} + options;
}
