#include "sim/air/inStep.h"

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "sim/air/air.h"
#include "sim/air/airLink.h"
#include "sim/air/airSocket.h"
#include "sim/board/stateFiles.h"

namespace {

struct Radio : AirRadio {
    pid_t process;
    bool waits;
    RawTime next;  // does nothing before, unless somebody sends
};
using Radios = std::vector<Radio>;

[[noreturn]] void become(uint32_t number, int hub, const std::function<bool()>& radio,
                         uint64_t seed) {
    stateFiles_Detach();
    air_SetSender(number);
    if (seed != 0) simClock_Seed(seed + number);
    airLink_KeepStep(hub);
    const bool passed = radio();
    fflush(nullptr);
    _exit(passed ? EXIT_SUCCESS : EXIT_FAILURE);
}

Radios start(const std::vector<std::function<bool()>>& bodies, uint64_t seed) {
    Radios radios;
    fflush(nullptr);
    for (const std::function<bool()>& body : bodies) {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) abort();
        const pid_t process = fork();
        if (process == 0) become(static_cast<uint32_t>(radios.size() + 1), ends[1], body, seed);
        if (process < 0) abort();
        close(ends[1]);
        radios.push_back({{.socket = ends[0]}, process, false, simClock_Now()});
    }
    return radios;
}

// Until the radio waits or has gone; gives what it has sent.
std::vector<AirMessage> hear(Radio& radio) {
    std::vector<AirMessage> sent;
    AirMessage message;
    while (!radio.waits) {
        if (airSocket_Receive(radio.socket, &message, true) != AIR_ARRIVED) {
            for (const AirMessage& silence : airRadio_Leave(radio)) sent.push_back(silence);
            return sent;
        }
        if (message.type == AIR_TIME) {
            radio.waits = true;
            radio.next = message.time.until;
        } else {
            airRadio_Remember(radio, message);
            sent.push_back(message);
        }
    }
    return sent;
}

std::vector<AirMessage> hearAll(Radios& radios) {
    std::vector<AirMessage> sent;
    for (Radio& radio : radios) {
        if (radio.socket < 0) continue;
        const std::vector<AirMessage> part = hear(radio);
        sent.insert(sent.end(), part.begin(), part.end());
    }
    std::stable_sort(sent.begin(), sent.end(),
                     [](const AirMessage& a, const AirMessage& b) { return a.start < b.start; });
    return sent;
}

void passOn(Radios& radios, const AirMessage& message) {
    const size_t from = (message.sender & ~AIR_TEST_CARRIER) - 1;
    for (size_t i = 0; i < radios.size(); i++) {
        if (i == from || radios[i].socket < 0) continue;
        if (!airSocket_Send(radios[i].socket, message)) abort();
        radios[i].next = std::min<RawTime>(radios[i].next, message.start + AIR_DELAY);
    }
}

// As far as nobody can be reached by what another one hasn't sent yet. Who does nothing until then
// sleeps on. False: all have gone.
bool letGoOn(Radios& radios) {
    RawTime first = UINT64_MAX;
    for (const Radio& radio : radios) {
        if (radio.socket >= 0) first = std::min(first, radio.next);
    }
    if (first == UINT64_MAX) return false;
    AirMessage grant = air_Message(AIR_TIME);
    grant.time.until = first + AIR_DELAY;
    for (Radio& radio : radios) {
        if (radio.socket < 0 || radio.next >= first + AIR_DELAY) continue;
        if (!airSocket_Send(radio.socket, grant)) abort();
        radio.waits = false;
    }
    return true;
}

}  // namespace

AirRun inStep_Run(const std::vector<std::function<bool()>>& bodies, uint64_t seed) {
    Radios radios = start(bodies, seed);
    AirRun run{.passed = true};
    do {
        for (const AirMessage& message : hearAll(radios)) {
            run.air += air_TextOf(message) + "\n";
            passOn(radios, message);
        }
    } while (letGoOn(radios));
    for (const Radio& radio : radios) {
        int status;
        waitpid(radio.process, &status, 0);
        if (status != 0) run.passed = false;
    }
    return run;
}
