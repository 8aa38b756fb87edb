#include "hal/board/rtc.h"

#include "hal/board/spi.h"
#include "platform/crashDump.h"
#include "platform/mutexLock.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

enum Register : uint8_t {
    RTC_CONTROL = 0,
    RTC_SECONDS = 2,
    RTC_MINUTES,
    RTC_HOURS,
    RTC_DAY,
    RTC_WEEKDAY,
    RTC_MONTH,
    RTC_YEAR,
    RTC_CLOCK_OUTPUT = 14,
    RTC_REGISTER_COUNT = 16,
};
constexpr uint8_t TIME_REGISTERS = RTC_YEAR - RTC_SECONDS + 1;
enum : uint8_t { COMMAND_READ = 0x90, COMMAND_WRITE = 0x10 };
enum : uint8_t {
    CONTROL_RESET = 0x58,
    CONTROL_12_HOURS = 1u << 2,
    CONTROL_STOP = 1u << 5,
    SECONDS_OSCILLATOR_STOPPED = 1u << 7,
    CLOCK_OUTPUT_OFF = 7u << 4,
};

constexpr uint32_t REFRESH_SECONDS = 120;
constexpr int FIRST_YEAR = 100;  // 2000, as a tm counts

constexpr int64_t DAY_SECONDS = 86'400;
constexpr int64_t DAYS_IN_400_YEARS = 146'097;
constexpr int64_t DAYS_TO_1970 = 719'468;  // from 1 March of the year 0

struct RtcBase {      // one piece: it stands in the crash record
    uint64_t us;      // the radio's clock
    int64_t seconds;  // since 1970 at that moment; 0: no valid time
    bool writePending;
};

constinit struct {
    RtcBase base;
    uint8_t registers[RTC_REGISTER_COUNT];  // as last read, or to be written
    KernelMutex mutex;                      // also the chip's lock on its bus
} self{};

void readRegisters(uint8_t first, uint8_t count) {
    uint8_t frame[RTC_REGISTER_COUNT + 1] = {static_cast<uint8_t>(COMMAND_READ | first)};
    spi_Transfer(frame, frame, count + 1, SPI_RTC);
    for (uint8_t i = 0; i < count; i++) self.registers[first + i] = frame[i + 1];
}

void writeRegisters(uint8_t first, uint8_t count) {
    uint8_t frame[RTC_REGISTER_COUNT + 1] = {static_cast<uint8_t>(COMMAND_WRITE | first)};
    for (uint8_t i = 0; i < count; i++) frame[i + 1] = self.registers[first + i];
    spi_Transfer(frame, nullptr, count + 1, SPI_RTC);
}

bool lostTime() { return self.registers[RTC_SECONDS] & SECONDS_OSCILLATOR_STOPPED; }

int fromBcd(Register place, uint8_t mask) {
    const int value = self.registers[place] & mask;
    return (value >> 4) * 10 + (value & 0xF);
}

void setBcd(Register place, uint8_t mask, int value) {
    uint8_t& byte = self.registers[place];
    const uint8_t coded = static_cast<uint8_t>(value / 10 << 4 | value % 10);
    byte = static_cast<uint8_t>((byte & ~mask) | (coded & mask));
}

tm registersTime() {
    tm calendar{};
    calendar.tm_sec = fromBcd(RTC_SECONDS, 0x7F);
    calendar.tm_min = fromBcd(RTC_MINUTES, 0x7F);
    calendar.tm_hour = fromBcd(RTC_HOURS, 0x3F);
    calendar.tm_mday = fromBcd(RTC_DAY, 0x3F);
    calendar.tm_mon = fromBcd(RTC_MONTH, 0x1F) - 1;
    calendar.tm_year = fromBcd(RTC_YEAR, 0xFF) + FIRST_YEAR;
    return calendar;
}

// Years begin in March here, so that the leap day is the last one: days before the given year and
// month (0: March).
int64_t daysBefore(int64_t year, int64_t month) {
    return 365 * year + year / 4 - year / 100 + year / 400 + (153 * month + 2) / 5;
}

void resetChip() {
    self.registers[RTC_CONTROL] = CONTROL_RESET;
    writeRegisters(RTC_CONTROL, 1);
    self.registers[RTC_CLOCK_OUTPUT] |= CLOCK_OUTPUT_OFF;
    writeRegisters(RTC_CLOCK_OUTPUT, 1);
}

void setBase(int64_t seconds) {
    self.base.seconds = seconds;
    self.base.us = osClock_Microseconds();
}

void load() {
    tm calendar;
    {
        const MutexLock lock(self.mutex);
        readRegisters(RTC_CONTROL, 1);
        readRegisters(RTC_SECONDS, TIME_REGISTERS);
        if (lostTime()) return;
        if (self.registers[RTC_CONTROL] & CONTROL_12_HOURS) {
            resetChip();  // its hours mean something else: no time is better than a wrong one
            return;
        }
        calendar = registersTime();
    }
    const SchedulerLock lock;
    // A time that was set meanwhile is newer than the chip's.
    if (!self.base.writePending) setBase(rtc_SecondsOf(calendar));
}

