// The one time of the simulated world. It is virtual, and jumps to the next event when every thread
// waits, or follows the host's clock as soon as anything outside the process is attached.
#pragma once
#include <cstdint>

#include "platform/cpu.h"

constexpr RawTime SIM_TICK = 10'240;

RawTime simClock_Now();

// Events of simulated devices run as soon as the clock reaches them, also with the scheduler locked
// and interrupts disabled. They don't wait and may raise interrupts.
struct SimEvent {
    void (*run)(SimEvent* event);
    RawTime due;
    SimEvent* next;
    bool waits;
};
void simClock_At(SimEvent* event, RawTime due);  // again: moves it
void simClock_Cancel(SimEvent* event);

void simClock_Spend(RawTime counts);  // what an access to a device takes; lets interrupts in
void simClock_Idle();                 // on to the next event
void simClock_AtUnlock();
// For an event that waits for other processes: when this one goes on by itself. That is now, unless
// every thread waits.
RawTime simClock_NextStep();

// A descriptor of the host that the radio listens to: time is real while there is one.
struct HostPort {
    int fd;
    short events;  // of poll
    void (*ready)(HostPort* port, short events);
    HostPort* next;
    bool attached;
};
void simClock_Attach(HostPort* port);
void simClock_Detach(HostPort* port);
bool simClock_IsReal();
RawTime simClock_HostNow();  // the same in all processes of this machine
RawTime simClock_Lost();     // what this clock has left out while the process stood still

// Interrupts come at random moments from now on: finds the races that a real processor has.
void simClock_Seed(uint64_t seed);
