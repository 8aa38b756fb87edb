#include "sim/air/airLink.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/air/airHub.h"
#include "sim/air/airSocket.h"

namespace {

constexpr RawTime BETWEEN_TRIES = osClock_MsToRaw(200);
constexpr RawTime PAST = osClock_MsToRaw(500);  // what has waited so long isn't heard any more
// A member that never pauses leaves this process time for its own work.
constexpr int MESSAGES_A_TURN = 512;

void joinAgain(SimEvent*);

constinit struct {
    HostPort hub{.fd = -1};
    const char* air;
    SimEvent nextTry{.run = joinAgain};
} self{};

// A hub that takes nothing is as good as gone. The port finds the end.
void sendToHub(const AirMessage& message) {
    if (!airSocket_Send(self.hub.fd, message)) shutdown(self.hub.fd, SHUT_RDWR);
}

void follow(int hub) {
    self.hub.fd = hub;
    self.hub.events = POLLIN;
    air_SetLink(sendToHub);
}

void joinAgain(SimEvent*) {
    const int hub = airHub_TryToJoin(self.air);
    if (hub >= 0) {
        follow(hub);
    } else {
        simClock_At(&self.nextTry, simClock_Now() + BETWEEN_TRIES);
    }
}

// The port stays attached, so that time stays real.
void leave() {
    close(self.hub.fd);
    self.hub.events = 0;
    air_SetLink(nullptr);
    air_ForgetOthers();
    simClock_At(&self.nextTry, simClock_Now() + BETWEEN_TRIES);
}

void onMessages(HostPort* port, short) {
    for (int i = 0; i < MESSAGES_A_TURN; i++) {
        AirMessage message;
        const AirArrival arrival = airSocket_Receive(port->fd, &message, false);
        if (arrival == AIR_CONNECTION_LOST) leave();
        if (arrival != AIR_ARRIVED) return;
        const bool isPast = message.start + PAST < simClock_HostNow();
        if (message.type == AIR_TIME || (isPast && message.type != AIR_CARRIER)) continue;
        message.start = simClock_Now();
        air_Take(message);
    }
}

}  // namespace

void airLink_Follow(int hub, const char* air) {
    self.air = air;
    self.hub.ready = onMessages;
    follow(hub);
    simClock_Attach(&self.hub);
}
