#include "sim/air/airLink.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/air/airHub.h"
#include "sim/air/airSocket.h"

namespace {

struct Arrival : SimEvent {
    AirMessage message;
};

constexpr RawTime BETWEEN_TRIES = osClock_MsToRaw(200);
constexpr RawTime PAST = osClock_MsToRaw(500);  // what has waited so long isn't heard any more
// A member that never pauses leaves this process time for its own work.
constexpr int MESSAGES_A_TURN = 512;

void reachHorizon(SimEvent*);
void joinAgain(SimEvent*);

constinit struct {
    HostPort hub{.fd = -1};
    const char* air;
    SimEvent nextTry{.run = joinAgain};
    SimEvent horizon{.run = reachHorizon};
} self{};

// --- In real time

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

// --- In step

void sendOrStop(const AirMessage& message) {
    if (airSocket_Send(self.hub.fd, message)) return;
    fprintf(stderr, "the hub of the radios is gone\n");
    abort();
}

void schedule(const AirMessage& message) {
    auto* arrival = new Arrival;
    arrival->message = message;
    arrival->waits = false;
    arrival->run = [](SimEvent* event) {
        auto* due = static_cast<Arrival*>(event);
        air_Take(due->message);
        delete due;
    };
    simClock_At(arrival, message.start + AIR_DELAY);
}

// Tells when this radio will do something by itself, and waits until it may go on.
void reachHorizon(SimEvent*) {
    AirMessage message = air_Message(AIR_TIME);
    message.start = simClock_Now();
    message.time.until = simClock_NextStep();
    sendOrStop(message);
    while (airSocket_Receive(self.hub.fd, &message, true) == AIR_ARRIVED) {
        if (message.type == AIR_TIME) {
            simClock_At(&self.horizon, message.time.until);
            return;
        }
        schedule(message);
    }
    fprintf(stderr, "the hub of the radios is gone\n");
    abort();
}

}  // namespace

void airLink_Follow(int hub, const char* air) {
    self.air = air;
    self.hub.ready = onMessages;
    follow(hub);
    simClock_Attach(&self.hub);
}

void airLink_KeepStep(int hub) {
    self.hub.fd = hub;
    air_SetLink(sendOrStop);
    simClock_At(&self.horizon, simClock_Now());
}
