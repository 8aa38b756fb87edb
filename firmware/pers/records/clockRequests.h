// The clock and its time zone. In the task PERS.
#pragma once
#include <cstdint>

void pers_NoteClockShownByChannel(uint16_t entry);
