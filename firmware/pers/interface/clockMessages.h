// Messages of PERS: time, date and time zone.
#pragma once
#include "pers/interface/persMessage.h"

struct ClockShown : PersMessage {
    static constexpr uint16_t ID = 0x1C0C;
    uint32_t shown;
};
constexpr auto pers_PostRequest1c0c = pers_Post<ClockShown>;

struct ClockTime {
    uint8_t hours;
    uint8_t minutes;
    uint8_t seconds;
};
struct ClockDate {
    uint8_t day;
    uint8_t month;  // from 1 on
    uint16_t year;  // from 2000 on
    uint32_t weekday;
};
struct ClockQuery : PersMessage {
    static constexpr uint16_t ID = 0x1D02;
    uint32_t repeats;
    uint32_t everySeconds;
};
struct ClockNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D03;
    ClockTime time;
    ClockDate date;
    uint32_t source;  // TimeSource
    uint8_t valid;
};
enum ClockPart : uint32_t { CLOCK_TIME, CLOCK_DATE, CLOCK_TIME_AND_DATE };
struct ClockSet : PersMessage {
    static constexpr uint16_t ID = 0x1D04;
    ClockPart part;
    ClockTime time;
    ClockDate date;
};
struct ClockSetAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1D05;
    uint8_t done;
};
struct ClockState : PersMessage {
    static constexpr uint16_t ID = 0x1D07;
    uint8_t enabled;
    uint8_t option;
};
struct TimeZoneNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D47;
    uint16_t zone;
    uint8_t zones;  // how many there are to choose from
    uint8_t valid;
    CountedText<33> name;
    uint8_t offset[5];
};
