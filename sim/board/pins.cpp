#include "sim/board/pins.h"

#include "sim/board/interruptSources.h"
#include "sim/board/registers.h"

namespace {

constexpr uint32_t SOURCE_PINS = 0x20;
constexpr uint32_t CONTROL_PORT = 0x80000198;
constexpr uint32_t CONTROL_INPUTS = 1u << 4 | 1u << 11 | 1u << 15;

struct Group {
    uint32_t base;  // its registers: interrupt enable, data, direction, pending
    uint16_t level;
    uint16_t driven;
    uint16_t enabled;
    uint16_t direction;
    uint16_t pending;
};

constinit struct {
    Group groups[4] = {
        {.base = 0x80000180, .level = 1u << 2 | 1u << 5},  // ignition on; nothing plugged in
        {.base = 0x80000150},
        {.base = 0x80000170},
        {.base = 0x80000160},
    };
    uint32_t controlPort;
    void (*changed)(uint32_t before, uint32_t now);
} self{};

Group& groupAt(uint32_t address) {
    for (Group& group : self.groups) {
        if (group.base == (address & ~0xFu)) return group;
    }
    __builtin_unreachable();
}

uint32_t readPins(uint32_t address) {
    Group& group = groupAt(address);
    switch (address & 0xF) {
        case 0x0:
            return group.enabled;
        case 0x4:
            return (group.level & ~group.direction) | (group.driven & group.direction);
        case 0x8:
            return group.direction;
    }
    const uint16_t pending = group.pending;
    group.pending = 0;
    return pending;
}

void writePins(uint32_t address, uint32_t value) {
    Group& group = groupAt(address);
    const uint16_t pins = static_cast<uint16_t>(value);
    switch (address & 0xF) {
        case 0x0:
            group.enabled = pins;
            break;
        case 0x4:
            group.driven = pins;
            break;
        case 0x8:
            group.direction = pins;
            break;
    }
}

uint32_t readControlPort(uint32_t) { return self.controlPort; }

void writeControlPort(uint32_t, uint32_t value) {
    const uint32_t before = self.controlPort;
    self.controlPort = (before & CONTROL_INPUTS) | (value & ~CONTROL_INPUTS);
    if (self.changed != nullptr) self.changed(before, self.controlPort);
}

constinit RegisterRange ranges[] = {
    {0x80000150, 0x8000018C, readPins, writePins},
    {CONTROL_PORT, CONTROL_PORT, readControlPort, writeControlPort},
};

}  // namespace

void pins_PowerOn() {
    for (RegisterRange& range : ranges) registers_Attach(&range);
}

void pins_SetLevel(uint32_t pin, bool high) {
    Group& group = self.groups[pin / 16];
    const uint16_t bit = static_cast<uint16_t>(1u << pin % 16);
    if (((group.level & bit) != 0) == high) return;
    group.level ^= bit;
    group.pending |= bit;
    if (group.enabled & bit) interruptSources_Raise(SOURCE_PINS);
}

bool pins_Level(uint32_t pin) { return self.groups[pin / 16].level >> pin % 16 & 1; }
bool pins_Driven(uint32_t pin) { return self.groups[pin / 16].driven >> pin % 16 & 1; }
bool pins_Shown(uint32_t pin) {
    return self.groups[pin / 16].direction >> pin % 16 & 1 ? pins_Driven(pin) : pins_Level(pin);
}

uint32_t pins_ControlPort() { return self.controlPort; }

void pins_SetControlInput(uint32_t bit, bool high) {
    self.controlPort = (self.controlPort & ~(1u << bit)) | (high ? 1u << bit : 0);
}

void pins_WatchControlPort(void (*changed)(uint32_t, uint32_t)) { self.changed = changed; }
