#include "rf/synth/baseband.h"

#include <gtest/gtest.h>

#include "sim/testing/runningRf.h"
#include "storage/flash/flash.h"

TEST(Baseband, TheDspHearsOfTheFirstRequestAndTheLastRelease) {
    RunningRf rf;
    rf.Traffic();
    const auto sent35 = [&rf] {
        std::string values;
        const std::string lines = rf.Traffic();
        for (size_t at = 0; (at = lines.find("35: ", at)) != std::string::npos; at++) {
            values += lines.substr(at + 4, 4) + " ";
        }
        return values;
    };
    const struct {
        RfLinkMode mode;
        const char* atRelease;
    } cases[] = {{RF_LINK_NONE, ""}, {RF_LINK_RECEIVE, "0001 "}, {RF_LINK_TRANSMIT, "0002 "}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.mode);
        rf_SetPeripheralLinkMode(row.mode);
        rf_SetHwRequestBits(RF_REQUEST_SWITCHING);
        EXPECT_EQ(sent35(), "0000 ");
        rf_SetHwRequestBits(RF_REQUEST_OUT_OF_LOCK);
        rf_ClearHwRequestBits(RF_REQUEST_SWITCHING);
        EXPECT_EQ(sent35(), "");
        rf_ClearHwRequestBits(RF_REQUEST_OUT_OF_LOCK);
        EXPECT_EQ(sent35(), row.atRelease);
        rf_ClearHwRequestBits(RF_REQUEST_OUT_OF_LOCK);
        EXPECT_EQ(sent35(), "");
    }
}

TEST(Baseband, LevelsHaveTheirRangesAndOutputs) {
    flash_SetBoardName("VRDB4_1B91");
    const struct {
        RfLevel level;
        uint32_t millivolts;
        uint32_t raw;
        RfLevelResult result;
    } cases[] = {
        {RF_LEVEL_SIGNAL, 1500, 512, RF_LEVEL_HAS_NO_OUTPUT},
        {RF_LEVEL_GAIN, 3000, 255, RF_LEVEL_IS_SET},
        {RF_LEVEL_GAIN, 3012, 256, RF_LEVEL_IS_TOO_HIGH},
        {RF_LEVEL_DAC_A, 3, 1, RF_LEVEL_IS_SET},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        EXPECT_EQ(rf_LevelMillivoltsToRaw(row.level, row.millivolts), row.raw);
        EXPECT_EQ(rf_SetLevelRaw(row.level, row.raw), row.result);
    }
    EXPECT_EQ(rf_GetLevelMillivolts(RF_LEVEL_GAIN), 3000);
    flash_SetBoardName("VRDB4_1B90");
    EXPECT_EQ(rf_SetLevelRaw(RF_LEVEL_DAC_A, 1), RF_LEVEL_HAS_NO_OUTPUT);
}
