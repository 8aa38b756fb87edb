// The man-down detector (tilt_): tells PERS when the radio rests, or lies. IO_LO_HP samples it.
#pragma once
#include "hal/controls/halMessages.h"

void tilt_Configure(const IoHiMotionConfig& message);  // in IO_HI
void tilt_Step();                                      // every 50 ms
