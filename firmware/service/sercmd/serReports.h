// What the radio tells a serial port unasked. In the task PERS.
#pragma once
#include "pers/core/serialReports.h"

void serCmd_PostProgressEvent(SerProgress progress, uint32_t value);
