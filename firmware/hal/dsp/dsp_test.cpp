#include "hal/dsp/dsp.h"

#include <gtest/gtest.h>

#include "hal/dsp/dspBoot.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"

TEST(Dsp, Starts) {
    images_WriteDsp(stateFiles_Map(STATE_NOR) + 0x360000, 0x50000);
    ASSERT_TRUE(dsp_BootLoad());
    sim_RunFor(21);
    dsp_LinkInit();
    uint16_t reply = 0;
    ASSERT_TRUE(dsp_Command(0, {}, &reply));
    EXPECT_EQ(reply, 1);
}
