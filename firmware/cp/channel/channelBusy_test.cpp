#include "cp/channel/channelBusy.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "sim/air/air.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t SIMPLEX = 1, BY_LEVEL = 8;
constexpr uint32_t SIMPLEX_HZ = 440'100'000, BY_LEVEL_HZ = 447'000'000;
constexpr int16_t STRONG = -600, WEAK = -1150;
constexpr uint32_t HANG_MS = 200;

Personality withHang() {
    Personality radio = pages_Default();
    radio.set(monitor_busyHangMs, 0, 0, HANG_MS);
    radio.set(channel_profile, BY_LEVEL, 0, 2);
    radio.set(profile_busyDetection, 2, 0, 1);
    return radio;
}

struct ChanStat : testing::Test {
    ChanStat() : radio(withHang()) {
        radio.Start();
        radio.Select(SIMPLEX);
    }
    // The carrier begins, ends after the first time, and the second one passes.
    std::string Hear(uint32_t hz, int16_t level, uint32_t onMs, uint32_t offMs) {
        air_PutTestCarrier(hz, level, 0);
        sim_RunFor(onMs);
        air_PutTestCarrier(0, 0, 0);
        sim_RunFor(offMs);
        return radio.Told();
    }
    RunningCp radio;
};

}  // namespace

TEST_F(ChanStat, TellsWhenTheChannelIsBusyAndFree) {
    const struct {
        uint16_t channel;
        uint32_t hz;
        int16_t level;
        uint32_t onMs, offMs;
        const char* told;
    } steps[] = {
        {SIMPLEX, SIMPLEX_HZ, STRONG, 100, 100, "busy "},             // the hang time runs,
        {SIMPLEX, SIMPLEX_HZ, STRONG, 100, 300, "free "},             // and starts anew
        {SIMPLEX, BY_LEVEL_HZ, STRONG, 100, 300, ""},                 // elsewhere
        {BY_LEVEL, BY_LEVEL_HZ, WEAK, 100, 300, "changes entered "},  // below the threshold
        {BY_LEVEL, BY_LEVEL_HZ, STRONG, 100, 300, "busy free "},
    };
    uint16_t channel = SIMPLEX;
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        std::string told;
        if (step.channel != channel) told = radio.Select(channel = step.channel);
        told += Hear(step.hz, step.level, step.onMs, step.offMs);
        EXPECT_EQ(told, step.told);
    }
}

TEST_F(ChanStat, KnowsNothingWhileTheRadioTransmits) {
    air_PutTestCarrier(SIMPLEX_HZ, STRONG, 0);
    sim_RunFor(100);
    EXPECT_EQ(chanStat_BusyState(), BUSY_BUSY);
    osMsg_Send(TASK_ID_CP, TxRequest{});
    sim_RunFor(100);
    EXPECT_EQ(chanStat_BusyState(), BUSY_UNKNOWN);
    EXPECT_TRUE(chanStat_Latched());  // as it was before
    osMsg_Send(TASK_ID_CP, TxCancel{});
    sim_RunFor(100);
    EXPECT_EQ(chanStat_BusyState(), BUSY_BUSY);
    EXPECT_EQ(radio.Told(), "busy accepted:0 free tx-on tx-on ended:0 tx-off busy ");
}

TEST_F(ChanStat, ScannersSayWhatTheStateIs) {
    const struct {
        ChannelActivityRecord activity;
        BusyState before, heard, after;
    } rows[] = {
        {{}, BUSY_FREE, BUSY_BUSY, BUSY_FREE},
        {{.fixed = true, .fixedValue = BUSY_BUSY}, BUSY_BUSY, BUSY_BUSY, BUSY_BUSY},
        {{.forced = true, .forcedValue = BUSY_BUSY}, BUSY_FREE, BUSY_BUSY, BUSY_FREE},
    };
    static ChannelCallConfig config;
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        config = {.activity = row.activity};
        osMsg_PostCall(TASK_ID_CP, [] {
            chanStat_Start(config, SIMPLEX_HZ, 0);
            chanStat_Activate();
        });
        sim_RunFor(1);
        EXPECT_EQ(chanStat_IsBusy(), row.activity.forced || row.activity.fixed);
        sim_RunFor(100);
        EXPECT_EQ(chanStat_BusyState(), row.before);
        air_PutTestCarrier(SIMPLEX_HZ, STRONG, 0);
        sim_RunFor(100);
        EXPECT_EQ(chanStat_BusyState(), row.heard);
        air_PutTestCarrier(0, 0, 0);
        sim_RunFor(400);
        EXPECT_EQ(chanStat_BusyState(), row.after);
    }
}
