// How long a technician waits at the test console of a running radio.
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/testing/fleet.h"
#include "sim/testing/technician.h"
#include "tests/bench/bench.h"

namespace {

struct RunningConsole {
    char state[32] = "/tmp/radio.XXXXXX";
    pid_t process = 0;
    int terminal = -1;

    RunningConsole() {
        const std::string program =
            std::filesystem::read_symlink("/proc/self/exe").replace_filename("radio");
        if (!mkdtemp(state)) return;
        process = fork();
        if (process == 0) {
            execl(program.c_str(), "radio", "--state", state, "--start", "console", nullptr);
            _exit(EXIT_FAILURE);
        }
        const std::string path = std::string(state) + "/uart0";
        while ((terminal = open(path.c_str(), O_RDWR | O_NOCTTY)) < 0) usleep(10'000);
        while (!ask("130").ends_with("DMR\r-")) continue;
    }
    ~RunningConsole() {
        close(terminal);
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        std::filesystem::remove_all(state);
    }

    void type(const std::string& text) const {
        if (write(terminal, text.data(), text.size()) < 0) abort();
    }
    bool hear(char* character) const {
        constexpr int PATIENCE_MS = 500;
        pollfd looked{terminal, POLLIN, 0};
        return poll(&looked, 1, PATIENCE_MS) == 1 && read(terminal, character, 1) == 1;
    }
    std::string ask(const std::string& line) const {
        type(line + '\r');
        std::string answer;
        char character;
        while (!answer.ends_with("\r-") && hear(&character)) answer += character;
        return answer;
    }
};

double seconds(BenchClock::time_point start) {
    return std::chrono::duration<double>(BenchClock::now() - start).count();
}

// The median, in ms: the terminal is a program beside others.
double firstCharacter() {
    const RunningConsole console;
    std::vector<double> waits;
    for (int i = 0; i < 51; i++) {
        console.type("130");
        usleep(20'000);
        char character;
        const auto start = BenchClock::now();
        console.type("\r");
        if (!console.hear(&character)) return NAN;
        waits.push_back(seconds(start) * 1000);
        while (character != '-' && console.hear(&character)) continue;
    }
    std::nth_element(waits.begin(), waits.begin() + 25, waits.end());
    return waits[25];
}

double listing() {
    const RunningConsole console;
    const auto start = BenchClock::now();
    size_t size = 0;
    for (int i = 0; i < 5; i++) size += console.ask("204 1").size();  // lists what 204 can do
    return static_cast<double>(size) / 1000 / seconds(start);
}

// What a new radio, in a process of its own, has found.
double ofNewRadio(double (*measure)()) {
    void* shared =
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) return NAN;
    double& figure = *static_cast<double*>(shared);
    return fleet_Run({{[&] { figure = measure(); }}}, [] { return true; }).passed ? figure : NAN;
}

double secondsSince(RawTime start) {
    return static_cast<double>(osClock_RawToUs(simClock_Now() - start)) / 1e6;
}

double sweep() {
    Technician technician;
    technician.ask("400 1");
    air_PutTestCarrier(440'000'000, -800, 0);
    const RawTime start = simClock_Now();
    return technician.ask("117 440000000").starts_with(' ') ? secondsSince(start) : NAN;
}

double announcement() {
    constexpr size_t SIZE = 5000;
    const std::string bytes(SIZE, 'a');
    VoiceTool tool;
    tool.ask("b");
    const RawTime start = simClock_Now();
    if (tool.send(0, bytes) != ">" || tool.ask("vaf0000") != ">" || !tool.holds(0, bytes))
        return NAN;
    return secondsSince(start + 4 * SIZE * UART_BYTE_TIME);  // two digits a byte, there and back
}

constexpr Figure figures[] = {
    {"console: from the return key to the answer", "ms", AT_MOST, 2, firstCharacter, nullptr,
     nullptr},
    // The fastest serial port carries 46.
    {"console: a long listing", "kB/s", AT_LEAST, 100, listing, nullptr, nullptr},
    {"console: sweep of the front end, radio time", "s", AT_MOST, 1.5,
     [] { return ofNewRadio(sweep); }, nullptr, nullptr},
    {"5 KB into a voice slot and back, radio time", "s", AT_MOST, 3,
     [] { return ofNewRadio(announcement); }, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> consoleFigures = figures;
