#include "sim/air/airSocket.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

namespace {

constexpr size_t HEADER = offsetof(AirMessage, carrier);

// An empty packet reads like the end.
bool hasEnded(int socket) {
    pollfd looked{socket, POLLRDHUP, 0};
    return poll(&looked, 1, 0) != 0;
}

// 0: it isn't known.
uint32_t processOf(const msghdr& header) {
    const cmsghdr* part = CMSG_FIRSTHDR(&header);
    ucred sender{};
    if (part != nullptr && part->cmsg_type == SCM_CREDENTIALS)
        memcpy(&sender, CMSG_DATA(part), sizeof sender);
    return static_cast<uint32_t>(sender.pid);
}

}  // namespace

void airSocket_AskForProcesses(int socket) {
    const int yes = 1;
    setsockopt(socket, SOL_SOCKET, SO_PASSCRED, &yes, sizeof yes);
}

AirArrival airSocket_Receive(int socket, AirMessage* message, bool waits, uint32_t* process) {
    for (;;) {
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
        iovec place{message, sizeof *message};
        msghdr header{.msg_iov = &place,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = sizeof control};
        const ssize_t size = recvmsg(socket, &header, MSG_TRUNC | (waits ? 0 : MSG_DONTWAIT));
        // A reset only says that the other end has left something unread; what it sent still comes.
        if (size < 0 && (errno == EINTR || errno == ECONNRESET)) continue;
        if (size < 0 && errno == EAGAIN) return AIR_NOTHING;
        if (size < 0 || (size == 0 && hasEnded(socket))) return AIR_CONNECTION_LOST;
        if (process != nullptr) *process = processOf(header);
        return air_IsWellFormed(*message, static_cast<size_t>(size)) ? AIR_ARRIVED : AIR_MALFORMED;
    }
}

bool airSocket_Send(int socket, const AirMessage& message) {
    return send(socket, &message, HEADER + message.length, MSG_NOSIGNAL | MSG_DONTWAIT) > 0;
}

const AirMessage* airCarriers_Find(const AirCarriers& carriers, uint32_t sender) {
    for (const AirMessage& carrier : carriers) {
        if (carrier.sender == sender) return &carrier;
    }
    return nullptr;
}

void airCarriers_Follow(AirCarriers& carriers, const AirMessage& message) {
    if (message.type != AIR_CARRIER) return;
    std::erase_if(carriers, [&message](const AirMessage& carrier) {
        return carrier.sender == message.sender;
    });
    if (message.carrier.modulation != AIR_SILENCE) carriers.push_back(message);
}

std::vector<AirMessage> airMember_Leave(AirMember& member) {
    close(std::exchange(member.socket, -1));
    std::vector<AirMessage> silences = std::exchange(member.carriers, {});
    for (AirMessage& silence : silences) silence.carrier.modulation = AIR_SILENCE;
    return silences;
}
