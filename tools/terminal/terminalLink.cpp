#include "tools/terminal/terminalLink.h"

#include <cctype>

namespace {

constexpr char DLE = 0x10, ETX = 0x03;
const std::string OPENING = "\x16\x10\x02";
const std::string CLOSING = "\x10\x03";
constexpr char LINK_REQUEST = 1, ACKNOWLEDGE = 2, TRANSFER = 4;
constexpr size_t HEADER = 4;

constexpr uint32_t REQUEST_MS = 1000;
constexpr uint32_t REPEAT_MS = 700;
constexpr uint32_t SIGN_OF_LIFE_MS = 10'000;
constexpr uint32_t SILENCE_MS = 50'000;
constexpr unsigned MOST_TRIES = 10;

std::string checkOf(const std::string& content) {
    unsigned crc = 0xFFFF;
    for (const char byte : content + CLOSING) {
        crc ^= static_cast<uint8_t>(byte);
        for (int bit = 0; bit < 8; bit++) crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
    }
    return {static_cast<char>(~crc), static_cast<char>(~crc >> 8)};
}

// The next sound frame, which is taken off the line with all before it.
std::optional<std::string> takeFrame(std::string& line) {
    for (size_t start; (start = line.find(OPENING)) != std::string::npos; line.erase(0, 1)) {
        line.erase(0, start);
        std::string content;
        size_t at = OPENING.size();
        while (at + 1 < line.size() && (line[at] != DLE || line[at + 1] == DLE)) {
            content += line[at];
            at += line[at] == DLE ? 2 : 1;
        }
        if (at + 4 > line.size()) return {};
        if (line[at + 1] == ETX && content.size() >= HEADER &&
            line.substr(at + 2, 2) == checkOf(content)) {
            line.erase(0, at + 4);
            return content;
        }
    }
    if (line.size() >= OPENING.size()) line.erase(0, line.size() - OPENING.size() + 1);
    return {};
}

void request(TerminalLink& link) {
    link.framesOut.push_back(terminalLink_Frame({LINK_REQUEST, 127, 1, 1}));
    link.repeatAt = link.now + REQUEST_MS;
}

void acknowledge(TerminalLink& link) {
    link.framesOut.push_back(
        terminalLink_Frame({ACKNOWLEDGE, static_cast<char>(link.expected), 1, 0}));
    link.acknowledgedAt = link.now;
}

void transfer(TerminalLink& link) {
    const std::string header{TRANSFER, static_cast<char>(link.sent), 1, 0};
    link.framesOut.push_back(terminalLink_Frame(header + *link.outstanding));
    link.repeatAt = link.now + REPEAT_MS;
}

void goDown(TerminalLink& link, decltype(link.state) state) {
    if (link.isUp()) link.losses++;
    link.outstanding.reset();
    link.state = state;
    request(link);
}

void comeUp(TerminalLink& link) {
    link.state = TerminalLink::UP;
    link.sent = link.expected = 1;
    acknowledge(link);
}

void onFrame(TerminalLink& link, const std::string& frame) {
    const auto number = static_cast<uint8_t>(frame[1]);
    link.heardAt = link.now;
    if (frame[0] == LINK_REQUEST) {
        if (link.state == TerminalLink::ANSWERED && number <= 127) return comeUp(link);
        return goDown(link, TerminalLink::ANSWERED);
    }
    if (link.state == TerminalLink::ANSWERED && frame[0] == ACKNOWLEDGE) return comeUp(link);
    if (!link.isUp()) return;

    if (frame[0] == ACKNOWLEDGE && link.outstanding &&
        number == static_cast<uint8_t>(link.sent + 1)) {
        link.outstanding.reset();
        link.sent++;
    } else if (frame[0] == TRANSFER) {
        if (number == link.expected) {
            link.messagesIn.push_back(frame.substr(HEADER));
            link.expected++;
        }
        acknowledge(link);
    }
}

}  // namespace

void TerminalLink::receive(const std::string& bytes) {
    line += bytes;
    while (const std::optional<std::string> frame = takeFrame(line)) onFrame(*this, *frame);
}

void TerminalLink::runUntil(uint32_t nowMs) {
    now = nowMs;
    if (!isUp()) {
        if (now >= repeatAt) request(*this);
        return;
    }
    if (now - heardAt > SILENCE_MS) return goDown(*this, DOWN);
    if (now - acknowledgedAt >= SIGN_OF_LIFE_MS) acknowledge(*this);
    if (outstanding) {
        if (now < repeatAt) return;
        if (++tries == MOST_TRIES) return goDown(*this, DOWN);
        transfer(*this);
    } else if (!waiting.empty()) {
        outstanding = waiting.front();
        waiting.pop_front();
        tries = 0;
        transfer(*this);
    }
}

std::string terminalLink_Frame(const std::string& content) {
    std::string frame = OPENING;
    for (const char byte : content) frame.append(byte == DLE ? 2 : 1, byte);
    return frame + CLOSING + checkOf(content);
}

std::optional<std::string> terminalLink_FromHex(const std::string& digits) {
    std::string bytes;
    std::string pair;
    for (const char digit : digits) {
        if (isspace(static_cast<uint8_t>(digit))) continue;
        if (!isxdigit(static_cast<uint8_t>(digit))) return {};
        pair += digit;
        if (pair.size() < 2) continue;
        bytes += static_cast<char>(std::stoi(pair, nullptr, 16));
        pair.clear();
    }
    return pair.empty() ? std::optional(bytes) : std::nullopt;
}

std::string terminalLink_ToHex(const std::string& bytes) {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string digits;
    for (const char byte : bytes) digits += {DIGITS[byte >> 4 & 0xF], DIGITS[byte & 0xF]};
    return digits;
}

std::string terminalLink_Show(const std::string& message) {
    return message.starts_with("05 ") ? message.substr(0, message.find('\r'))
                                      : terminalLink_ToHex(message);
}
