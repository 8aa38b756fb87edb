// Remote monitor (timedTx_), telephone call (linkCall_) and what carries positions (locBearer_) on
// DMR channels. In the task PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

// The radio transmits to this unit by itself, for so many of the channel's units of time.
void timedTx_Start(ChannelEntry channel, uint32_t unit, uint8_t count);

// A telephone call, through the channel's gateway.
void linkCall_Request(ChannelEntry channel, const char* number);
void linkCall_OnRequestMessage(const LinkCallRequest& request);
bool linkCall_RequestRelease();  // false: there is none, or it can't be ended now
bool linkCall_IsReleasing();
void linkCall_FillName(NameRecord* party);  // if there is one
// The gateway calls: whom the user has dialled, or somebody whose number it doesn't tell.
void linkCall_SetActive(PartyRecord* party);
void linkCall_ClearActive();
void linkCall_ResetFlags();

void locBearer_OnProfile(uint16_t profile);
void locBearer_Stop();
bool locBearer_AwaitsChannel();    // to report there
bool locBearer_IsInWayOfSpeech();  // amid a report elsewhere, which is over in a moment
void locBearer_OnReceiver();       // positions come from outside from now on
