// LEDs, steady or blinking. PERIODIC_INDICATOR steps them every 50 ms.
#pragma once
#include <cstdint>

void pind_Init();
void pind_Loop();

void led_Init();
void led_On(uint32_t id);
void led_Off(uint32_t id);
// darkMs 0: steady; durationMs 0: until led_Off.
void led_Blink(uint32_t id, bool on, uint32_t litMs, uint32_t darkMs, uint32_t durationMs);
bool led_IsOn(uint32_t id);
