// The GNSS receiver on the test console. The handlers run in the CP task and hand their work to
// PERS.
#pragma once

struct TestCommandBlock;
struct TestCommandResult;

void gpsConsole_Navigation(const TestCommandBlock& command, TestCommandResult& result);
void gpsConsole_Forwarding(const TestCommandBlock& command, TestCommandResult& result);
void gpsConsole_Frames(const TestCommandBlock& command, TestCommandResult& result);
void gpsConsole_Reports(const TestCommandBlock& command, TestCommandResult& result);
void gpsConsole_Command409(const TestCommandBlock& command, TestCommandResult& result);  // aiding
