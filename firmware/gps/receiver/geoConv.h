// A position on the UTM grid and as an MGRS reference. Slow on the radio's processor: the user
// interface lets the DATABASE task convert. All else runs in the caller's task.
#pragma once
#include <cstdint>

#include "gps/receiver/gpsFix.h"

constexpr char BAND_UNKNOWN = '?';

struct UtmPosition {
    int32_t zone;  // 1 to 60; 0 with an unknown band
    char band;
    uint32_t easting;  // metres
    int32_t northing;
};
struct MgrsPosition {
    uint8_t zone;
    char band;
    char column;
    char row;
    uint32_t easting;  // in the square of 100 km
    uint32_t northing;
};
struct ShortMgrs {
    char column;
    char row;
    uint32_t reference;  // six digits, to 100 m
};

UtmPosition geoConv_LatLonToUtm(const GeoPosPart& latitude, const GeoPosPart& longitude);
MgrsPosition geoConv_UtmToMgrs(const UtmPosition& position);
uint32_t geoConv_GridReference6(uint32_t easting, uint32_t northing);

// The position is converted with the projection of the personality; done gets the same record, in
// the DATABASE task.
struct GeoConversion {
    PositionBlock position;
    void (*done)(GeoConversion* conversion);
    UtmPosition utm;
};
void geoConv_PostConversion(GeoConversion* conversion);
ShortMgrs geoConv_ShortMgrs(const GeoConversion& conversion);
MgrsPosition geoConv_MgrsOfResult(const GeoConversion& conversion);

struct GeoDate {
    uint8_t day, month, year, unused;
};
struct GeoTime {
    uint8_t hour, minute, second;
};
void geoConv_CopyResultFields(const GeoConversion& conversion, GeoDate* date, GeoTime* time);
