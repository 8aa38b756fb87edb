// The default route, as routers announce it.
#pragma once
#include <cstdint>

void rip_Start();

// Calls it now and after every change; a metric of 16: there is none.
void rip_AddListener(void (*listener)(uint32_t gateway, uint32_t metric));
