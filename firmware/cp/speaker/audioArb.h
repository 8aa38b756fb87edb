// Which source has the audio.
#pragma once
#include <cstdint>

// Hears of each change: whether anybody is heard.
void audioArb_AddListener(void (*listener)(bool active));
