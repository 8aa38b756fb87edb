#include "sim/air/dmrSitePosition.h"

#include <cmath>
#include <cstdio>

namespace {

using Dmr = SiteDmr;
using Octets = std::span<const uint8_t>;

// Degrees, six bits of minutes and their fraction follow each other.
struct Layout {
    uint32_t isValid, isNorth, isEast, latitude, longitude;  // first bits
    uint32_t fractionWidth, fractionsInMinute;
};
constexpr Layout NMEA = {100, 98, 99, 108, 135, 14, 10'000};
constexpr Layout SPEECH_COARSE = {19, 20, 44, 21, 45, 10, 1000};
constexpr Layout SPEECH_FINE = {19, 21, 22, 23, 47, 11, 2000};
constexpr Layout REQUEST = {6, 7, 8, 9, 33, 11, 2000};

std::string textOf(double latitude, double longitude) {
    char text[60];
    snprintf(text, sizeof text, "position %.5f %c %.5f %c", std::fabs(latitude),
             latitude < 0 ? 'S' : 'N', std::fabs(longitude), longitude < 0 ? 'W' : 'E');
    return text;
}

std::string read(Octets octets, const Layout& layout) {
    const auto angle = [&](uint32_t first, uint32_t width, uint32_t isPositive) {
        const double fraction = siteBits_Get(octets, {first + width + 6, layout.fractionWidth});
        const double minutes =
            siteBits_Get(octets, {first + width, 6}) + fraction / layout.fractionsInMinute;
        const double degrees = siteBits_Get(octets, {first, width}) + minutes / 60;
        return siteBits_Get(octets, {isPositive, 1}) ? degrees : -degrees;
    };
    if (!siteBits_Get(octets, {layout.isValid, 1})) return "no fix";
    return textOf(angle(layout.latitude, 7, layout.isNorth),
                  angle(layout.longitude, 8, layout.isEast));
}

// 25 bits of longitude and 24 of latitude, each a signed share of its circle.
std::string readShares(Octets octets, uint32_t first) {
    const auto angle = [&](SiteField field, double whole) {
        const double share =
            std::ldexp(siteBits_Get(octets, field), -static_cast<int>(field.width));
        return whole * (share < 0.5 ? share : share - 1);
    };
    return textOf(angle({first + 25, 24}, 180), angle({first, 25}, 360));
}

void putAngle(SiteOctets& octets, double degrees, SiteField field, uint32_t isPositive) {
    constexpr uint32_t IN_MINUTE = REQUEST.fractionsInMinute;
    const auto all = static_cast<uint32_t>(std::lround(std::fabs(degrees) * 60 * IN_MINUTE));
    siteBits_Put(octets,
                 {{{isPositive, 1}, degrees >= 0},
                  {field, all / IN_MINUTE / 60},
                  {{field.first + field.width, 6}, all / IN_MINUTE % 60},
                  {{field.first + field.width + 6, REQUEST.fractionWidth}, all % IN_MINUTE}});
}

}  // namespace

std::optional<std::string> dmrSitePosition_OfUdt(const SiteDmrMessage& udt) {
    if (udt.get(Dmr::UDT_FORMAT) == Dmr::FORMAT_NMEA) return read(udt.octets, NMEA);
    if (udt.get(Dmr::UDT_FORMAT) == Dmr::FORMAT_LIP) return readShares(udt.octets, 97 + 4);
    return std::nullopt;
}

std::optional<std::string> dmrSitePosition_OfSpeech(const SiteBurst& burst) {
    constexpr uint8_t COARSE = 4, LAST_FINE = 7, GPS_INFO = 8;
    constexpr SiteField PART{17, 1}, COARSE_PART{17, 2}, ERROR{21, 3};
    constexpr uint32_t ERROR_UNKNOWN = 7;
    const uint8_t opcode = siteBurst_Opcode(burst);
    if (siteBurst_FeatureSet(burst) == 0 && opcode == GPS_INFO) {
        if (siteBits_Get(burst.content, ERROR) == ERROR_UNKNOWN) return "no fix";
        return readShares(burst.content, 24);
    }
    if (siteBurst_FeatureSet(burst) != Dmr::MAKER_FID || opcode < COARSE || opcode > LAST_FINE ||
        siteBits_Get(burst.content, opcode == COARSE ? COARSE_PART : PART) != 0) {
        return std::nullopt;
    }
    return read(burst.content, opcode == COARSE ? SPEECH_COARSE : SPEECH_FINE);
}

SiteOctets dmrSitePosition_Request(const SiteCircle& circle) {
    constexpr SiteField SUB_FORMAT{1, 5}, RADIUS{58, 7}, ZONE{65, 10}, BY_ZONE{75, 1};
    constexpr uint32_t LOCATION_REQUEST = 11;
    SiteOctets data(Dmr::INFORMATION);
    siteBits_Put(data, {{SUB_FORMAT, LOCATION_REQUEST},
                        {{REQUEST.isValid, 1}, 1},
                        {RADIUS, circle.radiusKm},
                        {ZONE, circle.zone},
                        {BY_ZONE, circle.zone != 0}});
    putAngle(data, circle.latitude, {REQUEST.latitude, 7}, REQUEST.isNorth);
    putAngle(data, circle.longitude, {REQUEST.longitude, 8}, REQUEST.isEast);
    return data;
}
