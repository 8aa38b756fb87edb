// A trunked radio and its data terminal, as programs of this machine.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <csignal>

#include "tests/host/runningProgram.h"

namespace {

// Types the line at the first port, again and again, until the radio writes that text.
bool isAnswered(const StateFolder& state, const std::string& line, const std::string& answer) {
    const int port = open((state.path + "/uart0").c_str(), O_RDWR | O_NOCTTY);
    termios settings;
    if (tcgetattr(port, &settings) != 0) return false;
    cfmakeraw(&settings);
    tcsetattr(port, TCSANOW, &settings);
    std::string heard;
    for (int tries = 0; tries < 300 && heard.find(answer) == std::string::npos; tries++) {
        if (write(port, (line + "\r").data(), line.size() + 1) < 0) break;
        usleep(200'000);
        char bytes[8192];
        pollfd looked{port, POLLIN, 0};
        const ssize_t size = poll(&looked, 1, 0) > 0 ? read(port, bytes, sizeof bytes) : 0;
        if (size > 0) heard.append(bytes, static_cast<size_t>(size));
    }
    close(port);
    return heard.find(answer) != std::string::npos;
}

std::string outputOf(const std::string& command) {
    FILE* output = popen((command + " 2>&1").c_str(), "r");
    std::string text;
    for (char line[256]; fgets(line, sizeof line, output) != nullptr;) text += line;
    pclose(output);
    return text;
}

TEST(Terminal, TheChoiceOfSystemAndPortOutlivesTheProgram) {
    const StateFolder state;
    struct Start {
        std::vector<std::string> options;
        const char* typed;
        const char* answer;
    };
    for (Start start :
         {Start{{"--system", "mpt", "--uart0", "map27"}, "B000", "b00100c8"},
          Start{{}, "B000", "b00100c8"}, Start{{"--system", "dmr"}, "B000", "b00007d1"},
          Start{{"--system", "conventional"}, "q002F", "m08"},
          Start{{"--system", "mpt", "--uart0", "commands"}, "q002F", "m08"}}) {
        start.options.insert(start.options.end(), {"--state", state.path});
        RunningProgram radio("radio", start.options);
        radio.next("ready");
        EXPECT_TRUE(isAnswered(state, start.typed, start.answer))
            << testing::PrintToString(start.options);
        kill(radio.process, SIGINT);
        radio.end();
    }
}

TEST(Terminal, TheToolSpeaksTheLinkAndProgrammingSaysWhatItNeeds) {
    const StateFolder state;
    RunningProgram radio("radio",
                         {"--state", state.path, "--system", "mpt", "--uart0", "map27-link"});
    radio.next("ready");
    const std::string there = " --state " + state.path;
    const std::string said = outputOf("(echo 'B0 00'; echo 7; echo 7F; sleep 5) | '" +
                                      runningProgram_Path("radio_terminal") + "'" + there);
    for (const char* part : {"\nb00100c8", "'7' is no message", "\nb401\n", "\n05 "})
        EXPECT_NE(said.find(part), std::string::npos) << said;

    const std::string refusal = outputOf("'" + runningProgram_Path("radio_program") + "'" + there +
                                         " --read " + state.path + "/pages");
    EXPECT_NE(refusal.find("is a data terminal's; ./radio run --start program"), std::string::npos)
        << refusal;
}

}  // namespace
