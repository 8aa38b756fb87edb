#include "tools/panel/radioLink.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <sstream>

#include "sim/board/panelProtocol.h"

RadioLink::RadioLink(const std::string& stateDirectory, const std::string& command) {
    const int directory = open(stateDirectory.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (directory < 0) return;
    const sockaddr_un address = panel_AddressIn(directory);
    socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
        send(socket, command.c_str(), command.size() + 1, MSG_NOSIGNAL) > 0) {
        outcome = LINK_WAITS;
    }
    close(directory);
}

RadioLink::~RadioLink() {
    if (socket >= 0) close(socket);
}

LinkOutcome RadioLink::waitUntil(Moment deadline) {
    while (outcome == LINK_WAITS) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - moment_After(0));
        pollfd readable{socket, POLLIN, 0};
        if (poll(&readable, 1, std::max(0, static_cast<int>(left.count()))) <= 0) break;
        char part[4096];
        const ssize_t length = recv(socket, part, sizeof part, 0);
        if (length > 0) {
            answer.append(part, static_cast<size_t>(length));
        } else if (answer.empty()) {
            outcome = length == 0 ? LINK_ENDED : LINK_NO_RADIO;  // has it read the command?
        } else {
            outcome = answer[0] == PANEL_REFUSED ? LINK_REFUSED : LINK_DONE;
            answer.erase(0, 1);
        }
    }
    return outcome;
}

std::map<std::string, std::string> radioLink_Fields(const std::string& state) {
    std::map<std::string, std::string> fields;
    std::istringstream lines(state);
    for (std::string name, rest; getline(lines, name, ' ') && getline(lines, rest);) {
        std::string& field = fields[name];
        field += (field.empty() ? "" : "\n") + rest;
    }
    return fields;
}
