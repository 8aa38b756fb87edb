// Who calls whom on a conventional DMR channel.
#pragma once
#include <cstdint>

void dmrConv_SetSignalListener(void (*listener)(int16_t level, bool valid));
