#include "gps/receiver/geoConv.h"

#include <cmath>
#include <cstdlib>

#include "gps/receiver/gpsConvert.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "settings/screens.h"
#include "storage/config/paramDb.h"

namespace {

constexpr int ERROR_UNEXPECTED_ZONE = 1;
constexpr int ERROR_NO_BAND = 2;

constexpr double PI = 3.14159265358979;
constexpr char bands[] = "CDEFGHJKLMNPQRSTUVWX";
constexpr char columns[] = "ABCDEFGHJKLMNPQRSTUVWXYZ";
constexpr char rows[] = "ABCDEFGHJKLMNPQRSTUV";
constexpr uint32_t SQUARE = 100'000;  // metres

struct Projection {
    double semiMajor = 6378137.0;
    double inverseFlattening = 298.257222101;
    double scale = 0.9996;
    uint32_t falseEasting = 500'000;
    uint32_t falseNorthing = 10'000'000;
    int16_t firstMeridian = -177;  // the middle of zone 1
    uint16_t zoneDegrees = 6;
};

constinit struct {
    Projection projection;
    bool loaded;
} self{};

// --- The personality's projection

void readNumber(ParamField field, double* value) {
    char text[17];
    paramDb_ReadText(field, 0, text);
    if (const double number = strtod(text, nullptr); number > 0) *value = number;
}

void loadProjection() {
    self.loaded = true;
    if (paramDb_RecordCount(mapGrid_semiMajor) == 0) return;
    Projection& p = self.projection;
    readNumber(mapGrid_semiMajor, &p.semiMajor);
    readNumber(mapGrid_flattening, &p.inverseFlattening);
    readNumber(mapGrid_scale, &p.scale);
    p.falseEasting = paramDb_ReadField(mapGrid_falseEasting);
    p.falseNorthing = paramDb_ReadField(mapGrid_falseNorthing);
    p.firstMeridian =
        static_cast<int16_t>(paramDb_ReadField(mapGrid_firstMeridian, 0, 0, PARAM_SIGNED));
    const uint16_t zoneDegrees = static_cast<uint16_t>(paramDb_ReadField(mapGrid_zoneDegrees));
    if (zoneDegrees != 0) p.zoneDegrees = zoneDegrees;
}

// --- Zones and bands

// Around Norway and Svalbard some zones are wider, at the cost of their neighbours.
struct ZoneException {
    uint8_t latitudeFrom, latitudeTo;
    uint8_t longitudeFrom, longitudeTo;
    uint8_t regular;
    uint8_t zone;
};
constexpr ZoneException zoneExceptions[] = {
    {56, 63, 3, 5, 31, 32},   {72, 83, 6, 8, 32, 31},   {72, 83, 9, 11, 32, 33},
    {72, 83, 18, 20, 34, 33}, {72, 83, 21, 23, 34, 35}, {72, 83, 30, 32, 36, 35},
    {72, 83, 33, 35, 36, 37},
};

int32_t zoneOf(const GeoPosPart& latitude, const GeoPosPart& longitude, int32_t regular) {
    if (latitude.hemisphere == HEMISPHERE_SOUTH || longitude.hemisphere == HEMISPHERE_WEST) {
        return regular;
    }
    for (const ZoneException& e : zoneExceptions) {
        if (latitude.degrees < e.latitudeFrom || latitude.degrees > e.latitudeTo) continue;
        if (longitude.degrees < e.longitudeFrom || longitude.degrees > e.longitudeTo) continue;
        if (regular != e.regular) sysErr_Record(ERROR_UNEXPECTED_ZONE, regular, e.regular);
        return e.zone;
    }
    return regular;
}

char bandOf(const GeoPosPart& latitude) {
    const int degrees = latitude.degrees;
    int index;
    if (latitude.hemisphere != HEMISPHERE_SOUTH) {
        if (degrees >= 80) return degrees <= 83 ? 'X' : 'Y';
        index = (degrees + 80) / 8;
    } else {
        if (degrees > 80) return 'A';
        index = (80 - degrees) / 8;
        const bool beyond = latitude.minutes != 0 || latitude.fraction != 0;
        if ((80 - degrees) % 8 == 0 && beyond) index--;
    }
    if (index >= 0 && index < static_cast<int>(sizeof bands - 1)) return bands[index];
    sysErr_Record(ERROR_NO_BAND, latitude.degrees);
    return BAND_UNKNOWN;
}

// --- Redfearn's formulae

struct GridPoint {  // metres from the zone's middle and from the equator
    double east;
    double north;
};

double meridianDistance(double phi, double sine, double cosine, double e2) {
    const double e4 = e2 * e2, e6 = e4 * e2;
    const double sine2 = 2 * sine * cosine, cosine2 = 1 - 2 * sine * sine;  // of 2 phi
    const double sine4 = 2 * sine2 * cosine2, cosine4 = 1 - 2 * sine2 * sine2;
    const double sine6 = sine4 * cosine2 + cosine4 * sine2;
    return (1 - e2 / 4 - 3 * e4 / 64 - 5 * e6 / 256) * phi -
           3.0 / 8 * (e2 + e4 / 4 + 15 * e6 / 128) * sine2 +
           15.0 / 256 * (e4 + 3 * e6 / 4) * sine4 - 35 * e6 / 3072 * sine6;
}

static_assert(gps_Cosine(90) != 0);  // not even at a pole, so that its tangent is a number

// Of a latitude, and a longitude from the zone's middle on.
GridPoint project(double latitudeDegrees, double longitudeDegrees) {
    const double phi = latitudeDegrees * PI / 180, omega = longitudeDegrees * PI / 180;
    const Projection& p = self.projection;
    const double f = 1 / p.inverseFlattening;
    const double e2 = 2 * f - f * f;
    const int sign = (phi > 0) - (phi < 0);
    const double sine = gps_Cosine(90 - std::fabs(latitudeDegrees)) * sign;
    const double cosine = gps_Cosine(latitudeDegrees);
    const double bend = 1 - e2 * sine * sine;
    const double nu = p.semiMajor / std::sqrt(bend);
    const double psi = bend / (1 - e2), psi2 = psi * psi, psi3 = psi2 * psi, psi4 = psi3 * psi;
    const double t2 = sine * sine / (cosine * cosine), t4 = t2 * t2, t6 = t4 * t2;
    const double w2 = omega * omega * cosine * cosine, w4 = w2 * w2, w6 = w4 * w2;

    const double east =
        1 + w2 / 6 * (psi - t2) +
        w4 / 120 * (4 * psi3 * (1 - 6 * t2) + psi2 * (1 + 8 * t2) - psi * 2 * t2 + t4) +
        w6 / 5040 * (61 - 479 * t2 + 179 * t4 - t6);
    const double north = 1.0 / 2 + w2 / 24 * (4 * psi2 + psi - t2) +
                         w4 / 720 *
                             (8 * psi4 * (11 - 24 * t2) - 28 * psi3 * (1 - 6 * t2) +
                              psi2 * (1 - 32 * t2) - psi * 2 * t2 + t4) +
                         w6 / 40320 * (1385 - 3111 * t2 + 543 * t4 - t6);
    return {p.scale * nu * omega * cosine * east,
            p.scale * (p.semiMajor * meridianDistance(phi, sine, cosine, e2) +
                       nu * sine * cosine * omega * omega * north)};
}

void convert(GeoConversion* conversion) {
    if (!self.loaded) loadProjection();
    conversion->utm =
        geoConv_LatLonToUtm(conversion->position.latitude, conversion->position.longitude);
    conversion->done(conversion);
}

}  // namespace

