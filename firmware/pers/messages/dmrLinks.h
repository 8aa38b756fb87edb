// Remote monitor, telephone call and location bearer of DMR channels. In the task PERS.
#pragma once
#include <cstdint>

void locBearer_OnProfile(uint16_t profile);
void locBearer_Stop();
