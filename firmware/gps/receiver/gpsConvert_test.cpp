#include "gps/receiver/gpsConvert.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(GpsConvert, MeasuresAcrossTheGlobe) {
    const struct {
        PositionF from, to;
        uint32_t metres;
        uint16_t bearing;
    } cases[] = {
        {{0, 0}, {1, 0}, 111'194, 0},
        {{1, 0}, {0, 0}, 111'194, 180},
        {{0, 0}, {0, 0}, 0, 0},
        {{0, 179.5f}, {0, -179.5f}, 111'194, 90},  // over the date line
        {{0, -179.5f}, {0, 179.5f}, 111'194, 270},
        {{60, 10}, {60, 11}, 55'597, 90},  // half as far on this latitude
        {{-60, 10}, {-59, 8}, 158'440, 315},
        {{85, 0}, {85, 1}, 9'691, 90},
        {{89.5f, 0}, {89.5f, 10}, 9'703, 90},
        {{90, 0}, {90, 90}, 0, 0},
        {{45, 10}, {46, 9.99f}, 111'197, 0},  // nearly north, from the west
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const double squared = static_cast<double>(gps_SquaredDistance(c.from, c.to));
        EXPECT_NEAR(std::sqrt(squared), c.metres, 2 + c.metres * 1e-4);
        EXPECT_EQ(gps_Bearing(c.from, c.to), c.bearing);
    }
    EXPECT_EQ(gps_SquaredDistance({0, 0}, {1, 0}), 12'364'311'552u);
}

namespace {

const PositionFix home{
    .kind = SENTENCE_GGA,
    .hasGga = true,
    .position = {.status = FIX_VALID,
                 .hour = 12,
                 .minute = 34,
                 .second = 56,
                 .year = 24,
                 .month = 2,
                 .day = 29,
                 .latitude = {36, 51, 5000, HEMISPHERE_SOUTH},
                 .longitude = {174, 45, 3000, HEMISPHERE_EAST},
                 .speedKnots = 7,
                 .courseDegrees = 45,
                 .altitudeMetres = -12,
                 .altitudeTenths = 5,
                 .hdop = 1,
                 .hdopTenths = 2},
};

}  // namespace

TEST(GpsConvert, GivesWhatTheFixHolds) {
    const PositionE7 position = gps_FixToPositionE7(home);
    EXPECT_EQ(position.latitude, -368'583'333);
    EXPECT_EQ(position.longitude, 1'747'550'000);
    EXPECT_EQ(position.altitudeCm, -1250);
    EXPECT_EQ(position.accuracyCm, 804);

    PositionFix far = home;
    far.position.latitude.degrees++;
    EXPECT_EQ(gps_Distance(home, far), 111'194u);
    EXPECT_EQ(gps_BearingBetween(home, far), 180);

    PositionFix fix = home;
    fix.position.hdop = fix.position.hdopTenths = 0;
    EXPECT_EQ(gps_FixToPositionE7(fix).accuracyCm, 670);
    fix.hasGga = false;
    EXPECT_EQ(gps_FixToPositionE7(fix).altitudeCm, ALTITUDE_UNKNOWN);
    EXPECT_EQ(gps_FixToPositionE7(fix).latitude, position.latitude);
    for (void (*spoil)(PositionFix*) :
         {+[](PositionFix* f) { f->position.status = FIX_STALE; },
          +[](PositionFix* f) { f->receiverSilent = true; },
          +[](PositionFix* f) { f->parseError = true; },
          +[](PositionFix* f) { f->position.longitude.degrees = 255; }}) {
        fix = home;
        spoil(&fix);
        EXPECT_EQ(gps_FixToPositionE7(fix).latitude, 0);
        EXPECT_EQ(gps_FixToPositionE7(fix).accuracyCm, -1);
    }
}

TEST(GpsConvert, WritesASentence) {
    PositionFix fix = home;
    gps_WriteRmcText(&fix);
    EXPECT_STREQ(fix.rmcText,
                 "$GPRMC,123456,A,3651.500,S,17445.300,E,007.0,045.0,290224,000.0,W*73");
    EXPECT_TRUE(fix.hasRmc);
    fix.position.status = FIX_VOID;
    fix.position.latitude.hemisphere = HEMISPHERE_UNKNOWN;
    gps_WriteRmcText(&fix);
    EXPECT_EQ(std::string(fix.rmcText).substr(0, 28), "$GPRMC,123456,V,3651.500, ,1");
}
