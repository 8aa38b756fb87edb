// How long it takes to program a radio, from the first byte on its port to the last.
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>

#include "personality/pages.h"
#include "settings/channels.h"
#include "tests/bench/bench.h"
#include "tools/program/transfer.h"

namespace {

// A radio in a process of its own, which waits to be programmed.
struct BlankRadio {
    char state[32] = "/tmp/radio.XXXXXX";
    pid_t process = 0;
    Port port;

    BlankRadio() {
        const std::string program =
            std::filesystem::read_symlink("/proc/self/exe").replace_filename("radio");
        if (!mkdtemp(state)) return;
        process = fork();
        if (process == 0) {
            execl(program.c_str(), "radio", "--state", state, "--blank", nullptr);
            _exit(EXIT_FAILURE);
        }
        const std::string terminal = std::string(state) + "/uart0";
        while (!std::filesystem::exists(terminal)) usleep(10'000);
        usleep(500'000);
        if (!port_Connect(port, terminal).empty()) abort();
    }
    ~BlankRadio() {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        std::filesystem::remove_all(state);
    }
};

void ignore(size_t, size_t) {}

double seconds(BenchClock::time_point start) {
    return std::chrono::duration<double>(BenchClock::now() - start).count();
}

double programAndReadBack() {
    const Personality personality = pages_Default();
    Personality read = personality;
    for (const auto& [id, table] : personality.records.byId) read.records[id].clear();
    BlankRadio radio;
    Transferred sent{}, received{};
    const auto start = BenchClock::now();
    const bool isDone = transfer_ToRadio(radio.port, personality, false, ignore, sent).empty() &&
                        transfer_FromRadio(radio.port, read, ignore, received).empty();
    const double taken = seconds(start);
    return isDone && sent.bytes > 0 && received.bytes > 0 ? taken : NAN;
}

double changeOneValue() {
    Personality personality = pages_Default();
    BlankRadio radio;
    Transferred sent{}, changed{};
    if (!transfer_ToRadio(radio.port, personality, false, ignore, sent).empty()) return NAN;
    personality.set(channel_power, 1, 0, 3);
    const auto start = BenchClock::now();
    const bool isDone = transfer_ToRadio(radio.port, personality, false, ignore, changed).empty();
    const double taken = seconds(start);
    return isDone && changed.tables == 1 ? taken * 1000 : NAN;
}

constexpr Figure figures[] = {
    {"default settings sent, installed and read back", "s", AT_MOST, 5, programAndReadBack, nullptr,
     nullptr},
    {"one changed setting found, sent and installed", "ms", AT_MOST, 300, changeOneValue, nullptr,
     nullptr},
};

}  // namespace

constinit const std::span<const Figure> programFigures = figures;
