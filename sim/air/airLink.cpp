#include "sim/air/airLink.h"

#include <poll.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "sim/air/air.h"
#include "sim/air/airSocket.h"

namespace {

struct Arrival : SimEvent {
    AirMessage message;
};

void reachHorizon(SimEvent*);

constinit struct {
    HostPort hub{.fd = -1};
    SimEvent horizon{.run = reachHorizon};
} self{};

void leave() {
    fprintf(stderr, "the connection to the other radios is lost\n");
    simClock_Detach(&self.hub);
    close(self.hub.fd);
    air_SetLink(nullptr);
    air_ForgetOthers();
}

void onMessages(HostPort* port, short) {
    AirMessage message;
    AirArrival arrival;
    while ((arrival = airSocket_Receive(port->fd, &message, false)) == AIR_ARRIVED) {
        message.start = simClock_Now();
        air_Take(message);
    }
    if (arrival == AIR_CONNECTION_LOST) leave();
}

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

void airLink_Follow(int hub) {
    self.hub = {.fd = hub, .events = POLLIN, .ready = onMessages};
    simClock_Attach(&self.hub);
    air_SetLink([](const AirMessage& message) {
        if (!airSocket_Send(self.hub.fd, message)) leave();
    });
}

void airLink_KeepStep(int hub) {
    self.hub.fd = hub;
    air_SetLink(sendOrStop);
    simClock_At(&self.horizon, simClock_Now());
}
