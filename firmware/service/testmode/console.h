// The test console: a technician at a serial port types a command's number and its parameters, and
// sees the answers. "\r-" says that the next command may come. All in PERS.
#pragma once
#include "hal/serial/serialChannels.h"
#include "platform/BaseLibrary/sidata.h"

extern const SerialOwnerOps cmdText_ops;

// --- For others who run test commands

enum CommandLineKind : uint32_t {
    LINE_IS_COMMAND = 0,
    LINE_UNKNOWN = 2,
    LINE_WITH_WRONG_PARAMETERS = 3,
};
CommandLineKind cmdText_ParseCommandLine(const char* line, TestCommandBlock* command);

void cmdText_OnTestCommandReply(const TestCommandReply& reply);
// Is asked first until it is replaced; true: it has taken the reply in the console's place.
void cmdText_SetReplyHook(bool (*hook)(const TestCommandReply& reply));
