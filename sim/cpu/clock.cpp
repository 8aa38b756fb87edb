#include "sim/cpu/clock.h"

#include <poll.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "sim/kernel/scheduler.h"

namespace {

constexpr size_t MOST_PORTS = 32;
constexpr RawTime RAW_PER_MS = 1024;
constexpr RawTime RAW_PER_SECOND = 1'024'000;
constexpr RawTime MOST_CATCH_UP = 2 * SIM_TICK;
constexpr unsigned READS_WITHOUT_COST = 1000;
constexpr unsigned UNLOCKS_PER_LOOK = 64;

constinit struct {
    RawTime now = 30 * SIM_TICK;  // the boot loader took 0.3 s
    SimEvent* events;             // the next one first
    bool runsEvents;
    bool idle;       // every thread waits, and nothing has happened that could wake one
    unsigned reads;  // of the clock since it last moved
    unsigned unlocks;
    bool behind;  // the host's clock, by events that are due
    HostPort* ports;
    RawTime hostAhead;  // what the host's clock shows more than ours
    RawTime lost;
    RawTime nextLook;  // at the host's ports, host time
    uint64_t random;
} self{};

void moveTo(RawTime time) {
    while (self.events != nullptr && self.events->due <= time && !self.runsEvents) {
        SimEvent* event = self.events;
        self.events = event->next;
        event->waits = false;
        if (event->due > self.now) self.now = event->due;
        self.reads = 0;
        self.runsEvents = true;
        event->run(event);
        self.runsEvents = false;
        self.idle = false;
    }
    if (time > self.now) {
        self.now = time;
        self.reads = 0;
    }
}

// What the radio meant to sleep counts in full; what the host lost beyond that hardly does, or
// every time-out of the radio would fire at once. One that is late catches up event by event, each
// at its time: what they tell the radio would otherwise pile up before it has a turn.
void followHost(RawTime meant) {
    RawTime time = simClock_HostNow() - self.hostAhead;
    const RawTime latest = (meant > self.now ? meant : self.now) + MOST_CATCH_UP;
    if (time > latest && time - latest < RawTime{1} << 62) {
        self.hostAhead += time - latest;
        self.lost += time - latest;
        time = latest;
    }
    self.behind = false;
    if (time <= self.now || time - self.now >= RawTime{1} << 62) return;
    self.behind = self.events != nullptr && self.events->due < time;
    moveTo(self.behind ? self.events->due : time);
}

void lookAtPorts(RawTime wait) {
    pollfd looked[MOST_PORTS];
    HostPort* ports[MOST_PORTS];
    nfds_t count = 0;
    for (HostPort* port = self.ports; port != nullptr; port = port->next) {
        if (port->events == 0) continue;
        looked[count] = {port->fd, port->events, 0};
        ports[count++] = port;
    }
    const timespec timeout = {static_cast<time_t>(wait / RAW_PER_SECOND),
                              static_cast<long>(wait % RAW_PER_SECOND * 125'000 / 128)};
    if (ppoll(looked, count, &timeout, nullptr) <= 0) return;
    for (nfds_t i = 0; i < count; i++) {
        if (looked[i].revents != 0 && ports[i]->attached)
            ports[i]->ready(ports[i], looked[i].revents);
    }
}

bool chance(unsigned oneIn) {
    self.random ^= self.random << 13;
    self.random ^= self.random >> 7;
    self.random ^= self.random << 17;
    return self.random % oneIn == 0;
}

}  // namespace

RawTime simClock_Now() { return self.now; }

void simClock_At(SimEvent* event, RawTime due) {
    simClock_Cancel(event);
    event->due = due;
    SimEvent** place = &self.events;
    while (*place != nullptr && (*place)->due <= due) place = &(*place)->next;
    event->next = *place;
    *place = event;
    event->waits = true;
}

void simClock_Cancel(SimEvent* event) {
    if (!event->waits) return;
    SimEvent** place = &self.events;
    while (*place != event) place = &(*place)->next;
    *place = event->next;
    event->waits = false;
}

void simClock_Spend(RawTime counts) {
    if (self.runsEvents) return;  // a device speaks to another one
    moveTo(self.now + counts);
    scheduler_PollPoint();
}

void simClock_Idle() {
    if (self.ports == nullptr) {
        if (self.events == nullptr) {
            fprintf(stderr, "every thread waits, and nothing will ever wake one\n");
            abort();
        }
        self.idle = true;
        moveTo(self.events->due);
        return;
    }
    const RawTime next = self.events != nullptr ? self.events->due : self.now + 1000 * RAW_PER_MS;
    const RawTime host = simClock_HostNow() - self.hostAhead;
    const int64_t left = static_cast<int64_t>(next - host);
    lookAtPorts(left <= 0 ? 0 : static_cast<RawTime>(left));
    followHost(next);
}

RawTime simClock_NextStep() {
    if (!self.idle) return self.now;
    return self.events != nullptr ? self.events->due : UINT64_MAX;
}

void simClock_AtUnlock() {
    if (self.random != 0 && chance(8)) {
        moveTo(self.now + self.random % 300);
        interrupts_Deliver();
    }
    if (self.ports == nullptr) return;
    if (!self.behind) {
        if (++self.unlocks < UNLOCKS_PER_LOOK) return;
        self.unlocks = 0;
        const RawTime host = simClock_HostNow();
        if (host < self.nextLook) return;
        self.nextLook = host + RAW_PER_MS;
        lookAtPorts(0);
    }
    followHost(self.now);
}

void simClock_Attach(HostPort* port) {
    if (self.ports == nullptr) self.hostAhead = simClock_HostNow() - self.now;
    port->attached = true;
    port->next = self.ports;
    self.ports = port;
}

void simClock_Detach(HostPort* port) {
    if (!port->attached) return;
    HostPort** place = &self.ports;
    while (*place != port) place = &(*place)->next;
    *place = port->next;
    port->attached = false;
}

bool simClock_IsReal() { return self.ports != nullptr; }

RawTime simClock_HostNow() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return static_cast<RawTime>(time.tv_sec) * RAW_PER_SECOND +
           static_cast<RawTime>(time.tv_nsec) * 1024 / 1'000'000;
}

RawTime simClock_Lost() { return self.lost; }

void simClock_Seed(uint64_t seed) { self.random = seed * 2 + 1; }

RawTime cpu_RawNow() {
    if (++self.reads > READS_WITHOUT_COST) moveTo(self.now + 1);
    if (self.random != 0 && chance(16)) {
        moveTo(self.now + self.random % 30);
        interrupts_Deliver();
    }
    return self.now;
}

void cpu_WaitUntil(RawTime time) {
    while (self.now < time) {
        const SimEvent* next = self.events;
        moveTo(next != nullptr && next->due > self.now && next->due < time ? next->due : time);
        scheduler_PollPoint();
    }
}
