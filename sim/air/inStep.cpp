// Time goes on in rounds, each as long as a message is on its way. Who has something to do in a
// round does it in turn, and hands the processor to the next one; the last one opens the next
// round. So one process runs at a time, and what they share needs no lock.
#include "sim/air/inStep.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "platform/BaseLibrary/boundedList.h"
#include "sim/air/air.h"
#include "sim/air/airSocket.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/runEnd.h"

namespace {

constexpr size_t MOST_MEMBERS = 64;
constexpr size_t MOST_ON_THE_WAY = 4096;
constexpr size_t MOST_NOTED = 1 << 18;
constexpr int MS_ON_A_PROCESSOR = 50;

struct Member {
    sem_t turn;
    bool isThere;
    bool isDue;  // in this round
    uint64_t lastTurn;
    RawTime next;  // does nothing before, unless somebody sends
    uint32_t heard;
    AirTunings tunings;
};

struct Air {
    std::atomic<int> processor;  // of the host, for whoever has the turn
    size_t radios;               // and behind them the sites
    size_t count;
    Member members[MOST_MEMBERS];
    RawTime roundEnd;
    uint64_t turns;
    BoundedList<AirMessage, MOST_ON_THE_WAY> sent;  // in this round
    uint32_t passedOn;
    AirMessage onTheWay[MOST_ON_THE_WAY];  // a ring
    BoundedList<AirMessage, AIR_MOST_CARRIERS> carriers;
    BoundedList<AirMessage, MOST_NOTED> noted;
};

struct Arrival : SimEvent {
    AirMessage message;
};

void reachHorizon(SimEvent*);

constinit struct {
    std::vector<std::function<bool()>> sites;
    Air* air;
    size_t own;  // this process as a member
    int processor = -1;
    RawTime ahead;  // what the air's time is more than its clock's
    void (*onNudge)();
    SimEvent horizon{.run = reachHorizon};
} self{};

[[noreturn]] void giveUp(const char* reason, const AirMessage& message) {
    fprintf(stderr, "%s: %s\n", reason, air_TextOf(message).c_str());
    abort();
}

size_t memberOf(const AirMessage& message) { return message.sender % AIR_SITE_CARRIER - 1; }
std::span<Member> members() { return {self.air->members, self.air->count}; }

// --- The rounds

void followCarrier(const AirMessage& message) {
    auto& carriers = self.air->carriers;
    carriers.count -= std::ranges::remove(carriers, message.sender, &AirMessage::sender).size();
    if (message.carrier.modulation != AIR_SILENCE && !carriers.add(message))
        giveUp("too many carriers", message);
}

void send(const AirMessage& message) {
    if (!air_IsWellFormed(message, offsetof(AirMessage, carrier) + message.length))
        giveUp("malformed", message);
    if (!self.air->sent.add(message)) giveUp("too much at once", message);
    if (message.type == AIR_CARRIER) followCarrier(message);
}

void endCarriersOf(size_t member) {
    const std::vector<AirMessage> carriers(self.air->carriers.begin(), self.air->carriers.end());
    for (AirMessage silence : carriers) {
        if (memberOf(silence) != member) continue;
        silence.start = std::max<RawTime>(silence.start, self.air->members[member].next);
        silence.carrier.modulation = AIR_SILENCE;
        send(silence);
    }
}

// What doesn't, it gets when it wakes for another reason.
bool wakes(const AirMessage& message, const Member& member) {
    if (message.type == AIR_CARRIER || message.type == AIR_TIME || member.tunings.empty())
        return true;
    if (self.air->passedOn - member.heard > MOST_ON_THE_WAY / 2) return true;
    return std::ranges::any_of(member.tunings,
                               [&](uint32_t hz) { return air_IsNear(hz, message.hz); });
}

void passOn(const AirMessage& message) {
    Air& air = *self.air;
    const size_t from = memberOf(message);
    const bool isWorthNoting =
        message.type == AIR_CARRIER || (from < air.radios && message.type != AIR_TIME);
    if (isWorthNoting) air.noted.add(message);
    air.onTheWay[air.passedOn++ % MOST_ON_THE_WAY] = message;
    for (size_t i = 0; i < air.count; i++) {
        Member& member = air.members[i];
        if (!member.isThere) continue;
        if (air.passedOn - member.heard > MOST_ON_THE_WAY) giveUp("too much unheard", message);
        if (i != from && wakes(message, member))
            member.next = std::min<RawTime>(member.next, message.start + AIR_DELAY);
    }
}

void closeRound() {
    auto& sent = self.air->sent;
    std::stable_sort(sent.begin(), sent.end(), [](const AirMessage& a, const AirMessage& b) {
        return std::pair(RawTime{a.start}, memberOf(a)) < std::pair(RawTime{b.start}, memberOf(b));
    });
    for (const AirMessage& message : sent) passOn(message);
    sent.count = 0;
}

// As far as nobody can be reached by what another one hasn't sent yet. Who does nothing until then
// sleeps on.
void openRound() {
    RawTime first = UINT64_MAX;
    for (const Member& member : members()) {
        if (member.isThere) first = std::min(first, member.next);
    }
    self.air->roundEnd = first + AIR_DELAY;
    for (Member& member : members())
        member.isDue = member.isThere && member.next < first + AIR_DELAY;
}

// The one that had the last turn, which spares a change of process, else the one before it: the
// host still knows the memory of its last few processes.
Member& nextInTurn() {
    if (std::ranges::none_of(members(), &Member::isDue)) {
        closeRound();
        openRound();
    }
    Member* next = nullptr;
    for (Member& member : members()) {
        if (member.isDue && (next == nullptr || member.lastTurn > next->lastTurn)) next = &member;
    }
    next->lastTurn = ++self.air->turns;
    return *next;
}

// --- In a member's process

// Since they take turns, the members share a processor: waking another one with each turn costs
// more than many turns do.
void awaitTurn() {
    while (sem_wait(&self.air->members[self.own].turn) != 0) {
    }
    const int processor = self.air->processor;
    if (processor == self.processor) return;
    cpu_set_t only;
    CPU_ZERO(&only);
    CPU_SET(static_cast<size_t>(processor), &only);
    sched_setaffinity(0, sizeof only, &only);
    self.processor = processor;
}

void sendOwn(const AirMessage& message) {
    AirMessage timed = message;
    timed.start = message.start + self.ahead;
    send(timed);
}

void schedule(const AirMessage& message) {
    auto* arrival = new Arrival;
    arrival->message = message;
    arrival->waits = false;
    arrival->run = [](SimEvent* event) {
        auto* due = static_cast<Arrival*>(event);
        if (due->message.type != AIR_TIME) {
            air_Take(due->message);
        } else if (self.onNudge != nullptr) {
            self.onNudge();
        }
        delete due;
    };
    simClock_At(arrival, message.start + AIR_DELAY - self.ahead);
}

// Tells when this member will do something by itself, and waits until it may go on.
void reachHorizon(SimEvent*) {
    Air& air = *self.air;
    Member& own = air.members[self.own];
    own.isDue = false;
    air_GetTunings(&own.tunings);
    own.next = std::min(simClock_NextStep(), UINT64_MAX - self.ahead) + self.ahead;
    if (Member& next = nextInTurn(); &next != &own) {
        sem_post(&next.turn);
        awaitTurn();
    }
    for (; own.heard != air.passedOn; own.heard++) {
        const AirMessage& message = air.onTheWay[own.heard % MOST_ON_THE_WAY];
        if (memberOf(message) != self.own) schedule(message);
    }
    simClock_At(&self.horizon, air.roundEnd - self.ahead);
}

// A turn takes some microseconds. On a busy machine, each would first wait for the time slices of
// other programs, unless the kernel knows that. One that doesn't understand it is only slower.
void askForShortSlices() {
    struct {
        uint32_t size, policy;
        uint64_t flags;
        int32_t nice;
        uint32_t priority;
        uint64_t sliceNs, deadline, period;
    } attributes{
        .size = sizeof attributes, .nice = getpriority(PRIO_PROCESS, 0), .sliceNs = 100'000};
    syscall(SYS_sched_setattr, 0, &attributes, 0);
}

[[noreturn]] void become(size_t member, const std::function<bool()>& body, uint64_t seed) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    askForShortSlices();
    stateFiles_Detach();
    self.own = member;
    air_SetSender(static_cast<uint32_t>(member + 1));
    if (seed != 0) simClock_Seed(seed + member + 1);
    awaitTurn();
    air_SetLink(sendOwn);
    simClock_At(&self.horizon, simClock_Now());
    const bool passed = body();
    fflush(nullptr);
    _exit(passed ? EXIT_SUCCESS : EXIT_FAILURE);
}

// --- In the process that has asked for the run

struct Processes {
    std::vector<pid_t> ids;
    std::vector<pollfd> lifelines;  // pipes, which end with their members
};

Processes start(const std::vector<std::function<bool()>>& bodies, uint64_t seed) {
    Processes processes;
    for (size_t i = 0; i < bodies.size(); i++) {
        Member& member = self.air->members[i];
        member = {.isThere = true, .isDue = true, .next = simClock_Now()};
        int ends[2];
        if (sem_init(&member.turn, true, 0) != 0 || pipe2(ends, O_CLOEXEC) != 0) abort();
        const pid_t process = runEnd_Fork();
        if (process == 0) become(i, bodies[i], seed);
        if (process < 0) abort();
        close(ends[1]);
        processes.ids.push_back(process);
        processes.lifelines.push_back({.fd = ends[0]});
    }
    return processes;
}

// It is the one whose turn it was. The kernel lets this process wake on an idle processor if there
// is one, and the members follow it there.
void awaitAnEnd(std::vector<pollfd>& lifelines) {
    while (poll(lifelines.data(), lifelines.size(), MS_ON_A_PROCESSOR) <= 0) {
        self.air->processor = sched_getcpu();
    }
    const auto ended = std::ranges::find_if(lifelines, &pollfd::revents);
    close(std::exchange(ended->fd, -1));
    const auto index = static_cast<size_t>(ended - lifelines.begin());
    endCarriersOf(index);
    Member& member = self.air->members[index];
    member.isThere = member.isDue = false;
}

}  // namespace

