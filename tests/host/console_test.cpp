// A technician at a terminal of this machine, and what the console does to a running radio.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include "tests/host/runningProgram.h"

namespace {

struct Terminal {
    explicit Terminal(const std::string& path) : fd(open(path.c_str(), O_RDWR | O_NOCTTY)) {
        EXPECT_GE(fd, 0);
        for (int i = 0; i < 200 && !ask("130", 100).ends_with("DMR\r-"); i++) continue;
        // On a busy machine more answers are due, and the console hears nothing until it has given
        // them.
        while (!hear(1000).empty()) continue;
    }
    ~Terminal() { close(fd); }

    void type(const std::string& line) {
        EXPECT_EQ(write(fd, (line + '\r').c_str(), line.size() + 1), ssize_t(line.size() + 1));
    }
    std::string ask(const std::string& line, int patienceMs = 20'000) {
        type(line);
        return hear(patienceMs);
    }
    std::string hear(int patienceMs) const {
        std::string answer;
        char character;
        pollfd looked{fd, POLLIN, 0};
        while (!answer.ends_with("\r-") && poll(&looked, 1, patienceMs) == 1 &&
               read(fd, &character, 1) == 1) {
            answer += character;
        }
        return answer;
    }

    int fd;
};

}  // namespace

TEST(ConsoleOfARunningRadio, AFaultOnPurposeCanBeTheRadiosLast) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path, "--start", "console"});
    EXPECT_EQ(radio.next("console"), "  " + state.path + "/uart0\n");
    radio.next("ready");
    Terminal terminal(state.path + "/uart0");
    ASSERT_EQ(terminal.ask("204 26"), "Reset on Error disabled for next error.\r-");
    terminal.type("204 24");
    EXPECT_EQ(radio.next("restart"), "the program has ended");
    EXPECT_EQ(radio.end(), 0);
}
