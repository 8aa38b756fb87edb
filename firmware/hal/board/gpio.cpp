#include "hal/board/gpio.h"

#include "hal/board/ioLine.h"
#include "hal/serial/serialInterrupt.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osTask.h"

namespace {

constexpr uint32_t PINS_IN_GROUP = 16;
constexpr uint32_t PIN_COUNT = 64;
constexpr uint32_t CONTROL_PORT = 0x80000198;
constexpr uint32_t READ_AT_START = 0x80000118;
constexpr uint32_t VOICE_CODEC_START_MS = 21;

// The registers can't be read back: each has a shadow.
struct PinGroup {
    uint32_t data;  // written: what is driven; read: the levels outside
    uint32_t pending;
    uint32_t enable;
    uint32_t direction;
    uint16_t output;
    uint16_t enabled;
    uint16_t outputs;
};

constinit struct {
    PinGroup groups[4] = {
        {0x80000184, 0x8000018C, 0x80000180, 0x80000188, 0x0040, 0, 0},
        {0x80000154, 0x8000015C, 0x80000150, 0x80000158, 0x0001, 0, 0},
        {0x80000174, 0x8000017C, 0x80000170, 0x80000178, 0x0000, 0, 0},
        {0x80000164, 0x8000016C, 0x80000160, 0x80000168, 0x007F, 0, 0},
    };
    bool voiceCodecStarted;
} self{};

void change(uint32_t pin, uint32_t PinGroup::*address, uint16_t PinGroup::*shadow, bool on) {
    if (pin >= PIN_COUNT) return;
    PinGroup& group = self.groups[pin / PINS_IN_GROUP];
    const uint16_t bit = static_cast<uint16_t>(1u << pin % PINS_IN_GROUP);
    const InterruptLock lock;
    group.*shadow = static_cast<uint16_t>(on ? group.*shadow | bit : group.*shadow & ~bit);
    hw_Write32(group.*address, group.*shadow);
}

}  // namespace

void gpio_Init() {
    ioLine_RestoreOutputs(0);
    serBlk_DisableSources(SERIAL_SOURCE_GPIO);
    for (const PinGroup& group : self.groups) {
        hw_Write32(group.data, group.output);
        hw_Write32(group.enable, group.enabled);
        hw_Write32(group.direction, group.outputs);
        hw_Read32(group.pending);
    }
    ctrlPort_SetBits(CONTROL_PORT_1);
    hw_Read32(READ_AT_START);
    serBlk_SetService(SERIAL_SOURCE_GPIO, gpio_IrqDsr);
    serBlk_EnableSources(SERIAL_SOURCE_GPIO);
}

void gpio_PortBitSet(uint32_t pin) { change(pin, &PinGroup::data, &PinGroup::output, true); }
void gpio_PortBitClear(uint32_t pin) { change(pin, &PinGroup::data, &PinGroup::output, false); }

bool gpio_PinRead(uint32_t pin) {
    if (pin >= PIN_COUNT) return false;
    return hw_Read32(self.groups[pin / PINS_IN_GROUP].data) >> pin % PINS_IN_GROUP & 1;
}

bool gpio_OutputLatchRead(uint32_t pin) {
    if (pin >= PIN_COUNT) return false;
    return self.groups[pin / PINS_IN_GROUP].output >> pin % PINS_IN_GROUP & 1;
}

void gpio_PinIrqEnable(uint32_t pin, bool on) {
    change(pin, &PinGroup::enable, &PinGroup::enabled, on);
}

void gpio_PinDirection(uint32_t pin, bool output) {
    change(pin, &PinGroup::direction, &PinGroup::outputs, output);
}

void gpio_IrqDsr() {
    uint16_t pending[4];
    for (uint32_t i = 0; i < 4; i++) {
        const PinGroup& group = self.groups[i];
        pending[i] = static_cast<uint16_t>(hw_Read32(group.pending)) & group.enabled;
    }
    ioLine_OnPinsChanged(pending);
}

void gpio_VoiceCodecOnce() {
    if (self.voiceCodecStarted) return;
    self.voiceCodecStarted = true;
    gpio_PortBitClear(GPIO_VOICE_CODEC_OFF);
    osTask_SleepMs(VOICE_CODEC_START_MS);
}

void ctrlPort_SetBits(uint32_t mask) {
    const InterruptLock lock;
    hw_Write32(CONTROL_PORT, hw_Read32(CONTROL_PORT) | mask);
}

void ctrlPort_ClearBits(uint32_t mask) {
    const InterruptLock lock;
    hw_Write32(CONTROL_PORT, hw_Read32(CONTROL_PORT) & ~mask);
}

bool ctrlPort_IsSet(ControlPortBit bit) { return hw_Read32(CONTROL_PORT) & bit; }
