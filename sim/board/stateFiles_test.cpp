#include "sim/board/stateFiles.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "sim/testing/powerCut.h"

TEST(StateFiles, ADirectoryIsOneRadioAndOutlastsItsProcess) {
    std::string directory = testing::TempDir() + "radio-XXXXXX";
    ASSERT_NE(mkdtemp(directory.data()), nullptr);
    const char* place = directory.c_str();
    EXPECT_EQ(sim_Boot(~0u,
                       [place] {
                           ASSERT_TRUE(stateFiles_Open(place));
                           stateFiles_Map(STATE_SPI)[7] = 0x12;
                       }),
              SIM_FINISHED);
    ASSERT_TRUE(stateFiles_Open(place));
    EXPECT_EQ(stateFiles_Map(STATE_SPI)[7], 0x12);
    EXPECT_EQ(stateFiles_Map(STATE_SPI)[8], 0xFF);
    EXPECT_EQ(stateFiles_Map(STATE_RAM)[7], 0);
    EXPECT_EQ(sim_Boot(~0u, [place] { EXPECT_FALSE(stateFiles_Open(place)); }), SIM_FINISHED);
    std::error_code ignored;
    std::filesystem::remove_all(directory, ignored);
}
