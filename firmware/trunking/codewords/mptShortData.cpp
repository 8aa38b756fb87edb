#include "trunking/codewords/mptShortData.h"

#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/bitRecord.h"

namespace {

constexpr uint16_t CODEWORD_BITS = 46, HEADER_BITS = 4;
constexpr size_t SEGMENT_CODEWORDS = 4;
constexpr uint16_t SEGMENT_BITS = 176;  // with its two headers
constexpr uint8_t NO_DIGIT = 0xF;

struct Format {
    MptDataFormat format;
    uint8_t code;   // in the header
    uint8_t width;  // of a digit, a character or an octet
};
constexpr Format formats[] = {
    {MPT_FORMAT_BINARY, 0, 8}, {MPT_FORMAT_DIGITS, 1, 4}, {MPT_FORMAT_TEXT_5, 2, 5},
    {MPT_FORMAT_TEXT_7, 3, 7}, {MPT_FORMAT_TEXT_8, 7, 8}, {MPT_FORMAT_GROUP_LIST, 6, 8},
    {MPT_FORMAT_BITS, 0, 8},
};
const Format& rowOf(MptDataFormat format) {
    return *std::ranges::find(formats, format, &Format::format);
}

// With a format, the first and the third codeword of a segment begin with a header.
struct Header {
    bool isPresent;
    uint8_t formatCode;
    bool isFirst;  // of the message's segments

    uint8_t segmentsLeft;
    bool nextIsLong;
};
constexpr BitMember<Header> firstHeader[] = {
    {2, &Header::isPresent}, {3, 5, &Header::formatCode}, {6, &Header::isFirst}};
constexpr BitMember<Header> secondHeader[] = {
    {2, &Header::isPresent}, {3, 4, &Header::segmentsLeft}, {5, &Header::nextIsLong}};

// Where the n-th codeword has its data.
BitField dataOf(MptDataFormat format, size_t n) {
    const bool hasHeader = format != MPT_FORMAT_BITS && n % 2 == 0;
    const uint16_t width = hasHeader ? CODEWORD_BITS - HEADER_BITS : CODEWORD_BITS;
    return {static_cast<uint16_t>(8 * MPT_INFO_SIZE - width), width};
}

uint16_t bitsIn(MptDataFormat format, size_t codewords) {
    uint16_t bits = 0;
    for (size_t n = 0; n < codewords; n++) bits += dataOf(format, n).width;
    return bits;
}

size_t codewordsOf(const MptBitString& bits) {
    size_t codewords = 1;
    while (bitsIn(bits.format, codewords) < bits.count) codewords++;
    return codewords;
}

size_t codewordsIn(const MptBitString& bits, size_t segment) {
    return std::min(codewordsOf(bits) - segment * SEGMENT_CODEWORDS, SEGMENT_CODEWORDS);
}

// Characters of 5 and 7 bits leave each segment's first bit free, so that none is cut in two.
BitField placeOf(const Format& format, size_t index) {
    const size_t spare = format.width % 2;
    const size_t inSegment = (SEGMENT_BITS - spare) / format.width;
    const size_t first =
        index / inSegment * SEGMENT_BITS + spare + index % inSegment * format.width;
    return {static_cast<uint16_t>(first), format.width};
}
uint16_t endOf(BitField field) { return field.first + field.width; }

}  // namespace

bool mpt_IsDataFormat(uint32_t format) {
    return std::ranges::find(formats, format, &Format::format) != std::end(formats);
}

std::optional<MptBitString> mpt_PrepareShortData(const MptShortData& data) {
    if (data.bytes.empty()) return std::nullopt;
    const Format& format = rowOf(data.format);
    MptBitString bits{.format = data.format,
                      .count = endOf(placeOf(format, data.bytes.size() - 1))};
    if (format.width == 8 && data.lastBits >= 1 && data.lastBits < 8)
        bits.count -= 8 - data.lastBits;
    if (bits.count > MPT_SHORT_DATA_BITS) return std::nullopt;
    if (data.format == MPT_FORMAT_DIGITS) std::ranges::fill(bits.sdmBits, 0xFF);
    for (size_t i = 0; i < data.bytes.size(); i++) {
        baseLib_BitFieldWrite(placeOf(format, i), data.bytes[i], bits.sdmBits);
    }
    return bits;
}

