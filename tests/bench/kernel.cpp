// What the radio's core costs: threads, messages, memory and timers.
#include <cmath>
#include <cstdlib>

#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "sim/kernel/fiber.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"

namespace {

constexpr size_t ROUNDS = 1'000'000;

// --- Threads

KernelThread partner;

void yieldForEver(uintptr_t) {
    for (;;) cyg_thread_yield();
}

double threadSwitch() {
    cyg_thread_create(30, yieldForEver, 0, "partner", nullptr, 0, &partner);
    cyg_thread_resume(&partner);
    return bench_NsEach(ROUNDS, cyg_thread_yield) / 2;  // there and back
}

Fiber* measuring;

void switchBackForEver() {
    for (;;) fiber_Switch(measuring);
}

double stackSwitch() {
    measuring = fiber_Running();
    Fiber* other = fiber_Create(switchBackForEver, false);
    return bench_NsEach(ROUNDS, [other] { fiber_Switch(other); }) / 2;
}

double twoStackSwitches() { return 2 * stackSwitch(); }

// --- Messages

size_t answers;

void answer(uint64_t, uint64_t);
void ask(uint64_t a, uint64_t b) { osMsg_Call<answer>(TASK_ID_CP, a, b); }
void answer(uint64_t a, uint64_t b) {
    if (++answers < ROUNDS) osMsg_Call<ask>(TASK_ID_PERS, a, b);
}

double callAndAnswer() {
    sim_StartTask(TASK_ID_CP, nullptr);
    sim_StartTask(TASK_ID_PERS, nullptr);
    const double all = bench_NsEach(1, [] { osMsg_Call<ask>(TASK_ID_PERS, 1, 2); });
    return answers == ROUNDS ? all / ROUNDS : NAN;
}

// --- Memory

template <auto Take, auto Give>
double takeAndGive() {
    auto once = [] {
        void* block = Take(64);
        asm volatile("" : : "r"(block) : "memory");
        Give(block);
    };
    bench_NsEach(20'000, once);  // fills the quarantine
    return bench_NsEach(ROUNDS, once);
}

// --- Time

constexpr uint16_t EVENT_SECOND = 0x8C00;
constexpr uint32_t HOURS = 20;

bool takeSecond(const TaskMessageBody& body) { return body.id == EVENT_SECOND; }

void sleepForEver(uintptr_t) {
    for (;;) cyg_thread_delay(100);
}

double hoursPerSecond() {
    return HOURS * 1e9 / bench_NsEach(1, [] { sim_RunFor(HOURS * 3'600'000); });
}

KernelThread sleepers[TASK_COUNT];

void startSleeper(uint8_t task, uint8_t priority) {
    cyg_thread_create(priority, sleepForEver, 0, "sleeper", nullptr, 0, &sleepers[task]);
    cyg_thread_resume(&sleepers[task]);
}

double idleTasks() {
    for (uint8_t id = 0; id < TASK_COUNT; id++) {
        const auto task = static_cast<TaskId>(id);
        if (osTask_HasMailbox(task)) {
            sim_StartTask(task, takeSecond);
            osTimer_StartPeriodic(osTimer_CreateEventForTask(EVENT_SECOND, task), 1000);
        } else {
            startSleeper(id, osTask_Entry(task)->priority);
        }
    }
    return hoursPerSecond();
}

double idleThreads() {
    for (uint8_t id = 0; id < TASK_COUNT; id++) startSleeper(id, id);
    return hoursPerSecond();
}

RawTime expired;

// The latest one of timers that start at every phase of the tick. NAN: one was early.
double timerLateness() {
    SoftTimer* timer = osTimer_CreateFunction([] { expired = osClock_RawNow(); });
    double latest = 0;
    for (uint32_t phase = 0; phase < 10'240; phase += 31) {
        const uint32_t ms = phase % 97;
        cpu_WaitUntil((osClock_RawNow() / 10'240 + 1) * 10'240 + phase);
        expired = 0;
        const RawTime due = osClock_RawNow() + osClock_MsToRaw(ms);
        osTimer_Start(timer, ms);
        sim_RunFor(ms + 50);
        if (expired < due) return NAN;
        latest = std::fmax(latest, static_cast<double>(expired - due) / 1024);
    }
    return latest;
}

constexpr Figure figures[] = {
    {"switch between two threads", "ns", AT_MOST, 25, threadSwitch, stackSwitch, "for the stacks"},
    {"call with 16 bytes to another task, and its answer", "ns", AT_MOST, 250, callAndAnswer,
     twoStackSwitches, "for the stacks"},
    {"64 bytes taken from the heap and given back", "ns", AT_MOST, 60,
     takeAndGive<osHeap_Alloc, osHeap_Free>, takeAndGive<malloc, free>, "with malloc"},
    {"18 tasks that wake once a second", "h/s", AT_LEAST, 50, idleTasks, idleThreads,
     "for bare threads"},
    {"delay of a timer beyond its time", "ms", AT_MOST, 20, timerLateness, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> kernelFigures = figures;
