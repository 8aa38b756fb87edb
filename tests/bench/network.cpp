// The device API of a running radio, as programs of this machine see it.
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <deque>
#include <set>

#include "tests/bench/bench.h"
#include "tests/host/runningProgram.h"
#include "tests/host/udpClient.h"

namespace {

constexpr int REQUESTS = 5000;
constexpr uint8_t GET = 1;
constexpr uint8_t PUT = 3;
constexpr int SECONDS_TO_START = 20;

uint16_t lastId;
std::string getVolume() { return udpClient_Request(GET, ++lastId, VOLUME_PATH); }

bool isAwake(const UdpClient& client, const std::string& request) {
    for (int i = 0; i < SECONDS_TO_START * 10; i++) {
        client.send(request);
        if (!client.receive(100).empty()) {
            while (!client.receive(100).empty()) continue;
            return true;
        }
        usleep(10'000);  // a port that nobody has yet refuses at once
    }
    return false;
}

struct Radio {
    StateFolder state;
    RunningProgram program{"radio", {"--state", state.path}};
    uint16_t port = readPort(program.next("coap"));
    bool answers = isAwake(UdpClient(port), getVolume());

    static uint16_t readPort(const std::string& line) {
        return static_cast<uint16_t>(std::stoi(line.substr(line.find(':') + 1)));
    }
};

// Of requests that follow each other; without options, the server's root is asked.
double medianUs(uint16_t port, const std::string& options, int requests = REQUESTS) {
    const UdpClient client(port);
    std::vector<double> times;
    for (int i = 0; i < requests; i++) {
        const std::string request = udpClient_Request(GET, ++lastId, options);
        const auto start = BenchClock::now();
        client.send(request);
        if (client.receive(1000).empty()) return NAN;
        times.push_back(
            std::chrono::duration<double, std::micro>(BenchClock::now() - start).count());
    }
    std::nth_element(times.begin(), times.begin() + requests / 2, times.end());
    return times[requests / 2];
}

double againstStandardServer() {
    const Radio radio;
    if (!radio.answers) return NAN;
    const auto port = static_cast<uint16_t>(radio.port + 1000);
    const pid_t server = fork();
    if (server == 0) {
        const std::string text = std::to_string(port);
        execlp("coap-server-notls", "coap-server-notls", "-A", "127.0.0.1", "-p", text.c_str(),
               nullptr);
        _exit(127);
    }
    const bool awake = isAwake(UdpClient(port), udpClient_Request(GET, ++lastId, ""));
    const double standard = awake ? medianUs(port, "") : NAN;
    kill(server, SIGKILL);
    return medianUs(radio.port, VOLUME_PATH) / standard;
}

double requestsASecond() {
    constexpr size_t CLIENTS = 16;
    constexpr int AMOUNT = 100'000;
    const Radio radio;
    if (!radio.answers) return NAN;
    std::deque<UdpClient> clients;
    std::vector<pollfd> looked;
    while (clients.size() < CLIENTS) {
        looked.push_back({clients.emplace_back(radio.port).socket, POLLIN, 0});
        clients.back().send(getVolume());
    }
    const double ns = bench_NsEach(1, [&] {
        for (int answered = 0; answered < AMOUNT;) {
            if (poll(looked.data(), looked.size(), 1000) <= 0) return;
            for (size_t i = 0; i < CLIENTS; i++) {
                if (looked[i].revents == 0) continue;
                clients[i].receive(0);
                clients[i].send(getVolume());
                answered++;
            }
        }
    });
    return AMOUNT * 1e9 / ns;
}

// Until the last one knows it, and with their acknowledgements.
double observersToldMs() {
    constexpr size_t CLIENTS = 4;
    constexpr size_t OBSERVERS = 100;
    const Radio radio;
    if (!radio.answers) return NAN;
    std::deque<UdpClient> clients;
    std::vector<pollfd> looked;
    for (size_t i = 0; i < OBSERVERS; i++) {
        if (i < CLIENTS) looked.push_back({clients.emplace_back(radio.port).socket, POLLIN, 0});
        const UdpClient& client = clients[i % CLIENTS];
        // The option "observe" stands before the path, whose distance from it is 5.
        client.send(udpClient_Request(GET, ++lastId, "\x60\x55" + VOLUME_PATH.substr(1)));
        if (client.receive(1000).empty()) return NAN;
    }
    const UdpClient user(radio.port);
    std::set<std::string> told;
    const double ns = bench_NsEach(1, [&] {
        user.send(udpClient_Request(PUT, ++lastId, VOLUME_PATH + "\xFF\x08\x21"));
        while (told.size() < OBSERVERS && poll(looked.data(), looked.size(), 1000) > 0) {
            for (size_t i = 0; i < CLIENTS; i++) {
                if (looked[i].revents == 0) continue;
                const std::string notice = clients[i].receive(0);
                if (notice.size() < 6) continue;
                clients[i].send(std::string("\x60\0", 2) + notice.substr(2, 2));
                told.insert(notice.substr(4, 2));
            }
        }
    });
    return told.size() == OBSERVERS ? ns / 1e6 : NAN;
}

// The user pairs the laptop through the menu.
double getOverBluetoothMs() {
    const Radio radio;
    const auto panel = [&](const std::string& words) {
        const std::string command = "'" + runningProgram_Path("radio") + "' panel --state '" +
                                    radio.state.path + "' " + words;
        FILE* answer = popen(command.c_str(), "r");
        char text[256]{};
        const size_t size = fread(text, 1, sizeof text - 1, answer);
        pclose(answer);
        usleep(300'000);
        return std::string(text, size);
    };
    const auto repeatUntil = [&](const char* words, const char* text) {
        for (int i = 0; i < 20 && panel("screen").find(text) == std::string::npos; i++)
            panel(words);
    };
    panel("bt near Laptop");
    repeatUntil("key right", "Select");
    for (const char* row : {"[Bluetooth", "[Search", "[Laptop"}) {
        // Up, because what a search finds appears above its last row, and that list doesn't wrap.
        repeatUntil("key up", row);
        panel("key right");
    }
    const auto port = static_cast<uint16_t>(radio.port + 1000);
    repeatUntil("bt", "Connected");
    RunningProgram link("radio_ppp", {"--state", radio.state.path, "--port", "bt0", "--udp",
                                      std::to_string(port) + ":5683"});
    return isAwake(UdpClient(port), getVolume()) ? medianUs(port, VOLUME_PATH, 20) / 1000 : NAN;
}

constexpr Figure figures[] = {
    {"GET through PPP over Bluetooth", "ms", AT_MOST, 100, getOverBluetoothMs},
    {"GET over UDP, in times of a standard server's", "x", AT_MOST, 1.5, againstStandardServer,
     nullptr, nullptr},
    {"requests of 16 clients over UDP", "/s", AT_LEAST, 20'000, requestsASecond, nullptr, nullptr},
    {"100 observers are told of a change", "ms", AT_MOST, 10, observersToldMs, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> networkFigures = figures;
