#include "gps/reports/posFrame.h"

#include <gtest/gtest.h>

#include "gps/receiver/gpsInput.h"
#include "platform/BaseLibrary/numbers.h"

namespace {

TEST(PosFrame, HoldsAPositionAsFarAsItIsKnown) {
    const struct {
        PositionFormat format;
        FixStatus status;
        bool isSilent;
        const char* altitude;
        const char* frame;
    } rows[] = {
        {POSITION_SHORT, FIX_VALID, false, "0", "885678A3D987B45B0123B72C5678B11234"},
        {POSITION_LONG, FIX_STALE, false, "0", "9912345678A3D987B45B0123B72C5678B11234"},
        {POSITION_EXTENDED, FIX_VALID, false, "1234", "885678A3D987B45B0123B72C5678B1123412340015"},
        {POSITION_EXTENDED, FIX_VALID, false, "-12", "885678A3D987B45B0123B72C5678B1123400000015"},
        {POSITION_EXTENDED, FIX_STALE, true, "0", "8A5678"},
        {POSITION_LONG, FIX_VOID, false, "0", "9B12345678"},
    };
    for (const auto& row : rows) {
        PositionFix fix{};
        const std::string place = ",235907,4530.1234,S,17245.6789,W";
        gps_ParseGga((place + ",1,08,1.5," + row.altitude + ",M,,").c_str(), &fix);
        gps_ParseRmc(",235907,A,4530.1234,S,17245.6789,W,123.4,0,311225,,", &fix);
        fix.position.status = row.status;
        fix.receiverSilent = row.isSilent;
        const PositionReportFrame frame =
            posReport_EncodeFrame(fix, row.format, {12'345'678, true});
        char digits[2 * sizeof frame.items + 1];
        baseLib_BytesToHex(frame.items, frame.size(), digits);
        EXPECT_STREQ(digits, row.frame);
    }
}

}  // namespace
