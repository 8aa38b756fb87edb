// A data terminal for the radio's framed MAP27 link: what stands behind `./radio terminal`.
#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>

#include "tools/stateDirectory.h"
#include "tools/terminal/terminalLink.h"

namespace {

constexpr char USAGE[] =
    "./radio terminal      a data terminal at the first serial port of a radio that runs with\n"
    "                      --uart0 map27-link: sends each line of hex digits as a message, and\n"
    "                      prints the radio's messages and trace lines (docs/terminal.md)\n"
    "    --state DIR       the radio that runs with DIR\n";

constexpr size_t LONGEST_MESSAGE = 2048;
constexpr uint32_t PATIENCE_MS = 4000;
constexpr uint32_t LAST_ANSWER_MS = 1000;  // after the input has ended
constexpr int LOOK_MS = 10;

struct {
    int port;
    TerminalLink link;
    std::string typed;
    bool inputEnded;
    bool saidUp;
    bool saidSilent;
    uint32_t busyAt;  // when a message was last on its way
    uint32_t upAt;    // when the link last stood
} self;

int refuse(const std::string& reason) {
    fprintf(stderr, "radio: %s\n", reason.c_str());
    return 2;
}

uint32_t nowMs() {
    using namespace std::chrono;
    static const auto start = steady_clock::now();
    return static_cast<uint32_t>(duration_cast<milliseconds>(steady_clock::now() - start).count());
}

bool openPort(const std::string& path) {
    self.port = open(path.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
    termios settings;
    if (self.port < 0 || tcgetattr(self.port, &settings) != 0) return false;
    if (flock(self.port, LOCK_EX | LOCK_NB) != 0) return false;
    cfmakeraw(&settings);
    return tcsetattr(self.port, TCSAFLUSH, &settings) == 0;
}

// False: it has ended.
bool readSome(int file, std::string* text) {
    char bytes[4096];
    const ssize_t size = read(file, bytes, sizeof bytes);
    if (size > 0) text->append(bytes, static_cast<size_t>(size));
    return size > 0 || (size < 0 && errno == EINTR);
}

void takeTypedLines() {
    self.inputEnded = !readSome(STDIN_FILENO, &self.typed);
    if (self.inputEnded) self.typed += '\n';
    for (size_t end; (end = self.typed.find_first_of("\r\n")) != std::string::npos;
         self.typed.erase(0, end + 1)) {
        const std::string line = self.typed.substr(0, end);
        const std::optional<std::string> message = terminalLink_FromHex(line);
        if (!message || message->size() > LONGEST_MESSAGE) {
            refuse("'" + line + "' is no message: that is up to 2048 pairs of hex digits");
        } else if (!message->empty()) {
            self.link.send(*message);
        }
    }
}

bool writeFrames() {
    std::string bytes;
    for (const std::string& frame : self.link.framesOut) bytes += frame;
    self.link.framesOut.clear();
    while (!bytes.empty()) {
        const ssize_t size = write(self.port, bytes.data(), bytes.size());
        if (size < 0 && errno != EINTR) return false;
        if (size > 0) bytes.erase(0, static_cast<size_t>(size));
    }
    return true;
}

// The radio's messages go to the output, what this program says itself beside it.
void tellNews() {
    if (self.link.isUp() != self.saidUp) {
        self.saidUp = self.link.isUp();
        fputs(self.saidUp ? "up\n" : "down     asking again\n", stderr);
    }
    for (; !self.link.messagesIn.empty(); self.link.messagesIn.pop_front()) {
        puts(terminalLink_Show(self.link.messagesIn.front()).c_str());
    }
    fflush(stdout);
    if (self.link.isUp()) self.upAt = nowMs();
    if (!self.link.isIdle() || !self.link.isUp()) self.busyAt = nowMs();
    const bool isSilent = nowMs() - self.upAt > PATIENCE_MS;
    if (isSilent && !self.saidSilent) {
        fputs("silent   no link; ./radio run --system mpt --uart0 map27-link offers one\n", stderr);
    }
    self.saidSilent = isSilent;
}

int run() {
    for (;;) {
        self.link.runUntil(nowMs());
        if (!writeFrames()) break;
        tellNews();
        if (self.inputEnded && self.saidSilent) return EXIT_FAILURE;
        if (self.inputEnded && nowMs() - self.busyAt > LAST_ANSWER_MS) return EXIT_SUCCESS;

        pollfd files[] = {{self.port, POLLIN, 0}, {self.inputEnded ? -1 : STDIN_FILENO, POLLIN, 0}};
        if (poll(files, std::size(files), LOOK_MS) <= 0) continue;
        if (files[1].revents != 0) takeTypedLines();
        std::string bytes;
        if (files[0].revents != 0 && !readSome(self.port, &bytes)) break;
        self.link.receive(bytes);
    }
    fputs("off\n", stderr);
    return EXIT_SUCCESS;
}

}  // namespace

int main(int count, char** arguments) {
    std::string state = stateDirectory_Default();
    for (int i = 1; i < count; i++) {
        const std::string option = arguments[i];
        if (option == "--help" || option == "-h") {
            fputs(USAGE, stdout);
            return EXIT_SUCCESS;
        }
        if (option != "--state")
            return refuse("there is no option '" + option + "'; --help lists them");
        if (++i == count) return refuse("--state needs a directory");
        state = arguments[i];
    }
    const std::string complaint = stateDirectory_CheckRunning(state);
    if (!complaint.empty()) return refuse(complaint);
    const std::string path = state + "/uart0";
    if (!openPort(path))
        return refuse(path + ": " +
                      (errno == EWOULDBLOCK ? "another program uses it" : strerror(errno)));
    return run();
}
