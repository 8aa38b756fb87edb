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
void pers_SelectUserChannel(uint16_t entry);
void pers_OnUserChannelMessage(const ChannelRequest& request);

void pers_StoreUserChannel(uint16_t entry);
bool pers_ReadStoredUserChannel(uint16_t* entry);
uint16_t pers_GetUserChannel();
bool pers_GetStoredScan(uint16_t* list);  // true: the radio was scanning
bool pers_IsChannelIndexValid(uint16_t entry);

bool pers_RestoreUserChannel();  // false: there is none
void pers_ChooseStartupChannel(bool restoreFirst);
void pers_InitChannelFunctions();

void pers_ApplyUserChannel(uint16_t entry, uint16_t defaultValue, bool apply);
void pers_PublishChannelStatus(uint16_t channel, bool force);
void userChan_OnActiveWithQuery(uint8_t slot, Requester requester);

constexpr uint8_t PRESETS = 16;
struct ChannelPreset {
    uint16_t channel = 0xFFFF;
    uint8_t flag;
};
ChannelPreset pers_ReadPreset(uint8_t row);
void pers_WritePreset(uint8_t row, ChannelPreset preset);
