// A program elsewhere that calls one of the radio's TCP ports. It needs a SimInterface("10.0.0.2")
// that comes back.
#pragma once
#include <cstdint>
#include <deque>
#include <string>

struct SimCaller {
    explicit SimCaller(uint16_t port);
    ~SimCaller();  // hangs up
    SimCaller(const SimCaller&) = delete;
    void say(const std::string& text);

    uint8_t slot;
    bool connected = false;
    std::string heard;
    std::deque<std::string> said;  // the socket reads it from here
};
