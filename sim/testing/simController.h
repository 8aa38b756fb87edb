// A vehicle's computer at the radio's first serial port. It speaks frames without their lengths and
// checksums: "g3" goes out as "g01305\r", and "p0205C9\r.p0206C8\r." is heard as "p05 p06".
#pragma once
#include "sim/simLine.h"

struct SimController : SimTerminal {
    SimController() : SimTerminal(0) {}

    void send(const std::string& command);
    // The frames since the last time. A line that is no frame begins with "?".
    std::string heard();
    // Forgets what was heard before, and listens for so long.
    std::string ask(const std::string& command, uint32_t ms = 100);
};

std::string simController_Frame(const std::string& command);
