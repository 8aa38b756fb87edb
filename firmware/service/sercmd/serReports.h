// What the radio tells a serial port unasked. In the task PERS.
#pragma once
#include <cstdint>

enum SerProgress : uint8_t { PROGRESS_STARTED = 0x1F };
void serCmd_PostProgressEvent(SerProgress progress, uint32_t value);
