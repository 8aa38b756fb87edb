// What the event records hold. Any task; without room or place for a record nothing is written.
#pragma once
#include <cstdint>

void smlog_WriteDiagnostics(uint8_t event);
