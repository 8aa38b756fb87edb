// The user's channel, as all others see it (radioSvc_), and where its reports go. Any task. A
// channel is a record of table channelEntry.
#pragma once
#include <cstdint>

// That of a job of PERS which has one, else that of a scan, else what the user has chosen.
constexpr uint16_t PROVIDER_VALUE_NONE = 0xFFFF;
uint16_t radioSvc_QueryProviderValue16();
void radioSvc_SetDefaultValue16(uint16_t channel);             // the user's choice
void radioSvc_SetQueryHook(bool (*query)(uint16_t* channel));  // of jobs; false: none has one
void radioSvc_SetGetterHook(uint16_t (*getter)());             // of a scan
void radioSvc_ClearGetterHook();
void radioSvc_InitProviderHooks();

// Where positions and texts go that concern a record of table channel. False: nowhere else.
bool cp_ReadSourceValue(uint16_t channel, uint16_t* reportChannel);
