#include "gps/reports/posFrame.h"

namespace {

enum Flag : unsigned {
    IN_EMERGENCY = 0x04,
    PERIODIC = 0x08,
    IS_LONG = 0x10,
    MARK = 0x80,
    MARK_OF_MINUTES = 0x08,
    MARK_OF_LONGITUDE = 0xA0,
    SOUTH = 0x10,
    WEST = 0x20,
};
enum Quality : unsigned { QUALITY_VALID, QUALITY_STALE, QUALITY_NONE, QUALITY_VOID };

Quality qualityOf(const PositionFix& fix) {
    if (fix.position.status == FIX_VOID) return QUALITY_VOID;
    if (!gps_HasPosition(fix) || fix.receiverSilent) return QUALITY_NONE;
    return fix.position.status == FIX_VALID ? QUALITY_VALID : QUALITY_STALE;
}

// The value's last two digits.
void addPair(PositionReportFrame& frame, unsigned value, unsigned marks = 0) {
    frame.add(static_cast<char>(value / 10 % 10 << 4 | value % 10 | marks));
}

void addFour(PositionReportFrame& frame, unsigned value) {
    addPair(frame, value / 100);
    addPair(frame, value);
}

// Eight digits: degrees, minutes, thousandths.
void addAngle(PositionReportFrame& frame, const GeoPosPart& angle, unsigned marks) {
    const unsigned digits = angle.degrees * 100'000u + angle.minutes * 1000u + angle.fraction / 10u;
    addPair(frame, digits / 1'000'000, marks);
    addPair(frame, digits / 10'000, MARK_OF_MINUTES);
    addFour(frame, digits);
}

unsigned inFourDigits(int value) { return static_cast<unsigned>(std::clamp(value, 0, 9999)); }

}  // namespace

PositionReportFrame posReport_EncodeFrame(const PositionFix& fix, PositionFormat format,
                                          const PositionSender& sender) {
    const Quality quality = qualityOf(fix);
    PositionReportFrame frame{};
    frame.add(static_cast<char>(MARK | (format == POSITION_LONG) * IS_LONG |
                                sender.reportsPeriodically * PERIODIC |
                                sender.isInEmergency * IN_EMERGENCY | quality));
    if (format == POSITION_LONG) addFour(frame, sender.identity / 10'000);
    addFour(frame, sender.identity);
    if (quality > QUALITY_STALE) return frame;

    const PositionBlock& at = fix.position;
    for (const uint8_t part : {at.hour, at.minute, at.second}) addPair(frame, part, MARK);
    addAngle(frame, at.latitude,
             MARK | (at.latitude.hemisphere == HEMISPHERE_SOUTH) * SOUTH |
                 (at.longitude.hemisphere == HEMISPHERE_WEST) * WEST);
    addAngle(frame, at.longitude, MARK_OF_LONGITUDE);
    addPair(frame, at.day, MARK);
    addFour(frame, inFourDigits(at.speedKnots * 10 + at.speedTenths));
    if (format != POSITION_EXTENDED) return frame;
    addFour(frame, inFourDigits(at.altitudeMetres));
    addFour(frame, inFourDigits(at.hdop * 10 + at.hdopTenths));
    return frame;
}
