#include "hal/board/boardId.h"
#include "hal/board/spi.h"
#include "hal/controls/boardInputs.h"
#include "hal/controls/ioLoHp.h"
#include "hal/controls/leds.h"
#include "hal/controls/volume.h"
#include "hal/power/boardStart.h"
#include "hal/power/ioHi.h"
#include "hal/power/supply.h"
#include "hal/power/watchdog.h"
#include "hal/serial/serialChannels.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"

void hal_CheckBootLoaderRequest() {}
uint32_t hal_HardwareVariant() { return 0; }
void hal_InitUartPorts() {}
void hal_InstallSerialInterrupts() {}
bool hal_SupplyNormalStrict() { return true; }
void hal_TaskInit() {}
void hal_HandleMessage(const TaskMessageBody&) {}
void ioHi_Init() {}
void ioHi_HandleMessage(const TaskMessageBody&) {}
void ioLoHp_Init() {}
void ioLoHp_Loop() {}
void periph_InitChannels() {}
InputState periph_InputTest(uint32_t) { return INPUT_UNWIRED; }
void pind_Init() {}
void pind_Loop() {}
void spi_Init() {}
void supply_Init() {}
void wdog_Init() {}
void wdog_Loop() {}
void wdog_ReloadHardwareWatchdog() {}
