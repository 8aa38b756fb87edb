// What goes with an over by itself: the radio's identity (ANI; alertReq_) and a tone at its end
// (kind10Req_). And kill and revive by MDC1200 (remoteKill_). In the task PERS.
#pragma once
#include <cstdint>

struct ReceivedCallRecord;

void alertReq_Init();
void alertReq_LoadProfile(uint16_t profile);
void alertReq_StopHold();  // the identity may be sent again at once
// Types 0 to 2, those of the keys, need a setting of the channel; 3 is that of an emergency. False,
// with CHANNEL_USER_NONE: not sent.
bool alertReq_Send(uint32_t alertType, bool behindSpeech, uint8_t* user, uint16_t channel);

void kind10Req_ClearFlag();
void kind10Req_LoadFlag(uint16_t profile);
bool kind10Req_Send(uint32_t alertType, uint8_t* user);

void remoteKill_OnCommand(const ReceivedCallRecord& command);
