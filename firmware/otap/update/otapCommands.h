// Activates and rolls back what was transferred.
#pragma once
#include <cstdint>

void otap_RunOperation(uint32_t code);  // in FS_CLIENT
