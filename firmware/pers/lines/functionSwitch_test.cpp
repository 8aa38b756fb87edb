#include "pers/lines/functionSwitch.h"

#include <gtest/gtest.h>

#include "pers/channel/lowPower.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/scrambler.h"
#include "sim/testing/wholeRadio.h"

namespace {

class Functions : public testing::Test {
  protected:
    void SetUp() override {
        sim_MakeRadio();
        sim_StartRadio();
        sim_RunFor(2000);
    }
    static void request(uint32_t function, FunctionAction action) {
        pers_Post(FunctionRequest{.function = function, .action = action});
        sim_RunFor(100);
    }
};

}  // namespace

TEST_F(Functions, AreSwitchedOnAndOff) {
    const struct {
        RadioFunction function;
        bool (*isOn)();
    } cases[] = {{FUNCTION_MONITOR_HELD, chanLevel_IsHeld},
                 {FUNCTION_MONITOR_TIMED, chanLevel_IsTimed},
                 {FUNCTION_LOW_POWER, limitMode_IsOn},
                 {FUNCTION_SCRAMBLER, pers_GetSwitch}};
    std::map<uint32_t, uint32_t> indicated, answered;
    sim_OverhearPers([&](const TaskMessageBody& body) {
        if (auto* told = sim_As<FunctionIndication>(body)) indicated[told->function] = told->state;
        if (auto* told = sim_As<FunctionAnswer>(body)) answered[told->function] = told->state;
    });
    for (const auto& test : cases) {
        SCOPED_TRACE(test.function);
        for (const bool on : {true, false}) {
            request(test.function, on ? FUNCTION_ON : FUNCTION_OFF);
            pers_Post(FunctionQuery{.function = test.function});
            EXPECT_EQ(test.isOn(), on);
            EXPECT_EQ(indicated.at(test.function), on ? FUNCTION_IS_ON : FUNCTION_IS_OFF);
            EXPECT_EQ(answered.at(test.function), on ? FUNCTION_IS_ON : FUNCTION_IS_OFF);
        }
    }
    EXPECT_EQ(sim_NewErrors(), "");
}

// Requests come from outside, through the API.
TEST_F(Functions, NoRequestStopsTheRadio) {
    for (uint32_t function = 0; function < 30; function++) {
        pers_Post(FunctionQuery{.function = function});
        for (const uint32_t action : {0, 1, 2, 5}) request(function, FunctionAction{action});
    }
    EXPECT_GT(sysErr_LogRecordCount(), 0);
}
