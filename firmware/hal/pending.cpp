#include "hal/serial/serialChannels.h"
#include "hal/serial/uart.h"

void hal_InitUartPorts() {}
void periph_InitChannels() {}
uint32_t periph_MapType(uint32_t) { return SERIAL_CHANNEL_NONE; }
void periph_PostToLowLatency(uint32_t, SerialOwner, const SerialOwnerOps*) {}
