// The radio's own frame for a position: BCD digits, with marker bits that keep its bytes apart from
// text. In the caller's task.
#pragma once
#include "gps/receiver/gpsFix.h"
#include "platform/BaseLibrary/boundedList.h"

enum PositionFormat : uint8_t {
    POSITION_SHORT,     // four digits of the identity; 17 bytes, or 3 without a position
    POSITION_LONG,      // all eight; 19 or 5
    POSITION_EXTENDED,  // the short one, then altitude and dilution; 21 or 3
};
struct PositionSender {
    uint32_t identity;
    bool reportsPeriodically;
    bool isInEmergency;
};
using PositionReportFrame = BoundedList<char, 21>;

PositionReportFrame posReport_EncodeFrame(const PositionFix& fix, PositionFormat format,
                                          const PositionSender& sender);
