// Channels that others than the user hold, talk-around, the position reports that go with a
// channel, and the way of CTCSS and DCS presets to the CP task and back. In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/core/persEvents.h"
#include "pers/interface/channelMessages.h"
#include "storage/config/channelNumbers.h"

// --- An application takes the radio to a channel for a while

void persApiHold_OnStart(const ApiChannelHold& request);
void persApiHold_OnEnd(const ApiChannelRelease& request);

// --- The user interface takes the radio off its channel

void persMmiHold_OnRequest(bool on, Requester requester);

// --- Talk-around: the radio transmits where it receives, past the repeater

enum TalkAroundKind : uint32_t { TALK_AROUND_HERE, TALK_AROUND_KEPT };  // over changes of channel
void persRxOverride_Reset();
void persRxOverride_AfterStart(bool goesOn);  // on the channel where the radio was before
void persRxOverride_Resume();                 // with the radio's first channel
void persRxOverride_Start(uint32_t requestKind, ChannelEntry channel);
void persRxOverride_Stop(ChannelEntry channel);
bool persRxOverride_IsOnFor(ChannelEntry channel);

enum TalkAroundBlock : uint8_t { TALK_AROUND_POSSIBLE, TALK_AROUND_USELESS, TALK_AROUND_SCANS };
void persRxOverride_OnBlockChange(TalkAroundBlock block);  // the user has a new channel
void persRxOverride_Reapply();                             // the radio is back on it
void persRxOverride_Resend();                              // it no longer transmits

// --- Position reports

enum ChannelLocation : uint8_t {
    LOCATION_OFF,
    LOCATION_BY_PROFILE
};  // others: somebody else's matter
void persLoc_ApplyChannelProfile(uint16_t profile, uint8_t mode);
void persLoc_NoteChange(bool scans, uint16_t target);  // of channel; counts when it has lasted

// --- Presets

void persRelay_OnRequest1ced(const PresetRequest& request);  // a channel gets one
void persRelay_OnEvent0c30();  // the CP task has given a channel other tones
void persRelay_OnRequest2815(const PresetQuery& query);    // what does it have?
void persRelay_OnEvent0c32(const SubAudibleCodes& codes);  // the tones that it has now
