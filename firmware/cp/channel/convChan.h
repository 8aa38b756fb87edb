// Conventional channels: their records, the change from one to another, and what the user has
// changed in them. A channel is a record of the personality's table "channel". In the CP task.
#pragma once
#include "cp/channel/convContext.h"
#include "cp/channel/signallingMode.h"

constexpr uint16_t CHANNEL_NONE = 0xFFFF;

struct ChannelRequester {
    void (*entered)();
    bool (*release)(void (*released)());  // false: released comes later
};

void convChan_Init();
void convChan_Select(uint16_t channel, bool talkAround);  // CHANNEL_NONE: leaves the present one
ContextAnswer convChan_RequestChange(uint16_t channel, bool talkAround,
                                     const ChannelRequester* requester);

uint16_t convChan_CurrentFreqRecord();
uint16_t convChan_CurrentProfile();
uint32_t convChan_CurrentTxFrequency();
SignallingMode convChan_CurrentKind();

// Talk-around: transmits where the radio receives, with the tone that it waits for.
struct TalkAroundResult {
    uint32_t refused;
    uint16_t channel;
    uint16_t profile;
    SubSigChannel subAudible;
};
void convChan_PostTalkAround(bool off, void (*done)(const TalkAroundResult& result));  // any task

// Sub-audible signalling that the user has chosen for a channel; outlives restarts.
struct SignallingOverride {
    uint16_t channel;
    uint16_t txType;
    uint16_t txCode;
    uint16_t rxType;
    uint16_t rxCode;
};
bool convChan_FindOverride(uint16_t channel, SignallingOverride* found);         // may be null
bool convChan_StoreOverride(uint16_t channel, const SignallingOverride& entry);  // false: no room
bool convChan_RemoveOverride(uint16_t channel);
void convChan_ResetOverrides();
void convChan_EmptyCache();  // the personality has changed

// CP_MSG_RF_STEP_DONE, which waits for others while a scan steps from channel to channel.
void convChan_OnPauseMsg(uint8_t step);

bool convChan_HandleMessage(const TaskMessageBody& body);
