// Recorded announcements in the numbered slots of the DSP, for one user at a time.
#pragma once
#include <cstdint>

using VoiceSlotOwner = void (*)(uint16_t code, uint16_t value);  // hears what the DSP answers

// Any task.
[[nodiscard]] bool va_Claim(VoiceSlotOwner owner);  // false: somebody else has them
void va_Release(VoiceSlotOwner owner);
bool va_IsOwner(VoiceSlotOwner owner);
uint16_t va_GetSlotCount();
