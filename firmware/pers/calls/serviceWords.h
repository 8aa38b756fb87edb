// What a status makes the radio do (persona_): switch outputs, stun, kill, revive. And which status
// ("level") goes with the radio's own selective calls. In the task PERS.
#pragma once
#include "cp/task/stunKill.h"
#include "pers/calls/callRecords.h"
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"

void persona_Reset();

// The channel's record of table selectiveCall. False, with PARAM_NO_RECORD: it has none.
bool persona_GetDigitalProfile(ChannelEntry channel, uint16_t* calls);

// --- What is received

void persona_OnServiceWord(ChannelEntry channel, ServiceWord word);

struct ObeyedStatus {  // of DMR
    ChannelEntry channel;
    uint16_t action;  // as table status has it
    uint16_t status;
    uint32_t source;
    bool toGroup;
};
void persona_OnStatusReceived(const ObeyedStatus& status);

void persona_SetStunKill(StunKillState state);

// --- Levels: 0 to 99, or CALL_LEVEL_NONE

// Gives the item the level that its record asks for.
LevelCheck persona_ResolveLevel(ChannelEntry channel, uint8_t callerLevel, SignallingItem* item);
uint8_t persona_LevelOfWord(ChannelEntry channel, ServiceWord word);
bool persona_IsWordKindAllowed(ChannelEntry channel,
                               uint8_t level);  // it makes a radio do something

// The user's own, which outlives restarts.
uint8_t persona_ReadItem47(ChannelEntry channel);
bool persona_RequestLevel(ChannelEntry channel, uint8_t level);  // false: it has a special meaning
void persona_AnswerLevelRequest(bool stored);
void persona_StoreLevelIfEnabled(ChannelEntry channel, uint8_t level, SignallingItemKind itemKind);

// In place of the user's: that of an emergency, and in a reply that of the word just obeyed.
void persona_SetOverrideWord(ServiceWord word);
void persona_ClearOverrideWord(ServiceWord word);  // if it is this one
void persona_ClearCurrentWord();

bool serviceWords_HandleMessage(const TaskMessageBody& body);