std::optional<MptShortData> mpt_UnpackShortData(const MptBitString& bits) {
    const Format& format = rowOf(bits.format);
    MptShortData data{.format = bits.format, .lastBits = 8};
    for (size_t i = 0;; i++) {
        const BitField place = placeOf(format, i);
        const bool isCutOctet = format.width == 8 && place.first < bits.count;
        if (endOf(place) > bits.count && !isCutOctet) break;
        const auto value = static_cast<uint8_t>(baseLib_BitFieldRead(place, bits.sdmBits));
        if (bits.format == MPT_FORMAT_DIGITS && value == NO_DIGIT) break;
        data.bytes.add(value);
        if (endOf(place) > bits.count) data.lastBits = bits.count % 8;
    }
    if (data.bytes.empty()) return std::nullopt;
    return data;
}

size_t mpt_SegmentCount(const MptBitString& bits) {
    return (codewordsOf(bits) - 1) / SEGMENT_CODEWORDS + 1;
}

uint8_t mpt_SegmentSlots(const MptBitString& bits, size_t segment) {
    return codewordsIn(bits, segment) <= 2 ? 2 : 3;
}

MptSegment mpt_BuildSegment(const MptBitString& bits, size_t segment) {
    const auto left = static_cast<uint8_t>(mpt_SegmentCount(bits) - 1 - segment);
    const Header header{.isPresent = true,
                        .formatCode = rowOf(bits.format).code,
                        .isFirst = segment == 0,
                        .segmentsLeft = left,
                        .nextIsLong = left != 0 && mpt_SegmentSlots(bits, segment + 1) == 3};
    uint16_t cursor = bitsIn(bits.format, segment * SEGMENT_CODEWORDS);
    MptSegment codewords{};
    for (size_t n = 0; n < codewordsIn(bits, segment); n++) {
        const BitField place = dataOf(bits.format, n);
        MptCodeword codeword = mpt_BuildCodeword(
            MPT_KIND_DATA_CC,
            {.dataBits = baseLib_BitFieldRead({cursor, place.width}, bits.sdmBits)});
        cursor += place.width;
        if (place.width != CODEWORD_BITS) {
            baseLib_BitRecordWrite(n == 0 ? firstHeader : secondHeader, header, codeword.info);
            codeword.check = mpt_ComputeCheckWord(codeword.info);
        }
        codewords.add(codeword);
    }
    return codewords;
}

MptSegmentResult mpt_TakeSegment(const MptSegment& segment, MptDataReception* reception) {
    Header header{};
    baseLib_BitRecordRead(firstHeader, segment[0].info, &header);
    MptDataFormat format = MPT_FORMAT_BITS;
    if (header.isPresent) {
        const auto row = std::ranges::find(formats, header.formatCode, &Format::code);
        if (row == std::end(formats)) return MPT_SEGMENT_UNKNOWN_FORMAT;
        format = row->format;
        if (segment.size() > 2) baseLib_BitRecordRead(secondHeader, segment[2].info, &header);
    }

    MptDataReception next = *reception;
    if (format == MPT_FORMAT_BITS || header.isFirst) {
        if (next.isUnderWay() && next.segments > 1) return MPT_SEGMENT_OUT_OF_SEQUENCE;
        next = {.bits = {.format = format}};
    } else if (next.segments > 1 && header.segmentsLeft == next.segmentsLeft) {
        return MPT_SEGMENT_REPEATED;
    } else if (header.segmentsLeft + 1 != next.segmentsLeft || format != next.bits.format) {
        return MPT_SEGMENT_OUT_OF_SEQUENCE;
    }

    // Each segment says that one fewer is left, so four at most come together.
    for (size_t n = 0; n < segment.size(); n++) {
        const BitField place = dataOf(format, n);
        baseLib_BitFieldWrite({next.bits.count, place.width},
                              baseLib_BitFieldRead(place, segment[n].info), next.bits.sdmBits);
        next.bits.count += place.width;
    }
    next.segments++;
    next.segmentsLeft = header.segmentsLeft;
    *reception = next;
    return MPT_SEGMENT_TAKEN;
}
