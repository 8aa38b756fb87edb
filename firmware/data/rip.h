// The default route, as routers announce it by RIP version 1 (RFC 1058). In the network task.
#pragma once
#include <cstdint>

constexpr uint32_t RIP_NO_ROUTE = 16;  // as a metric

void rip_Start();  // any task

// Calls it now and after every change.
void rip_AddListener(void (*listener)(uint32_t gateway, uint32_t metric));