void inStep_AddSite(const std::function<bool()>& site) { self.sites.push_back(site); }
void inStep_RemoveLastSite() { self.sites.pop_back(); }

void inStep_TakeOver() {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    endCarriersOf(self.own);
    self.ahead = self.air->members[self.own].next - simClock_Now();
    for (const AirMessage& carrier : self.air->carriers) air_Take(carrier);
}

void inStep_Nudge() {
    AirMessage nudge = air_Message(AIR_TIME);
    nudge.sender = air_Sender();
    nudge.start = simClock_Now();
    sendOwn(nudge);
}

void inStep_OnNudge(void (*look)()) { self.onNudge = look; }

RawTime inStep_Now() { return simClock_Now() + self.ahead; }

AirRun inStep_Run(const std::vector<std::function<bool()>>& radios, uint64_t seed) {
    std::vector<std::function<bool()>> all = radios;
    all.insert(all.end(), self.sites.begin(), self.sites.end());
    void* memory = mmap(nullptr, sizeof(Air), PROT_READ | PROT_WRITE,
                        MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED || all.size() > MOST_MEMBERS) abort();
    Air& air = *(self.air = static_cast<Air*>(memory));
    air.radios = radios.size();
    air.count = all.size();
    air.processor = sched_getcpu();

    Processes processes = start(all, seed);
    while (std::ranges::any_of(members().first(air.radios), &Member::isThere)) {
        sem_post(&nextInTurn().turn);
        awaitAnEnd(processes.lifelines);
    }
    closeRound();

    AirRun run{.passed = true};
    for (const AirMessage& message : air.noted) run.air += air_TextOf(message) + "\n";
    for (size_t i = 0; i < air.count; i++) {
        const bool hasLasted = air.members[i].isThere;  // a site, which has no end of its own
        if (hasLasted) kill(processes.ids[i], SIGKILL);
        int status;
        waitpid(processes.ids[i], &status, 0);
        if (hasLasted) close(processes.lifelines[i].fd);
        if (!hasLasted && status != 0) run.passed = false;
    }
    munmap(memory, sizeof(Air));
    return run;
}
