// The device API over the network of this machine, and over PPP.
#include <gtest/gtest.h>

#include <csignal>

#include "tests/host/runningProgram.h"
#include "tests/host/udpClient.h"

namespace {

constexpr int SECONDS_TO_START = 30;  // on a busy machine

// Whether the radio tells its volume, asked again and again as standard clients do.
bool getsVolume(const UdpClient& client) {
    static uint16_t id;
    const std::string request = udpClient_Request(1, ++id, VOLUME_PATH);
    for (int second = 0; second < SECONDS_TO_START; second++) {
        client.send(request);
        for (std::string answer; !(answer = client.receive(1000)).empty();) {
            if (answer.starts_with("\x62\x45") && answer.substr(2, 4) == request.substr(2, 4)) {
                return true;
            }
        }
    }
    return false;
}

uint16_t portOf(const std::string& line) {  // "    127.0.0.1:5683"
    return static_cast<uint16_t>(std::stoi(line.substr(line.find(':') + 1)));
}

}  // namespace

TEST(Network, RequestsReachTheRadioWhateverHappensToIt) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path});
    const UdpClient client(portOf(radio.next("coap")));
    EXPECT_TRUE(getsVolume(client));

    for (int i = 0; i < 500; i++) client.send(std::string(static_cast<size_t>(i), '\x41'));
    EXPECT_TRUE(getsVolume(client));

    kill(radio.child(), SIGKILL);
    EXPECT_TRUE(getsVolume(client));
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
        EXPECT_TRUE(getsVolume(UdpClient(ownPort)));
        kill(computer.process, signal);
        computer.end();
    }
}
