// The host's error signals as the processor's traps, and its registers as a crash record keeps
// them.
#include <signal.h>
#include <ucontext.h>

#include <algorithm>
#include <cstdint>

#include "platform/cpu.h"
#include "platform/kernel.h"

namespace {

using TrapHandler = void (*)(uint32_t vector, const TrapRegisters& registers);

constexpr uint32_t FIRST_VECTOR = 16;
constexpr uint32_t VECTORS = 11;

struct TrapSignal {
    int signal;
    uint32_t vector;
};
constexpr TrapSignal trapSignals[] = {{SIGILL, 18}, {SIGBUS, 23}, {SIGFPE, 24}, {SIGSEGV, 25}};

constinit struct {
    TrapHandler handlers[VECTORS];
    bool listening;
    alignas(16) uint8_t stack[256 * 1024];  // the trapped thread may have none left
} self{};

TrapRegisters registersOf(const ucontext_t& context) {
    TrapRegisters out{};
#if defined(__powerpc__)
    const auto& registers = context.uc_mcontext.uc_regs->gregs;
    std::copy_n(registers, 8, out.global);
    std::copy_n(registers + 8, 8, out.out);
    std::copy_n(registers + 16, 8, out.general);
    std::copy_n(registers + 24, 8, out.in);
    out.pc = registers[32];
    out.status = registers[33];
    out.frame = registers[1];
#else
    constexpr int general[] = {REG_RAX, REG_RBX, REG_RCX, REG_RDX,
                               REG_RSI, REG_RDI, REG_RBP, REG_RSP};
    const auto& registers = context.uc_mcontext.gregs;
    for (int i = 0; i < 8; i++) {
        out.general[i] = static_cast<uint32_t>(registers[general[i]]);
        out.in[i] = static_cast<uint32_t>(registers[REG_R8 + i]);
    }
    out.pc = static_cast<uint32_t>(registers[REG_RIP]);
    out.status = static_cast<uint32_t>(registers[REG_EFL]);
    out.frame = static_cast<uintptr_t>(registers[REG_RBP]);
#endif
    return out;
}

void onSignal(int signal, siginfo_t*, void* context) {
    const TrapSignal* trap = std::find_if(std::begin(trapSignals), std::end(trapSignals),
                                          [=](const TrapSignal& t) { return t.signal == signal; });
    const TrapHandler handler = self.handlers[trap->vector - FIRST_VECTOR];
    if (handler) handler(trap->vector, registersOf(*static_cast<ucontext_t*>(context)));
    ::signal(signal, SIG_DFL);  // comes again, and ends the process
}

void listen() {
    stack_t stack{.ss_sp = self.stack, .ss_size = sizeof self.stack};
    sigaltstack(&stack, nullptr);
    struct sigaction action {};
    action.sa_sigaction = onSignal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (const TrapSignal& trap : trapSignals) sigaction(trap.signal, &action, nullptr);
}

}  // namespace

void cyg_exception_set_handler(uint32_t vector, TrapHandler handler) {
    self.handlers[vector - FIRST_VECTOR] = handler;
    if (!self.listening) listen();
    self.listening = true;
}

void cpu_ReadRegisters(TrapRegisters* registers) {
    ucontext_t context;
    getcontext(&context);
    *registers = registersOf(context);
}
