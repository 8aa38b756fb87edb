// Keeps the hardware watchdog quiet while the radio works: WDOG pings the other tasks in turn and
// stops the radio for one that doesn't answer.
#pragma once

void wdog_ReloadHardwareWatchdog();  // any context
void wdog_Init();
void wdog_Loop();
