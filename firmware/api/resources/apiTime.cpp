#include "api/resources/apiTime.h"

#include "hal/board/sysTime.h"
#include "pers/interface/clockMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/records/clockRequests.h"

namespace {

constexpr int32_t FIRST_YEAR = 2000, LAST_YEAR = 2037;  // each fourth one is a leap year

constinit struct { bool enabled; } self{};

ApiResult refuseDisabled() { return api_Refuse(COAP_UNAVAILABLE, "Clock disabled"); }
ApiResult refuseClock() { return api_Refuse(COAP_UNAVAILABLE, "IOTS_ERROR"); }

ApiResult getTime(const ApiQuery&, api_TimeInfo& out) {
    if (!self.enabled) return refuseDisabled();
    tm calendar;
    if (sysTime_Get(&calendar) == -1) return refuseClock();
    const bool automatic = sysTime_SourceState() == TIME_SOURCE_AUTOMATIC;
    out = {.has_time = true,
           .has_from_satellite = true,
           .from_satellite = automatic,
           .has_f7 = automatic};
    api_TmToTimeInfo(calendar, &out.time);
    return API_DONE;
}

// Null: the time can be set. A day too many for its month is the first of the next one.
const char* faultOf(const api_Time& time) {
    if (!time.has_year || !time.has_month || !time.has_day || !time.has_hour || !time.has_minute ||
        !time.has_second) {
        return "Required parameters not supplied";
    }
    if (time.year < FIRST_YEAR || time.year > LAST_YEAR) {
        return "Year outside allowed range of 2000-2037";
    }
    if (time.month == 2 && time.day == 29 && time.year % 4 != 0) {
        return "Feb 29 is only valid on leap years";
    }
    const uint32_t longest = time.month == 2 ? 29 : 31;
    if (time.month < 1 || time.month > 12 || time.day < 1 || time.day > longest || time.hour > 23 ||
        time.minute > 59 || time.second > 59) {
        return "Parameters out of allowed range";
    }
    return nullptr;
}

ApiResult setTime(const ApiQuery&, const api_Time& in) {
    if (!self.enabled) return refuseDisabled();
    if (const char* fault = faultOf(in)) return api_Refuse(COAP_BAD_REQUEST, "%s", fault);
    tm calendar = {.tm_sec = static_cast<int>(in.second),
                   .tm_min = static_cast<int>(in.minute),
                   .tm_hour = static_cast<int>(in.hour),
                   .tm_mday = static_cast<int>(in.day),
                   .tm_mon = static_cast<int>(in.month) - 1,
                   .tm_year = in.year - 1900};
    if (!sysTime_Set(calendar) || sysTime_Get(&calendar) == -1) return refuseClock();
    sysTime_SetSource(false);
    pers_ReportClock(calendar, sysTime_SourceState(), true);
    return API_DONE;
}

void onClockState(const ClockState& state) { self.enabled = state.enabled; }

constexpr ApiResource resources[] = {
    {.path = "time/v0",
     .get = answers<getTime>,
     .put = takes<setTime>,
     .emptyText = "Required parameters not supplied"},
};

constexpr MsgRow notices[] = {
    on<ClockState::ID, onClockState>,
};

void start() { osMsg_SendEvent(TASK_ID_PERS, PERS_REQUEST_ZONE_QUERY); }  // it tells the state too

}  // namespace

constexpr ApiFamily api_Clock = {resources, notices, start};
