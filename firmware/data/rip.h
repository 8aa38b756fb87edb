// The default route, as routers announce it.
#pragma once
#include <cstdint>

void rip_Start();
