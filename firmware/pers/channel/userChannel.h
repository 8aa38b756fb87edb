// The channel that the user has chosen: it is kept over restarts, and chosen again after switch-on.
// An entry is a record of table channelEntry, a channel one of table channel. In the task PERS.
#pragma once
#include "pers/channel/activityRequests.h"
#include "pers/core/persEvents.h"

struct UserChannelRequest : UserChannelActivity {
    void (*done)(SubmitResult result, uint8_t slot, Requester requester, uint32_t extra);
    uint32_t extra;
};
void pers_StartUserChannelService(const UserChannelRequest& request);
void pers_SelectUserChannel(uint16_t entry);  // in the radio's own name, as soon as it can
void pers_SelectOtherChannel();               // the user's own one can't be used
void pers_OnUserChannelMessage(const ChannelRequest& request);

bool pers_RestoreUserChannel();  // the last one; false: there is none
void pers_ChooseStartupChannel(bool restoreFirst);
void pers_InitChannelFunctions();

uint16_t pers_GetUserChannel();           // ACT_NO_TARGET: none
bool pers_GetStoredScan(uint16_t* list);  // true: the radio was scanning
void pers_StoreUserChannel(uint16_t entry);
bool pers_IsChannelIndexValid(uint16_t entry);

void pers_ApplyUserChannel(uint16_t entry, uint16_t defaultValue, bool apply);
void pers_ApplyChannel(uint16_t channel);
void pers_PublishChannelStatus(uint16_t channel, bool forced);

extern const ActivityOps userChan_ops;

constexpr uint8_t PRESETS = 16;
struct ChannelPreset {
    uint16_t channel = ACT_NO_TARGET;
    bool flag;
};
ChannelPreset pers_ReadPreset(uint8_t row);
void pers_WritePreset(uint8_t row, ChannelPreset preset);
