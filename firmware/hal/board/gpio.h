// GPIO: the processor's 64 pins, and its control port (ctrlPort_). Driving and sensing are apart.
#pragma once
#include <cstdint>

enum GpioPin : uint32_t {
    GPIO_RF_SWITCH = 2,  // sensed: the ignition, I/O line 0
    GPIO_SWITCHED_SUPPLY = 3,
    GPIO_VOICE_CODEC_OFF = 5,  // sensed: the accessory's input, I/O line 4
    GPIO_RELEASE_HOLD = 10,    // set: the radio no longer holds its own supply
    GPIO_NONE = 64,            // this and everything above: not wired
};

void gpio_Init();
void gpio_PortBitSet(uint32_t pin);
void gpio_PortBitClear(uint32_t pin);
bool gpio_PinRead(uint32_t pin);          // the level outside
bool gpio_OutputLatchRead(uint32_t pin);  // what was last driven

void gpio_IrqDsr();  // after an edge at a pin whose interrupt is enabled
void gpio_PinIrqEnable(uint32_t pin, bool on);
void gpio_PinDirection(uint32_t pin, bool output);

void gpio_VoiceCodecOnce();  // on, at the first call only, with the time it needs

enum ControlPortBit : uint32_t {
    CONTROL_PORT_1 = 1u << 1,
    CONTROL_PORT_INPUT_4 = 1u << 4,
    CONTROL_PORT_8 = 1u << 8,
    CONTROL_PORT_DSP_RUN = 1u << 9,  // clear: holds the DSP in reset
    CONTROL_PORT_UART_CHANNEL = 1u << 11,
    CONTROL_PORT_BLUETOOTH = 1u << 12,
    CONTROL_PORT_MMI_RUN = 1u << 13,
    CONTROL_PORT_BLUETOOTH_CLOCK = 1u << 14,
    CONTROL_PORT_IMAGE_BANK = 1u << 15,
};
void ctrlPort_SetBits(uint32_t mask);
void ctrlPort_ClearBits(uint32_t mask);
bool ctrlPort_IsSet(ControlPortBit bit);
