// Ways to send on a channel. In the task PERS.
#pragma once
#include <cstdint>

void persMsgOpt_Publish(uint16_t profile);
void persMsgOpt_PublishForChannel(uint16_t channel, uint32_t option);
