#include "pers/core/pausableTimer.h"

#include <gtest/gtest.h>

#include <string>

#include "sim/sim.h"

namespace {

std::string heard;  // each notice as "number+" or "number-", callbacks as E and S
unsigned statuses;
PausableTimerStatus lastStatus;

void onNotice(const PausableTimerNotice& notice) {
    heard += std::to_string(notice.timer) + (notice.runs ? "+ " : "- ");
}
void onStatus(const PausableTimerStatus& status) {
    statuses++;
    lastStatus = status;
}
constexpr MsgRow messages[] = {
    on<PausableTimerNotice::ID, onNotice>,
    on<PausableTimerStatus::ID, onStatus>,
};

void expired(uint32_t) { heard += "E "; }
void stopped(uint32_t) { heard += "S "; }

void start() {
    sim_StartErrorLog();
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    ptmr_Reset();
}

}  // namespace

TEST(PausableTimer, PausesAndGoesOn) {
    start();
    ptmr_Register(7, 10'000, expired, stopped);
    const struct {
        void (*act)(uint32_t timer);
        uint32_t seconds;
        std::string heard;
        unsigned statuses;
    } steps[] = {
        {ptmr_Start, 3, "7+ ", 4},   {ptmr_Pause, 60, "7- ", 0},       {ptmr_Start, 6, "7+ ", 7},
        {ptmr_Restart, 9, "", 10},   {[](uint32_t) {}, 2, "E 7- ", 1}, {ptmr_Start, 1, "7+ ", 2},
        {ptmr_Stop, 20, "7- S ", 0},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        heard.clear();
        statuses = 0;
        step.act(7);
        sim_RunFor(step.seconds * 1000);
        EXPECT_EQ(heard, step.heard);
        EXPECT_EQ(statuses, step.statuses);
    }
}

TEST(PausableTimer, HoldsSixAndRefusesWhatItDoesNotKnow) {
    start();
    for (uint32_t timer = 1; timer <= 6; timer++) {
        ptmr_Register(timer, timer * 60'000, expired, stopped);
        ptmr_Start(timer);
    }
    sim_RunFor(1000);
    EXPECT_EQ(lastStatus.count, 6);
    EXPECT_EQ(lastStatus.timers[5].timer, 6u);
    EXPECT_EQ(lastStatus.timers[5].durationMs, 360'000u);

    const int32_t records = sysErr_LogRecordCount();
    ptmr_Register(7, 1000, expired, stopped);
    EXPECT_EQ(sysErr_LogRecordCount(), records + 2);
    EXPECT_FALSE(ptmr_HasTimer(7));

    heard.clear();
    ptmr_Register(3, 500, expired, stopped);  // replaces the running one
    ptmr_OnRequest({.timer = 3, .operation = PTMR_START});
    sim_RunFor(600);
    EXPECT_EQ(heard, "3- S 3+ E 3- ");

    ptmr_Reset();
    heard.clear();
    sim_RunFor(600'000);
    EXPECT_EQ(heard, "");
}
