// Images as they lie in the flash chips: an identification, then segments with their sums.
#pragma once
#include <cstdint>

struct ImageLayout {
    uint32_t address;  // that its own addresses count from
    uint32_t header;   // where the identification stands; the rest are offsets too
    uint32_t first;    // of the part that has a sum
    uint32_t size;     // of that part, whole words
};

// Identifies the image by its version: nine characters, '_' and the number.
void images_Seal(uint8_t* image, const ImageLayout& layout, const char* version);

// Both write to the parallel flash. The simulated DSP takes any program.
void images_WriteDsp(uint8_t* nor);

constexpr uint32_t KILLED_STATE_CONTROL = 0x3FFC;
void images_ArmKilledState(uint8_t* nor);  // the radio can be killed, and isn't
