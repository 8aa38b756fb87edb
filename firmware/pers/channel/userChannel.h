// The channel that the user has chosen: it is kept over restarts, and chosen again after switch-on.
// An entry is a record of table channelEntry, a channel one of table channel. In the task PERS.
#pragma once
#include "pers/channel/activityRequests.h"
#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

struct UserChannelRequest : UserChannelActivity {
    void (*done)(SubmitResult result, uint8_t slot, Requester requester, uint32_t extra);
    uint32_t extra;
};
void pers_StartUserChannelService(const UserChannelRequest& request);
void pers_SelectUserChannel(ChannelEntry entry);  // in the radio's own name, as soon as it can
void pers_SelectOtherChannel();                   // the user's own one can't be used
void pers_OnUserChannelMessage(const ChannelRequest& request);

bool pers_RestoreUserChannel();  // the last one; false: there is none
void pers_ChooseStartupChannel(bool restoreFirst);
void pers_InitChannelFunctions();
void pers_LeaveChannels();  // the radio is in a system: back from there it begins anew

ChannelEntry pers_GetUserChannel();       // ACT_NO_TARGET: none
bool pers_GetStoredScan(uint16_t* list);  // true: the radio was scanning
void pers_StoreUserChannel(ChannelEntry entry);
bool pers_IsChannelIndexValid(ChannelEntry entry);

void pers_ApplyUserChannel(ChannelEntry entry, ChannelEntry defaultValue, bool apply);
void pers_ApplySignalling(ChannelEntry channel);  // and where positions go; nothing is shown
void pers_ApplyChannel(ChannelEntry channel);
void pers_PublishChannelStatus(ChannelEntry channel, bool forced);

extern const ActivityOps userChan_ops;

constexpr uint8_t PRESETS = 16;
struct ChannelPreset {
    ChannelEntry channel = ACT_NO_TARGET;
    bool flag;
};
ChannelPreset pers_ReadPreset(uint8_t row);
void pers_WritePreset(uint8_t row, ChannelPreset preset);
