// Short data messages (SDM) of MPT1327: up to four segments, each a HEAD and up to four data
// codewords. Packs characters into them, and joins what arrives. In the caller's task.
#pragma once
#include <optional>
#include <span>

#include "platform/BaseLibrary/boundedList.h"
#include "trunking/codewords/mptTemplates.h"

enum MptDataFormat : uint32_t {  // numbered as the call manager's data types
    MPT_FORMAT_BITS = 0,         // without a header
    MPT_FORMAT_DIGITS = 1,
    MPT_FORMAT_TEXT_5 = 2,
    MPT_FORMAT_TEXT_7 = 3,
    MPT_FORMAT_TEXT_8 = 4,
    MPT_FORMAT_BINARY = 6,
    MPT_FORMAT_GROUP_LIST = 8,
};
bool mpt_IsDataFormat(uint32_t format);

constexpr uint16_t MPT_SHORT_DATA_BITS = 704;

struct MptShortData {  // as users have it: a byte for each digit or character
    MptDataFormat format;
    BoundedList<uint8_t, 200> bytes;
    uint8_t lastBits;  // of octets: that count in the last one
};

struct MptBitString {  // as it travels
    MptDataFormat format;
    uint8_t sdmBits[100];
    uint16_t count;

    bool operator==(const MptBitString&) const = default;
};
std::optional<MptBitString> mpt_PrepareShortData(const MptShortData& data);  // not: empty, too long
std::optional<MptShortData> mpt_UnpackShortData(const MptBitString& bits);   // not: nothing in it

// --- Sending

using MptSegment = BoundedList<MptCodeword, 4>;  // the data codewords behind a HEAD
size_t mpt_SegmentCount(const MptBitString& bits);
uint8_t mpt_SegmentSlots(const MptBitString& bits, size_t segment);  // 2 or 3, with its HEAD
MptSegment mpt_BuildSegment(const MptBitString& bits, size_t segment);

// --- Receiving

struct MptDataReception {
    MptBitString bits;
    uint8_t segments;  // so far
    uint8_t segmentsLeft;

    bool isComplete() const { return segments != 0 && segmentsLeft == 0; }
    bool isUnderWay() const { return segmentsLeft != 0; }
};
enum MptSegmentResult : uint8_t {
    MPT_SEGMENT_TAKEN,
    MPT_SEGMENT_REPEATED,  // it has that one
    MPT_SEGMENT_OUT_OF_SEQUENCE,
    MPT_SEGMENT_UNKNOWN_FORMAT,
};
// Only a segment that is taken changes the reception.
MptSegmentResult mpt_TakeSegment(const MptSegment& segment, MptDataReception* reception);
