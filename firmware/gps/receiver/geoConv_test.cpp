#include "gps/receiver/geoConv.h"

#include <gtest/gtest.h>

#include <cmath>

#include "personality/pages.h"
#include "settings/screens.h"
#include "sim/sim.h"

namespace {

// Degrees, minutes and 1/10000 minutes; south and west are negative.
GeoPosPart part(double value, Hemisphere positive, Hemisphere negative) {
    const unsigned fractions = static_cast<unsigned>(std::lround(std::fabs(value) * 600'000));
    return {.degrees = static_cast<uint16_t>(fractions / 600'000),
            .minutes = static_cast<uint16_t>(fractions / 10'000 % 60),
            .fraction = static_cast<uint16_t>(fractions % 10'000),
            .hemisphere = value < 0 ? negative : positive};
}
GeoPosPart latitude(double value) { return part(value, HEMISPHERE_NORTH, HEMISPHERE_SOUTH); }
GeoPosPart longitude(double value) { return part(value, HEMISPHERE_EAST, HEMISPHERE_WEST); }

std::string mgrsOf(const MgrsPosition& mgrs) {
    char text[32];
    snprintf(text, sizeof text, "%02u%c%c%c%05u%05u", mgrs.zone, mgrs.band, mgrs.column, mgrs.row,
             mgrs.easting, mgrs.northing);
    return text;
}

bool done;

}  // namespace

// The references are those of a public converter.
TEST(GeoConv, FindsTheSquareOfEveryPartOfTheEarth) {
    const struct {
        double latitude, longitude;
        std::string reference;
    } cases[] = {
        {45, 9, "32TNQ0000082950"},        {-36.85, 174.75, "60HTE9939619404"},
        {51.5, -0.12, "30UXC9988909362"},  {-0.0001, -0.0001, "30MZE3396799988"},
        {-72, 30, "36DUF9656608491"},      {-79.99, -179.99, "01CDM4200418039"},
        {71.9, -179.5, "01WDV1333379575"}, {60, 5, "32VKM7697958157"},  // wider zones in the north
        {78, 10, "33XUG8408563320"},       {78, 25, "35XMG5358859161"},
        {82, 20, "33XWM7759308183"},       {83.5, 179.9, "60XWT3663673197"},
        {0, 10, "32NPF1128000000"},
    };
    for (const auto& c : cases) {
        const UtmPosition utm = geoConv_LatLonToUtm(latitude(c.latitude), longitude(c.longitude));
        EXPECT_EQ(mgrsOf(geoConv_UtmToMgrs(utm)), c.reference);
    }
}

TEST(GeoConv, GivesBandsUpToThePoles) {
    const struct {
        double latitude;
        char band;
    } cases[] = {{85, 'Y'},    {90, 'Y'}, {-81, 'A'},  {-72, 'D'}, {-72 - 1 / 600e3, 'C'},
                 {-80.5, '?'}, {91, '?'}, {65000, '?'}};
    for (const auto& c : cases) {
        const UtmPosition utm = geoConv_LatLonToUtm(latitude(c.latitude), longitude(10));
        EXPECT_EQ(utm.band, c.band) << c.latitude;
        EXPECT_EQ(geoConv_UtmToMgrs(utm).band, c.band);
    }
    EXPECT_EQ(geoConv_LatLonToUtm(latitude(1), longitude(180)).zone, 1);
    EXPECT_EQ(geoConv_GridReference6(1'234'567, 7'654'321), 345'543u);
}

TEST(GeoConv, TakesTheProjectionOfThePersonality) {
    Personality radio = pages_Default();
    radio.set(mapGrid_scale, 0, "1.0");
    radio.set(mapGrid_falseEasting, 0, 0, 1'000'000);
    sim_StartDatabases(radio);
    GeoConversion conversion{
        .position = {.hour = 12,
                     .minute = 34,
                     .second = 56,
                     .year = 24,
                     .month = 2,
                     .day = 29,
                     .latitude = latitude(45),
                     .longitude = longitude(9)},
        .done = [](GeoConversion*) { done = true; },
        .utm = {},
    };
    geoConv_PostConversion(&conversion);
    sim_RunFor(10);
    ASSERT_TRUE(done);
    EXPECT_EQ(conversion.utm.easting, 1'000'000u);
    EXPECT_EQ(conversion.utm.northing, 4'984'944);  // 4,982,950 / 0.9996
    EXPECT_EQ(geoConv_ShortMgrs(conversion).reference, 849u);
    GeoDate date;
    GeoTime time;
    geoConv_CopyResultFields(conversion, &date, &time);
    EXPECT_EQ(date.day, 29);
    EXPECT_EQ(date.year, 24);
    EXPECT_EQ(time.hour, 12);
    EXPECT_EQ(time.second, 56);
}
