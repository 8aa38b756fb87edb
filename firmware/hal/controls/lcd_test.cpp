#include "hal/controls/lcd.h"

#include <gtest/gtest.h>

#include "hal/board/spi.h"
#include "hal/controls/backlight.h"
#include "platform/BaseLibrary/sidata.h"
#include "sim/board/headChip.h"
#include "sim/sim.h"

namespace {

int notice = -1;

void onNotice(const DisplayContrastNotice& message) { notice = message.changed; }
constexpr MsgRow messages[] = {on<0x8405, onNotice>};

struct Display : testing::Test {
    Display() {
        spi_Init();
        sim_StartTask(TASK_ID_UIMMI_ENGINE, osMsg_Dispatch<messages>);
        sim_StartTask(TASK_ID_PERS, nullptr);
        dispHal_Start();
    }
};

using Handler = void (*)(const TestCommandBlock& command, TestCommandResult& result);

TestStatus run(Handler handler, std::initializer_list<int32_t> values) {
    TestCommandBlock command{};
    sidata_Init(command.parameters, sidata_FLAVOUR_INT_32S);
    for (int32_t value : values) sidata_AppendSigned(command.parameters, value);
    TestCommandResult result{};
    handler(command, result);
    return result.status;
}

unsigned darkPixelsIn(unsigned column) {
    unsigned count = 0;
    for (unsigned row = 0; row < SCREEN_ROWS; row++) count += headChip_Pixel(column, row);
    return count;
}

}  // namespace

TEST_F(Display, AFrameArrivesPixelByPixel) {
    static DisplayFrame frame;
    frame[0][0] = 0x01;
    frame[7][127] = 0x08;
    frame[3][64] = 0x80;
    dispHal_Flush();  // there is no frame yet
    dispHal_SetFrame(&frame);
    dispHal_Flush();
    for (unsigned column = 0; column < SCREEN_COLUMNS; column++) {
        const bool drawn = column == 0 || column == 64 || column == 127;
        EXPECT_EQ(darkPixelsIn(column), drawn ? 1u : 0u) << column;
    }
    EXPECT_TRUE(headChip_Pixel(0, 0));
    EXPECT_TRUE(headChip_Pixel(64, 31));
    EXPECT_TRUE(headChip_Pixel(127, 59));
}

TEST_F(Display, RepairsItselfWhileItIsOn) {
    dispHal_Resume(50);
    EXPECT_TRUE(headChip_ScreenOn());
    EXPECT_EQ(headChip_Contrast(), 31);
    EXPECT_EQ(run(hal_TestCmdF1, {0xAE, 0}), TEST_STATUS_OK);  // as interference might
    EXPECT_FALSE(headChip_ScreenOn());
    sim_RunFor(5000);
    EXPECT_TRUE(headChip_ScreenOn());
    dispHal_ClearFrame();
    sim_RunFor(5000);
    EXPECT_FALSE(headChip_ScreenOn());
}

TEST_F(Display, TheContrastFollowsPercentAndSteps) {
    const struct {
        uint8_t percent;
        uint8_t contrast;
    } cases[] = {{0, 23}, {25, 27}, {50, 31}, {75, 42}, {100, 53}, {200, 53}, {255, 31}};
    for (const auto& row : cases) {
        dispHal_InitContrast(row.percent);
        EXPECT_EQ(headChip_Contrast(), row.contrast) << unsigned{row.percent};
    }
    dispHal_StepContrast(CONTRAST_DOWN);
    EXPECT_EQ(headChip_Contrast(), 30);
    EXPECT_EQ(notice, 1);
    dispHal_InitContrast(100);
    dispHal_StepContrast(CONTRAST_UP);
    EXPECT_EQ(headChip_Contrast(), 53);
    EXPECT_EQ(notice, 0);
}

TEST_F(Display, ShowsTestPatterns) {
    EXPECT_EQ(run(hal_TestCmd1C, {12}), TEST_STATUS_BAD_PARAMETER);
    EXPECT_EQ(run(hal_TestCmd1C, {10}), TEST_STATUS_OK);
    EXPECT_EQ(darkPixelsIn(0), SCREEN_ROWS);
    EXPECT_EQ(darkPixelsIn(127), SCREEN_ROWS);
    for (unsigned column = 10; column < 60; column++) {
        EXPECT_EQ(darkPixelsIn(column), 4u) << column;          // top, bottom, two diagonals
        const unsigned row = column * (SCREEN_ROWS - 1) / 127;  // from corner to corner
        EXPECT_TRUE(headChip_Pixel(column, row) || headChip_Pixel(column, row + 1)) << column;
    }
    EXPECT_EQ(run(hal_TestCmd1C, {1}), TEST_STATUS_OK);
    const bool first = headChip_Pixel(64, 0);
    sim_RunFor(1600);
    EXPECT_NE(headChip_Pixel(64, 0), first);  // it has moved by one field
    EXPECT_EQ(run(hal_TestCmd1C, {0}), TEST_STATUS_OK);
    sim_RunFor(500);
    EXPECT_EQ(darkPixelsIn(64), 0u);
}
