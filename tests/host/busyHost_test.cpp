// A machine with too much to do wakes the radio late, every time.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>

#include "platform/kernel.h"
#include "platform/osClock.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/interruptLines.h"

// Or an exchange of a few steps with the DSP would outlast its time-out, which stops the radio.
TEST(BusyHost, DoesNotStretchShortWaits) {
    HostPort port{.fd = open("/dev/null", O_RDONLY),
                  .events = POLLIN,
                  .ready = [](HostPort*, short) { usleep(25'000); }};
    simClock_Attach(&port);
    SimEvent step{.run = [](SimEvent*) {}};
    const RawTime before = simClock_Now();
    for (int i = 0; i < 5; i++) {
        simClock_At(&step, simClock_Now() + osClock_UsToRaw(200));
        while (step.waits) simClock_Idle();
    }
    EXPECT_LT(simClock_Now() - before, SIM_TICK);
    simClock_Detach(&port);
    close(port.fd);
}

// A thread that computes meanwhile is late, too. Or the DSP's messages would outgrow the ring in
// which the interrupt leaves them, and a lost answer stops the radio.
TEST(BusyHost, LetsEachInterruptBeServedBeforeTheNext) {
    constexpr uint32_t VECTOR = 31;
    static int raised, unserved, mostUnserved;
    const auto take = [](uint32_t, uintptr_t) -> uint32_t {
        mostUnserved = std::max(mostUnserved, ++unserved);
        return CYG_ISR_HANDLED | CYG_ISR_CALL_DSR;
    };
    const auto serve = [](uint32_t, uint32_t, uintptr_t) { unserved = 0; };
    KernelInterrupt interrupt;
    cyg_interrupt_create(VECTOR, 0, take, serve, &interrupt);
    cyg_interrupt_attach(&interrupt);
    cyg_interrupt_unmask(VECTOR);
    HostPort port{.fd = open("/dev/null", O_RDONLY)};
    simClock_Attach(&port);
    SimEvent message{.run = [](SimEvent* event) {
        simInterrupt_Raise(VECTOR);
        if (++raised < 10) simClock_At(event, simClock_Now() + osClock_UsToRaw(500));
    }};
    simClock_At(&message, simClock_Now() + osClock_UsToRaw(500));
    usleep(25'000);
    while (message.waits) {
        cyg_scheduler_lock();
        cyg_scheduler_unlock();
    }
    EXPECT_EQ(mostUnserved, 1);
    simClock_Detach(&port);
    cyg_interrupt_detach(&interrupt);
    close(port.fd);
}
