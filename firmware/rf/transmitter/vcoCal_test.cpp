#include "rf/transmitter/vcoCal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "cp/task/cpEvents.h"
#include "rf/receiver/rxCurves.h"
#include "rf/transmitter/txKeying.h"
#include "service/handlers/cmdCalibration.h"
#include "settings/board.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"
#include "storage/config/persStore.h"

namespace {

struct Calibration : RunningRf {
    explicit Calibration(const Personality& radio = pages_Default()) : RunningRf(radio) {
        sim_StartTask(TASK_ID_PERS, onMessage);
    }

    static bool onMessage(const TaskMessageBody& body) {
        if (body.id != CP_RADIO_STARTED) return false;
        told = osMsg_EventValue(body) != 0 ? "may start" : "may not start";
        return true;
    }

    std::string toldAfter(uint32_t ms) {
        sim_RunFor(ms);
        return std::exchange(told, {});
    }

    static inline std::string told;
};

bool areMeasured(const uint16_t (&gains)[8]) {
    return std::all_of(gains, gains + 8, [](uint16_t gain) { return gain > 8600 && gain < 8900; });
}

}  // namespace

TEST(VcoCalibration, LetsTheRadioStartAndKeepsItsValues) {
    Calibration radio;
    persStore_Load(false);
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(500), "may start");
    uint16_t gains[8];
    rf_GetVcoGains(gains);
    EXPECT_TRUE(areMeasured(gains));

    // From now on its own values are the measure, and they have to fit better.
    const uint32_t nothing[8]{};
    const uint16_t none[8]{};
    rf_SetVcoGainTable(nothing, none);
    vcoCal_LoadFromCp();
    EXPECT_EQ(radio.toldAfter(0), "may start");
    rf_GetVcoGains(gains);
    EXPECT_TRUE(areMeasured(gains));
    uint32_t midpoints[8];
    int16_t others[8];
    for (uint32_t i = 0; i < 8; i++) midpoints[i] = 404'375'000 + i * 8'750'000;
    std::fill_n(others, 8, 7800);
    vcoCal_Store(midpoints, others);
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(3000), "may not start");

    // Those of another band don't count.
    midpoints[0]++;
    vcoCal_Store(midpoints, others);
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(500), "may start");
}

TEST(VcoCalibration, IsTriedOnceMoreWhenASegmentDoesNotFit) {
    Personality personality = pages_Default();
    personality.set(band_modulationGain, 0, 7, 6000);
    Calibration radio(personality);
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(1200), "");
    EXPECT_EQ(radio.toldAfter(500), "may not start");
}

TEST(VcoCalibration, DoesNotHelpARadioWithoutItsSquelchPoints) {
    Personality personality = pages_Default();
    personality.set(receiverBand_squelchPoint, 0, 1, 3000);  // above the first one
    Calibration radio(personality);
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(500), "may not start");
}

TEST(VcoCalibration, EndsAlsoWithoutDatabases) {
    RunningRf rf("VRDB4_1B91");
    sim_StartTask(TASK_ID_PERS, Calibration::onMessage);
    vcoCal_StartFromCp();
    sim_RunFor(1500);
    EXPECT_EQ(Calibration::told, "may not start");
}

TEST(VcoCalibration, LeavesAChannelItsModulation) {
    Calibration radio;
    TxConfigObject* channel = rf_AllocTxObject({});
    vcoCal_ApplyStored();
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(100), "");
    rf_PostTxObjectConfigure(channel, nullptr, {.frequency = 440'100'000, .powerRow = 5});
    EXPECT_EQ(radio.toldAfter(500), "may start");
    rf_RequestKey(channel, nullptr);
    sim_RunFor(20);
    EXPECT_NEAR(rfBlock_OnAir().deviationHz, 2500, 20);
}

TEST(VcoCalibration, OfTheStartIsNotTakenAwayByATechnicians) {
    Calibration radio;
    vcoCal_StartFromCp();
    EXPECT_EQ(radio.toldAfter(100), "");
    TestCommandBlock calibrate{};
    sidata_Init(calibrate.parameters, sidata_FLAVOUR_INT_32S);
    for (const int32_t value : {0, 35}) sidata_AppendSigned(calibrate.parameters, value);
    TestCommandResult result{};
    cmdCalibration_Gains(calibrate, result);
    EXPECT_EQ(result.status, TEST_STATUS_REFUSED);
    EXPECT_EQ(radio.toldAfter(500), "may start");
}
