#include "sim/boot/bootLoader.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osBoot.h"
#include "platform/sysErr.h"
#include "sim/board/stateFiles.h"
#include "sim/testing/simBoot.h"

namespace {

constexpr uint32_t DSP_STATUS[] = {0x3AFFFC, 0x3FFFFC};  // running, update
constexpr uint32_t LOGIC_STATUS[] = {0xFFFFC, 0x17FFFC};
constexpr uint32_t FIRMWARE[] = {0x580000, 0xAC0000};
constexpr uint32_t LOGIC[] = {0x80000, 0x100000};

void setStatus(StateFile file, uint32_t place, uint16_t status) {
    const Be16 word = status;
    memcpy(stateFiles_Map(file) + place, &word, sizeof word);
}
void name(uint32_t image, const char* text) {
    strcpy(reinterpret_cast<char*>(stateFiles_Map(STATE_SPI)) + image + 10, text);
}
std::string nameOf(uint32_t image) {
    return reinterpret_cast<const char*>(stateFiles_Map(STATE_SPI)) + image + 10;
}

}  // namespace

TEST(BootLoader, TellsTheRadioWhyItStarts) {
    static std::string typed;
    auto listen = [](unsigned) {
        const char first = typed[0];
        typed.erase(0, 1);
        return first;
    };
    const struct {
        const char* description;
        BootStart start;
        void (*before)();  // the radio's last words
        const char* typed;
        std::string expected;  // mode is not H, flag M, byte, third letter; area kept
    } rows[] = {
        {"power on", {BOOT_POWER_ON}, [] {}, "", "00 - lost"},
        {"console", {BOOT_POWER_ON, '%'}, [] {}, "", "00%- lost"},
        {"plain restart", {BOOT_RESTART}, [] { osTask_RestartToBootLoader(); }, "", "10 - kept"},
        {"command typed at a restart",
         {BOOT_RESTART},
         [] { osTask_RestartToBootLoader(); },
         "\r^L#",
         "10#- kept"},
        {"a computer calls with PPP",
         {BOOT_RESTART},
         [] { osTask_RestartToBootLoader(); },
         "~\xFF}#\xC0!}!~",
         "10 - kept"},
        {"restart into the console",
         {BOOT_RESTART},
         [] {
             osTask_SetBootArgument(3);
             osTask_RequestBootModeM();
             osTask_RestartToBootLoader();
         },
         "!",
         "10%- kept"},
        {"restart with a third letter",
         {BOOT_RESTART},
         [] {
             osTask_SetBootArgument(2);
             osTask_RestartToBootLoader();
         },
         "",
         "10#~ kept"},
        {"minimal mode",
         {BOOT_RESTART},
         [] {
             osTask_RequestBootModeM();
             osTask_RestartToBootLoader();
         },
         "!",
         "11 - kept"},
        {"crash",
         {BOOT_CRASH},
         [] {
             osTask_SetBootArgument(3);
             osTask_WriteBootArgs('n', 3);
             sysErr_FatalStop();
         },
         "!",
         "10 - kept"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        sim_Boot(~0u, [&] {
            osTask_SetWarmMarker();
            osTask_PersistentArea()[480] = 77;
            row.before();
        });
        typed = row.typed;
        BootStart start = row.start;
        start.listen = listen;
        ASSERT_TRUE(bootLoader_Prepare(start));
        EXPECT_EQ(sim_Boot(~0u,
                           [&] {
                               osTask_KeepOrClearPersistentArea(osTask_ParseBootArgs());
                               const char byte = osTask_BootArgByte();
                               const char third = osTask_BootModeLetter3();
                               std::string found = osTask_BootModeNotH() ? "1" : "0";
                               found += osTask_BootFlagM() ? "1" : "0";
                               found += byte ? byte : ' ';
                               found += third ? third : '-';
                               found += osTask_PersistentArea()[480] == 77 ? " kept" : " lost";
                               EXPECT_EQ(found, row.expected);
                               EXPECT_TRUE(osTask_BootOptionFlags()->s);
                               EXPECT_TRUE(osTask_BootFlagN());
                               EXPECT_EQ(osTask_BootSecondaryLetter(), 'A');
                           }),
                  SIM_FINISHED);
    }
}

TEST(BootLoader, GivesANewImageThreeStartsToConfirmItself) {
    ASSERT_TRUE(bootLoader_Prepare({BOOT_POWER_ON}));
    name(FIRMWARE[0], "old");
    name(FIRMWARE[1], "new");
    name(LOGIC[0], "old logic");
    name(LOGIC[1], "new logic");
    setStatus(STATE_NOR, DSP_STATUS[0], 0xFF7F);  // level 8
    setStatus(STATE_NOR, DSP_STATUS[1], 0xFFFC);  // level 2
    setStatus(STATE_SPI, LOGIC_STATUS[0], 0xFF7F);
    setStatus(STATE_SPI, LOGIC_STATUS[1], 0xFFFC);
    for (const char* running : {"new", "new", "new", "old", "old"}) {
        ASSERT_TRUE(bootLoader_Prepare({BOOT_CRASH}));
        EXPECT_EQ(nameOf(FIRMWARE[0]), running);
        EXPECT_EQ(nameOf(LOGIC[0]), std::string(running) + " logic");
    }

    // Once more, and one that crashes before it says a word.
    setStatus(STATE_NOR, DSP_STATUS[1], 0xFFFC);
    ASSERT_TRUE(bootLoader_Prepare({.cause = BOOT_RESTART, .failingImage = "new"}));
    EXPECT_EQ(nameOf(FIRMWARE[0]), "old");
    EXPECT_FALSE(bootLoader_Prepare({.cause = BOOT_RESTART, .failingImage = "old"}));

    // A confirmed one stays.
    setStatus(STATE_NOR, DSP_STATUS[1], 0xFFFC);
    ASSERT_TRUE(bootLoader_Prepare({BOOT_RESTART}));
    setStatus(STATE_NOR, DSP_STATUS[0], 0xFFB4);  // level 7
    for (int i = 0; i < 4; i++) ASSERT_TRUE(bootLoader_Prepare({BOOT_CRASH}));
    EXPECT_EQ(nameOf(FIRMWARE[0]), "new");
}

TEST(BootLoader, MendsWhatKeepsTheRadioFromStarting) {
    uint8_t* nor = stateFiles_Map(STATE_NOR);
    const struct {
        const char* description;
        uint8_t length[4];  // of the DSP's image
        uint8_t control[2];
        bool mendsImage;
        bool mendsControl;
    } rows[] = {
        {"new chips", {0xFF, 0xFF, 0xFF, 0xFF}, {0xFF, 0xFF}, true, true},
        {"nothing to mend", {0, 0, 1, 0}, {0xFE, 0x2A}, false, false},
        {"factory mark", {0, 4, 0xFE, 0xFC}, {0x16, 0x20}, false, false},
        {"image too long by a word, no pattern", {0, 4, 0xFF, 0}, {0xFE, 0x0A}, true, true},
        {"odd image", {0, 0, 1, 2}, {0xFE, 0x2A}, true, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        memcpy(nor + 0x360100, row.length, sizeof row.length);
        memcpy(nor + 0x3FFC, row.control, sizeof row.control);
        nor[0x3FFA] = 0x55;  // the killed state itself
        ASSERT_TRUE(bootLoader_Prepare({BOOT_CRASH}));
        EXPECT_EQ(memcmp(nor + 0x360100, row.length, sizeof row.length), 0);
        ASSERT_TRUE(bootLoader_Prepare({BOOT_POWER_ON}));
        EXPECT_EQ(memcmp(nor + 0x360100, row.length, sizeof row.length) != 0, row.mendsImage);
        EXPECT_EQ(memcmp(nor + 0x3FFC, row.control, sizeof row.control) != 0, row.mendsControl);
        EXPECT_EQ(nor[0x3FFA], 0x55);
    }
    EXPECT_EQ(memcmp(nor + 0x360000, "*/iBbbEl/*Q", 11), 0);
}
