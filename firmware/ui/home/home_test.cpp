// The home screen of a whole radio on conventional channels: worked by its keys, read from its
// display.
#include "ui/home/home.h"

#include <gtest/gtest.h>

#include "sim/testing/frontPanel.h"
#include "sim/testing/wholeRadio.h"

TEST(Home, ScrollKeysChangeTheChannel) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
        sim_NewErrors();
        simPanel_Press("down down up");
        EXPECT_EQ(simPanel_Text(), "Repeater / Local / Zones  Menu");
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}
