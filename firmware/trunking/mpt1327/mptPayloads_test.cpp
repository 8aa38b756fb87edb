#include "trunking/mpt1327/mptPayloads.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "sim/testing/wholeRadio.h"

namespace {

std::string hexOf(const TrunkDataBlock& message) {
    std::string text;
    for (size_t i = 0; i < message.dataLength; i++) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", message.data[i]);
        text += digits;
    }
    return text;
}

TrunkAddress unit(uint16_t prefix, uint16_t ident) {
    return trunkAddr_Join({TRUNK_SCHEME_MPT, prefix, ident});
}

}  // namespace

TEST(MptPayloads, PacksPositions) {
    const MptPosition here{.position = {.status = FIX_VALID,
                                        .hour = 12,
                                        .minute = 34,
                                        .second = 56,
                                        .year = 26,
                                        .month = 12,
                                        .day = 25,
                                        .latitude = {43, 30, 1234, HEMISPHERE_SOUTH},
                                        .longitude = {172, 36, 5000, HEMISPHERE_EAST},
                                        .speedKnots = 300,
                                        .courseDegrees = 270,
                                        .altitudeMetres = -5,
                                        .hdop = 1,
                                        .hdopTenths = 2,
                                        .satellitesUsed = 17},
                           .hasAltitude = true,
                           .network = {.quality = 19, .indicator = 0x77}};
    const MptPosition lost{.position = {.status = FIX_STALE}};
    const struct {
        const MptPosition* position;
        MptReportType type;
        const char* bytes;
    } cases[] = {
        {nullptr, MPT_REPORT_LONG, "11000000000038000000000000000000000000000000"},
        {nullptr, MPT_REPORT_SHORT, "04100302"},
        {&lost, MPT_REPORT_ALARM, "04100301"},
        {&here, MPT_REPORT_SHORT, "0A10026ADE1ED5923E80"},
        {&here, MPT_REPORT_ALARM, "0C10076ADE1ED5923E90EFF0"},
        {&here, MPT_REPORT_LONG, "1100645C339A830E4260FD076121FF5F00008000770C"},
    };
    for (const auto& next : cases) {
        EXPECT_EQ(hexOf(mpt_BuildPositionReport(next.position, next.type)), next.bytes);
    }
}

TEST(MptPayloads, ListsComeBackAsTheyWent) {
    GasRequest list{.gasKind = GAS_SET_GROUPS, .flag = true, .count = 8}, back;
    for (uint8_t i = 0; i < list.count; i++) list.items[i] = {unit(127 - i, 8000 + i), i};
    TrunkDataBlock message;
    ASSERT_TRUE(mpt_EncodeListPayload(list, &message));
    EXPECT_EQ(hexOf(message).substr(0, 12), "950B83FFD00F");
    EXPECT_EQ(message.dataLength * 8 - 8 + message.dataLastBits, 19 + 6 * 23);
    ASSERT_TRUE(mpt_DecodeListPayload(message, &back));
    ASSERT_EQ(back.count, 6);
    EXPECT_TRUE(back.flag);
    for (uint8_t i = 0; i < back.count; i++) {
        EXPECT_EQ(back.items[i].address, list.items[i].address);
        EXPECT_EQ(back.items[i].tag, i);
    }

    ASSERT_TRUE(
        mpt_EncodeListPayload({.gasKind = GAS_ASKS_LIST, .count = 6, .start = 11}, &message));
    EXPECT_EQ(hexOf(message), "0E8D4C");
    ASSERT_TRUE(mpt_DecodeListPayload(message, &back));
    EXPECT_EQ(std::pair(back.start, back.count), (std::pair<uint8_t, uint8_t>(11, 5)));
}

TEST(MptPayloads, AnswersOnlyQuestionsToItself) {
    const auto ask = [] {
        GasRequest list;
        EXPECT_FALSE(mpt_DecodeListPayload({.data = {0, 0x20}}, &list));
        uint8_t own[TRUNK_POSITION_MESSAGE_SIZE];
        ASSERT_EQ(mpt_BuildPositionMessage(nullptr, false, true, own), 6u);
        uint8_t question[] = {0x30, 6, own[2], own[3], own[4], 0};
        EXPECT_EQ(mpt_ClassifyDataHeader(question, 5, true), TRUNK_CLASS_ASKS_ALARM);
        EXPECT_EQ(mpt_ClassifyDataHeader(question, 2, false), TRUNK_CLASS_NOT_FOR_THIS);
        question[3]++;
        EXPECT_EQ(mpt_ClassifyDataHeader(question, 5, true), TRUNK_CLASS_NOT_FOR_THIS);
        question[1] = 2;
        EXPECT_EQ(mpt_ClassifyDataHeader(question, 5, true), TRUNK_CLASS_OTHER);
    };
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), ask));
}
