#include "hal/controls/volume.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/adc.h"
#include "hal/board/spi.h"
#include "hal/power/supply.h"
#include "platform/osBoot.h"
#include "sim/board/panel.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"

namespace {

std::string heard;

void onVolume(uint8_t level, VolumeSource source) {
    heard += std::to_string(level) + (source == VOLUME_CHANGED ? " " : "! ");
}

void configure(uint8_t minimum) {
    hal_PostVolumeConfig(minimum, 0, onVolume);
    sim_RunFor(0);
}

// What is heard after the knob was turned and sampled.
std::string turn(const char* knob) {
    panel_Do(knob);
    adc_ScanCached(false);
    knob_Sample();
    return std::exchange(heard, {});
}

struct Volume : testing::Test {
    Volume() {
        paramDb_Init(true);  // no settings
        osTask_KeepOrClearPersistentArea(false);
        supply_Init();
        spi_Init();
        adc_Init();
        sim_StartTask(TASK_ID_HAL);
        panel_Do("knob 0");
        for (int i = 0; i < 3; i++) turn("knob 0");  // until its reading has settled
    }
};

}  // namespace

TEST_F(Volume, FollowsTheKnob) {
    configure(0);
    EXPECT_EQ(std::exchange(heard, {}), "0! ");
    EXPECT_EQ(turn("knob 100"), "255 ");
    EXPECT_EQ(turn("knob 98"), "");  // it trembles
    EXPECT_EQ(turn("knob 90"), "241 ");
    EXPECT_EQ(turn("knob 2"), "12 ");
    EXPECT_EQ(turn("knob 0"), "0 ");

    configure(51);  // the least that is heard is not the level
    EXPECT_EQ(std::exchange(heard, {}), "51! ");
    EXPECT_EQ(vol_Level(), 0);
}

TEST_F(Volume, ALevelSetFromOutsideHoldsUntilTheKnobMovesFar) {
    configure(0);
    heard.clear();
    vol_PostOverride(200, 10);
    sim_RunFor(0);
    EXPECT_EQ(std::exchange(heard, {}), "200 ");
    EXPECT_EQ(turn("knob 4"), "");
    configure(0);  // a user interface that starts anew
    EXPECT_EQ(std::exchange(heard, {}), "200 ");
    EXPECT_EQ(turn("knob 50"), "185 ");

    vol_PostOverride(7, 10);
    vol_PostClearOverride();
    vol_PostClearOverride();  // nothing to clear
    sim_RunFor(0);
    EXPECT_EQ(heard, "7 185 ");
}
