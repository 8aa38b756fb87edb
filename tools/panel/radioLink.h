// One command to the panel of a running radio, and its answer. Nothing here waits unless asked to.
#pragma once
#include <chrono>
#include <map>
#include <string>

using Moment = std::chrono::steady_clock::time_point;
inline Moment moment_After(int ms) {
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
}

enum LinkOutcome { LINK_WAITS, LINK_DONE, LINK_REFUSED, LINK_NO_RADIO, LINK_ENDED };

struct RadioLink {
    RadioLink(const std::string& stateDirectory, const std::string& command);
    ~RadioLink();
    RadioLink(const RadioLink&) = delete;
    RadioLink& operator=(const RadioLink&) = delete;

    // Takes what comes until then. LINK_ENDED: the radio has gone without an answer.
    LinkOutcome waitUntil(Moment deadline);

    int socket = -1;
    LinkOutcome outcome = LINK_NO_RADIO;
    std::string answer;
};

// The answer to "state": each line's first word, and the rest of all lines that begin with it.
std::map<std::string, std::string> radioLink_Fields(const std::string& state);
