#include "sim/air/inStep.h"

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "sim/air/air.h"
#include "sim/air/airLink.h"
#include "sim/air/airSocket.h"
#include "sim/board/stateFiles.h"

namespace {

struct Radio : AirMember {
    pid_t process;
    bool waits;
    RawTime next;  // does nothing before, unless somebody sends
};
using Radios = std::vector<Radio>;  // and behind them the sites

constinit struct { std::vector<std::function<bool()>> sites; } self{};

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
        const AirArrival arrival = airSocket_Receive(radio.socket, &message, true);
        if (arrival == AIR_MALFORMED) {
            fprintf(stderr, "malformed: %s\n", air_TextOf(message).c_str());
            abort();
        }
        if (arrival != AIR_ARRIVED) {
            for (const AirMessage& silence : airMember_Leave(radio)) sent.push_back(silence);
            return sent;
        }
        if (message.type == AIR_TIME) {
            radio.waits = true;
            radio.next = message.time.until;
        } else {
            airCarriers_Follow(radio.carriers, message);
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
    const size_t from = message.sender % AIR_SITE_CARRIER - 1;
    for (size_t i = 0; i < radios.size(); i++) {
        if (i == from || radios[i].socket < 0) continue;
        if (!airSocket_Send(radios[i].socket, message)) abort();
        radios[i].next = std::min<RawTime>(radios[i].next, message.start + AIR_DELAY);
    }
}

// As far as nobody can be reached by what another one hasn't sent yet. Who does nothing until then
// sleeps on. False: all have gone but the sites.
bool letGoOn(Radios& radios) {
    const auto isThere = [](const Radio& radio) { return radio.socket >= 0; };
    if (std::none_of(radios.begin(), radios.end() - std::ssize(self.sites), isThere)) return false;
    RawTime first = UINT64_MAX;
    for (const Radio& radio : radios) {
        if (radio.socket >= 0) first = std::min(first, radio.next);
    }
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

void inStep_AddSite(const std::function<bool()>& site) { self.sites.push_back(site); }
void inStep_RemoveLastSite() { self.sites.pop_back(); }

AirRun inStep_Run(const std::vector<std::function<bool()>>& bodies, uint64_t seed) {
    std::vector<std::function<bool()>> all = bodies;
    all.insert(all.end(), self.sites.begin(), self.sites.end());
    Radios radios = start(all, seed);
    AirRun run{.passed = true};
    do {
        for (const AirMessage& message : hearAll(radios)) {
            const bool isOfSite = message.sender % AIR_SITE_CARRIER > bodies.size();
            if (!isOfSite || message.type == AIR_CARRIER) run.air += air_TextOf(message) + "\n";
            passOn(radios, message);
        }
    } while (letGoOn(radios));
    for (const Radio& radio : radios) {
        const bool hasLasted = radio.socket >= 0;  // a site, which has no end of its own
        if (hasLasted) kill(radio.process, SIGKILL);
        int status;
        waitpid(radio.process, &status, 0);
        if (hasLasted) close(radio.socket);
        if (!hasLasted && status != 0) run.passed = false;
    }
    return run;
}
