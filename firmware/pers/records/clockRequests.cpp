#include "pers/records/clockRequests.h"

#include <algorithm>

#include "hal/board/rtc.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "settings/hunting.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

constexpr int FIRST_YEAR = 100;  // 2000, as the library counts

ClockTime timeOf(const tm& calendar) {
    return {static_cast<uint8_t>(calendar.tm_hour), static_cast<uint8_t>(calendar.tm_min),
            static_cast<uint8_t>(calendar.tm_sec)};
}

ClockDate dateOf(const tm& calendar) {
    return {.day = static_cast<uint8_t>(calendar.tm_mday),
            .month = static_cast<uint8_t>(calendar.tm_mon + 1),
            .year = static_cast<uint16_t>(calendar.tm_year - FIRST_YEAR),
            .weekday = static_cast<uint32_t>(calendar.tm_wday)};
}

// A time that exists: 31 February would become 3 March.
bool exists(const tm& calendar) {
    const tm same = rtc_CalendarOf(rtc_SecondsOf(calendar));
    return same.tm_year == calendar.tm_year && same.tm_mon == calendar.tm_mon &&
           same.tm_mday == calendar.tm_mday && same.tm_hour == calendar.tm_hour &&
           same.tm_min == calendar.tm_min && same.tm_sec == calendar.tm_sec;
}

bool setClock(const ClockSet& wanted) {
    tm calendar{};
    if (wanted.part > CLOCK_TIME_AND_DATE) return false;
    if (wanted.part != CLOCK_TIME_AND_DATE && sysTime_Get(&calendar) == -1) return false;
    if (wanted.part != CLOCK_DATE) {
        calendar.tm_hour = wanted.time.hours;
        calendar.tm_min = wanted.time.minutes;
        calendar.tm_sec = wanted.time.seconds;
    }
    if (wanted.part != CLOCK_TIME) {
        calendar.tm_mday = wanted.date.day;
        calendar.tm_mon = wanted.date.month - 1;
        calendar.tm_year = wanted.date.year + FIRST_YEAR;
    }
    return exists(calendar) && sysTime_Set(calendar);
}

void storeZone(uint16_t zone) {
    const Be16 stored = zone;
    persStore_SaveItem(PERS_ITEM_TIME_ZONE, &stored, sizeof stored);
}

void reportZone() {
    const uint16_t zones = paramDb_RecordCount(table_timeZone);
    uint16_t zone = pers_GetTimeZone();
    if (zones == 1 && zone == TIME_ZONE_NONE) storeZone(zone = 0);
    TimeZoneNotice notice{.zone = zone, .zones = static_cast<uint8_t>(zones)};
    if (zone < zones && paramDb_FillArray(timeZone_offset, zone, notice.offset)) {
        const uint16_t name = paramDb_ReadField(timeZone_name, zone);
        notice.name.length =
            static_cast<uint8_t>(paramDb_ReadText(listItem_name, name, notice.name.text));
        notice.valid = true;
    }
    pers_Post(notice);
}

}  // namespace

void pers_OnClockQuery(const ClockQuery& query) {
    if (query.repeats) {
        return sysTime_StartPeriodic(std::max<uint32_t>(query.everySeconds, 1), pers_ReportClock);
    }
    tm calendar{};
    const bool valid = sysTime_Get(&calendar) != -1;
    const TimeSource source = sysTime_SourceState();
    if (!valid && source == TIME_SOURCE_MANUAL) sysTime_SetListener(pers_ReportClock);
    pers_ReportClock(calendar, source, valid);
}

void pers_OnClockSet(const ClockSet& wanted) {
    const bool done = setClock(wanted);
    if (done) sysTime_SetSource(false);
    pers_Post(ClockSetAnswer{.done = done});
    sysTime_SyncRtc();
}

void pers_OnZoneQuery() {
    pers_Post(ClockState{.enabled = 1});
    reportZone();
}

void pers_ReportClock(const tm& calendar, TimeSource source, bool valid) {
    ClockNotice notice{.source = source, .valid = valid};
    if (valid) {
        notice.time = timeOf(calendar);
        notice.date = dateOf(calendar);
    }
    pers_Post(notice);
}

bool pers_ReadClock(ClockDate* date, ClockTime* time) {
    tm calendar;
    const bool valid = sysTime_Get(&calendar) != -1;
    *date = valid ? dateOf(calendar) : ClockDate{};
    *time = valid ? timeOf(calendar) : ClockTime{};
    return valid;
}

uint16_t pers_GetTimeZone() {
    Be16 zone;
    persStore_ReadItem(PERS_ITEM_TIME_ZONE, &zone, sizeof zone);
    return zone;
}

void pers_SetTimeZone(uint16_t zone) {
    storeZone(zone);
    reportZone();
}

void pers_NoteClockShownByChannel(ChannelEntry entry) {
    const uint32_t shown = paramDb_ReadField(profile_showClock, dbGet_ProfileOfEntry(entry));
    pers_PostRequest1c0c(ClockShown{.shown = shown});
}
void pers_NoteClockShownByItem(uint16_t band) {
    pers_PostRequest1c0c(
        ClockShown{.shown = paramDb_ReadField(trunkBandSignalling_showClock, band)});
}
