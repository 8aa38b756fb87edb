#include <gtest/gtest.h>

#include <string>

#include "sim/board/spiFlashChip.h"
#include "sim/testing/simBoot.h"
#include "storage/flash/flash.h"

namespace {

std::string content(uint32_t address, uint32_t length) {
    std::string bytes(length, 0);
    flash_SerialFlashLockedRead(address, bytes.data(), length);
    return bytes;
}

}  // namespace

TEST(SpiFlash, ProgramsAcrossPagesAndErasesSectors) {
    spiFlash_Init();
    std::string data;
    for (unsigned i = 0; i < 300; i++) data += static_cast<char>(i * 7);
    flash_SerialFlashLockedProgram(0x101F0, data.data(), 300);
    EXPECT_EQ(content(0x101EF, 302), "\xFF" + data + "\xFF");
    for (const uint32_t length : {0u, 1u, 6u, 7u, 8u}) {
        EXPECT_EQ(content(0x101F0, length), data.substr(0, length));
    }

    flash_SerialFlashLockedErase(0x20000);
    EXPECT_EQ(content(0x101F0, 300), data);
    flash_SerialFlashLockedErase(0x1FFFF);
    EXPECT_EQ(content(0x101F0, 300), std::string(300, '\xFF'));
}

TEST(SpiFlash, LearnsTheSizeAndLiftsTheProtection) {
    const struct {
        SpiFlashChipKind kind;
        uint32_t address;
        SimEnd end;
    } cases[] = {
        {{}, 0xFFFFFF, SIM_FINISHED},
        {{}, 0x1000000, SIM_STOPPED},
        {{.describesItself = false}, 0x1FFFFF, SIM_FINISHED},
        {{.describesItself = false}, 0x200000, SIM_STOPPED},
        {{.size = 32 << 20}, 0, SIM_STOPPED},
        {{.size = 256 << 10}, 0, SIM_STOPPED},
        {{.status = 0x9C}, 0, SIM_FINISHED},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(sim_Boot(~0u,
                           [&row] {
                               spiFlashChip_Replace(row.kind);
                               spiFlash_Init();
                               flash_SerialFlashLockedProgram(row.address, "", 1);
                               EXPECT_EQ(content(row.address, 1)[0], 0);
                           }),
                  row.end)
            << &row - cases;
    }
}
