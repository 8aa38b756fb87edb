#include "sim/board/buttons.h"

#include "sim/board/interruptSources.h"
#include "sim/board/registers.h"

namespace {

constexpr uint32_t SOURCE_BUTTONS = 0x100;
enum : uint32_t { INPUTS_LOW = 0x800001DC, INPUTS_HIGH = 0x800001E0 };

enum : uint32_t {
    TURNED_DOWN = 1u << 15,
    SWITCH_SHIFT = 22,
    SELECTOR_SHIFT = 24,
    ACCESSORY_PRESENT = 1u << 28,
    ACCESSORY_TALK = 1u << 29,
    BLUETOOTH_REQUEST = 1u << 30,
    TURNED_UP = 1u << 31,
};

constinit struct {
    uint32_t inputs;
    uint32_t reported = ~0u;  // what the registers show: no valid reading before the start
    bool reports;
    bool waits;  // for the firmware's acknowledgement
    bool changed;
} self{};

void report() {
    if (!self.reports) return;
    if (self.waits) {
        self.changed = true;
        return;
    }
    self.reported = self.inputs;
    self.waits = true;
    self.changed = false;
    interruptSources_Raise(SOURCE_BUTTONS);
}

void set(uint32_t mask, uint32_t value) {
    const uint32_t inputs = (self.inputs & ~mask) | value;
    if (inputs == self.inputs) return;
    self.inputs = inputs;
    report();
}

void setBit(uint32_t bit, bool on) { set(bit, on ? bit : 0); }

uint32_t read(uint32_t address) {
    return address == INPUTS_LOW ? self.reported & 0xFFFF : self.reported >> 16;
}

void write(uint32_t address, uint32_t) {
    if (address != INPUTS_HIGH || !self.waits) return;
    self.waits = false;
    // A turn past the end is reported once.
    if (self.reported & (TURNED_UP | TURNED_DOWN)) {
        self.inputs &= ~(self.reported & (TURNED_UP | TURNED_DOWN));
        self.changed = true;
    }
    if (self.changed) report();
}

constinit RegisterRange range{INPUTS_LOW, INPUTS_HIGH, read, write};

}  // namespace

void buttons_PowerOn() { registers_Attach(&range); }

void buttons_StartReports() {
    self.reports = true;
    self.waits = false;
    report();
}

void buttons_Press(unsigned button, bool pressed) { setBit(1u << button, pressed); }

void buttons_TurnSelector(unsigned position) {
    const int to = static_cast<int>(position) - 1;
    const int from = static_cast<int>(self.inputs >> SELECTOR_SHIFT & 0xF);
    uint32_t turned = 0;
    if (from - to > static_cast<int>(SELECTOR_POSITIONS / 2)) turned = TURNED_UP;
    if (to - from > static_cast<int>(SELECTOR_POSITIONS / 2)) turned = TURNED_DOWN;
    set(0xFu << SELECTOR_SHIFT, static_cast<uint32_t>(to) << SELECTOR_SHIFT | turned);
}

unsigned buttons_Selector() { return (self.inputs >> SELECTOR_SHIFT & 0xF) + 1; }

void buttons_SetSwitch(unsigned position) {
    set(3u << SWITCH_SHIFT, (position - 1) << SWITCH_SHIFT);
}

void buttons_PlugAccessory(bool in) { setBit(ACCESSORY_PRESENT, in); }
void buttons_Talk(bool on) { setBit(ACCESSORY_TALK, on); }
void buttons_BluetoothRequest(bool on) { setBit(BLUETOOTH_REQUEST, on); }
