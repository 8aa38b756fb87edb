// Status messages, and calls by their type. In the task PERS.
#pragma once
#include <cstdint>

void sigCall_SetCurrentType(uint32_t callType);
