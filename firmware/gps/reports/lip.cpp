#include "gps/reports/lip.h"

#include "gps/receiver/gpsConvert.h"

namespace {

uint32_t partOfCircle(const GeoPosPart& part, double circle, unsigned bits) {
    const int32_t value = static_cast<int32_t>(gps_DegreesOf(part) / circle * (1u << bits));
    return static_cast<uint32_t>(value) & ((1u << bits) - 1);
}

}  // namespace

uint32_t lip_EncodeLongitude(const GeoPosPart& longitude) {
    return partOfCircle(longitude, 360, 25);
}
uint32_t lip_EncodeLatitude(const GeoPosPart& latitude) { return partOfCircle(latitude, 180, 24); }
