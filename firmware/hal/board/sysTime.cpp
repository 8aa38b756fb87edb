#include "hal/board/sysTime.h"

#include <cstdio>

#include "hal/board/rtc.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr char NO_TIME[] = "RTC does NOT have valid time.";
constexpr char NO_TIME_GIVE_BOTH[] = "RTC does NOT have valid time, please specify date AND time..";
constexpr char INVALID[] = "Invalid date/time string";

constinit struct {
    bool enabled;
    bool automatic;
    bool sourceReported;
    TimeListener listener;
    SoftTimer* timer;
} self{};

void notify() {
    if (self.listener == nullptr) return;
    tm calendar{};
    const bool valid = sysTime_Get(&calendar) != -1;
    self.listener(calendar, sysTime_SourceState(), valid);
}

void onPeriod() { osMsg_Call<notify>(TASK_ID_PERS); }

// All of the text, and a date that exists: 31 February must not become 3 March.
bool parse(const char* text, const char* format, tm* calendar) {
    const char* end = strptime(text, format, calendar);
    if (end == nullptr || *end != 0 || !sysTime_IsValidDate(*calendar)) return false;
    return rtc_CalendarOf(rtc_SecondsOf(*calendar)).tm_mday == calendar->tm_mday;
}

void show(TestCommandResult& result) {
    tm calendar;
    result.status = TEST_STATUS_OK;
    if (sysTime_Get(&calendar) == -1) {
        sidata_SetText(result.values, NO_TIME);
        return;
    }
    char text[30];
    if (strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &calendar) == 0) {
        sysErr_Record(187);
        text[0] = 0;
    }
    sidata_SetText(result.values, text);
}

void refuse(TestCommandResult& result, const char* text) {
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (text != nullptr) sidata_SetText(result.values, text);
}

}  // namespace

int64_t sysTime_Get(tm* calendar) { return rtc_Now(calendar); }
bool sysTime_Set(const tm& calendar) { return rtc_SetTime(calendar); }
void sysTime_SyncRtc() { rtc_Keeper(); }

bool sysTime_IsValidDate(const tm& calendar) {
    return calendar.tm_year >= 100 && calendar.tm_year <= 199 && calendar.tm_mon >= 0 &&
           calendar.tm_mon <= 11 && calendar.tm_mday >= 1 && calendar.tm_mday <= 31;
}

TimeSource sysTime_SourceState() {
    if (!self.enabled) return TIME_SOURCE_OFF;
    return self.automatic ? TIME_SOURCE_AUTOMATIC : TIME_SOURCE_MANUAL;
}

void sysTime_SetEnabled(bool automatic) { self.enabled = automatic; }

void sysTime_SetSource(bool automatic) {
    self.automatic = automatic;
    if (!self.enabled || self.listener == nullptr || self.sourceReported) return;
    self.sourceReported = true;
    notify();
}

void sysTime_SetListener(TimeListener listener) {
    if (self.enabled) self.listener = listener;
}

void sysTime_StartPeriodic(uint32_t seconds, TimeListener listener) {
    self.listener = listener;
    if (self.timer == nullptr) self.timer = osTimer_CreateFunction(onPeriod);
    osTimer_StartPeriodic(self.timer, seconds * 1000);
}

void sysTime_TestCommand(const TestCommandBlock& command, TestCommandResult& result) {
    const size_t count = sidata_ArgCount(command.parameters);
    if (count > 2) return refuse(result, nullptr);
    if (count == 0) return show(result);

    tm calendar{};
    const char* date = sidata_GetArg(command.parameters, 0);
    if (count == 2) {
        char text[25];
        snprintf(text, sizeof text, "%s %s", date, sidata_GetArg(command.parameters, 1));
        if (!parse(text, "%Y-%m-%d %H:%M:%S", &calendar)) return refuse(result, INVALID);
    } else {
        if (!parse(date, "%Y-%m-%d", &calendar)) return refuse(result, INVALID);
        tm now;
        if (sysTime_Get(&now) == -1) return refuse(result, NO_TIME_GIVE_BOTH);
        calendar.tm_hour = now.tm_hour;
        calendar.tm_min = now.tm_min;
        calendar.tm_sec = now.tm_sec;
    }
    if (!sysTime_Set(calendar)) sysErr_FatalStop();
    result.status = TEST_STATUS_OK;
}
