// Whether the radio chooses its zone or channel by itself (fn20_, function 20). A choice of the
// user switches that off, for a time. In the task PERS.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

void fn20_Start();
void fn20_SetHold(bool on);  // it stays as it was: behind a change of mode or an engine start
void fn20_OnNormalOperation();

enum AutoZoneOff : uint32_t {
    AUTO_ZONE_OFF_BY_CHOICE,  // of a channel or zone; not while only the mode is automatic
    AUTO_ZONE_OFF_BY_MODE,
    AUTO_ZONE_OFF_FOR_GOOD,  // until it is asked to go on
};
void fn20_RequestOff(AutoZoneOff reason);
void fn20_RequestOn(bool evenIfOffForGood);
void fn20_OnActivity();  // the user talks: the time begins anew

constexpr uint16_t AUTO_ZONE_NO_CHANNEL = 0xFFFF;
void fn20_PostCallManagerValue(bool on, ChannelEntry channel);  // of a data terminal; any task

bool fn20_IsEnabled();  // by the personality
bool fn20_GetState();
bool fn20_IsOffByRequest();

// --- For zoneList

enum AutoZoneScope : uint32_t { AUTO_ZONE_OF_NOTHING, AUTO_ZONE_OF_MODE, AUTO_ZONE_OF_PLACE };
void fn20_SetKindClass(AutoZoneScope scope);
void fn20_PostEnableCheck();  // the candidates are known again
