#include "rf/receiver/rxProfile.h"

#include <gtest/gtest.h>

#include <sstream>

#include "rf/receiver/rxSwitch.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

struct Receiver : RunningRf {
    using RunningRf::RunningRf;

    // What the DSP is told of the bandwidth.
    std::string tune(const RxProfileParams& params) {
        Traffic();
        rx_UpdateProfile(profile, nullptr, params);
        return receive();
    }
    std::string receive() {
        rx_RequestRxOn(profile, nullptr);
        sim_RunFor(10);
        std::istringstream traffic(Traffic());
        std::string told;
        for (std::string line; std::getline(traffic, line);) {
            if (line.starts_with("127:") || line.starts_with("8:")) told += line + "; ";
        }
        return told;
    }

    RxProfile* profile = rx_AllocProfile({});
};

}  // namespace

TEST(ReceiveProfile, TellsTheDspItsBandwidth) {
    constexpr uint32_t HZ = 440'100'000;
    Receiver receiver;
    const struct {
        uint32_t channelType;
        uint32_t filter;
        const char* told;
    } rows[] = {
        {7, RX_FILTER_KEEP, "127: 0001, 0000; 8: 32E6; "},
        {1, 0, "127: 0002, 0000; 8: 1FCF; "},
        {2, 5, "127: 0004, 0005; 8: 2765; "},  // the filter has a deviation of its own
        {0, RX_FILTER_KEEP, "127: 0001, 0005; 8: 2765; "},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EXPECT_EQ(
            receiver.tune({.frequency = HZ, .channelType = row.channelType, .filter = row.filter}),
            row.told);
    }
    EXPECT_EQ(receiver.receive(), "");  // nothing has changed
    rx_SetFilter(9);
    EXPECT_EQ(receiver.tune({.frequency = HZ, .filter = RX_FILTER_KEEP}), "");
}

TEST(ReceiveProfile, TheSplitBandHasAMiddleBandwidthOfItsOwn) {
    Receiver receiver("VRDB4_1BC1");
    EXPECT_EQ(receiver.tune({.frequency = 440'100'000, .channelType = 1, .filter = 0}),
              "127: 0003, 0000; 8: 1FCF; ");
}

TEST(ReceiveProfile, TunesTheReceiverToEveryFrequencyOfTheBand) {
    Receiver receiver;
    for (uint32_t hz = 400'000'000; hz <= 470'000'000; hz += 612'500) {
        receiver.tune({.frequency = hz, .filter = RX_FILTER_KEEP});
        ASSERT_NEAR(rfBlock_OnAir().receiveHz, hz, 5);
    }
    const struct {
        uint32_t hz;
        uint8_t tuning;
    } rows[] = {{435'000'000, 126}, {399'000'000, 0}, {475'000'000, 255}};
    for (const auto& row : rows) {
        receiver.tune({.frequency = row.hz, .filter = RX_FILTER_KEEP});
        EXPECT_EQ(rx_GetCurrentLevelByte(), row.tuning);
    }
}

TEST(ReceiveProfile, ThereAreTen) {
    RxProfile* last = nullptr;
    for (int i = 0; i < 10; i++) last = rx_AllocProfile({});
    EXPECT_NE(last, nullptr);
    EXPECT_EQ(rx_AllocProfile({}), nullptr);
    rx_ReleaseProfile(last);
    EXPECT_EQ(rx_AllocProfile({}), last);
}
