// The serial ports as terminals of this machine.
#include <gtest/gtest.h>

#include "tests/host/slowTerminal.h"

class SerialPort : public testing::TestWithParam<FlowControl> {};
TEST_P(SerialPort, LosesNothingToASlowTerminal) { EXPECT_EQ(slowTerminal_Echo(GetParam()), 100); }
INSTANTIATE_TEST_SUITE_P(FlowControl, SerialPort,
                         testing::Values(FLOW_CONTROL_NONE, FLOW_CONTROL_XON_XOFF));
