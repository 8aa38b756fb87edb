#include "trunking/codewords/mptShortData.h"

#include <gtest/gtest.h>

namespace {

MptShortData dataOf(MptDataFormat format, size_t length, uint8_t values) {
    MptShortData data{.format = format, .lastBits = 8};
    for (size_t i = 0; i < length; i++)
        data.bytes.add(static_cast<uint8_t>(1 + i * 7 % (values - 1)));
    return data;
}

size_t codewordsOf(const MptBitString& bits) {
    size_t codewords = 0;
    for (size_t n = 0; n < mpt_SegmentCount(bits); n++)
        codewords += mpt_BuildSegment(bits, n).size();
    return codewords;
}

}  // namespace

TEST(MptShortData, EveryLengthArrivesInAsFewCodewordsAsHoldIt) {
    const struct {
        MptDataFormat format;
        uint8_t values;
        std::vector<size_t> most;  // in 1, 2, ... codewords
    } codings[] = {
        {MPT_FORMAT_TEXT_5,
         32,
         {8, 17, 25, 35, 43, 52, 60, 70, 78, 87, 95, 105, 113, 122, 130, 140}},
        {MPT_FORMAT_TEXT_7, 128, {5, 12, 18, 25, 30, 37, 43, 50, 55, 62, 68, 75, 80, 88, 93, 100}},
        {MPT_FORMAT_TEXT_8, 255, {5, 11, 16, 22, 27, 33, 38, 44, 49, 55, 60, 66, 71, 77, 82, 88}},
        {MPT_FORMAT_DIGITS,
         10,
         {10, 22, 32, 44, 54, 66, 76, 88, 98, 110, 120, 132, 142, 154, 164, 176}},
    };
    for (auto [format, values, most] : codings) {
        if (format == MPT_FORMAT_TEXT_7) most[13] = 87;  // the 88th would be cut in two
        for (size_t length = 1; length <= most.back(); length++) {
            const MptShortData sent = dataOf(format, length, values);
            const MptBitString bits = mpt_PrepareShortData(sent).value();
            ASSERT_EQ(codewordsOf(bits), std::ranges::lower_bound(most, length) - most.begin() + 1u)
                << format << " " << length;
            MptDataReception reception{};
            for (size_t n = 0; n < mpt_SegmentCount(bits); n++) {
                ASSERT_FALSE(reception.isComplete());
                ASSERT_EQ(mpt_TakeSegment(mpt_BuildSegment(bits, n), &reception),
                          MPT_SEGMENT_TAKEN);
            }
            ASSERT_TRUE(reception.isComplete());
            const MptShortData got = mpt_UnpackShortData(reception.bits).value();
            ASSERT_EQ(got.format, format);
            ASSERT_TRUE(std::equal(sent.bytes.begin(), sent.bytes.end(), got.bytes.begin()));
            const auto filling = std::span(got.bytes).subspan(length);
            ASSERT_TRUE(format == MPT_FORMAT_DIGITS
                            ? filling.empty()
                            : std::ranges::count(filling, 0) == std::ssize(filling));
        }
        EXPECT_FALSE(mpt_PrepareShortData(dataOf(format, most.back() + 1, values)));
    }
}

TEST(MptShortData, SegmentsCountOnlyInTheirOrder) {
    const MptBitString bits = mpt_PrepareShortData(dataOf(MPT_FORMAT_TEXT_8, 70, 255)).value();
    const struct {
        size_t segment;
        MptSegmentResult result;
    } steps[] = {
        {1, MPT_SEGMENT_OUT_OF_SEQUENCE}, {0, MPT_SEGMENT_TAKEN},
        {0, MPT_SEGMENT_TAKEN},           {2, MPT_SEGMENT_OUT_OF_SEQUENCE},
        {1, MPT_SEGMENT_TAKEN},           {1, MPT_SEGMENT_REPEATED},
        {0, MPT_SEGMENT_OUT_OF_SEQUENCE}, {3, MPT_SEGMENT_OUT_OF_SEQUENCE},
        {2, MPT_SEGMENT_TAKEN},           {3, MPT_SEGMENT_TAKEN},
        {3, MPT_SEGMENT_REPEATED},        {2, MPT_SEGMENT_OUT_OF_SEQUENCE},
    };
    MptDataReception reception{};
    for (const auto& step : steps) {
        EXPECT_EQ(mpt_TakeSegment(mpt_BuildSegment(bits, step.segment), &reception), step.result)
            << &step - steps;
    }
    EXPECT_TRUE(reception.isComplete());
    EXPECT_TRUE(std::equal(bits.sdmBits, bits.sdmBits + 70, reception.bits.sdmBits));
}
