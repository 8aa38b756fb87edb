// What the radio sends with an over by itself: its identity (ANI; alertReq_) and a tone at the end
// (kind10Req_). Also: it obeys kill and revive of MDC1200 (remoteKill_). In the task PERS.
#pragma once
#include "pers/interface/keyMessages.h"
#include "storage/config/channelNumbers.h"

struct ReceivedCallRecord;

void alertReq_Init();
void alertReq_LoadProfile(uint16_t profile);
void alertReq_StopHold();  // the identity may be sent again at once
// With a talk key, the channel's settings must allow it; TALK_KEY_NONE is an emergency. False, with
// CHANNEL_USER_NONE: not sent.
bool alertReq_Send(TalkKey key, bool behindSpeech, uint8_t* user, ChannelEntry channel);

// The call for help by tones, in place of an identity.
bool alertReq_SendCallForHelp(uint8_t* user, ChannelEntry channel);

void kind10Req_ClearFlag();
void kind10Req_LoadFlag(uint16_t profile);
bool kind10Req_Send(TalkKey key, uint8_t* user);

void remoteKill_OnCommand(const ReceivedCallRecord& command);
