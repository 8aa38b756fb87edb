#include "gps/reports/lip.h"

#include <gtest/gtest.h>

#include <functional>

#include "gps/reports/locationProtocol.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "sim/sim.h"

namespace {

std::string hexOf(std::span<const uint8_t> bytes) {
    char text[2 * LIP_REPORT_SIZE + 1];
    baseLib_BytesToHex(bytes.data(), bytes.size(), text);
    return text;
}

}  // namespace

TEST(Lip, FieldsAtTheirLimits) {
    EXPECT_EQ(lip_EncodeLatitude({90, 0, 0, HEMISPHERE_NORTH}), 0x7FFFFFu);
    EXPECT_EQ(lip_EncodeLatitude({90, 0, 0, HEMISPHERE_SOUTH}), 0x800000u);
    for (const auto& [degrees, sector] : {std::pair{11, 0}, {12, 1}, {348, 15}, {349, 0}}) {
        EXPECT_EQ(lip_EncodeDirection(degrees), sector) << degrees;
    }
    // 100 km/h is 54.0 knots.
    for (const auto& [tenths, code] :
         {std::pair{0, 0}, {5, 1}, {6, 2}, {540, 63}, {5622, 125}, {5623, 126}, {-10, 126}}) {
        EXPECT_EQ(lip_EncodeSpeed(tenths / 10, tenths % 10), code) << tenths;
    }
    for (uint8_t code = 0; code < 128; code++) {
        EXPECT_EQ(lip_EncodeInterval(lip_DecodeInterval(code)), code);
        EXPECT_EQ(lip_EncodeInterval(lip_DecodeInterval(code) - 1), code > 0 ? code - 1 : 0);
    }
    EXPECT_EQ(lip_EncodeInterval(86'400), 127);
    EXPECT_EQ(lip_ResultCode(LIP_TRIGGER_POWER_ON | LIP_TRIGGER_PERIODIC), 129);
}

TEST(Lip, AShortReportSaysHowOldItIs) {
    sim_RunFor(6000);
    PositionFix fix{.position = {.status = FIX_VALID,
                                 .latitude = {45, 0, 0, HEMISPHERE_SOUTH},
                                 .longitude = {90, 0, 0, HEMISPHERE_EAST},
                                 .speedKnots = 1,
                                 .courseDegrees = 202}};
    const auto reportAfter = [&](uint64_t ms) {
        uint8_t report[LIP_REPORT_SIZE] = {};
        fix.lastValidFixAtMs = osClock_Milliseconds() - ms;
        lip_EncodeReport(fix, 0x81, report);
        return hexOf(report);
    };
    EXPECT_EQ(reportAfter(4999), "04000006000001052810");
    fix.position.status = FIX_STALE;
    EXPECT_EQ(reportAfter(5000), "14000006000007052810");
    fix.position.status = FIX_NONE;
    EXPECT_EQ(reportAfter(0), "34000006000007052810");
}

TEST(Lip, LongPdusBeginWithTheirBytes) {
    const struct {
        std::function<void(LipPdu)> write;
        std::string bytes;
    } cases[] = {
        {lip_HeaderA, "5A358000"},
        {lip_HeaderB, "5E340000"},
        {lip_HeaderC, "62340180"},
        {lip_HeaderD, "72180000"},
        {[](LipPdu pdu) { lip_HeaderRequestId(pdu, 0x81); }, "6B020000"},
        {[](LipPdu pdu) { lip_HeaderRequest(pdu, 0x81, 0x41, true); }, "67030107"},
        {[](LipPdu pdu) { lip_HeaderRequestAlt(pdu, 24, 29, false); }, "56300077"},
        {[](LipPdu pdu) { lip_HeaderInterval(pdu, false, 300); }, "553B8000"},
        {lip_HeaderStop, "45800000"},
        {[](LipPdu pdu) { lip_HeaderValue(pdu, true, 0xC3); }, "68C30000"},
    };
    for (const auto& row : cases) {
        uint8_t pdu[4] = {};
        row.write(pdu);
        EXPECT_EQ(hexOf(pdu), row.bytes);
    }

    const uint8_t request[] = {0x55, 0x3B, 0x80};
    EXPECT_TRUE(lip_Get2Bits(request) == 1 && lip_Get4Bits(request) == 5);
    EXPECT_TRUE(lip_GetNotBit1(request) && lip_GetBit0(request) && !lip_GetBit7Byte1(request));
    EXPECT_TRUE(lip_Get7Bits(request) == 29 && lip_GetPair01(request) == 2);
    EXPECT_EQ(lip_GetPair12(request), 3);
    EXPECT_EQ(lip_GetPair12(std::span(request).first(2)), 3);
    const uint8_t otherType[] = {0x55, 0x3B, 0x00};
    EXPECT_EQ(lip_GetPair12(otherType), 2);
}

TEST(Lip, RequestsToOtherUnitsAreSentWhole) {
    static std::string sent;
    locProto_Start(
        0,
        [](const LocationPdu& pdu) {
            sent += hexOf({pdu.bytes, pdu.size}) + " ";
            osHeap_Free(pdu.bytes);
        },
        false);
    locProto_SendParametersRequest(2002, false, 300);
    locProto_SendParametersRequest(101, true, 300);
    locProto_SendEnableRequest(2002, false, true);
    locProto_SendImmediateRequest(2002);
    locProto_Start(0, nullptr, false);
    EXPECT_EQ(sent, "553B80 543B80 6980 4580 ");
}
