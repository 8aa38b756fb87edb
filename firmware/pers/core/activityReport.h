// Tells PERS's modules and the API that somebody uses the radio (actRep_), at most every 750 ms.
// Any task.
#pragma once
#include <cstdint>

void actRep_Start();
void actRep_Report(uint32_t value);  // a later value takes the place of one that waits
void actRep_ReportActivity();
void actRep_OnPeriodOver();
