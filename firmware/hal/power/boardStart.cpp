#include "hal/power/boardStart.h"

#include <cstring>
#include <initializer_list>

#include "hal/board/adc.h"
#include "hal/board/boardPorts.h"
#include "hal/board/fpga.h"
#include "hal/board/gpio.h"
#include "hal/board/ioLine.h"
#include "hal/board/spi.h"
#include "hal/controls/boardInputs.h"
#include "hal/power/supply.h"
#include "hal/serial/serialInterrupt.h"
#include "platform/hw.h"
#include "platform/osBoot.h"
#include "platform/sysErr.h"

namespace {

enum : uint32_t {
    INTERRUPT_MASK = 0x80000090,
    INTERRUPT_CLEAR = 0x8000009C,
    SERIAL_BLOCK_ENABLE = 0x80000190,
    SERIAL_BLOCK_PENDING = 0x80000194,
    CONTROL_PORT = 0x80000198,
};
constexpr uint32_t SERIAL_BLOCK_INTERRUPT = 1u << 12;

constexpr uint32_t CONTROL_PORT_KEPT = 0x68811;
constexpr uint32_t CONTROL_PORT_ON = 0x16000;
constexpr uint32_t CONTROL_PORT_OFF_LAST = 0x20000;

constexpr uint32_t PIN_PERIPHERALS = 11;

constexpr char platformCode[] = "KVPL27";

}  // namespace

void hal_BoardEarlyInit() {
    hw_Write32(CONTROL_PORT, (hw_Read32(CONTROL_PORT) & CONTROL_PORT_KEPT) | CONTROL_PORT_ON);
    hw_Write32(INTERRUPT_MASK, 0);
    hw_Write32(SERIAL_BLOCK_ENABLE, 0);
    hw_Write32(INTERRUPT_CLEAR, SERIAL_BLOCK_INTERRUPT);
    hw_Read32(SERIAL_BLOCK_PENDING);  // which clears it
    hw_Write32(INTERRUPT_MASK, hw_Read32(INTERRUPT_MASK) | SERIAL_BLOCK_INTERRUPT);
    gpio_Init();
    serBlk_DisableSources(SERIAL_SOURCE_GPIO);  // nobody serves them yet
    hal_PowerHoldOn();
    ctrlPort_ClearBits(CONTROL_PORT_OFF_LAST);
}

void hal_BoardPowerDown() {
    ctrlPort_ClearBits(CONTROL_PORT_DSP_RUN | CONTROL_PORT_8);
    gpio_PortBitClear(PIN_PERIPHERALS);
    ioLine_ReleaseOutputs();
    portOut_AllOff();
    fpga_ControlBitsSet();
    ctrlPort_ClearBits(CONTROL_PORT_1);
    supply_Shutdown();
    spi_Shutdown();
}

void hal_PowerHoldOn() { gpio_PortBitClear(GPIO_RELEASE_HOLD); }
void hal_PowerHoldOff() { gpio_PortBitSet(GPIO_RELEASE_HOLD); }

void hal_CheckBootLoaderRequest() {
    if (osTask_BootArgByte() == '^') osTask_RestartToBootLoader();
}

bool hal_SupplyNormal() {
    SupplyClass supplyClass = SUPPLY_NORMAL;
    adc_SupplyClass(&supplyClass);
    return supplyClass == SUPPLY_NORMAL;
}

bool hal_IsIgnitionOff() { return periph_InputTest(INPUT_IGNITION) == INPUT_INACTIVE; }
bool hal_IsPowerGood() { return !hal_IsIgnitionOff() && hal_SupplyNormalStrict(); }
bool hal_MayStart() {
    return hal_IsPowerGood() || (osTask_IsWokenByLine() && hal_SupplyNormalStrict());
}
bool hal_SupplyNormalStrict() {
    for (SupplyClass supplyClass : {SUPPLY_HIGH, SUPPLY_LOW}) {
        adc_SupplyClass(&supplyClass);
        if (supplyClass != SUPPLY_NORMAL) return false;
    }
    return true;
}

void hal_PlatformCode(uint32_t size, char* buffer) {
    if (size == 0) return;
    strncpy(buffer, platformCode, size - 1);
    buffer[size - 1] = '\0';
}

uint32_t hal_PlatformCodeLength(uint32_t size, char* buffer) {
    hal_PlatformCode(size, buffer);
    return size == 0 ? 0 : static_cast<uint32_t>(strlen(buffer));
}

int16_t hal_ScaleSensorReading(uint16_t raw, uint16_t reference) {
    const int32_t scaled = (raw - reference - 19) * 26'843 / 32'768;
    if (scaled != static_cast<int16_t>(scaled)) sysErr_Record(142, raw, reference);
    return static_cast<int16_t>(scaled);
}

bool hal_HasSideKeys() { return false; }
