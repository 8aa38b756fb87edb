// The three UARTs as byte streams, with flow control, callbacks and blocking calls.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

void hal_InitUartPorts();
// False: the port is open already.
[[nodiscard]] bool uart_OpenDevice(uint32_t port, DeviceObject** device, uintptr_t context);
// For the next change to FLOW_CONTROL_RTS_CTS; IO_LINE_NONE (ioLine.h) at start.
void uart_SetFlowLines(uint32_t ctsLine, uint32_t rtsLine);
