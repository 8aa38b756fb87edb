#include "trunking/system/huntTrace.h"

#include <gtest/gtest.h>

#include "sim/testing/huntScene.h"
#include "trunking/system/huntCallEvents.h"

TEST(HuntTrace, LinesHaveTheirFieldsAsFarAsThereIsRoom) {
    huntScene_Start(SIM_MPT);
    const std::string sixty(60, 'x');
    const struct {
        std::function<void()> write;
        std::string line;
    } cases[] = {
        {[] { hunt_TraceLine("SA", "Reg_St", "", 0, 0xAB); }, "SA Reg_St 00ab"},
        {[] { hunt_TraceLine("SA", "", hunt_FormatChannelText(0xC015).text); }, "SA CH=30021"},
        {[] { hunt_TraceHuntEvent(HUNT_TRACE_SELECTION, 0x4005, 70); },
         "HUNT SELECTION CH=10005 RSSI=-0070"},
        {[] { hunt_TraceHuntEvent(HUNT_TRACE_DEBUG, 9999, 10'000); }, "DEBUG INF1=9999 INF2=0000"},
        {[] {
             hunt_TraceHuntEvent(HUNT_TRACE_SIGNAL, 0, 1);
             hunt_TraceHuntEvent(HUNT_TRACE_SIGNAL, 0, 1);
         },
         "SIGNAL BELOW L0 THRESHOLD"},
        {[] { hunt_TraceCallPhase(3, 1); }, "Outgoing -> Payload"},
        {[] { hunt_TraceCurrentChannel(5, 0x123C, 70); }, "CURRENT CHAN=0005 SYS=123c RSSI=-0070 "},
        {[&] { hunt_TraceLine(sixty.c_str(), "0123456789", "more", 1); }, sixty + " 012345"},
        {[&] { hunt_TraceLine(sixty.c_str(), "", "", 1, 2); }, sixty + " 0001"},
    };
    for (const auto& [write, line] : cases) {
        write();
        EXPECT_EQ(huntScene_Trace(), line + "; ");
    }

    hunt_RequestTraceEnable(false, 30);
    hunt_TraceServiceMode(true, 0);
    hunt_TraceServiceMode(false, 2);
    EXPECT_EQ(huntScene_Trace(), "SVC MPT mode; ");
}

TEST(HuntTrace, ItsFlagsFollowTheSettingsUntilTheConsoleHasSetThem) {
    huntScene_Start(SIM_MPT);
    EXPECT_TRUE(hunt_IsTraceOutputOn());
    TestCommandBlock command{};
    TestCommandResult result{};
    sidata_Init(command.parameters, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(command.parameters, 0x100);
    hunt_OnTraceFlagsCommand(command, result);
    hunt_RequestSystemChange(SIM_DMR);
    hunt_TraceServiceMode(true, 1);
    EXPECT_EQ(huntScene_Trace(), "");

    sidata_Init(command.parameters, sidata_FLAVOUR_NONE);
    hunt_OnTraceFlagsCommand(command, result);
    EXPECT_EQ(sidata_GetSigned(result.values, 0), 0x100);
}
