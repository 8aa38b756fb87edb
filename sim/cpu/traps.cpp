#include "sim/cpu/traps.h"

#include <sys/time.h>
#include <ucontext.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iterator>

#include "platform/cpu.h"
#include "platform/kernel.h"
#include "sim/kernel/fiber.h"
#include "sim/kernel/scheduler.h"

namespace {

enum : uint32_t {
    VECTOR_FIRST_TRAP = 16,
    VECTOR_HANG = 21,
    VECTOR_FROM_OUTSIDE = 22,
    VECTOR_LAST_TRAP = 26
};

struct Trap {
    uint32_t vector;
    int signal;
    const char* name;
};
constexpr Trap traps[] = {
    {16, SIGILL, "illegal instruction"},
    {17, SIGBUS, "bus error"},
    {18, SIGFPE, "division by zero"},
    {19, SIGSEGV, "access to memory that isn't there"},
    {20, SIGSEGV, "stack overflow"},
    {VECTOR_HANG, SIGPROF, "no call of the kernel any more"},
    {VECTOR_FROM_OUTSIDE, 0, "signal from outside"},
};

using TrapHandler = void (*)(uint32_t vector, const TrapRegisters& registers);

constinit struct {
    TrapHandler handlers[VECTOR_LAST_TRAP + 1];
    bool installed;
    HangReport* report;
    uint32_t passes;   // of the scheduler, at the last look
    unsigned seconds;  // since it went up
    unsigned mostSeconds;
} self{};

#if defined(__x86_64__)
// A fault in a library belongs to the place that called it.
uint32_t placeOf(const greg_t (&registers)[NGREG]) {
    const auto pc = static_cast<uintptr_t>(registers[REG_RIP]);
    const auto stack = static_cast<uintptr_t>(registers[REG_RSP]);
    if (cpu_IsCode(pc) || !fiber_IsStack(stack) || fiber_IsGuard(stack)) {
        return static_cast<uint32_t>(pc);
    }
    const uintptr_t caller = *reinterpret_cast<const uintptr_t*>(stack);
    return static_cast<uint32_t>(cpu_IsCode(caller) ? caller - 1 : pc);
}

TrapRegisters registersOf(const ucontext_t& context) {
    const auto& from = context.uc_mcontext.gregs;
    auto word = [&](int which) { return static_cast<uint32_t>(from[which]); };
    TrapRegisters to{
        .pc = placeOf(from),
        .status = word(REG_EFL),
        .general = {word(REG_RAX), word(REG_RBX), word(REG_RCX), word(REG_RDX), word(REG_RSI),
                    word(REG_RDI), word(REG_RBP), word(REG_RSP)},
        .in = {word(REG_R8), word(REG_R9), word(REG_R10), word(REG_R11), word(REG_R12),
               word(REG_R13), word(REG_R14), word(REG_R15)},
        .global = {},
        .out = {},
        .frame = static_cast<uintptr_t>(from[REG_RBP]),
    };
    to.out[6] = word(REG_RSP);
    return to;
}
#else
TrapRegisters registersOf(const ucontext_t& context) {
    const auto& from = context.uc_mcontext.uc_regs->gregs;
    TrapRegisters to{};
    std::copy_n(from, 8, to.global);
    std::copy_n(from + 8, 8, to.out);
    std::copy_n(from + 16, 8, to.general);
    std::copy_n(from + 24, 8, to.in);
    to.pc = from[32];
    to.status = from[33];
    to.frame = from[1];
    return to;
}
#endif

void take(uint32_t vector, void* context) {
    cyg_scheduler_lock();  // nobody else runs any more
    TrapHandler handler = self.handlers[vector];
    if (handler != nullptr) handler(vector, registersOf(*static_cast<ucontext_t*>(context)));
    abort();
}

void onFault(int signal, siginfo_t* info, void* context) {
    if (info->si_code <= 0) take(VECTOR_FROM_OUTSIDE, context);
    const bool overflow =
        signal == SIGSEGV && fiber_IsGuard(reinterpret_cast<uintptr_t>(info->si_addr));
    const auto* trap = std::find_if(std::begin(traps), std::end(traps),
                                    [&](const Trap& row) { return row.signal == signal; });
    take(trap->vector + overflow, context);
}

void noteThreads(const ucontext_t& context) {
    HangReport& report = *self.report;
    for (KernelThread* thread = cyg_thread_next(nullptr);
         thread != nullptr && report.count < std::size(report.threads);
         thread = cyg_thread_next(thread)) {
        if (thread->exited) continue;
        ThreadPlaces& row = report.threads[report.count++];
        snprintf(row.name, sizeof row.name, "%s", thread->name);
        const Fiber* fiber = static_cast<Fiber*>(thread->context);
        const uintptr_t frame =
            fiber == fiber_Running() ? registersOf(context).frame : fiber_SavedFrame(fiber);
        row.count = static_cast<uint32_t>(
            fiber_WalkFrames(fiber, frame, row.places, std::size(row.places)));
    }
}

void onSecond(int, siginfo_t*, void* context) {
    const uint32_t passes = scheduler_Passes();
    if (passes != self.passes) self.seconds = 0;
    self.passes = passes;
    if (++self.seconds <= self.mostSeconds) return;
    noteThreads(*static_cast<ucontext_t*>(context));
    take(VECTOR_HANG, context);
}

// The stack of a thread may be the very thing that is broken.
void catchSignal(int signal, void (*handler)(int, siginfo_t*, void*)) {
    static uint8_t stack[256 * 1024];
    const stack_t other{.ss_sp = stack, .ss_flags = 0, .ss_size = sizeof stack};
    struct sigaction action {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
    if (sigaltstack(&other, nullptr) != 0 || sigaction(signal, &action, nullptr) != 0) abort();
}

}  // namespace

void cyg_exception_set_handler(uint32_t vector, TrapHandler handler) {
    if (vector < VECTOR_FIRST_TRAP || vector > VECTOR_LAST_TRAP) {
        scheduler_Misuse("a trap's vector is not one of 16 to 26");
    }
    self.handlers[vector] = handler;
    if (self.installed) return;
    self.installed = true;
    for (const int signal : {SIGILL, SIGBUS, SIGFPE, SIGSEGV}) catchSignal(signal, onFault);
}

void cpu_ReadRegisters(TrapRegisters* registers) {
    ucontext_t context;
    if (getcontext(&context) != 0) abort();
    *registers = registersOf(context);
}

const char* traps_Name(uint32_t vector) {
    for (const Trap& trap : traps) {
        if (trap.vector == vector) return trap.name;
    }
    return "failed check";  // by the program itself
}

void traps_WatchForHangs(HangReport* report, unsigned seconds) {
    self.mostSeconds = seconds;
    self.report = report;
    *report = {};
    catchSignal(SIGPROF, onSecond);
    const itimerval everySecond{.it_interval = {1, 0}, .it_value = {1, 0}};
    if (setitimer(ITIMER_PROF, &everySecond, nullptr) != 0) abort();
}
