// Ways to send on a channel. In the task PERS.
#pragma once
#include <cstdint>

void persMsgOpt_Publish(uint16_t profile);
