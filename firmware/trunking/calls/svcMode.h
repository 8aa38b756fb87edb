// The service mode of a trunked radio, and what limits it.
#pragma once
#include <cstdint>

void svcFlag_Set2(bool on, bool quietly);  // the user only listens
bool svcFlag_IsAnySet();
