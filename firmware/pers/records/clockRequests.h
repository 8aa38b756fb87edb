// The clock and its time zone, for user interface and API. In the task PERS.
#pragma once
#include <ctime>

#include "hal/board/sysTime.h"
#include "pers/interface/clockMessages.h"
#include "storage/config/channelNumbers.h"

void pers_OnClockQuery(const ClockQuery& query);
void pers_OnClockSet(const ClockSet& wanted);
void pers_OnZoneQuery();

void pers_ReportClock(const tm& calendar, TimeSource source, bool valid);
bool pers_ReadClock(ClockDate* date, ClockTime* time);  // false: nobody has set it

constexpr uint16_t TIME_ZONE_NONE = 0xFFFF;
uint16_t pers_GetTimeZone();
void pers_SetTimeZone(uint16_t zone);

// Whether the screen shows the clock: a setting of the channel, or of the trunked band.
void pers_NoteClockShownByChannel(ChannelEntry entry);
void pers_NoteClockShownByItem(uint16_t band);
