#include "rf/receiver/noiseSquelch.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "rf/receiver/rxSwitch.h"
#include "rf/receiver/squelchResult.h"
#include "settings/board.h"
#include "sim/air/air.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

constexpr uint32_t HZ = 440'100'000;

// Lower and upper threshold, as the DSP has them.
std::string thresholds() {
    const DspCommand& command = dspChip_Last(74);
    return std::to_string(dspChip_Word(command, 0, 1)) + " " +
           std::to_string(dspChip_Word(command, 0, 2));
}

std::string thresholdsOf(uint32_t kind, NoiseSquelchMode mode, uint32_t setting) {
    rx_ApplyNoiseSquelch({.frequency = HZ, .channelKind = kind, .mode = mode, .setting = setting});
    return thresholds();
}

}  // namespace

TEST(NoiseSquelch, SettingsBecomeThresholds) {
    RunningRf rf;
    const struct {
        uint32_t kind;
        NoiseSquelchMode mode;
        uint32_t setting;
        const char* thresholds;
    } rows[] = {
        {0, NOISE_SQUELCH_PRESET, 0, "2583 2883"},
        {2, NOISE_SQUELCH_PRESET, 2, "2400 2600"},
        {0, NOISE_SQUELCH_EXPLICIT, 14, "1569 1744"},
        {0, NOISE_SQUELCH_FIXED, 0, "2750 32767"},
        {2, NOISE_SQUELCH_FIXED_OFFSET, 20, "2000 32767"},
        {2, NOISE_SQUELCH_FIXED_OFFSET, 0, "12000 32767"},
        {0, NOISE_SQUELCH_FIXED_OFFSET, 20, "0 32767"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EXPECT_EQ(thresholdsOf(row.kind, row.mode, row.setting), row.thresholds);
    }
    EXPECT_EQ(rx_GetNoiseSetting(HZ), 14);

    rx_SetNoiseSettingOnce(20, 1, HZ);
    EXPECT_EQ(thresholdsOf(1, NOISE_SQUELCH_PRESET, 0), "1536 1686");
    EXPECT_EQ(thresholdsOf(1, NOISE_SQUELCH_PRESET, 0), "3713 4113");

    const NoiseSquelchConfig wrong[] = {
        {HZ, 0, NOISE_SQUELCH_EXPLICIT, 7},      {HZ, 0, NOISE_SQUELCH_EXPLICIT, 21},
        {HZ, 0, NOISE_SQUELCH_PRESET, 3},        {HZ, 3, NOISE_SQUELCH_PRESET, 0},
        {HZ, 0, NOISE_SQUELCH_FIXED_OFFSET, 21},
    };
    for (const NoiseSquelchConfig& config : wrong) {
        EXPECT_TRUE(sim_StopOf([&config] { rx_ApplyNoiseSquelch(config); }).stopped);
    }
}

TEST(NoiseSquelch, HasDefaultsWithoutDatabases) {
    RunningRf rf("VRDB4_1B91");
    EXPECT_TRUE(rx_NoiseSquelchUsesDefaults());
    EXPECT_EQ(thresholdsOf(0, NOISE_SQUELCH_PRESET, 0), "2583 2583");
    EXPECT_EQ(thresholdsOf(2, NOISE_SQUELCH_PRESET, 2), "2400 2400");
    EXPECT_EQ(thresholdsOf(1, NOISE_SQUELCH_FIXED, 0), "4750 32767");
}

TEST(NoiseSquelch, FollowsAParabolaInTheSplitBand) {
    constexpr uint32_t SPLIT_BAND_CODE = 8;
    Personality radio = pages_Default();
    radio.set(band_bandCode, 0, 0, SPLIT_BAND_CODE);
    RunningRf rf(radio);
    EXPECT_EQ(thresholdsOf(0, NOISE_SQUELCH_EXPLICIT, 8), "2583 2883");
    EXPECT_EQ(thresholdsOf(0, NOISE_SQUELCH_EXPLICIT, 9),
              "2446 2721");  // + (343 * 17 - 19500) / 100
    EXPECT_EQ(thresholdsOf(0, NOISE_SQUELCH_EXPLICIT, 20), "555 655");
}

TEST(NoiseSquelch, OpensForACarrierOfTheChannelInUse) {
    static std::string heard;
    RunningRf rf;
    const RxProfileParams params{.frequency = HZ, .filter = RX_FILTER_KEEP};
    RxProfile* profile = rx_AllocProfile(params);
    rx_UpdateProfile(profile, nullptr, params);
    rx_RequestRxOn(profile, nullptr);
    rx_AddSquelchListener([](bool open) { heard += open ? '+' : '-'; });
    const struct {
        int16_t level;
        const char* heard;
    } steps[] = {{-1280, "-"}, {-1000, "+"}, {-1280, "-"}, {-1180, "+"}};
    for (const auto& step : steps) {
        SCOPED_TRACE(step.level);
        air_PutTestCarrier(HZ, step.level, 0);
        sim_RunFor(50);
        EXPECT_EQ(std::exchange(heard, {}), step.heard);
    }

    // A result that waits while the CP task leaves the channel says nothing about the next one.
    osMsg_PostCall(TASK_ID_CP, [] {
        dspChip_ReportWords(5, 1);
        cyg_thread_delay(1);
        rf_ClearSquelchResult();
    });
    sim_RunFor(20);
    bool open;
    EXPECT_FALSE(rf_ReadSquelchResult(&open));
}
