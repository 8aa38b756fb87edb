#include "sim/board/sharedInterrupt.h"

#include "platform/hw.h"
#include "platform/kernel.h"

namespace {

enum : uint32_t { SOURCE_ENABLE = 0x80000190, SOURCE_PENDING = 0x80000194 };

constinit struct {
    void (*services[16])();
    uint32_t enabled;
    uint32_t pending;
    KernelInterrupt interrupt;
} self{};

uint32_t onInterrupt(uint32_t, uintptr_t) {
    self.pending |= hw_Read32(SOURCE_PENDING);
    return CYG_ISR_HANDLED | CYG_ISR_CALL_DSR;
}

void serve(uint32_t, uint32_t, uintptr_t) {
    const uint32_t pending = self.pending & self.enabled;
    self.pending = 0;
    for (unsigned source = 0; source < 16; source++) {
        if (pending >> source & 1) self.services[source]();
    }
}

}  // namespace

void sharedInterrupt_Serve(uint32_t source, void (*service)()) {
    self.services[__builtin_ctz(source)] = service;
    self.enabled |= source;
    if (self.interrupt.isr == nullptr) {
        cyg_interrupt_create(VECTOR_SERIAL, 0, onInterrupt, serve, &self.interrupt);
        cyg_interrupt_attach(&self.interrupt);
        cyg_interrupt_unmask(VECTOR_SERIAL);
    }
    hw_Write32(SOURCE_ENABLE, self.enabled);
}
