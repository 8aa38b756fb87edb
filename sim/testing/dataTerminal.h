// A MAP27 data terminal at the radio's first serial port, and the pages that put a radio into a
// trunked system with one. Messages are hex digits: "B0 83" is answered "0603...".
#pragma once
#include <functional>

#include "personality/pages.h"
#include "sim/simLine.h"
#include "tools/terminal/terminalLink.h"

enum SimSystem : uint8_t { SIM_DMR, SIM_MPT };  // as the default pages number them

// The terminal speaks lines of hex digits, or frames.
void sim_PutIntoSystem(Personality& pages, SimSystem system, bool framed = false);

struct SimDataTerminal : SimTerminal {
    explicit SimDataTerminal(bool isFramed = false) : SimTerminal(0), framed(isFramed) {}

    void send(const std::string& message);
    void dial(const std::string& number);  // "*1*101"
    // Lets the radio run. With frames, nothing else may for longer than a few seconds.
    void listen(uint32_t ms);

    // The messages since the last time, in lower case, with spaces between them.
    std::string heard();
    // Forgets what was heard before, and listens for so long.
    std::string ask(const std::string& message, uint32_t ms = 100);
    // Listens until a message begins like that, and gives it; all up to it count as heard. Empty:
    // none came.
    std::string await(const std::string& beginning, uint32_t mostMs = 5000);
    bool awaitTrace(const std::string& text, uint32_t mostMs = 5000);  // anywhere in `trace`
    bool awaitUntil(const std::function<bool()>& isSo, uint32_t mostMs = 5000);
    // Asks until the radio says that it is in service; what was heard is forgotten.
    bool awaitService(uint32_t mostMs = 20'000);

    std::string trace;  // its lines so far; a test may clear it
    bool framed;
    TerminalLink link;
    std::deque<std::string> messages;
};
