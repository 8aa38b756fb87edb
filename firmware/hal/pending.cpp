#include "hal/controls/accessory.h"
#include "hal/controls/ioLoHp.h"
#include "hal/controls/leds.h"
#include "hal/controls/volume.h"
#include "hal/power/boardStart.h"
#include "hal/power/ioHi.h"
#include "hal/serial/serialChannels.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"

uint8_t acc_SlotValue(AccessorySlot) { return 0; }
uint8_t acc_SetSlotCallback(AccessorySlot, void (*)(uint32_t)) { return 0; }
void hal_CheckBootLoaderRequest() {}
void hal_InitUartPorts() {}
void hal_InstallSerialInterrupts() {}
void serBlk_EnableSources(uint16_t) {}
void serBlk_DisableSources(uint16_t) {}
void serBlk_SetService(SerialBlockSource, void (*)()) {}
bool hal_SupplyNormalStrict() { return true; }
void hal_TaskInit() {}
void hal_HandleMessage(const TaskMessageBody&) {}
void ioHi_Init() {}
void ioHi_HandleMessage(const TaskMessageBody&) {}
void ioLoHp_Init() {}
void ioLoHp_Loop() {}
void periph_InitChannels() {}
void pind_Init() {}
void pind_Loop() {}
