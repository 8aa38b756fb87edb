#include "dmr/formats/dmrPosFormats.h"

#include <gtest/gtest.h>

#include "gps/reports/lip.h"

namespace {

const PositionFix fix{
    .position = {.status = FIX_VALID,
                 .hour = 12,
                 .minute = 34,
                 .second = 56,
                 .latitude = {45, 30, 1234, HEMISPHERE_SOUTH},
                 .longitude = {90, 0, 9999, HEMISPHERE_WEST},
                 .speedKnots = 200,
                 .courseDegrees = 315,
                 .altitudeMetres = 300},
};
constexpr DmrPosMeasurement measured{.timeMs = 11'000,
                                     .valueA = 1,
                                     .levelCode = 40,
                                     .valueC = 99,
                                     .valueD = 0x1234,
                                     .valueE = 6,
                                     .valueF = 0xF0FF,
                                     .valueH = 555,
                                     .valueG = 1001,
                                     .source = 2};

DmrPosReport report(DmrPosFormat format, const DmrPosMeasurement* measurement = &measured) {
    return dmrPos_FormatReport(format, fix, measurement, false, true, 1'000);
}

}  // namespace

TEST(DmrPosFormats, HoldWhatFits) {
    const DmrPosReport nmea = report(DMR_POS_NMEA);
    EXPECT_TRUE(nmea.valid);
    EXPECT_FALSE(nmea.north || nmea.east);
    EXPECT_EQ(nmea.speed, 126);
    EXPECT_EQ(nmea.latFraction, 1234);
    EXPECT_EQ(nmea.tensOfSeconds, 5);

    const DmrPosReport coarse = report(DMR_POS_COARSE);
    EXPECT_EQ(coarse.latFraction, 246);
    EXPECT_EQ(coarse.directionCode, 63);
    EXPECT_EQ(coarse.valueC, 15);
    EXPECT_EQ(coarse.valueD, 4);
    EXPECT_EQ(coarse.valueE, 2);
    EXPECT_EQ(coarse.ageClass, 2);  // 10 s

    const DmrPosReport altitude = report(DMR_POS_ALTITUDE);
    EXPECT_EQ(altitude.altitude, 255);
    EXPECT_EQ(altitude.valueF, 1001);
    EXPECT_EQ(altitude.valueG, 0);
    EXPECT_EQ(altitude.valueH, 55);
    EXPECT_EQ(altitude.valueC, 0);
    EXPECT_EQ(altitude.levelCode, 40);

    const DmrPosReport alone = report(DMR_POS_FINE, nullptr);
    EXPECT_EQ(alone.valueH, 1001);
    EXPECT_EQ(alone.ageClass, 3);
    EXPECT_EQ(alone.levelCode, 0);

    const DmrPosReport info = report(DMR_POS_GPS_INFO);
    EXPECT_EQ(info.positionErrorCode, 1);
    EXPECT_EQ(lip_EncodeLatitude({45, 0, 0, HEMISPHERE_NORTH}), 1u << 22);
    EXPECT_EQ(lip_EncodeLatitude({45, 0, 0, HEMISPHERE_SOUTH}), (1u << 24) - (1u << 22));
    EXPECT_EQ(lip_EncodeLongitude({90, 0, 0, HEMISPHERE_EAST}), 1u << 23);
}

TEST(DmrPosFormats, BecomeAFixAgain) {
    for (DmrPosFormat format : {DMR_POS_ALTITUDE, DMR_POS_FINE}) {
        PositionBlock back;
        ASSERT_TRUE(dmrPos_ReportToFix(report(format), &back));
        EXPECT_EQ(back.latitude.degrees, 45);
        EXPECT_EQ(back.latitude.fraction, format == DMR_POS_FINE ? 1234 : 1230);
        EXPECT_EQ(back.longitude.hemisphere, HEMISPHERE_WEST);
        EXPECT_EQ(back.courseDegrees, 315);
    }
    PositionBlock ignored;
    EXPECT_FALSE(dmrPos_ReportToFix(report(DMR_POS_COARSE), &ignored));
}

TEST(DmrPosFormats, CodeCourseAndAge) {
    const struct {
        uint16_t course;
        uint8_t code;
    } courses[] = {{0, 0}, {44, 7}, {45, 60}, {135, 61}, {225, 62}, {315, 63}, {358, 0}, {356, 59}};
    for (const auto& c : courses) EXPECT_EQ(dmrPos_DirectionCode(c.course), c.code) << c.course;
    const struct {
        uint64_t measuredMs;
        uint8_t ageClass;
    } ages[] = {{5'000, 0},   {6'999, 0},   {7'000, 1}, {15'000, 2},
                {104'999, 2}, {105'000, 3}, {4'999, 3}};
    for (const auto& a : ages) {
        EXPECT_EQ(dmrPos_AgeClass(FIX_VALID, 5'000, a.measuredMs), a.ageClass) << a.measuredMs;
    }
    EXPECT_EQ(dmrPos_AgeClass(FIX_NONE, 5'000, 5'000), 3);
}

TEST(DmrPosFormats, AFixedPositionTakesTheReceiversPlace) {
    EXPECT_FALSE(dmrPos_BuildReport(DMR_POS_DEFAULT, false).valid);
    dmrPos_SetMode(1);
    const DmrPosReport fixed = dmrPos_BuildReport(DMR_POS_ALTITUDE, true);
    EXPECT_TRUE(fixed.valid);
    EXPECT_TRUE(fixed.valueB);
    EXPECT_EQ(fixed.format, DMR_POS_ALTITUDE);
}
