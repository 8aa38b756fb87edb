#include "hal/board/boardId.h"

#include <gtest/gtest.h>

#include "hal/board/fpga.h"
#include "hal/board/spi.h"
#include "platform/BaseLibrary/sidata.h"
#include "storage/flash/flash.h"

TEST(BoardId, TheNameTellsWhatTheHardwareIs) {
    const struct {
        const char* name;
        uint32_t group;
        uint32_t revision;
        uint32_t family;
        uint16_t type;
    } cases[] = {
        {"VRDB4", 1, 0, 0, 0},
        {"VRDB4_1B91", 1, 1, 2, 'B' << 8 | '9'},
        {"VRDB4_1B90xx1", 0, 0, 0, 'B' << 8 | '9'},
        {"ABCD4_1B92xx2", 1, 2, 0, 'B' << 8 | '9'},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        flash_SetBoardName(row.name);
        EXPECT_EQ(hal_VariantGroup(), row.group);
        EXPECT_EQ(hal_BoardRevision(), row.revision);
        EXPECT_EQ(hal_FamilyCode(), row.family);
        EXPECT_EQ(hal_BoardTypeChars(), row.type);
        EXPECT_EQ(hal_HardwareVariant(), 2u);
        EXPECT_EQ(hal_ReferenceClockKind(), 2u);
    }
    flash_SetBoardName("VRDB4_1B93");
    EXPECT_DEATH(hal_BoardRevision(), "");
}

TEST(BoardId, TestModeNamesTheBoard) {
    spi_Init();
    TestCommandBlock command{};
    sidata_Init(command.parameters, sidata_FLAVOUR_NONE);
    TestCommandResult result{};
    hal_TestCmdC0(command, result);
    EXPECT_EQ(result.status, TEST_STATUS_OK);
    EXPECT_STREQ(sidata_GetText(result.values), "M01b91");
    EXPECT_TRUE(hal_HasDisplay());
}

TEST(Fpga, ReadsTheWordThatItsRegister37Selects) {
    fpga_WriteRegister(256, -2);
    EXPECT_TRUE(fpga_SetRegister37(256));
    EXPECT_EQ(fpga_ReadData(), 0xFFFE);
    EXPECT_FALSE(fpga_SetRegister37(257));
    EXPECT_EQ(fpga_ReadData(), 0xFFFE);
}
