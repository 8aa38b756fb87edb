// May received audio be heard?
#pragma once
#include <cstdint>

void rxUnmute_AddListener(void (*listener)(uint32_t verdict));  // any task; 1: it is heard
