#include "dmr/calls/dmrTalker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

// The name that these link controls complete; "-": they complete none.
std::string received(const std::vector<DmrLcOctets>& parts) {
    DmrAliasCollection alias{};
    bool isComplete = false;
    for (const DmrLcOctets& part : parts) {
        uint8_t octets[DMR_LC_SIZE];
        std::ranges::copy(part, octets);
        DmrMsg* message;
        if (!dmrLc_Parse(octets, &message)) return "no link control";
        const auto& lc = dmrMsg_Fields<DmrLcAlias>(*message);
        isComplete = message->kind == DMR_LC_ALIAS_HEADER ? dmrTa_OnHeader(&alias, lc)
                                                          : dmrTa_OnBlock(&alias, lc);
        dmrMsg_Free(message);
    }
    char name[32];
    return isComplete ? std::string(name, dmrTa_GetText(alias, name)) : "-";
}

std::vector<DmrLcOctets> sent(DmrAliasFormat format, std::string_view name) {
    DmrLcOctets parts[DMR_ALIAS_PARTS];
    return {parts, parts + dmrTa_BuildOwnAlias(format, name, parts)};
}

}  // namespace

TEST(DmrTalker, ANameArrivesInAsFewPartsAsItNeeds) {
    const struct {
        DmrAliasFormat format;
        std::string name;
        size_t parts;
    } cases[] = {
        {DMR_ALIAS_7_BIT, "Unit 12", 1},
        {DMR_ALIAS_7_BIT, "Unit 123", 2},
        {DMR_ALIAS_7_BIT, std::string(31, 'z'), 4},
        {DMR_ALIAS_8_BIT, "Müller", 1},
        {DMR_ALIAS_8_BIT, std::string(27, 'z'), 4},
        {DMR_ALIAS_8_BIT, std::string(28, 'z'), 0},
        {DMR_ALIAS_UTF8, "Müller", 2},
        {DMR_ALIAS_UTF16, "Иван", 2},
        {DMR_ALIAS_UTF16, std::string(13, 'z'), 4},
        {DMR_ALIAS_UTF16, std::string(14, 'z'), 0},
    };
    for (const auto& one : cases) {
        const std::vector<DmrLcOctets> parts = sent(one.format, one.name);
        EXPECT_EQ(parts.size(), one.parts) << one.name;
        EXPECT_EQ(received(parts), one.parts != 0 ? one.name : "-");
    }
}

// Worked out by hand: the first of the 49 bits ends the octet that has format and length.
TEST(DmrTalker, SevenCharactersFillTheHeader) {
    EXPECT_EQ(sent(DMR_ALIAS_7_BIT, "ABCDEFG").at(0),
              (DmrLcOctets{0x04, 0x00, 0x0F, 0x06, 0x14, 0x38, 0x91, 0x63, 0x47}));
}

TEST(DmrTalker, BlocksOutOfTurnMakeNoName) {
    const std::vector<DmrLcOctets> parts = sent(DMR_ALIAS_8_BIT, "Fire engine 12 North");
    EXPECT_EQ(received({parts[0], parts[2], parts[1], parts[2]}), "-");
    EXPECT_EQ(received({parts[1], parts[2]}), "-");
    EXPECT_EQ(received({parts[0], parts[1], parts[0], parts[1], parts[2]}), "Fire engine 12 North");

    std::vector<DmrLcOctets> tooLong = sent(DMR_ALIAS_UTF16, std::string(13, 'z'));
    tooLong[0][2] |= 0x3E;  // claims 31 characters
    EXPECT_EQ(received(tooLong), std::string(13, 'z'));
}
