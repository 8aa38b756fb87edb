#include "platform/osVersion.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "sim/board/pins.h"
#include "sim/board/stateFiles.h"
#include "storage/flash/flash.h"

TEST(Version, IsParsedBySchemes) {
    const struct {
        const char* number;
        ParsedVersion parsed;
        bool hasBuild;
    } rows[] = {
        {"12.3.4.56", {VERSION_DOTTED, 12, 3, 4, 56}, true},
        {"12.3.4", {VERSION_DOTTED, 12, 3, 4, 0}, false},
        {"12", {VERSION_DOTTED, 12, 0, 0, 0}, false},
        {"2017.5.9", {VERSION_YEAR, 2017, 0, 5, 9}, true},
        {"trial._77", {VERSION_TEXT, 0, 0, 0, 77}, true},
        {"Unknown", {VERSION_TEXT, 0, 0, 0, 0}, false},
        {"", {VERSION_DOTTED, 0, 0, 0, 0}, false},
    };
    for (const auto& row : rows) {
        baseLib_VersionSet("QRADIO001", row.number);
        ParsedVersion parsed;
        EXPECT_EQ(baseLib_VersionParse(&parsed), row.hasBuild) << row.number;
        EXPECT_EQ(memcmp(&parsed, &row.parsed, sizeof parsed), 0) << row.number;
    }
}

TEST(Version, ComesFromTheRunningImage) {
    flash_Init();
    spiFlash_Init();
    const struct {
        std::string block;
        bool secondBank;
        std::string version;
    } rows[] = {
        {"", false, "QUnknown"},
        {"*/iBbbEl/*QRADIO001_2.01.00.0007", false, "QRADIO001_2.01.00.0007"},
        {"*/iBbbEl/*QRADIO001_3.00.00.0001", true, "QRADIO001_3.00.00.0001"},
        {"*/iBbbEl/!QRADIO001_4.00.00.0001", false, "QRADIO001_3.00.00.0001"},
        {"*/iBbbEl/*" + std::string(34, 'Q'), false, "QRADIO001_3.00.00.0001"},
    };
    for (const auto& row : rows) {
        memcpy(stateFiles_Map(STATE_SPI) + (row.secondBank ? 0xAC0000 : 0x580000),
               row.block.c_str(), row.block.size() + (row.block.size() < 44));
        pins_SetControlInput(15, row.secondBank);
        osVersion_ReadIdentification();
        EXPECT_EQ(baseLib_VersionString(), row.version);
        osImage_ProbeBanks();
        EXPECT_EQ(osImage_ActiveBank(), row.secondBank ? 2 : 1);
    }
    EXPECT_STREQ(baseLib_VersionPrefix(), "QRADIO001");
    EXPECT_STREQ(baseLib_VersionNumberText(), "3.00.00.0001");
}

TEST(ImageTexts, AreMissingWhereNoneIsStored) {
    flash_Init();
    spiFlash_Init();
    memcpy(stateFiles_Map(STATE_NOR) + 0x1100A, "QBOOT_1", 8);
    uint8_t* bank = stateFiles_Map(STATE_SPI);
    memcpy(bank + 0x80000 - 0xF6, "QLOGIC_1", 9);
    osImage_ReadVersionTexts();
    EXPECT_STREQ(osImage_BootLoaderVersionText(), "QBOOT_1");
    EXPECT_STREQ(osImage_VersionText(), "QLOGIC_1");

    bank[0x80000 - 0x101] = 7;  // a damaged bank is no reason not to start
    osImage_ReadVersionTexts();
    EXPECT_STREQ(osImage_VersionText(), "Missing");
}
