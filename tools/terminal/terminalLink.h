// The data terminal's end of a MAP27 link. It shares nothing with the radio's end, whose witness it
// is, and has neither port nor clock: its user brings bytes and the time, and takes bytes away.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

struct TerminalLink {
    void send(const std::string& message) {
        waiting.push_back(message);
    }  // kept until the link stands
    void receive(const std::string& bytes);
    void runUntil(uint32_t nowMs);  // often: it repeats, and sends what waits

    std::vector<std::string> framesOut;  // for the line
    std::deque<std::string> messagesIn;
    unsigned losses =
        0;  // times that it has gone down; a message on its way may have been lost then
    bool isUp() const { return state == UP; }
    bool isIdle() const { return waiting.empty() && !outstanding; }

    enum { DOWN, ANSWERED, UP } state = DOWN;
    std::string line;  // what has come and is no whole frame yet
    std::deque<std::string> waiting;
    std::optional<std::string> outstanding;
    uint8_t sent = 1;  // the number of that one
    uint8_t expected = 1;
    unsigned tries = 0;
    uint32_t now = 0;
    uint32_t repeatAt = 0;
    uint32_t heardAt = 0;
    uint32_t acknowledgedAt = 0;
};

// Header and payload as they go on the line.
std::string terminalLink_Frame(const std::string& content);

// Messages as people write them. Spaces don't count; none: it is no whole number of bytes.
std::optional<std::string> terminalLink_FromHex(const std::string& digits);
std::string terminalLink_ToHex(const std::string& bytes);
// The same, but a line of the trace stays a text, without its line end.
std::string terminalLink_Show(const std::string& message);
