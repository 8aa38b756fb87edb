#include "rf/receiver/oscMeasure.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "rf/synth/baseband.h"
#include "rf/synth/refClock.h"
#include "sim/air/air.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

constexpr uint32_t HZ = 440'100'000;
constexpr uint32_t WHOLE_RUN_MS = 1300;  // 500 samples

int32_t reportedError = INT32_MAX;
std::string results;

void onReport(const OscErrorReport& report) {
    EXPECT_EQ(report.frequency, HZ);
    EXPECT_EQ(report.inputOscillator, 26'000'000u);
    reportedError = report.error;
}

void onResult(bool passed, int32_t txCorrection, int32_t rxCorrection, int32_t) {
    results += passed ? "passed " : "failed ";
    results += std::to_string(txCorrection) + " " + std::to_string(rxCorrection);
}

}  // namespace

TEST(OscillatorMeasurement, FindsTheErrorOfTheCrystal) {
    RunningRf rf;
    // A carrier that seems to be too high means a crystal that is too slow, by as many millionths.
    const struct {
        int32_t carrierAboveHz;
        int32_t crystalErrorHz;
    } rows[] = {{0, 0}, {440, -26}, {-1320, 78}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.carrierAboveHz);
        air_PutTestCarrier(HZ + static_cast<uint32_t>(row.carrierAboveHz), -600, 0);
        feMeas_RequestA(onReport, onResult, HZ);
        sim_RunFor(WHOLE_RUN_MS);
        EXPECT_NEAR(reportedError, row.crystalErrorHz, 2);
    }
    EXPECT_EQ(results, "");
}

TEST(OscillatorMeasurement, ChecksCorrections) {
    RunningRf rf;
    air_PutTestCarrier(HZ, -600, 0);
    feMeas_RequestA(onReport, onResult, HZ);
    sim_RunFor(WHOLE_RUN_MS);

    // The crystal is right: what tunes the receiver away from the carrier is wrong.
    const struct {
        int32_t rxCorrection;
        const char* result;
    } rows[] = {{5, "passed 34 5"}, {12, "failed 34 12"}, {-12, "failed 34 -12"}};
    for (const auto& row : rows) {
        feMeas_RequestB(onReport, onResult, row.rxCorrection, 34);
        sim_RunFor(WHOLE_RUN_MS);
        EXPECT_EQ(std::exchange(results, {}), row.result);
        EXPECT_EQ(rf_OscillatorCorrection(false, HZ), row.rxCorrection);
        EXPECT_EQ(rf_OscillatorCorrection(true, HZ), 34);
    }

    feMeas_RequestB(onReport, onResult, 0, 0);
    sim_RunFor(200);
    feMeas_RequestB(onReport, onResult, 1, 1);  // ends the running one and has to be repeated
    sim_RunFor(WHOLE_RUN_MS);
    EXPECT_EQ(std::exchange(results, {}), "failed 0 0");

    rf_SetLevelMillivolts(RF_LEVEL_GAIN, 2100);  // the receiver is overdriven
    feMeas_RequestB(onReport, onResult, 0, 0);
    sim_RunFor(WHOLE_RUN_MS);
    EXPECT_EQ(std::exchange(results, {}), "failed 0 0");
}
