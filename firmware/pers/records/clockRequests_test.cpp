#include "pers/records/clockRequests.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/rtc.h"
#include "hal/board/spi.h"
#include "pers/interface/modeMessages.h"
#include "personality/pages.h"
#include "settings/position.h"
#include "sim/board/rtcChip.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

std::string heard;

void onClock(const ClockNotice& notice) {
    char text[64];
    snprintf(text, sizeof text, "%u: 20%02u-%u-%u %u:%02u:%02u", notice.valid, notice.date.year,
             notice.date.month, notice.date.day, notice.time.hours, notice.time.minutes,
             notice.time.seconds);
    heard = text;
}
void onSet(const ClockSetAnswer& answer) { heard = answer.done ? "done" : "refused"; }
void onZone(const TimeZoneNotice& notice) {
    heard = std::to_string(notice.valid) + " of " + std::to_string(notice.zones) + " " +
            notice.name.text + " " + std::to_string(notice.offset[4]);
}

constexpr MsgRow messages[] = {
    on<ClockQuery::ID, pers_OnClockQuery>,
    on<ClockNotice::ID, onClock>,
    on<ClockSet::ID, pers_OnClockSet>,
    on<ClockSetAnswer::ID, onSet>,
    on<PERS_REQUEST_ZONE_QUERY, pers_OnZoneQuery>,
    on<ClockState::ID, [] {}>,
    on<TimeZoneNotice::ID, onZone>,
};

template <class M>
std::string ask(M message) {
    heard.clear();
    pers_Post(message);
    sim_RunFor(10);
    return heard;
}

}  // namespace

TEST(ClockRequests, SetOnlyWhatIsThereToSet) {
    spi_Init();
    rtcChip_LosePower();
    rtc_Init();
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    EXPECT_EQ(ask(ClockQuery{}), "0: 2000-0-0 0:00:00");
    const struct {
        ClockPart part;
        ClockTime time;
        ClockDate date;
        std::string answer, clock;
    } steps[] = {
        {CLOCK_TIME, {9, 30, 0}, {}, "refused", "0: 2000-0-0 0:00:00"},  // of no day
        {CLOCK_TIME_AND_DATE, {23, 30, 5}, {28, 2, 24}, "done", "1: 2024-2-28 23:30:05"},
        {CLOCK_DATE, {99, 99, 99}, {29, 2, 24}, "done", "1: 2024-2-29 23:30:05"},
        {CLOCK_DATE, {}, {29, 2, 23}, "refused", "1: 2024-2-29 23:30:05"},
        {CLOCK_TIME, {8, 0, 1}, {31, 12, 99}, "done", "1: 2024-2-29 8:00:01"},
        {CLOCK_TIME, {24, 0, 0}, {}, "refused", "1: 2024-2-29 8:00:01"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        EXPECT_EQ(ask(ClockSet{.part = step.part, .time = step.time, .date = step.date}),
                  step.answer);
        EXPECT_EQ(ask(ClockQuery{}), step.clock);
    }
}

TEST(ClockRequests, ASingleTimeZoneIsChosenByItself) {
    Personality radio = pages_Default();
    radio.set(timeZone_name, 0, 0, 1);
    radio.set(timeZone_offset, 0, 4, 7);
    sim_StartDatabases(radio);
    persStore_Load(false);
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    osMsg_SendEvent(TASK_ID_PERS, PERS_REQUEST_ZONE_QUERY);
    sim_RunFor(10);
    EXPECT_EQ(heard, "1 of 1 Local 7");
    EXPECT_EQ(pers_GetTimeZone(), 0);
    pers_SetTimeZone(3);
    sim_RunFor(10);
    EXPECT_EQ(heard, "0 of 1  0");
}
