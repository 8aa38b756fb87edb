#include "hal/controls/leds.h"

#include "hal/board/boardPorts.h"
#include "hal/controls/volume.h"
#include "hal/power/battery.h"
#include "platform/osTask.h"

namespace {

constexpr uint32_t TICK_MS = 50;

struct Led {
    uint32_t id;
    void (*set)(bool on);
    bool on;  // or blinking
    bool changed;
    bool lit;
    uint32_t litTicks;
    uint32_t darkTicks;      // 0: steady
    uint32_t leftTicks;      // of the present half
    uint32_t durationTicks;  // until it goes out by itself; 0: it doesn't
};

constinit struct {
    bool initialised;
    Led leds[2] = {
        {.id = 7, .set = portOut_IndicatorA, .changed = true},
        {.id = 8, .set = portOut_IndicatorB, .changed = true},
    };
} self{};

Led* find(uint32_t id) {
    for (Led& led : self.leds) {
        if (led.id == id) return &led;
    }
    return nullptr;
}

uint32_t ticksOf(uint32_t ms) { return (ms + TICK_MS - 1) / TICK_MS; }

void set(uint32_t id, bool on) {
    Led* led = find(id);
    if (led == nullptr) return;
    led->on = on;
    led->set(on);
}

void startHalf(Led& led, bool lit) {
    led.lit = lit;
    led.leftTicks = lit ? led.litTicks : led.darkTicks;
    led.set(lit);
}

void step(Led& led) {
    if (led.changed) {
        led.changed = false;
        if (led.on) {
            startHalf(led, true);
        } else {
            led.set(false);
        }
        return;
    }
    if (!led.on) return;
    if (led.durationTicks != 0 && --led.durationTicks == 0) {
        led.on = false;
        led.set(false);
    } else if (led.darkTicks != 0 && --led.leftTicks == 0) {
        startHalf(led, !led.lit);
    }
}

bool hasExternalSupply(uint32_t) { return false; }

}  // namespace

void pind_Init() {
    led_Init();
    knob_Sample();
    batt_Init({.preRead = nullptr, .externalSupply = hasExternalSupply});
}

void pind_Loop() {
    for (;;) {
        knob_Sample();
        for (Led& led : self.leds) step(led);
        batt_Evaluate();
        osTask_SleepMs(TICK_MS);
    }
}

void led_Init() {
    portOut_BacklightOff();
    if (self.initialised) return;
    self.initialised = true;
    for (Led& led : self.leds) led.set(false);
}

void led_On(uint32_t id) { set(id, true); }
void led_Off(uint32_t id) { set(id, false); }

void led_Blink(uint32_t id, bool on, uint32_t litMs, uint32_t darkMs, uint32_t durationMs) {
    Led* led = find(id);
    if (led == nullptr) return;
    led->on = on;
    if (on) {
        led->litTicks = litMs == 0 ? 1 : ticksOf(litMs);
        led->darkTicks = ticksOf(darkMs);
        led->durationTicks = ticksOf(durationMs);
    }
    led->changed = true;
}

bool led_IsOn(uint32_t id) {
    const Led* led = find(id);
    return led != nullptr && led->on;
}
