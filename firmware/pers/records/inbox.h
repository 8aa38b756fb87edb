// Received items: calls, statuses and texts that wait for the user. In the task PERS.
#pragma once
#include <cstdint>

void recQueue_PostAutoClearValue(uint16_t channel, uint16_t scanChannel);
void recQueue_PostPermissionMask(uint32_t mask);
