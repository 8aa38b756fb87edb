// Small events that anybody may listen to.
#pragma once
#include <cstdint>

void radioSvc_InitEvents();
void radioSvc_BroadcastEvent(uint32_t event);