UtmPosition geoConv_LatLonToUtm(const GeoPosPart& latitude, const GeoPosPart& longitude) {
    const Projection& p = self.projection;
    const double latitudeDegrees = gps_DegreesOf(latitude);
    double longitudeDegrees = gps_DegreesOf(longitude);
    if (std::fabs(latitudeDegrees) > 90 || std::fabs(longitudeDegrees) > 180) {
        sysErr_Record(ERROR_NO_BAND, latitude.degrees, longitude.degrees);
        return {.band = BAND_UNKNOWN};
    }
    if (longitudeDegrees == 180) longitudeDegrees = -180;
    const double beforeFirstZone = p.firstMeridian - 1.5 * p.zoneDegrees;
    const double regular = std::floor((longitudeDegrees - beforeFirstZone) / p.zoneDegrees);
    const int32_t zone = zoneOf(latitude, longitude, static_cast<int32_t>(regular));
    const double meridian = zone * p.zoneDegrees + beforeFirstZone + p.zoneDegrees / 2;
    const GridPoint point = project(latitudeDegrees, longitudeDegrees - meridian);
    int32_t northing = static_cast<int32_t>(std::floor(point.north));
    if (northing < 0) northing += static_cast<int32_t>(p.falseNorthing);
    return {.zone = zone,
            .band = bandOf(latitude),
            .easting = static_cast<uint32_t>(std::floor(p.falseEasting + point.east)),
            .northing = northing};
}

MgrsPosition geoConv_UtmToMgrs(const UtmPosition& position) {
    if (position.band == BAND_UNKNOWN) return {0, BAND_UNKNOWN, BAND_UNKNOWN, BAND_UNKNOWN, 0, 0};
    const uint32_t zone = static_cast<uint32_t>(position.zone);
    const uint32_t northing = static_cast<uint32_t>(position.northing);
    const uint32_t column = (zone - 1) % 3 * 8 + position.easting / SQUARE - 1;
    const uint32_t row = northing / SQUARE + (zone % 2 == 0 ? 5 : 0);
    return {.zone = static_cast<uint8_t>(zone),
            .band = position.band,
            .column = columns[column % 24],
            .row = rows[row % 20],
            .easting = position.easting % SQUARE,
            .northing = northing % SQUARE};
}

uint32_t geoConv_GridReference6(uint32_t easting, uint32_t northing) {
    return easting % SQUARE / 100 * 1000 + northing % SQUARE / 100;
}

void geoConv_PostConversion(GeoConversion* conversion) {
    osMsg_Call<convert>(TASK_ID_DATABASE, conversion);
}

MgrsPosition geoConv_MgrsOfResult(const GeoConversion& conversion) {
    return geoConv_UtmToMgrs(conversion.utm);
}
ShortMgrs geoConv_ShortMgrs(const GeoConversion& conversion) {
    const MgrsPosition mgrs = geoConv_MgrsOfResult(conversion);
    return {mgrs.column, mgrs.row, geoConv_GridReference6(mgrs.easting, mgrs.northing)};
}

void geoConv_CopyResultFields(const GeoConversion& conversion, GeoDate* date, GeoTime* time) {
    const PositionBlock& at = conversion.position;
    *date = {at.day, at.month, at.year, 0};
    *time = {at.hour, at.minute, at.second};
}
