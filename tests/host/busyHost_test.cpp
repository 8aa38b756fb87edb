// A machine with too much to do wakes the radio late, every time.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include "platform/osClock.h"
#include "sim/cpu/clock.h"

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
