// Restarts the radio, without a word, when nobody reloads it in time.
#pragma once

void watchdogTimer_PowerOn();
void watchdogTimer_Start();  // as the processor's reset does; until then reloads have no effect
