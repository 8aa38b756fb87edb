// A single tone that identifies the radio (auxTx_), and when it may identify itself without being
// asked: with which talk keys, and not while somebody else is heard. In the task PERS.
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/interface/keyMessages.h"
#include "storage/config/channelNumbers.h"

void auxTx_Init();
void auxTx_LoadChannel(uint16_t profile);

struct AuxOwner {  // whoever sends may carry more behind it
    ChannelEntry channel;
};
using AuxStarted = void (*)(const AuxOwner* owner, uint8_t user);
using AuxResult = void (*)(const AuxOwner* owner, uint8_t user, CallOutcome outcome,
                           CallFailure reason);

// With a talk key, the channel's settings must allow it. Without an owner the tone goes out on the
// channel of the present service. False, with CHANNEL_USER_NONE: refused.
bool auxTx_Request(TalkKey key, const AuxOwner* owner, AuxStarted started, AuxResult result,
                   uint8_t* user);
bool auxTx_IsBusy();
bool auxTx_IsBlocked();

// The channel's settings: the radio identifies itself in an over of this key.
bool auxTx_IdentifiesKey(TalkKey key);
bool auxTx_GetFlag1C();  // the microphone's
bool auxTx_GetFlag1D();  // the accessory's
bool auxTx_GetFlag1E();  // the headset's
bool auxTx_GetFlag1F();  // but not before the speech while somebody else is heard
