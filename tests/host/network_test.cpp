// The device API over the network of this machine, and over PPP.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>

#include "tests/host/runningProgram.h"

namespace {

constexpr int SECONDS_TO_START = 30;  // on a busy machine

struct Client {
    explicit Client(uint16_t port) : socket(::socket(AF_INET, SOCK_DGRAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    ~Client() { close(socket); }

    void send(const std::string& datagram) const {
        ::send(socket, datagram.data(), datagram.size(), 0);
    }
    std::string receive(int ms) const {
        pollfd waits{socket, POLLIN, 0};
        char answer[1500];
        if (poll(&waits, 1, ms) <= 0) return {};
        const ssize_t size = recv(socket, answer, sizeof answer, 0);
        return size < 0 ? std::string{} : std::string(answer, static_cast<size_t>(size));
    }
    // Whether the radio tells its volume, asked again and again as standard clients do.
    bool getsVolume() {
        id++;
        const std::string request = std::string("\x41\x01") + id +
                                    "\x01\x07\xB5"
                                    "audio\x02v0\x06volume";
        for (int second = 0; second < SECONDS_TO_START; second++) {
            send(request);
            for (std::string answer; !(answer = receive(1000)).empty();) {
                if (answer.starts_with(std::string("\x61\x45") + id + "\x01\x07")) return true;
            }
        }
        return false;
    }

    int socket;
    char id = ' ';
};

uint16_t portOf(const std::string& line) {  // "    127.0.0.1:5683"
    return static_cast<uint16_t>(std::stoi(line.substr(line.find(':') + 1)));
}

}  // namespace

TEST(Network, RequestsReachTheRadioWhateverHappensToIt) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path});
    Client client(portOf(radio.next("coap")));
    EXPECT_TRUE(client.getsVolume());

    for (int i = 0; i < 500; i++) client.send(std::string(static_cast<size_t>(i), '\x41'));
    EXPECT_TRUE(client.getsVolume());

    kill(radio.child(), SIGKILL);
    EXPECT_TRUE(client.getsVolume());
    kill(radio.process, SIGINT);
    EXPECT_EQ(radio.end(), 0);
}

TEST(Network, AComputerReachesTheRadioOverPpp) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path, "--uart0", "ppp"});
    const uint16_t ownPort = static_cast<uint16_t>(portOf(radio.next("coap")) + 1000);
    const std::vector<std::string> arguments = {"--state", state.path, "--udp",
                                                std::to_string(ownPort) + ":5683"};
    for (const int signal : {SIGINT, SIGKILL, SIGINT}) {
        SCOPED_TRACE(signal);
        RunningProgram computer("radio_ppp", arguments);
        EXPECT_EQ(computer.next("up"), "       this machine is 10.0.0.1, the radio 10.0.0.2\n");
        EXPECT_TRUE(Client(ownPort).getsVolume());
        kill(computer.process, signal);
        computer.end();
    }
}
