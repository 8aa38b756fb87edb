#include "tools/program/port.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace {

using namespace std::string_literals;
using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

constexpr char END = '\r', ESCAPE = '\x10', PROMPT = '>';
constexpr char RESTART = '^';  // at every port
constexpr char PROGRAM = '#';  // to the boot loader
constexpr char SWITCHED_ON[] = "p031F0";

constexpr milliseconds ANSWER_TIME{20'000};  // an installation takes the longest
constexpr milliseconds KNOCK_TIME{200};
constexpr milliseconds START_TIME{1'000};  // at first
constexpr milliseconds CONNECT_TIME{20'000};
constexpr milliseconds SWITCH_ON_TIME{10'000};

// --- Bytes

void send(const Port& port, const std::string& bytes) {
    for (size_t sent = 0; sent < bytes.size();) {
        pollfd looked{port.terminal, POLLOUT, 0};
        if (poll(&looked, 1, static_cast<int>(ANSWER_TIME.count())) == 0)
            return;  // the answer will be missing
        const ssize_t size = write(port.terminal, bytes.data() + sent, bytes.size() - sent);
        if (size < 0 && errno != EINTR && errno != EAGAIN) return;
        if (size > 0) sent += static_cast<size_t>(size);
    }
}

// False: the time is up, or the radio is gone.
bool receive(Port& port, Clock::time_point end) {
    for (;;) {
        const auto left = std::chrono::ceil<milliseconds>(end - Clock::now()).count();
        if (left <= 0) return false;
        pollfd looked{port.terminal, POLLIN, 0};
        const int ready = poll(&looked, 1, static_cast<int>(left));
        if (ready < 0 && errno == EINTR) continue;
        char bytes[4096];
        const ssize_t size = ready > 0 ? read(port.terminal, bytes, sizeof bytes) : 0;
        if (size < 0 && errno == EAGAIN) continue;  // another program reads there and was faster
        if (ready > 0 && size <= 0) port.isGone = true;
        if (size <= 0) return false;
        port.received.append(bytes, static_cast<size_t>(size));
        return true;
    }
}

bool hearsBefore(Port& port, milliseconds time, const std::string& expected) {
    const auto end = Clock::now() + time;
    while (!port.received.ends_with(expected)) {
        if (!receive(port, end)) return false;
    }
    return true;
}

// --- Messages and answers. An answer is frames {id, data, end}, then the prompt.

enum FrameId : uint8_t {
    FRAME_PROMPT = PROMPT,
    FRAME_TEXT = '{',  // the late answer to a write: "{C03}"
    FRAME_CHECKSUM = 0xA0,
    FRAME_DATA = 0xA1,
    FRAME_STATUS = 0xA2,
    FRAME_CHALLENGE = 0xA4,
};

struct Frame {
    uint8_t id;
    std::string data;
};

// False: the next frame isn't whole yet.
bool takeFrame(std::string& bytes, Frame& frame) {
    if (bytes.empty()) return false;
    frame = {static_cast<uint8_t>(bytes[0]), {}};
    size_t i = 1;
    while (frame.id != FRAME_PROMPT) {
        if (i == bytes.size()) return false;
        const char byte = bytes[i++];
        if (byte == END) break;
        if (byte == ESCAPE && i == bytes.size()) return false;
        frame.data += byte == ESCAPE ? bytes[i++] : byte;
    }
    bytes.erase(0, i);
    return true;
}

bool takeCheck(Frame& frame) {
    uint8_t sum = frame.id;
    for (const char byte : frame.data) sum = static_cast<uint8_t>(sum + byte);
    if (sum != 0 || frame.data.empty()) return false;
    frame.data.pop_back();
    return true;
}

// Blocks of a table begin with its number, their own and their length.
PortAnswer await(Port& port, size_t blockHead, const PortProgress& progress) {
    PortAnswer answer{};
    bool isDamaged = false;
    const auto end = Clock::now() + ANSWER_TIME;
    for (Frame frame;;) {
        while (!takeFrame(port.received, frame)) {
            if (!receive(port, end)) return {PORT_SILENT, {}};
        }
        const bool isChecked = frame.id == FRAME_DATA || frame.id == FRAME_STATUS;
        if (isChecked && !takeCheck(frame)) {
            isDamaged = true;
            continue;
        }
        switch (frame.id) {
            case FRAME_PROMPT:
                if (isDamaged) answer.code = PORT_DAMAGED;
                return answer;
            case FRAME_CHECKSUM:
                answer.data = frame.data;
                break;
            case FRAME_DATA:
                answer.data += frame.data.substr(std::min(blockHead, frame.data.size()));
                if (progress) progress(frame.data.size());
                break;
            case FRAME_STATUS:
                answer.code = static_cast<PortCode>(frame.data[0]);
                break;
            case FRAME_TEXT:
                answer.code = static_cast<PortCode>(atoi(frame.data.c_str() + 1));
                break;
            case FRAME_CHALLENGE:
                answer = {PORT_LOCKED, frame.data};
                break;
            default:
                answer.code = PORT_DAMAGED;
        }
    }
}

// --- The lock: the radio enciphers two words with the key, and so must we

uint32_t wordAt(const std::string& bytes, size_t at) {
    uint32_t word = 0;
    for (size_t i = at; i < at + 4; i++) word = word << 8 | static_cast<uint8_t>(bytes[i]);
    return word;
}

std::string answerTo(const std::string& challenge, const std::string& key) {
    constexpr uint32_t STEP = 0x9E3779B9;
    constexpr size_t SERIAL_AT = 12, CLOCK_AT = 20, DIGITS = 8;
    const auto hexAt = [&](size_t at) {
        return static_cast<uint32_t>(strtoul(challenge.substr(at, DIGITS).c_str(), nullptr, 16));
    };
    uint32_t a = hexAt(CLOCK_AT), b = hexAt(SERIAL_AT), sum = 0;
    for (int round = 0; round < 32; round++) {
        sum += STEP;
        a += ((b << 4) + wordAt(key, 0)) ^ (b + sum) ^ ((b >> 5) + wordAt(key, 4));
        b += ((a << 4) + wordAt(key, 8)) ^ (a + sum) ^ ((a >> 5) + wordAt(key, 12));
    }
    std::string answer;
    for (const uint32_t word : {a, b}) {
        for (int shift = 24; shift >= 0; shift -= 8) answer += static_cast<char>(word >> shift);
    }
    return answer;
}

PortAnswer ask(Port& port, PortMessage message, const std::string& parameters, size_t blockHead,
               const PortProgress& progress) {
    send(port, port_Line(message, parameters));
    const PortAnswer answer = await(port, blockHead, progress);
    constexpr size_t CHALLENGE_SIZE = 28;
    if (answer.code != PORT_LOCKED || port.key.empty() || answer.data.size() != CHALLENGE_SIZE) {
        return answer;
    }
    send(port, port_Line(PORT_UNLOCK, answerTo(answer.data, port.key)));
    const PortCode code = await(port, 0, {}).code;
    if (code != PORT_DONE) return {code, {}};
    send(port, port_Line(message, parameters));
    return await(port, blockHead, progress);
}

// --- Connecting

// The first end completes whatever somebody has left there, the second one an escaped end.
bool isProgrammingPort(Port& port) {
    port.received.clear();
    send(port, "\r\r\x99\r");
    const bool answers = hearsBefore(port, KNOCK_TIME, "\xA1\0\4\0\1\2\3\x55\r>"s);
    port.received.clear();
    return answers;
}

// There the restart key is data like any other. The knock asks to configure a link.
bool speaksPpp(Port& port) {
    send(port, "\x7E\xFF\x7D\x23\xC0\x21\x7D\x21\x7D\x21\x7D\x20\x7D\x24\xD1\xB5\x7E\r");
    hearsBefore(port, KNOCK_TIME, "\x7E");
    return std::exchange(port.received, {}).find("\xC0\x21") != std::string::npos;
}

// A data terminal's port. The knock is a request for its link, and a line that is no message.
bool speaksMap27(Port& port) {
    const std::string opening = "\x16\x10\x02", noSuchMessage = "b401\r";
    send(port, opening + "\x01\x7F\x01\x01\x10\x03\xF6\x02\r7F\r");
    hearsBefore(port, KNOCK_TIME, noSuchMessage);
    const std::string answer = std::exchange(port.received, {});
    return answer.find(opening) != std::string::npos ||
           answer.find(noSuchMessage) != std::string::npos;
}

// A radio that has just started ignores the first attempts.
void restartToProgram(Port& port, milliseconds patience) {
    send(port, {RESTART});
    const auto end = Clock::now() + patience;
    while (Clock::now() < end && !port.isGone && !hearsBefore(port, KNOCK_TIME, {PROMPT})) {
        send(port, {PROGRAM});
    }
}

bool openTerminal(Port& port, const std::string& path) {
    port.terminal = open(path.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    termios settings;
    if (port.terminal < 0 || tcgetattr(port.terminal, &settings) != 0) return false;
    if (flock(port.terminal, LOCK_EX | LOCK_NB) != 0) return false;
    cfmakeraw(&settings);
    return tcsetattr(port.terminal, TCSANOW, &settings) == 0;
}

}  // namespace

std::string port_Line(PortMessage message, const std::string& parameters) {
    std::string line{static_cast<char>(message)};
    for (const char byte : parameters) {
        if (byte == END || byte == ESCAPE || byte == RESTART) line += ESCAPE;
        line += byte;
    }
    return line + END;
}

std::vector<std::string> port_Frames(const std::string& prefix, const std::string& values) {
    constexpr size_t MOST = 250;
    constexpr uint8_t LAST_NUMBER = 127;
    std::vector<std::string> frames;
    uint8_t number = 0;
    for (size_t at = 0; at < values.size(); at += MOST) {
        const std::string part = values.substr(at, MOST);
        const std::string frame =
            prefix + static_cast<char>(number) + static_cast<char>(part.size()) + part;
        uint8_t sum = 0;
        for (const char byte : frame) sum = static_cast<uint8_t>(sum - byte);
        frames.push_back(frame + static_cast<char>(sum));
        number = number == LAST_NUMBER ? 1 : number + 1;
    }
    return frames;
}

std::string port_Reason(PortCode code) {
    switch (code) {
        case PORT_REFUSED:
            return "the key is wrong";
        case PORT_WRONG_SCHEMA:
        case PORT_WRONG_IDENTITY:
            return "the radio's software is of another version than this program, and needs "
                   "settings that it doesn't know; the radio keeps what it has";
        case PORT_LOCKED:
            return "the radio is locked: name the file that holds its key with --key";
        case PORT_DISABLED:
            return "the radio has been disabled and tells nothing";
        case PORT_SILENT:
            return "the radio doesn't answer any more";
        case PORT_DONE:
        case PORT_DISTURBED:
        case PORT_DAMAGED:
            break;
    }
    if (code <= PORT_DISTURBED || code == PORT_DAMAGED) {
        return "the cable was disturbed, or the radio has restarted; the same command completes "
               "the work";
    }
    return "the radio refuses these settings with code " + std::to_string(code);
}

std::string port_Connect(Port& port, const std::string& path) {
    if (!openTerminal(port, path)) {
        return path + ": " + (errno == EWOULDBLOCK ? "another program uses it" : strerror(errno));
    }
    const auto end = Clock::now() + CONNECT_TIME;
    for (milliseconds patience = START_TIME; !isProgrammingPort(port); patience *= 2) {
        if (port.isGone) return path + ": the radio has ended";
        if (patience > START_TIME && speaksPpp(port)) {
            return path + " speaks PPP; ./radio run --start program makes it listen";
        }
        if (patience > START_TIME && speaksMap27(port)) {
            return path + " is a data terminal's; ./radio run --start program makes it listen";
        }
        if (Clock::now() > end) {
            return path +
                   ": the radio doesn't answer. Does another program read there? "
                   "./radio run --start program makes it listen";
        }
        restartToProgram(port, patience);
    }
    return {};
}

void port_Leave(Port& port, bool isForCommands) {
    port.received.clear();
    send(port, {RESTART});
    const auto end = Clock::now() + SWITCH_ON_TIME;
    while (isForCommands && port.received.find(SWITCHED_ON) == std::string::npos) {
        if (!receive(port, end)) break;
    }
    close(port.terminal);
}

PortAnswer port_Ask(Port& port, PortMessage message, const std::string& parameters) {
    return ask(port, message, parameters, 0, {});
}

PortAnswer port_Read(Port& port, uint8_t table, const PortProgress& progress) {
    constexpr size_t BLOCK_HEAD = 3;
    return ask(port, PORT_READ, {static_cast<char>(table)}, BLOCK_HEAD, progress);
}

PortCode port_Write(Port& port, uint8_t table, const std::string& values,
                    const PortProgress& progress) {
    constexpr size_t AROUND_VALUES = 4;
    for (const std::string& frame : port_Frames({static_cast<char>(table)}, values)) {
        const PortAnswer answer = port_Ask(port, PORT_WRITE, frame);
        if (answer.code != PORT_DONE) return answer.code;
        progress(frame.size() - AROUND_VALUES);
    }
    return PORT_DONE;
}
