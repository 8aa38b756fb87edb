// For tests of drivers whose chips share the serial block's interrupt, while nothing else serves
// it.
#pragma once
#include <cstdint>

// The service runs after each interrupt of its source, which is enabled from now on.
void sharedInterrupt_Serve(uint32_t source, void (*service)());
