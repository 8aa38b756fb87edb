// Byte streams whose far end is in the hands of a test.
#pragma once
#include <string>

#include "hal/serial/softDev.h"
#include "sim/board/uartChannels.h"

// A device of its own, for a module that is handed one.
struct SimLine : SoftDevice {
    explicit SimLine(uintptr_t callbackArgument = 0);
    void send(const std::string& text);  // to the radio
    void setRoom(uint16_t bytes);        // it takes only so many more; at first, all

    std::string written;  // by the radio
    std::string waiting;  // for the radio to read
    uint16_t room = 0xFFFF;
    UartConfig config;
};

// A terminal at one of the board's serial ports, for what opens its port itself.
struct SimTerminal : UartPeer, SimEvent {
    explicit SimTerminal(unsigned port);
    ~SimTerminal();
    void type(const std::string& text);
    void setRoom(size_t bytes);  // it takes only so many more; at first, all

    std::string written;     // by the radio
    std::string typed;       // and still on its way
    bool obeysXoff = false;  // and then shows neither XOFF nor XON
    bool held = false;
    size_t room = SIZE_MAX;
    unsigned port;
};
