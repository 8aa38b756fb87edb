// Test commands that say which radio this is, and how fast the console itself talks. In PERS.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void cmdIdentity_PortSpeed(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_FactoryNumber(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_ProgrammedNumber(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_BuildDate(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_SoftwareVersion(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_RadioStandard(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_OptionWord(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_Unavailable(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_BoardName(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_UniqueId(const TestCommandBlock& command, TestCommandResult& result);
void cmdIdentity_DeviceList(const TestCommandBlock& command, TestCommandResult& result);
