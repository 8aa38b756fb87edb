// Status messages, and calls by their type. In the task PERS.
#pragma once
#include <cstdint>

void sigCall_SetCurrentType(uint32_t callType);

// The unit that has been asked to open its microphone: its call is none that can be missed.
bool sigCall_IsMarkedId(uint32_t unit);
void sigCall_SetMarkedId(bool marked, uint32_t unit);
