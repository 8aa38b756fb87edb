// Small events that anybody may listen to.
#pragma once
#include <cstdint>

void radioSvc_InitEvents();
