// Talk-around, channels held by others, and the positions that a channel reports. In the task PERS.
#pragma once
#include <cstdint>

void persRxOverride_Reset();
void persRxOverride_Reapply();
enum TalkAroundBlock : uint8_t { TALK_AROUND_POSSIBLE, TALK_AROUND_USELESS, TALK_AROUND_SCANS };
void persRxOverride_OnBlockChange(TalkAroundBlock block);
void persRxOverride_Start(uint32_t requestKind, uint16_t channel);
void persRxOverride_Stop(uint16_t channel);
void persRxOverride_Resend();
bool persRxOverride_IsOnFor(uint16_t channel);

void persLoc_ApplyChannelProfile(uint16_t profile, uint8_t mode);
void persLoc_NoteChange(bool scans, uint16_t target);
