// The GNSS receiver on the test console. The handlers run in the CP task and hand their work to
// PERS.
#pragma once

struct TestCommandBlock;
struct TestCommandResult;

void gpsConsole_Command342(const TestCommandBlock& command, TestCommandResult& result);  // settings
void gpsConsole_Command343(const TestCommandBlock& command, TestCommandResult& result);  // its port
void gpsConsole_Command344(const TestCommandBlock& command, TestCommandResult& result);  // frames
void gpsConsole_Command345(const TestCommandBlock& command, TestCommandResult& result);  // reports
void gpsConsole_Command409(const TestCommandBlock& command, TestCommandResult& result);  // aiding
