#include "sim/board/interruptSources.h"

#include "platform/kernel.h"
#include "sim/board/registers.h"
#include "sim/cpu/interruptLines.h"

namespace {

enum : uint32_t { SOURCE_ENABLE = 0x80000190, SOURCE_PENDING = 0x80000194 };

constinit struct {
    uint32_t enabled;
    uint32_t pending;
} self{};

void raiseIfEnabled() {
    if (self.pending & self.enabled) simInterrupt_Raise(VECTOR_SERIAL);
}

uint32_t read(uint32_t address) {
    if (address == SOURCE_ENABLE) return self.enabled;
    const uint32_t pending = self.pending;
    self.pending = 0;
    return pending;
}

void write(uint32_t address, uint32_t value) {
    if (address != SOURCE_ENABLE) return;
    self.enabled = value;
    raiseIfEnabled();
}

constinit RegisterRange range{SOURCE_ENABLE, SOURCE_PENDING, read, write};

}  // namespace

void interruptSources_PowerOn() { registers_Attach(&range); }

void interruptSources_Raise(uint32_t source) {
    self.pending |= source;
    if (self.enabled & source) simInterrupt_Raise(VECTOR_SERIAL);
}
