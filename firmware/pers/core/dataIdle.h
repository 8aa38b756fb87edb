// Tells when a data connection has been idle for long.
#pragma once
#include <cstdint>

void dataIdle_Init();
