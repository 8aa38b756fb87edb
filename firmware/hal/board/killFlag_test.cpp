#include "hal/board/killFlag.h"

#include <gtest/gtest.h>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osBoot.h"
#include "sim/board/stateFiles.h"
#include "storage/flash/flash.h"

namespace {

// The end of the flag's block, as it lies in the chip.
struct Cells {
    Be16 words[2046];
    Be16 control;
    Be16 unused;
};
static_assert(sizeof(Cells) == 4096);

Cells& cells() { return *reinterpret_cast<Cells*>(stateFiles_Map(STATE_NOR) + 0x4000 - 4096); }

struct KillFlag : testing::Test {
    KillFlag() {
        flash_Init();
        osTask_BootOptionFlags()->s = true;
    }
};

}  // namespace

TEST_F(KillFlag, EachChangeCostsOneBit) {
    EXPECT_TRUE(hal_FlashToggleRead());  // a new chip
    EXPECT_TRUE(hal_FlashToggleSet(false));
    EXPECT_FALSE(hal_FlashToggleRead());
    for (uint32_t change = 1; change <= 50; change++) {
        EXPECT_TRUE(hal_FlashToggleSet(change % 2));
        EXPECT_TRUE(hal_FlashToggleSet(change % 2));  // nothing left to do
        EXPECT_EQ(hal_FlashToggleRead(), change % 2);
        ASSERT_EQ(hal_FlashToggleCount(), change);
    }
    EXPECT_EQ(cells().words[2043], 0);
    EXPECT_EQ(cells().words[2042], 0xFFFC);
    EXPECT_TRUE(hal_FlashToggleErase());
    EXPECT_TRUE(hal_FlashToggleRead());
}

TEST_F(KillFlag, RefusesWhatItCannotKeep) {
    ASSERT_TRUE(hal_FlashToggleSet(false));
    for (Be16& word : cells().words) word = 0;  // after 32,736 changes
    EXPECT_FALSE(hal_FlashToggleRead());
    EXPECT_FALSE(hal_FlashToggleSet(true));
    EXPECT_TRUE(hal_FlashToggleSet(false));

    ASSERT_TRUE(hal_FlashToggleErase());
    osTask_BootOptionFlags()->s = false;
    EXPECT_FALSE(hal_FlashToggleSet(true));
    osTask_BootOptionFlags()->s = true;
    cells().control = 0;  // not a block of this kind
    EXPECT_FALSE(hal_FlashToggleSet(true));
    EXPECT_FALSE(hal_FlashToggleRead());
}
