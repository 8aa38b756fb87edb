#include "dmr/data/dmrPos.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

namespace {

std::string forwarded;

}  // namespace

TEST(DmrPos, APositionInSpeechBecomesARecordOnceTheTalkerIsKnown) {
    dmrPos_SetLcTextSink([](const char* text) { forwarded += text + std::string(" "); });
    const auto hear = [](const DmrPosReport& report) {
        for (const DmrLcOctets& part : dmrLc_BuildPosition(report)) dmrPos_ForwardLcText(part);
        return std::exchange(forwarded, "");
    };
    DmrPosReport report{.format = DMR_POS_COARSE,
                        .valid = true,
                        .north = true,
                        .latDegrees = 48,
                        .latMinutes = 7,
                        .lonDegrees = 11,
                        .lonMinutes = 31,
                        .latFraction = 1999,
                        .lonFraction = 2,
                        .speed = 126,
                        .directionCode = 60,
                        .valueH = 1001,
                        .levelCode = 50,
                        .ageClass = 3,
                        .positionErrorCode = 1,
                        .longitude25 = 0x1ABCDEF,
                        .latitude24 = 0x123456};
    EXPECT_EQ(hear(report), "");

    dmrPos_ForwardLcText(dmrLc_BuildVoiceUser({{}, 2, 101, 2001}));
    EXPECT_EQ(hear(report),
              "l21700002001210010103007270B0B1F000A93 l1F7000020012110103C7E3200000033E9E3 ");
    report.format = DMR_POS_GPS_INFO;
    EXPECT_EQ(hear(report), "l1A70000200123011234561ABCDEFA7 ");
    report.format = DMR_POS_ALTITUDE;
    EXPECT_EQ(hear(report), "");
}
