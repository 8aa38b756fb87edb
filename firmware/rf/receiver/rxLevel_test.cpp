#include "rf/receiver/rxLevel.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "rf/receiver/rxSwitch.h"
#include "settings/board.h"
#include "sim/air/air.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

constexpr uint32_t HZ = 440'100'000;

std::string changes;

template <char Name>
void onChange(int16_t, uint32_t frequency, bool open) {
    EXPECT_EQ(frequency, HZ);
    changes += Name;
    changes += open ? "+ " : "- ";
}

Personality radioWithLevels() {
    Personality radio = pages_Default();
    radio.set(receiverBand_indexedLevel1, 0, 0, 118);
    radio.set(band_strongDetectorOn, 0, 0, 1);
    return radio;
}

struct Receiver : RunningRf {
    Receiver() : RunningRf(radioWithLevels()) {
        const RxProfileParams params{.frequency = HZ, .filter = RX_FILTER_KEEP};
        RxProfile* profile = rx_AllocProfile(params);
        rx_UpdateProfile(profile, nullptr, params);
        rx_RequestRxOn(profile, nullptr);
        sim_RunFor(10);
    }
};

// The thresholds that the DSP has now, in dBm.
std::string thresholds() {
    const DspCommand& command = dspChip_Last(46);
    std::string text;
    for (uint16_t i = 0; i < 2 * dspChip_Word(command, 3); i++) {
        text += std::to_string(static_cast<int16_t>(dspChip_Word(command, 1, i)) / 10);
        text += i % 2 == 0 ? ".." : " ";
    }
    return text;
}

}  // namespace

TEST(ReceiveLevel, DetectorsFollowACarrier) {
    Receiver receiver;
    rf_AddKeyedPair(RX_DETECTOR_INDEXED, onChange<'i'>);
    rf_AddKeyedPair(RX_DETECTOR_CHANNEL, onChange<'c'>);
    rf_AddKeyedPair(RX_DETECTOR_THRESHOLD, onChange<'t'>);
    rf_AddKeyedPair(RX_DETECTOR_STRONG, onChange<'s'>);
    rx_ApplyDetectorConfig({.channelDetector = true,
                            .indexedDetector = true,
                            .thresholdDetector = true,
                            .useBandLevels = true},
                           HZ);
    sim_RunFor(100);
    EXPECT_EQ(changes, "");  // nobody has asked yet
    rx_RestartLevelMonitor();
    const struct {
        int16_t level;
        const char* changes;
    } steps[] = {
        {-1280, "i- c- t- s- "},  // the first report tells all
        {-1190, "t+ "},          {-1120, "i+ "},
        {-900, "c+ "},           {-1130, ""},  // each closes 4 dB below
        {-1150, "c- "},          {-100, "c+ s+ "},
        {-1280, "i- c- t- s- "},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.level);
        air_PutTestCarrier(HZ + 2'000, step.level, 0);
        sim_RunFor(110);
        EXPECT_EQ(std::exchange(changes, {}), step.changes);
        EXPECT_EQ(rx_GetLastLevel(), step.level);
        EXPECT_EQ(rx_ReadDspLevel(), step.level);
    }
    rx_StopLevelMonitor();
    air_PutTestCarrier(HZ, -500, 0);
    sim_RunFor(110);
    EXPECT_EQ(changes, "");
}

TEST(ReceiveLevel, ThresholdsComeFromTheBandAndFromTheCaller) {
    Receiver receiver;
    const LevelDetectorConfig channel{.channelDetector = true, .useBandLevels = true};
    const LevelDetectorConfig indexed{.indexedDetector = true};
    const struct {
        void (*before)();
        LevelDetectorConfig config;
        const char* thresholds;  // the last pair: the detector of strong signals
    } steps[] = {
        {[] {}, channel, "-114..-110 -50..-30 "},
        {[] { rx_SetChannelLevelOverride(-90, 10, HZ); }, channel, "-100..-90 -50..-30 "},
        {[] {}, channel, "-114..-110 -50..-30 "},  // that was for once
        {[] {}, {.channelDetector = true, .level = -85}, "-89..-85 -50..-30 "},
        {[] { rx_ResetThresholdIndex(HZ); }, indexed, "-119..-115 -50..-30 "},
        {[] { rx_SelectThresholdIndex(1, HZ); }, indexed, "-122..-118 -50..-30 "},
        {[] { rx_SelectThresholdIndex(2, HZ); }, indexed, "-122..-118 -50..-30 "},  // not lower
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        step.before();
        rx_ApplyDetectorConfig(step.config, HZ);
        EXPECT_EQ(thresholds(), step.thresholds);
    }
}

TEST(ReceiveLevel, ListenersHearOfTheFrequencyTheyAskedFor) {
    static std::string heard;
    Receiver receiver;
    rx_ApplyDetectorConfig({.channelDetector = true, .useBandLevels = true}, HZ);
    rx_AddLevelListener([](int16_t, uint32_t, RxDetector, RxDetectorState) { heard += "armed "; },
                        0, RX_DETECTOR_CHANNEL, false);
    rx_AddLevelListener([](int16_t, uint32_t, RxDetector, RxDetectorState) { heard += "other "; },
                        HZ + 1, RX_DETECTOR_CHANNEL, true);
    constexpr RxLevelListener always = [](int16_t level, uint32_t, RxDetector,
                                          RxDetectorState state) {
        heard += std::to_string(level) + (state == RX_DETECTOR_OPEN ? "+ " : "- ");
    };
    rx_AddLevelListener(always, HZ, RX_DETECTOR_CHANNEL_TOO, true);
    air_PutTestCarrier(HZ, -1000, 0);
    sim_RunFor(30);
    EXPECT_EQ(std::exchange(heard, {}), "-1000+ ");
    rx_RestartLevelMonitor();
    rx_RemoveLevelListener(always);
    sim_RunFor(30);
    EXPECT_EQ(heard, "armed ");
}
