#include "sim/testing/simController.h"

#include <cstdio>
#include <numeric>

#include "sim/sim.h"

namespace {

std::string hex(unsigned byte) {
    char digits[3];
    snprintf(digits, sizeof digits, "%02X", byte & 0xFF);
    return digits;
}

std::string unframed(const std::string& line) {
    if (line.size() < 5) return "?" + line;
    const std::string command = line[0] + line.substr(3, line.size() - 5);
    return simController_Frame(command) == line + '\r' ? command : "?" + line;
}

}  // namespace

std::string simController_Frame(const std::string& command) {
    const auto length = static_cast<unsigned>(command.size() - 1);
    const std::string text = command[0] + hex(length) + command.substr(1);
    return text + hex(-std::accumulate(text.begin(), text.end(), 0u)) + '\r';
}

void SimController::send(const std::string& command) { type(simController_Frame(command)); }

std::string SimController::heard() {
    std::string frames;
    for (size_t end; (end = written.find('\r')) != std::string::npos; written.erase(0, end + 1)) {
        const size_t start = written.find_first_not_of('.');
        if (start == end) continue;
        frames += (frames.empty() ? "" : " ") + unframed(written.substr(start, end - start));
    }
    return frames;
}

std::string SimController::ask(const std::string& command, uint32_t ms) {
    written.clear();
    send(command);
    sim_RunFor(ms);
    return heard();
}
