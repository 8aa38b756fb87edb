#include "sim/board/rtcChip.h"

#include <cstring>
#include <ctime>

#include "hal/board/rtc.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "sim/board/spiMaster.h"
#include "sim/board/stateFiles.h"
#include "sim/board/switchOnDate.h"
#include "sim/cpu/clock.h"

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
    RTC_REGISTERS = 16,
};
constexpr uint8_t RESET = 0x58;
constexpr uint8_t STOPPED = 1u << 5;
constexpr uint8_t OSCILLATOR_STOPPED = 1u << 7;  // of the seconds
constexpr int64_t MOST_BEHIND_HOST = 10;

struct Kept {
    Be64 offset;  // from the host's time
    uint8_t lostTime;
    uint8_t unused[7];
};
static_assert(sizeof(Kept) == 16);

constinit struct {
    uint8_t registers[RTC_REGISTERS];
    Kept* kept;
    int64_t dateAtStart;
    int64_t hostAtStart;
    RawTime rawAtStart;
    bool broken;
    bool addressed;
    bool reads;
    bool wroteTime;
    uint8_t next;
} self{};

// Simulated time, so that runs can be repeated; but the chip also counts while the host sleeps.
int64_t elapsed() {
    const int64_t simulated = static_cast<int64_t>((simClock_Now() - self.rawAtStart) / 1'024'000);
    const int64_t host = time(nullptr) - self.hostAtStart;
    return simClock_IsReal() && host - simulated > MOST_BEHIND_HOST ? host : simulated;
}

uint8_t toBcd(int value) { return static_cast<uint8_t>(value / 10 << 4 | value % 10); }
int fromBcd(uint8_t value) { return (value >> 4) * 10 + (value & 0xF); }

void showTime() {
    if (self.registers[RTC_CONTROL] & STOPPED) return;
    const tm calendar = rtc_CalendarOf(rtcChip_Time());
    uint8_t* registers = self.registers;
    registers[RTC_SECONDS] =
        toBcd(calendar.tm_sec) | (self.kept->lostTime ? OSCILLATOR_STOPPED : 0);
    registers[RTC_MINUTES] = toBcd(calendar.tm_min);
    registers[RTC_HOURS] = toBcd(calendar.tm_hour);
    registers[RTC_DAY] = toBcd(calendar.tm_mday);
    registers[RTC_WEEKDAY] = static_cast<uint8_t>(calendar.tm_wday);
    registers[RTC_MONTH] = toBcd(calendar.tm_mon + 1);
    registers[RTC_YEAR] = toBcd(calendar.tm_year % 100);
}

void takeTime() {
    const uint8_t* registers = self.registers;
    tm calendar{};
    calendar.tm_sec = fromBcd(registers[RTC_SECONDS] & 0x7F);
    calendar.tm_min = fromBcd(registers[RTC_MINUTES] & 0x7F);
    calendar.tm_hour = fromBcd(registers[RTC_HOURS] & 0x3F);
    calendar.tm_mday = fromBcd(registers[RTC_DAY] & 0x3F);
    calendar.tm_mon = fromBcd(registers[RTC_MONTH] & 0x1F) - 1;
    calendar.tm_year = fromBcd(registers[RTC_YEAR]) + 100;
    rtcChip_Set(rtc_SecondsOf(calendar));
    if (registers[RTC_SECONDS] & OSCILLATOR_STOPPED) self.kept->lostTime = true;
}

void reset() {
    memset(self.registers, 0, sizeof self.registers);
    self.kept->lostTime = true;
}

void begin() {
    self.addressed = false;
    self.wroteTime = false;
    showTime();
}

uint8_t exchange(uint8_t byte) {
    if (!self.addressed) {
        self.addressed = true;
        self.reads = byte & 0x80;
        self.next = byte & 0x0F;
        return 0;
    }
    const uint8_t place = self.next;
    self.next = (place + 1) % RTC_REGISTERS;
    if (self.reads) return self.registers[place];
    if (place == RTC_CONTROL && byte == RESET) {
        reset();
        return 0;
    }
    if (place == RTC_CONTROL && self.registers[RTC_CONTROL] & STOPPED) self.wroteTime = true;
    if (place >= RTC_SECONDS && place <= RTC_YEAR) self.wroteTime = true;
    self.registers[place] = byte;
    return 0;
}

void end() {
    if (self.wroteTime && !(self.registers[RTC_CONTROL] & STOPPED)) takeTime();
}

constinit SpiChip chip{.wires = SPI_WIRES_BOARD,
                       .select = 0x0020,
                       .activeHigh = true,
                       .begin = begin,
                       .exchange = exchange,
                       .end = end};

}  // namespace

void rtcChip_PowerOn() {
    spiMaster_Attach(&chip);
    self.kept = reinterpret_cast<Kept*>(stateFiles_Map(STATE_CLOCK));
    self.dateAtStart = switchOnDate();
    self.hostAtStart = time(nullptr);
    self.rawAtStart = simClock_Now();
}

void rtcChip_Set(int64_t seconds) {
    self.kept->offset = static_cast<uint64_t>(seconds - elapsed() - self.dateAtStart);
    self.kept->lostTime = self.broken;
}

int64_t rtcChip_Time() {
    return self.dateAtStart + static_cast<int64_t>(uint64_t{self.kept->offset}) + elapsed();
}

void rtcChip_LosePower() { reset(); }
bool rtcChip_HasTime() { return !self.kept->lostTime; }

void rtcChip_Break() {
    self.broken = true;
    self.kept->lostTime = true;
}
