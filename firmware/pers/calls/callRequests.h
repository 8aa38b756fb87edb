// The ways to ask for a call (callReq_), one item of signalling each. A level is the status that
// the call carries, where its definition leaves that to the caller. In the task PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"

struct CallRequestRecord;
struct SigTxOps;

// A place in the call ring of the channel's signalling, and in that of the channel.
void callReq_Kind21(const CallClient& client, ChannelEntry channel, uint16_t place,
                    uint8_t level = CALL_LEVEL_NONE);
void callReq_Kind22(const CallClient& client, ChannelEntry channel, uint16_t place,
                    uint8_t level = CALL_LEVEL_NONE);
void callReq_Kind22Default(CallCompletion done, Requester requester, ChannelEntry channel,
                           uint16_t place);

void callReq_Kind23(const CallClient& client,
                    ChannelEntry channel);  // own address: the call is over
void callReq_Kind24(const CallClient& client, ChannelEntry channel);  // the tone burst

// A dialled text, which must fit the channel's format; the tones of a text as they stand.
void callReq_Kind25(const CallClient& client, ChannelEntry channel, const char* text,
                    uint8_t level);
void callReq_Kind26(const CallClient& client, ChannelEntry channel, const char* text);

void callReq_Kind27();  // a disabled radio tells of itself
void callReq_Kind28(const CallClient& client, ChannelEntry channel,
                    const SigTxOps& ops);  // live tones

// A record of table callDefinition.
enum CallManner : uint32_t {  // any other: as the channel has it
    CALL_AS_MESSAGE = 1,
    CALL_AS_CONVERSATION = 2,
    CALL_UNHEARD = 7,  // by the user
};
void callReq_Kind29(const CallClient& client, ChannelEntry channel, uint16_t definition,
                    uint8_t level, uint32_t manner);

void callReq_Kind30(const CallClient& client, ChannelEntry channel, const SignallingItem& emergency,
                    LevelCheck levelCheck);

void callReq_AuxRequest(const CallClient& client,
                        ChannelEntry channel);  // the channel's single tone

void callReq_OnCallControl(const CallControl& request);

// --- For those who carry them out

// Without a level, and as the channel's talk-around wants it.
SignallingItem callReq_Item(SignallingItemKind itemKind, ChannelEntry channel, uint16_t record = 0);
void callReq_PostProgress(Requester requester, ChannelEntry channel,
                          uint8_t level = CALL_LEVEL_NONE, LevelCheck levelCheck = LEVEL_ACCEPTED);
void callReq_OnFinished(const CallRequestRecord& request, CallOutcome outcome, CallFailure result);
