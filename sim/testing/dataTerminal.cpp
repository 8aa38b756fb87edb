#include "sim/testing/dataTerminal.h"

#include <algorithm>
#include <utility>

#include "platform/osClock.h"
#include "settings/links.h"
#include "settings/radio.h"
#include "sim/sim.h"

namespace {

uint32_t nowMs() { return static_cast<uint32_t>(osClock_Milliseconds()); }

void sort(SimDataTerminal& terminal, const std::string& line) {
    if (line.starts_with("05 ")) {
        terminal.trace += line + '\n';
    } else {
        terminal.messages.push_back(line);
    }
}

void exchange(SimDataTerminal& terminal) {
    std::string& written = terminal.written;
    if (!terminal.framed) {
        for (size_t end; (end = written.find('\r')) != std::string::npos; written.erase(0, end + 1))
            sort(terminal, written.substr(0, end));
        return;
    }
    TerminalLink& link = terminal.link;
    link.receive(std::exchange(written, {}));
    link.runUntil(nowMs());
    for (const std::string& frame : std::exchange(link.framesOut, {})) terminal.type(frame);
    for (const std::string& message : std::exchange(link.messagesIn, {}))
        sort(terminal, terminalLink_Show(message));
}

// It looks at every tick.
bool listenUntil(SimDataTerminal& terminal, uint32_t mostMs, const std::function<bool()>& isDone) {
    for (const uint32_t end = nowMs() + mostMs;; sim_RunFor(0)) {
        exchange(terminal);
        if (isDone()) return true;
        if (nowMs() >= end) return false;
    }
}

}  // namespace

void sim_PutIntoSystem(Personality& pages, SimSystem system, bool framed) {
    pages.set(radio_startsTrunked, 0, 0, 1);
    pages.set(radio_fixedSystem, 0, 0, system + 1);
    pages.set(ports_map27On, 0, 0, 1);
    pages.set(ports_map27Port, 0, 0, 0);
    pages.set(ports_map27Raw, 0, 0, framed ? PORTS_MAP27_RAW_FRAMES : PORTS_MAP27_RAW_LINES);
}

void SimDataTerminal::send(const std::string& message) {
    if (!framed) return type(message + '\r');
    link.send(terminalLink_FromHex(message).value());
    exchange(*this);
}

void SimDataTerminal::dial(const std::string& number) {
    std::string digits = number + (number.size() % 2 != 0 ? "F" : "");
    std::ranges::replace(digits, '*', 'B');
    std::ranges::replace(digits, '#', 'C');
    send("B7" + digits);
}

void SimDataTerminal::listen(uint32_t ms) {
    listenUntil(*this, ms, [] { return false; });
}

std::string SimDataTerminal::heard() {
    exchange(*this);
    std::string all;
    for (const std::string& message : std::exchange(messages, {}))
        all += (all.empty() ? "" : " ") + message;
    return all;
}

std::string SimDataTerminal::ask(const std::string& message, uint32_t ms) {
    heard();
    send(message);
    listen(ms);
    return heard();
}

std::string SimDataTerminal::await(const std::string& beginning, uint32_t mostMs) {
    std::string found;
    listenUntil(*this, mostMs, [&] {
        const auto message = std::ranges::find_if(
            messages, [&](const std::string& one) { return one.starts_with(beginning); });
        if (message == messages.end()) return false;
        found = *message;
        messages.erase(messages.begin(), message + 1);
        return true;
    });
    return found;
}

bool SimDataTerminal::awaitTrace(const std::string& text, uint32_t mostMs) {
    return listenUntil(*this, mostMs, [&] { return trace.find(text) != std::string::npos; });
}

bool SimDataTerminal::awaitUntil(const std::function<bool()>& isSo, uint32_t mostMs) {
    return listenUntil(*this, mostMs, isSo);
}

bool SimDataTerminal::awaitService(uint32_t mostMs) {
    constexpr int IN_SERVICE = 0x04;
    send("B003");
    for (const uint32_t end = nowMs() + mostMs; nowMs() < end;) {
        const std::string state = await("b2", end - nowMs());
        if (state.empty() || !(std::stoi(state.substr(2, 2), nullptr, 16) & IN_SERVICE)) continue;
        listen(50);
        heard();
        return true;
    }
    return false;
}
