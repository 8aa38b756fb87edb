#include "sim/board/registers.h"

#include "platform/hw.h"
#include "platform/sysErr.h"
#include "sim/cpu/clock.h"

namespace {

constinit struct {
    RegisterRange* ranges;
    void (*trace)(bool write, uint32_t address, uint32_t value);
} self{};

// An address that nothing answers stops the radio, as a bus error would.
RegisterRange* find(uint32_t address) {
    for (RegisterRange* range = self.ranges; range != nullptr; range = range->next) {
        if (address >= range->first && address <= range->last) return range;
    }
    sysErr_FatalStop(address, 0);
}

}  // namespace

void registers_Attach(RegisterRange* range) {
    range->next = self.ranges;
    self.ranges = range;
}

void registers_Trace(void (*trace)(bool, uint32_t, uint32_t)) { self.trace = trace; }

uint32_t hw_Read32(uint32_t address) {
    simClock_Spend(1);
    const uint32_t value = find(address)->read(address);
    if (self.trace != nullptr) self.trace(false, address, value);
    return value;
}

void hw_Write32(uint32_t address, uint32_t value) {
    if (self.trace != nullptr) self.trace(true, address, value);
    find(address)->write(address, value);
    simClock_Spend(1);
}
