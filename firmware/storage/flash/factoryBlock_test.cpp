#include "storage/flash/factoryBlock.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "platform/BaseLibrary/checksum.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/testing/simBoot.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint64_t UNIQUE_ID = 0x1122334455667788;

void writeBlock(uint32_t offset, const char* name, uint16_t words, uint64_t keyId) {
    uint8_t* block = stateFiles_Map(STATE_NOR) + offset;
    memcpy(block, FACTORY_BLOCK_MARKER, 10);
    memcpy(block + 10, name, strlen(name) + 1);
    FactoryRecord record{.length = words, .substituteId = 0x99, .value = 0x12345678};
    uint32_t key[4], plain[2] = {0xA1A2A3A4, 0xB1B2B3B4};
    persStore_FactoryKey(keyId, key);
    baseLib_TeaEncrypt(plain, key);
    record.enciphered[0] = plain[0];
    record.enciphered[1] = plain[1];
    memcpy(record.id6, "\1\2\3\4\5\6", 6);
    memcpy(record.idText, "SERIAL08", 8);
    memcpy(stateFiles_Map(STATE_NOR) + persStore_FactoryRecordOffset(offset, name), &record,
           sizeof record);
}

// What the radio knows of itself afterwards.
std::string identity() {
    flash_Init();
    persStore_ReadFactoryIdentity();
    std::string text = flash_BoardName();
    if (flash_FactoryValue() == 0x12345678) text += " value";
    uint8_t id16[16], id6[6];
    char id8[9];
    if (flash_CopyFactoryId16(id16) && memcmp(id16, "\xA1\xA2\xA3\xA4\xB1\xB2\xB3\xB4", 8) == 0)
        text += " id16";
    if (flash_CopyFactoryId6(id6) && id6[5] == 6) text += " id6";
    if (flash_CopyFactoryId8(id8)) text += std::string(" ") + id8;
    return text;
}

}  // namespace

TEST(FactoryBlock, GivesAsMuchAsItsRecordHolds) {
    const struct {
        uint16_t words;
        bool chipHasId;
        const char* identity;
    } cases[] = {
        {23, true, "VRDB7A value id16 id6 SERIAL08"},
        {23, false, "VRDB7A value id16 id6 SERIAL08"},
        {22, true, "VRDB7A value id16 id6"},
        {16, true, "VRDB7A value id16"},
        {8, true, "VRDB7A value"},
        {5, false, "VRDB7A"},
        {0, true, "VRDB7A"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.words);
        EXPECT_EQ(sim_Boot(~0u,
                           [&row] {
                               if (row.chipHasId) norFlash_SetUniqueId(UNIQUE_ID);
                               writeBlock(256, "VRDB7A", row.words,
                                          row.chipHasId ? UNIQUE_ID : 0x99);
                               EXPECT_EQ(identity(), row.identity);
                               memset(stateFiles_Map(STATE_NOR_OTP), 0xFF, 26);
                           }),
                  SIM_FINISHED);
    }
}

TEST(FactoryBlock, StandsInOneOfTwoPlaces) {
    EXPECT_EQ(sim_Boot(~0u, [] { EXPECT_EQ(identity(), "VRDB4"); }), SIM_FINISHED);
    EXPECT_EQ(sim_Boot(~0u,
                       [] {
                           writeBlock(4096, "VRDBsecond", 0, 0);
                           EXPECT_EQ(identity(), "VRDBsecond");
                       }),
              SIM_FINISHED);
    EXPECT_EQ(sim_Boot(~0u,
                       [] {
                           writeBlock(256, "VRDBfirst", 0, 0);
                           EXPECT_EQ(identity(), "VRDBfirst");
                       }),
              SIM_FINISHED);
    EXPECT_EQ(sim_Boot(~0u,
                       [] {
                           memset(stateFiles_Map(STATE_NOR) + 266, 'V', 32);  // a name without end
                           EXPECT_EQ(identity(), "VRDB4");
                       }),
              SIM_FINISHED);
}
