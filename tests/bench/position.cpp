// How soon the radio knows where it is, and what its zones cost.
#include <cmath>

#include "gps/reports/zoneMap.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "settings/position.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"

namespace {

double firstPosition() {
    sim_MakeRadio();
    const uint64_t startMs = osClock_Milliseconds();
    sim_StartRadio();
    for (int i = 0; i < 1000 && !gps_HasFreshFix(); i++) sim_RunFor(10);
    return static_cast<double>(osClock_Milliseconds() - startMs) / 1000;
}

// Circles, rectangles and octagons in a row from west to east, at the position's latitude.
double allZones() {
    constexpr int32_t LATITUDE = 28'500'000;
    constexpr uint32_t corners[] = {8, 2, 1};
    Personality pages = pages_Default();
    for (uint32_t zone = 0, point = 0; zone < GEO_MOST_ZONES; zone++) {
        pages.set(locationZone_shape, zone, 0, zone % 3);
        pages.set(locationZone_radius, zone, 0, 2);
        pages.set(locationZone_firstPoint, zone, 0, point);
        pages.set(locationZone_points, zone, 0, corners[zone % 3]);
        for (uint32_t corner = 0; corner < corners[zone % 3]; corner++, point++) {
            pages.set(zonePoint_latitude, point, 0, LATITUDE + (corner % 2 ? -300 : 300));
            pages.set(zonePoint_longitude, point, 0, zone * 10'000 + corner * 100);
        }
    }
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(5000);
    if (!zoneMap_Get()) return NAN;
    unsigned inside = 0;
    const double ns = bench_NsEach(1000, [&] {
        for (const GeoZone& zone : zoneMap_Get()->zones)
            inside += zoneMap_Contains(zone, {20'000, LATITUDE});
    });
    return inside != 0 ? ns / 1e6 : NAN;
}

constexpr Figure figures[] = {
    {"switch-on to the first position", "s", AT_MOST, 3, firstPosition},
    {"one position against 500 zones", "ms", AT_MOST, 1, allZones},
};

}  // namespace

constinit const std::span<const Figure> positionFigures = figures;
