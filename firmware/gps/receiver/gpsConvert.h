// A position in other forms, and distance and bearing between two. In the caller's task.
#pragma once
#include <cstdint>

#include "gps/receiver/gpsFix.h"

constexpr int32_t ALTITUDE_UNKNOWN = 0x7FFFFFFF;

struct PositionE7 {
    int32_t latitude;  // 1e-7 degree; south and west are negative
    int32_t longitude;
    int32_t altitudeCm;
    int32_t accuracyCm;  // -1: unknown
};
struct PositionF {
    float latitude;  // degrees
    float longitude;
};

double gps_DegreesOf(const GeoPosPart& part);  // south and west are negative
PositionE7 gps_FixToPositionE7(const PositionFix& fix);
PositionF gps_FixToPositionF(const PositionFix& fix);

constexpr double GPS_PI = 3.14159265358979323846;
// For -90 to 90 degrees. The same on every machine, which libraries don't promise.
constexpr double gps_Cosine(double degrees) {
    const double x = degrees * GPS_PI / 180;
    double sum = 1, term = 1;
    for (int i = 2; i <= 24; i += 2) {
        term *= -x * x / (i * (i - 1));
        sum += term;
    }
    return sum;
}

uint64_t gps_SquaredDistance(const PositionF& a, const PositionF& b);  // m²
uint32_t gps_Distance(const PositionFix& a, const PositionFix& b);     // m
uint16_t gps_Bearing(const PositionF& from, const PositionF& to);      // degrees, 0 to 359
uint16_t gps_BearingBetween(const PositionFix& from, const PositionFix& to);

void gps_WriteRmcText(PositionFix* fix);  // from the other members
