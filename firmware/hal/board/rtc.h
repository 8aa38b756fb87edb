// The RTC, a clock chip that runs while the radio is off. The time of day is counted from its last
// reading; a new time reaches the chip a moment later.
#pragma once
#include <cstdint>
#include <ctime>

void rtc_Init();
void rtc_Keeper();  // every 50 ms

int64_t rtc_Now(tm* calendar = nullptr);             // seconds since 1970; -1: no valid time
[[nodiscard]] bool rtc_SetTime(const tm& calendar);  // 2000 to 2099
uint32_t rtc_SecondsSinceBase();
int64_t rtc_ChipSeconds();  // to tell how long the radio was off: it counts before its time is set

// Between seconds since 1970 and a calendar, also where the library's time ends in 2038. Fields out
// of their range count on: the 31st of June is the 1st of July.
int64_t rtc_SecondsOf(const tm& calendar);
tm rtc_CalendarOf(int64_t seconds);
