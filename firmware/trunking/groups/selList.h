// The talk groups that the radio listens to.
#pragma once
#include <cstdint>

bool selList_GetAllEntriesActive();
void selList_SetAllEntriesActive(bool on, uint8_t isToBeShown, bool republish);
