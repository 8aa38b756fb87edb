#include "sim/air/airSocket.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace {

constexpr size_t HEADER = offsetof(AirMessage, carrier);

bool isWhole(const AirMessage& message, ssize_t size) {
    const AirMessage own{};
    return size >= static_cast<ssize_t>(HEADER) && message.magic == own.magic &&
           message.version == own.version && HEADER + message.length == static_cast<size_t>(size);
}

}  // namespace

AirArrival airSocket_Receive(int socket, AirMessage* message, bool waits) {
    for (;;) {
        const ssize_t size = recv(socket, message, sizeof *message, waits ? 0 : MSG_DONTWAIT);
        if (size < 0 && errno == EINTR) continue;
        if (size < 0 && errno == EAGAIN) return AIR_NOTHING;
        return isWhole(*message, size) ? AIR_ARRIVED : AIR_CONNECTION_LOST;
    }
}

bool airSocket_Send(int socket, const AirMessage& message) {
    return send(socket, &message, HEADER + message.length, MSG_NOSIGNAL | MSG_DONTWAIT) > 0;
}

void airRadio_Remember(AirRadio& radio, const AirMessage& message) {
    if (message.type != AIR_CARRIER) return;
    std::erase_if(radio.carriers, [&message](const AirMessage& carrier) {
        return carrier.sender == message.sender;
    });
    if (message.carrier.modulation != AIR_SILENCE) radio.carriers.push_back(message);
}

std::vector<AirMessage> airRadio_Leave(AirRadio& radio) {
    close(std::exchange(radio.socket, -1));
    std::vector<AirMessage> silences = std::move(radio.carriers);
    for (AirMessage& silence : silences) silence.carrier.modulation = AIR_SILENCE;
    return silences;
}
