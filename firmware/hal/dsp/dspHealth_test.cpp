#include "hal/dsp/dspHealth.h"

#include <gtest/gtest.h>

#include "hal/dsp/dsp.h"
#include "sim/sim.h"
#include "sim/testing/runningDsp.h"

TEST(DspHealth, MeasuresHowFastTheDspAnswers) {
    RunningDsp dsp;
    sim_StartTask(TASK_ID_CP, nullptr);
    dsp_EchoStart();
    sim_RunFor(200);
    const DspEchoStats stats = dsp_EchoStats();
    EXPECT_GT(stats.answers, 40u);
    EXPECT_EQ(stats.wrong + stats.lost, 0u);
    EXPECT_LE(stats.minimumUs, stats.averageUs);
    EXPECT_LE(stats.averageUs, stats.maximumUs);
    EXPECT_LT(stats.maximumUs, 10'000u);

    dsp_LinkDown();
    sim_RunFor(200);
    EXPECT_GT(dsp_EchoStats().lost, 5u);
    dsp_EchoStop();
    sim_RunFor(50);
    const uint32_t lost = dsp_EchoStats().lost;
    sim_RunFor(50);
    EXPECT_EQ(dsp_EchoStats().lost, lost);
}

TEST(DspHealth, KeepsTheLatestHundredRecordsOfTheTaps) {
    static constexpr DspEventRow events[] = {dsp_EventFor<96, TASK_ID_CP, dsp_InstrCapture>};
    RunningDsp dsp;
    dsp_AddEvents(events);
    sim_StartTask(TASK_ID_CP, nullptr);
    dsp_InstrAssign(3, 1);
    dsp_InstrResume();
    EXPECT_EQ(dsp.Traffic(),
              "92: 0000, 002B 002B 002B 0001 002B 002B 002B 002B\n"
              "92: 0001, 002B 002B 002B 0001 002B 002B 002B 002B\n");
    sim_RunFor(1000);
    EXPECT_EQ(dsp_InstrRecord(0), nullptr);
    const DspInstrRecord* latest = dsp_InstrRecord(99);
    ASSERT_NE(latest, nullptr);
    EXPECT_LE(latest->streams[3].minimum, latest->streams[3].maximum);
    EXPECT_GT(latest->streams[4].minimum, latest->streams[4].maximum);  // no tap, no data

    for (uint16_t i = 0; i < 101; i++) {
        DspInstrRecord record{};
        record.streams[0].minimum = i;
        dsp_InstrCapture(record);
    }
    EXPECT_EQ(dsp_InstrRecord(0)->streams[0].minimum, 1);
    EXPECT_EQ(dsp_InstrRecord(99)->streams[0].minimum, 100);
    dsp_InstrClear();
    EXPECT_EQ(dsp_InstrRecord(0), nullptr);
}
