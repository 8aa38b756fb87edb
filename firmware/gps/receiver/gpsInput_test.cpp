#include "gps/receiver/gpsInput.h"

#include <gtest/gtest.h>

#include <random>

#include "gps/receiver/gpsRequests.h"
#include "personality/pages.h"
#include "sim/board/gnssChip.h"
#include "sim/sim.h"
#include "sim/testing/soak.h"

namespace {

void receive(const std::string& bytes) {
    gps_TakeReceiverBytes({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

void startProcessing() {
    sim_StartDatabases(pages_Default());
    sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody&) { return true; });
    gps_StartFromSettings();
}

std::string describe(const PositionFix& fix) {
    constexpr const char* states[] = {"void", "valid", "stale", "none"};
    const PositionBlock& at = fix.position;
    const auto angle = [](const GeoPosPart& part) {
        return std::to_string(part.degrees) + "'" + std::to_string(part.minutes) + "." +
               std::to_string(part.fraction) + "-NSEW"[part.hemisphere];
    };
    std::string text =
        std::string(states[at.status]) + " " + angle(at.latitude) + " " + angle(at.longitude);
    if (fix.hasRmc)
        text += " " + std::to_string(at.speedKnots) + "kn " + std::to_string(at.courseDegrees);
    if (fix.hasGga)
        text +=
            " " + std::to_string(at.altitudeMetres) + "." + std::to_string(at.altitudeTenths) + "m";
    return text + (fix.parseError ? " error" : "");
}

std::string current() {
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    return describe(fix);
}

std::string rmc(const char* latitude, const char* motion = "0,0") {
    return gnssChip_Sentence(std::string("GNRMC,120000,A,") + latitude + ",N,00815.0,E," + motion +
                             ",010125,,");
}

TEST(GpsInput, ReadsFieldsUpToTheirLimits) {
    const struct {
        const char* sentence;
        const char* fix;
    } rows[] = {
        {"RMC,235959.5,A,4807.03812,S,17959.9999,W,22.4,359.9,311299,3.1,W*00",
         "valid 48'7.381S 179'59.9999W 22kn 359"},
        {"RMC,120000,V,4807.0,N,01131.0,E,,,010125,,", "void 48'7.0N 11'31.0E 0kn 0"},
        {"RMC,120000,A,9000.0,N,01131.0,E,1,2,010125,,", "none 0'0.0N 11'31.0E 1kn 2 error"},
        {"RMC,120000,A,4860.0,N,01131.0,X,1,2,010125,,", "none 0'0.0N 0'0.0E 1kn 2 error"},
        {"RMC,240000,A,4807.0,N,01131.0,E,1,2,010125,,", "valid 48'7.0N 11'31.0E 1kn 2 error"},
        {"RMC,120000,A,4807.0,N,01131.0,E,1,360,010125,,", "valid 48'7.0N 11'31.0E 1kn 0 error"},
        {"RMC,120000,A,4807.0,N,01131.0,E,1,2,011325,,", "valid 48'7.0N 11'31.0E 1kn 2 error"},
        {"RMC,120000,A,4807.0", "none 48'7.0- 0'0.0- 0kn 0 error"},
        {"GGA,120000,4807.0,N,01131.0,E,2,08,0.9,-3.5,M,46.9,M,,", "valid 48'7.0N 11'31.0E -3.5m"},
        {"GGA,120000,4807.0,N,01131.0,E,1,08,0.9,-40000.0,M,,,,",
         "valid 48'7.0N 11'31.0E -32768.0m error"},
        {"GGA,120000,4807.0,N,01131.0,E,6,08,0.9,1,M,,,,", "none 48'7.0N 11'31.0E 1.0m"},
        {"GGA,120000,,,,,0,00,99.99,,,,,,", "none 0'0.0- 0'0.0- 0.0m"},
    };
    for (const auto& row : rows) {
        PositionFix fix;
        gps_ResetFix(&fix);
        (row.sentence[0] == 'R' ? gps_ParseRmc : gps_ParseGga)(row.sentence + 3, &fix);
        EXPECT_EQ(describe(fix), row.fix) << row.sentence;
    }
}

TEST(GpsInput, MergesHalvesAndKeepsTheLastPosition) {
    const std::string gga = gnssChip_Sentence("GPGGA,120000,4700.0,N,00815.0,E,1,08,1,400,M,,,,");
    const std::string lost = gnssChip_Sentence("GPGGA,120000,4600.0,N,00815.0,E,0,00,1,400,M,,,,");
    const struct {
        uint32_t afterMs;
        std::string bytes;
        const char* fix;
    } steps[] = {
        {0, lost, "none 46'0.0N 8'15.0E 400.0m"},
        {0, "$GPRMC,12" + rmc("4730.0"), "valid 47'30.0N 8'15.0E 0kn 0 400.0m"},
        {0, "\xB5" + gga, "valid 47'0.0N 8'15.0E 0kn 0 400.0m"},
        {1950, "$" + std::string(200, ',') + "\r", "valid 47'0.0N 8'15.0E 0kn 0 400.0m"},
        {50, "", "stale 47'0.0N 8'15.0E 0kn 0 400.0m"},
        {500, std::string("\xB5\x62\x0A\x09\x2D\x01") + gga, "valid 47'0.0N 8'15.0E 400.0m"},
        {0, lost, "stale 47'0.0N 8'15.0E 400.0m"},
    };
    startProcessing();
    for (const auto& step : steps) {
        sim_RunFor(step.afterMs);
        receive(step.bytes);
        EXPECT_EQ(current(), step.fix) << step.bytes;
    }
    EXPECT_EQ(gps_ChecksumErrorCount(), 1u);

    gps_SetTalkerRewrite(GNSS_MODE_GLONASS);
    receive(rmc("4730.0"));
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    EXPECT_EQ(fix.rmcText + std::string("\r\n"),
              gnssChip_Sentence("GLRMC,120000,A,4730.0,N,00815.0,E,0,0,010125,,"));
}

TEST(GpsInput, IsNotMovedByDamagedBytes) {
    startProcessing();
    std::mt19937 chance(1);
    const std::string elsewhere = rmc("1234.5678"),
                      frame("\xB5\x62\x0B\x31\x01\x00\x21\x5E\xE1", 9);
    const std::string flush(310, '\n');
    for (uint32_t round = 0; round < sim_Times(5000); round++) {
        receive(rmc("4730.0"));
        std::string bytes = elsewhere;
        // One wrong character always shows in the checksum.
        bytes[1 + chance() % (bytes.size() - 6)] ^= static_cast<char>(1 + chance() % 255);
        receive(bytes + frame.substr(0, chance() % 10) + bytes.substr(chance() % bytes.size()) +
                flush);
        ASSERT_EQ(current().substr(0, 14), "valid 47'30.0N") << bytes;

        // And anything may come with a right one.
        bytes = bytes.substr(1, chance() % (bytes.size() - 5));
        if (round % 2) bytes.replace(0, 5, "GPGGA");
        receive(gnssChip_Sentence(bytes) + flush);
        gps_ResetCurrentFix();
    }
}

TEST(GpsRequests, FireAtTheirThresholds) {
    static uint32_t fired;
    startProcessing();
    const uint16_t id = gps_AddLocationRequest(
        [](const LocationEvent& event) { fired |= event.firedTriggers; },
        GPS_TAKE_REFERENCES | GPS_USABLE_CHANGED | GPS_DISTANCE | GPS_DISTANCE_AGAIN | GPS_SPEED |
            GPS_HEADING | GPS_HEADING_AGAIN | GPS_STATIONARY | GPS_WENT_SILENT | GPS_RESUMED,
        GPS_NEEDS_RMC);
    gps_SetRequestDistance(id, 100);
    gps_SetRequestSpeedThreshold(id, 10);
    gps_SetRequestHeadingThreshold(id, 21);
    gps_SetRequestStationaryTime(id, 2);
    const struct {
        uint32_t afterMs;
        std::string sentence;
        uint32_t triggers;
    } steps[] = {
        {0, rmc("4730.000", "0,350"), GPS_TAKE_REFERENCES | GPS_USABLE_CHANGED | GPS_RESUMED},
        {3000, rmc("4730.000", "1,90"), 0},
        {0, rmc("4730.053", "9,10"), 0},
        {0, rmc("4730.055", "10,11"), GPS_DISTANCE | GPS_SPEED | GPS_HEADING},
        {0, rmc("4730.100", "30,11"), 0},  // the speed was asked for once
        {0, rmc("4730.110"), GPS_DISTANCE},
        {2000, rmc("4730.110"), GPS_STATIONARY},
        {2000, rmc("4730.110"), 0},
        {10'100, "", GPS_WENT_SILENT | GPS_USABLE_CHANGED},
    };
    for (const auto& step : steps) {
        sim_RunFor(step.afterMs);
        receive(step.sentence);
        EXPECT_EQ(std::exchange(fired, 0), step.triggers) << &step - steps;
    }
}

}  // namespace
