#include "gps/receiver/gpsConvert.h"

#include <array>
#include <cmath>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "platform/sysErr.h"

namespace {

constexpr int ERROR_NO_ALTITUDE = 1;
// --- The cosine of a latitude: the steeper it falls, the finer its table

template <size_t Steps>
constexpr auto cosinesFrom(unsigned firstDegree, unsigned stepsPerDegree) {
    std::array<float, Steps + 1> table{};
    for (unsigned i = 0; i <= Steps; i++) {
        table[i] = static_cast<float>(gps_Cosine(firstDegree + 1.0 * i / stepsPerDegree));
    }
    return table;
}
constexpr auto cosines = cosinesFrom<90>(0, 1);
constexpr auto cosinesFrom80 = cosinesFrom<100>(80, 10);
constexpr auto cosinesFrom89 = cosinesFrom<100>(89, 100);

float cosine(float degrees) {
    if (!(degrees < 90)) return 0;
    if (degrees >= 89) return cosinesFrom89[std::lround((degrees - 89) * 100)];
    if (degrees >= 80) return cosinesFrom80[std::lround((degrees - 80) * 10)];
    const unsigned whole = static_cast<unsigned>(degrees);
    const float part = degrees - static_cast<float>(whole);
    return cosines[whole] + part * (cosines[whole + 1] - cosines[whole]);
}

// --- Between two positions

constexpr float SQUARE_METRES = 12'364'311'552.0f;  // in a square degree

struct Way {  // in degrees of latitude
    float x;  // to the east
    float y;  // to the north
};
Way wayBetween(const PositionF& from, const PositionF& to) {
    float x = to.longitude - from.longitude;
    if (x >= 180) x -= 360;
    if (x <= -180) x += 360;
    return {x * cosine(std::fabs(from.latitude + to.latitude) * 0.5f), to.latitude - from.latitude};
}

uint32_t squareRoot(uint64_t value) {  // rounded down
    uint64_t root = 0;
    for (uint64_t bit = uint64_t{1} << 62; bit != 0; bit >>= 2) {
        const bool fits = value >= root + bit;
        if (fits) value -= root + bit;
        root = root >> 1 | (fits ? bit : 0);
    }
    return static_cast<uint32_t>(root);
}

// --- Other forms

bool isNegative(const GeoPosPart& part) {
    return part.hemisphere == HEMISPHERE_SOUTH || part.hemisphere == HEMISPHERE_WEST;
}

int32_t toE7(const GeoPosPart& part) {
    return static_cast<int32_t>(gps_DegreesOf(part) * 10'000'000.0);
}

float toDegrees(const GeoPosPart& part) {
    const float degrees = static_cast<float>(part.minutes) / 60 + static_cast<float>(part.degrees) +
                          static_cast<float>(part.fraction) / 600'000;
    return isNegative(part) ? -degrees : degrees;
}

char letterOf(Hemisphere hemisphere) {
    return hemisphere >= HEMISPHERE_NORTH && hemisphere <= HEMISPHERE_WEST ? " NSEW"[hemisphere]
                                                                           : ' ';
}

}  // namespace

double gps_DegreesOf(const GeoPosPart& part) {
    const double degrees = part.degrees + part.minutes / 60.0 + part.fraction / 10000.0 / 60.0;
    return isNegative(part) ? -degrees : degrees;
}

PositionE7 gps_FixToPositionE7(const PositionFix& fix) {
    const PositionBlock& position = fix.position;
    PositionE7 result{0, 0, ALTITUDE_UNKNOWN, -1};
    if (position.status != FIX_VALID || fix.receiverSilent || fix.parseError) return result;
    if (position.latitude.degrees > 90 || position.longitude.degrees > 180) return result;
    result.latitude = toE7(position.latitude);
    result.longitude = toE7(position.longitude);
    if (!fix.hasGga) {
        sysErr_Record(ERROR_NO_ALTITUDE);
        return result;
    }
    const int32_t tenths = position.altitudeTenths * 10;
    result.altitudeCm =
        position.altitudeMetres * 100 + (position.altitudeMetres < 0 ? -tenths : tenths);
    const int32_t dilution = position.hdop * 100 + position.hdopTenths * 10;
    result.accuracyCm = static_cast<int32_t>((dilution <= 0 ? 100 : dilution) * 6.7);
    return result;
}

PositionF gps_FixToPositionF(const PositionFix& fix) {
    return {toDegrees(fix.position.latitude), toDegrees(fix.position.longitude)};
}

uint64_t gps_SquaredDistance(const PositionF& a, const PositionF& b) {
    const Way way = wayBetween(a, b);
    return static_cast<uint64_t>((way.x * way.x + way.y * way.y) * SQUARE_METRES);
}
uint32_t gps_Distance(const PositionFix& a, const PositionFix& b) {
    return squareRoot(gps_SquaredDistance(gps_FixToPositionF(a), gps_FixToPositionF(b)));
}

uint16_t gps_Bearing(const PositionF& from, const PositionF& to) {
    const Way way = wayBetween(from, to);
    if (std::fabs(way.x) <= 0x1p-23f) return way.y < 0 ? 180 : 0;
    const double angle = std::atan(std::fabs(way.y / way.x)) * 180.0 / GPS_PI;
    const double fromEastOrWest = way.y < 0 ? -angle : angle;
    const double bearing = way.x < 0 ? 270 + fromEastOrWest : 90 - fromEastOrWest;
    return static_cast<uint16_t>(std::lround(bearing) % 360);
}
uint16_t gps_BearingBetween(const PositionFix& from, const PositionFix& to) {
    return gps_Bearing(gps_FixToPositionF(from), gps_FixToPositionF(to));
}

void gps_WriteRmcText(PositionFix* fix) {
    const PositionBlock& at = fix->position;
    const GeoPosPart& lat = at.latitude;
    const GeoPosPart& lon = at.longitude;
    memset(fix->rmcText, 0, sizeof fix->rmcText);
    baseLib_Snprintf(fix->rmcText, sizeof fix->rmcText,
                     "$GPRMC,%02d%02d%02d,%c,%02d%02d.%03d,%c,%03d%02d.%03d,%c"
                     ",%03d.%d,%03d.%d,%02d%02d%02d,000.0,W",
                     at.hour, at.minute, at.second, at.status == FIX_VALID ? 'A' : 'V', lat.degrees,
                     lat.minutes, lat.fraction / 10, letterOf(lat.hemisphere), lon.degrees,
                     lon.minutes, lon.fraction / 10, letterOf(lon.hemisphere), at.speedKnots,
                     at.speedTenths / 1000, at.courseDegrees, at.courseTenths / 1000, at.day,
                     at.month, at.year);
    uint8_t sum = 0;
    const size_t length = strlen(fix->rmcText);
    for (size_t i = 1; i < length; i++) sum ^= static_cast<uint8_t>(fix->rmcText[i]);
    baseLib_Snprintf(fix->rmcText + length, sizeof fix->rmcText - length, "*%02X", sum);
    fix->hasRmc = true;
}