void store(const tm& calendar) {
    const MutexLock lock(self.mutex);
    setBcd(RTC_SECONDS, 0x7F, calendar.tm_sec > 59 ? 59 : calendar.tm_sec);
    setBcd(RTC_MINUTES, 0x7F, calendar.tm_min);
    setBcd(RTC_HOURS, 0x3F, calendar.tm_hour);
    setBcd(RTC_DAY, 0x3F, calendar.tm_mday);
    setBcd(RTC_WEEKDAY, 0x07, calendar.tm_wday);
    setBcd(RTC_MONTH, 0x1F, calendar.tm_mon + 1);
    setBcd(RTC_YEAR, 0xFF, calendar.tm_year - FIRST_YEAR);

    uint8_t& control = self.registers[RTC_CONTROL];
    readRegisters(RTC_CONTROL, 1);
    control = static_cast<uint8_t>((control & ~CONTROL_12_HOURS) | CONTROL_STOP);
    writeRegisters(RTC_CONTROL, 1);
    writeRegisters(RTC_SECONDS, TIME_REGISTERS);
    control &= static_cast<uint8_t>(~CONTROL_STOP);
    writeRegisters(RTC_CONTROL, 1);
    self.registers[RTC_SECONDS] &= static_cast<uint8_t>(~SECONDS_OSCILLATOR_STOPPED);
    writeRegisters(RTC_SECONDS, 1);
    readRegisters(RTC_SECONDS, 1);
}

}  // namespace

void rtc_Init() {
    cyg_mutex_init(&self.mutex);
    bool stopped;
    {
        const MutexLock lock(self.mutex);
        readRegisters(RTC_SECONDS, 1);
        stopped = lostTime();
        if (stopped) resetChip();
    }
    self.base.seconds = 0;
    if (!stopped) load();
    spi_SetDeviceLock(SPI_RTC, &self.mutex);
    sysErr_KeepWords(CRASH_WORDS_REAL_TIME_CLOCK, &self.base);
}

void rtc_Keeper() {
    tm calendar;
    if (self.base.writePending && rtc_Now(&calendar) != -1) {
        const uint64_t written = self.base.us;
        store(calendar);
        const SchedulerLock lock;
        if (!lostTime() && self.base.us == written) self.base.writePending = false;
    }
    if (self.base.seconds != 0 && rtc_SecondsSinceBase() >= REFRESH_SECONDS) load();
}

int64_t rtc_Now(tm* calendar) {
    int64_t now;
    {
        const SchedulerLock lock;
        if (self.base.seconds == 0) return -1;
        now = self.base.seconds + rtc_SecondsSinceBase();
    }
    if (calendar != nullptr) *calendar = rtc_CalendarOf(now);
    return now;
}

int64_t rtc_ChipSeconds() {
    const MutexLock lock(self.mutex);
    readRegisters(RTC_SECONDS, TIME_REGISTERS);
    return rtc_SecondsOf(registersTime());
}

bool rtc_SetTime(const tm& calendar) {
    const int64_t seconds = rtc_SecondsOf(calendar);
    const int year = rtc_CalendarOf(seconds).tm_year;
    if (year < FIRST_YEAR || year >= FIRST_YEAR + 100) return false;
    const SchedulerLock lock;
    setBase(seconds);
    self.base.writePending = true;
    return true;
}

int64_t rtc_SecondsOf(const tm& calendar) {
    const int64_t months = (calendar.tm_year + int64_t{1900}) * 12 + calendar.tm_mon - 2;
    const int64_t days = daysBefore(months / 12, months % 12) + calendar.tm_mday - 1 - DAYS_TO_1970;
    return days * DAY_SECONDS + calendar.tm_hour * 3600 + calendar.tm_min * 60 + calendar.tm_sec;
}

tm rtc_CalendarOf(int64_t seconds) {
    const int64_t days = seconds / DAY_SECONDS + DAYS_TO_1970;
    int64_t year = days * 400 / DAYS_IN_400_YEARS;
    if (daysBefore(year + 1, 0) <= days) year++;
    if (daysBefore(year, 0) > days) year--;
    const int64_t dayOfYear = days - daysBefore(year, 0);
    const int64_t month = (5 * dayOfYear + 2) / 153;
    const int64_t january = daysBefore(year - (month < 10), 10);

    tm calendar{};
    calendar.tm_sec = static_cast<int>(seconds % 60);
    calendar.tm_min = static_cast<int>(seconds / 60 % 60);
    calendar.tm_hour = static_cast<int>(seconds / 3600 % 24);
    calendar.tm_mday = static_cast<int>(dayOfYear - (153 * month + 2) / 5 + 1);
    calendar.tm_mon = static_cast<int>((month + 2) % 12);
    calendar.tm_year = static_cast<int>(year + (month >= 10) - 1900);
    calendar.tm_wday = static_cast<int>((days + 3) % 7);
    calendar.tm_yday = static_cast<int>(days - january);
    return calendar;
}

uint32_t rtc_SecondsSinceBase() {
    const uint64_t now = osClock_Microseconds();
    if (now < self.base.us) {
        sysErr_Record(146, static_cast<uint32_t>(now), static_cast<uint32_t>(self.base.us));
        return 0;
    }
    return static_cast<uint32_t>((now - self.base.us) / 1'000'000);
}
