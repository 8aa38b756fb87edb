#include "trunking/system/huntReports.h"

#include <gtest/gtest.h>

#include "pers/interface/emergencyMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/interface/trunkMessages.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntResults.h"

namespace {

std::string told;

// What PERS hears from now on, in words.
void overhear() {
    told.clear();
    sim_OverhearPers([](const TaskMessageBody& body) {
        if (const auto* found = sim_As<NeighbourList>(body)) {
            told += std::to_string(found->count) + " found, on the one at " +
                    std::to_string(static_cast<int16_t>(found->current)) + ":";
            for (const auto& entry : found->entries) {
                if (entry.channel == 0) continue;
                told += " " + std::to_string(entry.channel) + "/" + std::to_string(entry.system) +
                        "/-" + std::to_string(entry.level);
            }
            told += "; ";
        } else if (const auto* site = sim_As<SiteStatus>(body)) {
            told += (site->valid ? "on " : "not on ") + std::to_string(site->channel) + "/" +
                    std::to_string(site->system) + "; ";
        } else if (const auto* frequencies = sim_As<StatusValues>(body)) {
            told += std::to_string(frequencies->values[0]) + " " +
                    std::to_string(frequencies->values[1]) + "; ";
        } else if (const auto* alarm = sim_As<AlarmRequest>(body)) {
            told += "alarm " + std::to_string(alarm->requestKind) + " by " +
                    std::to_string(alarm->trunkAddress.prefix) + "/" +
                    std::to_string(alarm->trunkAddress.ident) + " " +
                    std::to_string(alarm->values[0]) + "-" + std::to_string(alarm->values[1]) +
                    "; ";
        }
    });
}

std::string toldAfter(const std::function<void()>& steps) {
    huntScene_InCp(steps);
    sim_RunFor(10);
    return std::exchange(told, {});
}

void record(uint16_t channel) {
    hunt_RecordResult({.target = {{channel}, TRUNK_MODE_MPT},
                       .level = static_cast<int16_t>(-700 - channel),
                       .protocolValue = 0x1234});
}

}  // namespace

TEST(HuntReports, TheUserInterfaceLearnsWhatWasFoundAndWhereTheRadioIs) {
    huntScene_Start(SIM_MPT);
    overhear();
    EXPECT_EQ(toldAfter(hunt_ReportHuntResults), "");
    EXPECT_EQ(toldAfter(hunt_ReportChannelStatus), "not on 0/0; ");
    EXPECT_EQ(toldAfter(hunt_ReportFrequencies), "0 0; ");

    toldAfter([] {
        hunt_SetCurrentChannel(7, true, 0, 0);
        hunt_ReportCurrentChannel(7, 0x1234, 70, false);
        for (uint16_t channel = 1; channel <= 7; channel++) record(channel);
    });
    const std::string six =
        "1/4660/-701 2/4660/-702 3/4660/-703 4/4660/-704 5/4660/-705 6/4660/-706; ";
    EXPECT_EQ(toldAfter([] { record(8); }), "8 found, on the one at 6: " + six);

    const auto arriveOn = [](uint16_t channel) {
        return toldAfter([=] { hunt_ReportCurrentChannel(channel, 0x1234, 70, true); });
    };
    EXPECT_EQ(arriveOn(2), "8 found, on the one at 1: " + six);
    EXPECT_EQ(arriveOn(2), "");
    EXPECT_EQ(arriveOn(30), "1 found, on the one at 0: 30/4660/-700; ");
    EXPECT_EQ(toldAfter(hunt_ReportChannelStatus), "on 30/4660; ");
    EXPECT_EQ(toldAfter(hunt_ReportFrequencies), "420375000 410375000; ");
}

TEST(HuntReports, AStatusThatAsksForTheAlarmIsAnsweredOnlyWhenThatIsSet) {
    huntScene_Start(SIM_MPT);
    overhear();
    const auto notice = [](uint32_t action) {
        return toldAfter([=] {
            hunt_SendTrunkingNotice({.status = 9, .actionIndex = action},
                                    trunkAddr_Join({TRUNK_SCHEME_MPT, 1, 201}));
        });
    };
    hunt_SetNoticeAddressInfo(false, 3, 4);
    EXPECT_EQ(notice(23), "alarm 0 by 0/0 0-0; ");
    EXPECT_EQ(notice(25), "");
    hunt_SetNoticeAddressInfo(true, 3, 4);
    EXPECT_EQ(notice(25), "alarm 2 by 1/201 3-4; ");
    EXPECT_EQ(notice(26), "");
    EXPECT_EQ(sim_NewErrors(), "409(0x9,0x1a) ");
}
