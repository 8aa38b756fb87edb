// Alerts, remote disabling and the end signal of a transmission. In the task PERS.
#pragma once
#include <cstdint>

void alertReq_Init();
void alertReq_LoadProfile(uint16_t profile);
// Types 0 to 2 need a setting of the channel. False, with CHANNEL_USER_NONE: not sent.
bool alertReq_Send(uint32_t alertType, bool behindSpeech, uint8_t* user, uint16_t channel);

void kind10Req_ClearFlag();
void kind10Req_LoadFlag(uint16_t profile);
bool kind10Req_Send(uint32_t alertType, uint8_t* user);
