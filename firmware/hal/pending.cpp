#include "hal/serial/serialChannels.h"
#include "hal/serial/uart.h"

void hal_InitUartPorts() {}
void periph_InitChannels() {}
