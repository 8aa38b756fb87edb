#include "api/resources/apiTime.h"

#include <gtest/gtest.h>

#include "api/core/apiStart.h"
#include "hal/board/rtc.h"
#include "hal/board/spi.h"
#include "pers/interface/clockMessages.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"
#include "storage/config/paramEdit.h"

namespace {

api_Time at(int32_t year, uint32_t month, uint32_t day, uint32_t hour, uint32_t minute,
            uint32_t second) {
    return {true, year, true, month, true, day, true, hour, true, minute, true, second};
}

std::string textOf(const api_Time& time) {
    char text[32];
    snprintf(text, sizeof text, "%d-%u-%u %u:%02u:%02u", time.year, time.month, time.day, time.hour,
             time.minute, time.second);
    return text;
}

uint32_t weekday;  // as the user interface hears it

bool handle(const TaskMessageBody& body) {
    api_OnPersMessage(body);
    if (body.id == ClockNotice::ID) weekday = static_cast<const ClockNotice&>(body).date.weekday;
    return true;
}

}  // namespace

TEST(ApiTime, TakesEveryTimeThatExists) {
    constexpr char OUTSIDE[] = "4.00 Parameters out of allowed range";
    constexpr char YEAR[] = "4.00 Year outside allowed range of 2000-2037";
    const struct {
        api_Time time;
        std::string answer, clock;
    } steps[] = {
        {at(2024, 2, 29, 10, 0, 0), "2.04", "2024-2-29 10:00:00"},
        {at(2023, 2, 29, 10, 0, 0), "4.00 Feb 29 is only valid on leap years", ""},
        {at(2024, 2, 30, 10, 0, 0), OUTSIDE, ""},
        {at(2000, 2, 29, 23, 59, 59), "2.04", "2000-2-29 23:59:59"},
        {at(1999, 12, 31, 0, 0, 0), YEAR, ""},
        {at(2037, 12, 31, 0, 0, 0), "2.04", "2037-12-31 0:00:00"},
        {at(2038, 1, 1, 0, 0, 0), YEAR, ""},
        {at(2024, 4, 31, 8, 0, 0), "2.04", "2024-5-1 8:00:00"},
        {at(2024, 0, 1, 0, 0, 0), OUTSIDE, ""},
        {at(2024, 13, 1, 0, 0, 0), OUTSIDE, ""},
        {at(2024, 1, 0, 0, 0, 0), OUTSIDE, ""},
        {at(2024, 1, 32, 0, 0, 0), OUTSIDE, ""},
        {at(2024, 1, 1, 24, 0, 0), OUTSIDE, ""},
        {at(2024, 1, 1, 0, 60, 0), OUTSIDE, ""},
        {at(2024, 1, 1, 0, 0, 60), OUTSIDE, ""},
        {{.has_year = true, .year = 2024}, "4.00 Required parameters not supplied", ""},
    };
    paramDb_Init(true);
    spi_Init();
    rtc_Init();
    sim_StartTask(TASK_ID_PERS, handle);
    api_AddFamily(api_Clock);
    SimClient client;
    EXPECT_EQ(client.get("time/v0"), "5.03 Clock disabled");
    EXPECT_EQ(client.put("time/v0", sim_Encoded(steps[0].time)), "5.03 Clock disabled");
    pers_Post(ClockState{.enabled = 1});

    std::string clock;
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        EXPECT_EQ(client.put("time/v0", sim_Encoded(step.time)), step.answer);
        if (!step.clock.empty()) clock = step.clock;
        EXPECT_EQ(textOf(sim_Decoded<api_TimeInfo>(client.get("time/v0")).time), clock);
    }
    EXPECT_EQ(weekday, 3u);  // 1 May 2024 was a Wednesday
}
