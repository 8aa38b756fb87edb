// Console 594: a technician activates an update, takes it back, or looks at its log level and the
// images' status. In PERS.
#pragma once
#include "platform/BaseLibrary/sidata.h"

void otap_ConsoleCommand(const TestCommandBlock& command, TestCommandResult& result);
