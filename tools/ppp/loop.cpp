#include "tools/ppp/loop.h"

#include <sys/random.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <list>
#include <vector>

#include "lwip/ip4_frag.h"
#include "lwip/priv/tcp_priv.h"
#include "lwip/sys.h"
#include "lwip/timeouts.h"

namespace {

struct Timeout {
    u32_t due;
    sys_timeout_handler handler;
    void* argument;
};

std::vector<Watch*> watches;
std::list<Timeout> timeouts;

template <void (*Work)(), u32_t Ms>
void repeat(void*) {
    Work();
    sys_timeout(Ms, repeat<Work, Ms>, nullptr);
}

std::list<Timeout>::iterator firstTimeout() {
    return std::min_element(timeouts.begin(), timeouts.end(), [](const auto& a, const auto& b) {
        return static_cast<int32_t>(a.due - b.due) < 0;
    });
}

int msLeft() { return std::max(0, static_cast<int32_t>(firstTimeout()->due - sys_now())); }

void runDue() {
    while (msLeft() == 0) {
        const Timeout due = *firstTimeout();
        timeouts.erase(firstTimeout());
        due.handler(due.argument);
    }
}

void wait() {
    std::vector<pollfd> looked;
    const std::vector<Watch*> asked = watches;
    for (const Watch* watch : asked) looked.push_back({watch->fd, watch->events, 0});
    if (poll(looked.data(), looked.size(), msLeft()) <= 0) return;
    for (size_t i = 0; i < asked.size(); i++) {
        const bool stillThere =
            std::find(watches.begin(), watches.end(), asked[i]) != watches.end();
        if (looked[i].revents != 0 && stillThere) asked[i]->ready(looked[i].revents);
    }
}

}  // namespace

void loop_Add(Watch* watch) { watches.push_back(watch); }
void loop_Remove(Watch* watch) { std::erase(watches, watch); }

void loop_Run(const bool& ended) {
    while (!ended) {
        runDue();
        wait();
    }
}

// --- What the stack asks of its program

u32_t sys_now() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return static_cast<u32_t>(time.tv_sec * 1000 + time.tv_nsec / 1'000'000);
}

void sys_timeouts_init() {
    repeat<tcp_tmr, TCP_TMR_INTERVAL>(nullptr);
    repeat<ip_reass_tmr, IP_TMR_INTERVAL>(nullptr);
}

void sys_timeout(u32_t ms, sys_timeout_handler handler, void* argument) {
    timeouts.push_back({sys_now() + ms, handler, argument});
}

void sys_untimeout(sys_timeout_handler handler, void* argument) {
    const auto found = std::find_if(timeouts.begin(), timeouts.end(), [&](const Timeout& timeout) {
        return timeout.handler == handler && timeout.argument == argument;
    });
    if (found != timeouts.end()) timeouts.erase(found);
}

sys_prot_t sys_arch_protect() { return 0; }
void sys_arch_unprotect(sys_prot_t) {}

uint32_t lwip_Random() {
    uint32_t value = 0;
    while (getrandom(&value, sizeof value, 0) != sizeof value && errno == EINTR) continue;
    return value;
}

void lwip_Failed(const char* condition) {
    fprintf(stderr, "the network stack has failed: %s\n", condition);
    abort();
}
