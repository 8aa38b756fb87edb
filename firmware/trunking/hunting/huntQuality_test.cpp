#include "trunking/hunting/huntQuality.h"

#include <gtest/gtest.h>

#include "settings/hunting.h"
#include "sim/sim.h"
#include "sim/testing/huntScene.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntChannel.h"

TEST(HuntQuality, TheLevelIsTheMeanOfRecentFramesOfThisChannel) {
    huntScene_Start(SIM_MPT);
    const int16_t raw = hunt_GetRawLevel();
    const int16_t faded[] = {-900, -1100, 0}, unmeasured[] = {0, 0};
    hunt_AddSignalSamples(faded);
    hunt_AddSignalSamples(unmeasured);
    hunt_AddFrameLevel(HUNT_NO_SIGNAL, 2);
    hunt_AddFrameLevel(-500, 3);
    hunt_AddFrameLevel(-700, 2);
    EXPECT_EQ(hunt_GetSignalLevel(), -800);
    sim_RunFor(1500);
    EXPECT_EQ(hunt_GetSignalLevel(), raw);

    hunt_AddSignalSample(-700);
    hunt_SetCurrentChannel(21, true, 0, 0);
    EXPECT_EQ(hunt_GetSignalLevel(), raw);
}

TEST(HuntQuality, AFrameThatStaysAwayCountsAsBad) {
    huntScene_Start(SIM_MPT);
    huntScene_InCp(hunt_StartErrorRate);
    for (int frame = 0; frame < 31; frame++) hunt_RecordFrame(true);
    EXPECT_EQ(hunt_GetErrorRate(), HUNT_NO_FIGURE);
    sim_RunFor(130);
    EXPECT_EQ(hunt_GetErrorRate(), 9687);
    hunt_RestartFrameTimer();
    sim_RunFor(1000);
    EXPECT_EQ(hunt_GetErrorRate(), 9687);
    hunt_StartFrameTimer();
    sim_RunFor(3000);
    EXPECT_EQ(hunt_GetErrorRate(), 0);
}

TEST(ErrCheck, WindowsOfFramesDecide) {
    huntScene_Start(SIM_MPT, [](Personality& pages) {
        for (const ParamField field : {hunting_probeFrames, hunting_serviceFrames})
            pages.set(field, 1, 0, 3);
        for (const ParamField field : {hunting_probeBadLimit, hunting_serviceBadLimit})
            pages.set(field, 1, 0, 1);
        for (const ParamField field : {hunting_probeWindows, hunting_serviceWindows})
            pages.set(field, 1, 0, 2);
    });
    // A frame is . or x; | is another channel and _ a silence. Verdicts stand behind their frames.
    const struct {
        ErrCheckSet set;
        ErrCheckMode mode;
        const char* course;
    } cases[] = {
        {ERRCHECK_PROBE, ERRCHECK_ONCE, "x....xGxxx_"},
        {ERRCHECK_PROBE, ERRCHECK_ONCE, "....xxB......"},
        {ERRCHECK_PROBE, ERRCHECK_CONTINUOUS, "xxx......G"},
        {ERRCHECK_PROBE, ERRCHECK_ONCE, "....._S_"},
        {ERRCHECK_SERVICE, ERRCHECK_CONTINUOUS, "...x..xx....B..._S"},
        {ERRCHECK_SERVICE, ERRCHECK_CONTINUOUS, "xxxx|........."},
        {ERRCHECK_SERVICE, ERRCHECK_ONCE, "..xG"},
    };
    static std::string seen;
    for (const auto& row : cases) {
        seen.clear();
        errcheck_PostArm({row.set, row.mode, 1000}, false,
                         [](ErrCheckVerdict it) { seen += " BGS"[it]; });
        errcheck_PostStart();
        for (const char step : std::string_view(row.course)) {
            if (isupper(step)) continue;
            seen += step;
            if (step == '.' || step == 'x') errcheck_PostFrame(step == 'x');
            if (step == '|') hunt_SetCurrentChannel(21, true, 0, 0);
            if (step == '_') sim_RunFor(1010);
        }
        EXPECT_EQ(seen, row.course);
    }
}
